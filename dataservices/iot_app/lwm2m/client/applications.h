// What applications do to the client's own objects, and their say in its start. Callers hold the
// engine's lock. Without a context the calls fail.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/applications.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"

// Sends the servers an update. 0; -7 when there is no such instance; -1.
int lwm2m_app_delete_instance(std::uint16_t object_id, std::uint16_t instance_id);
// Likewise. 0; -12 when the instance exists; -1.
int lwm2m_app_create_instance(lwm2m_value* values, int count, std::uint16_t object_id,
                              std::uint16_t instance_id);
int lwm2m_app_set_value(const lwm2m_data* data);  // its first resource; 0 or -1
// An instance or a resource, as a new tree for `lwm2m_client::free_data`. 0 or -1.
int lwm2m_app_get_values(const lwm2m_uri& path, lwm2m_data** out);

// 0, or an `lwm2m_result`.
int lwm2m_app_config_bootstrap(const lwm2m_config_data* request);

// Tells the applications' interface whether there is a bootstrap server, and whether that has done
// its work. On request it has to do it again.
void lwm2m_apply_rebootstrap_request(lwm2m_context* context, bool is_requested);

// Whose instances are whose, and the wish for a new bootstrap. They outlast a restart, but neither
// a factory reset nor that bootstrap.
void lwm2m_forget_application_files();

namespace lwm2m_client {

inline constexpr char kApplicationObjectsFile[] = "/datatx/lwm2m/application_obj_pr";
inline constexpr char kApplicationWatchersFile[] = "/datatx/lwm2m/application_watchers_pr";
// When older firmware has written it, with the newest 64 observations of maybe more.
inline constexpr std::uint32_t kCutWatchersSize = 64 * 24;

// An instance's resources in one array. It borrows what they point to.
class FlatValues {
  public:
    explicit FlatValues(const lwm2m_instance_info& instance);
    ~FlatValues() { lwm2m_free(array); }
    FlatValues(const FlatValues&) = delete;
    FlatValues& operator=(const FlatValues&) = delete;

    lwm2m_value* array;  // null for none, and without memory
    int count = 0;       // less than announced when the list ends early
};

}  // namespace lwm2m_client
