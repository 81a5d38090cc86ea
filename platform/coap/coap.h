// CoAP messages (RFC 7252, with Observe and blocks) to and from bytes, for the LwM2M agent.
//
//     Message request{.type = kConfirmable, .code = kPost, .id = 7};
//     request.uri_path = "rd";
//     const std::size_t length = serialise(request, buffer);
//
// A message owns nothing but its token: texts and payload stay where they are.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "platform/coap/codes.h"

namespace coap_kit {

using Bytes = std::span<const std::uint8_t>;

inline constexpr std::size_t kHeaderSize = 4;

using coap_codes::Code, coap_codes::Type;
using enum coap_codes::Code;
using enum coap_codes::Type;

class Token {
  public:
    static constexpr std::size_t kLongest = 8;

    Token() = default;
    explicit Token(Bytes bytes) : length_(std::min(bytes.size(), kLongest)) {
        std::copy_n(bytes.begin(), length_, bytes_.begin());
    }
    Bytes bytes() const { return Bytes(bytes_).first(length_); }
    std::uint8_t operator[](std::size_t index) const { return bytes_[index]; }  // zeros follow it
    bool operator==(const Token&) const = default;

  private:
    std::array<std::uint8_t, kLongest> bytes_ = {};
    std::uint8_t length_ = 0;
};

struct Block {
    std::uint32_t number;
    bool has_more;
    std::uint16_t size;  // a power of two, 16 to 1024

    std::uint32_t offset() const { return number * size; }
    bool operator==(const Block&) const = default;
};

struct Message {
    Type type = kConfirmable;
    std::uint8_t code = kEmpty;
    std::uint16_t id = 0;
    Token token = {};

    // All options of a kind are one text, "3/0/1" or "ep=a&lt=60"; an empty one is none. Empty
    // pieces, as before a leading "/", are not sent.
    std::string_view uri_path = {};
    std::string_view uri_query = {};
    std::string_view location_path = {};
    std::string_view location_query = {};
    std::optional<std::uint32_t> etag = {};     // only sent; not 0
    std::optional<std::uint32_t> observe = {};  // 24 bits
    std::optional<std::uint16_t> content_format = {};
    std::optional<std::uint16_t> accept = {};
    std::optional<Block> block1 = {};
    std::optional<Block> block2 = {};

    Bytes payload = {};
    bool no_response = false;  // marks a response that is not to be sent

    bool is_request() const { return code >= kGet && code <= kDelete; }
};

struct Status {
    std::uint8_t code = 0;  // else the `Code` to answer with
    const char* text = "";
};

// The message points into `bytes`, which are changed where texts are joined. After a failure it has
// what stood before the fault.
[[nodiscard]] Status parse(std::span<std::uint8_t> bytes, Message* message);

// Answers the length. 0: it does not fit, or a piece of a text has more than 255 bytes.
[[nodiscard]] std::size_t serialise(const Message& message, std::span<std::uint8_t> buffer);
std::size_t room_for(const Message& message);  // enough for that

}  // namespace coap_kit
