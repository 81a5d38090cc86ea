// A CoAP message as a record, and its bytes (RFC 7252, with Observe of RFC 7641 and the blocks of
// RFC 7959). Modules read the record, so its layout is fixed; the calls are the firmware's.
//
// A record owns its three lists and its payload. One that was parsed leads a block of its own, in
// which a copy of its datagram follows; its texts and its payload point there. Calls that allocate
// or free take the `coap::Memory` in which all that lies.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "dataservices/iot_app/coap/memory.h"
#include "platform/coap/codes.h"

namespace coap {

using coap_codes::Code, coap_codes::Option, coap_codes::Type;
using enum coap_codes::Code;
using enum coap_codes::Option;
using enum coap_codes::Type;
inline constexpr Code kOutOfMemory{192};  // never on the wire
enum : std::uint16_t { kToken = 19 };     // likewise: only its presence bit is used

constexpr bool is_request(std::uint8_t code) { return code != kEmpty && code >> 5 == 0; }
constexpr bool is_response(std::uint8_t code) { return code >> 5 != 0; }

inline constexpr std::uint32_t kHeaderSize = 4;
inline constexpr std::uint32_t kLongestToken = 8;        // also of an ETag
inline constexpr std::uint32_t kLongestDatagram = 1152;  // that a peer must take
inline constexpr std::uint32_t kLongestReceived = 2048;  // more than a link carries at once
inline constexpr std::uint32_t kDefaultMaxAgeSeconds = 60;

// A token or an ETag.
struct Tag {
    std::string_view view() const {
        return {reinterpret_cast<const char*>(bytes),
                length < kLongestToken ? length : kLongestToken};
    }

    std::uint8_t length;
    std::uint8_t bytes[kLongestToken];
};

struct Text {
    std::string_view view() const { return {text, length}; }

    std::uint32_t length;
    const char* text;  // not terminated, and not the record's to free
};

}  // namespace coap

// A segment of a path, or an item of a query.
struct coap_option_node {
    std::string_view view() const { return {text, length}; }

    coap_option_node* next;
    std::uint8_t borrowed;  // node and text lie in the message's copy of its datagram
    std::uint8_t length;
    const char* text;  // not terminated
};
static_assert(sizeof(coap_option_node) == 12);

struct coap_block {
    std::uint32_t number;
    std::uint8_t more;
    std::uint16_t size;    // in bytes
    std::uint32_t offset;  // number times size
};
static_assert(sizeof(coap_block) == 12);

struct coap_message {
    bool has(coap::Option option) const { return (present[option / 8] >> option % 8 & 1) != 0; }
    bool is_parsed() const { return datagram_length != 0; }

    std::uint8_t* buffer;  // the copy of its datagram, or where it was serialised to
    std::uint8_t version;
    std::uint8_t type;
    std::uint8_t code;
    std::uint16_t id;
    std::uint8_t present[8];  // a bit for each of the options 0 to 63
    std::uint16_t content_format;
    std::uint32_t max_age;
    coap::Text proxy_uri;
    coap::Tag etag;
    coap::Text uri_host;
    coap_option_node* location_path;
    std::uint32_t uri_port;
    coap::Text location_query;  // its items, joined with '&'
    coap_option_node* uri_path;
    std::uint32_t observe;
    coap::Tag token;
    std::uint8_t accept_count;
    std::uint16_t accept[2];
    coap::Tag if_match;
    coap_block block2, block1;
    std::uint32_t size2, size1;
    coap_option_node* uri_query;
    std::uint8_t if_none_match;
    std::uint16_t payload_length;
    const std::uint8_t* payload;
    std::uint32_t datagram_length;  // 0 unless it was parsed
};
static_assert(sizeof(coap_message) == 148 && offsetof(coap_message, etag) == 32 &&
              offsetof(coap_message, token) == 76 && offsetof(coap_message, if_match) == 90 &&
              offsetof(coap_message, block2) == 100 && offsetof(coap_message, payload) == 140);

void coap_message_init(coap_message* message, std::uint8_t type, std::uint8_t code,
                       std::uint16_t id);

// ---- Setters answer the stored length or 1. With 0 they have refused, and changed nothing.

int coap_set_code(coap_message* message, std::uint8_t code);
int coap_set_content_format(coap_message* message, std::uint16_t format);
int coap_set_max_age(coap_message* message, std::uint32_t seconds);
int coap_set_observe(coap_message* message, std::uint32_t number);  // its low 24 bits
int coap_set_size1(coap_message* message, std::uint32_t size);
int coap_set_size2(coap_message* message, std::uint32_t size);
int coap_set_if_none_match(coap_message* message);
int coap_set_accept(coap_message* message, std::uint16_t format);  // adds one of at most two
// The size is 16 to 1024, the number has 20 bits.
int coap_set_block1(coap_message* message, std::uint32_t number, bool more, std::uint16_t size);
int coap_set_block2(coap_message* message, std::uint32_t number, bool more, std::uint16_t size);
// They keep eight bytes.
int coap_set_token(coap_message* message, const void* bytes, std::size_t length);
int coap_set_etag(coap_message* message, const void* bytes, std::size_t length);
int coap_set_if_match(coap_message* message, const void* bytes, std::size_t length);
// They copy nothing.
int coap_set_uri_host(coap_message* message, std::string_view host);
int coap_set_proxy_uri(coap_message* message, std::string_view uri);
int coap_set_location_query(coap_message* message, std::string_view query);
int coap_set_payload(coap_message* message, const void* bytes, std::uint16_t length);
// They replace the list by copies of the text's parts, behind one leading '/' or '?', and answer
// the text's length. A part has at most 255 characters.
int coap_set_uri_path(coap_message* message, std::string_view path, const coap::Memory& = {});
int coap_set_location_path(coap_message* message, std::string_view path, const coap::Memory& = {});
int coap_set_uri_query(coap_message* message, std::string_view query, const coap::Memory& = {});

// ---- Getters answer the length, the count or 1, and 0 when the option is absent.

int coap_get_content_format(const coap_message* message);                   // the format, or -1
int coap_get_max_age(const coap_message* message, std::uint32_t* seconds);  // absent: 60
int coap_get_observe(const coap_message* message, std::uint32_t* number);
int coap_get_size1(const coap_message* message, std::uint32_t* size);
int coap_get_size2(const coap_message* message, std::uint32_t* size);
int coap_get_if_none_match(const coap_message* message);
int coap_get_accept(const coap_message* message, const std::uint16_t** formats);
int coap_get_block1(const coap_message* message, coap_block* block);
int coap_get_block2(const coap_message* message, coap_block* block);
int coap_get_token(const coap_message* message, const std::uint8_t** bytes);
int coap_get_etag(const coap_message* message, const std::uint8_t** bytes);
int coap_get_if_match(const coap_message* message, const std::uint8_t** bytes);
int coap_get_uri_host(const coap_message* message, const char** host);
int coap_get_proxy_uri(const coap_message* message, const char** uri);
int coap_get_location_query(const coap_message* message, const char** query);
int coap_get_payload(const coap_message* message, const std::uint8_t** bytes);
// Of the first item "name=value" of the Uri-Query.
int coap_get_query_variable(const coap_message* message, std::string_view name, const char** value);

// A new terminated text in the heap, with a '/' before each segment. Null on failure.
char* coap_path_text(const coap_option_node* segments, const coap::Memory& = {});

// ---- Bytes

// 0, or the code of the error response, whose text goes to `error`; the record then has its type
// and id and owns nothing. The datagram stays the caller's.
[[nodiscard]] std::uint8_t coap_message_parse(coap_message* message, const void* datagram,
                                              std::size_t length, const coap::Memory& = {},
                                              const char** error = nullptr);
// The same record as it leads the block. Whoever frees it does not release `message`.
coap_message* coap_parsed_record(const coap_message& message);
std::size_t coap_message_size_estimate(const coap_message* message);  // never too small
// The number of bytes; 0 when they do not fit.
std::size_t coap_message_serialize(coap_message* message, std::uint8_t* buffer, std::size_t size);

// ---- Checking and freeing

// Whether the nodes and their texts lie in that memory. It holds until the next kernel call.
bool coap_list_is_sound(const coap_option_node* list, const coap::Memory& memory);
// The same for all that the record owns, and for that and its texts.
bool coap_message_can_be_freed(const coap_message* message, const coap::Memory& memory);
bool coap_message_can_be_sent(const coap_message* message, const coap::Memory& memory);

void coap_free_option_lists(coap_message* message, const coap::Memory& = {});
// Takes a block, or null with 0, for the old payload.
void coap_replace_payload(coap_message* message, const void* block, std::uint16_t length,
                          const coap::Memory& = {});
// All that a record of the caller's owns.
void coap_message_release(coap_message* message, const coap::Memory& = {});
// The same, and the record, which lies in that memory.
void coap_message_free(coap_message* message, const coap::Memory& = {});
