// The client's own objects. Each is a source in `objects` and a row here; `client/setup.cpp` makes
// it. Every other object belongs to an application.
#pragma once

#include <cstdint>

namespace lwm2m_client {

enum ObjectId : std::uint16_t {
    kSecurityObject = 0,
    kServerObject = 1,
    kAccessControlObject = 2,
    kDeviceObject = 3,
    kConnectivityMonitoringObject = 4,
    kFirmwareObject = 5,
    kLocationObject = 6,
    kConnectivityStatisticsObject = 7,
    kSoftwareObject = 9,
    kCellularObject = 10,
    kApnProfileObject = 11,
    kCapabilityObject = 15,
};

// What applications may do with an object. All of them may read it.
enum Use : std::uint8_t {
    kObservable = 1,
    kSettable = 2,
    kCreatable = 4,  // and delete
    kFirmwareCreatable =
        8,  // likewise, but only the firmware itself: neither the host nor a module
    kAnyUse = kObservable | kSettable | kCreatable | kFirmwareCreatable,
};

inline constexpr std::uint16_t kNoPackage = 0xFFFF;

struct ObjectKind {
    ObjectId id;
    const char* file;    // of its instances; null: it keeps none
    const char* marker;  // the file that tells that a server has deleted its only instance
    std::uint8_t uses = 0;
    std::uint16_t package = kNoPackage;  // the resource whose blocks applications take one by one
    bool outlives_reset = false;         // its file, not the marker
};

inline constexpr ObjectKind kObjectKinds[] = {
    {kSecurityObject, "/datatx/lwm2m/security_obj_pr", nullptr},
    {kServerObject, "/datatx/lwm2m/server_obj_pr", nullptr},
    {kAccessControlObject, "/datatx/lwm2m/acl_obj_pr", nullptr},
    {kDeviceObject, "/datatx/lwm2m/device_obj_pr", "/datatx/lwm2m/device_obj_delete_pr", kSettable},
    // Its names are those of the modem's profiles, which a reset of the client leaves alone.
    {kConnectivityMonitoringObject, "/datatx/lwm2m/conn_mon_obj_pr",
     "/datatx/lwm2m/conn_mon_obj_obj_delete_pr", 0, kNoPackage, true},
    {kFirmwareObject, "/datatx/lwm2m/firmware_obj_pr", "/datatx/lwm2m/firmware_obj_delete_pr",
     kFirmwareCreatable, 0},
    {kLocationObject, nullptr, "/datatx/lwm2m/location_obj_delete_pr"},
    {kConnectivityStatisticsObject, nullptr, "/datatx/lwm2m/conn_stat_obj_delete_pr"},
    {kSoftwareObject, "/datatx/lwm2m/software_mgnt_obj_pr", nullptr, kAnyUse, 2},
    {kCellularObject, "/datatx/lwm2m/cell_nw_conn_obj_pr", nullptr, kAnyUse & ~kObservable},
    {kApnProfileObject, "/datatx/lwm2m/apn_conn_obj_pr", nullptr, kAnyUse & ~kObservable},
    {kCapabilityObject, "/datatx/lwm2m/device_cap_mgnt_obj_pr", nullptr, kAnyUse},
};

// Null for an application's object.
constexpr const ObjectKind* kind_of(std::uint16_t id) {
    for (const ObjectKind& kind : kObjectKinds) {
        if (kind.id == id) return &kind;
    }
    return nullptr;
}

constexpr bool is_client_object(std::uint16_t id) { return kind_of(id) != nullptr; }

// Whether it is an object of the client with this use.
constexpr bool allows(std::uint16_t id, Use use) {
    const ObjectKind* const kind = kind_of(id);
    return kind != nullptr && (kind->uses & use) != 0;
}

constexpr bool takes_packages(std::uint16_t id) {
    return is_client_object(id) && kind_of(id)->package != kNoPackage;
}

constexpr const char* file_of(ObjectId id) { return kind_of(id)->file; }
constexpr const char* marker_of(ObjectId id) { return kind_of(id)->marker; }

}  // namespace lwm2m_client
