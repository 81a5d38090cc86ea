/*
 * Reads and writes the stored device map as text. Reading takes up to 2048 bytes into a fixed
 * buffer, cuts them at newlines and hands each well-formed pair to the caller's function; writing
 * formats all pairs into such a buffer and puts the file in one call.
 */
#include "core/buses/rdm/map_file.h"

#include <array>
#include <charconv>
#include <cstdio>
#include <string_view>

#include "core/storage/efs/efs.h"
#include "platform/log/log.h"

namespace rdm {
namespace {

constexpr char kFile[] = "/nv/item_files/rdm_map";
constexpr int kFileMode = 0644;
constexpr std::size_t kLongestFile = 2048;

// Takes one number off the front of the text. ok is only ever cleared, so one check after several
// calls covers them; on failure the value is 0.
std::uint32_t number(std::string_view& text, bool& ok) {
    while (!text.empty() && (text.front() == ' ' || text.front() == '\t')) text.remove_prefix(1);
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    ok = ok && error == std::errc{};
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    return value;
}

void read_line(std::string_view line, void (*take)(const Mapping& mapping)) {
    std::string_view rest = line;
    bool ok = true;
    const std::uint32_t service = number(rest, ok);
    const std::uint32_t device = number(rest, ok);
    // Anything after the second number spoils the line: "5 11" gives service 5 and device 11, "5
    // 11 x" is reported.
    if (rest.find_first_not_of(" \t\r") != std::string_view::npos) ok = false;
    if (ok) return take({service, device});
    if (line.find_first_not_of(" \t\r") == std::string_view::npos) return;
    log_line("rdm: %s: no service and device in \"%.*s\"", kFile, int(line.size()), line.data());
}

}  // namespace

bool map_read(void (*take)(const Mapping& mapping)) {
    const int file = efs_open(kFile, kEfsRead);
    if (file < 0) return false;
    std::array<char, kLongestFile> buffer;
    const std::int32_t size = efs_read(file, buffer.data(), buffer.size());
    efs_close(file);

    std::string_view text(buffer.data(), size > 0 ? size : 0);
    while (!text.empty()) {
        // npos is the largest size, so a last line without a newline ends at the end of the text.
        const std::size_t end = std::min(text.find('\n'), text.size());
        read_line(text.substr(0, end), take);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return true;
}

void map_write(std::span<const Mapping> map) {
    std::array<char, kLongestFile> buffer;
    std::size_t size = 0;
    for (const Mapping& line : map) {
        // The next line overwrites the terminating zero, which size leaves out. A line needs at
        // most 22 characters.
        size += std::snprintf(buffer.data() + size, buffer.size() - size, "%u %u\n",
                              unsigned(line.service), unsigned(line.device));
    }
    if (efs_put(kFile, buffer.data(), static_cast<std::int32_t>(size), kEfsCreate | kEfsDirectories,
                kFileMode) != 0) {
        log_line("rdm: %s cannot be written, error %d", kFile, *efs_errno_ptr());
    }
}

}  // namespace rdm
