/*
 * Carries out the installer's file services in a folder of the host and lets the power fail at a
 * chosen change. Paths are first resolved below the root and checked for their kind; a call that
 * would change something then asks `may_change`, which counts it and refuses it from the cut
 * onwards. Most refusals for a wrong path come before that question, so they use up no count.
 * Workers are real child processes, so what they change in memory does not reach the parent's
 * counters.
 */
#include "m2m/fota/installer/testing/folder_device.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>

#include "m2m/fota/installer/installer.h"

namespace testing_delta {
namespace {

using namespace installer;
namespace fs = std::filesystem;

Result unless_failed(bool is_done) { return is_done ? kOk : kFailure; }
// This is a plain prefix: "/temporary" counts as well.
bool is_temporary(const char* path) { return std::string_view(path).starts_with("/temp"); }

}  // namespace

std::optional<fs::path> FolderDevice::place_of(Path path) const {
    std::string place = root_;
    struct stat status;
    // Each turn checks what has been reached so far and then adds one name. For "/a/b" the root
    // and "a" must be folders, while "b" itself is not looked at and may be missing. `lstat` does
    // not follow links, so a link to a folder on the way is refused.
    for (std::string_view rest = path; rest.find_first_not_of('/') != rest.npos;) {
        if (::lstat(place.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return {};
        rest.remove_prefix(rest.find_first_not_of('/'));
        const std::string_view name = rest.substr(0, rest.find('/'));
        (place += '/') += name;
        rest.remove_prefix(name.size());
    }
    return place;
}

// A missing last name gives `not_found`, a broken way there gives `none`. `open` relies on the
// difference: it creates a file in the first case alone. A link is reported as a link, not as its
// target.
FolderDevice::Kind FolderDevice::kind_of(Path path) const {
    const auto place = place_of(path);
    std::error_code failure;
    return place ? fs::symlink_status(*place, failure).type() : Kind::none;
}

bool FolderDevice::may_change() {
    // After `cut_at(3)` two changes succeed, and the third and all later ones fail. With 0 nothing
    // is counted down.
    is_off = is_off || (until_cut_ != 0 && --until_cut_ == 0);
    changes += !is_off;
    return !is_off;
}

Result FolderDevice::open(Path path, Access access, Handle* file) {
    const Kind kind = kind_of(path);
    const bool creates = kind == Kind::not_found && access != Access::kRead;
    // Creating a file counts as a change; opening one that is there does not, even for writing.
    if (is_off || (creates && !may_change())) return kFailure;
    if (kind != Kind::regular && !creates) return kNoSuchFile;
    *file = ::open(place_of(path)->c_str(), access == Access::kRead ? O_RDONLY : O_RDWR | O_CREAT,
                   0644);
    if (is_temporary(path)) temporary_ = *file;
    return unless_failed(*file >= 0);
}

Result FolderDevice::close(Handle file) {
    // Closing works without power too, so the host's descriptors do not pile up over many cuts.
    // The handle is forgotten because the host may give the same number to another file.
    if (file == temporary_) temporary_ = kNoFile;
    return unless_failed(::close(file) == 0);
}

Result FolderDevice::read(Handle file, std::uint64_t at, void* out, std::uint32_t size) {
    // A read that gets fewer bytes than asked for, as at the file's end, is a failure.
    return unless_failed(!is_off && ::pread64(file, out, size, at) == static_cast<ssize_t>(size));
}

Result FolderDevice::write(Handle file, std::uint64_t at, const void* data, std::uint32_t size) {
    // Both figures are taken before the power is asked, so a write that fails is in them too.
    bytes_written += size;
    if (file == temporary_) largest_temporary = std::max(largest_temporary, at + size);
    return unless_failed(may_change() &&
                         ::pwrite64(file, data, size, at) == static_cast<ssize_t>(size));
}

Result FolderDevice::resize(Handle file, std::uint64_t size) {
    return unless_failed(may_change() && ::ftruncate64(file, size) == 0);
}

Result FolderDevice::size(Handle file, std::uint64_t* size) {
    *size = ::lseek64(file, 0, SEEK_END);
    return sync(file);
}

Result FolderDevice::copy(Path from, Path to) {
    // A link at the target is refused, since copying would follow it and write to the file behind
    // it.
    if (kind_of(from) != Kind::regular || !place_of(to) || kind_of(to) == Kind::symlink)
        return kNoSuchFile;
    std::error_code failure;
    return unless_failed(may_change() &&
                         fs::copy_file(*place_of(from), *place_of(to),
                                       fs::copy_options::overwrite_existing, failure));
}

Result FolderDevice::move(Path from, Path to) {
    if (kind_of(from) != Kind::regular || !place_of(to)) return kNoSuchFile;
    if (!may_change()) return kFailure;
    if (kind_of(to) == Kind::regular) {
        // The moved file takes over the mode of the one it replaces, which `rename` alone would
        // lose.
        fs::permissions(*place_of(from), fs::status(*place_of(to)).permissions());
    }
    return unless_failed(::rename(place_of(from)->c_str(), place_of(to)->c_str()) == 0);
}

Result FolderDevice::erase(Path path, Kind kind) {
    // The kind must match exactly, so a link is not removed as a file. A folder must be empty, or
    // `remove` fails.
    if (kind_of(path) != kind) return kNoSuchFile;
    return unless_failed(may_change() && ::remove(place_of(path)->c_str()) == 0);
}

Result FolderDevice::link(Path path, Path target) {
    // A link that is there is enough, wherever it points; it is not compared with `target`.
    if (kind_of(path) == Kind::symlink) return kAlreadyThere;
    return unless_failed(place_of(path) && may_change() &&
                         ::symlink(target, place_of(path)->c_str()) == 0);
}

Result FolderDevice::make_folder(Path path) {
    if (kind_of(path) == Kind::directory) return kAlreadyThere;
    return unless_failed(place_of(path) && may_change() &&
                         ::mkdir(place_of(path)->c_str(), 0755) == 0);
}

// Whatever the delta says, the owner may go on using it.
Result FolderDevice::set_attributes(Path path, std::uint8_t kind, const char* text) {
    const Kind is = kind_of(path);
    if (is != Kind::regular && is != Kind::directory) return kNoSuchFile;
    // The text is read as octal, and the owner's bits are added: "444" makes a file 0644, "555"
    // keeps a folder at 0755 with writing allowed.
    const mode_t mode =
        (std::strtoul(text, nullptr, 8) & 0777) | (is == Kind::regular ? 0600 : 0700);
    return unless_failed(kind == 'm' && may_change() &&
                         ::chmod(place_of(path)->c_str(), mode) == 0);
}

Result FolderDevice::free_space(Path path, std::uint64_t* bytes) {
    *bytes = is_temporary(path) ? 1 << 30 : room;
    return sync_all(path);
}

// An exit status has no room for a result code: all failures are one.
Result FolderDevice::run_process(std::span<const char* const> arguments, Process* process) {
    const pid_t child = ::fork();
    // The child leaves by `_exit`, which runs no destructors or exit handlers and flushes no
    // output buffers copied from the parent.
    if (child == 0) ::_exit(kv_fs_worker_request(for_workers, arguments) != kOk);
    *process = child;
    ++started_workers;
    return unless_failed(child > 0);
}

Result FolderDevice::wait_for_process(std::span<const Process> among, Process* process,
                                      Result* result) {
    // This waits for the first of the processes, even if another ends sooner. A status of 0 means
    // a normal exit with 0, so a worker killed by a signal counts as failed.
    int status = 0;
    *process = ::waitpid(among.front(), &status, 0);
    *result = unless_failed(status == 0);
    return kOk;
}

std::span<std::uint8_t> FolderDevice::memory(std::uint32_t size) {
    // There is one buffer for all calls: a new call clears it and may move it, so an earlier span
    // must not be used any more.
    memory_.assign(size, 0);
    return memory_;
}

}  // namespace testing_delta
