/*
 * Works on the host's files by path below an open root directory. Paths are resolved through
 * `open_directory`, one name at a time, and the last name is then used relative to the parent's
 * descriptor, so a link cannot lead out of the tree. Functions that change the disk first ask the
 * power cut counter how much still gets through; flushes are reported to it. Failures leave their
 * reason in `errno`, which `host_error` translates, so call it before anything else can overwrite
 * that.
 */
#include "platform/flash/host_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "platform/flash/power_cut.h"

using fs_error::Number;

namespace flash {
namespace {

// Changes without halves: done, or not.
void change_node() {
    // Asked before the host call, so a cut leaves the node as it was.
    if (power_lasts(1) == 0) power_lost();
}

// The directory that holds the path's last name.
HostFile open_parent(int root, const Path& path) { return open_directory(root, path.parent()); }

// Looks at the entry itself, so a link shows up as a link and gets ELOOP, as pipes and devices do.
bool entry_status(int directory, const std::string& name, struct stat* out) {
    if (::fstatat(directory, name.c_str(), out, AT_SYMLINK_NOFOLLOW) != 0) return false;
    if (S_ISREG(out->st_mode) || S_ISDIR(out->st_mode)) return true;
    errno = ELOOP;
    return false;
}

}  // namespace

// An empty or moved-from `HostFile` holds -1 and closes nothing.
HostFile::~HostFile() {
    if (file_ >= 0) ::close(file_);
}

HostFile open_directory(int root, const Path& path) {
    constexpr int kFlags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    // Opening "." gives a descriptor of our own; the caller's `root` stays open when this one is
    // closed.
    HostFile directory(::openat(root, ".", kFlags));
    std::string_view left = path.text().substr(1);
    while (directory.ok() && !left.empty()) {
        const std::string name(left.substr(0, left.find('/')));
        // For "/a/b" the first round takes "a" and drops 2 characters, leaving "b". The last name
        // has no slash behind it, so the minimum drops 1 and not 2.
        left.remove_prefix(std::min(name.size() + 1, left.size()));
        // O_NOFOLLOW guards only the last name of a call, hence one call for each name. The
        // assignment swaps, so the temporary closes the directory above.
        directory = HostFile(::openat(directory.get(), name.c_str(), kFlags));
    }
    return directory;
}

HostFile open_file(int root, const Path& path, int flags) {
    const HostFile parent = open_parent(root, path);
    if (!parent.ok()) return {};
    // Not blocking: somebody may have put a pipe there.
    HostFile file(::openat(parent.get(), path.name().c_str(),
                           flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666));
    struct stat status;
    if (!file.ok() || ::fstat(file.get(), &status) != 0) return {};
    if (S_ISREG(status.st_mode)) return file;
    // A link already failed with ELOOP in `openat`, so other special files are refused with the
    // same number.
    errno = S_ISDIR(status.st_mode) ? EISDIR : ELOOP;
    return {};
}

bool host_status(int root, const Path& path, struct stat* out) {
    const HostFile parent = open_parent(root, path);
    // The root has no last name to look up in a parent.
    const std::string name = path.is_root() ? "." : path.name();
    if (!parent.ok()) return false;
    return entry_status(parent.get(), name, out);
}

bool list_entries(int root, const Path& directory, std::vector<HostEntry>* out) {
    const HostFile opened = open_directory(root, directory);
    // `closedir` closes the descriptor it was given. The copy keeps `opened` usable for the status
    // calls and for its own close.
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(::fdopendir(::dup(opened.get())), ::closedir);
    if (entries == nullptr) return false;
    while (const dirent* entry = ::readdir(entries.get())) {
        const std::string_view name = entry->d_name;
        HostEntry found{entry->d_name, {}};
        // Links, special files and names that vanished since `readdir` are left out without
        // failing the list.
        if (name == "." || name == ".." || !entry_status(opened.get(), found.name, &found.status)) {
            continue;
        }
        out->push_back(std::move(found));
    }
    return true;
}

// Keeps its own stack, so depth costs no recursion. A directory is shown before what it holds, and
// the starting one is not shown. One that cannot be listed does not stop the walk.
void walk(int root, const Path& directory,
          const std::function<void(const Path& path, const struct stat& status)>& see) {
    std::vector<Path> left = {directory};
    while (!left.empty()) {
        const Path next = left.back();
        left.pop_back();
        std::vector<HostEntry> entries;
        list_entries(root, next, &entries);
        for (const HostEntry& entry : entries) {
            const Path path = next / entry.name;
            see(path, entry.status);
            if (S_ISDIR(entry.status.st_mode)) left.push_back(path);
        }
    }
}

std::vector<std::uint8_t> read_all(int file) {
    std::vector<std::uint8_t> bytes;
    struct stat status;
    if (::fstat(file, &status) == 0) bytes.resize(status.st_size);
    std::size_t done = 0;
    while (done < bytes.size()) {
        const ssize_t got = ::pread(file, bytes.data() + done, bytes.size() - done, done);
        // The file may have become shorter since `fstat`; 0 then ends the loop.
        if (got <= 0) break;
        done += got;
    }
    return bytes;
}

// Empty data returns before the counter is asked. If a cut falls inside the write, only the first
// `lasting` bytes reach the file and then the power is lost, which leaves a torn write for tests.
bool write_at(int file, std::uint32_t position, std::span<const std::uint8_t> data) {
    if (data.empty()) return true;
    const std::size_t lasting = power_lasts(data.size());
    std::size_t done = 0;
    while (done < lasting) {
        const ssize_t written =
            ::pwrite(file, data.data() + done, lasting - done, off_t{position} + done);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        done += written;
    }
    if (lasting != data.size()) power_lost();
    return true;
}

bool resize(int file, std::uint32_t size) {
    change_node();
    return ::ftruncate(file, size) == 0;
}

bool make_node(int root, const Path& path, bool is_directory) {
    change_node();
    if (!is_directory) return open_file(root, path, O_WRONLY | O_CREAT | O_TRUNC).ok();
    const HostFile parent = open_parent(root, path);
    if (!parent.ok()) return false;
    // Making a directory that is already there counts as success.
    return ::mkdirat(parent.get(), path.name().c_str(), 0777) == 0 || errno == EEXIST;
}

bool remove_node(int root, const Path& path) {
    change_node();
    const HostFile parent = open_parent(root, path);
    if (!parent.ok()) return false;
    const std::string name = path.name();
    if (::unlinkat(parent.get(), name.c_str(), 0) == 0) return true;
    // Linux answers EISDIR when a directory is unlinked as a file, which saves a look at its type
    // first. A directory that still holds something fails with ENOTEMPTY.
    return errno == EISDIR && ::unlinkat(parent.get(), name.c_str(), AT_REMOVEDIR) == 0;
}

bool rename_node(int root, const Path& from, const Path& to) {
    change_node();
    const HostFile old_parent = open_parent(root, from);
    // Checked before the second parent is opened, so `errno` still tells why the first failed.
    if (!old_parent.ok()) return false;
    const HostFile new_parent = open_parent(root, to);
    if (!new_parent.ok()) return false;
    return ::renameat(old_parent.get(), from.name().c_str(), new_parent.get(), to.name().c_str()) ==
           0;
}

// The order matters: the content is flushed under the ".new" name before the rename, or the real
// name could point at incomplete data after a cut. Flushing the folder then makes the rename
// itself last. Creating and renaming count as separate changes, so a cut can fall between them;
// O_TRUNC clears what such a cut left behind.
bool replace_file(int folder, const std::string& name, std::span<const std::uint8_t> data) {
    const std::string fresh = name + ".new";
    change_node();
    const HostFile file(::openat(folder, fresh.c_str(),
                                 O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0666));
    if (!file.ok() || !write_at(file.get(), 0, data) || !flush(file.get())) return false;
    change_node();
    return ::renameat(folder, fresh.c_str(), folder, name.c_str()) == 0 && flush(folder);
}

bool flush(int file) {
    // The result is kept first, because the report is made for failed flushes too.
    const bool done = ::fsync(file) == 0;
    report_flush(file);
    return done;
}

bool flush_data(int file) {
    const bool done = ::fdatasync(file) == 0;
    report_flush(file);
    return done;
}

Number host_error() {
    switch (errno) {
        case ENOENT:
            return fs_error::kNotFound;
        case EEXIST:
            return fs_error::kExists;
        case ENOTDIR:
            return fs_error::kNotDirectory;
        case EISDIR:
            return fs_error::kIsDirectory;
        case ENOTEMPTY:
            return fs_error::kNotEmpty;
        case ENAMETOOLONG:
            return fs_error::kNameTooLong;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return fs_error::kNoSpace;
        case ENOMEM:
            return fs_error::kNoMemory;
        // ELOOP is also what this code sets itself for links and special files.
        case ELOOP:
        case EACCES:
        case EPERM:
            return fs_error::kRefused;
        default:
            return fs_error::kHostFault;
    }
}

}  // namespace flash
