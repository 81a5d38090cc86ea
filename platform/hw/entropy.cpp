#include "platform/hw/entropy.h"

#include <random>

namespace hw {

std::string random_bytes(std::size_t count) {
    std::random_device host("/dev/urandom");
    std::string bytes(count, '\0');
    for (char& byte : bytes) byte = static_cast<char>(host());
    return bytes;
}

}  // namespace hw
