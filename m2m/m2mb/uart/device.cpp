/*
 * Moves bytes between a UART and its user, who either waits in read and write or is told by
 * callback. The driver's callbacks store a count in the Device, set an event and then call the
 * user; read and write start transfers and, without a callback, wait for those events. start must
 * come first, since it provides the port and the events. Open devices form a static list with
 * serial numbers. A kernel call or callback may end with the device deleted, so methods ask a
 * Watch on their own stack before they touch members again.
 */
#include "m2m/m2mb/uart/device.h"

#include <algorithm>
#include <cstdio>

#include "core/kernel/dxi/module_access.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/serial/tal_io.h"
#include "platform/kernel/kernel.h"

TRACE_SOURCE("m2mb_uart", TC_UART);

namespace uart_family {
namespace {

// kCallerEnds is set by the waker in wait and not by the port; kWriterIsDone passes the turn to
// another task in write.
enum : std::uint32_t {  // events
    kTransmitted = 1 << 1,
    kReceived = 1 << 2,
    kCallerEnds = 1 << 3,
    kWriterIsDone = 1 << 4,
};

Device& device_of(void* argument) { return *static_cast<Device*>(argument); }

}  // namespace

kron_mutex_t changing;

// Looks for the serial number and not the address, because a new device may be created in the
// memory of a deleted one. The watched device itself is not touched unless it is still in the
// list.
bool Device::Watch::is_closed() const {
    const Device* device = newest_;
    while (device != nullptr && device->serial_ != serial_) device = device->older_;
    return device == nullptr;
}

// The initializer of older_ has run by now and holds the former newest device, so this assignment
// completes the link.
Device::Device(std::uint32_t index, std::uint32_t context) : index_(index), context_(context) {
    newest_ = this;
}

// Unlinks first, so that every Watch on this device answers closed while the rest is taken down.
// The events go last, after stop has ended the transfers whose callbacks set them.
Device::~Device() {
    Device** link = &newest_;
    while (*link != this) link = &(*link)->older_;
    *link = older_;
    stop();
    if (events_ != nullptr) m2mb_os_ev_deinit(events_);
}

bool Device::is_lendable() const { return context_ == kTalIoLendable; }

int Device::start(Device* holder) {
    const dxi_uart_config config = {
        .baud_rate = config_.baud_rate,
        .format = {config_.format_1, config_.format_2, config_.format_3},
        .loopback = config_.loopback,
        .flow_control = config_.flow_control,
        .transmitted = [](std::uint32_t count,
                          void* self) { device_of(self).on_transmitted(count); },
        .received = [](std::uint32_t count, void* self) { device_of(self).on_received(count); },
    };
    // A failure to begin with, so that without a holder, or when the takeover fails, the plain
    // open below is tried.
    int status = -1;
    if (holder != nullptr) {
        status = dxi_uart_take_over(holder->port_, &port_, &config);
        // The port now belongs to this device. Without the zero, the holder's stop would close it.
        // After a failed takeover the holder keeps its handle, and stop closes the port so that it
        // can be opened again.
        if (status == 0) holder->port_ = 0;
        holder->stop();
    }
    if (status != 0) status = dxi_UART_Open(&port_, index_, &config);
    TRACE(DEBUG, "_uart_open dxi_UART_Open dxi_status= %d dev_id= %u", status, unsigned(index_));
    if (status != 0) return status;
    // The events must exist before the receive starts, since its callback sets them and may come
    // at once.
    if (dxi_UART_Power_On(port_) == 0 && create_events() && receive()) return 0;
    TRACE(ERROR, "_uart_open >> dxi_UART_Close ");
    stop();
    return -1;
}

// Leaves received_ and read_ alone: unread bytes outlast a stop and can be told by the next start
// or fetched with take_unread.
void Device::stop() {
    dxi_UART_Close(port_);
    port_ = 0;
    is_receiving_ = false;
}

// The events are kept over a stop, so a second start finds them here. With index 23 the name takes
// 14 of its 16 bytes, the final zero included.
bool Device::create_events() {
    if (events_ != nullptr) return true;
    std::snprintf(name_, sizeof name_, "m2mbUartEvt%u", unsigned(index_));
    events_ = m2mb::make_events(name_);
    return events_ != nullptr;
}

// A setting that the port does not report keeps its last known value.
const M2MB_UART_CFG_T& Device::read_config() {
    std::uint32_t value;
    if (dxi_UART_Ioctl(port_, DXI_UART_GET_BAUD_RATE, &value) == 0) config_.baud_rate = value;
    if (dxi_UART_Ioctl(port_, DXI_UART_GET_FLOW_CONTROL, &value) == 0) {
        config_.flow_control = static_cast<std::uint8_t>(value);
    }
    return config_;
}

// What came before the device was lent, and was not read, is told anew.
bool Device::receive() {
    // A new receive would write from the front of the buffer, over bytes that nobody has read. It
    // has to wait until read has emptied the buffer and calls listen.
    if (received_ != 0) {
        tell_received();
        return true;
    }
    const Watch watch(*this);
    is_receiving_ = true;  // the bytes may come before the call returns
    if (dxi_UART_Receive(port_, buffer_.data(), buffer_.size(), this) == 0) return true;
    if (!watch.is_closed()) is_receiving_ = false;
    return false;
}

void Device::listen() {
    if (received_ == 0 && !is_receiving_) receive();
}

void Device::tell_waiting() {
    if (received_ != 0) tell_received();
}

// Appends behind what is already here and drops what does not fit: with 4000 bytes received here
// and 200 unread there, 96 are copied and 104 are lost to this device.
void Device::take_unread(const Device& other) {
    const auto room = static_cast<std::uint32_t>(buffer_.size()) - received_;
    const std::uint32_t count = std::min(other.received_ - other.read_, room);
    std::copy_n(other.buffer_.begin() + other.read_, count, buffer_.begin() + received_);
    received_ += count;
}

void Device::on_received(std::uint32_t count) {
    TRACE(DEBUG, "%s@%d: received %u Bytes", __func__, __LINE__, unsigned(count));
    received_ = count;
    read_ = 0;
    is_receiving_ = false;
    tell_received();
}

// A task may wait also when there is a callback by now.
void Device::tell_received() {
    // A local copy, whose address goes to the callback: it is valid only during that call. Setting
    // the event may wake a task that closes the device, hence the look at the watch before tell.
    std::uint32_t count = received_ - read_;
    const Watch watch(*this);
    m2mb_os_ev_set(events_, kReceived, M2MB_OS_EV_SET);
    if (!watch.is_closed()) tell(M2MB_UART_RECEIVED, sizeof count, &count);
}

void Device::on_transmitted(std::uint32_t count) {
    // Stored before the trace call, while the device surely exists. From there on each call may
    // let another task close it, so the watch is asked again every time.
    transmitted_ = count;
    const Watch watch(*this);
    TRACE(DEBUG, "%s@%d: transmitted %u Bytes", __func__, __LINE__, unsigned(count));
    if (!watch.is_closed()) m2mb_os_ev_set(events_, kTransmitted, M2MB_OS_EV_SET);
    if (!watch.is_closed()) tell(M2MB_UART_TRANSMITTED, sizeof count, &count);
}

// The user may close the device in the callback.
void Device::tell(std::uint32_t event, std::uint16_t size, void* parameter) {
    if (config_.callback == nullptr) return;
    config_.callback(reinterpret_cast<int>(this), event, size, parameter, config_.user_data);
}

// Waits for the event or for the end of the calling task; a timeout of 0 means without limit. The
// bits are cleared as they are fetched. A caller that is ending gets kNotInTime unless the event
// has come as well.
Device::Waited Device::wait(std::uint32_t event, std::uint32_t timeout_ms) {
    const Watch watch(*this);
    struct Caller {
        const Watch& watch;
        M2MB_OS_EV_T* events;
    } caller{watch, events_};
    const auto wake = [](void* context) {
        const auto& own = *static_cast<const Caller*>(context);
        if (!own.watch.is_closed()) m2mb_os_ev_set(own.events, kCallerEnds, M2MB_OS_EV_SET);
    };
    // Set before the first look at dxi_caller_is_ending: an end before that look is seen there, a
    // later one sets the event. The waker points to locals, so it is removed before this method
    // returns.
    dxi_set_caller_waker(wake, &caller);
    std::uint32_t ticks = timeout_ms == 0 ? M2MB_OS_WAIT_FOREVER : m2mb_os_ms2ticks(timeout_ms);
    std::uint32_t actual;
    do {
        // Still fetches once without waiting, so an event that has already come is not lost.
        if (dxi_caller_is_ending()) ticks = M2MB_OS_NO_WAIT;
        actual = 0;
        m2mb_os_ev_get(events_, event | kCallerEnds, M2MB_OS_EV_GET_ANY_AND_CLEAR, &actual, ticks);
        // Another task that waits here may be the one that ends.
    } while (actual == kCallerEnds && !watch.is_closed() && !dxi_caller_is_ending());
    dxi_set_caller_waker(nullptr, nullptr);
    if (watch.is_closed()) return Waited::kClosed;
    return (actual & event) != 0 ? Waited::kCame : Waited::kNotInTime;
}

int Device::read(std::span<std::uint8_t> to) {
    const Watch watch(*this);
    // Only a user without a callback waits. With one, or after a timeout, read returns what is
    // there, which may be 0 bytes.
    if (received_ == 0 && config_.callback == nullptr) {
        listen();
        if (watch.is_closed() || wait(kReceived, config_.read_timeout) == Waited::kClosed) {
            return m2mb::kDeviceError;
        }
    }
    const std::uint32_t waiting = received_ - read_;
    const std::uint32_t count = std::min<std::uint32_t>(to.size(), waiting);
    // Customer modules can see this memory, and a host types passwords.
    const auto first = buffer_.begin() + read_;
    std::copy_n(first, count, to.begin());
    std::fill_n(first, count, 0);
    read_ += count;
    // Of 10 bytes a first read of 4 leaves read_ at 4; a second one finds 6 waiting, takes them
    // and sets both counts to 0. The event is cleared so that the next wait does not end at once
    // for bytes already read.
    if (count == waiting && count != 0) {
        received_ = read_ = 0;
        m2mb_os_ev_set(events_, kReceived, M2MB_OS_EV_CLEAR);
    }
    if (!watch.is_closed()) listen();
    TRACE(DEBUG, "%s@%d: reading %u/%u Bytes", __func__, __LINE__, unsigned(count),
          unsigned(waiting));
    return static_cast<int>(count);
}

// The port sends one piece at a time, so tasks that wait for theirs take turns.
int Device::write(std::span<const std::uint8_t> data) {
    if (config_.callback != nullptr) return transmit(data, false);
    const Watch watch(*this);
    // Asked again after each wake, as another task may have taken the turn first. Each round has
    // the full timeout, so the whole wait can be longer than write_timeout.
    while (is_writing_) {
        const Waited waited = wait(kWriterIsDone, config_.write_timeout);
        if (waited == Waited::kClosed) return m2mb::kDeviceError;
        if (waited == Waited::kNotInTime) return 0;
    }
    is_writing_ = true;
    const int result = transmit(data, true);  // also when there is a callback by now
    if (watch.is_closed()) return result;
    is_writing_ = false;
    m2mb_os_ev_set(events_, kWriterIsDone, M2MB_OS_EV_SET);
    return result;
}

int Device::transmit(std::span<const std::uint8_t> data, bool waits) {
    const Watch watch(*this);
    // Count and event may be left over from an earlier transfer; without the reset the wait below
    // could end at once with an old result.
    transmitted_ = 0;
    TRACE(DEBUG, "m2mb_uart_write handle->portId= %u", unsigned(port_));
    if (!watch.is_closed()) m2mb_os_ev_set(events_, kTransmitted, M2MB_OS_EV_CLEAR);
    if (watch.is_closed() || dxi_UART_Transmit(port_, data.data(), data.size(), this) != 0) {
        return m2mb::kDeviceError;
    }
    if (!waits) return 0;
    const Waited waited =
        watch.is_closed() ? Waited::kClosed : wait(kTransmitted, config_.write_timeout);
    if (waited == Waited::kClosed) return m2mb::kDeviceError;
    // The caller's data must not stay in use.
    if (waited == Waited::kNotInTime) transmitted_ += dxi_uart_cancel_transmit(port_);
    // After a timeout this is the count reported so far plus the answer of the cancel call, and
    // can be less than the size of the data.
    return static_cast<int>(transmitted_);
}

}  // namespace uart_family
