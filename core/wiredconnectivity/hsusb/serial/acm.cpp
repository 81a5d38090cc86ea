#include "core/wiredconnectivity/hsusb/serial/acm.h"

#include <algorithm>
#include <utility>

#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"

namespace hsu {
namespace {

enum ControlLine : std::uint16_t { kDtr = 1 << 0, kRts = 1 << 1 };
enum StateLine : std::uint16_t { kCarrier = 1 << 0, kDsr = 1 << 1, kRing = 1 << 3 };

constexpr struct {
    std::uint32_t on, off;
    StateLine line;
} kStateCommands[] = {
    {kSioCdOn, kSioCdOff, kCarrier}, {kSioRiOn, kSioRiOff, kRing}, {kSioDtrOn, kSioDtrOff, kDsr}};

constexpr std::uint32_t kGuardMs = 900;
constexpr std::uint32_t kEscapeLength = 3;
constexpr std::uint8_t kRawDataKind = 26;  // of an item
constexpr std::uint8_t kPlatformThatNeedsDtr = 2;

void call(const sio_line_callback& callback) {
    if (callback.function != nullptr) callback.function(callback.argument);
}

}  // namespace

void AcmPort::initialise(cdc_function* function) {
    attach(function);
    guard_timer_ = make_timer<AcmPort, &AcmPort::on_guard_timer>(kEscapeTimer);
}

bool AcmPort::has_host() const { return is_enabled_ && (control_lines_ & kDtr) != 0; }

// ---- The user's side

bool AcmPort::open(const sio_open_type& record, const Setup& setup) {
    if (!SerialPort::open(record, setup)) return false;
    if (record.stream_mode == kHsuRawDataMode) watch_for_escape();
    return true;
}

void AcmPort::transmit(dsm_item_type* chain) {
    if (hsu_platform_get_info()->kind != kPlatformThatNeedsDtr || (control_lines_ & kDtr) != 0) {
        return SerialPort::transmit(chain);
    }
    HSU_LOG(kData, "%s, hsu_drop_dun_packet, stream_id %u", record_.stream_id);
    dsm_free_packet(&chain);
}

bool AcmPort::ioctl(std::uint32_t command, void* parameter) {
    for (const auto& [on, off, line] : kStateCommands) {
        if (command != on && command != off) continue;
        drive(line, command == on);
        return true;
    }
    switch (command) {
        case kSioDtrQuiet:
            dtr_changed_ = {};
            return true;
        case kSioInboundFlowOn:
        case kSioInboundFlowOff:
            set_inbound_flow(command == kSioInboundFlowOn);
            return true;
        case kHsuAcceptedByModem:
            return true;
        default:
            return (parameter != nullptr && exchange(command, parameter)) ||
                   SerialPort::ioctl(command, parameter);
    }
}

// The commands that have a parameter.
bool AcmPort::exchange(std::uint32_t command, void* parameter) {
    auto* word = static_cast<std::uint32_t*>(parameter);
    switch (command) {
        case kSioDtrNotify:
            dtr_changed_ = *static_cast<const sio_line_callback*>(parameter);
            return true;
        case kSioDtrGet:
        case kSioRtsGet:
            *static_cast<std::uint8_t*>(parameter) =
                (control_lines_ & (command == kSioDtrGet ? kDtr : kRts)) != 0;
            return true;
        case kHsuEscapeNotify:
            if (record_.stream_mode != kHsuRawDataMode) return false;
            escaped_ = *static_cast<const sio_line_callback*>(parameter);
            return true;
        case kSioModeChange:
            change_mode(*static_cast<const sio_open_type*>(parameter));
            return true;
        case kHsuReceiveSizeGet:
            *word = read_size_;
            return true;
        case kHsuReceiveSizeSet:
            HSU_ASSERT(*word != 0);  // every other size comes down to the one buffer
            return true;
        case kHsuWordGet:
            *word = word_;
            return true;
        case kHsuWordSet:
            word_ = *word;
            return true;
        default:
            return false;
    }
}

void AcmPort::change_mode(const sio_open_type& record) {
    const std::uint32_t before = record_.stream_mode;
    if (before == kHsuCommandMode && record.stream_mode != kHsuCommandMode) {
        if (record_.rx_queue != nullptr) dsm_empty_queue(record_.rx_queue);
        if (has_backlog() && !wait_until_sent()) return;
    }
    record_.stream_mode = record.stream_mode;
    record_.tx_flow = record.tx_flow;
    record_.rx_flow = record.rx_flow;
    record_.rx_func = record.rx_func;
    record_.rx_queue = record.rx_queue;
    record_.tx_queue = record.tx_queue;
    if (record.stream_mode != kHsuRawDataMode) {
        hsu_timer_cancel(&guard_timer_);
    } else if (before != kHsuRawDataMode) {
        watch_for_escape();
    }
}

// False: the port was closed meanwhile.
bool AcmPort::wait_until_sent() {
    const std::uint32_t opened = opens();
    start_flush();
    while (is_flushing() && opens() == opened) hsu_os_delay_ms(1);
    return is_open() && opens() == opened;
}

void AcmPort::on_closed() {
    hsu_timer_cancel(&guard_timer_);
    dtr_changed_ = escaped_ = {};
}

// ---- The serial state. One notification is on its way at a time; the last one is the latest.

void AcmPort::drive(std::uint16_t line, bool on) {
    const std::uint16_t wanted = on ? state_ | line : state_ & ~line;
    if (std::exchange(state_, wanted) == wanted) return;
    HSU_LOG(kData, "%s, serial_state_bitmap 0x%08X", state_);
    notify();
}

void AcmPort::notify() {
    if (!is_enabled_) return;
    if (state_on_its_way_) return HSU_LOG(kData, "%s, in_prog, bitmap 0x%08X", state_);
    HSU_LOG(kData, "%s, bitmap 0x%08X", state_);
    const int result = cdc_acm_notify_serial_state(function_, state_);
    HSU_ASSERT(result == kUsbOk || result == kUsbSuspended);
    if (result == kUsbOk) state_on_its_way_ = state_;
}

void AcmPort::notify_if_behind() {
    if (state_ != state_sent_) notify();
}

void AcmPort::notification_done(int status) {
    HSU_ASSERT(status != kCdcError && state_on_its_way_);
    const std::uint16_t sent = *std::exchange(state_on_its_way_, {});
    HSU_LOG(kData, "%s, last_serial_state_send_to_host 0x%08X", sent);
    state_sent_ = status == kCdcDone ? sent : 0;
    if (status != kCdcDone || state_ == state_sent_) return;
    HSU_LOG(kData, "%s, update_latest_pending_state");
    notify();
}

// ---- The host's side

void AcmPort::enabled() {
    SerialPort::enabled();
    notify();
}

void AcmPort::disabled() {
    SerialPort::disabled();
    stop_transfer_timers();
    set_control_lines(0);
}

void AcmPort::resumed() {
    notify_if_behind();
    SerialPort::resumed();
}

int AcmPort::set_line_coding(const cdc_line_coding& coding) {
    coding_ = coding;
    return kUsbOk;
}

int AcmPort::get_line_coding(cdc_line_coding& coding) {
    coding = coding_;
    return kUsbOk;
}

int AcmPort::set_control_lines(std::uint16_t lines) {
    const std::uint16_t changed = std::exchange(control_lines_, lines) ^ lines;
    if ((lines & kDtr) != 0) notify_if_behind();
    if ((changed & kDtr) != 0) call(dtr_changed_);
    return kUsbOk;
}

// ---- The escape: silence, three plus signs, silence

void AcmPort::watch_for_escape() {
    pluses_ = 0;
    escape_is_broken_ = true;
    hsu_timer_set(&guard_timer_, kGuardMs);
}

void AcmPort::on_received(dsm_item_type& item) {
    if (record_.stream_mode != kHsuRawDataMode) return;
    item.kind = kRawDataKind;
    const bool only_pluses = std::count(item.data_ptr, item.data_ptr + item.used, '+') == item.used;
    if (escape_is_broken_ || !only_pluses || pluses_ + item.used > kEscapeLength) {
        return watch_for_escape();
    }
    pluses_ += item.used;
    hsu_timer_set(&guard_timer_, kGuardMs);
}

void AcmPort::on_guard_timer() {
    if (std::exchange(escape_is_broken_, false)) return;
    const bool is_escape = pluses_ == kEscapeLength;
    watch_for_escape();  // first: the callback may change the mode, or close
    if (is_escape) call(escaped_);
}

}  // namespace hsu
