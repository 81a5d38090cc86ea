/*
 * Moves bytes between a device and the two queues of its port. Tasks fill or empty the queues and
 * set flags, then request the routine, whose work() does the reading, writing and reporting.
 * Device events, DTR changes and the reminder timer only note what happened and request it too, so
 * the user's callback is called from one place. Tasks and the routine share the queues, so bytes
 * are added and dropped under an InterruptLock.
 */
#include "m2m/serial/port.h"

#include <algorithm>
#include <utility>

#include "core/buses/sio/bit_rates.h"
#include "m2m/serial/lines.h"
#include "platform/kernel/kernel.h"

namespace serial {
namespace {

constexpr const char* kPaths[kHwAscPorts] = {"/dev/tty0", "/dev/tty1", "/dev/USB0", "/dev/USB1"};

constexpr std::uint64_t kReminderDelay = kernel::kCountsPerTick;

std::array<Port, kHwAscPorts> ports;

}  // namespace

Port* find_port(std::uint32_t number) {
    return number == 0 || number > ports.size() ? nullptr : &ports[number - 1];
}

// Holds only for elements of `ports`: the number is the place in the array plus 1.
std::uint32_t Port::number() const { return static_cast<std::uint32_t>(this - ports.data()) + 1; }

// ---- Opening

bool Port::open() {
    if (open_) return true;
    // A second open of the device would borrow it.
    if (std::exchange(opening_, true)) return false;
    open_ = prepare() && open_device();
    opening_ = false;
    if (open_) look_again();  // bytes may have come before the callback was known
    return open_;
}

bool Port::prepare() {
    // The timer is there when an earlier open got this far and then failed at the device. A retry
    // must not create it and the routine again.
    if (reminder_ != nullptr) return true;
    kron_timer_attr_t attr{};
    // Runs once for each start, and not before resume() starts it. Its callback clears told_, so
    // that report() announces the waiting bytes again.
    kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped);
    kron_timer_attr_set_duration(&attr, kReminderDelay);
    kron_timer_attr_set_callback(
        &attr,
        [](std::uint32_t port) {
            ports[port - 1].told_ = false;
            ports[port - 1].look_again();
        },
        number());
    return routine_.create([](void* port, std::uint32_t) { static_cast<Port*>(port)->work(); },
                           this) &&
           kron_timer_create(&reminder_, &attr) == 0;
}

bool Port::open_device() {
    device_ = TalIoOpen(kPaths[number() - 1], kTalIoLendable);
    if (device_.driver == nullptr) return false;
    const tal_io_callback callback = [](int, std::uint32_t event, std::uint16_t, void*,
                                        void* port) {
        static_cast<Port*>(port)->on_device_event(event);
    };
    // The user data goes first: an event between the two requests would otherwise reach the
    // callback without its port.
    if (!ioctl(device_.driver->set_user_data, reinterpret_cast<std::uint32_t>(this)) ||
        !ioctl(device_.driver->set_callback, reinterpret_cast<std::uint32_t>(callback))) {
        device_.driver->close(device_.handle);
        return false;
    }
    // The state from which report() counts changes.
    dtr_ = dtr_is_on(number());
    drive_line(number(), Line::kDsr, true);
    watch_dtr(number(), [](std::uint32_t port) {
        ports[port - 1].dtr_may_differ_ = true;
        ports[port - 1].look_again();
    });
    return true;
}

void Port::on_device_event(std::uint32_t event) {
    if (event == device_.driver->transmitted) {
        // The size must be cleared before the flag. If the routine ran in between with the flag
        // down and the size still set, it would write the same bytes again.
        outgoing_size_ = 0;
        sending_ = false;
    }
    look_again();
}

// ---- What the user asks for

std::uint32_t Port::send(std::span<const std::uint8_t> data, bool report) {
    std::uint32_t count;
    {
        const kernel::InterruptLock lock;
        count = to_host_.write(data);
        // Or-ed, so that a later send without a report does not cancel one that is owed. Several
        // requests may share one event.
        report_sent_ |= report;
    }
    look_again();
    return count;
}

void Port::discard() {
    {
        const kernel::InterruptLock lock;
        to_host_.drop(to_host_.used());
        // A chunk in the hands of the device must stay; the transmitted event clears its size.
        if (!sending_) outgoing_size_ = 0;
    }
    look_again();
}

void Port::suspend(bool on) {
    // Stops the next write only. A chunk that the device already has still leaves.
    suspended_ = on;
    look_again();
}

std::uint32_t Port::receive(std::span<std::uint8_t> to) {
    std::uint32_t count;
    {
        const kernel::InterruptLock lock;
        count = from_host_.peek(to);
        from_host_.drop(count);
    }
    // A read that takes nothing must not clear told_, or the same bytes would be reported again.
    if (count == 0) return 0;
    told_ = false;
    look_again();  // there is room, too
    return count;
}

// A user who resumes without having read gets some time to do so: else the next report would come
// at once, and the next, and whoever is to read would never have its turn.
void Port::resume() {
    if (told_ && waiting() != 0) {
        kron_timer_restart(reminder_, kReminderDelay);
    } else {
        look_again();
    }
}

void Port::set_callback(hw_asc_callback callback) {
    if (callback == nullptr) set_online(false);
    callback_ = callback;
    // Bytes that wait already are news to the new callback.
    told_ = false;
    look_again();
}

void Port::set_event_character(bool on, std::uint8_t character) {
    looks_for_character_ = on;
    character_ = character;
    // A match with the former character must not be reported as the new one.
    character_seen_ = false;
}

// By this line the host's program sees whether a call stands.
void Port::set_online(bool on) {
    online_ = on;
    drive_line(number(), Line::kCd, on);
}

bool Port::set_flow(std::uint32_t flow) {
    if (flow == HW_ASC_FLOW_KEEP) return true;
    if (flow != HW_ASC_FLOW_NONE && flow != HW_ASC_FLOW_HARDWARE) return false;
    const std::uint32_t request = device_.driver->set_flow;
    // A request number of 0 means that the driver has none: the mode is then accepted and only
    // noted.
    if (request != 0 && !ioctl(request, flow == HW_ASC_FLOW_HARDWARE)) return false;
    flow_ = flow;
    return true;
}

hw_asc_config Port::config() const {
    std::uint16_t code = 0;
    const bool has_rate = sio_port_ioctl(sio_port_of(number()), kSioBitRateGet, &code) == 0;
    return {has_rate ? sio_bit_rate_of(code) : 0, flow_, online_, prompt_};
}

bool Port::ioctl(std::uint32_t request, std::uint32_t argument) {
    return device_.driver->ioctl(device_.handle, request, argument) == 0;
}

std::uint32_t Port::device_handle() const {
    std::uint32_t handle = 0;
    device_.driver->ioctl(device_.handle, device_.driver->get_device,
                          reinterpret_cast<std::uint32_t>(&handle));
    return handle;
}

// ---- The routine

void Port::work() {
    // The report comes last, so that it covers what the two steps before it have read and sent.
    take_input();
    send_output();
    report();
}

// What finds no room stays with the device, which holds the host back.
void Port::take_input() {
    for (;;) {
        // With 5000 bytes in the queue, at most 3192 are read. Only this routine adds to the
        // queue, so the room cannot shrink before the write below and nothing is cut off.
        const std::uint32_t room = std::min<std::uint32_t>(from_host_.room(), incoming_.size());
        if (room == 0) return;
        const int count = device_.driver->read(device_.handle, incoming_.data(), room);
        if (count <= 0) return;
        const auto bytes = std::span(incoming_).first(static_cast<std::size_t>(count));
        if (online_ && looks_for_character_) {
            character_seen_ |= std::ranges::find(bytes, character_) != bytes.end();
        }
        const kernel::InterruptLock lock;
        from_host_.write(bytes);
    }
}

void Port::send_output() {
    while (!sending_ && !suspended_) {
        if (outgoing_size_ == 0) {
            const kernel::InterruptLock lock;
            // 5000 queued bytes go as 4096 and then 904. The queue is not touched while a refused
            // chunk is left in outgoing_: that one goes first, which keeps the order.
            outgoing_size_ = to_host_.peek(outgoing_);
            to_host_.drop(outgoing_size_);
        }
        if (outgoing_size_ == 0) return;
        // Set before the write, because the device may report the end from inside it. Set
        // afterwards, it would wait for an event that has passed. If it is still set after the
        // write, the loop ends and the event requests the routine again.
        sending_ = true;
        if (device_.driver->write(device_.handle, outgoing_.data(), outgoing_size_) < 0) {
            sending_ = false;
            return keep_or_drop();
        }
    }
}

// The device took nothing. Without power it will, when power returns: the bytes wait. One that is
// lent belongs to a program that the host talks to instead, and old bytes would only confuse it.
void Port::keep_or_drop() {
    std::uint32_t power = 1;
    const bool has_power = ioctl(HW_ASC_GET_POWER, reinterpret_cast<std::uint32_t>(&power));
    // A question that fails counts as lent. The caller has cleared sending_, so discard() drops
    // the chunk in outgoing_ as well.
    if (!has_power || power != 0) discard();
}

void Port::report() {
    // One copy for the whole run: set_callback may store null between the test and a call.
    const hw_asc_callback callback = callback_;
    const bool had_dtr = dtr_;
    // The flag is cleared before the line is read, so a later change marks it again. All this
    // comes before the test for a callback, to keep has_hung_up_ right without one.
    if (std::exchange(dtr_may_differ_, false)) dtr_ = dtr_is_on(number());
    if (dtr_ != had_dtr) has_hung_up_ = !dtr_;
    if (callback == nullptr) return;

    // told_ is set before the call. A callback that reads clears it again, and what is left is
    // reported in the next run.
    if (waiting() != 0 && !std::exchange(told_, true)) callback(HW_ASC_RECEIVED, waiting());
    if (std::exchange(character_seen_, false)) callback(HW_ASC_CHAR_RECEIVED, character_);
    // Both the queue and the chunk with the device must be empty; until then report_sent_ is kept.
    const bool all_sent = to_host_.used() == 0 && outgoing_size_ == 0;
    if (all_sent && std::exchange(report_sent_, false)) callback(HW_ASC_TRANSMITTED, 0);
    if (dtr_ != had_dtr) callback(HW_ASC_DTR, dtr_);
}

}  // namespace serial
