#include "platform/flash/store.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <map>

#include "platform/flash/power_cut.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

using fs_error::Number;

namespace flash {
namespace {

constexpr std::uint64_t kSettleDelay = hw::kCountsPerSecond / 2;

std::uint32_t capacity = 64 << 20;
std::uint32_t (*served_module)() = [] { return 0u; };
int reserve_users;
std::map<std::uint32_t, std::int64_t> given_back;  // blocks that a module may take again

std::uint32_t limited_module() { return reserve_users == 0 ? served_module() : 0; }

// How many blocks the caller may take where `used` are in use.
std::int64_t free_for_caller(std::int64_t used) {
    const std::int64_t free = capacity / kFileBlock - used;
    const std::uint32_t module = limited_module();
    if (module == 0) return free;
    const std::int64_t reserve = std::min(capacity, kFileReserve) / kFileBlock;
    return std::max(free - reserve, std::min(free, given_back[module]));
}

void note_growth(std::int64_t growth) {
    constexpr std::int64_t kMost = kFileReserve / 16 / kFileBlock;
    const std::uint32_t module = limited_module();
    if (module == 0) return;
    std::int64_t& left = given_back[module];
    left = std::clamp<std::int64_t>(left - growth, 0, kMost);
}

// No call of the store lets an interrupt in, so the alarm never finds one under way.
hw::Alarm settle_alarm;
bool settle_is_due;

void settle_soon() {
    if (settle_alarm.fire == nullptr || std::exchange(settle_is_due, true)) return;
    hw::alarm_set(settle_alarm, hw::clock_now() + kSettleDelay);
}

}  // namespace

void file_capacity(std::uint32_t bytes) { capacity = bytes; }

void keep_file_reserve(std::uint32_t (*asked)()) { served_module = asked; }
void forget_module(std::uint32_t module) { given_back.erase(module); }

FileReserve::FileReserve() { ++reserve_users; }
FileReserve::~FileReserve() { --reserve_users; }

bool open_store() { return Store::get().works(); }

void settle_when_idle() {
    settle_alarm.fire = [](void*) {
        settle_is_due = false;
        Store::get().settle_if_changed();
    };
}

Store& Store::get() {
    // Not destroyed at the end of the process: files are closed at the very last, too.
    static Store* store;
    if (store == nullptr || store->name_ != hw::flash_folder()) {
        if (store == nullptr) {
            // After an orderly end the tree is complete, and a file may be changed by hand.
            std::atexit([] { store->settle_if_changed(); });
            std::at_quick_exit([] { store->settle_if_changed(); });
        }
        delete store;
        store = new Store(hw::flash_folder());
    }
    return *store;
}

Store::Store(const std::string& name) : name_(name) {
    constexpr int kDirectory = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
    folder_ = HostFile(::open(name.c_str(), kDirectory));
    if (folder_.ok() && (::mkdirat(folder_.get(), "files", 0777) == 0 || errno == EEXIST)) {
        tree_ = HostFile(::openat(folder_.get(), "files", kDirectory | O_NOFOLLOW));
    }
    if (!tree_.ok()) {
        log_line("files: %s/files cannot be used: %s", name.c_str(), std::strerror(errno));
        return;
    }
    index_.load(folder_.get());
    works_ = log_.open(folder_.get(), [this](const Steps& steps) { redo(steps); });
    if (works_ && !log_.is_empty()) {
        // The folder and what is in it may be new.
        const HostFile above(::openat(folder_.get(), "..", kDirectory));
        works_ = settle() && flush(folder_.get()) && ::fsync(above.get()) == 0;
        if (!works_) log_line("files: %s: %s", name.c_str(), std::strerror(errno));
    }
    count();
}

void Store::settle_if_changed() {
    // Forked processes end, too.
    if (works_ && !log_.is_empty() && ::getpid() == owner_) settle();
}

void Store::redo(const Steps& steps) {
    for (const Step& step : steps) {
        // What a later step removed or replaced is no fault.
        if (apply(step) || host_error() != fs_error::kHostFault) continue;
        log_line("files: %s is not restored: %s", step.path.c_str(), std::strerror(errno));
    }
}

bool Store::settle() {
    for (const std::string& name : unflushed_) {
        const Path path(name);
        HostFile changed = open_directory(tree(), path);
        if (!changed.ok()) changed = open_file(tree(), path, O_RDONLY);
        if (changed.ok() && !flush(changed.get())) return false;
    }
    unflushed_.clear();
    return index_.save(folder_.get()) && log_.clear();
}

Status Store::to_status(const struct stat& host, const Path& path) const {
    return {
        .inode = static_cast<std::uint32_t>(host.st_ino),
        .attributes = index_.get(path.text(), S_ISDIR(host.st_mode)),
        .size = S_ISDIR(host.st_mode) ? 0 : static_cast<std::uint32_t>(host.st_size),
        .accessed = static_cast<std::uint32_t>(host.st_atime),
        .modified = static_cast<std::uint32_t>(host.st_mtime),
        .changed = static_cast<std::uint32_t>(host.st_ctime),
    };
}

Number Store::status(const Path& path, Status* out) const {
    struct stat host;
    if (!host_status(tree(), path, &host)) return host_error();
    *out = to_status(host, path);
    return fs_error::kNone;
}

// The change to the tree itself. In memory the index may be ahead of the tree, hence comes first.
bool Store::apply(const Step& step) {
    const auto changed = [this](const Path& path) { unflushed_.emplace(path.text()); };
    const auto open = [&] {
        changed(step.path);
        return open_file(tree(), step.path, O_WRONLY);
    };
    switch (step.kind) {
        case Step::kMake:
            index_.set(step.path.text(), step.attributes);
            changed(step.path);
            changed(step.path.parent());
            return make_node(tree(), step.path, (step.attributes.mode & kDirectoryMode) != 0);
        case Step::kAttributes:
            index_.set(step.path.text(), step.attributes);
            return true;
        case Step::kWrite: {
            const HostFile file = open();
            return file.ok() && write_at(file.get(), step.number, step.data);
        }
        case Step::kResize: {
            const HostFile file = open();
            return file.ok() && resize(file.get(), step.number);
        }
        case Step::kRemove:
            index_.remove(step.path.text());
            changed(step.path.parent());
            return remove_node(tree(), step.path);
        case Step::kMove:
            index_.move(step.path.text(), step.target.text());
            index_.set(step.target.text(), step.attributes);
            changed(step.path.parent());
            changed(step.target.parent());
            return rename_node(tree(), step.path, step.target);
    }
    errno = EINVAL;
    return false;
}

// A host disk that is full says so before a file is half written.
bool Store::reserve(const Steps& steps) const {
    return std::all_of(steps.begin(), steps.end(), [&](const Step& step) {
        if (step.kind != Step::kWrite || step.data.empty()) return true;
        const HostFile file = open_file(tree(), step.path, O_WRONLY);
        if (!file.ok()) return true;  // a new one
        const off_t size = step.data.size();
        return ::fallocate(file.get(), FALLOC_FL_KEEP_SIZE, step.number, size) == 0 ||
               host_error() != fs_error::kNoSpace;
    });
}

void Store::undo(const Steps& steps) {
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
        if (step->kind == Step::kMake) apply({.kind = Step::kRemove, .path = step->path});
    }
    log_.drop_last();
}

Number Store::commit(const Steps& steps, std::int64_t growth) {
    if (!works_) return fs_error::kHostFault;
    if (growth > 0 && disk_fills_up()) {
        count();
        capacity = used_blocks_ * kFileBlock;
    }
    const auto made = std::ranges::count(steps, Step::kMake, &Step::kind);
    const auto fits = [&] {
        return (growth <= 0 || growth <= free_for_caller(used_blocks_)) &&
               (made == 0 || may_make_file());
    };
    if (!fits()) count_if_due();
    if (!fits() || !reserve(steps)) return fs_error::kNoSpace;

    const bool is_move = steps.front().kind == Step::kMove;
    const bool must_settle = log_.is_full() || (is_move && !log_.is_empty());
    if (must_settle && !settle()) return host_error();
    if (!log_.append(steps) ||
        !std::all_of(steps.begin(), steps.end(), [&](auto& step) { return apply(step); })) {
        const Number error = host_error();
        undo(steps);
        return error;
    }
    used_blocks_ += growth;
    files_ += made - std::ranges::count(steps, Step::kRemove, &Step::kind);
    note_growth(growth);
    settle_soon();
    return is_move && !settle() ? host_error() : fs_error::kNone;
}

// An empty file takes no block. But each file makes all changes slower, so there are no more of
// them than blocks. Where all blocks are taken, a module may still make one: a log opens its next
// file before it finds no room for a record and deletes its oldest.
bool Store::may_make_file() const { return limited_module() == 0 || free_for_caller(files_) > 0; }

void Store::count() {
    files_ = used_blocks_ = 0;
    walk(tree(), Path(), [&](const Path&, const struct stat& status) {
        ++files_;
        if (S_ISREG(status.st_mode)) used_blocks_ += file_blocks(status.st_size);
    });
}

// Files may have been removed by hand. With thousands of them a count takes long, and a customer
// module may go on trying, or asking.
void Store::count_if_due() {
    const std::uint64_t now = hw::clock_now();
    if (limited_module() != 0 && now < next_count_) return;
    next_count_ = now + hw::kCountsPerSecond;
    count();
}

Usage Store::usage() {
    count_if_due();
    const std::uint32_t all = capacity / kFileBlock;
    const std::uint32_t free = std::max<std::int64_t>(free_for_caller(used_blocks_), 0);
    return {.blocks = all, .free_blocks = free, .files = files_ + free, .free_files = free};
}

}  // namespace flash
