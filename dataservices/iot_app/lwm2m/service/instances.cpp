// The instances that applications create and delete.
#include <algorithm>
#include <span>

#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/service/copier.h"

// Creates and deletes single instances for applications, and keeps three places in step: the
// application's record, the client's own objects and the file of created instances. The public
// calls of both generations check their arguments, then work on the application that the handle
// names; the first generation's data is widened for creation. An instance of a client's object is
// made in the client, while one of the application's own object is just recorded and announced, if
// the state of the bootstrap allows it. The record is entered before the work and taken back when
// that fails, so the order of steps in `Creation` matters.
IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

// Ids outside the client's objects are not reserved; they are free for objects of the
// applications' own. Creation and deletion share this test.
bool is_reserved(std::uint16_t id) {
    return is_client_object(id) && !allows(id, kFirmwareCreatable);
}

// The instance stands in its application's record while it is made, and stays there on success.
class Creation {
  public:
    // Keeps references to the application and to the first instance, so both must outlive the
    // object, and `data.instances` must not be null. `check_creation` sees to the latter.
    Creation(lwm2m_app_ctx& application, const lwm2m_data& data)
        : application_(application),
          handle_(application.handle),
          instance_(*data.instances),
          object_id_(data.id),
          id_(instance_.id) {}

    int carry_out() {
        if (const int refusal = check_owners()) return refusal;
        // This has to be asked before `add_to_list`, which enters the object too. It tells
        // `take_back` whether the object's entry is older than this call.
        const bool had_object = lwm2m_idlist_find(application_.objects, object_id_) != nullptr;
        if (!has_room() || !add_to_list(&application_.objects, object_id_, id_)) {
            return REFUSE(LWM2M_NO_MEMORY,
                          "Resource allocation failure for object instance information for "
                          "handle[0x%x]\n",
                          handle_);
        }
        const int result = is_client_object(object_id_) ? create_in_client() : create_extensible();
        if (result == 0) {
            SERVICE_LOG(HIGH, " Created object[%d/%d] for handle[0x%x] successfully\n", object_id_,
                        id_, handle_);
        } else if (!is_taken_over_) {
            // `LWM2M_EXISTS` comes here as well, unless the file has shown that an application
            // made the instance. Then the entry stays, though the caller still gets
            // `LWM2M_EXISTS`.
            take_back(had_object);
        }
        return result;
    }

  private:
    // An object of an application's own has one owner, while several applications may hold
    // instances of a client's object. If one has instance 1 of a client's object, another may
    // create instance 2 there, but gets `LWM2M_EXISTS` for instance 1. The loop also meets the
    // application itself, which refuses its own duplicates.
    int check_owners() const {
        for (const lwm2m_app_ctx& other : each(applications)) {
            if (lwm2m_idlist_find(other.objects, object_id_) == nullptr) continue;
            SERVICE_LOG(HIGH, " Object[%d] to be created found internally in handle[0x%x] ",
                        object_id_, other.handle);
            if (&other != &application_ && !is_client_object(object_id_)) {
                return REFUSE(LWM2M_UNSUPPORTED,
                              "Object[%d] is already created internally by another handle[0x%x] ",
                              object_id_, other.handle);
            }
            if (is_listed(other.objects, object_id_, id_)) return LWM2M_EXISTS;
        }
        return LWM2M_OK;
    }

    // An object without instances still takes an entry and counts as one: two objects with three
    // instances and none make 4 records. The count is taken before the addition, hence the strict
    // comparison. The limit holds for modules, not for applications whose `module` is 0.
    bool has_room() const {
        std::uint32_t records = 0;
        for (const registered_extobj_info& object : each(application_.objects))
            records += std::max<std::uint32_t>(lwm2m_idlist_count(object.instances), 1);
        return application_.module == 0 || records < kMostRecords;
    }

    // An object that was there before keeps its entry, or the application would lose its other
    // instances. One that this call entered has no instances left after `unlist`, so freeing the
    // entry alone is enough.
    void take_back(bool keeps_object) {
        registered_extobj_info* const object = lwm2m_idlist_find(application_.objects, object_id_);
        unlist(*object, id_);
        if (keeps_object) return;
        application_.objects = lwm2m_idlist_remove(application_.objects, object_id_, nullptr);
        lwm2m_free(object);
    }

    // Whether the file names the instance, or with `kNoId` its object. None: it cannot be read.
    std::optional<bool> is_on_file(std::uint16_t instance_id) const {
        registered_extobj_info* list;
        // A missing file loads as an empty list and so gives false, not none. After a failure
        // there is no list to free.
        if (const int error = lwm2m_app_load_obj_persistence(&list)) {
            SERVICE_LOG(ERROR,
                        "Loading objects from persistence failed with error[%d] for handle[0x%x]\n",
                        error, handle_);
            return std::nullopt;
        }
        const bool is_there = instance_id != kNoId ? is_listed(list, object_id_, instance_id)
                                                   : lwm2m_idlist_find(list, object_id_) != nullptr;
        deleteExtObjInfoList(list);
        return is_there;
    }

    // If the file cannot be read, `is_on_file` gives none, which is not true, and the pair is
    // appended all the same. A second copy does no harm to the lookups, and dropping a pair
    // removes all its copies.
    int store() const {
        // Else an application that creates and deletes one instance would fill the flash.
        if (file_exists(kApplicationObjectsFile) && is_on_file(id_) == true) return LWM2M_OK;
        const int error = lwm2m_app_store_obj_persistence(object_id_, id_);
        if (error == 0) return LWM2M_OK;
        return REFUSE(
            LWM2M_FAILED,
            "Storing object[%d/%d] to persistence failed with error[%d] for handle[0x%x]\n",
            object_id_, id_, error, handle_);
    }

    // ---- Of the client's objects

    int check_values(const FlatValues& values) const {
        // An instance without resources may have no array; with resources, a null array means that
        // flattening ran out of memory.
        if (values.array == nullptr && instance_.resource_count != 0)
            return REFUSE(LWM2M_NO_MEMORY, "Resource allocation failure for object resources\n");
        // Flattening may give more values than there are resources, but fewer means that some
        // resource was lost on the way.
        if (values.count < instance_.resource_count) return LWM2M_FAILED;
        for (const lwm2m_value& value : std::span(values.array, values.count)) {
            if (value.type < LWM2M_TYPE_STRING || value.type > LWM2M_TYPE_OBJECT_LINK)
                return REFUSE(LWM2M_UNSUPPORTED, "Unsupported object resource type\n");
        }
        return LWM2M_OK;
    }

    int create_in_client() {
        const FlatValues values(instance_);
        if (const int error = check_values(values)) {
            return REFUSE(error,
                          "Parsing object instance of object[%d] failed[%d] for handle[0x%x]\n",
                          object_id_, error, handle_);
        }
        // The record comes first: without it the instance would belong to nobody.
        const bool is_new = !lwm2m_instance_exists(object_id_, id_);
        // An instance that already exists in the client is not written to the file here. Otherwise
        // the lookup further down would find this call's own record and take the instance for an
        // application's.
        if (is_new && store() != LWM2M_OK) return LWM2M_FAILED;
        const int result = lwm2m_app_create_instance(values.array, values.count, object_id_, id_);
        if (result == LWM2M_OK) return LWM2M_OK;
        // The pair goes also when `store` had found it in the file from an earlier time, since the
        // client has no such instance.
        if (is_new) lwm2m_app_drop_obj_persistence(object_id_, id_);
        if (result != LWM2M_EXISTS) {
            return REFUSE(LWM2M_FAILED,
                          "Creating object instance of object[%d/%d] for handle[0x%x] failed[%d]\n",
                          object_id_, id_, handle_, result);
        }
        // The client has the instance already, and the file tells whose it is. If the pair is
        // there, an application created it, and this one takes it over and can delete it later. If
        // not, the entry is taken back. Both cases answer `LWM2M_EXISTS`, because the last line
        // tests whether there is an answer at all, not what it says; an unreadable file gives
        // `LWM2M_FAILED`.
        const std::optional<bool> was_created = is_on_file(id_);
        is_taken_over_ = was_created == true;
        return was_created ? LWM2M_EXISTS : LWM2M_FAILED;
    }

    // ---- Of its own objects. A bootstrap server gives rights only for those that it was told of.

    static int ask_for_rebootstrap() {
        // The wish is written once. If writing fails the flag stays false, and the next refusal
        // tries again. The result is the same in each case, so that callers can hand it straight
        // to `REFUSE`.
        bool& has_asked = lwm2m_client_data.applications.has_asked_for_rebootstrap;
        if (!has_asked) has_asked = lwm2m_app_store_rebootstrap(1) == 0;
        return LWM2M_WRONG_STATE;
    }

    // The first creation here clears the file of the applications' own objects from earlier, so
    // that it comes to hold those of the present round. Pairs of the client's objects stay. If the
    // clearing fails, `has_begun` remains false and the next creation repeats it.
    int create_before_bootstrap() const {
        bool& has_begun = lwm2m_client_data.applications.has_begun_object_file;
        if (!has_begun) {
            if (const int error = lwm2m_app_drop_obj_persistence(kNoId, kNoId))
                return REFUSE(error, "Removing the object persistence file failed[0x%x]", error);
        }
        has_begun = true;
        return store();
    }

    int create_after_bootstrap() const {
        if (!lwm2m_client_data.applications.has_no_bootstrap_server) {
            // The question is for the object, not the instance: if the file has instance 0 of an
            // object, instance 1 may be created as well. Without a bootstrap server there is
            // nothing to compare with, and the test is skipped.
            const std::optional<bool> is_known = is_on_file(kNoId);
            // An unreadable file proves nothing about the object, so no new bootstrap is asked
            // for.
            if (!is_known) return LWM2M_FAILED;
            if (!*is_known) {
                return REFUSE(
                    ask_for_rebootstrap(),
                    "Object[%d] to be created for handle[0x%x] not allowed(not persisted) ",
                    object_id_, handle_);
            }
        }
        // The new entry already stands in the application's record at this point. If the update
        // cannot be started, the creation fails and `carry_out` removes the entry.
        const int error = tell_of_ext_objects();
        if (error == 0) return LWM2M_OK;
        return REFUSE(LWM2M_FAILED,
                      "Registration update for object[%d/%d] failed[%d] for handle[0x%x]\n",
                      object_id_, id_, error, handle_);
    }

    // Before the bootstrap has begun, new objects are noted in the file; once it is settled, they
    // are compared with it. In between, and while registering, creation is refused and a new
    // bootstrap is wished for. The first test compares states by their order, so the order of
    // `lwm2m_client_state` counts here.
    int create_extensible() const {
        const auto& shared = lwm2m_client_data.applications;
        const lwm2m_client_state state = shared.engine_state;
        const bool is_settled = shared.has_begun_bootstrap || shared.has_no_bootstrap_server;
        if (!is_settled && state <= STATE_BOOTSTRAP_REQUIRED) return create_before_bootstrap();
        if (is_settled && state != STATE_BOOTSTRAP_REQUIRED && state != STATE_REGISTERING)
            return create_after_bootstrap();
        return REFUSE(ask_for_rebootstrap(),
                      "Object[%d/%d] creation is not allowed for handle[0x%x] in state[%d]\n",
                      object_id_, id_, handle_, state);
    }

    lwm2m_app_ctx& application_;
    const lwm2m_handle handle_;
    const lwm2m_instance_info& instance_;
    const std::uint16_t object_id_, id_;
    // Set when the client had the instance already and the file names it; it keeps `carry_out`
    // from removing the entry in spite of the error.
    bool is_taken_over_ = false;
};

int lwm2m_app_create_object(lwm2m_app_ctx& application, const lwm2m_data& data) {
    const lwm2m_handle handle = application.handle;
    const int result = Creation(application, data).carry_out();
    // Watchers hear of an instance once it is complete, and not of those of the client's objects.
    if (result == 0 && !is_client_object(data.id))
        tell_watchers(handle, data.id, data.instances->id);
    return result;
}

template <class Data>
int check_creation(lwm2m_handle handle, const Data* data) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    // Resources are demanded for the client's objects alone, whose values are stored in the
    // client. For an application's own object, nothing here reads them.
    if (handle == 0 || data == nullptr || data->instances == nullptr || data->instance_count == 0 ||
        (is_client_object(data->id) && data->instances->resource_count != 0 &&
         data->instances->resources == nullptr)) {
        return REFUSE(LWM2M_FAILED, "Invalid parameters - handle [0x%x], lwm2m_data[0x%x]", handle,
                      to_word(data));
    }
    if (data->instance_count > 1) {
        return REFUSE(LWM2M_UNSUPPORTED,
                      "Creating multiple object instances not supported for handle [0x%x]", handle);
    }
    const std::uint16_t instance_id = data->instances->id;
    // `kNoId` stands for a whole object in `is_on_file` and for all own objects in
    // `lwm2m_app_drop_obj_persistence`, so it must not get in as a real id.
    if (data->id == kNoId || instance_id == kNoId)
        return REFUSE(LWM2M_FAILED, "Invalid object/Instance id");
    if (!is_reserved(data->id)) return LWM2M_OK;
    return REFUSE(LWM2M_UNSUPPORTED, "Creating object[%d] not supported for handle [0x%x]",
                  data->id, handle);
}

// The application's record decides what it may delete: an instance of a client's object that it
// has not created or taken over is unknown to it.
int delete_own(lwm2m_app_ctx& application, std::uint16_t object_id, std::uint16_t id) {
    const lwm2m_handle handle = application.handle;
    if (is_reserved(object_id)) {
        return REFUSE(LWM2M_UNSUPPORTED,
                      "Deleting object instance for object ID[%d] not supported\n", object_id);
    }
    registered_extobj_info* const object = lwm2m_idlist_find(application.objects, object_id);
    if (object == nullptr) {
        return REFUSE(LWM2M_UNKNOWN,
                      "Object[0x%x] information to be deleted not associated with handle[0x%x]\n",
                      object_id, handle);
    }
    if (lwm2m_idlist_find(object->instances, id) == nullptr) {
        return REFUSE(
            LWM2M_UNKNOWN,
            "Object[0x%x/0x%x] information to be deleted not associated with handle[0x%x]\n",
            object_id, id, handle);
    }
    // On failure the entry is still in the record, so the application can try again.
    if (const int failure = remove_instance(*object, id)) {
        return REFUSE(failure, "Failed[%d] to delete object[%d/%d] for handle[0x%x]\n", failure,
                      object_id, id, handle);
    }
    // The instance is gone by now, so the result of the update does not change the answer.
    if (!is_client_object(object_id)) tell_of_ext_objects();
    SERVICE_LOG(HIGH, " Successfully deleted object instance [%d/%d] for handle[0x%x]\n", object_id,
                id, handle);
    return LWM2M_OK;
}

template <class Id>
int delete_one(lwm2m_handle handle, const lwm2m_id_list<Id>* paths) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || paths == nullptr || paths->ids == nullptr || paths->count == 0) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle [0x%x], lwm2mdata[0x%x]\n", handle,
                      to_word(paths));
    }
    if (paths->count > 1) {
        return REFUSE(LWM2M_UNSUPPORTED,
                      "Deleting multiple object instances not supported for handle [0x%x]", handle);
    }
    return with_application(handle, [=](lwm2m_app_ctx& application) {
        return delete_own(application, paths->ids->object_id, paths->ids->instance_id);
    });
}

}  // namespace

// The object's entry stays even when its last instance goes. It then still counts as one record in
// `has_room`, and a later creation finds it as already there.
bool lwm2m_service::unlist(registered_extobj_info& object, std::uint16_t instance_id) {
    lwm2m_instance* instance;
    object.instances = lwm2m_idlist_remove(object.instances, instance_id, &instance);
    lwm2m_free(instance);
    return instance != nullptr;
}

int lwm2m_service::remove_instance(registered_extobj_info& object, std::uint16_t instance_id) {
    device_remove_ext_link(object.id, instance_id);
    if (is_client_object(object.id)) {
        const int result = lwm2m_app_delete_instance(object.id, instance_id);
        // An instance that the client no longer has counts as deleted; otherwise its entry could
        // not be removed from the record. Other errors return before `unlist`.
        if (result != LWM2M_OK && result != LWM2M_UNKNOWN) return result;
    }
    unlist(object, instance_id);
    return LWM2M_OK;
}

int dxi_Net_LWM2M_Create_Object_Instance(lwm2m_handle handle, const lwm2m_data_v1* data) {
    if (const int refusal = check_creation(handle, data)) return refusal;
    return with_application(handle, [=](lwm2m_app_ctx& application) {
        Copier copier;
        const lwm2m_data* const wide = copier.object<lwm2m_data>(data);
        // The widened data may be used once the result is 0, and while `copier` is alive, which is
        // why the creation runs inside this block.
        if (copier.result() != 0) return REFUSE(copier.result(), "Error in instance creation.");
        return lwm2m_app_create_object(application, *wide);
    });
}

int dxi_Net_LWM2M_Create_Object_Instance_new(lwm2m_handle handle, const lwm2m_data* data) {
    if (const int refusal = check_creation(handle, data)) return refusal;
    return with_application(handle, [=](lwm2m_app_ctx& application) {
        return lwm2m_app_create_object(application, *data);
    });
}

int dxi_Net_LWM2M_Delete_Object_Instance(lwm2m_handle handle, const lwm2m_observe_info_v1* paths) {
    return delete_one(handle, paths);
}

int dxi_Net_LWM2M_Delete_Object_Instance_new(lwm2m_handle handle, const lwm2m_observe_info* paths) {
    return delete_one(handle, paths);
}
