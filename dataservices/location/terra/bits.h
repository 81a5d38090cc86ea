// Fields of up to 64 bits, the most significant first. A cursor that has run out of room stays
// failed, and reads zeros.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace geon_terrawwan {

template <typename Byte>
class BitCursor {
  public:
    explicit BitCursor(std::span<Byte> bytes) : bytes_(bytes) {}

    bool ok() const { return ok_; }
    std::size_t used() const { return (at_ + 7) / 8; }  // bytes
    void align() { at_ = used() * 8; }

  protected:
    bool hasRoom(std::size_t bits) { return ok_ = ok_ && bits <= bytes_.size() * 8 - at_; }

    std::span<Byte> bytes_;
    std::size_t at_ = 0;
    bool ok_ = true;
};

class BitInserter : public BitCursor<std::uint8_t> {
  public:
    explicit BitInserter(std::span<std::uint8_t> bytes) : BitCursor(bytes) {
        std::ranges::fill(bytes, 0);
    }

    // The value's low bits.
    void insert(unsigned bits, std::uint64_t value) {
        if (!hasRoom(bits)) return;
        for (; bits-- != 0; ++at_) bytes_[at_ / 8] |= (value >> bits & 1) << (7 - at_ % 8);
    }
    // Leaves a field at zero; the copy fills it in later.
    BitInserter reserve(unsigned bits) {
        const BitInserter place = *this;
        insert(bits, 0);
        return place;
    }
};

class BitReader : public BitCursor<const std::uint8_t> {
  public:
    using BitCursor::BitCursor;

    std::uint32_t read(unsigned bits) {  // at most 32
        std::uint32_t value = 0;
        if (!hasRoom(bits)) return 0;
        for (; bits-- != 0; ++at_) value = value << 1 | (bytes_[at_ / 8] >> (7 - at_ % 8) & 1);
        return value;
    }
    void skip(std::size_t bits) {
        if (hasRoom(bits)) at_ += bits;
    }
};

}  // namespace geon_terrawwan
