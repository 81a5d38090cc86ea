// What the files of object 4 share: monitoring.cpp holds its resources, and monitoring_apns.cpp the
// names of the APNs.
#pragma once

#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/iot_app/pcx/clients.h"

namespace lwm2m_client::monitoring {

// In carrier mode an APN's id tells its class: 2, 3, 6 and 7 have the ids 0 to 3.
inline constexpr std::uint16_t kPrimaryApn = 0, kClassIds = 4;

struct Monitor : lwm2m_instance {
    lwm2m_connectivity link;  // as it was last read
    std::uint8_t bearer_count;
    std::uint8_t bearers[3];
    lwm2m_resinst_str* addresses;
    lwm2m_resinst_str* routers;
    lwm2m_resinst_str* apns;
};

Monitor* monitor_of(const lwm2m_context* context);  // null without the instance

[[nodiscard]] bool set_default_apns(Monitor& monitor);  // those of carrier mode
// All of the names or none: 2.04, or why not. They are stored, and the client's thread is told.
std::uint8_t write_apns(Monitor& monitor, const lwm2m_value& value, std::uint16_t resource_instance,
                        bool replaces);

}  // namespace lwm2m_client::monitoring
