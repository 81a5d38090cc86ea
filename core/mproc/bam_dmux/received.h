// Frames from the modem that their receivers have not given back yet.
#pragma once

#include <cstdint>
#include <span>

namespace received {

struct Buffer {
    void* descriptor = nullptr;
    std::uint8_t* data = nullptr;  // null: there was no memory
    std::uint32_t length = 0;
};

// Only so many are out at a time; the rest waits on the modem's side.
bool has_room();
Buffer keep(std::span<const std::uint8_t> frame);
bool give_back(void* descriptor);  // false when it is not out

}  // namespace received
