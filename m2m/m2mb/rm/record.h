// A request or response of a module while the firmware works on it: a copy, so that nothing that
// has been checked can change.
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/rm.h"

namespace rm {

class Record {
  public:
    // As large as the firmware has it, the rest zeros; with `kAsGiven` as large as it says. False:
    // it is not the calling module's memory, or there is no room.
    static constexpr std::uint32_t kAsGiven = UINT32_MAX;
    [[nodiscard]] bool take(void* of_module, std::uint32_t size);
    // What has changed since, but never the size.
    void give_back() const;

    void* get() const { return bytes_; }  // null: neither side has one
    std::uint32_t given_size() const { return given_; }

    std::uint32_t word(std::uint32_t offset, std::uint32_t width = 4) const;
    void set_word(std::uint32_t offset, std::uint32_t word);  // not given back

  private:
    std::uint8_t* original_ = nullptr;
    std::uint32_t given_ = 0;
    std::uint32_t common_ = 0;  // what both sides have of it
    std::uint8_t* bytes_ = nullptr;
    std::uint8_t* before_ = nullptr;
    alignas(4) std::uint8_t small_[2 * M2MB_RM_LARGEST_RECORD];
    m2mb::Ptr<std::uint8_t[]> large_;
};

}  // namespace rm
