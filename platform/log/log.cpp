#include "platform/log/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <utility>

namespace {

constexpr std::size_t kLineSize = 1024;
constexpr off64_t kLargestFile = 4 << 20;

int file = STDERR_FILENO;
char file_path[4096];
char old_path[sizeof file_path + 4];
std::string* captured = nullptr;

int open_file() { return ::open(file_path, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644); }

// Another process of the firmware may have begun the new one already.
void begin_anew_when_full() {
    struct stat64 own, newest;
    if (file == STDERR_FILENO || ::fstat64(file, &own) != 0 || own.st_size < kLargestFile) return;
    if (::stat64(file_path, &newest) == 0 && newest.st_ino == own.st_ino) {
        ::rename(file_path, old_path);
    }
    const int opened = open_file();
    if (opened >= 0) ::close(std::exchange(file, opened));
}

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
    begin_anew_when_full();
    // One write a line: lines of several processes of the firmware do not mix.
    [[maybe_unused]] const auto written = ::write(file, line, length);
}

void log_to_file(const char* path) {
    std::snprintf(file_path, sizeof file_path, "%s", path);
    std::snprintf(old_path, sizeof old_path, "%s.old", file_path);
    const int opened = open_file();
    if (opened >= 0) file = opened;
}

void log_capture(std::string* lines) { captured = lines; }
