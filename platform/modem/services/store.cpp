/*
 * Keeps small named files in the flash folder so that a power cut leaves the old or the new
 * content. `keep` compares with what `kept` reads, writes a second file, renames it over the first
 * and flushes the folder.
 */
#include "platform/modem/services/store.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <string>

#include "platform/flash/power_cut.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace modem {
namespace {

std::string path_of(std::string_view name) {
    return hw::flash_folder() + "/modem/" + std::string(name);
}

bool write_all(int file, std::span<const std::uint8_t> content) {
    if (content.empty()) return true;
    const std::size_t lasts = flash::power_lasts(content.size());
    // A simulated power cut may let only part of the content reach the file before `power_lost` is
    // called.
    const ssize_t written = ::write(file, content.data(), lasts);
    if (lasts != content.size()) flash::power_lost();
    return written == static_cast<ssize_t>(content.size());
}

bool replace(const std::string& path, std::span<const std::uint8_t> content) {
    const std::string fresh = path + ".new";
    const int file = ::open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    if (file < 0) return false;
    // The content must be on the disk before the rename, or the name could lead to an incomplete
    // file after a power cut.
    const bool written = write_all(file, content) && ::fsync(file) == 0;
    ::close(file);
    if (!written) return false;
    // Another point for a power cut: the new file is complete, but the name still leads to the old
    // one.
    if (flash::power_lasts(1) != 1) flash::power_lost();
    return ::rename(fresh.c_str(), path.c_str()) == 0;
}

// A new name is on the disk when its folder is.
bool flush(const std::string& folder) {
    const int file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (file < 0) return false;
    const bool flushed = ::fsync(file) == 0;
    ::close(file);
    return flushed;
}

}  // namespace

bool keep(std::string_view name, std::span<const std::uint8_t> content) {
    if (hw::flash_folder().empty()) return true;
    if (const auto old = kept(name); old && std::ranges::equal(*old, content)) return true;
    std::error_code ignored;
    std::filesystem::create_directories(path_of(""), ignored);
    if (replace(path_of(name), content) && flush(path_of(""))) return true;
    log_line("modem: %s is not kept: %s", std::string(name).c_str(), std::strerror(errno));
    return false;
}

std::optional<std::vector<std::uint8_t>> kept(std::string_view name) {
    if (hw::flash_folder().empty()) return std::nullopt;
    const int file = ::open(path_of(name).c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return std::nullopt;
    std::vector<std::uint8_t> content;
    std::uint8_t piece[4096];
    ssize_t count;
    while ((count = ::read(file, piece, sizeof piece)) > 0) {
        content.insert(content.end(), piece, piece + count);
    }
    ::close(file);
    // A failed read gives nothing rather than the part read so far; an empty file gives an empty
    // vector.
    if (count < 0) return std::nullopt;
    return content;
}

}  // namespace modem
