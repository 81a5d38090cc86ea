#include "core/debugtrace/control/control.h"

#include <iterator>

#include "core/debugtrace/control/devices.h"
#include "core/debugtrace/tracer/board.h"
#include "core/power/npa/npa.h"
#include "core/systemdrivers/tlmm/tlmm.h"

using dbgss::call;
using dbgss::devices;
using dbgss::Devices;

namespace {

// The clock and the control line of the trace connector, then its data lines.
constexpr struct {
    std::uint32_t pin, function;
} kTracePins[] = {{24, 9}, {25, 9}, {26, 9}, {27, 9}, {28, 9}, {29, 9}};

bool is_started = false;
bool is_usable = false;  // the debug hardware is not fused off
bool has_clock_client = false;
bool has_devices = false;
bool etm_is_on = false;

bool attach(DalDeviceHandle*& device, const char* name) {
    return device != nullptr || DalSys_DeviceAttachByName(name, &device) == kDalOk;
}
bool attach(DalDeviceHandle*& device, std::uint32_t id) {
    return device != nullptr || DalSys_DeviceAttach(id, &device) == kDalOk;
}

bool dbgss_fuse_check() {
    npa_client* clock =
        npa_create_sync_client("/clk/dbgss", "dbgss_fuse_check", NPA_CLIENT_REQUIRED, 0, nullptr);
    if (clock != nullptr) npa_issue_scalar_request(clock, 1);
    DalDeviceHandle* source = nullptr;
    const bool is_there = attach(source, kTraceSourceId);
    if (is_there) DalSys_DeviceDetach(source);
    if (clock != nullptr) npa_destroy_client(clock);
    return is_there;
}

bool source_answers() {
    std::uint32_t state;
    return dal_call(devices.source, &TraceSourceInterface::get, kTraceSourceEnabled, &state) ==
           kDalOk;
}

dbgss_result set_item(trace_source_item item, std::uint32_t value) {
    return call(kDbgssFailed, &Devices::source, &TraceSourceInterface::set, item, value);
}

dbgss_result get_item(trace_source_item item, std::uint8_t* on) {
    std::uint32_t value = 0;
    const dbgss_result result =
        call(kDbgssRefused, &Devices::source, &TraceSourceInterface::get, item, &value);
    *on = value != 0;
    return result;
}

}  // namespace

Devices dbgss::devices;
StaticMutex dbgss::mutex;

void dbgss_control_init() {
    dbgss::commands_register();
    const Lock lock(dbgss::mutex);
    is_started = true;
    is_usable = dbgss_fuse_check();
    has_clock_client = is_usable && dbgss_clock_create();
    if (has_clock_client && (dbgss_boot_request() & kDbgssBootHardwareEvents) != 0 &&
        dbgss_clock_hold(dbgss_clock_holder::kDevices) &&
        attach(devices.hwevent, "DALDEVICEID_HWEVENT")) {
        dal_call(devices.hwevent, &HweventInterface::apply_boot_configuration);
    }
}

dbgss_result dbgss_control_open_devices() {
    if (is_started && !is_usable) return kDbgssFusedOff;
    if (!has_clock_client) return kDbgssNoDevice;
    if (has_devices) return kDbgssDone;
    dbgss_clock_hold(dbgss_clock_holder::kDevices);
    if (!attach(devices.tmc, "DALDEVICEID_TMC")) return kDbgssNoDevice;
    dbgss_dump_init();
    has_devices =
        attach(devices.funnel, kTraceFunnelId) && attach(devices.source, kTraceSourceId) &&
        source_answers() && attach(devices.hwevent, "DALDEVICEID_HWEVENT") &&
        attach(devices.cti, "DALDEVICEID_CTI") && attach(devices.tpda, "DALDEVICEID_TPDA") &&
        attach(devices.tpdm, "DALDEVICEID_TPDM");
    return has_devices ? kDbgssDone : kDbgssNoDevice;
}

dbgss_result dbgss_control_set_source(bool on) { return set_item(kTraceSourceEnabled, on); }
dbgss_result dbgss_control_get_source_state(std::uint8_t* on) {
    return get_item(kTraceSourceEnabled, on);
}

dbgss_result dbgss_control_set_hw_events(bool on) {
    const dbgss_result result = set_item(kTraceSourceHardwareEvents, on);
    if (result != kDbgssDone || !on) return result;
    return call(kDbgssRefused, &Devices::hwevent, &HweventInterface::enable);
}
dbgss_result dbgss_control_get_hw_event_state(std::uint8_t* on) {
    return get_item(kTraceSourceHardwareEvents, on);
}

dbgss_result dbgss_hwevent_set_reg(std::uint32_t address, std::uint32_t value) {
    return dbgss::with_devices([=] {
        const int result =
            dal_call(devices.hwevent, &HweventInterface::set_register, address, value);
        if (result == kHweventUnaligned) return kDbgssFusedOff;
        if (result == kHweventForeignAddress) return kDbgssForeignAddress;
        return result == kDalOk ? kDbgssDone : kDbgssFailed;
    });
}

dbgss_result dbgss_control_set_timestamp_freq(std::uint32_t value) {
    return set_item(kTraceSourceStampPeriod, value);
}
dbgss_result dbgss_control_set_timestamp(std::uint32_t value) {
    return set_item(kTraceSourceStamp, value);
}

dbgss_result dbgss_control_set_trace_gpio(std::uint32_t index) {
    if (index >= std::size(kTracePins)) return kDbgssNoSuch;
    return dbgss::with_devices([=] {
        dxi_TLMM_Config config{};
        config.pin = kTracePins[index].pin;
        config.function = kTracePins[index].function;
        config.direction = 1;
        DalDeviceHandle* tlmm = nullptr;
        if (!attach(tlmm, kTlmmId)) return kDbgssNoDevice;
        const int result = dal_call(tlmm, &TlmmInterface::configure, tlmm_word(config), 1);
        DalSys_DeviceDetach(tlmm);
        return result == kDalOk ? kDbgssDone : kDbgssFailed;
    });
}

dbgss_result dbgss_control_set_etm(bool on) {
    const dbgss_result result = dbgss_control_set_funnel_port("port_apps_etm", on);
    if (result == kDbgssDone) etm_is_on = on;
    return result;
}
bool dbgss_control_get_etm() { return etm_is_on; }

dbgss_result dbgss_control_set_funnel_port(const char* name, bool on) {
    return call(kDbgssRefused, &Devices::funnel, &TraceFunnelInterface::set_port, name, on);
}

dbgss_result dbgss_control_cti_map(const char* block, bool map, bool output, std::uint8_t trigger,
                                   std::uint8_t channel) {
    return call(kDbgssRefused, &Devices::cti, map ? &CtiInterface::map : &CtiInterface::unmap,
                block, output, trigger, channel);
}
dbgss_result dbgss_control_cti_reset(const char* block) {
    return call(kDbgssRefused, &Devices::cti, &CtiInterface::reset, block);
}
dbgss_result dbgss_control_cti_query(const char* block, std::uint8_t what,
                                     std::span<std::uint32_t> words, std::uint32_t* count) {
    return call(kDbgssRefused, &Devices::cti, &CtiInterface::query, block, what, words, count);
}
