/*
 * Reads and writes the nested tag, length and contents form of keys. Reading moves forward through
 * borrowed bytes: open gives a reader for an element's contents, and close carries its errors or
 * leftover bytes back to the parent. A failure uses up the input, so later reads yield nothing.
 * Writing first collects a flat list of elements with their depths, fills in a sequence's length
 * when it is closed, and only then puts out bytes. Every opened sequence must be closed before
 * that.
 */
#include "keymaster/der/asn1.h"

#include <bit>

namespace km::der {
namespace {

constexpr std::uint8_t kNumberMask = 0x1F;  // all ones: the number follows, seven bits a byte
constexpr std::uint8_t kMoreFollows = 0x80;
constexpr std::size_t kLongestNumber = 8;

// The bytes that follow the first one of a length.
std::size_t long_form_bytes(std::size_t length) {
    return length < kMoreFollows ? 0 : (std::bit_width(length) + 7) / 8;
}

}  // namespace

Bytes without_leading_zeros(Bytes number) {
    while (!number.empty() && number.front() == 0) number = number.subspan(1);
    return number;
}

// Numbers from 31 up follow in one or two bytes, 14 bits at most. BF 85 3E is form A0 with number
// 5 * 128 + 62 = 702; a third byte is an error.
Tag Reader::read_tag() {
    const std::uint8_t first = in_.u8();
    Tag tag{std::uint8_t(first & ~kNumberMask), std::uint16_t(first & kNumberMask)};
    if (tag.number != kNumberMask) return tag;
    tag.number = in_.u8();
    if (tag.number & kMoreFollows) {
        const std::uint8_t second = in_.u8();
        if (second & kMoreFollows) fail();
        tag.number = (tag.number & ~kMoreFollows) << 7 | second;
    }
    return tag;
}

// A first byte below 0x80 is the length itself, otherwise it tells how many bytes hold it: 82 01
// 0B is 267. The indefinite form, 0x80, is refused.
std::size_t Reader::read_length() {
    const std::uint8_t first = in_.u8();
    if (first < kMoreFollows) return first;
    const std::size_t count = first - kMoreFollows;
    if (count == 0 || count > kLongestNumber) fail();
    std::uint64_t length = 0;
    for (const std::uint8_t byte : in_.bytes(count)) length = length << 8 | byte;
    // Where size_t is narrower, cutting the value could turn a huge length into a small valid one.
    // The largest size makes the following read fail instead.
    return length > SIZE_MAX ? SIZE_MAX : length;
}

// Reads from a copy, so the position stays where it is.
bool Reader::next_is(Tag tag) const { return !at_end() && Reader(*this).read_tag() == tag; }

Bytes Reader::contents(Tag tag) {
    if (read_tag() != tag) fail();
    return in_.bytes(read_length());
}

Reader Reader::open(Tag tag) {
    Reader element(contents(tag));
    // Without this, a failed read would look like a valid empty element.
    if (!ok()) element.fail();
    return element;
}

// Asks for both, since at_end is also true after an error.
void Reader::close(const Reader& element) {
    if (!element.ok() || !element.at_end()) fail();
}

std::int64_t Reader::integer() {
    const Bytes bytes = contents(kInteger);
    if (bytes.empty() || bytes.size() > kLongestNumber) fail();
    // Comes before front(), which needs at least one byte.
    if (!ok()) return 0;
    // Starting from all ones extends the sign: FF 7F becomes -129.
    std::uint64_t value = bytes.front() & 0x80 ? UINT64_MAX : 0;
    for (const std::uint8_t byte : bytes) value = value << 8 | byte;
    return value;
}

// The number zero comes back empty, as does a failed read; ok() tells them apart.
Bytes Reader::unsigned_integer() {
    const Bytes bytes = contents(kInteger);
    return !bytes.empty() && bytes.front() == 0 ? bytes.subspan(1) : bytes;
}

BitString Reader::bit_string() {
    ByteReader string(contents(kBitString));
    // The first content byte counts the unused bits at the end. Empty contents lack it, and that
    // error has to be handed on from this local reader.
    const BitString bits{string.u8(), string.rest()};
    if (!string.ok()) fail();
    return bits;
}

void Reader::skip_null() { close(open(kNull)); }

// The 2 are the tag and the first length byte: 200 bytes of contents take 2 + 1 + 200 = 203. One
// tag byte is enough because add refuses numbers from 31 up.
std::size_t Writer::Element::encoded_length() const { return 2 + long_form_bytes(length) + length; }

void Writer::fail(Error error) {
    if (error_ == kNone) error_ = error;
}

void Writer::add(Tag tag, bool has_first_byte, std::uint8_t first_byte, Bytes data) {
    if (tag.number >= kNumberMask) return fail(kBadArgument);
    if (count_ == std::size(elements_)) return fail(kNoRoom);
    elements_[count_++] = {tag,        depth_, has_first_byte,
                           first_byte, data,   has_first_byte + data.size()};
}

void Writer::add(Tag tag, Bytes contents) { add(tag, false, 0, contents); }

// The sequence is listed at the outer depth with length 0, and what is added next lies one deeper.
void Writer::open_sequence() {
    add(kSequence);
    ++depth_;
}

void Writer::close_sequence() {
    if (depth_ == 0) fail(kBadArgument);
    // After an error the sequence itself may be missing from the list, and the walk below would
    // run past its start.
    if (error_ != kNone) return;
    std::size_t length = 0;
    Element* element = &elements_[count_ - 1];
    // Walks back to the sequence, which lies one level higher. Only direct children count, as a
    // nested sequence's length already includes its own. An integer of 3 bytes and a null give 5 +
    // 2 = 7.
    for (; element->depth >= depth_; --element) {
        if (element->depth == depth_) length += element->encoded_length();
    }
    element->length = length;
    --depth_;
}

void Writer::add_unsigned_integer(Bytes number) {
    number = without_leading_zeros(number);
    // A leading zero keeps the number from reading as negative: 80 becomes 00 80, while 7F stays.
    // Zero itself, empty by now, becomes a single 00.
    add(kInteger, number.empty() || number.front() & 0x80, 0, number);
}

void Writer::add_bit_string(BitString bits) {
    // Unused bits must be zero: a last byte of A0 ends in five zeros and allows up to 5. The FF
    // for an empty string allows none.
    const std::uint8_t last = bits.bytes.empty() ? 0xFF : bits.bytes.back();
    if (bits.unused_bits > 7 || std::countr_zero(last) < bits.unused_bits)
        return fail(kBadArgument);
    add(kBitString, true, bits.unused_bits, bits.bytes);
}

Writer::Error Writer::serialise(MutableBytes out, std::size_t* length) const {
    if (error_ != kNone) return error_;
    if (depth_ != 0) return kBadArgument;
    *length = 0;
    ByteWriter writer(out);
    for (const Element& element : std::span(elements_, count_)) {
        // Only the outermost elements count, as their lengths include the nested ones.
        if (element.depth == 0) *length += element.encoded_length();
        writer.u8(element.tag.form | element.tag.number);
        const std::size_t count = long_form_bytes(element.length);
        writer.u8(count == 0 ? element.length : kMoreFollows | count);
        // Most significant byte first: 267 is written as 82 01 0B.
        for (std::size_t i = count; i-- > 0;) writer.u8(element.length >> 8 * i);
        if (element.has_first_byte) writer.u8(element.first_byte);
        writer.bytes(element.data);
    }
    // A null buffer is a request for the length, so failed writes do not matter. If a real buffer
    // is too short, the needed length has still been set.
    return out.data() == nullptr || writer.ok() ? kNone : kBadArgument;
}

}  // namespace km::der
