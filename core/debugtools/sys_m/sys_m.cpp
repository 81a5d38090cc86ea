/*
 * Keeps one pending request to take the system down and a task that carries it out. Callers store
 * the request and set a flag on the shared signal. Once awake, the task has the start-up groups
 * end, waits a limited time for their acknowledgement, and then powers off, hibernates or resets.
 * Start-up also stores the power-on reason and the board type, which the getters hand out without
 * waiting.
 */
#include "core/debugtools/sys_m/sys_m.h"

#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/signals.h"
#include "core/securemsm/scm/scm.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/pmic.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace {

constexpr std::uint32_t kRequested = 1;
constexpr std::uint32_t kAcknowledged = 2;

// The groups end within 8.5 seconds, or are left behind. Longer, and start-up itself hangs.
constexpr std::uint64_t kPatience = 10ull * hw::kCountsPerSecond;

enum class Request { kNone, kReset, kShutdown, kHibernation };
// Indexed by Request, so both lists must keep the same order.
constexpr const char* kRequestNames[] = {"nothing", "reset", "shutdown", "hibernation"};

kron_signal_t signal;
volatile Request request = Request::kNone;
std::uint64_t hibernation_ms;
bool development_board = false;
char failure_reason[kFailureReasonSize];
std::uint32_t pon_reason;
bool pon_reason_known = false;

void ask(Request wanted) {
    // A later request is dropped. The request is stored before the flag is set, so the task finds
    // it when the flag wakes it.
    if (request != Request::kNone) return;
    request = wanted;
    kron_signal_set(&signal, kRequested);
}

void query_platform() {
    DalDeviceHandle* device = nullptr;
    if (DalSys_DeviceAttach(kPlatformInfoId, &device) != kDalOk) {
        log_line("sys_m: no platform information");
        return;
    }
    PlatformInfo info{};
    dal_call(device, &PlatformInfoInterface::platform, &info);
    development_board = info.download_on_crash != 0;
    DalSys_DeviceDetach(device);
}

void end_groups() {
    rcevt_event* ended = rcevt_create("ssr:ack");
    // Registered before the shutdown is signalled, so a quick acknowledgement is not missed. One
    // more than the present count is awaited: after 0 earlier ones the target is 1, and old ones
    // cannot meet it.
    rcevt_register(ended, rcevt_get_count(ended) + 1, kRcevtSignal, {&signal, kAcknowledged});
    rcevt_signal_by_name("ssr:shutdown");
    if (kron_signal_wait_timed(&signal, kAcknowledged, kSignalClear, nullptr, kPatience) != 0) {
        log_line("sys_m: the start-up groups did not end in time");
    }
}

}  // namespace

void sys_m_request_reset() { ask(Request::kReset); }

void sys_m_request_shutdown() { ask(Request::kShutdown); }

int sys_m_hibernation(std::uint64_t ms) {
    constexpr std::uint64_t kShortestMs = 1000;
    if (ms < kShortestMs) return 1;
    // The duration is kept only while no request stands; a call that comes too late still returns
    // 0.
    if (request == Request::kNone) hibernation_ms = ms;
    ask(Request::kHibernation);
    return 0;
}

int sys_m_get_pon_reason(std::uint32_t* reason) {
    if (reason == nullptr || !pon_reason_known) return -1;
    *reason = pon_reason;
    return 0;
}

bool sys_m_platform_query() { return development_board; }

char* sys_m_failure_reason() { return failure_reason; }

void sys_m_init() {
    std::uint8_t value = 0;
    pon_reason_known =
        pm_comm_read_byte(hw::kPmicSlave, hw::kPmicPowerOn + hw::kPowerOnReason, &value) == 0;
    pon_reason = value;
    log_line("sys_m: power-on reason 0x%02x", pon_reason);
}

void sys_m_task(std::uint32_t) {
    kron_signal_init(&signal);
    query_platform();
    // The board type has been asked for by now, so whoever waits for this task to be ready can use
    // it.
    rcinit_task_ready();

    while (request == Request::kNone) kron_signal_wait(&signal, kRequested, kSignalClear);
    log_line("sys_m: %s requested", kRequestNames[static_cast<int>(request)]);
    end_groups();
    // Should this call or the next one return, control would go on to the reset below.
    if (request == Request::kShutdown) hw::power_off();
    if (request == Request::kHibernation) hw::hibernate(hibernation_ms);
    // The cookie may stand there for the case of a crash, which this is not. No long secure call
    // holds this write up.
    tz_io_write_atomic(hw::kDownloadCookie, 0);
    hw::reset(hw::ResetReason::kRequested);
}
