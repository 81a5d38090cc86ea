#include "m2m/lwm2m/objects/monitoring/monitoring.h"

#include <algorithm>

#include "m2m/lwm2m/services/services.h"
#include "m2m/m2mb/socket/socket.h"

TRACE_SOURCE("brant_conn_mon_object", TC_LWM2M);

namespace lwm2m::objects {
namespace {

enum : int {
    kBearer = 0,
    kAvailableBearers = 1,
    kSignal = 2,
    kLinkQuality = 3,
    kAddresses = 4,
    kApn = 7,
    kCell = 8,
    kServingNetwork = 9,
    kServingCountry = 10,
    kArea = 28000,
    kVzwApns = 30000,
};

constexpr int kApnClasses = 6;
constexpr int kVzwAdminClass = 2, kVzwInternetClass = 3;
constexpr int kVzwClasses[] = {kVzwAdminClass, kVzwInternetClass, 6};  // of `kVzwApns`
constexpr std::int32_t kScaleZeroDbm = -111, kScaleTop = 64;

bool is_not_for_vzw() { return !is_for<kForVzw>(); }

constexpr Resource kResources[] = {
    {kBearer, "Network Bearer", kInteger, 1, 1, kRead},
    {kAvailableBearers, "Available Network", kInteger, 1, 2, kRead},
    {kSignal, "Radio Signal Strength", kInteger, 1, 1, kRead},
    {kLinkQuality, "Link Quality", kInteger, 0, 1, kRead},
    {kAddresses, "IP Addresses", kString, 1, 2, kRead},
    {kApn, "APN", kString, kApnClasses, kApnClasses, kRead, is_not_for_vzw, kInFile,
     Brant_ConnMonObject_Write},
    {kApn, "APN", kString, 1, 1, kRead, is_for<kForVzw>, kInFile, Brant_ConnMonObject_Write},
    {kCell, "Cell ID", kInteger, 0, 1, kRead},
    {kServingNetwork, "SMNC", kInteger, 0, 1, kRead},
    {kServingCountry, "SMCC", kInteger, 0, 1, kRead},
    {kArea, "LAC_TAC", kInteger, 0, 1, kRead, is_for<kForBrant>},
    {kVzwApns, "APN", kString, 3, 3, kReadWrite, is_for<kForVzw>, kNotStored,
     Brant_ConnMonObject_Write},
};

struct Settings {
    bool is_vzw;
    int apn_class;
};

void set_up(const Instance& instance, Origin) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    instance.data<Settings>() = {is_for<kForVzw>(), config != nullptr ? config->apn_class : 0};
}

// ---- The network

int read_available_bearer(Call& call) {
    if (call.resource_instance != 0 && call.resource_instance != 1) return kInternalError;
    std::int32_t* list = nullptr;
    int count = 0;
    const int result = brant_lwm2m_utils_get_available_bearers(&list, &count);
    const m2mb::Ptr<std::int32_t[]> bearers(list);
    if (result != 0 || count <= 0) return kInternalError;
    return call.serve(bearers[std::min(call.resource_instance, count - 1)]);
}

int read_signal(Call& call) {
    std::int32_t dbm = 0;
    if (brant_lwm2m_utils_get_signal_strength(&dbm) != 0) return kInternalError;
    if (!call.data<Settings>().is_vzw) return call.serve(dbm);
    return call.serve(std::clamp<std::int32_t>(dbm - kScaleZeroDbm, 0, kScaleTop));
}

// On 2G the modem often knows none, which must not fail the whole instance.
int read_link_quality(Call& call) {
    if (!call.data<Settings>().is_vzw) {
        const int result = call.serve_from(brant_lwm2m_utils_get_link_quality);
        return result == kContent ? kContent : kNotFound;
    }
    if (brant_lwm2m_utils_get_srxlev() != 0) return kInternalError;
    return call.serve_from(brant_lwm2m_utils_read_srxlev);
}

int read_address(Call& call) {
    if (call.resource_instance != 0) {
        return call.resource_instance == 1 ? call.serve("") : kInternalError;
    }
    const auto address = brant_lwm2m_utils_get_my_ip_by_class(call.data<Settings>().apn_class);
    const char* text = m2mb_socket_bsd_inet_ntop(M2MB_SOCKET_INET, &address, call.scratch.text,
                                                 sizeof call.scratch.text);
    return text != nullptr ? call.serve(call.scratch.text) : kInternalError;
}

int read(Call& call) {
    switch (call.resource) {
        case kBearer:
            return call.serve_from(brant_lwm2m_utils_get_bearer);
        case kAvailableBearers:
            return read_available_bearer(call);
        case kSignal:
            return read_signal(call);
        case kLinkQuality:
            return read_link_quality(call);
        case kAddresses:
            return read_address(call);
        case kCell:
            return call.serve_from(brant_lwm2m_utils_get_cell_id);
        case kServingNetwork:
            return call.serve_from(brant_lwm2m_utils_get_smnc);
        case kServingCountry:
            return call.serve_from(brant_lwm2m_utils_get_smcc);
        case kArea:
            return call.serve_from(brant_lwm2m_utils_get_lac_tac);
    }
    return kInternalError;
}

// ---- APNs

std::optional<int> class_of(const Call& call) {
    const int index = call.resource_instance;
    const bool is_vzw = call.data<Settings>().is_vzw;
    if (call.resource == kApn && is_vzw) return kVzwAdminClass;
    if (index < 0) return std::nullopt;
    if (call.resource == kApn && index < kApnClasses) return index + 1;
    if (call.resource == kVzwApns && is_vzw && index < std::ssize(kVzwClasses)) {
        return kVzwClasses[index];
    }
    return std::nullopt;
}

// A class without a context or a profile has no APN, which must not fail the whole instance.
int read_apn(Call& call) {
    const auto apn_class = class_of(call);
    if (!apn_class) return kInternalError;
    return call.serve_text_or_empty(
        brant_lwm2m_utils_get_apnname_by_class(*apn_class, call.scratch.text, kTextSize));
}

// `text` is a format for the path.
void trace_path(const Call& call, const char* text) {
    AGENT_TRACE(ERROR, text, call.object, call.instance, call.resource, call.resource_instance);
}

bool set_apn(Call& call) {
    const auto apn_class = class_of(call);
    if (call.resource != kVzwApns) {
        trace_path(call, "Write on /%d/%d/%d-%d failed. Unknown ResourceID.");
    } else if (!call.data<Settings>().is_vzw) {
        trace_path(call, "Write on /%d/%d/%d-%d failed. Data not found.");
    } else if (!apn_class) {
        trace_path(call, "Write on /%d/%d/%d-%d failed. Unknown ResourceInstanceID. ");
    } else if (*apn_class == kVzwAdminClass) {
        // No failure: a server that writes all three would be refused the other two.
        trace_path(call, "Write on /%d/%d/%d-%d is not allowed.");
        return true;
    } else if (brant_lwm2m_utils_set_apnname_by_class(*apn_class, call.text()) == 0) {
        if (*apn_class == kVzwInternetClass) setTaskLwm2mApnProfileFlag(nullptr, true);
        return true;
    }
    return false;
}

int write_apn(Call& call) {
    if (set_apn(call)) return kChanged;
    trace_path(call, "Not writing Data on /%d/%d/%d-%d. Some error occurs.");
    return kInternalError;
}

constexpr Object monitoring(int (*read)(Call&), int (*write)(Call&)) {
    return {
        .id = 4,
        .name = "Connectivity Monitoring",
        .minimum = 0,
        .maximum = 1,
        .resources = kResources,
        .handler = Brant_ConnMonObject_Handler,
        .trace_source = "brant_conn_mon_object",
        .delete_trace = "ConnMon Delete Instance %d Required.",
        .new_data = make_data<Settings>,
        .set_up = set_up,
        .read = read,
        .write = write,
    };
}
constexpr Object kMonitoring = monitoring(read, not_allowed);
constexpr Object kApns = monitoring(read_apn, write_apn);

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_ConnMonObject_Define(TarnStaticClient* client) { define<kMonitoring>(client); }
void Brant_ConnMonObject_Start(TarnStaticClient* client) { make_instance(client, kMonitoring, 0); }
LWM2M_OBJECT_HANDLER(Brant_ConnMonObject_Handler, kMonitoring)
LWM2M_OBJECT_HANDLER(Brant_ConnMonObject_Write, kApns)
