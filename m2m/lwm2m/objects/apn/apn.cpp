#include "m2m/lwm2m/objects/apn/apn.h"

#include <bitset>
#include <utility>

#include "m2m/lwm2m/client/managed.h"
#include "m2m/lwm2m/services/contexts.h"

TRACE_SOURCE("brant_apn_conn_profile_object", TC_LWM2M);

namespace lwm2m::objects {
namespace {

enum : int {
    kName = 0,
    kApn = 1,
    kEnable = 3,
    kAuthentication = 4,
    kStartTime = 9,
    kStartResult = 10,
    kRejectCause = 11,
    kEndTime = 12,
    kPdnType = 24,
};

constexpr std::size_t kNameLimit = 32;
constexpr std::uint8_t kNoContext = 0;
constexpr int kLastOwnCidForApns = 5;
constexpr int kBothFamilies = 3;

constexpr Resource kResources[] = {
    {kName, "Profile name", kString, 1, 1, kReadWrite},
    {kApn, "APN", kString, 0, 1, kReadWrite, always, kNotStored},
    {kEnable, "Enable status", kBoolean, 0, 1, kReadWrite},
    {kAuthentication, "Authentication Type", kInteger, 1, 1, kReadWrite, always, kNotStored},
    {kStartTime, "Connection establishment time", kTime, 2, 2, kRead, is_for<kForAtt>},
    {kStartResult, "Connection establishment result", kInteger, 2, 2, kRead, is_for<kForAtt>},
    {kRejectCause, "Connection establishment reject cause", kInteger, 2, 2, kRead, is_for<kForAtt>},
    {kEndTime, "Connection end time", kTime, 2, 2, kRead, is_for<kForAtt>},
    {kPdnType, "PDN Type", kInteger, 0, 1, kReadWrite, always, kNotStored},
};

struct Profile {
    std::uint8_t cid;
    bool is_enabled;  // as a server has written it
    char name[kNameLimit + 1];
};

// A setting of the context that the modem and the object count differently.
struct Coded {
    int (*get)(int cid, std::uint8_t* code);
    int (*set)(int cid, std::uint8_t code);
    int (*to_object)(int code);
    int (*to_service)(int code);
};
constexpr Coded kAuthenticationCode{brant_lwm2m_utils_get_pdp_authtype_by_cid,
                                    brant_lwm2m_utils_set_pdp_authtype_by_cid,
                                    authentication_to_object, authentication_to_service};
constexpr Coded kPdnTypeCode{brant_lwm2m_utils_get_pdp_type_by_cid,
                             brant_lwm2m_utils_set_pdp_type_by_cid, pdp_type_to_object,
                             pdp_type_to_service};

int cid_of(const Instance& instance) { return instance.data<Profile>().cid; }
int own_cid() { return brant_lwm2m_utils_class_cid_or_default(true); }

int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kInternalError;
}

// ---- Instances

void set_up(const Instance& instance, Origin) {
    const bool fits = std::in_range<std::uint8_t>(instance.instance);
    instance.data<Profile>().cid = fits ? static_cast<std::uint8_t>(instance.instance) : kNoContext;
}

// ---- Reading

// The host may have removed the context's profile, or given it a type that the object has no code
// for.
int read_coded(Call& call, const Coded& setting) {
    std::uint8_t code = 0;
    if (setting.get(cid_of(call), &code) != 0) return kNotFound;
    const std::int32_t value = setting.to_object(code);
    return value >= 0 ? call.serve(value) : kNotFound;
}

int read_enable(Call& call) {
    const auto& profile = call.data<Profile>();
    if (is_for<kForAtt>() && profile.cid != own_cid()) return call.serve(profile.is_enabled);
    return call.serve(brant_lwm2m_utils_cid_active(profile.cid));
}

// Of two connections each; only the last one is known.
int read_history(Call& call) {
    if (!is_for<kForAtt>()) return kInternalError;
    if (call.resource_instance != 0 && call.resource_instance != 1) {
        AGENT_TRACE(ERROR, "Invalid resource instance ID: %d", call.resource_instance);
        return kInternalError;
    }
    const bool is_last = call.resource_instance == 0;
    if (call.resource == kStartResult || call.resource == kRejectCause) {
        return call.serve(std::int32_t{is_last && !brant_lwm2m_utils_cid_active(cid_of(call))});
    }
    const PdpAction action = call.resource == kStartTime ? kPdpActivated : kPdpReleased;
    std::uint64_t time_ms = 0;
    if (is_last && brant_lwm2m_utils_get_pdp_action_time(cid_of(call), action, &time_ms) != 0) {
        return kInternalError;
    }
    return call.serve(static_cast<std::int64_t>(time_ms / 1000));
}

int read(Call& call) {
    switch (call.resource) {
        case kName:
            return call.serve(call.data<Profile>().name);
        case kApn:
            return call.serve_text(
                brant_lwm2m_utils_get_apnname_by_cid(cid_of(call), call.scratch.text, kTextSize));
        case kEnable:
            return read_enable(call);
        case kAuthentication:
            return read_coded(call, kAuthenticationCode);
        case kStartTime:
        case kStartResult:
        case kRejectCause:
        case kEndTime:
            return read_history(call);
        case kPdnType:
            return read_coded(call, kPdnTypeCode);
    }
    return kInternalError;
}

// ---- Writing

int write_name(Call& call) {
    auto& profile = call.data<Profile>();
    if (profile.cid == kNoContext || call.value.size() > kNameLimit) return kInternalError;
    profile.name[call.value.copy(profile.name, kNameLimit)] = '\0';
    AGENT_TRACE(DEBUG, "Receiving new value for resource %d: %s", call.resource, profile.name);
    return kChanged;
}

// Not that of the agent's own context, over which the server has come.
int write_apn(Call& call) {
    const int cid = cid_of(call), own = own_cid();
    if (cid == kNoContext || cid == own || own < 1 || own > kLastOwnCidForApns)
        return kInternalError;
    return changed_if(brant_lwm2m_utils_set_apnname_by_cid(cid, call.text()) == 0);
}

int switch_own_context(bool up) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (config == nullptr) return kInternalError;
    if (up) {
        return brant_lwm2m_utils_pdp_activate(config->apn_class) == 0
                   ? kChanged
                   : fail("Error activating context!");
    }
    return brant_lwm2m_utils_pdp_reset(config->apn_class) == 0
               ? kChanged
               : fail("Error deactivating context!");
}

int write_enable(Call& call) {
    if (!is_for<kForAtt>()) return kInternalError;
    auto& profile = call.data<Profile>();
    char* apn = call.scratch.text;
    if (brant_lwm2m_utils_get_apnname_by_cid(profile.cid, apn, kTextSize) != 0) {
        return fail("Impossible to retrieve Apn name");
    }
    if (apn[0] == '\0') return fail("Invalid APN name");
    if (call.value.size() != 1) {
        AGENT_TRACE(ERROR, "invalid data: size is %d", static_cast<int>(call.value.size()));
        return kInternalError;
    }
    if (call.value[0] != 0 && call.value[0] != 1)
        return fail("Invalid data received: not a BOOLEAN");
    const bool up = call.value[0] == 1;

    const int own = own_cid();
    if (own < 1 || own > kLastCid || profile.cid == kNoContext) return kInternalError;
    const int result = profile.cid == own ? switch_own_context(up) : kChanged;
    if (result == kChanged) profile.is_enabled = up;
    return result;
}

// The agent's own context is the way to its servers: with another authentication it may not come up
// at the next start, and with another single family no server may be reached.
bool may_cut_off(const Call& call, const Coded& setting, std::int64_t value) {
    if (cid_of(call) != own_cid()) return false;
    if (call.resource == kPdnType && value == kBothFamilies) return false;
    std::uint8_t now = 0;
    return setting.get(cid_of(call), &now) != 0 || value != setting.to_object(now);
}

int write_coded(Call& call, const Coded& setting) {
    const std::int64_t value = call.number().value_or(-1);
    const int code = std::in_range<int>(value) ? setting.to_service(static_cast<int>(value)) : -1;
    return changed_if(code >= 0 && !may_cut_off(call, setting, value) &&
                      setting.set(cid_of(call), static_cast<std::uint8_t>(code)) == 0);
}

int write(Call& call) {
    switch (call.resource) {
        case kName:
            return write_name(call);
        case kApn:
            return write_apn(call);
        case kEnable:
            return write_enable(call);
        case kAuthentication:
            return write_coded(call, kAuthenticationCode);
        case kPdnType:
            return write_coded(call, kPdnTypeCode);
    }
    return kInternalError;
}

constexpr Object kProfiles{
    .id = kApnProfileObject,
    .name = "APN Connection Profile",
    .minimum = 0,
    .maximum = kMostApnProfiles,
    .resources = kResources,
    .handler = Brant_ApnConnProfileObject_Handler,
    .trace_source = "brant_apn_conn_profile_object",
    .delete_trace = "ApnConnProfile Delete Instance %d Required.",
    .new_data = make_data<Profile>,
    .set_up = set_up,
    .read = read,
    .write = write,
    .write_without_instance = kNotAllowed,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m;
using namespace lwm2m::objects;

void Brant_ApnConnProfileObject_Define(TarnStaticClient* client) { define<kProfiles>(client); }

void Brant_ApnConnProfileObject_Start(TarnStaticClient* client) {
    std::bitset<kLastCid + 1> exist;
    patiently(kModemPatienceMs, [&] {
        for (int cid = 1; cid <= kLastCid; ++cid) {
            const std::optional<bool> told = brant_lwm2m_utils_has_profile(cid);
            if (!told) return false;
            exist[cid] = *told;
        }
        return true;
    });
    if (exist.none()) exist.set(1);
    for (int cid = 1; cid <= kLastCid; ++cid) {
        if (exist[cid]) make_instance(client, kProfiles, cid);
    }
}

LWM2M_OBJECT_HANDLER(Brant_ApnConnProfileObject_Handler, kProfiles)

int Brant_ApnConnProfileObject_GetInstances(TarnStaticClient* client, int* out, int capacity,
                                            int* count) {
    if (client == nullptr || count == nullptr || capacity < kMostApnProfiles)
        return client::kRefused;
    *count = 0;
    const ManagedObject* object = MGMTData_DefineObject(client, kApnProfileObject, false);
    if (object == nullptr || object->instance_count == 0) return 0;
    const int result =
        TarnStaticClient_ListInstances(client, kApnProfileObject, out, capacity, count);
    return result == client::kSuccess ? 0 : client::kRefused;
}

int Brant_ApnConnProfileObject_GetEnableStatus(TarnStaticClient* client, int instance, bool* out) {
    const void* value = nullptr;
    std::size_t length = 0;
    bool changed = false;
    if (out == nullptr ||
        Brant_ApnConnProfileObject_Handler(client, kReadValue, kApnProfileObject, instance, kEnable,
                                           0, &value, &length, &changed) != kContent) {
        return client::kRefused;
    }
    *out = *static_cast<const std::uint8_t*>(value) != 0;
    return 0;
}
