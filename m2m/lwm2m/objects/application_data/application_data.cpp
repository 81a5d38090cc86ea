#include "m2m/lwm2m/objects/application_data/application_data.h"

#include "m2m/lwm2m/services/appdata.h"

namespace lwm2m::objects {
namespace {

enum : int { kUplinkData = 0, kDownlinkData = 1, kApplicationId = 2 };

constexpr Resource kResources[] = {
    {kUplinkData, "Uplink Data", kOpaque, 0, 1, kRead},
    {kDownlinkData, "Downlink Data", kOpaque, 0, 1, kReadWrite},
    {kApplicationId, "Application ID", kInteger, 0, 1, kReadWrite},
};

struct Application {
    std::int32_t id;
};

int read_data(Call& call, AppDataDirection direction) {
    Buffer& copy = call.scratch.buffer;
    brant_lwm2m_utils_appdata_get(&copy, call.instance, direction);  // fails for an empty one
    return call.serve_bytes(copy.data, copy.length);
}

int read(Call& call) {
    switch (call.resource) {
        case kUplinkData:
            return read_data(call, kUplink);
        case kDownlinkData:
            return read_data(call, kDownlink);
        case kApplicationId:
            return call.serve(call.data<Application>().id);
    }
    return kInternalError;
}

int write_id(Call& call) {
    const auto id = call.word();
    if (id) call.data<Application>().id = *id;
    return changed_if(id.has_value());
}

int write(Call& call) {
    switch (call.resource) {
        case kUplinkData:
            return kNotAllowed;
        case kDownlinkData:
            return changed_if(brant_lwm2m_utils_appdata_set(kDownlink, call.value.data(),
                                                            call.value.size(), call.instance) == 0);
        case kApplicationId:
            return write_id(call);
    }
    return kInternalError;
}

constexpr Object kApplicationData{
    .id = 33205,
    .name = "Brant Application Data",
    .minimum = 0,
    .maximum = kAppDataInstances,
    .resources = kResources,
    .handler = Brant_ApplicationDataObject_Handler,
    .trace_source = "brant_application_data_object",
    .delete_trace = "BrnApplicationData Delete Instance %d Required.",
    .new_data = make_data<Application>,
    .read = read,
    .write = write,
    .value_limit = kAppDataLimit,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_ApplicationDataObject_Define(TarnStaticClient* client) {
    define<kApplicationData>(client);
}
void Brant_ApplicationDataObject_Start(TarnStaticClient* client) {
    make_instance(client, kApplicationData, 0);
}
LWM2M_OBJECT_HANDLER(Brant_ApplicationDataObject_Handler, kApplicationData)
