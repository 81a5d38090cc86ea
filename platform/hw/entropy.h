// Random bytes that are good for secrets. No kernel is needed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace hw {

std::string random_bytes(std::size_t count);

// A pause that is up to a half longer, by a draw, or a whole fleet that waits for the same server
// would come back to it all at once.
inline std::int64_t spread(std::int64_t pause) {
    return pause + pause * static_cast<std::uint8_t>(random_bytes(1)[0]) / 512;
}

}  // namespace hw
