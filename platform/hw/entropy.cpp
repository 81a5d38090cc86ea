#include "platform/hw/entropy.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

namespace hw {

// Without a file: none may be left.
std::string random_bytes(std::size_t count) {
    constexpr std::size_t kMostAtOnce = 256;
    std::string bytes(count, '\0');
    for (std::size_t at = 0; at < count; at += kMostAtOnce) {
        if (::getentropy(&bytes[at], std::min(kMostAtOnce, count - at)) != 0) std::abort();
    }
    return bytes;
}

}  // namespace hw
