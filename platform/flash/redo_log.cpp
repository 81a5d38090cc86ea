#include "platform/flash/redo_log.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <random>

#include "platform/log/log.h"

namespace flash {
namespace {

constexpr char kName[] = "files.log";

// Ends with the process, also when a forked one lives on.
bool lock(int file) {
    struct flock whole {};
    whole.l_type = F_WRLCK;
    return ::fcntl(file, F_SETLK, &whole) == 0;
}

// Old records stay behind new ones, and a file's data may look like a record. Neither can know this
// number.
std::uint32_t new_pass() { return std::random_device()() | 1; }

}  // namespace

bool RedoLog::open(int folder, const std::function<void(const Steps&)>& redo) {
    file_ = HostFile(::openat(folder, kName, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
    if (!file_.ok()) {
        log_line("files: %s cannot be used: %s", kName, std::strerror(errno));
        return false;
    }
    if (!lock(file_.get())) {
        log_line("files: another module runs with this flash folder");
        return false;
    }
    const std::vector<std::uint8_t> found = read_all(file_.get());
    ByteReader in(found);
    std::uint32_t first = 0, pass;
    // Records of another pass are from before the log was cleared.
    for (Steps steps; decode(in, &pass, &steps) && (first == 0 || pass == first); redo(steps)) {
        first = pass;
    }
    if (pass != 0 && in.left() != 0 && (first == 0 || pass == first)) {
        log_line("files: a change was cut off and is dropped");
    }
    pass_ = new_pass();
    end_ = found.size() == kSize && pass == 0 && first == 0 ? 0 : kSize;
    return true;
}

bool RedoLog::put(std::uint32_t position, std::span<const std::uint8_t> data) {
    return write_at(file_.get(), position, data) && flush_data(file_.get());
}

bool RedoLog::append(const Steps& steps) {
    const std::vector<std::uint8_t> record = encode(pass_, steps);
    last_ = end_;
    end_ += record.size();
    return put(last_, record);
}

bool RedoLog::drop_last() {
    end_ = last_;
    return put(last_, std::array<std::uint8_t, kHeaderSize>{});
}

bool RedoLog::clear() {
    pass_ = new_pass();
    end_ = 0;
    struct stat status;
    if (!put(0, std::array<std::uint8_t, kHeaderSize>{}) || ::fstat(file_.get(), &status) != 0) {
        return false;
    }
    if (status.st_size == kSize) return true;
    return resize(file_.get(), 0) && put(0, std::vector<std::uint8_t>(kSize));
}

}  // namespace flash
