// Random bytes that are good for secrets. No kernel is needed.
#pragma once

#include <cstddef>
#include <string>

namespace hw {

std::string random_bytes(std::size_t count);

}  // namespace hw
