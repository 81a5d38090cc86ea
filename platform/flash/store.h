// Behind the calls of files.h: the tree on the host's disk, its index and its log.
#pragma once

#include <unistd.h>

#include <set>
#include <string>
#include <vector>

#include "platform/flash/host_files.h"
#include "platform/flash/index.h"
#include "platform/flash/redo_log.h"

namespace flash {

class Store {
  public:
    // Opened at the first use in the flash folder. Tests have several folders, one after the other.
    static Store& get();

    fs_error::Number status(const Path& path, Status* out) const;
    Status to_status(const struct stat& host, const Path& path) const;
    int tree() const { return tree_.get(); }
    bool works() const { return works_; }

    // Does all steps, or none. They make the files `growth` blocks larger.
    fs_error::Number commit(const Steps& steps, std::int64_t growth);

    Usage usage();
    void settle_if_changed();

  private:
    explicit Store(const std::string& name);

    void redo(const Steps& steps);
    void undo(const Steps& steps);
    bool reserve(const Steps& steps) const;
    bool apply(const Step& step);
    bool may_make_file() const;
    void count();
    void count_if_due();
    bool settle();  // brings all changes to the disk, so that the log can start again

    const std::string name_;  // the flash folder
    const int owner_ = ::getpid();
    HostFile folder_;
    HostFile tree_;
    Index index_;
    RedoLog log_;
    std::set<std::string, std::less<>> unflushed_;  // changed in the tree since the log was cleared
    std::int64_t used_blocks_ = 0;
    std::uint32_t files_ = 0;       // with directories; one that was replaced by a move counts on
    std::uint64_t next_count_ = 0;  // for a customer module
    bool works_ = false;
};

}  // namespace flash
