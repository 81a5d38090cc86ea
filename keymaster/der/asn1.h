// As much of DER (ITU-T X.690) as keys need. Reader and writer keep their first error, so it is
// enough to ask at the end.
#pragma once

#include <cstdint>

#include "platform/bytes/bytes.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace km::der {

struct Tag {
    std::uint8_t form;  // the class in the top two bits, then whether it is constructed
    std::uint16_t number;

    bool operator==(const Tag&) const = default;
};
inline constexpr Tag kInteger{0x00, 2};
inline constexpr Tag kBitString{0x00, 3};
inline constexpr Tag kOctetString{0x00, 4};
inline constexpr Tag kNull{0x00, 5};
inline constexpr Tag kObjectIdentifier{0x00, 6};
inline constexpr Tag kSequence{0x20, 16};
constexpr Tag context_tag(std::uint16_t number) { return {0xA0, number}; }

Bytes without_leading_zeros(Bytes number);

struct BitString {
    std::uint8_t unused_bits;
    Bytes bytes;
};

// After an error every read gives 0 or nothing.
class Reader {
  public:
    explicit Reader(Bytes der) : in_(der) {}

    bool ok() const { return in_.ok(); }
    bool at_end() const { return in_.left() == 0 || !ok(); }
    bool next_is(Tag tag) const;

    Bytes contents(Tag tag);
    Reader open(Tag tag);
    void close(const Reader& element);  // fails unless it was read to its end, without an error

    std::int64_t integer();
    Bytes unsigned_integer();  // without the zero that keeps a number positive
    BitString bit_string();
    void skip_null();

  private:
    Tag read_tag();
    std::size_t read_length();
    void fail() { in_.skip(SIZE_MAX); }

    ByteReader in_;
};

// Collects elements, which point to the caller's bytes, and then writes them in one go.
class Writer {
  public:
    enum Error { kNone = 0, kBadArgument = 1, kNoRoom = 3 };

    void open_sequence();
    void close_sequence();
    void add(Tag tag, Bytes contents = {});
    void add_unsigned_integer(Bytes number);
    void add_bit_string(BitString bits);

    // With a null buffer it only tells the length.
    [[nodiscard]] Error serialise(MutableBytes out, std::size_t* length) const;

  private:
    struct Element {
        Tag tag;
        std::uint8_t depth;
        bool has_first_byte;  // one that stands before `data`
        std::uint8_t first_byte;
        Bytes data;
        std::size_t length;  // of all its contents

        std::size_t encoded_length() const;
    };

    void add(Tag tag, bool has_first_byte, std::uint8_t first_byte, Bytes data);
    void fail(Error error);

    Element elements_[8];
    std::size_t count_ = 0;
    std::uint8_t depth_ = 0;
    Error error_ = kNone;
};

}  // namespace km::der
