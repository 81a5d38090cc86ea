#include "m2m/at/cmux/cmux.h"

#include <algorithm>
#include <utility>

#include "core/buses/dsr/routine.h"
#include "core/kernel/timers.h"
#include "m2m/at/cmux/engine.h"
#include "m2m/serial/hw_asc.h"
#include "platform/kernel/kernel.h"

namespace cmux {
namespace {

constexpr std::uint64_t kPassInterval = kernel::kCountsPerTick;  // 10 ms
constexpr std::uint32_t kStartGuardPasses = 5000;
constexpr std::uint32_t kInactivityPasses = 50;  // a frame comes at a stretch
constexpr std::uint32_t kPausePasses = 5;

DsrRoutine routine;
kron_timer_t timer;

struct Session {
    Bytes unread;  // of `input`
    std::uint32_t start_guard = kStartGuardPasses;
    std::uint32_t quiet_passes = 0;
    bool has_paused = false;  // before `unread`
    bool timer_runs = false;
    bool pass_is_due = false;
    bool hung_up = false;
} session;
Receiver receiver;
Receiver after_pause;
std::array<std::uint8_t, kLongestFrame> input;

void CMUXIndication(std::uint32_t event, std::uint32_t value) {
    if (event == HW_ASC_DTR && value == 0 && engine.closes_on_hang_up) session.hung_up = true;
    request_pass();
}

void read_port() {
    const int count = HW_ASC_Rx(engine.port, input.data(), input.size());
    if (count <= 0) return;
    session.unread = Bytes(input).first(static_cast<std::size_t>(count));
    session.has_paused = std::exchange(session.quiet_passes, 0) > kPausePasses;
}

// A frame that has lost its length would take the next ones for its data, and with them all that a
// host tries again. So a good frame right behind a pause ends the one that was begun before.
std::optional<Frame> take(std::uint8_t octet) {
    const bool begins = std::exchange(session.has_paused, false);
    if (begins) after_pause.InitCMUXRx();
    auto frame = receiver.take(octet, engine.MaxInfolen);
    if (frame) {
        after_pause.InitCMUXRx();
    } else if (begins || after_pause.is_in_frame()) {
        frame = after_pause.take(octet, engine.MaxInfolen);
        if (frame) receiver.InitCMUXRx();
    }
    return frame;
}

std::optional<Frame> next_frame() {
    while (!session.unread.empty()) {
        const std::uint8_t octet = session.unread.front();
        session.unread = session.unread.subspan(1);
        if (const auto frame = take(octet)) return frame;
    }
    return std::nullopt;
}

// A host that reads no answers is not listened to either: none of them gets lost.
void receive() {
    if (session.unread.empty()) read_port();
    if (session.unread.empty()) return;
    while (engine.state != State::kIdle && !session.unread.empty() && has_room_for_answers()) {
        if (const auto frame = next_frame()) ProcessCmuxFrame(*frame);
    }
    // The port may have told of more while there was no room, and does so once.
    if (session.unread.empty()) HW_ASC_Rx_Resume(engine.port);
}

void CMux_Timer() {
    session.timer_runs = false;
    if (engine.state == State::kStarted && --session.start_guard == 0) return CMuxClose();
    if (session.unread.empty() && ++session.quiet_passes > kInactivityPasses) receiver.InitCMUXRx();
}

// Only until a host has opened the multiplexer, and while half a frame is there: an idle host lets
// the module sleep.
void run_timer() {
    const bool is_needed = engine.state == State::kStarted || receiver.is_in_frame();
    if (is_needed && !std::exchange(session.timer_runs, true)) {
        kron_timer_restart(timer, kPassInterval);
    }
}

// Neither the parser nor the next host may get what is left of the frames.
void hang_up() {
    for (const cmux_dlc& channel : engine.data_channels()) channel.report(CMUX_RTC, 0);
    while (HW_ASC_Rx(engine.port, input.data(), input.size()) > 0) {
    }
    HW_ASC_TxFlush(engine.port);
    CMuxClose();
}

void work(void*, std::uint32_t) {
    if (engine.state != State::kIdle && session.hung_up) hang_up();
    if (engine.state != State::kIdle && std::exchange(session.pass_is_due, false)) CMux_Timer();
    if (engine.state != State::kIdle) receive();
    if (engine.control_open) transmit();
    if (engine.state != State::kIdle) run_timer();
}

bool create(kron_timer_t& out, kron_timer_function expired, std::uint32_t argument) {
    if (out != nullptr) return true;
    kron_timer_attr_t attr{};
    kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped);
    kron_timer_attr_set_duration(&attr, kPassInterval);
    kron_timer_attr_set_callback(&attr, expired, argument);
    return kron_timer_create(&out, &attr) == 0;
}

bool prepare() {
    const kron_timer_function pass = [](std::uint32_t) {
        session.pass_is_due = true;
        request_pass();
    };
    const kron_timer_function repeat_status = [](std::uint32_t dlci) {
        engine.channels[dlci].msc_pending = true;
        request_pass();
    };
    const auto has_timer = [&](cmux_dlc& channel) {
        return create(channel.answer_timer, repeat_status, channel.dlci);
    };
    return routine.create(work, nullptr) && create(timer, pass, 0) &&
           std::ranges::all_of(engine.data_channels(), has_timer);
}

void take_port(std::uint32_t port, bool with_flow_control) {
    constexpr std::uint32_t kOff = 0, kOn = 1, kUnchanged = 2;
    HW_ASC_SetFlowControl(port, 0, 0, with_flow_control ? HW_ASC_FLOW_HARDWARE : HW_ASC_FLOW_NONE,
                          0);
    HW_ASC_SetRxEventChar(port, kOn, '\r');
    HW_ASC_SetRxCallback(port, CMUXIndication);
    HW_ASC_SetLineState(port, kOn, kOn, kUnchanged, kOff);
}

}  // namespace

Engine engine;

Engine::Engine() {
    constexpr struct {
        std::uint32_t user_port, capacity, high_water, low_water;
        bool heeds_host;
    } kChannels[] = {
        {VSD_UPORT_NULL, 0, 0, 0, true},         {VSD_UPORT_AT0, 8191, 4095, 1638, true},
        {VSD_UPORT_AT1, 8191, 4095, 1638, true}, {VSD_UPORT_AT2, 8191, 4095, 1638, true},
        {VSD_UPORT_TRACE, 127, 128, 0, false},
    };
    for (std::uint32_t dlci = 0; dlci <= kLastDlci; ++dlci) {
        cmux_dlc& channel = channels[dlci];
        channel.dlci = dlci;
        channel.user_port = kChannels[dlci].user_port;
        channel.capacity = kChannels[dlci].capacity;
        channel.high_water = kChannels[dlci].high_water;
        channel.low_water = kChannels[dlci].low_water;
        channel.heeds_host = kChannels[dlci].heeds_host;
    }
}

void request_pass() {
    if (engine.state != State::kIdle) routine.request();
}

void CMuxClose() {
    kron_timer_stop(timer);
    for (cmux_dlc& channel : engine.data_channels()) close_channel(channel);
    engine.control_open = false;
    HW_ASC_SetRxCallback(engine.port, nullptr);
    return_users();
    engine.state = State::kIdle;
}

}  // namespace cmux

using cmux::engine;

int CmuxInit(std::uint32_t, std::uint32_t flow, std::uint32_t user_port) {
    if (!cmux::prepare() || Cmux_Active() != 0) return 0;
    const std::uint32_t port = VSD_GetLowerPort(user_port);
    if (!VSD_IsSerial(port)) return 0;
    for (cmux::Link& link : engine.channels) link = {};
    cmux::session = {};
    cmux::receiver.InitCMUXRx();
    cmux::after_pause.InitCMUXRx();
    engine.user_port = user_port;
    engine.port = port;
    engine.state = cmux::State::kStarted;  // first: the port may report at once
    cmux::take_port(port, flow != 0);
    // The host may have gone behind its command. Nobody would ever end the multiplexer.
    cmux::session.hung_up |= engine.closes_on_hang_up && HW_ASC_HasHungUp(port) == 1;
    kron_timer_restart(cmux::timer, cmux::kPassInterval);
    return 1;
}

int Cmux_Active() { return engine.state != cmux::State::kIdle; }

int CMux_SetFrameSize(std::uint32_t size) {
    if (size < 1 || size > kCmuxLargestFrame) return -1;
    engine.MaxInfolen = size;
    return 0;
}

int CMux_GetFrameSize() { return static_cast<int>(engine.MaxInfolen); }

int CMux_SetMode(std::uint32_t flags) {
    if ((flags & CMUX_MODE_MSC_ON_OPEN) == 0) return -1;
    engine.closes_on_hang_up = (flags & CMUX_MODE_IGNORE_DTR) == 0;
    return 0;
}

int CMux_GetMode() {
    return CMUX_MODE_MSC_ON_OPEN | (engine.closes_on_hang_up ? 0 : CMUX_MODE_IGNORE_DTR);
}
