#include "m2m/lwm2m/services/contexts.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "m2m/lwm2m/services/handle.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/pdp/profiles.h"

TRACE_SOURCE("lwm2m_utils_pdp", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kHighestCid = 19;
constexpr int kHighestClass = 19;
constexpr int kDefaultApnCid = 1;
constexpr int kFallbackCid = 2;
constexpr int kVzwClass = 3;
constexpr std::size_t kComparedApnLength = 32;
constexpr std::uint64_t kActivationPauseMs = 90000;

struct Conversion {
    int service, object;
};
constexpr Conversion kPdpTypes[] = {{0, 1}, {1, 100}, {2, 2}, {3, 3}};
constexpr Conversion kAuthentications[] = {{0, 3}, {1, 0}, {2, 1}};

constexpr ServiceHandle<M2MB_PDP_T> kPdp = {
    kPdpSlot,
    m2mb_pdp_deinit,
    {
        .open = "m2mb_pdp_init failed",
        .no_handle = "m2mb_pdp_init failed - Not well initialized",
        .store = "brant_lwm2m_utils_pdp_init failed - Not able to store handle value",
        .close = "m2mb_pdp_deinit failed!",
        .clear = "brant_lwm2m_utils_pdp_deinit failed - not able to reset stored handle value",
    },
};

struct {
    m2mb::StaticMutex mutex;
    std::uint64_t action_ms[kLastCid][2] = {};  // by `PdpAction`
} g;

int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kFailed;
}

int convert(std::span<const Conversion> table, int value, int Conversion::*from,
            int Conversion::*to) {
    const auto row = std::ranges::find(table, value, from);
    return row != table.end() ? (*row).*to : kFailed;
}

// One call of the service for a context or a class, with the task's handle.
template <typename Call, typename... Arguments>
int call(Call service, int id, Arguments... arguments) {
    M2MB_PDP_T* handle = kPdp.of();
    if (handle == nullptr || id < 0 || id > UINT8_MAX) return kFailed;
    return service(handle, id, arguments...) == m2mb::kDone ? 0 : kFailed;
}

template <typename Call, typename... Arguments>
int traced_call(const char* caller, Call service, int cid, Arguments... arguments) {
    AGENT_TRACE(DEBUG, "%s cid=%d", caller, cid);
    return call(service, cid, arguments...);
}

// ---- The task's record of a context

void reset_record(Task task, int cid) {
    if (setTaskLwm2mPdpActivated(task, cid, kPdpNone, Lwm2mCore_GetTickCountMs()) != 0) {
        fail("Error resetting lwm2m pdp management option!");
    }
}

std::uint8_t status_of(int cid, std::uint64_t* since_ms = nullptr) {
    std::uint8_t status = kPdpNone;
    if (getTaskLwm2mPdpActivated(nullptr, cid, &status, since_ms) == 0) return status;
    fail("Error retrieving lwm2m pdp management option!");
    return kPdpNone;
}

bool has_been_asked_for(int cid) {
    std::uint64_t since_ms = 0;
    const std::uint8_t status = status_of(cid, &since_ms);
    if (status != kPdpByAgent) return status != kPdpNone;
    return Lwm2mCore_GetTickCountMs() - since_ms <= kActivationPauseMs;
}

// ---- Events

// With the time of day, for servers. Asking for it may wait.
void stamp(int cid, PdpAction action) {
    std::uint64_t now_ms = 0;
    if (brant_lwm2m_utils_rtc_now_ms(&now_ms) != 0) fail("Error retrieving timestamp info");
    if (brant_lwm2m_utils_set_pdp_action_time(cid, action, now_ms) != 0) {
        fail("Error setting lwm2m pdp activation timestamp");
    }
}

void Lwm2mPDPCallback(M2MB_PDP_T*, std::uint32_t event, std::uint8_t cid, void* user_data) {
    AGENT_TRACE(LOG, "Lwm2mPDPCallback entry pdp event %d, cid %d", event, cid);
    const auto task = static_cast<Task>(user_data);
    if (event == M2MB_PDP_UP) {
        brant_lwm2m_mark_cid_up(cid);
        if (cid <= kLastCid) stamp(cid, kPdpActivated);
    } else if (event == M2MB_PDP_DOWN) {
        if (cid <= kLastCid && peek_task_index(task) != kTaskRecords) {
            reset_record(task, cid);
            stamp(cid, kPdpReleased);
        }
        AGENT_TRACE(LOG, "Lwm2mPDPCallback event PDP is DOWN cid %d ", cid);
    } else {
        AGENT_TRACE(ERROR, "Lwm2mPDPCallback unknown event %d cid %d ", event, cid);
    }
}

int check_action(const char* verb, int cid, int action) {
    if (cid < 1 || cid > kLastCid) {
        AGENT_TRACE(ERROR, "Error. Not able to %s pdp LwM2M last action time. Invalid ARGS", verb);
        return kBadArgument;
    }
    if (action == kPdpReleased || action == kPdpActivated) return 0;
    AGENT_TRACE(ERROR, "Error. Not able to %s pdp LwM2M last action time. Invalid psp event %d",
                verb, action);
    return kFailed;
}

}  // namespace

int brant_lwm2m_utils_pdp_init() {
    return kPdp.open([](M2MB_PDP_T** out, void*) {
        return m2mb_pdp_init(out, Lwm2mPDPCallback, brant_lwm2m_task_self());
    });
}

int brant_lwm2m_utils_pdp_deinit() {
    return kPdp.close() == 0 ? 0 : fail("M2MB_PDP deinit failed!");
}

// ---- Up and down

int brant_lwm2m_utils_pdp_activate(int apn_class) {
    if (kPdp.of() == nullptr) {
        return fail("brant_lwm2m_utils_activate_apnclass fails. INVALID ARGS ");
    }
    std::uint8_t cid = 0;
    if (call(m2mb_pdp_apnclass2cid, apn_class, &cid) != 0) {
        return fail("m2mb_pdp_apnclass2cid fails.");
    }
    setTaskLwm2mCid(nullptr, cid);
    const bool is_up = brant_lwm2m_utils_cid_active(cid);
    if (is_up && status_of(cid) == kPdpByAgent) {
        AGENT_TRACE(LOG, "apn %d active.", cid);
        return 0;
    }
    if (!is_up && has_been_asked_for(cid)) {
        AGENT_TRACE(LOG, "Skip pdp activation. Already performed.");
        return 0;
    }

    char apn[pdp::kLongestApn + 1], attach_apn[pdp::kLongestApn + 1] = "";
    if (call(m2mb_pdp_APN_get, cid, apn, sizeof apn) != 0) return fail("m2mb_pdp_APN_get fails.");
    m2mb_pdp_get_attach_APN(kPdp.of(), attach_apn, sizeof attach_apn);
    AGENT_TRACE(LOG, "Activating cid %d for apn %s attachAPN is %s.", cid, apn, attach_apn);
    if (call(m2mb_pdp_activate_as_is, cid) != 0) return fail("m2mb_pdp_activate fails.");
    if (setTaskLwm2mPdpActivated(nullptr, cid, kPdpByAgent, Lwm2mCore_GetTickCountMs()) != 0) {
        fail("Error setting lwm2m pdp management option!");
    }
    return 0;
}

int brant_lwm2m_utils_pdp_reset(int apn_class) {
    std::uint8_t cid = 0;
    if (brant_lwm2m_utils_apnclass2cid(apn_class, &cid) != 0)
        return fail("error getting cid info.");
    if (status_of(cid) == kPdpByAgent) {
        AGENT_TRACE(LOG, "deactivating context...");
        if (call(m2mb_pdp_deactivate, cid) != 0) return fail("m2mb_pdp_deactivate fails.");
    } else if (brant_lwm2m_utils_cid_active(cid)) {
        return 0;
    }
    reset_record(nullptr, cid);
    return 0;
}

bool brant_lwm2m_utils_cid_active(int cid) {
    std::uint8_t is_active = 0;
    return call(m2mb_pdp_get_status, cid, &is_active) == 0 && is_active == 1;
}

bool brant_lwm2m_utils_task_cid_active() {
    const int cid = brant_lwm2m_task_cid(nullptr);
    return cid <= kHighestCid && brant_lwm2m_utils_cid_active(cid);
}

bool brant_lwm2m_utils_class_active(int apn_class) {
    std::uint8_t cid = 0;
    if (call(m2mb_pdp_apnclass2cid, apn_class, &cid) == 0) return brant_lwm2m_utils_cid_active(cid);
    fail("m2mb_pdp_apnclass2cid fails.");
    return false;
}

std::uint32_t brant_lwm2m_utils_get_my_ip_by_class(int apn_class) {
    std::uint8_t cid = 0;
    std::uint32_t address = 0;
    const bool is_known = brant_lwm2m_utils_apnclass2cid(apn_class, &cid) == 0 &&
                          call(m2mb_pdp_get_my_ip, cid, M2MB_PDP_IPV4, &address) == 0;
    return is_known ? address : 0;
}

int brant_lwm2m_utils_set_pdp_action_time(int cid, int action, std::uint64_t time_ms) {
    if (const int refusal = check_action("set", cid, action)) return refusal;
    AGENT_TRACE(LOG, "PDP LwM2M action time %llu for cid %d", time_ms, cid);
    const ::Lock lock(g.mutex);
    g.action_ms[cid - 1][action] = time_ms;
    return 0;
}

int brant_lwm2m_utils_get_pdp_action_time(int cid, int action, std::uint64_t* time_ms) {
    if (const int refusal = check_action("get", time_ms != nullptr ? cid : 0, action))
        return refusal;
    const ::Lock lock(g.mutex);
    *time_ms = g.action_ms[cid - 1][action];
    return 0;
}

int brant_lwm2m_utils_get_pdp_datavol(Task task, int cid, std::uint64_t* sent,
                                      std::uint64_t* received) {
    if (sent == nullptr || received == nullptr || cid < 1 || cid > kHighestCid) return kBadArgument;
    if (kPdp.of(task) == nullptr) return kFailed;
    return m2mb_pdp_get_traffic(cid, sent, received) == m2mb::kDone ? 0 : kFailed;
}

int brant_lwm2m_utils_pdp_datavol_all_cids(Task task, int highest_cid, std::uint64_t* sent,
                                           std::uint64_t* received) {
    if (sent == nullptr || received == nullptr) return kBadArgument;
    *sent = *received = 0;
    std::vector<std::string> counted;  // contexts with the same APN share its count
    for (int cid = 1; cid <= std::min(highest_cid, kHighestCid); ++cid) {
        wds_context entry{};
        const int error = _m2mb_cid2APNIP(cid, &entry);
        if (error != 0 && error != pdp::kNoSuchContext) return kFailed;
        if (error != 0 || std::ranges::count(counted, entry.apn) != 0) continue;
        counted.push_back(entry.apn);
        std::uint64_t out = 0, in = 0;
        if (brant_lwm2m_utils_get_pdp_datavol(task, cid, &out, &in) != 0) return kFailed;
        *sent += out;
        *received += in;
    }
    return 0;
}

// ---- Classes

int brant_lwm2m_utils_apnclass2cid(int apn_class, std::uint8_t* cid) {
    if (cid != nullptr && call(m2mb_pdp_apnclass2cid, apn_class, cid) == 0) return 0;
    return fail("brant_lwm2m_utils_apnclass2cid failed");
}

int brant_lwm2m_utils_class_cid_or_default(bool or_none) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    std::uint8_t cid = 0;
    if (config != nullptr && brant_lwm2m_utils_apnclass2cid(config->apn_class, &cid) == 0)
        return cid;
    return or_none ? 0 : kFallbackCid;
}

int brant_lwm2m_utils_count_apn_users(const char* apn, std::size_t length, int skipped_class) {
    int users = 0;
    for (int apn_class = 1; apn != nullptr && apn_class <= kHighestClass; ++apn_class) {
        std::uint8_t cid = 0;
        if (apn_class == skipped_class || call(m2mb_pdp_apnclass2cid, apn_class, &cid) != 0)
            continue;
        char other[pdp::kLongestApn + 1];
        if (brant_lwm2m_utils_get_apnname_by_cid(cid, other, sizeof other) != 0) return kFailed;
        users += std::strncmp(apn, other, length) == 0;
    }
    return users;
}

int brant_lwm2m_utils_update_apn_profile() {
    if (kPdp.of() == nullptr) {
        AGENT_TRACE(ERROR, "Skip setting new APN profile for class %d. Invalid handle", kVzwClass);
        return kFailed;
    }
    char standard[kApnSize], current[kApnSize], attach[kApnSize];
    if (brant_lwm2m_utils_get_apnname_by_cid(kDefaultApnCid, standard, kApnSize) != 0 ||
        getTaskLwm2mAgentId(nullptr) != kAgentVzw ||
        brant_lwm2m_utils_get_apnname_by_class(kVzwClass, current, kApnSize) != 0 ||
        m2mb_pdp_get_attach_APN(kPdp.of(), attach, kApnSize) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "Error retrieving APN details for class %d.", kVzwClass);
        return kFailed;
    }
    AGENT_TRACE(LOG, "APNs default %s current %s attach %s.", standard, current, attach);

    if (standard[0] != 0) {
        AGENT_TRACE(LOG, "Skip setting new APN profile for class %d. IMS module.", kVzwClass);
    } else if (current[0] == 0 || attach[0] == 0) {
        AGENT_TRACE(LOG, "Skip setting new APN profile for class %d.", kVzwClass);
    } else if (const int users =
                   brant_lwm2m_utils_count_apn_users(attach, kComparedApnLength, kVzwClass);
               users != 0) {
        if (users < 0) return fail("Error retrieving APN details.");
        AGENT_TRACE(LOG, "Skip APN profile update for calss %d. Already exists.", kVzwClass);
    } else if (std::strncmp(current, attach, kComparedApnLength) == 0) {
        AGENT_TRACE(LOG, "APN profile for calss %d up to date.", kVzwClass);
    } else if (brant_lwm2m_utils_set_apnname_by_class(kVzwClass, attach) == 0) {
        AGENT_TRACE(LOG, "New APN profile for calss %d %s.", kVzwClass, attach);
    } else {
        AGENT_TRACE(ERROR, "Error setting new APN profile for class %d.", kVzwClass);
        return kFailed;
    }
    return 0;
}

// ---- Profiles

std::optional<bool> brant_lwm2m_utils_has_profile(int cid) {
    wds_context entry;
    const int error = _m2mb_cid2APNIP(cid, &entry);
    if (error != 0 && error != pdp::kNoSuchContext) return std::nullopt;
    return error == 0;
}

int brant_lwm2m_utils_get_apnname_by_cid(int cid, char* out, std::size_t size) {
    return traced_call(__func__, m2mb_pdp_APN_get, cid, out, size);
}

int brant_lwm2m_utils_set_apnname_by_cid(int cid, const char* apn) {
    if (apn == nullptr || std::strlen(apn) >= kApnSize) return kFailed;
    return traced_call(__func__, m2mb_pdp_APN_set, cid, apn);
}

int brant_lwm2m_utils_get_apnname_by_class(int apn_class, char* out, std::size_t size) {
    std::uint8_t cid = 0;
    if (brant_lwm2m_utils_apnclass2cid(apn_class, &cid) != 0) return kFailed;
    return traced_call(__func__, m2mb_pdp_APN_get, cid, out, size);
}

int brant_lwm2m_utils_set_apnname_by_class(int apn_class, const char* apn) {
    std::uint8_t cid = 0;
    if (brant_lwm2m_utils_apnclass2cid(apn_class, &cid) != 0) return kFailed;
    return brant_lwm2m_utils_set_apnname_by_cid(cid, apn);
}

int brant_lwm2m_utils_get_profile_name_by_cid(int cid, char* out, std::size_t size) {
    return traced_call(__func__, m2mb_pdp_profile_name_get, cid, out, size);
}

int brant_lwm2m_utils_set_profile_name_by_cid(int cid, const char* name) {
    return traced_call(__func__, m2mb_pdp_profile_name_set, cid, name);
}

int brant_lwm2m_utils_get_pdp_authtype_by_cid(int cid, std::uint8_t* type) {
    return traced_call(__func__, m2mb_pdp_authtype_get, cid, type);
}

int brant_lwm2m_utils_set_pdp_authtype_by_cid(int cid, std::uint8_t type) {
    return traced_call(__func__, m2mb_pdp_authtype_set, cid, type);
}

int brant_lwm2m_utils_get_pdp_type_by_cid(int cid, std::uint8_t* type) {
    return traced_call(__func__, m2mb_pdp_type_get, cid, type);
}

int brant_lwm2m_utils_set_pdp_type_by_cid(int cid, std::uint8_t type) {
    return traced_call(__func__, m2mb_pdp_type_set, cid, type);
}

namespace lwm2m {

int pdp_type_to_object(int type) {
    return convert(kPdpTypes, type, &Conversion::service, &Conversion::object);
}

int pdp_type_to_service(int type) {
    return convert(kPdpTypes, type, &Conversion::object, &Conversion::service);
}

int authentication_to_object(int type) {
    return convert(kAuthentications, type, &Conversion::service, &Conversion::object);
}

int authentication_to_service(int type) {
    return convert(kAuthentications, type, &Conversion::object, &Conversion::service);
}

}  // namespace lwm2m
