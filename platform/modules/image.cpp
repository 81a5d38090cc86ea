#include "platform/modules/image.h"

#include <algorithm>

#include "platform/bytes/bytes.h"
#include "platform/bytes/crc.h"

namespace modules {
namespace {

using Crc = ForwardCrc<32, 0x04C11DB7>;

constexpr std::uint32_t kMark = 0x4D444C43;  // "CLDM"
constexpr std::uint8_t kSeedBlock[18] = {0x6D, 0x32, 0xC5, 0x19, 0x8E, 0x40, 0xF3, 0x77, 0x0B,
                                         0xA4, 0x5C, 0xD1, 0x36, 0xE8, 0x92, 0x2F, 0x61, 0xBD};
constexpr std::uint32_t kLowestPriority = 255;
constexpr std::uint32_t kSmallestStack = 1024;
constexpr std::uint32_t kLargestStack = 1 << 20;

bool is_sound(const ThreadSettings& thread) {
    return thread.priority <= kLowestPriority && thread.stack_size >= kSmallestStack &&
           thread.stack_size <= kLargestStack;
}

}  // namespace

std::uint32_t body_crc_start() { return Crc::run(0, kSeedBlock, 8 * sizeof kSeedBlock); }

std::uint32_t body_crc_step(std::uint32_t crc, std::span<const std::uint8_t> piece) {
    return Crc::run(crc, piece.data(), 8 * piece.size());
}

std::uint32_t body_crc(std::span<const std::uint8_t> body) {
    return body_crc_step(body_crc_start(), body);
}

std::uint32_t header_crc(std::span<const std::uint8_t, kHeaderSize> header) {
    constexpr std::uint8_t kNone[4] = {};
    return body_crc_step(body_crc(header.first(kHeaderCrcOffset)), kNone);
}

std::vector<std::uint8_t> make_image(const ImageSettings& settings,
                                     std::span<const std::uint8_t> object) {
    std::vector<std::uint8_t> file(kHeaderSize + (object.size() + 3) / 4 * 4);
    std::ranges::copy(object, file.begin() + kHeaderSize);
    const std::span<std::uint8_t, kHeaderSize> header(file.data(), kHeaderSize);

    ByteWriter out(header);
    out.le32(kMark);
    out.le32(settings.flags);
    for (const ThreadSettings& thread : {settings.start, settings.callbacks}) {
        out.le32(thread.priority);
        out.le32(thread.stack_size);
    }
    out.fill(0, kBodyCrcOffset - out.size());
    out.le32(body_crc(std::span(file).subspan(kHeaderSize)));
    out.fill(0, kHeaderCrcOffset - out.size());
    out.le32(header_crc(header));
    return file;
}

std::optional<Image> check_image(std::span<const std::uint8_t> file) {
    if (file.size() <= kHeaderSize || file.size() % 4 != 0) return std::nullopt;
    const std::span<const std::uint8_t, kHeaderSize> header(file.data(), kHeaderSize);
    Image image{{}, file.subspan(kHeaderSize)};

    ByteReader in(header);
    if (in.le32() != kMark) return std::nullopt;
    image.settings.flags = in.le32();
    for (ThreadSettings* thread : {&image.settings.start, &image.settings.callbacks}) {
        thread->priority = in.le32();
        thread->stack_size = in.le32();
        if (!is_sound(*thread)) return std::nullopt;
    }
    if (ByteReader(header.subspan(kHeaderCrcOffset)).le32() != header_crc(header) ||
        ByteReader(header.subspan(kBodyCrcOffset)).le32() != body_crc(image.object)) {
        return std::nullopt;
    }
    return image;
}

}  // namespace modules
