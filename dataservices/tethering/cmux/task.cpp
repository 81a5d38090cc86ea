// The multiplexer's signals, timers and commands.
#include <bit>
#include <utility>

#include "core/kernel/time_counts.h"
#include "dataservices/tethering/cmux/internal.h"
#include "dataservices/tethering/cmux/pools.h"

using namespace ds_mux;

namespace {

constexpr std::uint32_t kEnabledAtFirst = 0x601C;
constexpr std::uint64_t kFirstDurationCounts = 4294967294;

struct Handler {
    SignalHandler function;
    std::uint32_t data;
};
std::array<Handler, 16> handlers;
kron_signal_t signals;
std::uint32_t enabled;

struct Buffer {
    q_link_type link;
    Command command;
};
std::array<Buffer, 200> buffers;
q_type free_buffers, commands;
int most_in_a_pass;

constexpr std::uint32_t bit(Signal signal) { return 1U << signal; }

void ds_mux_default_sig_handler(Signal signal, std::uint32_t) {
    MSG_ERROR("ds_mux_default_sig_handler(): Signal %d, no handler registered", signal);
}

void ds_mux_process_cmd(Signal, std::uint32_t) {
    int count = 0;
    for (; auto* buffer = static_cast<Buffer*>(q_get(&commands)); ++count) {
        ds_muxi_cmd_hdlr(buffer->command);
        q_put(&free_buffers, &buffer->link);
    }
    if (count == 0) MSG(kMsgLow, "ds_mux_process_cmd(): No command to process");
    if (count <= most_in_a_pass) return;
    most_in_a_pass = count;
    MSG(kMsgMedium, "ds_mux_process_cmd(): New high #  commands processed: %d", count);
}

void tell_offline(Signal, std::uint32_t) {
    MSG(kMsgHigh, "ds_mux_task(): DS_MUX_TASK_OFFLINE_SIGNAL received");
}

}  // namespace

namespace ds_mux {

SignalHandler ds_mux_set_sig_handler(Signal signal, SignalHandler handler, std::uint32_t data) {
    if (signal == 0 || signal >= handlers.size()) return nullptr;
    return std::exchange(handlers[signal], {handler, data}).function;
}

void ds_mux_enable_sig(Signal signal) {
    if (handlers[signal].function == ds_mux_default_sig_handler) {
        MSG_ERROR("ds_mux_enable_sig(): Signal %d enabled without a handler", signal);
    }
    enabled |= bit(signal);
    set_signal(kEnabledSignal);
}

void ds_mux_disable_sig(Signal signal) {
    enabled &= ~bit(signal);
    kron_signal_clear(&signals, bit(signal));
}

void set_signal(Signal signal) { kron_signal_set(&signals, bit(signal)); }

bool Timer::hbx_bridge_timer_create(Signal signal) {
    signal_ = signal;
    kron_timer_attr_t attributes{};
    kron_timer_attr_set_signal(&attributes, &signals, bit(signal));
    kron_timer_attr_set_type(&attributes, kTimerStopped);
    kron_timer_attr_set_duration(&attributes, kFirstDurationCounts);
    return kron_timer_create(&timer_, &attributes) == 0;
}

void Timer::start(std::uint32_t ms) {
    stop();
    kron_timer_restart(timer_, ms * kKronCountsPerMs);
}

void Timer::stop() {
    if (timer_ == nullptr) return;
    kron_timer_stop(timer_);
    kron_signal_clear(&signals, bit(signal_));
}

void Timer::remove() {
    stop();
    if (timer_ != nullptr) kron_timer_delete(std::exchange(timer_, nullptr));
}

void ds_mux_send_cmd(const Command& command) {
    auto* buffer = static_cast<Buffer*>(q_get(&free_buffers));
    if (buffer == nullptr) {
        return MSG_ERROR("ds_mux_send_cmd(): DS_MUX task cmd buffers unavailable");
    }
    buffer->command = command;
    q_put(&commands, &buffer->link);
    set_signal(kCommandSignal);
}

}  // namespace ds_mux

void ds_mux_powerup() {
    MSG(kMsgHigh, "ds_mux_powerup(): Data Common Control Task Powerup");
    kron_signal_init(&signals);
    q_init(&free_buffers);
    q_init(&commands);
    for (Buffer& buffer : buffers) q_put(&free_buffers, &buffer.link);
    handlers.fill({ds_mux_default_sig_handler, 0});
    enabled = kEnabledAtFirst;
    pools_init();
}

void ds_mux_task_init() {
    ds_mux_set_sig_handler(kCommandSignal, ds_mux_process_cmd, 0);
    ds_mux_set_sig_handler(
        kIdleSignal, [](Signal, std::uint32_t) {}, 0);
    ds_mux_set_sig_handler(kOfflineSignal, tell_offline, 0);
    ds_muxi_init();
}

kron_signal_t& ds_mux_signal() { return signals; }

std::uint32_t ds_mux_enabled_signals() { return enabled; }

// A handler may withdraw a later signal, so each is looked at anew.
void ds_mux_handle_signals(std::uint32_t received) {
    while ((received &= enabled & kron_signal_get(&signals)) != 0) {
        const auto signal = Signal(std::countr_zero(received));
        received &= ~bit(signal);
        kron_signal_clear(&signals, bit(signal));
        if (signal != kEnabledSignal) handlers[signal].function(signal, handlers[signal].data);
    }
}
