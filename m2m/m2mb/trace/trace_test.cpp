#include "m2m/m2mb/trace/trace.h"

#include <gtest/gtest.h>

#include <string>

#include "core/services/msg/testing.h"

namespace {

std::string message;  // subsystem, level, file, line and text of the latest one

// Empties `message` first, so that an empty one afterwards proves that nothing reached the outlet.
int trace(std::uint32_t trace_class, std::uint32_t level, const char* text) {
    message.clear();
    msg::outlets.print = [](const msg::Call& call, std::va_list arguments) -> std::uint64_t {
        const auto& site = *static_cast<const msg_const_rec*>(call.site);
        char line[100];
        int length = std::snprintf(line, sizeof line, "%u %u %s %u ", site.ss_id, site.ss_mask,
                                   site.file, site.line);
        std::vsnprintf(line + length, sizeof line - length, site.fmt, arguments);
        message = line;
        return 0;
    };
    return m2mb_trace_printf("m2mb_fs", 40, trace_class, level, "%s", text);
}

TEST(Trace, SendsMessagesByClassAndLevel) {
    EXPECT_EQ(trace(TC_FS, M2MB_TRACE_ERROR, "100%"), 1);
    EXPECT_EQ(message, "");
    m2mb_trace_enableAll();
    EXPECT_EQ(trace(TC_FS, M2MB_TRACE_FATAL, "100%"), 1);
    // 9407 is 9400 plus TC_FS, 16 the mask of the fatal level. The text goes in as the argument of
    // "%s", so its percent sign is not taken for a conversion.
    EXPECT_EQ(message, "9407 16 m2mb_fs 40 100%");
    EXPECT_EQ(trace(TC_M2M_USER, M2MB_TRACE_DEBUG, "hello"), 1);
    EXPECT_EQ(message, "9405 1 m2mb_fs 40 hello");
    EXPECT_EQ(trace(26, M2MB_TRACE_ERROR, ""), -1);
    EXPECT_EQ(trace(TC_FS, 6, ""), -1);
    EXPECT_EQ(trace(TC_FS, 0, ""), -1);
    m2mb_trace_disable(TC_FS);
    // The same level answered -1 above. With the class disabled the level is not looked at, hence
    // 1.
    EXPECT_EQ(trace(TC_FS, 6, ""), 1);
}

// Static storage starts both refusals as false. What a test sets here stays set for the next one.
struct {
    std::string open;  // path
    std::string written;
    bool refuses_open, refuses_close;
    int takes = 1000;
} device;

constexpr M2MB_TRACE_DEVICES_T kDevices = {
    [](const char* path, std::uint32_t flags) {
        EXPECT_EQ(flags, 0x80000000);
        if (device.refuses_open) return -1;
        device.open = path;
        return 7;
    },
    [](int handle) {
        EXPECT_EQ(handle, 7);
        if (device.refuses_close) return -1;
        device.open.clear();
        return 0;
    },
    [](int, const void* data, std::uint32_t size) {
        // Takes at most device.takes bytes, which lets a test bring about a short write.
        const int taken = std::min<int>(size, device.takes);
        device.written.append(static_cast<const char*>(data), taken);
        return taken;
    },
};

TEST(TracePort, IsOpenUntilTheLastClose) {
    m2mb_trace_enableAll();
    m2mb_trace_register_devices(TC_USB, &kDevices);
    EXPECT_EQ(_m2mb_trace_openPort(4), 0);
    EXPECT_EQ(_m2mb_trace_openPort(1), 1);
    // Opening the same port again succeeds too, and the single close below leaves the device open.
    EXPECT_EQ(_m2mb_trace_openPort(1), 1);
    EXPECT_EQ(device.open, "/dev/USB0");
    EXPECT_EQ(_m2mb_trace_closePort(2), 0);
    EXPECT_EQ(_m2mb_trace_closePort(1), 1);
    EXPECT_EQ(device.open, "/dev/USB0");

    EXPECT_EQ(_m2mb_trace_toPort("m2mb_fs", 40, TC_FS, 2, 1, "50% done"), 1);
    EXPECT_EQ(device.written, "FS/Error [m2mb_fs 40] 50% done");
    EXPECT_EQ(_m2mb_trace_toPort("m2mb_fs", 40, TC_FS, 2, 2, ""), 0);
    device.takes = 3;
    // The device takes 3 bytes of a longer line, and a line written only in part counts as a
    // failure.
    EXPECT_EQ(_m2mb_trace_toPort("m2mb_fs", 40, TC_FS, 2, 1, "lost"), 0);

    EXPECT_EQ(_m2mb_trace_openPort(2), 0);  // closes the first
    EXPECT_EQ(device.open, "");
    // The call before only closed port 1 and answered 0, so it takes this second one to open port
    // 2.
    EXPECT_EQ(_m2mb_trace_openPort(2), 1);
    EXPECT_EQ(device.open, "/dev/USB1");
    device.refuses_close = true;
    EXPECT_EQ(_m2mb_trace_closePort(2), 0);
    // Going back to the log means closing the port, so it fails for as long as the device refuses
    // to close.
    EXPECT_EQ(_m2mb_trace_openPort(0), 0);
    device.refuses_close = false;
    EXPECT_EQ(_m2mb_trace_openPort(0), 1);
    EXPECT_EQ(device.open, "");
}

TEST(TracePort, FallsBackToTheLog) {
    m2mb_trace_enableAll();
    m2mb_trace_register_devices(TC_USB, &kDevices);
    device.refuses_open = true;
    std::string lines;
    // The capture gets the address of a local string, so it is ended below, before the string goes
    // away.
    testing_msg::capture(&lines);
    EXPECT_EQ(_m2mb_trace_openPort(2), 0);
    EXPECT_EQ(_m2mb_trace_openPort(3), 0);  // nobody drives it yet
    EXPECT_EQ(_m2mb_trace_toPort("m2mb_usb", 1, TC_USB, M2MB_TRACE_ERROR, 0, "still on"), 1);
    testing_msg::capture(nullptr);
    // The log counts USB ports from 0, as the device paths do: port 2 is USB1.
    EXPECT_NE(lines.find("Error  USB1 HANDLE INVALID, switch back to Trace\n"), std::string::npos);
    EXPECT_NE(lines.find("Error  UART HANDLE INVALID, switch back to Trace\n"), std::string::npos);
    EXPECT_NE(lines.find("still on\n"), std::string::npos);
}

}  // namespace
