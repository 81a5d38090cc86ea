// The program in a module's image: a 32-bit shared object that is complete in itself. It has
// relative relocations only and imports nothing, so nothing but the kernel call leads out of it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/modules/window.h"

namespace modules {

// All addresses count from where the object will lie.
struct Segment {
    std::uint32_t address;
    std::uint32_t size;
    std::span<const std::uint8_t> bytes;  // of the file; what follows is zero
    Page kind;
};

struct Object {
    std::vector<Segment> segments;  // in order, none shares a page
    std::uint32_t size = 0;         // whole pages
    std::uint32_t entry = 0;
    std::uint32_t initialisers = 0;
    std::uint32_t initialiser_count = 0;
    std::vector<std::uint32_t> relocations;  // words that hold an address
};

// Refers to the file's bytes. Nothing when any of it is unsound.
std::optional<Object> read_object(std::span<const std::uint8_t> file);

// Lays the object out, its data as new, at an area of the window of `size` bytes.
void lay_out(const Object& object, Window& window, std::uint32_t base);

}  // namespace modules
