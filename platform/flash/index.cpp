/*
 * Keeps attributes in a map sorted by path, so a directory and what is below it can be found from
 * `lower_bound` on. Changes touch only memory and clear `is_saved_`; `save` then writes the whole
 * map as attribute steps, in the encoding that `load` decodes.
 */
#include "platform/flash/index.h"

#include <fcntl.h>

#include "platform/flash/host_files.h"
#include "platform/log/log.h"

namespace flash {
namespace {

constexpr char kName[] = "files.index";

}  // namespace

Attributes Index::get(std::string_view path, bool is_directory) const {
    const std::uint16_t kind = is_directory ? kDirectoryMode : kFileMode;
    const auto found = entries_.find(path);
    Attributes known;
    if (found != entries_.end()) known = found->second;
    // An entry whose type bits do not fit is ignored, for example one left from a directory where
    // a file is now.
    if ((known.mode & ~kPermissions) == kind) return known;
    return {.mode = static_cast<std::uint16_t>(kind | (is_directory ? 0777 : 0666))};
}

void Index::set(std::string_view path, const Attributes& attributes) {
    entries_.insert_or_assign(std::string(path), attributes);
    is_saved_ = false;
}

void Index::remove(std::string_view path) {
    // What is below follows, with names like "path-1" in between.
    for (auto at = entries_.lower_bound(path);
         at != entries_.end() && at->first.starts_with(path);) {
        // `erase` gives the next entry, so the loop goes on without a stale iterator.
        at = is_below(at->first, path) ? entries_.erase(at) : std::next(at);
        is_saved_ = false;
    }
}

void Index::move(std::string_view from, std::string_view to) {
    // Collected apart, as new names could otherwise land in the range being scanned. From "/a" to
    // "/c", "/a/b" becomes "/c" plus "/b".
    std::map<std::string, Attributes, std::less<>> moved;
    for (auto at = entries_.lower_bound(from); at != entries_.end() && at->first.starts_with(from);
         ++at) {
        if (!is_below(at->first, from)) continue;
        moved.emplace(std::string(to) + at->first.substr(from.size()), at->second);
    }
    if (moved.empty()) return;
    remove(from);
    // `merge` keeps keys that exist, so the target's old entries must go first. The removal of
    // `from` has already marked the index as unsaved.
    remove(to);
    entries_.merge(moved);
}

void Index::load(int folder) {
    const HostFile file(::openat(folder, kName, O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!file.ok()) return;
    const std::vector<std::uint8_t> bytes = read_all(file.get());
    ByteReader in(bytes);
    std::uint32_t pass;
    Steps steps;
    if (!decode(in, &pass, &steps)) {
        log_line("files: %s is damaged; modes and owners are the default ones", kName);
        return;
    }
    // Leaves `is_saved_` alone: what was just read needs no writing. For a repeated path the first
    // entry stays.
    for (const Step& step : steps) entries_.emplace(step.path.text(), step.attributes);
}

bool Index::save(int folder) {
    if (is_saved_) return true;
    Steps steps;
    for (const auto& [path, attributes] : entries_) {
        steps.push_back({.kind = Step::kAttributes, .path = Path(path), .attributes = attributes});
    }
    // After a failed write this stays false, and the next `save` tries again.
    is_saved_ = replace_file(folder, kName, encode(0, steps));
    return is_saved_;
}

}  // namespace flash
