// The objects of applications, as each server knows them. A registration notes what it lists; when
// that is no longer what the applications have, the server gets an update.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/object.h"

// An object, and the ids of its instances. Lists of both are in the order of their ids.
struct registered_extobj_info {
    registered_extobj_info* next;
    std::uint16_t id;
    lwm2m_instance* instances;
};

// ---- The window: after a start, the registration waits for the applications' objects

void StartExtObjCreateWindow(lwm2m_context* context);
bool IsInExtObjCreateWindow();
void StopExtObjCreateWindow();

// ---- The records

// For each item of a list of links that is being made; this ends the window. 0 or -1.
int storeRegisteringExtObj(lwm2m_server* server, std::uint16_t object_id, std::uint16_t instance_id,
                           bool has_instance);
void storeRegisteredExtObj(lwm2m_server* server, bool has_succeeded);  // at the reply
void extObjRegUpdateCheck(lwm2m_server* server);
void cleanExtObjInfoList(lwm2m_server* server);  // it has seen nothing; also on flash
void deleteExtObjInfoList(registered_extobj_info* list);

// 0 or -1. A file that cannot be written or read is removed.
int persistRegisterdExtObj();
int loadRegisterdExtObj(lwm2m_context* context);  // for the servers that are registered

namespace lwm2m_client {

inline constexpr char kRegisteredObjectsFile[] = "/datatx/lwm2m/registed_ext_obj_pr";

// Adds what the list lacks; with `kNoId`, only the object. Without memory it stays as it is.
[[nodiscard]] bool add_to_list(registered_extobj_info** list, std::uint16_t object_id,
                               std::uint16_t instance_id);
bool is_listed(registered_extobj_info* list, std::uint16_t object_id, std::uint16_t instance_id);

// Before a list of links is made for it, under `application_mutex`.
void begin_registering(lwm2m_server& server);

void free_object_lists(lwm2m_server* server);  // both, in memory only

// As `registration_update`, to all servers, when these objects have changed. The window leaves it
// to its end: by then they may be what the servers know.
std::uint8_t tell_of_ext_objects();

// For the client's thread: a window that has run out means a check of the registered servers.
void take_window_end();

}  // namespace lwm2m_client
