/*
 * Remembers for each open handle its path and a running number. Checks put the stored path to the
 * registry again, so a handle can be refused while it is open.
 */
#include "core/storage/efs/guard.h"

#include <algorithm>
#include <iterator>

int FsGuard::check_handle(std::uint32_t handle) const {
    if (handle >= std::size(handles_) || !handles_[handle].is_open) return fs_error::kBadDescriptor;
    return check(handles_[handle].path.c_str());
}

void FsGuard::opened(std::uint32_t handle, const char* path) {
    flash::Path::parse(path, &handles_[handle].path);
    handles_[handle].is_open = true;
    handles_[handle].number = ++last_number_;
}

void FsGuard::closed(std::uint32_t handle) { handles_[handle] = {}; }

void FsGuard::close_all(void (*close)(std::uint32_t handle)) {
    for (std::uint32_t handle = 0; handle < std::size(handles_); ++handle) {
        if (!handles_[handle].is_open) continue;
        closed(handle);
        close(handle);
    }
}

std::uint32_t FsGuard::oldest_beyond(std::size_t most) const {
    if (std::size_t(std::ranges::count(handles_, true, &Open::is_open)) <= most) return 0;
    // Counts back from the latest number, so the order survives a wrap of the counter. With 7 as
    // the latest, 5 has age 3 and 7 has age 1; closed handles have 0.
    const auto age = [this](const Open& one) {
        return one.is_open ? last_number_ - one.number + 1 : 0;
    };
    return std::ranges::max_element(handles_, {}, age) - std::begin(handles_);
}
