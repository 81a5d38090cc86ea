// Applications read and write the client's objects.
#include <memory>
#include <span>

#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/service/copier.h"

// Lets applications read and write single paths in the client's own objects. The entry points for
// the old and the new structures share their checks, then `with_application` turns the handle into
// an application for `read_for` or `write_for`. A read fetches a tree from the client, narrows the
// Device object's links to the application's own instances, and hands out a copy. A write goes to
// `lwm2m_app_set_value`, after a check that a link leads to an instance of the caller. Old
// structures are first converted to the new ones.
IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

constexpr std::uint16_t kExtensionLinks = 22;  // a resource of the Device object

// The upper 16 bits of a link are the object, the lower 16 the instance: 0x00090001 leads to /9/1.
bool owns(const lwm2m_app_ctx& application, std::uint32_t link) {
    return is_listed(application.objects, link >> 16, link & 0xFFFF);
}

// An application sees only the links to its own instances.
int lwm2m_app_get_object_link(const lwm2m_app_ctx& application, lwm2m_data& device) {
    const lwm2m_handle handle = application.handle;
    lwm2m_resource_info* links = device.instances->resources;
    while (links != nullptr && links->id != kExtensionLinks) links = links->next;
    // A read of some other Device resource ends here. That is a success, and the tree stays as it
    // is.
    if (links == nullptr) {
        return REFUSE(LWM2M_OK, "Object link resource information not found for handle [0x%x]\n",
                      handle);
    }
    lwm2m_value all = as_value(*links);
    // A single link is treated as a list of one. The span looks into `all`, which therefore must
    // not be cleared before the loop is done.
    const auto found = all.is_container()
                           ? std::span(all.value.children.array, all.value.children.count)
                           : std::span(&all, 1);
    // One place more than was found, so that the null link fits even when the list is empty.
    lwm2m_value* const kept = value_array_new(found.size() + 1);
    if (kept == nullptr) {
        return REFUSE(LWM2M_NO_MEMORY,
                      "Resource allocation failure for resource information for handle[0x%x]\n",
                      handle);
    }
    std::uint32_t count = 0;
    for (const lwm2m_value& link : found) {
        // The type comes first, since `value.link` has a meaning only for a link.
        if (link.type != LWM2M_TYPE_OBJECT_LINK || !owns(application, link.value.link)) continue;
        IOTAPP_LOG(HIGH, "DXI_LM2M_LOG : Object link[%d->%d] retrieved for handle[0x%x]\n",
                   link.value.link >> 16, link.value.link & 0xFFFF, handle);
        kept[count++] = link;
    }
    if (count == 0) {
        IOTAPP_LOG(HIGH,
                   "DXI_LM2M_LOG : No links found encoding NULL link[0xFFFF->0xFFFF] for "
                   "handle[0x%x]\n",
                   handle);
        // The application gets one null link rather than an empty list.
        value_set_objlink(kNoLink, &kept[count++]);
    }
    // Only now may the old values go, as `found` looked into them. The resource must then get the
    // new array at once, or the tree would keep pointing to the old one.
    value_clear(&all);
    links->type = LWM2M_TYPE_MULTIPLE_RESOURCE;
    // From here `kept` belongs to the tree and is released with it in `read_for`.
    links->value.children = {count, kept};
    return LWM2M_OK;
}

// The Device object has no such resource while it has no link.
int read_links_or_none(const lwm2m_uri& path, lwm2m_data** out) {
    if (lwm2m_app_get_values(path, out) == 0) return LWM2M_OK;
    const lwm2m_object* const device = find_object(kDeviceObject);
    // Only the exact path of the link resource, on a Device object that has an instance, turns
    // into an empty result. Any other failed read remains a failure.
    if (path != path_of(kDeviceObject, 0, kExtensionLinks) || !device || !device->instances)
        return LWM2M_FAILED;
    // Carries the id but no link, so `lwm2m_app_get_object_link` puts the null link into it.
    lwm2m_resource_info none{};
    none.id = kExtensionLinks;
    lwm2m_instance_info instance{nullptr, 0, 1, &none};
    const lwm2m_data data{nullptr, kDeviceObject, 1, &instance};
    // The description above lives on the stack, while `read_for` releases its tree with
    // `free_data`, so the tree must be a copy. `hand_over` lets that copy outlive the copier.
    Copier copier;
    *out = copier.object<lwm2m_data>(&data);
    return copier.hand_over();
}

template <class Data>
int read_for(const lwm2m_app_ctx& application, const lwm2m_uri& path, Data** out) {
    const lwm2m_handle handle = application.handle;
    lwm2m_data* tree = nullptr;
    if (const int error = read_links_or_none(path, &tree)) {
        return REFUSE(error,
                      "Retrieving the object instance information failed[%d] for handle[0x%x]\n",
                      error, handle);
    }
    // Takes the tree over before anything else can fail, so each return below releases it.
    const std::unique_ptr<lwm2m_data, decltype(&free_data)> owner(tree, free_data);
    // Must come before the copy, or the application would receive the links of others.
    if (path.object_id == kDeviceObject) {
        if (const int error = lwm2m_app_get_object_link(application, *tree)) {
            return REFUSE(error,
                          "Updating the object link information failed[%d] for handle[0x%x]\n",
                          error, handle);
        }
    }
    Copier copier = Copier::for_application(application);
    Data* const copy = copier.object<Data>(tree);
    // `out` is written only after this has succeeded, so a failed copy leaves the caller's pointer
    // untouched.
    if (const int error = copier.hand_over()) {
        return REFUSE(error,
                      "Copying from kernel space to user space failed[%d] for handle[0x%x]\n",
                      error, handle);
    }
    *out = copy;
    SERVICE_LOG(HIGH, "Retrieving the object instance information successful for handle[0x%x]\n",
                handle);
    return LWM2M_OK;
}

// `Id` and `Data` follow from the arguments, so old and new structures take the same way. The
// checks run in order: the client's state, the pointers, the count, then the object.
template <class Id, class Data>
int get(lwm2m_handle handle, const lwm2m_id_list<Id>* paths, Data** out) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || !paths || !out || paths->count == 0 || paths->ids == nullptr) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle [0x%x], lwm2m_info_req[0x%x], "
                      "lwm2m_data[0x%x]\n",
                      handle, to_word(paths), to_word(out));
    }
    if (paths->count > 1) {
        return REFUSE(LWM2M_UNSUPPORTED,
                      "Querying multiple object instances not supported for handle [0x%x]", handle);
    }
    const lwm2m_uri path = path_in(*paths->ids);
    // Objects of applications cannot be read this way. The answer is `LWM2M_FAILED`, whereas
    // `check_setting` refuses a write to them with `LWM2M_UNSUPPORTED`.
    if (!is_client_object(path.object_id)) {
        return REFUSE(LWM2M_FAILED,
                      "Querying for object[%d] information not supported for handle[0x%x]",
                      path.object_id, handle);
    }
    return with_application(
        handle, [&](lwm2m_app_ctx& application) { return read_for(application, path, out); });
}

// Restricts only the link resource in instance 0 of the Device object. It reads the first resource
// unchecked, so `check_setting` must have passed before.
bool may_set(const lwm2m_app_ctx& application, const lwm2m_data& data) {
    const lwm2m_value value = as_value(*data.instances->resources);
    if (data.id != kDeviceObject || data.instances->id != 0 || value.id != kExtensionLinks)
        return true;
    // Starts as the null link, so that the log below has a defined value to print when the
    // resource holds no link. `owns` is then not asked at all.
    std::uint32_t link = kNoLink;
    const bool is_own = value_get_objlink(&value, &link) && owns(application, link);
    if (is_own) {
        SERVICE_LOG(HIGH, " Object link[%d->%d] can be set using handle[0x%x]\n", link >> 16,
                    link & 0xFFFF, application.handle);
    } else {
        SERVICE_LOG(ERROR, "Object link[%d->%d] can't be set using handle[0x%x]\n", link >> 16,
                    link & 0xFFFF, application.handle);
    }
    return is_own;
}

// A foreign link gives `LWM2M_UNSUPPORTED`. Any error of the client becomes `LWM2M_FAILED`, and
// its own number appears only in the log.
int write_for(const lwm2m_app_ctx& application, const lwm2m_data& data) {
    const lwm2m_handle handle = application.handle;
    if (!may_set(application, data)) return LWM2M_UNSUPPORTED;
    if (const int error = lwm2m_app_set_value(&data)) {
        return REFUSE(LWM2M_FAILED, "Setting object information failed[%d] for handle[0x%x]\n",
                      error, handle);
    }
    SERVICE_LOG(HIGH, "Setting object information successful for handle[0x%x]\n", handle);
    return LWM2M_OK;
}

template <class Data>
int check_setting(lwm2m_handle handle, const Data* data) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    // A resource is demanded only for the client's objects. A request for another object without
    // resources passes this test and is refused as unsupported at the end.
    if (handle == 0 || data == nullptr || data->instances == nullptr || data->instance_count == 0 ||
        (is_client_object(data->id) &&
         (data->instances->resource_count == 0 || data->instances->resources == nullptr))) {
        return REFUSE(LWM2M_FAILED, "Invalid parameters - handle [0x%x], lwm2m_data[0x%x]", handle,
                      to_word(data));
    }
    // More than one instance or resource is refused as a whole, so nothing is written in part.
    if (data->instance_count > 1 || data->instances->resource_count > 1) {
        return REFUSE(LWM2M_UNSUPPORTED,
                      "Setting multiple object instances/resources not supported for handle [0x%x]",
                      handle);
    }
    // `LWM2M_OK` is zero, which the callers' `if` takes as no refusal.
    if (is_client_object(data->id)) return LWM2M_OK;
    return REFUSE(LWM2M_UNSUPPORTED,
                  "Setting object[%d] information not supported for handle[0x%x]", data->id,
                  handle);
}

}  // namespace

int dxi_Net_LWM2M_Get(lwm2m_handle handle, const lwm2m_observe_info_v1* paths,
                      lwm2m_data_v1** out) {
    return get(handle, paths, out);
}

int dxi_Net_LWM2M_Get_new(lwm2m_handle handle, const lwm2m_observe_info* paths, lwm2m_data** out) {
    return get(handle, paths, out);
}

int dxi_Net_LWM2M_Set(lwm2m_handle handle, const lwm2m_data_v1* data) {
    if (const int refusal = check_setting(handle, data)) return refusal;
    return with_application(handle, [=](lwm2m_app_ctx& application) {
        // Owns the converted structure, so it has to live until `write_for` has returned.
        Copier copier;
        const lwm2m_data* const wide = copier.object<lwm2m_data>(data);
        // Must be checked before `wide` is dereferenced, as a failed conversion leaves no complete
        // structure.
        if (const int error = copier.result())
            return REFUSE(error, "Copying failed[%d] for handle[0x%x]\n", error, handle);
        return write_for(application, *wide);
    });
}

int dxi_Net_LWM2M_Set_new(lwm2m_handle handle, const lwm2m_data* data) {
    if (const int refusal = check_setting(handle, data)) return refusal;
    // The caller's structure already has the new layout and is used directly, without a copy.
    return with_application(
        handle, [=](lwm2m_app_ctx& application) { return write_for(application, *data); });
}
