#include "dataservices/iot_app/lwm2m/service/registry.h"

#include "core/securemsm/random/random.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/client.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/service/copier.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

lwm2m_app_ctx* lwm2m_service::applications;

namespace {

constexpr std::uint32_t kPauseMs = 100;

auto& shared() { return lwm2m_client_data.applications; }

void free_observations(lwm2m_app_ctx& application) {
    for (auto*& list : application.observations) lwm2m_idlist_free(std::exchange(list, nullptr));
}

// Without a look at the client's objects.
void destroy(lwm2m_app_ctx* application) {
    applications = lwm2m_idlist_remove(applications, application->id, nullptr);
    if (application->module != 0)
        net_utils_del_shm_region(application->handle, net::kRegionLwm2m, application->module);
    free_observations(*application);
    deleteExtObjInfoList(application->objects);
    lwm2m_free(application);
}

int delete_objects(lwm2m_app_ctx& application) {
    while (registered_extobj_info* const object = application.objects) {
        while (object->instances != nullptr) {
            const std::uint16_t id = object->instances->id;
            if (const int failure = remove_instance(*object, id)) {
                return REFUSE(failure,
                              "Deleting object[%d/%d] failed for handle[0x%x] with status[%d]\n",
                              object->id, id, application.handle, failure);
            }
            SERVICE_LOG(HIGH, "Succesfully deleted object[%d/%d] for handle[0x%x]\n", object->id,
                        id, application.handle);
        }
        application.objects = object->next;
        lwm2m_free(object);
        tell_of_ext_objects();
    }
    return LWM2M_OK;
}

// The application's record goes even when an instance stays.
void on_module_end(lwm2m_handle handle) {
    const Locks locks;
    lwm2m_app_ctx* const application = find_application(handle);
    if (application == nullptr) return;
    if (context() != nullptr && delete_objects(*application) != 0) tell_of_ext_objects();
    destroy(application);
}

// ---- Messages

// A customer module without a pool is passed over: else it would make every bootstrap fail.
int broadcast(const lwm2m_info& message) {
    int last = LWM2M_OK;
    for_each_application([&](lwm2m_app_ctx& application) {
        const bool is_module = application.module != 0;
        const int result = application.callback != nullptr ? deliver(application, message) : 0;
        last = is_module ? 0 : result;
        return true;
    });
    if (last == 0) return last;
    return REFUSE(
        last, "Notifying all the applications through the callback failed with error[0x%x]", last);
}

int route(const lwm2m_info& message) {
    const bool is_client_own = is_client_object(message.object_id);
    if (message.obj_mask == 0 || (is_client_own && message.msg_type != LWM2M_MSG_DELETE)) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - object ID is not set in obj_mask[0x%x]\n",
                      message.obj_mask);
    }
    // What a server has deleted is nobody's: another instance of that id belongs to its maker.
    if (is_client_own) lwm2m_app_drop_obj_persistence(message.object_id, message.instance_id);
    for (lwm2m_app_ctx& application : each(applications)) {
        registered_extobj_info* const object =
            lwm2m_idlist_find(application.objects, message.object_id);
        // Several applications may have instances of one object of the client.
        const bool is_its =
            object != nullptr && (!is_client_own || unlist(*object, message.instance_id));
        if (!is_its) continue;
        const lwm2m_handle handle = application.handle;
        if (message.msg_type == LWM2M_MSG_OBSERVE) {
            end_replaced(handle, message);
            const bool has_room = make_room(handle, message);
            if (find_application(handle) == nullptr) break;  // by its callback
            if (!has_room)
                return REFUSE(LWM2M_NO_MEMORY, "Too many observations for handle[0x%x]", handle);
        }
        const int status = deliver(application, message);
        const bool begins = message.msg_type == LWM2M_MSG_OBSERVE && status == 0;
        if (begins || message.msg_type == LWM2M_MSG_CANCEL_OBSERVE) note_watcher(handle, message);
        if (status == 0) return status;
        return REFUSE(status,
                      "Application callback function failed with error[0x%x] for handle[0x%x]",
                      status, handle);
    }
    return REFUSE(LWM2M_UNKNOWN, "Handle doesn't exist for the object info[%d]\n",
                  message.object_id);
}

bool ends_all(const lwm2m_info& message) {
    return message.msg_type == LWM2M_MSG_EVENT &&
           (message.event == LWM2M_EVENT_FACTORY_RESET || message.event == LWM2M_EVENT_RESTART);
}

int end_all(const lwm2m_info& message) {
    lwm2m_client_data.state = 0;
    const int result = broadcast(message);
    while (applications != nullptr) {
        if (applications->module != 0) kHandles.forget(applications->handle);
        destroy(applications);
    }
    forget_messages();
    forget_watchers();
    if (message.event == LWM2M_EVENT_FACTORY_RESET) lwm2m_forget_application_files();
    shared() = {};
    return result;
}

int tell_event(const lwm2m_info& message) {
    SERVICE_LOG(HIGH, " Application callback notification with internal event[%d]", message.event);
    if (message.event > LWM2M_EVENT_BOOTSTRAP_STARTS) {
        return REFUSE(LWM2M_UNSUPPORTED,
                      "LWM2M client internal event[0x%x] generated is not supported",
                      message.event);
    }
    if (ends_all(message)) return end_all(message);
    // A closed connection calls nobody, but the client's next event follows soon.
    if (message.event != LWM2M_EVENT_MESSAGE_LOST) report_lost_message();
    switch (message.event) {
        case LWM2M_EVENT_MESSAGE_LOST:
        case LWM2M_EVENT_ACKNOWLEDGED:
            return route(message);
        case LWM2M_EVENT_AWAKE:
        case LWM2M_EVENT_SLEEP: {
            const bool is_active = message.event == LWM2M_EVENT_AWAKE;
            if (std::exchange(shared().is_device_active, is_active) == is_active) return LWM2M_OK;
            break;
        }
        case LWM2M_EVENT_REGISTERED:
            shared().is_device_active = true;
            break;
        case LWM2M_EVENT_REBOOT:
            save_watchers();
            break;
    }
    return broadcast(message);
}

void list_objects(InstanceVisitor visit, void* user) {
    for (const lwm2m_app_ctx& application : each(applications)) {
        for (const registered_extobj_info& object : each(application.objects)) {
            if (object.instances == nullptr) visit(user, object.id, kNoId);
            for (const lwm2m_instance& instance : each(object.instances))
                visit(user, object.id, instance.id);
        }
    }
}

int not_ready() {
    return REFUSE(LWM2M_WRONG_STATE,
                  "LWM2M application interface module is not ready for register");
}

}  // namespace

constinit const dxi::Owned lwm2m_service::kHandles{on_module_end, kMostHandles};

void lwm2m_service_connect() {
    hooks.send_to_applications = lwm2m_app_notify_all;
    hooks.tell_observers = lwm2m_app_observe_notify;
    hooks.on_update_answered = [] {
        const Locks locks;
        tell_due_watchers();
    };
    hooks.on_server_gone = [](std::uint16_t short_id) {
        const Locks locks;
        end_watchers_of(short_id);
    };
    hooks.on_step = [] {
        const Locks locks;
        report_lost_message();
        tell_again();
        save_quiet_watchers();
    };
    hooks.list_application_objects = list_objects;
    hooks.find_application_attributes = lwm2m_findByUri_extobj_attr;
    client_hooks.claim_requests = [] {
        kron_dxi_register(dxi::kLwm2mIds, dxi_LWM2M_Handler);
        kron_dxi_register(dxi::kMoreLwm2mIds, dxi_LWM2M_Handler);
    };
    client_hooks.load_rebootstrap_request = [](bool* is_requested) {
        std::uint32_t value;
        const int result = lwm2m_app_load_rebootstrap(&value);
        *is_requested = value != 0;
        return result;
    };
}

bool lwm2m_instance_exists(std::uint16_t object_id, std::uint16_t instance_id) {
    const Locks locks;
    if (const lwm2m_object* const object = find_object(object_id))
        return object->find(instance_id) != nullptr;
    for (const lwm2m_app_ctx& application : each(applications)) {
        if (is_listed(application.objects, object_id, instance_id)) return true;
    }
    return false;
}

int dxi_Net_LWM2M_Register_App(lwm2m_handle* out) {
    return register_application(out, nullptr, nullptr, 0);
}

int dxi_Net_LWM2M_Register_App_Cb(lwm2m_handle* out, void* user_data, lwm2m_app_callback callback) {
    if (!is_ready()) return not_ready();
    if (out == nullptr || callback == nullptr) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle [0x%x], app_cb[0x%x]\n", to_word(out),
                      to_word(callback));
    }
    return register_application(out, user_data, callback, 0);
}

int dxi_Net_LWM2M_DeRegister_App(lwm2m_handle handle) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0)
        return REFUSE(LWM2M_BAD_PARAMETER, "Invalid input parameters - handle [0x%x]\n", 0);
    return with_application(handle, [=](lwm2m_app_ctx& application) -> int {
        SERVICE_LOG(HIGH, " De-registering the application info pertaining to the handle[0x%x]\n",
                    handle);
        free_observations(application);
        if (const int failure = delete_objects(application)) return failure;
        SERVICE_LOG(HIGH,
                    " Successfully de-registered the application and released the resources for "
                    "handle[0x%x]\n",
                    handle);
        destroy(&application);
        return LWM2M_OK;
    });
}

int lwm2m_app_notify_all(lwm2m_info* message) {
    if (message == nullptr)
        return REFUSE(LWM2M_BAD_PARAMETER, "Invalid input parameters - lwm2m_info[0x%x]\n", 0);
    // The client tells of its restart when it has already stopped.
    if (!ends_all(*message) && !is_initialised()) return LWM2M_FAILED;
    SERVICE_LOG(HIGH, " Application callback notification - msg_type[%d]", message->msg_type);
    const Locks locks;
    const std::uint8_t type = message->msg_type;
    if (type == LWM2M_MSG_EVENT) return tell_event(*message);
    const bool is_reset =
        type == LWM2M_MSG_CANCEL_OBSERVE && (message->obj_mask & LWM2M_URI_OBJECT) == 0;
    if (is_reset) end_watcher(*message);
    if (is_reset || type == LWM2M_MSG_DELETE_ALL) return broadcast(*message);
    if (type >= LWM2M_MSG_READ && type <= LWM2M_MSG_CREATE) return route(*message);
    return REFUSE(LWM2M_UNSUPPORTED, "LWM2M msg_type[0x%x] is not supported", type);
}

namespace lwm2m_service {

bool is_initialised() {
    if (lwm2m_client_data.state != 0 && context() != nullptr) return true;
    SERVICE_LOG(ERROR, "LWM2M application interface module is not initialized yet");
    return false;
}

lwm2m_app_ctx* find_application(lwm2m_handle handle) {
    lwm2m_app_ctx* application = applications;
    while (application != nullptr && application->handle != handle) application = application->next;
    return application;
}

int unknown_handle(lwm2m_handle handle) {
    return REFUSE(LWM2M_UNKNOWN, "Invalid handle [0x%x] passed by the caller\n", handle);
}

void keep_radio_up() {
    if (cfg_info.enable_psm && may_await_network()) lwm2m_psm_cancel_vote(context());
}

int register_application(lwm2m_handle* out, void* user_data, lwm2m_app_callback callback,
                         std::uint32_t module) {
    const Locks locks;
    if (!is_ready()) return not_ready();
    if (out == nullptr)
        return REFUSE(LWM2M_BAD_PARAMETER, "Invalid input parameters - handle [0x%x]\n", 0);
    keep_radio_up();
    const bool is_host = module == 0 && context() != nullptr;
    if (is_host && context()->psm != nullptr) context()->psm->has_host = true;
    lwm2m_handle handle;
    do {
        handle = secure_random_u32();
        if (handle == 0) return LWM2M_FAILED;
    } while (find_application(handle) != nullptr);
    auto* const application = static_cast<lwm2m_app_ctx*>(lwm2m_calloc(1, sizeof(lwm2m_app_ctx)));
    if (application == nullptr || (module != 0 && !kHandles.adopt(handle))) {
        lwm2m_free(application);
        return REFUSE(LWM2M_NO_MEMORY,
                      "Resource allocation failure for application handle context\n");
    }
    do {
        application->id = shared().next_id++;
    } while (lwm2m_idlist_find(applications, application->id) != nullptr);
    application->handle = *out = handle;
    application->module = module;
    application->user_data = user_data;
    application->callback = callback;
    applications = lwm2m_idlist_add(applications, application);
    SERVICE_LOG(HIGH,
                "Successfully registered the application and allocated handle[0x%x -> 0x%x]\n",
                handle, to_word(application));
    return LWM2M_OK;
}

int deliver(lwm2m_app_ctx& application, const lwm2m_info& message) {
    if (application.callback == nullptr) return LWM2M_FAILED;
    Copier copier = Copier::for_application(application);
    lwm2m_info filled = message;
    filled.payload =
        message.payload ? copier.bytes(message.payload, message.payload_length) : nullptr;
    filled.attributes = copier.record(message.attributes);
    lwm2m_info* const copy = copier.place(filled);
    const bool is_module = application.module != 0;
    if (const int failure = is_module ? copier.hand_over() : copier.result()) return failure;

    const lwm2m_handle handle = application.handle;
    const int status = application.callback(handle, copy, application.user_data);
    SERVICE_LOG(HIGH, " Application callback status[%d] for handle[0x%x]\n", status, handle);
    pause_after_callback();
    return is_module ? LWM2M_OK : status;
}

coap::Memory memory_of(const lwm2m_app_ctx& application) {
    if (application.module == 0) return {};
    return {application.module,
            net_utils_find_shm_region(application.handle, net::kRegionLwm2m, application.module)};
}

void pause_after_callback() { timer_sleep_ms(kPauseMs); }

}  // namespace lwm2m_service
