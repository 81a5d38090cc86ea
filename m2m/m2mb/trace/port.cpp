// The serial port that a customer module may choose for the trace.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "core/memory/heap.h"
#include "m2m/m2mb/trace/classes.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_trace", TC_M2M_USER);

namespace {

constexpr std::uint32_t kLog = 0;
constexpr std::uint32_t kOpenFlags = 0x80000000;  // a program may borrow the device

struct Port {
    const char* path;
    std::uint32_t driver;  // trace class of the family that owns the device
    const char* failure;
};
// The index is the port's number, with the log at 0, so the size of the table is also the limit
// for valid ports.
constexpr Port kPorts[] = {
    {nullptr, 0, nullptr},
    {"/dev/USB0", TC_USB, "Error USB0 HANDLE INVALID, switch back to Trace"},
    {"/dev/USB1", TC_USB, "Error  USB1 HANDLE INVALID, switch back to Trace"},
    {"/dev/tty0", TC_UART, "Error  UART HANDLE INVALID, switch back to Trace"},
};

const M2MB_TRACE_DEVICES_T* g_usb;
const M2MB_TRACE_DEVICES_T* g_uart;

// The one port that is open. With `port` at kLog none is, and `opening` is 0. `opens` counts how
// many closes are needed, and `opening` tells this opening of the device from earlier ones.
struct {
    int handle = -1;
    std::uint32_t port = kLog;
    std::uint16_t opens = 0;
    std::uint16_t opening = 0;
} g;
// Kept outside `g`, which is reset at each close; otherwise the numbers would start again and an
// old record could match a new opening.
std::uint16_t g_last_opening;

const M2MB_TRACE_DEVICES_T* devices(std::uint32_t port) {
    return kPorts[port].driver == TC_USB ? g_usb : g_uart;
}

int open_device(std::uint32_t port) {
    const M2MB_TRACE_DEVICES_T* family = devices(port);
    // Without a registered family the result is the same as from a device that cannot be opened.
    return family != nullptr ? family->open(kPorts[port].path, kOpenFlags) : -1;
}

int open(std::uint32_t port) {
    // The driver would trace its own writing. Its class stays off when the port is closed.
    trace::Class& driver = trace::classes[kPorts[port].driver];
    // Remembered for the failure below, where the class gets its old state back.
    const bool enabled = driver.enabled;
    driver.enabled = false;
    g.port = port;
    g.handle = open_device(port);
    if (g.handle != -1) {
        ++g.opens;
        // After 65535 the counter wraps to 0, which stands for no open port, so it goes on to 1.
        if (++g_last_opening == 0) ++g_last_opening;
        g.opening = g_last_opening;
        return m2mb::kDone;
    }
    driver.enabled = enabled;
    g.port = kLog;
    TRACE(WARNING, "%s", kPorts[port].failure);
    return m2mb::kFailed;
}

// However often it was opened.
int close_current() {
    // With one opening left, the call below closes the device instead of lowering the count.
    g.opens = 1;
    return _m2mb_trace_closePort(g.port);
}

}  // namespace

namespace trace {

void reset_port() { g = {}; }

}  // namespace trace

void m2mb_trace_register_devices(std::uint32_t trace_class, const M2MB_TRACE_DEVICES_T* devices) {
    // The pointer itself is kept, so the table must last as long as the port is used. Other
    // classes are ignored.
    if (trace_class == TC_USB) g_usb = devices;
    if (trace_class == TC_UART) g_uart = devices;
}

int _m2mb_trace_openPort(std::uint32_t port) {
    const bool is_open = g.port != kLog;
    // Choosing the log closes whatever port is open, and is done at once if none is.
    if (port == kLog) return is_open ? close_current() : 1;
    if (port >= std::size(kPorts)) return m2mb::kFailed;
    if (!is_open) return open(port);
    // A change of port takes two calls: with port 1 open, asking for 2 closes 1 and fails, and
    // asking again opens 2.
    if (g.port != port) {
        close_current();
        return m2mb::kFailed;
    }
    ++g.opens;
    return m2mb::kDone;
}

int _m2mb_trace_closePort(std::uint32_t port) {
    if (port == kLog || port != g.port) return m2mb::kFailed;
    if (g.opens > 1) {
        --g.opens;
        return m2mb::kDone;
    }
    // If the device does not close, the port stays current with its handle, so the close can be
    // tried again.
    if (devices(port)->close(g.handle) != 0) return m2mb::kFailed;
    g = {};
    return m2mb::kDone;
}

std::uint16_t m2mb_trace_opening() { return g.opening; }

int _m2mb_trace_toPort(const char* file, std::uint32_t line, std::uint32_t trace_class,
                       std::uint32_t level, std::uint32_t port, const char* text) {
    // Checked before the class is used as an index. A line of a disabled class is dropped and
    // still counts as done, whatever its port or level.
    if (trace_class >= trace::kClasses) return m2mb::kFailed;
    if (!trace::classes[trace_class].enabled) return m2mb::kDone;
    const char* name = trace::level_name(level);
    if (port != g.port || name == nullptr) return m2mb::kFailed;
    if (port == kLog) {
        return m2mb::done_if(m2mb_trace_printf(file, line, trace_class, level, "%s", text) ==
                             m2mb::kDone);
    }
    // In one piece, or lines of two tasks would mix.
    constexpr std::uint32_t kPrefixRoom = 64;
    // The text starts at byte 63 at the latest, so this holds the longest prefix, the text and its
    // terminator.
    const std::uint32_t room = kPrefixRoom + std::strlen(text) + 1;
    const heap::Ptr<char> whole(static_cast<char*>(heap::malloc(room)));
    if (whole == nullptr) return m2mb::kFailed;
    const int prefix =
        std::snprintf(whole.get(), kPrefixRoom, "%s/%s [%s %d] ", trace::short_name(trace_class),
                      name, file, static_cast<int>(line));
    // snprintf gives the length that the prefix would have had. If that is 90, only 63 characters
    // were written, and the text must follow those.
    char* end = whole.get() + std::min<std::uint32_t>(prefix, kPrefixRoom - 1);
    const std::uint32_t size = end - whole.get() + std::strlen(std::strcpy(end, text));
    // A device that takes only part of the line counts as a failure. The terminator is not sent.
    return m2mb::done_if(devices(port)->write(g.handle, whole.get(), size) ==
                         static_cast<int>(size));
}
