/*
 * Filters trace lines by class and hands them to the message service. m2mb_trace_printf checks the
 * class and its switch, then m2mb_trace_diag_out turns class, level and place into a message
 * record and passes it on with the arguments. The switches sit in one global table, so a change
 * takes effect for every caller of that class.
 */
#include "m2m/m2mb/trace/trace.h"

#include <iterator>

#include "core/services/msg/msg.h"
#include "m2m/m2mb/trace/classes.h"

namespace trace {

// Indexed by M2MB_TRACE_CLASS, so the order must follow that enum: TC_FS is 7 and the eighth
// entry.
Class classes[kClasses] = {
    {"TC_GENERIC", false}, {"TC_SOCKET", false},   {"TC_CLOCK", false},  {"TC_PDP", false},
    {"TC_GNSS", false},    {"TC_M2M_USER", false}, {"TC_FOTA", false},   {"TC_FS", false},
    {"TC_PCX", false},     {"TC_SMS", false},      {"TC_INFO", false},   {"TC_LWM2M", false},
    {"TC_NET", false},     {"TC_SIM", false},      {"TC_SPI", false},    {"TC_USB", false},
    {"TC_NV", false},      {"TC_RTC", false},      {"TC_UART", false},   {"TC_POWER", false},
    {"TC_FTPC", false},    {"TC_ATI", false},      {"TC_BACKUP", false}, {"TC_NIPD", false},
    {"TC_SYS", false},     {"TC_PSM", false},
};

// Skips the "TC_" that each name in the table starts with: "TC_FS" gives "FS". The class is not
// checked here and must be below kClasses.
const char* short_name(std::uint32_t trace_class) { return classes[trace_class].name + 3; }

// Null for level 0 and for levels above 5; m2mb_trace_diag_out takes that as its test for a valid
// level.
const char* level_name(std::uint32_t level) {
    constexpr const char* kNames[] = {nullptr, "Fatal", "Error", "Warning", "Log", "Debug"};
    return level < std::size(kNames) ? kNames[level] : nullptr;
}

}  // namespace trace

namespace {

constexpr std::uint16_t kFirstSubsystem = 9400;  // the host's masks have one a class

// One bit lower for each step down in severity: 16 for fatal, 16 >> 4 = 1 for debug. The level
// must have been checked, as 0 would wrap in the subtraction.
std::uint32_t level_mask(std::uint32_t level) { return kMsgFatal >> (level - M2MB_TRACE_FATAL); }

// An unknown class changes nothing and still answers kDone.
int switch_class(std::uint32_t trace_class, bool enabled) {
    if (trace_class < trace::kClasses) trace::classes[trace_class].enabled = enabled;
    return m2mb::kDone;
}

}  // namespace

int m2mb_trace_printf(const char* file, std::uint32_t line, std::uint32_t trace_class,
                      std::uint32_t level, const char* format, ...) {
    if (trace_class >= trace::kClasses) return m2mb::kInvalid;
    // Comes before any look at the level, so a disabled class answers kDone even for a level that
    // does not exist.
    if (!trace::classes[trace_class].enabled) return m2mb::kDone;
    std::va_list arguments;
    va_start(arguments, format);
    const int result = m2mb_trace_diag_out(file, line, trace_class, level, format, arguments);
    va_end(arguments);
    return result;
}

int m2mb_trace_diag_out(const char* file, std::uint32_t line, std::uint32_t trace_class,
                        std::uint32_t level, const char* format, std::va_list arguments) {
    if (trace_class >= trace::kClasses || trace::level_name(level) == nullptr)
        return m2mb::kInvalid;
    // The subsystem is the base plus the class: 9400 + 7 = 9407 for TC_FS. The line number is cut
    // to 16 bits.
    const msg_const_rec site{static_cast<std::uint16_t>(line),
                             static_cast<std::uint16_t>(kFirstSubsystem + trace_class),
                             level_mask(level), format, file};
    msg_sprintf_va(&site, arguments);
    return m2mb::kDone;
}

void m2mb_trace_init() {
    for (trace::Class& one : trace::classes) one.enabled = false;
    trace::reset_port();
}

int m2mb_trace_enableAll() {
    for (trace::Class& one : trace::classes) one.enabled = true;
    return m2mb::kDone;
}

int m2mb_trace_enable(std::uint32_t trace_class) { return switch_class(trace_class, true); }

int m2mb_trace_disable(std::uint32_t trace_class) { return switch_class(trace_class, false); }

bool m2mb_trace_is_disabled(std::uint32_t trace_class) {
    return trace_class < trace::kClasses && !trace::classes[trace_class].enabled;
}
