#include "m2m/lwm2m/objects/cellular/cellular.h"

#include <algorithm>
#include <span>
#include <utility>

#include "m2m/lwm2m/objects/apn/apn.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/m2mb/net/net.h"

TRACE_SOURCE("brant_cell_net_conn_object", TC_LWM2M);

namespace lwm2m::objects {
namespace {

constexpr int kObject = 10;

enum : int {
    kServiceCentre = 0,
    kRadioPause = 1,
    kPeriodicTimer = 4,
    kActiveTimer = 5,
    kEdrxWideband = 8,
    kEdrxNarrowband = 9,
    kActiveProfiles = 11,
    kSavingModes = 13,
    kActiveSavingModes = 14,
};

constexpr std::int32_t kPsmBit = 1, kEdrxBit = 2;
constexpr std::uint32_t kPauseDelayMs = 4000;  // for the answer to get out
constexpr std::uint32_t kListLifeMs = 5000;

struct Range {
    std::int64_t first, last;  // seconds; 0 is allowed too
};
constexpr Range kPeriodicRange{600, 600 + 85'708'200}, kActiveRange{2, 1860};

constexpr Resource kResources[] = {
    {kServiceCentre, "SMSC address", kString, 0, 1, kReadWrite, always, kNotStored},
    {kRadioPause, "Disable radio period", kInteger, 0, 1, kReadWrite, always, kNotStored},
    {kPeriodicTimer, "PSM Timer", kInteger, 0, 1, kReadWrite, always, kNotStored},
    {kActiveTimer, "Active Timer", kInteger, 0, 1, kReadWrite, always, kNotStored},
    {kEdrxWideband, "eDRX parameters for WB-S1 mode", kOpaque, 0, 1, kReadWrite, always,
     kNotStored},
    {kEdrxNarrowband, "eDRX parameters for NB-S1 mode", kOpaque, 0, 1, kReadWrite, always,
     kNotStored},
    {kActiveProfiles, "Activated Profile Names", kObjectLink, 1, kMostApnProfiles, kRead},
    {kSavingModes, "Power Saving Modes", kInteger, 0, 1, kRead},
    {kActiveSavingModes, "Active Power Saving Modes", kInteger, 0, 1, kReadWrite, always,
     kNotStored},
};

// One entry for each profile, the enabled ones first. It is kept until all have been read, so that
// the instances of one read agree.
struct ProfileList {
    struct Entry {
        ObjectLink link;
        bool is_unread;
    };
    Entry entries[kMostApnProfiles];
    int count;
    Timer* expiry;
};

struct Pause {
    Timer* delay;
    Task task;
    std::uint16_t minutes;
};

// Under the common mutex. A timer's argument is the client: the instance may go before it expires.
struct Cellular {
    ProfileList profiles;
    Pause pause;
};

Cellular* cellular_of(void* client) {
    const auto instance = only_instance(static_cast<TarnStaticClient*>(client), kObject);
    return instance ? &instance->data<Cellular>() : nullptr;
}

bool stop(Timer*& timer) {
    return timer == nullptr || brant_lwm2m_utils_tmr_stop(std::exchange(timer, nullptr)) == 0;
}

// ---- The radio's pause

void Brant_CellNetConnObject_DisableRadioPeriod_cb(Timer* timer, void* client) {
    Guard guard(brant_lwm2m_common_mutex());
    Cellular* cellular = cellular_of(client);
    if (cellular == nullptr || cellular->pause.delay != timer) {
        AGENT_TRACE(
            ERROR, "Brant_CellNetConnObject_DisableRadioPeriod_cb parameters error: h: %x, arg: %x",
            word(timer), word(client));
        return;
    }
    const Pause pause = cellular->pause;
    if (!stop(cellular->pause.delay)) {
        AGENT_TRACE(ERROR,
                    "Brant_CellNetConnObject_DisableRadioPeriod_cb brant_lwm2m_utils_tmr_stop "
                    "error!");
    }
    guard.release();
    if (brant_lwm2m_utils_begin_disable_radio_period(pause.task, pause.minutes) != 0) {
        AGENT_TRACE(ERROR,
                    "Brant_CellNetConnObject_DisableRadioPeriod_cb failed to set disable radio "
                    "period!");
    }
}

// A new pause takes the place of one that has not begun yet.
int write_pause(Call& call) {
    const std::int64_t minutes = call.number().value_or(-1);
    if (!std::in_range<std::uint16_t>(minutes)) return kInternalError;
    Guard guard(brant_lwm2m_common_mutex());
    Pause& pause = call.data<Cellular>().pause;
    stop(pause.delay);
    pause = {nullptr, brant_lwm2m_task_self(), static_cast<std::uint16_t>(minutes)};
    if (minutes == 0) {
        guard.release();
        return changed_if(brant_lwm2m_utils_set_disable_radio_period(nullptr, 0) == 0);
    }
    return changed_if(brant_lwm2m_utils_tmr_start(&pause.delay, kPauseDelayMs,
                                                  Brant_CellNetConnObject_DisableRadioPeriod_cb,
                                                  call.client) == 0);
}

// ---- Activated profiles

bool forget(ProfileList& list) {
    list.count = 0;
    return stop(list.expiry);
}

void Brant_CellNetConnObject_ActiveProfilesReset_cb(Timer* timer, void* client) {
    const Guard guard(brant_lwm2m_common_mutex());
    Cellular* cellular = cellular_of(client);
    if (cellular == nullptr || cellular->profiles.expiry != timer) {
        AGENT_TRACE(ERROR, "Brant_CellNetConnObject_ActiveProfilesReset_cb handler mismatch");
    } else if (!forget(cellular->profiles)) {
        AGENT_TRACE(ERROR,
                    "Brant_CellNetConnObject_ActiveProfilesReset_cb failed to reset active "
                    "profiles!");
    }
}

bool has_unread(const ProfileList& list) {
    return std::ranges::any_of(std::span(list.entries, list.count), &ProfileList::Entry::is_unread);
}

bool build(ProfileList& list, TarnStaticClient* client, int room) {
    forget(list);
    int ids[kMostApnProfiles];
    if (Brant_ApnConnProfileObject_GetInstances(client, ids, kMostApnProfiles, &list.count) != 0 ||
        list.count > room) {
        return false;
    }
    std::ranges::fill(list.entries, ProfileList::Entry{{0, 0}, true});
    ProfileList::Entry* next = list.entries;
    for (const int id : std::span(ids, list.count)) {
        bool is_enabled = false;
        if (Brant_ApnConnProfileObject_GetEnableStatus(client, id, &is_enabled) != 0) return false;
        if (is_enabled) next++->link = {kApnProfileObject, static_cast<std::uint16_t>(id)};
    }
    return brant_lwm2m_utils_tmr_start(&list.expiry, kListLifeMs,
                                       Brant_CellNetConnObject_ActiveProfilesReset_cb, client) == 0;
}

int read_active_profile(Call& call) {
    const Guard guard(brant_lwm2m_common_mutex());
    ProfileList& list = call.data<Cellular>().profiles;
    const int index = call.resource_instance;
    const int room = TarnStaticClient_CountResourceInstances(call.client, kObject, call.instance,
                                                             kActiveProfiles);
    const bool is_fresh = index < list.count && has_unread(list);
    if (index < 0 || index >= room || !(is_fresh || build(list, call.client, room))) {
        if (!forget(list)) {
            AGENT_TRACE(ERROR, "genericCellNetConnInfoHandler failed to reset Active Profile Data");
        }
        return kInternalError;
    }
    if (index >= list.count) {
        // Kept, this list would answer the next read of the resource with what was true for this.
        forget(list);
        return call.serve(ObjectLink{0, 0});
    }
    list.entries[index].is_unread = false;
    return call.serve(list.entries[index].link);
}

// ---- Power saving

struct Edrx {
    std::uint8_t is_enabled = 0;
    std::uint8_t value = 0;
};

std::optional<Edrx> get_edrx(int technology) {
    Edrx edrx;
    if (brant_lwm2m_utils_get_edrx(technology, &edrx.is_enabled, &edrx.value) != 0) return {};
    return edrx;
}

// None unless the module is on one of the two technologies that save power.
std::optional<int> edrx_technology(std::int32_t rat) {
    if (rat == M2MB_NET_EUTRAN_M1) return M2MB_NET_EDRX_M1;
    if (rat == M2MB_NET_EUTRAN) return M2MB_NET_EDRX_NB1;
    return std::nullopt;
}

std::optional<int> current_edrx_technology() {
    std::int32_t rat = 0;
    return brant_lwm2m_utils_get_rat(&rat) == 0 ? edrx_technology(rat) : std::nullopt;
}

int technology_of(const Call& call) {
    return call.resource == kEdrxWideband ? M2MB_NET_EDRX_M1 : M2MB_NET_EDRX_NB1;
}

int read_edrx(Call& call) {
    const auto edrx = get_edrx(technology_of(call));
    return edrx ? call.serve_bytes(&edrx->value, sizeof edrx->value) : kInternalError;
}

// The modem takes a value only while it enables eDRX.
int write_edrx(Call& call) {
    if (call.value.size() != 1) return kInternalError;
    const int technology = technology_of(call);
    const auto value = static_cast<std::uint8_t>(call.value[0]);
    const auto before = get_edrx(technology);
    if (!before || brant_lwm2m_utils_set_edrx(technology, 1, value) != 0) return kInternalError;
    return changed_if(before->is_enabled || brant_lwm2m_utils_set_edrx(technology, 0, value) == 0);
}

int read_saving_modes(Call& call) {
    std::int32_t rat = 0;
    if (brant_lwm2m_utils_get_rat(&rat) != 0) return kInternalError;
    return call.serve(edrx_technology(rat) ? kPsmBit | kEdrxBit : 0);
}

int read_active_modes(Call& call) {
    std::int32_t rat = 0;
    std::uint8_t has_psm = 0;
    if (brant_lwm2m_utils_get_rat(&rat) != 0 ||
        brant_lwm2m_utils_psm_get_psm_enabled(&has_psm) != 0) {
        return kInternalError;
    }
    const auto technology = edrx_technology(rat);
    if (!technology) return kNotFound;  // as on 2G, which must not fail the whole instance
    const auto edrx = get_edrx(*technology);
    if (!edrx) return kInternalError;
    return call.serve((has_psm ? kPsmBit : 0) | (edrx->is_enabled ? kEdrxBit : 0));
}

bool switch_psm(bool on) {
    std::uint8_t is_on = 0;
    if (brant_lwm2m_utils_psm_get_psm_enabled(&is_on) != 0) return false;
    return (is_on != 0) == on || brant_lwm2m_utils_psm_set_psm_enabled(on) == 0;
}

bool switch_edrx(int technology, bool on) {
    const auto edrx = get_edrx(technology);
    if (!edrx) return false;
    return (edrx->is_enabled != 0) == on ||
           brant_lwm2m_utils_set_edrx(technology, on, edrx->value) == 0;
}

int write_active_modes(Call& call) {
    const auto modes = call.word();
    const auto technology = current_edrx_technology();
    if (!modes || !technology) return kInternalError;
    const bool has_psm = switch_psm((*modes & kPsmBit) != 0);
    const bool has_edrx = switch_edrx(*technology, (*modes & kEdrxBit) != 0);
    return changed_if(has_psm && has_edrx);
}

int write_timer(Call& call, const Range& range, int (*set)(std::uint32_t seconds)) {
    const std::int64_t seconds = call.number().value_or(-1);
    if (seconds != 0 && (seconds < range.first || seconds > range.last)) return kInternalError;
    return changed_if(set(static_cast<std::uint32_t>(seconds)) == 0);
}

// ---- The handler

int read_service_centre(Call& call) {
    char address[kScaSize];
    return brant_lwm2m_utils_sms_get_sca(address) == 0 ? call.serve(address) : kInternalError;
}

int read(Call& call) {
    switch (call.resource) {
        case kServiceCentre:
            return read_service_centre(call);
        case kRadioPause:
            return call.serve_from(brant_lwm2m_utils_get_disable_radio_period);
        case kPeriodicTimer:
            return call.serve_from(brant_lwm2m_utils_psm_get_periodic_timer);
        case kActiveTimer:
            return call.serve_from(brant_lwm2m_utils_psm_get_active_timer);
        case kEdrxWideband:
        case kEdrxNarrowband:
            return read_edrx(call);
        case kActiveProfiles:
            return read_active_profile(call);
        case kSavingModes:
            return read_saving_modes(call);
        case kActiveSavingModes:
            return read_active_modes(call);
    }
    return kInternalError;
}

int write(Call& call) {
    switch (call.resource) {
        case kServiceCentre:
            return changed_if(std::ssize(call.value) < kScaSize &&
                              brant_lwm2m_utils_sms_set_sca(call.text()) == 0);
        case kRadioPause:
            return write_pause(call);
        case kPeriodicTimer:
            return write_timer(call, kPeriodicRange, brant_lwm2m_utils_psm_set_periodic_timer);
        case kActiveTimer:
            return write_timer(call, kActiveRange, brant_lwm2m_utils_psm_set_active_timer);
        case kEdrxWideband:
        case kEdrxNarrowband:
            return write_edrx(call);
        case kActiveSavingModes:
            return write_active_modes(call);
    }
    return kInternalError;
}

void tear_down(const Instance& instance) {
    forget(instance.data<Cellular>().profiles);
    stop(instance.data<Cellular>().pause.delay);
}

constexpr Object kCellular{
    .id = kObject,
    .name = "Cellular Network connectivity",
    .minimum = 0,
    .maximum = 1,
    .resources = kResources,
    .handler = genericCellNetConnInfoHandler,
    .trace_source = "brant_cell_net_conn_object",
    .delete_trace = "CellNetConn Delete Instance %d Required.",
    .new_data = make_data<Cellular>,
    .tear_down = tear_down,
    .read = read,
    .write = write,
};

}  // namespace
}  // namespace lwm2m::objects

using namespace lwm2m::objects;

void Brant_CellNetConnObject_Define(TarnStaticClient* client) { define<kCellular>(client); }
void Brant_CellNetConnObject_Start(TarnStaticClient* client) {
    make_instance(client, kCellular, 0);
}
LWM2M_OBJECT_HANDLER(genericCellNetConnInfoHandler, kCellular)
