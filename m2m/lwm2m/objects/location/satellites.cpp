#include <algorithm>

#include "m2m/lwm2m/objects/location/location.h"
#include "m2m/lwm2m/services/location.h"
#include "platform/bytes/bytes.h"

namespace lwm2m::objects {
namespace {

enum : int {
    kLatitude = 0,
    kLongitude = 1,
    kAltitude = 2,
    kUncertainty = 3,
    kVelocity = 4,
    kTimestamp = 5,
    kSpeed = 6,
};

constexpr std::uint32_t kHorizontal = 0;  // the only kind of velocity that is coded
constexpr int kFullCircleDegrees = 360;

constexpr Resource kResources[] = {
    {kLatitude, "Latitude", kFloat, 1, 1, kRead},
    {kLongitude, "Longitude", kFloat, 1, 1, kRead},
    {kAltitude, "Altitude", kFloat, 1, 1, kRead},
    {kUncertainty, "Uncertainty", kFloat, 1, 1, kRead},
    {kVelocity, "Velocity", kOpaque, 1, 1, kRead},
    {kTimestamp, "Timestamp", kTime, 1, 1, kRead},
    {kSpeed, "Speed", kFloat, 1, 1, kRead},
};

// Of the last fix that had one.
struct Velocity {
    std::uint32_t kind;
    std::uint16_t bearing;
    std::uint16_t speed;
};

std::uint16_t rounded(double value) {
    return value > 0 ? static_cast<std::uint16_t>(std::min<double>(value + 0.5, UINT16_MAX)) : 0;
}

// As in 3GPP TS 23.032: four bits of kind, three spare ones, nine of bearing, sixteen of speed.
int read_velocity(Call& call, const M2MB_GNSS_POSITION_T& fix) {
    auto& velocity = call.data<Velocity>();
    if (fix.speed_valid == 1) {
        velocity = {fix.speed_kind,
                    static_cast<std::uint16_t>(rounded(fix.heading) % kFullCircleDegrees),
                    rounded(fix.speed)};
    }
    if (velocity.kind != kHorizontal) return kInternalError;
    std::uint8_t octets[4];
    ByteWriter writer(octets);
    writer.be16(velocity.bearing);
    writer.be16(velocity.speed);
    return call.serve_bytes(octets, sizeof octets);
}

int read(Call& call) {
    const M2MB_GNSS_POSITION_T* last = nullptr;
    if (brant_lwm2m_utils_gnss_get_location(&last) != 0) return kInternalError;
    const M2MB_GNSS_POSITION_T& fix = *last;
    const auto serve = [&](std::uint8_t valid, double value) {
        return call.serve(valid == 1 ? value : 0.0);
    };
    switch (call.resource) {
        case kLatitude:
            return serve(fix.latitude_valid, fix.latitude);
        case kLongitude:
            return serve(fix.longitude_valid, fix.longitude);
        case kAltitude:
            return serve(fix.altitude_valid, fix.altitude);
        case kUncertainty:
            return serve(fix.uncertainty_valid, fix.uncertainty);
        case kVelocity:
            return read_velocity(call, fix);
        case kTimestamp:
            return call.serve(
                static_cast<std::int64_t>(fix.time_valid == 1 ? fix.utc_ms / 1000 : 0));
        case kSpeed:
            return serve(fix.velocity_valid, fix.third_component);
    }
    return kInternalError;
}

constexpr Object kLocation{
    .id = 6,
    .name = "Location",
    .minimum = 0,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_LocationObject_Handler,
    .trace_source = "brant_location_object",
    .delete_trace = "Location Delete Instance %d Required.",
    .new_data = make_data<Velocity>,
    .read = read,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_LocationObject_Define(TarnStaticClient* client) { define<kLocation>(client); }
void Brant_LocationObject_Start(TarnStaticClient* client) { make_instance(client, kLocation, 0); }
LWM2M_OBJECT_HANDLER(Brant_LocationObject_Handler, kLocation)
