// The redo log: a change is on the disk as soon as its record is here, and is then made in the tree
// at leisure.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/flash/host_files.h"
#include "platform/flash/record.h"

namespace flash {

class RedoLog {
  public:
    // Opens or makes the log in the flash folder and gives every whole record in it to `redo`. What
    // was cut off is dropped. The log is ready unless it has to be cleared, as `is_empty` tells.
    // False: it cannot be used, perhaps as another image uses it.
    bool open(int folder, const std::function<void(const Steps&)>& redo);

    // The record is on the disk when this returns true.
    bool append(const Steps& steps);
    // Takes the last record back: it could not be done.
    bool drop_last();

    bool is_empty() const { return end_ == 0; }
    bool is_full() const { return end_ >= kFull; }
    // Forgets all records. What they changed must be on the disk.
    bool clear();

  private:
    // The file keeps its size, so that a flush has nothing to do but the data. One long record may
    // reach beyond it for a while.
    static constexpr std::uint32_t kSize = 1 << 20;
    static constexpr std::uint32_t kFull = kSize - (64 << 10);

    bool put(std::uint32_t position, std::span<const std::uint8_t> data);

    HostFile file_;
    std::uint32_t pass_ = 0;  // of all records since the log was cleared
    std::uint32_t last_ = 0;
    std::uint32_t end_ = 0;
};

}  // namespace flash
