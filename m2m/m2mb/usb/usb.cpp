/*
 * Gives out numbered handles for eight USB serial ports and carries their reads, writes and
 * events. A port's slot has one current user; the serial layer's handle can be parked there while
 * another borrows the port, and returns when the borrower closes. Slots are changed under the
 * giant lock, while events are told after it is released, so a callback can call in again. Writes
 * go two ways: one waits in the caller's task, the other returns at once and ends with an event.
 * m2mb_usb_init must have succeeded before a port opens.
 */
#include "m2m/m2mb/usb/usb.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <string_view>
#include <utility>

#include "core/buses/dsr/routine.h"
#include "core/kernel/dxi/module_access.h"
#include "core/kernel/time_counts.h"
#include "core/kernel/timers.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/usb/device.h"
#include "m2m/serial/tal_io.h"

TRACE_SOURCE("m2mb_usb", TC_USB);

#define RETURN(result) return traced(__func__, __LINE__, result)

namespace {

using hsu::GiantLock;
using Bytes = std::span<const std::uint8_t>;

// The digit in the path is the index here: /dev/USB1 is port 0x21B.
constexpr std::array<sio_port_id, 8> kPorts = {0x201, 0x21B, 0x202, 0x203,
                                               0x204, 0x20F, 0x214, 0x215};

// Room in the queue is told. That the host has left, or the pool has items again, is not.
constexpr std::uint64_t kLookAgain = 20 * kKronCountsPerMs;
constexpr std::uint32_t kRoom = 1;

// Copied out of the slot under the lock, so that its listener can be called without it.
struct Handle {
    int number = 0;  // 0: none. A number is not used again, so a stale one is refused.
    std::uint32_t context = 0;
    M2MB_USB_CFG_T listener{};

    // The callback gets the address of a local `count`, which is valid only until it returns.
    void tell(M2MB_USB_EVENT event, std::uint32_t count) const {
        if (listener.callback == nullptr) return;
        listener.callback(number, event, sizeof count, &count, listener.user_data);
    }
};

struct Slot {
    usb_family::Device device;
    Handle user;
    Handle lender;  // parked while `user` has borrowed the device

    // The serial layer's write, which goes on also when the device is lent meanwhile.
    Bytes unsent;
    std::uint32_t write_size = 0;  // 0: none
    int writer = 0;
};

struct {
    std::array<Slot, kPorts.size()> slots;
    int last_number = 0;
    kron_signal_t room;
    DsrRoutine sender;
    kron_timer_t reminder = nullptr;
} g;

int traced(const char* call, int line, int result) {
    TRACE(LOG, "%s@%d: return %d", call, line, result);
    return result;
}

// Before the stack has started there is no lock, and no handle.
Slot* find(int handle) {
    // `lender` is not searched: while its port is lent, the serial layer's handle is refused like
    // a closed one. 0 marks empty slots, so it must not match.
    for (Slot& slot : g.slots) {
        if (handle != 0 && slot.user.number == handle) return &slot;
    }
    return nullptr;
}

// What `use(slot)` answers under the lock; -1 for a handle that is not in use.
template <typename Use>
int with(int handle, Use use) {
    if (find(handle) == nullptr) return m2mb::kDeviceError;
    const GiantLock lock;
    // Looked up again, because another task may have closed the handle before the lock was taken.
    Slot* slot = find(handle);
    return slot != nullptr ? use(*slot) : m2mb::kDeviceError;
}

// Past the last device for a path of another kind.
std::size_t parse(std::string_view path) {
    constexpr std::string_view kPrefix = "/dev/USB";
    if (!path.starts_with(kPrefix) && !path.starts_with("/dev/usb")) return kPorts.size();
    // The preset stays when there is no number or one too large for the type, so /dev/USBx also
    // ends past the last device.
    std::size_t index = kPorts.size();
    std::from_chars(path.data() + kPrefix.size(), path.data() + path.size(), index);
    return index;
}

// ---- Receiving

void receive(Slot& slot, dsm_item_type* chain) {
    if (chain == nullptr) return void(TRACE(ERROR, "received NULL DSM"));
    const std::uint32_t count = chain->used;
    Handle user;
    {
        const GiantLock lock;
        user = slot.user;
        user.number != 0 ? slot.device.hold(chain) : dsm_free_packet(&chain);
    }
    if (user.number == 0) return void(TRACE(ERROR, "invalid m2mb usb handle, dropping the DSM"));
    user.tell(M2MB_USB_RECEIVED, count);
    TRACE(DEBUG, "%s@%d: received %d Bytes", __func__, __LINE__, int(count));
}

// The driver's callback gets no port, so each port has its own function with the index built in:
// the one at 1 calls receive(g.slots[1], chain).
constexpr auto kReceivers = []<std::size_t... kIndex>(std::index_sequence<kIndex...>) {
    return std::array<sio_receive_callback, kPorts.size()>{
        [](dsm_item_type* chain) { receive(g.slots[kIndex], chain); }...};
}
(std::make_index_sequence<kPorts.size()>());

// ---- Sending

void report_write(const Handle& writer, std::uint32_t count) {
    if (count == 0) return;
    writer.tell(M2MB_USB_TRANSMITTED, count);
    TRACE(DEBUG, "%s@%d: transmitted %d Bytes", __func__, __LINE__, int(count));
}

// Runs with the driver's locks held, so it just sets a signal for waiting writers and asks the
// routine to go on with a begun write.
void on_room() {
    kron_signal_set(&g.room, kRoom);
    const auto is_writing = [](const Slot& slot) { return slot.write_size != 0; };
    if (std::ranges::any_of(g.slots, is_writing)) g.sender.request();
}

void go_on_writing(Slot& slot) {
    Handle writer;
    std::uint32_t count;
    {
        const GiantLock lock;
        // The caller looked without the lock; a close may have cancelled the write since.
        if (slot.write_size == 0) return;
        slot.unsent = slot.device.send(slot.unsent);
        if (!slot.unsent.empty()) return void(kron_timer_restart(g.reminder, kLookAgain));
        // If handle 5 began the write and the port was then lent to handle 6, the writer is found
        // in `lender` and gets its event.
        writer = slot.writer == slot.user.number ? slot.user : slot.lender;
        // Cleared before the event, so that the callback can begin the next write.
        count = std::exchange(slot.write_size, 0);
    }
    report_write(writer, count);
}

void go_on_with_all(void*, std::uint32_t) {
    for (Slot& slot : g.slots) {
        if (slot.write_size != 0) go_on_writing(slot);
    }
}

// For the serial layer, which must not wait: the data stays in use until the event.
int begin_write(int handle, const void* data, std::uint32_t size) {
    Slot* begun = nullptr;
    const int result = with(handle, [&](Slot& slot) {
        if (slot.write_size != 0) return m2mb::kDeviceError;
        slot.unsent = {static_cast<const std::uint8_t*>(data), size};
        slot.write_size = size;
        slot.writer = handle;
        begun = &slot;
        return static_cast<int>(size);
    });
    // A short write may end here, so its event can come before begin_write has returned.
    if (begun != nullptr) go_on_writing(*begun);
    return result;
}

// The handle is looked up after every wait: once it is closed, the data may be gone too.
int write(int handle, Bytes data) {
    Bytes rest = data;
    Handle writer;
    const auto send = [&](Slot& slot) {
        // Cleared before trying: room that appears after the attempt sets it again, and the wait
        // ends at once. Cleared afterwards, that wake-up would be lost.
        kron_signal_clear(&g.room, kRoom);
        // A begun write goes first, so that its bytes are not mixed with these.
        if (slot.write_size == 0) rest = slot.device.send(rest);
        writer = slot.user;
        return m2mb::kDeviceOk;
    };
    while (with(handle, send) == m2mb::kDeviceOk) {
        if (rest.empty()) {
            report_write(writer, data.size());
            return static_cast<int>(data.size());
        }
        // Lets a module be stopped while its writer waits for a host that does not read.
        if (dxi_caller_is_ending()) break;
        std::uint32_t bits;
        kron_signal_wait_timed(&g.room, kRoom, 0, &bits, kLookAgain);
    }
    // If 3000 of 4096 bytes were taken before the handle was closed, the answer is 3000; with none
    // taken it is -1.
    return rest.size() < data.size() ? static_cast<int>(data.size() - rest.size())
                                     : m2mb::kDeviceError;
}

// ---- Opening, closing and requests

int open(std::size_t index, std::uint32_t context) {
    const GiantLock lock;
    Slot& slot = g.slots[index];
    if (slot.user.number == 0) {
        if (!slot.device.open(kPorts[index], kReceivers[index], on_room)) return m2mb::kDeviceError;
    } else {
        // Lending needs a user who opened with that context, and nobody parked yet.
        if (slot.user.context != kTalIoLendable || slot.lender.number != 0)
            return m2mb::kDeviceError;
        slot.lender = slot.user;
    }
    // Stays between 1 and INT_MAX: after INT_MAX comes 0 + 1 = 1, never the 0 that means none.
    g.last_number = g.last_number % INT_MAX + 1;
    slot.user = {g.last_number, context};
    return slot.user.number;
}

int close(int handle) {
    Handle lender;
    std::uint32_t waiting = 0;
    const int result = with(handle, [&](Slot& slot) {
        // The data may be gone once close has returned, so a write begun with this handle must not
        // go on.
        if (slot.writer == handle) slot.write_size = 0;
        // A borrower's close puts the lender back; otherwise both become empty, and number 0 leads
        // to the closing of the device.
        lender = slot.user = std::exchange(slot.lender, {});
        // Wakes writers that wait on this handle; their next lookup fails and they return.
        kron_signal_set(&g.room, kRoom);
        if (lender.number == 0) {
            slot.device.close();
        } else {
            waiting = slot.device.held();
        }
        return m2mb::kDeviceOk;
    });
    if (waiting != 0) lender.tell(M2MB_USB_RECEIVED, waiting);  // what the borrower has left
    return result;
}

template <typename Value>
int store(std::uint32_t address, Value value) {
    if (address == 0) return m2mb::kDeviceError;
    *reinterpret_cast<Value*>(address) = value;
    return m2mb::kDeviceOk;
}

int control(Slot& slot, std::uint32_t request, std::uint32_t argument) {
    M2MB_USB_CFG_T& listener = slot.user.listener;
    switch (request) {
        case M2MB_USB_SET_CFG:
            if (argument == 0) return m2mb::kDeviceError;
            listener = *reinterpret_cast<const M2MB_USB_CFG_T*>(argument);
            return m2mb::kDeviceOk;
        case M2MB_USB_SET_CALLBACK:
            listener.callback = reinterpret_cast<M2MB_USB_CALLBACK>(argument);
            return m2mb::kDeviceOk;
        case M2MB_USB_SET_USER_DATA:
            listener.user_data = reinterpret_cast<void*>(argument);
            return m2mb::kDeviceOk;
        case M2MB_USB_GET_CFG:
            return store(argument, listener);
        case M2MB_USB_GET_CALLBACK:
            return store(argument, listener.callback);
        case M2MB_USB_GET_USER_DATA:
            return store(argument, listener.user_data);
        case M2MB_USB_GET_OPEN_RECORD:
            return store(argument, &slot.device.record());
        default:
            return m2mb::kDeviceError;
    }
}

}  // namespace

void m2mb_usb_init() {
    // `write` is begin_write here because the serial layer must not wait; the trace devices below
    // get the waiting write.
    static constexpr tal_io_driver kSerialLayer = {
        .prefix = "/dev/USB",
        .open = m2mb_usb_open,
        .close = m2mb_usb_close,
        .ioctl = m2mb_usb_ioctl,
        .read = m2mb_usb_read,
        .write = begin_write,
        .set_callback = M2MB_USB_SET_CALLBACK,
        .set_user_data = M2MB_USB_SET_USER_DATA,
        .get_device = M2MB_USB_GET_OPEN_RECORD,
        .received = M2MB_USB_RECEIVED,
        .transmitted = M2MB_USB_TRANSMITTED,
    };
    static constexpr M2MB_TRACE_DEVICES_T kTrace = {m2mb_usb_open, m2mb_usb_close, m2mb_usb_write};
    kron_timer_attr_t attr{};
    // One shot and not started: go_on_writing starts it when a begun write cannot finish.
    kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped);
    kron_timer_attr_set_duration(&attr, kLookAgain);
    kron_timer_attr_set_callback(
        &attr, [](std::uint32_t) { g.sender.request(); }, 0);
    kron_signal_init(&g.room);
    // If the routine fails, the timer is not created, and its null handle makes later opens fail.
    if (!g.sender.create(go_on_with_all, nullptr) || kron_timer_create(&g.reminder, &attr) != 0)
        return;
    TalIoRegister(&kSerialLayer);
    m2mb_trace_register_devices(TC_USB, &kTrace);
}

int m2mb_usb_open(const char* path, std::uint32_t context) {
    const std::size_t index = path != nullptr ? parse(path) : kPorts.size();
    // The index is checked before it reaches kPorts, and the stack before open takes the giant
    // lock, which does not exist earlier.
    const bool may_open = index < kPorts.size() && g.reminder != nullptr && hsu::stack_is_started();
    RETURN(may_open ? open(index, context) : m2mb::kDeviceError);
}

int m2mb_usb_close(int handle) { RETURN(close(handle)); }

int m2mb_usb_ioctl(int handle, std::uint32_t request, std::uint32_t argument) {
    Handle listener;
    std::uint32_t waiting = 0;
    const int result = with(handle, [&](Slot& slot) {
        const bool had_callback = slot.user.listener.callback != nullptr;
        const int done = control(slot, request, argument);
        listener = slot.user;
        // Asked just when a callback appears where none was; replacing one does not announce the
        // held bytes again.
        if (!had_callback && listener.listener.callback != nullptr) waiting = slot.device.held();
        return done;
    });
    if (waiting != 0) listener.tell(M2MB_USB_RECEIVED, waiting);  // what came before the callback
    RETURN(result);
}

int m2mb_usb_read(int handle, void* buffer, std::uint32_t size) {
    if (buffer == nullptr) RETURN(m2mb::kDeviceError);
    RETURN(with(handle, [=](Slot& slot) {
        return static_cast<int>(slot.device.read({static_cast<std::uint8_t*>(buffer), size}));
    }));
}

int m2mb_usb_write(int handle, const void* data, std::uint32_t size) {
    // The result is an int, so a larger size could not be reported.
    if (data == nullptr || size > INT_MAX) RETURN(m2mb::kDeviceError);
    RETURN(write(handle, {static_cast<const std::uint8_t*>(data), size}));
}
