// The file of a customer module: a header of 164 bytes, then a 32-bit object, padded to a multiple
// of four bytes. The image builder writes it, the module manager checks it at every load.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace modules {

inline constexpr std::size_t kHeaderSize = 164;
inline constexpr std::size_t kBodyCrcOffset = 124;
inline constexpr std::size_t kHeaderCrcOffset = 160;

inline constexpr std::uint32_t kProtectsMemory = 1;  // wants an address space of its own
inline constexpr std::uint32_t kStopsAtEntry = 2;    // for a debugger

struct ThreadSettings {
    std::uint32_t priority;
    std::uint32_t stack_size;
};

// The manager's part of the header.
struct ImageSettings {
    std::uint32_t flags = kProtectsMemory;
    // Less urgent than the application manager, so that it can stop a module that loops.
    ThreadSettings start{240, 8192};
    ThreadSettings callbacks{239, 8192};
};

// Both checks begin with the check of a block that only the firmware and the builder know. The
// header's takes its own word as zero, the body's is taken in whole words.
std::uint32_t header_crc(std::span<const std::uint8_t, kHeaderSize> header);
std::uint32_t body_crc(std::span<const std::uint8_t> body);
// Of a body that is read in pieces: begins with this, and goes on with what each piece gave.
std::uint32_t body_crc_start();
std::uint32_t body_crc_step(std::uint32_t crc, std::span<const std::uint8_t> piece);

std::vector<std::uint8_t> make_image(const ImageSettings& settings,
                                     std::span<const std::uint8_t> object);

struct Image {
    ImageSettings settings;
    std::span<const std::uint8_t> object;
};
// Nothing when the file is no image, is cut short or damaged.
std::optional<Image> check_image(std::span<const std::uint8_t> file);

}  // namespace modules
