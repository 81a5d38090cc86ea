// The one compression that the installer can undo and do again: deflate, by zlib. What zlib makes
// of given bytes is thereby part of the format.
#pragma once

#include <zlib.h>

#include <cstdint>
#include <span>

#include "m2m/fota/installer/context.h"

namespace installer {

// How an object or a block is compressed.
struct TypeWord {
    static constexpr std::uint16_t kStored = 0, kDeflate = 6;
    static constexpr std::uint16_t kWrapped = 0x20, kHeader = 0x1000;  // both: zlib's frame

    std::uint16_t word = kStored;

    std::uint16_t type() const { return word & kCompressionType; }
    int level() const { return word >> 8 & 0xF; }
    int window_bits() const { return (word & (kWrapped | kHeader)) != 0 ? MAX_WBITS : -MAX_WBITS; }
};

inline constexpr std::uint32_t kOnePiece = 0x7FFFFFFF;  // in place of a chunk size

// A zlib stream and its memory. Each start takes that memory anew, so none needs an end. It must
// stay where it is.
class Codec {
  public:
    static constexpr std::uint32_t kInflateRam = 0xB000, kDeflateRam = 336624;

    void use(Bytes ram) { ram_ = ram; }

    [[nodiscard]] bool start_inflate(TypeWord type);
    [[nodiscard]] bool start_deflate(TypeWord type);
    [[nodiscard]] bool become_copy_of(Codec& inflater);

    // Whether all of `in` gives exactly as many bytes as `out` has.
    [[nodiscard]] bool inflate_whole(TypeWord type, std::span<const std::uint8_t> in, Bytes out);
    [[nodiscard]] bool deflate_whole(TypeWord type, std::span<const std::uint8_t> in, Bytes out);

    void feed(std::span<const std::uint8_t> in);
    void drain_to(Bytes out);

    z_stream stream{};

  private:
    void reset();

    Bytes ram_, free_;
};

// The handlers of a compression type. Only those of deflate are there.
struct CodecHandlers {
    bool (Codec::*encode)(TypeWord, std::span<const std::uint8_t>, Bytes);
    bool (Codec::*decode)(TypeWord, std::span<const std::uint8_t>, Bytes);
};
const CodecHandlers* handlers_of(TypeWord type);  // null: none

}  // namespace installer
