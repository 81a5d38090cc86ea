// Which old sectors wait in which buffer, for one order of rewriting.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

namespace fota::delta {

// For each new sector: how many bytes it would like to copy from which old one.
using Wishes = std::vector<std::map<std::uint32_t, std::uint32_t>>;

class Schedule {
  public:
    enum Layout { kBuffers, kFailSafe, kNoBuffers };

    // The sectors in `must_save` get a buffer, whoever else loses one.
    Schedule(std::vector<std::uint32_t> sectors, const Wishes& wishes, Layout layout,
             std::uint32_t buffers, const std::set<std::uint32_t>& must_save);

    // Whether the old `source` can be had when the new `sector` is made.
    bool can_copy(std::uint32_t source, std::uint32_t sector) const;

    std::vector<std::uint32_t> order;
    std::vector<std::vector<std::uint32_t>> fills;  // the positions of each buffer's records
    std::uint64_t copied = 0;                       // bytes

  private:
    void fill_buffers(const Wishes& wishes, const std::set<std::uint32_t>& must_save);

    Layout layout_;
    std::map<std::uint32_t, std::uint32_t> position_of_;  // by sector
    std::vector<std::uint32_t> gone_at_;                  // by position: when its old bytes are
};

}  // namespace fota::delta
