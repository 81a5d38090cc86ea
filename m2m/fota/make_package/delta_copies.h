// What of a new image can be copied from the old one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "m2m/fota/make_package/delta_writer.h"

namespace fota::delta {

struct Copy {
    std::uint32_t from, to, length;
};

// In the order of the new image, and without overlap there. A few bytes of each may differ.
std::vector<Copy> find_copies(std::string_view old_image, std::string_view new_image);

// What the installer has after it has copied and fixed up these bytes in one go.
std::string copied_bytes(std::string_view old_image, Copy copy,
                         const std::vector<FixupRegion>& regions);

}  // namespace fota::delta
