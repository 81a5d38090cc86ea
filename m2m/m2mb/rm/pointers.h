// The addresses in a request, checked as the family's row says.
#pragma once

#include <array>

#include "m2m/m2mb/rm/record.h"

namespace rm {

class Pointers {
  public:
    // In the thread of the calling module. Texts are replaced by copies that live as long as this.
    [[nodiscard]] bool check(const M2MB_RM_FAMILY_T& row, std::uint32_t subfunction,
                             Record& request);

  private:
    bool copy_text(std::uint32_t offset, Record& request);

    static constexpr std::uint32_t kMostTexts = 6;
    std::array<m2mb::Ptr<char[]>, kMostTexts> texts_;
    std::uint32_t count_ = 0;
};

}  // namespace rm
