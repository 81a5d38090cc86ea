// The module's own identifiers.
#include "m2m/lwm2m/objects/identity/identity.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/m2mb/info/identity.h"

namespace lwm2m::objects {
namespace {

enum : int { kDerivedId = 0, kSecondaryId = 1, kFactoryImei = 2, kChangedImei = 3 };

constexpr std::size_t kImeiSize = 20;

constexpr Resource kResources[] = {
    {kDerivedId, "Brant:IoT:ID", kString, 1, 1, kRead},
    {kSecondaryId, "Secondary Brant ID", kString, 1, 1, kRead},
    {kFactoryImei, "IMEI", kString, 1, 1, kRead},
    {kChangedImei, "Serial Number", kString, 1, 1, kRead},
};

int read_changed_imei(Call& call) {
    char imei[kImeiSize], factory_imei[kImeiSize];
    if (brant_lwm2m_utils_get_imei(imei, sizeof imei) != 0 ||
        brant_lwm2m_utils_get_factory_imei(factory_imei, sizeof factory_imei) != 0) {
        return kInternalError;
    }
    return call.serve(std::string_view(factory_imei).starts_with(imei) ? "" : imei);
}

int read(Call& call) {
    switch (call.resource) {
        case kDerivedId: {
            const char* identifier = _m2mb_info_getDerivedId();
            return call.serve(identifier != nullptr ? identifier : "");
        }
        case kSecondaryId:
            return call.serve("");
        case kFactoryImei:
            return call.serve_text(
                brant_lwm2m_utils_get_factory_imei(call.scratch.text, kTextSize));
        case kChangedImei:
            return read_changed_imei(call);
    }
    return kInternalError;
}

constexpr Object kIds{
    .id = 33207,
    .name = "Brant IDs",
    .minimum = 1,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_IDsObject_Handler,
    .trace_source = "brant_ids_object",
    .delete_trace = "BrnIDs Delete Instance %d Required.",
    .is_permanent = true,
    .read = read,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_IDsObject_Define(TarnStaticClient* client) { define<kIds>(client); }
void Brant_IDsObject_Start(TarnStaticClient* client) { make_instance(client, kIds, 0); }
LWM2M_OBJECT_HANDLER(Brant_IDsObject_Handler, kIds)
