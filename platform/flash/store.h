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
    // Opened at the first use, in the folder that is set then.
    static Store& get();

    fs_error::Number status(const Path& path, Status* out) const;
    Status to_status(const struct stat& host, const Path& path) const;
    int tree() const { return tree_.get(); }

    // Does all steps, or none. They make the files `growth` blocks larger.
    fs_error::Number commit(const Steps& steps, std::int64_t growth);

    Usage usage();

  private:
    Store();
    void close();

    void redo(const Steps& steps);
    void undo(const Steps& steps);
    bool reserve(const Steps& steps) const;
    bool apply(const Step& step);
    bool settle();  // brings all changes to the disk, so that the log can start again
    void count(const Path& directory, std::uint32_t* files);

    const int owner_ = ::getpid();
    HostFile folder_;
    HostFile tree_;
    Index index_;
    RedoLog log_;
    std::set<std::string, std::less<>> unflushed_;  // changed in the tree since the log was cleared
    std::int64_t used_blocks_ = 0;
    bool works_ = false;
};

}  // namespace flash
