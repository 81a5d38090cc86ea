// The headers of the package that lies in the package area. None: the flash cannot be read there.
#pragma once

#include <optional>

#include "m2m/fota/package/package.h"

namespace fota {

std::optional<upd_pkg_header> read_package_header();
std::optional<upd_pkg_image_header> read_image_header(std::uint16_t index);

}  // namespace fota
