#include "platform/log/log.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>

namespace {

constexpr std::size_t kLineSize = 1024;

int file = STDERR_FILENO;
std::string* captured = nullptr;

}  // namespace

void log_line(const char* format, ...) {
    char line[kLineSize];
    va_list arguments;
    va_start(arguments, format);
    const int wanted = std::vsnprintf(line, sizeof line - 1, format, arguments);
    va_end(arguments);
    if (wanted < 0) return;

    std::size_t length = wanted;
    if (length > sizeof line - 2) length = sizeof line - 2;
    line[length++] = '\n';
    if (captured != nullptr) captured->append(line, length);
    // One write a line: lines of several processes of the firmware do not mix.
    [[maybe_unused]] const auto written = ::write(file, line, length);
}

void log_to_file(const char* path) {
    const int opened = ::open(path, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    if (opened >= 0) file = opened;
}

void log_capture(std::string* lines) { captured = lines; }
