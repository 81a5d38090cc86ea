// The stored map: a text file with a line for each mapped device, "SERVICE DEVICE".
#pragma once

#include <cstdint>
#include <span>

namespace rdm {

struct Mapping {
    std::uint32_t service;
    std::uint32_t device;
};

// Calls `take` for each line that holds two numbers; others are reported and skipped. False when
// there is no file.
bool map_read(void (*take)(const Mapping& mapping));
void map_write(std::span<const Mapping> map);

}  // namespace rdm
