// Lines of the module. They go where the firmware's go, or to the port that the module has opened.
#include "m2m/m2mb/trace/trace.h"

#include <cstring>

#include "m2m/m2mb/trace/family/records.h"
#include "m2m/sdk/library/client.h"
#include "m2m/sdk/library/format.h"

namespace {

constexpr std::uint32_t kLongestLine = 512;
constexpr std::uint32_t kLog = 0;

// Where the module's own lines go. While the port is kLog they take the log; otherwise openings
// says how many closings it takes to get back there.
struct {
    std::uint32_t port = kLog;
    std::uint32_t openings = 0;
} g_own;

int ask(std::uint32_t subfunction, std::uint32_t trace_class, std::uint32_t port = 0) {
    return module::ask(M2MB_FAMILY_TRACE, subfunction, M2MB_TRACE_CLASS_T{0, 0, trace_class, port},
                       0)
        .byte;
}

// The text points to the start of the buffer, with M2MB_TRACE_PREFIX free bytes before the line,
// not to the line itself.
int print(const char* file, std::uint32_t line, std::uint32_t trace_class, std::uint32_t level,
          std::uint32_t port, char* text) {
    return module::ask(M2MB_FAMILY_TRACE, M2MB_TRACE_PRINT,
                       M2MB_TRACE_PRINT_T{0, 0, trace_class, level, port, 0, file, line, text}, 0)
        .byte;
}

}  // namespace

int m2mb_trace_diag_out(const char* file, std::uint32_t line, std::uint32_t trace_class,
                        std::uint32_t level, const char* format, std::va_list arguments) {
    constexpr char kLineEnd[] = "\r\n";
    // Room for the prefix, the longest line and the line end with its zero. The latter is 3 bytes,
    // so even a line of full length can take it.
    char text[M2MB_TRACE_PREFIX + kLongestLine + sizeof kLineEnd];
    char* const begin = text + M2MB_TRACE_PREFIX;
    char* const end = begin + module::format(begin, kLongestLine, format, arguments);
    if (g_own.port != kLog) {
        // An empty line has no last character to look at, hence the first test. "abc" becomes
        // "abc\r\n", while `end` still points behind the c, which is what lets the line be cut
        // back below.
        if (end == begin || end[-1] != '\n') std::memcpy(end, kLineEnd, sizeof kLineEnd);
        if (print(file, line, trace_class, level, g_own.port, text) == m2mb::kDone)
            return m2mb::kDone;
        *end = '\0';  // somebody else has closed the port
    }
    return print(file, line, trace_class, level, kLog, text);
}

int m2mb_trace_printf(const char* file, std::uint32_t line, std::uint32_t trace_class,
                      std::uint32_t level, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int result = m2mb_trace_diag_out(file, line, trace_class, level, format, arguments);
    va_end(arguments);
    return result;
}

int m2mb_trace_enableAll() { return ask(M2MB_TRACE_INIT, 0); }
int m2mb_trace_enable(std::uint32_t trace_class) { return ask(M2MB_TRACE_ENABLE, trace_class); }
int m2mb_trace_disable(std::uint32_t trace_class) { return ask(M2MB_TRACE_DISABLE, trace_class); }

int _m2mb_trace_openPort(std::uint32_t port) {
    const int result = ask(M2MB_TRACE_INIT, 0, port);
    if (port == kLog || result != m2mb::kDone) return result;
    // Opening port 2 twice counts to 2, and it takes two closings to return to the log. Opening
    // port 3 in between starts again at 1, and closing port 2 then leaves this record alone.
    g_own = {port, port == g_own.port ? g_own.openings + 1 : 1};
    return result;
}
int _m2mb_trace_closePort(std::uint32_t port) {
    const int result = ask(M2MB_TRACE_DEINIT, 0, port);
    if (port == g_own.port && result == m2mb::kDone && --g_own.openings == 0) g_own = {};
    return result;
}
int _m2mb_trace_toPort(const char* file, std::uint32_t line, std::uint32_t trace_class,
                       std::uint32_t level, std::uint32_t port, const char* text) {
    char copy[M2MB_TRACE_PREFIX + kLongestLine];
    // The copy provides the room before the line that `print` needs. The text goes through "%s" so
    // that a percent sign in it is not taken for a conversion.
    module::print(copy + M2MB_TRACE_PREFIX, kLongestLine, "%s", text);
    return print(file, line, trace_class, level, port, copy);
}
