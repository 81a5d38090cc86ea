// What the files of this folder share. It changes under the engine's lock and the applications'
// mutex.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/owned.h"
#include "dataservices/iot_app/coap/memory.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/service/service.h"

#define SERVICE_LOG(level, ...) IOTAPP_LOG(level, "DXI_LWM2M_LOG : " __VA_ARGS__)
// Logs why, and is the result.
#define REFUSE(result, ...) (SERVICE_LOG(ERROR, __VA_ARGS__), int{result})

struct lwm2m_app_observation {
    lwm2m_app_observation* next;
    std::uint16_t id;  // of the object
    std::uint16_t instance_id, resource_id;
    std::uint8_t mask;
    std::uint32_t callback;  // of its list's generation
};

struct lwm2m_app_ctx {
    enum Generation : std::uint8_t { kFirst, kSecond };

    lwm2m_app_ctx* next;
    std::uint16_t id;
    lwm2m_handle handle;
    std::uint32_t module;  // 0: the firmware
    lwm2m_app_observation* observations[2];
    Generation generation;  // whose observations are served
    void* user_data;
    lwm2m_app_callback callback;
    registered_extobj_info* objects;  // that it has created
};

// The client's entry for all its messages. 0; -7 when nobody has the object; or another failure.
int lwm2m_app_notify_all(lwm2m_info* message);
// 1 when an observer has taken it.
int lwm2m_app_observe_notify(std::uint8_t mask, std::uint16_t object_id, std::uint16_t instance_id,
                             std::uint16_t resource_id, const lwm2m_data* data);
// During an encoding in the link format; else null.
const lwm2m_attributes* lwm2m_findByUri_extobj_attr(const lwm2m_uri* path);

// 0 or -1; a load also -3. A file that is missing loads as nothing.
int lwm2m_app_store_obj_persistence(std::uint16_t object_id, std::uint16_t instance_id);
// Removes the record; with `kNoId`, those of all objects that are not the client's.
int lwm2m_app_drop_obj_persistence(std::uint16_t object_id, std::uint16_t instance_id);
int lwm2m_app_load_obj_persistence(registered_extobj_info** out);
int lwm2m_app_store_rebootstrap(std::uint32_t value);
int lwm2m_app_load_rebootstrap(std::uint32_t* out);

extern const kron_dxi_handler dxi_LWM2M_Handler;

namespace lwm2m_service {

using dxi::to_word;
using lwm2m_client::each;

// Of one module: its instances, and its observations of a generation, for each handle.
inline constexpr std::uint32_t kMostHandles = 4, kMostRecords = 128;
// Of one application: the servers' observations.
inline constexpr std::uint32_t kMostWatchers = 256;

extern lwm2m_app_ctx* applications;
extern const dxi::Owned kHandles;

bool is_initialised();  // logs when it is not
lwm2m_app_ctx* find_application(lwm2m_handle handle);
int unknown_handle(lwm2m_handle handle);

// Holds both locks for a scope.
struct Locks {
    const lwm2m_client::EngineLock engine;
    const Lock mutex{lwm2m_client::application_mutex};
};

void keep_radio_up();

// Runs `int work(lwm2m_app_ctx&)` with the locks.
template <class Work>
int with_application(lwm2m_handle handle, Work work) {
    const Locks locks;
    if (!is_initialised()) return LWM2M_WRONG_STATE;  // it may have ended meanwhile
    keep_radio_up();
    lwm2m_app_ctx* const application = find_application(handle);
    return application != nullptr ? work(*application) : unknown_handle(handle);
}

// Until `bool visit(lwm2m_app_ctx&)` is false. A callback may end any registration.
template <class Visit>
void for_each_application(Visit visit) {
    for (lwm2m_app_ctx* application = applications; application != nullptr;) {
        const std::uint16_t id = application->id;
        if (!visit(*application)) return;
        for (application = applications; application != nullptr && application->id <= id;)
            application = application->next;
    }
}

// `module` is whose callback it is, and whose pool gets the results.
int register_application(lwm2m_handle* out, void* user_data, lwm2m_app_callback callback,
                         std::uint32_t module);
coap::Memory memory_of(const lwm2m_app_ctx& application);
void pause_after_callback();

// From the record alone. False: it was not there.
bool unlist(registered_extobj_info& object, std::uint16_t instance_id);
// From the record and, if it is of a client's object, from that. 0, or the client's failure.
int remove_instance(registered_extobj_info& object, std::uint16_t instance_id);
int deliver(lwm2m_app_ctx& application, const lwm2m_info& message);

// ---- The servers that observe applications' objects

// For another observation. False when the application has too many: nobody would tell a server that
// one of its own has gone, so the new one is refused.
[[nodiscard]] bool make_room(lwm2m_handle application, const lwm2m_info& request);
void note_watcher(lwm2m_handle application, const lwm2m_info& request);  // an observe, or its end
// A server that observes anew with another token has forgotten the earlier one, and many never say
// so. The application hears of that end first.
void end_replaced(lwm2m_handle application, const lwm2m_info& request);
void note_answer(const lwm2m_app_data& answer, std::uint16_t message_id);
void end_watcher(lwm2m_info& reset);  // which then names the observation that it has ended
void end_watchers_of(std::uint16_t server);
// Tells the application that has created the instance, once the server has heard of that.
void tell_watchers(lwm2m_handle application, std::uint16_t object_id, std::uint16_t instance_id);
void tell_due_watchers();
void tell_again();           // those that had no room, or no time
void save_watchers();        // what has changed
void save_quiet_watchers();  // only when that was a while ago
void forget_watchers();      // but for their file

// ---- Messages

void forget_messages();      // those that wait for their acknowledgement
void report_lost_message();  // of these, the next one whose connection has been closed

// The word behind a module's second-generation callback, once that has run.
void release_status_word(const std::uint32_t (&words)[5]);

template <class Id>
lwm2m_uri path_in(const lwm2m_id_node<Id>& node) {
    if ((node.mask & LWM2M_URI_RESOURCE) != 0)
        return lwm2m_client::path_of(node.object_id, node.instance_id, node.resource_id);
    return (node.mask & LWM2M_URI_INSTANCE) != 0
               ? lwm2m_client::path_of(node.object_id, node.instance_id)
               : lwm2m_client::path_of(node.object_id);
}

}  // namespace lwm2m_service
