// Applications hear what servers do to the client's objects 5, 9 and 15.
#include "core/kernel/module/module.h"
#include "dataservices/iot_app/lwm2m/service/copier.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

using Observation = lwm2m_app_observation;
using Generation = lwm2m_app_ctx::Generation;

template <class Id>
constexpr Generation kGeneration = sizeof(Id) == 1 ? lwm2m_app_ctx::kFirst : lwm2m_app_ctx::kSecond;

Observation observation_of(std::uint8_t mask, std::uint16_t object_id, std::uint16_t instance_id,
                           std::uint16_t resource_id) {
    Observation made{};
    made.id = object_id;
    made.mask = mask & (LWM2M_URI_INSTANCE | LWM2M_URI_RESOURCE);
    if ((mask & LWM2M_URI_INSTANCE) != 0) made.instance_id = instance_id;
    if ((mask & LWM2M_URI_RESOURCE) != 0) made.resource_id = resource_id;
    return made;
}

// The link to the equal one, or the list's end.
Observation** find(Observation** link, const Observation& wanted) {
    for (; *link != nullptr; link = &(*link)->next) {
        const Observation& it = **link;
        if (it.mask == wanted.mask && it.id == wanted.id && it.instance_id == wanted.instance_id &&
            it.resource_id == wanted.resource_id) {
            break;
        }
    }
    return link;
}

int add(const lwm2m_app_ctx& application, Observation*& list, const Observation& wanted) {
    if (!is_client_object(wanted.id)) {
        return REFUSE(LWM2M_OK, "Observe request for object[%d] on handle[0x%x] not supported",
                      wanted.id, application.handle);
    }
    if (*find(&list, wanted) != nullptr) return LWM2M_OK;
    if (application.module != 0 && lwm2m_idlist_count(list) >= kMostRecords) return LWM2M_NO_MEMORY;
    auto* const made = static_cast<Observation*>(lwm2m_malloc(sizeof wanted));
    if (made == nullptr) return LWM2M_NO_MEMORY;
    *made = wanted;
    made->next = std::exchange(list, made);
    SERVICE_LOG(HIGH, " Observe information added successfully [%d/%d/%d] for handle[0x%x]\n",
                wanted.id, wanted.instance_id, wanted.resource_id, application.handle);
    return LWM2M_OK;
}

int cancel(const lwm2m_app_ctx& application, Observation*& list, const Observation& wanted) {
    Observation** const link = find(&list, wanted);
    if (*link == nullptr) {
        return REFUSE(LWM2M_OK, "Observe[%d/%d/%d] to be cancelled not found for handle[0x%x]\n",
                      wanted.id, wanted.instance_id, wanted.resource_id, application.handle);
    }
    lwm2m_free(std::exchange(*link, (*link)->next));
    SERVICE_LOG(HIGH, " Observe[%d/%d/%d] cancelled successfully for handle[0x%x]\n", wanted.id,
                wanted.instance_id, wanted.resource_id, application.handle);
    return LWM2M_OK;
}

// Without a callback, it cancels.
template <class Id>
int change(lwm2m_handle handle, const lwm2m_id_list<Id>& paths, std::uint32_t callback) {
    if (paths.ids == nullptr || paths.count == 0) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid parameters - observe_info[[id_info[0x%x]/no_obj_info[%d]]]",
                      to_word(paths.ids), paths.count);
    }
    return with_application(handle, [&](lwm2m_app_ctx& application) -> int {
        if (callback != 0) application.generation = kGeneration<Id>;
        Observation*& list = application.observations[kGeneration<Id>];
        const lwm2m_id_node<Id>* node = paths.ids;
        for (Id left = paths.count; left != 0 && node != nullptr; --left, node = node->next) {
            Observation wanted =
                observation_of(node->mask, node->object_id, node->instance_id, node->resource_id);
            wanted.callback = callback;
            if (const int error = (callback != 0 ? add : cancel)(application, list, wanted))
                return error;
        }
        return LWM2M_OK;
    });
}

template <class Id>
int observe(lwm2m_handle handle, std::uint32_t callback, const lwm2m_id_list<Id>* paths) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle != 0 && paths != nullptr && callback != 0) return change(handle, *paths, callback);
    return REFUSE(LWM2M_BAD_PARAMETER,
                  "Invalid parameters - handle[0x%x], observe_info[[0x%x], observe_cb_fn[0x%x]",
                  handle, to_word(paths), callback);
}

template <class Id>
int cancel_observe(lwm2m_handle handle, const lwm2m_id_list<Id>* paths) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle != 0 && paths != nullptr) return change(handle, *paths, 0);
    return REFUSE(LWM2M_BAD_PARAMETER, "Invalid parameters - handle[0x%x], observe_info[[0x%x]",
                  handle, to_word(paths));
}

// ---- Delivery. These answer the callback's status, or nothing when the copy has failed.

std::optional<int> call_first(const lwm2m_app_ctx& application, std::uint32_t callback,
                              const lwm2m_data* data, Copier& copier) {
    auto* const copy = copier.object<lwm2m_data_v1>(data);
    if ((application.module != 0 ? copier.hand_over() : copier.result()) != 0) return std::nullopt;
    return reinterpret_cast<lwm2m_observe_callback_v1>(callback)(application.handle, copy);
}

std::optional<int> call_second(const lwm2m_app_ctx& application, std::uint32_t callback,
                               const lwm2m_data* data, Copier& copier) {
    int status = 0;
    if (application.module == 0) {
        reinterpret_cast<lwm2m_observe_callback>(callback)(application.handle, data, &status);
        return status;
    }
    int* const word = copier.place(status);
    const auto* const copy = copier.object<lwm2m_data>(data);
    if (copier.hand_over() != 0) return std::nullopt;
    // The call is only queued. Its fourth word is for `release_status_word`.
    using Queued = void (*)(lwm2m_handle, const lwm2m_data*, int*, std::uint32_t module);
    reinterpret_cast<Queued>(callback)(application.handle, copy, word, application.module);
    return status;
}

}  // namespace

void lwm2m_service::release_status_word(const std::uint32_t (&words)[5]) {
    kron_module_release(words[3], reinterpret_cast<void*>(words[2]));
}

int lwm2m_app_observe_notify(std::uint8_t mask, std::uint16_t object_id, std::uint16_t instance_id,
                             std::uint16_t resource_id, const lwm2m_data* data) {
    if (!is_initialised()) return 0;
    if (data == nullptr) return REFUSE(0, "Invalid input parameters - obj_data[0x%x]\n", 0);
    const Locks locks;
    const Observation wanted = observation_of(mask, object_id, instance_id, resource_id);
    bool is_taken = false;
    for_each_application([&](lwm2m_app_ctx& application) {
        const Observation* const found =
            *find(&application.observations[application.generation], wanted);
        if (found == nullptr) return true;
        const lwm2m_handle handle = application.handle;
        const bool is_module = application.module != 0;
        Copier copier = Copier::for_application(application);
        const auto call =
            application.generation == lwm2m_app_ctx::kFirst ? call_first : call_second;
        const std::optional<int> status = call(application, found->callback, data, copier);
        if (!status) {
            SERVICE_LOG(ERROR,
                        "Copying from kernel space to user space failed[%d] for handle[0x%x]\n",
                        copier.result(), handle);
            return is_module;  // its pool is its own trouble: the others still hear
        }
        SERVICE_LOG(HIGH, " Observe callback status[%d] for object ID[%d] and handle[0x%x]\n",
                    *status, object_id, handle);
        is_taken |= *status == 0;
        pause_after_callback();
        return true;
    });
    return is_taken;
}

int dxi_Net_LWM2M_Observe(lwm2m_handle handle, lwm2m_observe_callback_v1 callback,
                          const lwm2m_observe_info_v1* paths) {
    return observe(handle, to_word(callback), paths);
}

int dxi_Net_LWM2M_Observe_new(lwm2m_handle handle, lwm2m_observe_callback callback,
                              const lwm2m_observe_info* paths) {
    return observe(handle, to_word(callback), paths);
}

int dxi_Net_LWM2M_Cancel_Observe(lwm2m_handle handle, const lwm2m_observe_info_v1* paths) {
    return cancel_observe(handle, paths);
}

int dxi_Net_LWM2M_Cancel_Observe_new(lwm2m_handle handle, const lwm2m_observe_info* paths) {
    return cancel_observe(handle, paths);
}
