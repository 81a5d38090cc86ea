/*
 * Carries out file operations as lists of steps that the Store commits as one change, together
 * with the number of blocks by which the files grow or shrink. A call first checks the tree, so
 * that an error is known before anything is changed. Open files stand in one shared list: after a
 * commit, rename and removal go through it to correct paths or to mark files as removed. A marked
 * file has no name left to commit under, so it is changed directly through its host descriptor,
 * with its own check for room.
 */
#include "platform/flash/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/flash/store.h"

using fs_error::Number;

namespace flash {

// While the file has a name, reads go through `host` and changes through `path`, which therefore
// has to follow each rename. Once `is_removed` is set, the path may belong to another file, and
// `host` is the one way to the content.
class File {
  public:
    HostFile host;
    Path path;
    bool is_removed = false;  // only who has it open still knows it
};

namespace {

// Never destroyed: files are closed at the very end of the process, too.
std::vector<File*>& open_files() {
    static auto& all = *new std::vector<File*>;
    return all;
}

// Signed, as a file that shrinks gives blocks back: from 1 to 2049 bytes is 2 - 1 = 1, from 4096
// to 0 is -2.
std::int64_t growth(std::uint32_t from, std::uint32_t to) {
    return std::int64_t{file_blocks(to)} - file_blocks(from);
}

// A view: the caller's data has to stay until the commit has returned.
std::span<const std::uint8_t> bytes(const void* data, std::uint32_t size) {
    return {static_cast<const std::uint8_t*>(data), size};
}

Step make(const Path& path, std::uint16_t kind, std::uint16_t permissions) {
    // The mask keeps callers from changing the kind through the permissions: a file with 0640
    // becomes 0x8000 | 0x01A0 = 0x81A0.
    const auto mode = static_cast<std::uint16_t>(kind | (permissions & kPermissions));
    return {.kind = Step::kMake, .path = path, .attributes = {.mode = mode}};
}

Number find_directory(const Path& path) {
    Status status;
    const Number error = Store::get().status(path, &status);
    return error == fs_error::kNone && !status.is_directory() ? fs_error::kNotDirectory : error;
}

bool is_empty(const Path& directory) {
    std::vector<HostEntry> entries;
    // A directory that cannot be listed counts as not empty, so nobody removes or replaces it.
    return list_entries(Store::get().tree(), directory, &entries) && entries.empty();
}

// Whether callers can still name all that moves with a directory.
bool can_be_named(const Path& from, const Path& to) {
    std::size_t longest = 0;
    walk(Store::get().tree(), from, [&](const Path& path, const struct stat&) {
        // Counts what stands behind the directory's own path, as that part stays the same after
        // the move: below "/d", "/d/x" adds 2.
        longest = std::max(longest, path.text().size() - from.text().size());
    });
    return to.text().size() + longest <= kLongestPath;
}

// The steps that make a missing file, unless it has no place.
Number make_file(const Path& path, const Create& create, Steps* steps) {
    Path directory = path.parent();
    Number error = find_directory(directory);
    while (error == fs_error::kNotFound && create.directories && !directory.is_root()) {
        // The walk goes upwards but parents have to be made first, so each goes in front: for
        // "/a/b/f" the steps are "/a", "/a/b", "/a/b/f". It ends at the first directory that
        // exists, or at an error such as a file in the way.
        steps->insert(steps->begin(), make(directory, kDirectoryMode, 0777));
        directory = directory.parent();
        error = find_directory(directory);
    }
    steps->push_back(make(path, kFileMode, create.permissions));
    return error;
}

// Gives the size of a file to work on, and the steps that make it when it is missing.
Number find_file(const Path& path, const Create& create, std::uint32_t* size, Steps* steps) {
    Status status;
    const Number error = Store::get().status(path, &status);
    // Only here are `steps` used and `size` left alone. Callers that make nothing may therefore
    // pass null, and those that need the size of a new file start with 0.
    if (error == fs_error::kNotFound && create.missing) return make_file(path, create, steps);
    if (error != fs_error::kNone) return error;
    if (status.is_directory()) return fs_error::kIsDirectory;
    *size = status.size;
    return create.missing && create.exclusive ? fs_error::kExists : fs_error::kNone;
}

// The file at that path is another one from now on.
void forget(const Path& path) {
    for (File* file : open_files()) {
        if (file->path.text() == path.text()) file->is_removed = true;
    }
}

void follow(const Path& from, const Path& to) {
    for (File* file : open_files()) {
        // is_below() holds for the path itself too, so a renamed file follows as well, with
        // nothing to append. From "/d" to "/d2", "/d/a" becomes "/d2/a". Removed files stay out,
        // as their old path no longer means them.
        if (file->is_removed || !is_below(file->path.text(), from.text())) continue;
        file->path = Path(std::string(to.text()) += file->path.text().substr(from.text().size()));
    }
}

// Whether the files that only their users still know have room when this one ends there.
bool fits_removed(const File& changed, std::uint32_t end) {
    std::uint64_t blocks = 0;
    for (File* file : open_files()) {
        Status now;
        if (!file->is_removed) continue;
        // Without its size nobody can tell whether there is room, so the answer is no.
        if (status(*file, &now) != fs_error::kNone) return false;
        // The file about to change counts with its size to be, the others with what they have now.
        blocks += file_blocks(file == &changed ? end : now.size);
    }
    return blocks <= usage().free_blocks;
}

Number remove(const Path& path, std::uint32_t size) {
    const Number error =
        Store::get().commit({{.kind = Step::kRemove, .path = path}}, growth(size, 0));
    // Marked after the commit, since a removal that failed leaves the file its name.
    if (error == fs_error::kNone) forget(path);
    return error;
}

// Replaces the attributes as a whole, so callers start from those they have read.
Number change(const Path& path, Attributes attributes) {
    return Store::get().commit(
        {{.kind = Step::kAttributes, .path = path, .attributes = attributes}}, 0);
}

}  // namespace

Number replace(const Path& path, const void* data, std::uint32_t size, const Create& create) {
    Steps steps;
    std::uint32_t old_size = 0;
    if (const Number error = find_file(path, create, &old_size, &steps); error != fs_error::kNone) {
        return error;
    }
    steps.push_back({.kind = Step::kWrite, .path = path, .data = bytes(data, size)});
    // The write covers just the first `size` bytes; without this step the tail of a longer old
    // file would stay. Being in the same commit, it never shows a mixture of both after a power
    // cut.
    if (size < old_size) steps.push_back({.kind = Step::kResize, .path = path, .number = size});
    return Store::get().commit(steps, growth(old_size, size));
}

// ---- Open files

void CloseFile::operator()(File* file) const {
    // Out of the list first, or forget() and follow() would touch a deleted file.
    std::erase(open_files(), file);
    delete file;
}

Number open(const Path& path, const Create& create, FilePtr* out) {
    Steps steps;
    std::uint32_t size;
    Number error = find_file(path, create, &size, &steps);
    // A new file is empty and takes no blocks, hence the growth of 0. It has to exist before the
    // host can open it below.
    if (error == fs_error::kNone && !steps.empty()) error = Store::get().commit(steps, 0);
    if (error != fs_error::kNone) return error;

    const int tree = Store::get().tree();
    HostFile host = open_file(tree, path, O_RDWR);
    // A file that the host lets nobody write can at least be read.
    if (!host.ok() && errno == EACCES) host = open_file(tree, path, O_RDONLY);
    if (!host.ok()) return host_error();
    // Only now is `*out` touched, so after an error the caller still has what it held before.
    out->reset(new File{std::move(host), path});
    open_files().push_back(out->get());
    return fs_error::kNone;
}

Number read(File& file, std::uint32_t position, void* buffer, std::uint32_t size,
            std::uint32_t* done) {
    *done = 0;
    while (*done < size) {
        // The host may deliver less than asked for, so this goes on until the buffer is full or
        // the file ends. The offset is added up as off_t, since 32 bits could overflow near the
        // end of the range.
        const ssize_t got = ::pread(file.host.get(), static_cast<char*>(buffer) + *done,
                                    size - *done, off_t{position} + *done);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fs_error::kHostFault;
        if (got == 0) break;
        *done += got;
    }
    return fs_error::kNone;
}

Number write(File& file, std::uint32_t position, const void* data, std::uint32_t size) {
    Status status;
    if (size == 0) return fs_error::kNone;
    // Keeps position + size within 32 bits: at position UINT32_MAX not even one byte is left.
    if (size > UINT32_MAX - position) return fs_error::kNoSpace;
    if (const Number error = flash::status(file, &status); error != fs_error::kNone) return error;
    // Writing inside the file leaves the end where it was, so the growth is 0 and a full store
    // does not matter.
    const std::uint32_t end = std::max(status.size, position + size);
    if (file.is_removed) {
        if (end > status.size && !fits_removed(file, end)) return fs_error::kNoSpace;
        return write_at(file.host.get(), position, bytes(data, size)) ? fs_error::kNone
                                                                      : host_error();
    }
    return Store::get().commit(
        {{.kind = Step::kWrite, .path = file.path, .number = position, .data = bytes(data, size)}},
        growth(status.size, end));
}

Number truncate(File& file, std::uint32_t size) {
    // The path decides nothing once the file is removed: a new file may bear the name by now.
    if (!file.is_removed) return truncate(file.path, size);
    if (!fits_removed(file, size)) return fs_error::kNoSpace;
    return resize(file.host.get(), size) ? fs_error::kNone : host_error();
}

Number status(File& file, Status* out) {
    struct stat host;
    if (::fstat(file.host.get(), &host) != 0) return fs_error::kHostFault;
    *out = Store::get().to_status(host, file.path);
    return fs_error::kNone;
}

// ---- Names

Number truncate(const Path& path, std::uint32_t size) {
    std::uint32_t old_size = 0;
    const Number error = find_file(path, {}, &old_size, nullptr);
    // The same size needs no commit.
    if (error != fs_error::kNone || size == old_size) return error;
    return Store::get().commit({{.kind = Step::kResize, .path = path, .number = size}},
                               growth(old_size, size));
}

Number status(const Path& path, Status* out) { return Store::get().status(path, out); }

Number remove_file(const Path& path) {
    std::uint32_t size = 0;
    // Refuses directories, and gives the size whose blocks come back.
    const Number error = find_file(path, {}, &size, nullptr);
    return error != fs_error::kNone ? error : remove(path, size);
}

Number rename(const Path& from, const Path& to) {
    Status moved, replaced;
    if (const Number error = status(from, &moved); error != fs_error::kNone) return error;
    // Has to stand before the next check, which would take a path as lying in itself and refuse
    // it.
    if (from.text() == to.text()) return fs_error::kNone;
    if (is_below(to.text(), from.text())) return fs_error::kBadArgument;  // into itself
    if (const Number error = find_directory(to.parent()); error != fs_error::kNone) return error;
    const Number error = status(to, &replaced);
    if (error != fs_error::kNone && error != fs_error::kNotFound) return error;
    // A directory may replace a directory and a file a file; the one replaced must be empty if it
    // is a directory, as its content would have no place.
    if (error == fs_error::kNone) {
        if (replaced.is_directory() && !moved.is_directory()) return fs_error::kIsDirectory;
        if (moved.is_directory() && !replaced.is_directory()) return fs_error::kNotDirectory;
        if (replaced.is_directory() && !is_empty(to)) return fs_error::kNotEmpty;
    }
    if (moved.is_directory() && !can_be_named(from, to)) return fs_error::kNameTooLong;
    const Step step{
        .kind = Step::kMove, .path = from, .target = to, .attributes = moved.attributes};
    // What was replaced gives its blocks back; when there was nothing, `replaced` still has size
    // 0.
    const Number failed = Store::get().commit({step}, growth(replaced.size, 0));
    if (failed != fs_error::kNone) return failed;
    // First the file that was at `to`, then the moved ones. The other way round, the moved file
    // would already bear that path and be marked as removed.
    forget(to);
    follow(from, to);
    return fs_error::kNone;
}

Number make_directory(const Path& path, std::uint16_t permissions) {
    Status found;
    const Number error = status(path, &found);
    // Not found is the good case here; success means that the name is taken.
    if (error != fs_error::kNotFound) return error == fs_error::kNone ? fs_error::kExists : error;
    if (const Number above = find_directory(path.parent()); above != fs_error::kNone) return above;
    return Store::get().commit({make(path, kDirectoryMode, permissions)}, 0);
}

Number remove_directory(const Path& path) {
    if (path.is_root()) return fs_error::kBusy;
    if (const Number error = find_directory(path); error != fs_error::kNone) return error;
    return is_empty(path) ? remove(path, 0) : fs_error::kNotEmpty;
}

Number change_mode(const Path& path, std::uint16_t permissions) {
    Status found;
    if (const Number error = status(path, &found); error != fs_error::kNone) return error;
    Attributes attributes = found.attributes;
    // Keeps the four bits above the permissions, which say whether it is a file or a directory.
    attributes.mode = (attributes.mode & ~kPermissions) | (permissions & kPermissions);
    return change(path, attributes);
}

Number change_owner(const Path& path, int owner, int group) {
    Status found;
    if (const Number error = status(path, &found); error != fs_error::kNone) return error;
    Attributes attributes = found.attributes;
    if (owner >= 0) attributes.owner = owner;
    if (group >= 0) attributes.group = group;
    return change(path, attributes);
}

Number list(const Path& directory, std::vector<Entry>* out) {
    if (const Number error = find_directory(directory); error != fs_error::kNone) return error;
    std::vector<HostEntry> found;
    if (!list_entries(Store::get().tree(), directory, &found)) return host_error();
    // Cleared after the listing has worked, so an error leaves the caller's entries as they were.
    out->clear();
    for (const HostEntry& entry : found) {
        // The path goes along, because the host's status alone does not say which file it belongs
        // to.
        out->push_back({entry.name, Store::get().to_status(entry.status, directory / entry.name)});
    }
    std::sort(out->begin(), out->end(),
              [](const Entry& a, const Entry& b) { return a.name < b.name; });
    return fs_error::kNone;
}

Usage usage() { return Store::get().usage(); }

}  // namespace flash
