#include "m2m/lwm2m/objects/extension/extension.h"

#include <algorithm>

#include "m2m/lwm2m/services/services.h"
#include "m2m/m2mb/info/info.h"

namespace lwm2m::objects {
namespace {

enum : int {
    kIccid = 1,
    kImsi = 2,
    kMsisdn = 3,
    kRetries = 4,
    kRetryPeriod = 5,
    kBackOffPeriod = 6,
    kSignalToNoise = 7,
    kReceiveLevel = 8,
    kCoverageMode = 9,
};

constexpr std::int32_t kLowestSinr = 7, kHighestSinr = 12;

constexpr Resource kResources[] = {
    {kIccid, "ICCID", kString, 1, 1, kRead},
    {kImsi, "IMSI", kString, 1, 1, kRead},
    {kMsisdn, "MSISDN", kString, 1, 1, kReadWrite},
    {kRetries, "APN Retries", kInteger, 1, 1, kReadWrite},
    {kRetryPeriod, "APN Retry Period", kInteger, 1, 1, kReadWrite},
    {kBackOffPeriod, "APN Retry Back-Off Period", kInteger, 1, 1, kReadWrite},
    {kSignalToNoise, "SINR", kInteger, 1, 1, kRead},
    {kReceiveLevel, "SRXLEV", kInteger, 1, 1, kRead},
    {kCoverageMode, "CE MODE", kString, 1, 1, kRead},
};

struct Retries {
    std::int32_t count = 2;
    std::int32_t period_seconds = 0;
    std::int32_t back_off_seconds = 86400;
};

// Null for the other resources.
std::int32_t* setting_of(const Call& call) {
    auto& retries = call.data<Retries>();
    return call.resource == kRetries         ? &retries.count
           : call.resource == kRetryPeriod   ? &retries.period_seconds
           : call.resource == kBackOffPeriod ? &retries.back_off_seconds
                                             : nullptr;
}

int read_sinr(Call& call) {
    std::int32_t sinr = 0;
    if (brant_lwm2m_utils_get_sinr(&sinr) != 0) return kInternalError;
    return call.serve(std::clamp(sinr, kLowestSinr, kHighestSinr));
}

int read(Call& call) {
    if (const std::int32_t* setting = setting_of(call)) return call.serve(*setting);
    char* text = call.scratch.text;
    switch (call.resource) {
        case kIccid:
            return call.serve_text(brant_lwm2m_utils_get_iccid(text));
        case kImsi:
            return call.serve_text(brant_lwm2m_utils_get_imsi(text, kTextSize));
        case kMsisdn:
            return call.serve_text(brant_lwm2m_utils_get_info(text, kTextSize, M2MB_INFO_MSISDN));
        case kSignalToNoise:
            return read_sinr(call);
        case kReceiveLevel:
            if (brant_lwm2m_utils_get_srxlev() != 0) return kInternalError;
            return call.serve_from(brant_lwm2m_utils_read_srxlev);
        case kCoverageMode:
            return call.serve("Mode A");
    }
    return kInternalError;
}

int write(Call& call) {
    std::int32_t* setting = setting_of(call);
    const auto value = setting != nullptr ? call.word() : std::nullopt;
    if (!value) return kInternalError;
    *setting = *value;
    return kChanged;
}

constexpr Object kExtension{
    .id = 10308,
    .name = "AT&T Connectivity Extension",
    .minimum = 0,
    .maximum = 20,
    .resources = kResources,
    .handler = Brant_AttConnExtObject_Handler,
    .trace_source = "brant_att_connectivity_extension_object",
    .delete_trace = "ATTConnectivityExtension Delete Instance %d Required.",
    .new_data = make_data<Retries>,
    .read = read,
    .write = write,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_AttConnExtObject_Define(TarnStaticClient* client) { define<kExtension>(client); }
void Brant_AttConnExtObject_Start(TarnStaticClient* client) {
    make_instance(client, kExtension, 0);
}
LWM2M_OBJECT_HANDLER(Brant_AttConnExtObject_Handler, kExtension)
