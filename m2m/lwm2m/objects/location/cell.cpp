#include <cstring>

#include "m2m/lwm2m/objects/location/location.h"

TRACE_SOURCE("brant_cell_based_location_object", TC_LWM2M);

namespace lwm2m::objects {
namespace {

enum : int {
    kLatitude = 10,
    kLongitude = 11,
    kAccuracy = 12,
    kFixType = 13,
    kTimestamp = 14,
    kValidity = 15,
};

constexpr Resource kResources[] = {
    {kLatitude, "Latitude", kFloat, 1, 1, kReadWrite},
    {kLongitude, "Longitude", kFloat, 1, 1, kReadWrite},
    {kAccuracy, "Accuracy", kInteger, 1, 1, kReadWrite},
    {kFixType, "FixType", kInteger, 1, 1, kReadWrite},
    {kTimestamp, "Timestamp", kInteger, 1, 1, kReadWrite},
    {kValidity, "Validity", kInteger, 1, 1, kReadWrite},
};

struct Position {
    double latitude, longitude;
    std::int32_t accuracy, fix_type;
    std::int64_t timestamp;
    std::int32_t validity;
};

// Hands the resource's field to `use`.
template <typename Use>
int with_field(Call& call, Use use) {
    auto& position = call.data<Position>();
    switch (call.resource) {
        case kLatitude:
            return use(position.latitude);
        case kLongitude:
            return use(position.longitude);
        case kAccuracy:
            return use(position.accuracy);
        case kFixType:
            return use(position.fix_type);
        case kTimestamp:
            return use(position.timestamp);
        case kValidity:
            return use(position.validity);
    }
    return kInternalError;
}

// A value of the field's own width, or one of four bytes. `wrong_size` is a format for the length.
template <typename Narrow, typename Field>
int take_either(const Call& call, Field& field, const char* wrong_size) {
    Narrow narrow;
    if (call.value.size() == sizeof field) {
        std::memcpy(&field, call.value.data(), sizeof field);
    } else if (call.value.size() == sizeof narrow) {
        std::memcpy(&narrow, call.value.data(), sizeof narrow);
        field = narrow;
    } else {
        AGENT_TRACE(ERROR, wrong_size, static_cast<int>(call.value.size()));
        return kInternalError;
    }
    return kChanged;
}

int take(const Call& call, double& field) {
    return take_either<float>(call, field, "Wrong float byte size: %d");
}

int take(const Call& call, std::int64_t& field) {
    return take_either<std::int32_t>(call, field, "Wrong Time byte size: %d");
}

int take(const Call& call, std::int32_t& field) {
    const auto value = call.word();
    if (value) field = *value;
    return changed_if(value.has_value());
}

int read(Call& call) {
    return with_field(call, [&](auto field) { return call.serve(field); });
}

int write(Call& call) {
    return with_field(call, [&](auto& field) { return take(call, field); });
}

constexpr Object kCellLocation{
    .id = 33209,
    .name = "Cell Based Location",
    .minimum = 1,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_CellBasedLocObject_Handler,
    .trace_source = "brant_cell_based_location_object",
    .delete_trace = "CellBasedLoc Delete Instance %d Required.",
    .is_made_by_servers = false,
    .new_data = make_data<Position>,
    .read = read,
    .write = write,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_CellBasedLocObject_Define(TarnStaticClient* client) { define<kCellLocation>(client); }
void Brant_CellBasedLocObject_Start(TarnStaticClient* client) {
    make_instance(client, kCellLocation, 0);
}
LWM2M_OBJECT_HANDLER(Brant_CellBasedLocObject_Handler, kCellLocation)
