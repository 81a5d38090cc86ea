// A stream of the delta, whatever form it is stored in, and the numbers in it.
#pragma once

#include <cstdint>

#include "m2m/fota/installer/context.h"

namespace installer {

struct StreamPlace {
    // An open one has only the property bytes before its data, and no size but its reader's need.
    enum Form { kStored, kLzma, kIndexed, kOpenLzma };
    static constexpr std::uint32_t kLongestUncoded = 19;

    std::uint64_t offset = 0;
    std::uint32_t size = 0;
    Form form = kStored;  // of one that is longer than that
};

// Its memory is the arena's. Reading behind its end is `kBadFormat`; after any failure all numbers
// are 0, so a caller may ask `ok()` once behind several.
class Stream {
  public:
    [[nodiscard]] bool open(const StreamPlace& place);
    [[nodiscard]] bool open_whole(const StreamPlace& place);  // all of it is kept in memory
    void open(std::span<const std::uint8_t> bytes);

    std::uint32_t size() const { return size_; }  // unpacked
    std::uint32_t position() const { return position_; }
    std::uint32_t left() const { return position_ < size_ ? size_ - position_ : 0; }
    std::span<const std::uint8_t> whole() const { return window_; }  // after `open_whole`

    // Going back in an LZMA stream, beyond its dictionary, decodes it again from its start.
    void seek(std::uint32_t position) { position_ = position; }
    bool skip(std::uint32_t count);
    // Whether its first `count` bytes are there and can be decoded.
    [[nodiscard]] bool prove(std::uint64_t count);

    bool read(Bytes out);
    bool add_to(Bytes out);  // byte by byte, modulo 256

    std::uint8_t u8() {
        if (position_ - window_start_ >= window_.size() && !fill()) return 0;
        return window_[position_++ - window_start_];
    }
    std::uint16_t le16();
    std::uint32_t le32();
    std::uint32_t u();
    std::int32_t z();
    std::uint32_t w();
    std::int64_t z64();

  private:
    struct Lzma;
    struct Index;

    bool open(const StreamPlace& place, bool is_whole);
    bool open_lzma(bool is_whole);
    bool open_indexed();

    // These move the window to `position_`.
    bool fill();
    bool fill_stored();
    bool fill_lzma();
    bool fill_indexed();

    std::span<const std::uint8_t> take(std::uint32_t most);  // empty after a failure

    StreamPlace place_;
    std::uint32_t size_ = 0, position_ = 0;
    std::span<const std::uint8_t> window_;
    std::uint32_t window_start_ = 0;
    Bytes input_;
    Lzma* lzma_ = nullptr;
    Index* index_ = nullptr;
};

}  // namespace installer
