// The module layer's one logging call. Lines go to the diagnostic log or, while a customer module
// has opened one, to a serial port. Customer modules write theirs in the same way:
//
//     TRACE_SOURCE("m2mb_fs", TC_FS);
//     ...
//     TRACE(ERROR, "no room for %u bytes", size);
#pragma once

#include <cstdarg>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_TRACE_CLASS : std::uint32_t {
    TC_GENERIC = 0,
    TC_SOCKET = 1,
    TC_CLOCK = 2,
    TC_PDP = 3,
    TC_GNSS = 4,
    TC_M2M_USER = 5,
    TC_FOTA = 6,
    TC_FS = 7,
    TC_PCX = 8,
    TC_SMS = 9,
    TC_INFO = 10,
    TC_LWM2M = 11,
    TC_NET = 12,
    TC_SIM = 13,
    TC_SPI = 14,
    TC_USB = 15,
    TC_NV = 16,
    TC_RTC = 17,
    TC_UART = 18,
    TC_POWER = 19,
    TC_FTPC = 20,
    TC_ATI = 21,
    TC_BACKUP = 22,
    TC_NIPD = 23,
    TC_SYS = 24,
    TC_PSM = 25,
};

enum M2MB_TRACE_LEVEL : std::uint32_t {
    M2MB_TRACE_FATAL = 1,
    M2MB_TRACE_ERROR = 2,
    M2MB_TRACE_WARNING = 3,
    M2MB_TRACE_LOG = 4,
    M2MB_TRACE_DEBUG = 5,
};

// Once in a file, behind its includes: the name under which its lines appear, and their class.
#define TRACE_SOURCE(name, trace_class)                         \
    [[maybe_unused]] static constexpr char kTraceName[] = name; \
    [[maybe_unused]] static constexpr M2MB_TRACE_CLASS kTraceClass = trace_class

// `level` is FATAL, ERROR, WARNING, LOG or DEBUG.
#define TRACE(level, ...) \
    m2mb_trace_printf(kTraceName, __LINE__, kTraceClass, M2MB_TRACE_##level, __VA_ARGS__)
// For a line of another class than the file's.
#define TRACE_IN(trace_class, level, ...) \
    m2mb_trace_printf(kTraceName, __LINE__, trace_class, M2MB_TRACE_##level, __VA_ARGS__)

// `m2mb::kDone`, also when the class is disabled; `kInvalid`: no such class or level.
[[gnu::format(printf, 5, 6)]] int m2mb_trace_printf(const char* file, std::uint32_t line,
                                                    std::uint32_t trace_class, std::uint32_t level,
                                                    const char* format, ...);
// The same without a look at the class's switch.
int m2mb_trace_diag_out(const char* file, std::uint32_t line, std::uint32_t trace_class,
                        std::uint32_t level, const char* format, std::va_list arguments);

void m2mb_trace_init();  // every class disabled, output to the log
int m2mb_trace_enableAll();
int m2mb_trace_enable(std::uint32_t trace_class);
int m2mb_trace_disable(std::uint32_t trace_class);
// Whether there is such a class and its lines are dropped: who works for a line can spare that.
bool m2mb_trace_is_disabled(std::uint32_t trace_class);

// ---- Output to a port: 0 the log, 1 and 2 the first USB serial ports, 3 the UART

int _m2mb_trace_openPort(std::uint32_t port);  // 1 or 0; closes another port first, and answers 0
int _m2mb_trace_closePort(std::uint32_t port);
// Numbers each time that a port's device was opened; 0: none is open. Who closes a port for
// somebody looks whether it is still the one that he has opened.
std::uint16_t m2mb_trace_opening();
int _m2mb_trace_toPort(const char* file, std::uint32_t line, std::uint32_t trace_class,
                       std::uint32_t level, std::uint32_t port, const char* text);

// How a family opens its devices; `open` answers -1 for a failure, `close` 0 for success, `write`
// the number of bytes taken.
struct M2MB_TRACE_DEVICES_T {
    int (*open)(const char* path, std::uint32_t flags);
    int (*close)(int handle);
    int (*write)(int handle, const void* data, std::uint32_t size);
};
// For the owners of "/dev/USB" (TC_USB) and "/dev/tty" (TC_UART). Until then their ports do not
// open. The record must live on.
void m2mb_trace_register_devices(std::uint32_t trace_class, const M2MB_TRACE_DEVICES_T* devices);
