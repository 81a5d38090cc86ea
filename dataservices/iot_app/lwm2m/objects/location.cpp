// Object 6, Location: the last fix that the location service has kept for the client.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/location/lwm2m/lwm2m.h"

IOTAPP_LOG_SOURCE("object_location");

using namespace lwm2m_client;

namespace {

constexpr const char* kDeletedMarker = marker_of(kLocationObject);

enum Resource : std::uint16_t {
    kLatitude,
    kLongitude,
    kAltitude,
    kRadius,
    kVelocity,
    kTimestamp,
    kSpeed,
};
constexpr std::uint16_t kAll[] = {kLatitude, kLongitude, kAltitude, kRadius,
                                  kVelocity, kTimestamp, kSpeed};

// An application's radius holds for the fix that was the last when it was set.
struct Location : lwm2m_instance {
    bool has_radius;
    float radius;
    std::uint64_t radius_timestamp;
};

dxi_loc_fix last_fix() {
    dxi_loc_fix fix;
    get_m2m_gps_data(&fix, nullptr, nullptr);
    return fix;
}

std::uint32_t whole(double value) { return value > 0 ? std::min<double>(value, INT32_MAX) : 0; }
std::uint32_t in_km_per_hour(float metres_per_second) {
    return whole(metres_per_second * 18.0 / 5);
}

// A horizontal velocity with uncertainty, as 3GPP TS 23.032 has it.
std::array<std::uint8_t, 5> location_setVelocity(std::uint32_t bearing, std::uint16_t speed,
                                                 std::uint8_t uncertainty) {
    constexpr std::uint16_t kWithUncertainty = 0x2000, kBearingBits = 0x1FF;
    std::array<std::uint8_t, 5> bytes;
    ByteWriter out(bytes);
    out.be16(kWithUncertainty | (bearing & kBearingBits));
    out.be16(speed);
    out.u8(uncertainty);
    return bytes;
}

std::uint8_t give_float(double number, lwm2m_value& value) {
    value_set_float(number, &value);
    return coap::kContent;
}

std::uint8_t prv_location_read(std::uint16_t id, int* count, lwm2m_value** values,
                               lwm2m_object* object, std::uint16_t, lwm2m_server*) {
    const auto* const location = object->find<Location>(id);
    if (location == nullptr) return coap::kNotFound;
    dxi_loc_fix fix = last_fix();
    if (location->has_radius && location->radius_timestamp == fix.timestamp)
        fix.accuracy = location->radius;
    return read_each(kAll, count, values,
                     [&](lwm2m_value& value) { return prv_res2tlv(fix, value); });
}

std::uint8_t prv_location_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                   lwm2m_object* object, lwm2m_server*) {
    if (object->find(id) == nullptr) return coap::kNotFound;
    return read_each(kAll, count, values, [](lwm2m_value& value) {
        return value.id <= kSpeed ? coap::kContent : coap::kNotFound;
    });
}

// The mandatory resources must be named, but their values are the fix's.
std::uint8_t prv_location_create(std::uint16_t id, int count, lwm2m_value* values,
                                 lwm2m_object* object, bool) {
    if (object->instances != nullptr) return coap::kBadRequest;
    if (const auto missing =
            first_missing(Values(values, count), {kLatitude, kLongitude, kTimestamp})) {
        LWM2M_LOG(HIGH, "LWM2M_LOG: failed for mandatory resource id %d \n", *missing);
        return coap::kBadRequest;
    }
    if (object->add<Location>(id) == nullptr) return coap::kInternalError;
    efs_unlink(kDeletedMarker);
    return coap::kCreated;
}

std::uint8_t prv_location_delete(std::uint16_t id, lwm2m_object* object) {
    return delete_and_mark(*object, id, kDeletedMarker);
}

int location_set_radius(const lwm2m_data* request, lwm2m_object* object) {
    std::uint16_t instance_id;
    lwm2m_value value;
    if (!value_to_set(request, &instance_id, &value) || !object || !object->instances)
        return LWM2M_LOG(ERROR, "LWM2m_LOG : passed arguments are NULL\n"), 0;
    double radius = 0;
    if (value.id != kRadius || !value_get_float(&value, &radius)) return 0;

    auto& location = *static_cast<Location*>(object->instances);
    location.has_radius = true;
    location.radius = radius;
    location.radius_timestamp = last_fix().timestamp;
    LWM2M_LOG(HIGH, "radius: %d.%d\n", whole(radius), whole(std::fmod(radius, 1) * 1000));
    return 1;
}

void clean(lwm2m_object* object) { lwm2m_idlist_free(std::exchange(object->instances, nullptr)); }

}  // namespace

lwm2m_object* get_object_location() {
    lwm2m_object* const object = new_object(kLocationObject);
    if (object == nullptr) return nullptr;
    object->read = prv_location_read;
    object->discover = prv_location_discover;
    object->create = prv_location_create;
    object->remove = prv_location_delete;
    object->app_set = location_set_radius;
    object->clean = clean;
    if (file_exists(kDeletedMarker) || object->add<Location>(0) != nullptr) return object;
    free_object(object);
    return nullptr;
}

std::uint8_t prv_res2tlv(const dxi_loc_fix& fix, lwm2m_value& value) {
    switch (value.id) {
        case kLatitude:
            return give_float(fix.latitude, value);
        case kLongitude:
            return give_float(fix.longitude, value);
        case kAltitude:
            return give_float(fix.altitude, value);
        case kRadius:
            return give_float(fix.accuracy, value);
        case kVelocity: {
            const auto bytes = location_setVelocity(whole(fix.bearing), in_km_per_hour(fix.speed),
                                                    in_km_per_hour(fix.speed_accuracy));
            return give_bytes(bytes.data(), bytes.size(), value);
        }
        case kTimestamp:
            return give_int(fix.timestamp / 1000, value);
        case kSpeed:
            return give_float(fix.speed, value);
        default:
            return coap::kNotFound;
    }
}
