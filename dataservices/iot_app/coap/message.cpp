/*
 * Sets, reads, checks and frees the fields of a CoAP record. An option's setter stores the value
 * and marks its presence bit, and get() goes by that bit, so a stored 0 still counts as present.
 * set_list builds the three lists from nodes in a Memory and free_list gives them back, while
 * texts are only pointed to. A record starts with coap_message_init and ends with
 * coap_message_release, or with coap_message_free if it lies in a Memory itself.
 * coap_list_is_sound and the two checks built on it tell beforehand whether the pointers may be
 * followed.
 */
#include "dataservices/iot_app/coap/message.h"

#include <utility>

#include "core/memory/heap.h"
#include "dataservices/iot_app/coap/options.h"
#include "platform/bytes/bytes.h"

using namespace coap;

namespace {

constexpr std::uint32_t kObserveMask = 0xFFFFFF;
constexpr std::uint32_t kLastBlockNumber = 0xFFFFF;
// An option takes at least one byte on the wire, so a longer list could not fit into a datagram of
// kLongestDatagram bytes.
constexpr unsigned kMostNodes = kLongestDatagram;  // a module's list may be a ring

// The value's type is not deduced, so callers may pass a braced list or a plain 1. The old value
// is overwritten, not freed.
template <typename Field>
int set(coap_message* message, Option option, Field& field, std::type_identity_t<Field> value) {
    field = value;
    mark(*message, option);
    return 1;
}

// Copies at most eight bytes into the record: nine bytes store the first eight and answer 8.
// Unused bytes are zero.
int set_tag(coap_message* message, Option option, Tag& tag, const void* bytes, std::size_t length) {
    if (bytes == nullptr || length == 0) return 0;
    Tag value{static_cast<std::uint8_t>(std::min(length, kLongestToken)), {}};
    std::memcpy(value.bytes, bytes, value.length);
    set(message, option, tag, value);
    return value.length;
}

// An empty text is refused and leaves the old one in place. Otherwise the field points at the
// caller's characters, which must last as long as the record uses them.
int set_text(coap_message* message, Option option, Text& field, std::string_view text) {
    if (!text.empty()) set(message, option, field, {text.size(), text.data()});
    return text.size();
}

int set_block(coap_message* message, Option option, coap_block& block, std::uint32_t number,
              bool more, std::uint16_t size) {
    // These bounds also keep the offset within 32 bits: the largest is 0xFFFFF times 1024, or
    // 1073740800.
    if (size < kSmallestBlock || size > kLargestBlock || number > kLastBlockNumber) return 0;
    return set(message, option, block, {number, more, size, number * size});
}

// Works on a copy of each node, since `next` is still needed once the node is released. A node
// that can't be read ends the walk. Borrowed ones are passed over, as they go with the message's
// own block.
void free_list(const coap_option_node* list, const Memory& memory) {
    for (unsigned count = 0; list != nullptr && count < kMostNodes; ++count) {
        const auto node = memory.read(list);
        if (!node) return;
        if (!node->borrowed) {
            memory.release(node->text);
            memory.release(list);
        }
        list = node->next;
    }
}

// Gives both a node and its text, or neither. An empty part, as in "a//b", gets a null text. The
// length is stored in one byte, so parts_fit must have accepted the text before.
coap_option_node* new_node(std::string_view part, coap_option_node* next, const Memory& memory) {
    const void* const text = part.empty() ? nullptr : memory.allocate(part.size(), part.data());
    if (text == nullptr && !part.empty()) return nullptr;
    coap_option_node* const node = memory.copy_of(coap_option_node{
        next, false, static_cast<std::uint8_t>(part.size()), static_cast<const char*>(text)});
    if (node == nullptr) memory.release(text);
    return node;
}

// From the last part to the first, so that no node is written again once it lies in a module's
// pool.
int set_list(coap_message* message, Option option, coap_option_node*& list, std::string_view text,
             char lead, char separator, const Memory& memory) {
    if (!parts_fit(text, separator)) return 0;
    // Drops one lead: "/a//b/" becomes "a//b/", and below "a//b". The loop then makes b, an empty
    // node and a, each linked in front of the last.
    std::string_view rest = text.substr(text.starts_with(lead));
    // Decided before the trailing separator goes, so that "//" yields one empty segment, but "/"
    // an empty list.
    bool has_more = !rest.empty();
    if (rest.ends_with(separator)) rest.remove_suffix(1);

    coap_option_node* first = nullptr;
    while (has_more) {
        const std::size_t cut = rest.rfind(separator);
        has_more = cut != rest.npos;
        coap_option_node* const node = new_node(rest.substr(has_more ? cut + 1 : 0), first, memory);
        if (node == nullptr) {
            free_list(first, memory);
            return 0;
        }
        first = node;
        rest = rest.substr(0, cut);
    }
    // The old list goes last: a failed allocation above loses nothing, and the text may even point
    // into that list.
    free_list(list, memory);
    set(message, option, list, first);
    return text.size();
}

// When the option is absent, `out` keeps what it had.
template <typename Value>
int get(const coap_message* message, Option option, Value* out, std::type_identity_t<Value> value,
        int result = 1) {
    if (!message->has(option)) return 0;
    *out = value;
    return result;
}

// view() caps the length at eight, so the answer stays within the array whatever the length field
// says.
int get_tag(const coap_message* message, Option option, const Tag& tag, const std::uint8_t** out) {
    return get(message, option, out, tag.bytes, tag.view().size());
}

int get_text(const coap_message* message, Option option, const Text& text, const char** out) {
    return get(message, option, out, text.text, text.length);
}

}  // namespace

// Keeps each part short enough for a node's length field, and the parts to kMostNodes: count is
// 1152 at the 1153rd part, which is refused.
bool coap::parts_fit(std::string_view text, char separator) {
    for (unsigned count = 0; !text.empty(); ++count) {
        if (take_part(text, separator).size() > kLongestSegment || count == kMostNodes)
            return false;
    }
    return true;
}

// Frees nothing, so a record that still owns lists or a payload must go through
// coap_message_release first.
void coap_message_init(coap_message* message, std::uint8_t type, std::uint8_t code,
                       std::uint16_t id) {
    std::memset(message, 0, sizeof *message);
    message->version = kVersion;
    message->type = type;
    message->code = code;
    message->id = id;
}

// ---- Setters

int coap_set_code(coap_message* message, std::uint8_t code) {
    message->code = code;
    return 1;
}

int coap_set_content_format(coap_message* message, std::uint16_t format) {
    return set(message, kContentFormat, message->content_format, format);
}

int coap_set_max_age(coap_message* message, std::uint32_t seconds) {
    return set(message, kMaxAge, message->max_age, seconds);
}

// A larger number wraps instead of being refused: 0x1000001 is stored as 1.
int coap_set_observe(coap_message* message, std::uint32_t number) {
    return set(message, kObserve, message->observe, number & kObserveMask);
}

int coap_set_size1(coap_message* message, std::uint32_t size) {
    return set(message, kSize1, message->size1, size);
}

int coap_set_size2(coap_message* message, std::uint32_t size) {
    return set(message, kSize2, message->size2, size);
}

int coap_set_if_none_match(coap_message* message) {
    return set(message, kIfNoneMatch, message->if_none_match, 1);
}

// accept_count is raised after the format is stored, so it is the index of the next free place.
// The calls answer 1, then 2, then 0.
int coap_set_accept(coap_message* message, std::uint16_t format) {
    if (message->accept_count >= std::size(message->accept)) return 0;
    set(message, kAccept, message->accept[message->accept_count], format);
    return ++message->accept_count;
}

int coap_set_block1(coap_message* message, std::uint32_t number, bool more, std::uint16_t size) {
    return set_block(message, kBlock1, message->block1, number, more, size);
}

int coap_set_block2(coap_message* message, std::uint32_t number, bool more, std::uint16_t size) {
    return set_block(message, kBlock2, message->block2, number, more, size);
}

int coap_set_token(coap_message* message, const void* bytes, std::size_t length) {
    return set_tag(message, Option{kToken}, message->token, bytes, length);
}

int coap_set_etag(coap_message* message, const void* bytes, std::size_t length) {
    return set_tag(message, kEtag, message->etag, bytes, length);
}

// The empty tag is handled here because set_tag refuses a length of 0. It is marked as present and
// answers 1.
int coap_set_if_match(coap_message* message, const void* bytes, std::size_t length) {
    if (length == 0) return set(message, kIfMatch, message->if_match, {});  // any representation
    return set_tag(message, kIfMatch, message->if_match, bytes, length);
}

int coap_set_uri_host(coap_message* message, std::string_view host) {
    return set_text(message, kUriHost, message->uri_host, host);
}

int coap_set_proxy_uri(coap_message* message, std::string_view uri) {
    return set_text(message, kProxyUri, message->proxy_uri, uri);
}

int coap_set_location_query(coap_message* message, std::string_view query) {
    while (query.starts_with('?')) query.remove_prefix(1);
    return set_text(message, kLocationQuery, message->location_query, query);
}

// The old payload is not freed here; coap_replace_payload does that. The new one becomes the
// record's, to be released with it.
int coap_set_payload(coap_message* message, const void* bytes, std::uint16_t length) {
    message->payload = static_cast<const std::uint8_t*>(bytes);
    return message->payload_length = bytes != nullptr ? length : 0;
}

int coap_set_uri_path(coap_message* message, std::string_view path, const Memory& memory) {
    return set_list(message, kUriPath, message->uri_path, path, '/', '/', memory);
}

int coap_set_location_path(coap_message* message, std::string_view path, const Memory& memory) {
    return set_list(message, kLocationPath, message->location_path, path, '/', '/', memory);
}

// "?ep=x&lt=200" gives the nodes "ep=x" and "lt=200".
int coap_set_uri_query(coap_message* message, std::string_view query, const Memory& memory) {
    return set_list(message, kUriQuery, message->uri_query, query, '?', '&', memory);
}

// ---- Getters

int coap_get_content_format(const coap_message* message) {
    return message->has(kContentFormat) ? message->content_format : -1;
}

int coap_get_max_age(const coap_message* message, std::uint32_t* seconds) {
    *seconds = kDefaultMaxAgeSeconds;
    return get(message, kMaxAge, seconds, message->max_age);
}

int coap_get_observe(const coap_message* message, std::uint32_t* number) {
    return get(message, kObserve, number, message->observe);
}

int coap_get_size1(const coap_message* message, std::uint32_t* size) {
    return get(message, kSize1, size, message->size1);
}

int coap_get_size2(const coap_message* message, std::uint32_t* size) {
    return get(message, kSize2, size, message->size2);
}

int coap_get_if_none_match(const coap_message* message) { return message->has(kIfNoneMatch); }

// The count is capped at the array's size, so a caller that walks the formats stays inside the
// record.
int coap_get_accept(const coap_message* message, const std::uint16_t** formats) {
    return get(message, kAccept, formats, message->accept,
               std::min<int>(message->accept_count, std::size(message->accept)));
}

int coap_get_block1(const coap_message* message, coap_block* block) {
    return get(message, kBlock1, block, message->block1);
}

int coap_get_block2(const coap_message* message, coap_block* block) {
    return get(message, kBlock2, block, message->block2);
}

int coap_get_token(const coap_message* message, const std::uint8_t** bytes) {
    return get_tag(message, Option{kToken}, message->token, bytes);
}

int coap_get_etag(const coap_message* message, const std::uint8_t** bytes) {
    return get_tag(message, kEtag, message->etag, bytes);
}

int coap_get_if_match(const coap_message* message, const std::uint8_t** bytes) {
    return get_tag(message, kIfMatch, message->if_match, bytes);
}

int coap_get_uri_host(const coap_message* message, const char** host) {
    return get_text(message, kUriHost, message->uri_host, host);
}

int coap_get_proxy_uri(const coap_message* message, const char** uri) {
    return get_text(message, kProxyUri, message->proxy_uri, uri);
}

int coap_get_location_query(const coap_message* message, const char** query) {
    return get_text(message, kLocationQuery, message->location_query, query);
}

int coap_get_payload(const coap_message* message, const std::uint8_t** bytes) {
    *bytes = message->payload;
    return message->payload_length;
}

// Follows the list without checking it, so its nodes must be readable. The value points into a
// node's text and is not terminated.
int coap_get_query_variable(const coap_message* message, std::string_view name,
                            const char** value) {
    for (const coap_option_node* node = message->uri_query; node != nullptr; node = node->next) {
        for (std::string_view rest = node->view(); !rest.empty();) {
            const std::string_view item = take_part(rest, '&');
            // The '=' must follow the name at once, so "l" does not match "lt=200".
            if (!item.starts_with(name) || !item.substr(name.size()).starts_with('=')) continue;
            *value = item.data() + name.size() + 1;
            return item.size() - name.size() - 1;
        }
    }
    return 0;
}

char* coap_path_text(const coap_option_node* segments, const Memory& memory) {
    if (!coap_list_is_sound(segments, memory)) return nullptr;
    // One byte for the terminator, then a '/' and the text of each segment: "/3/0" takes 1 + 2 + 2
    // = 5.
    std::size_t size = 1;
    for (auto* node = segments; node != nullptr; node = node->next) size += 1 + node->length;
    heap::Ptr<char> text(static_cast<char*>(heap::malloc(size)));
    // Again: the heap may have made this task wait.
    if (!text || !coap_list_is_sound(segments, memory)) return nullptr;

    // The size was counted before the wait and the list may have changed since, so the text is
    // handed out only if ok() confirms the writing.
    ByteWriter out(text.get(), size);
    for (auto* node = segments; node != nullptr; node = node->next) {
        out.u8('/');
        out.text(node->view());
    }
    out.u8('\0');
    return out.ok() ? text.release() : nullptr;
}

// ---- Checking and freeing

bool coap_list_is_sound(const coap_option_node* list, const Memory& memory) {
    for (unsigned count = 0; list != nullptr; list = list->next) {
        // holds() must confirm a node before its text or its `next` is read. A ring is refused at
        // the 1153rd node.
        if (++count > kMostNodes || !memory.holds(list, sizeof *list) ||
            !memory.holds(list->text, list->length)) {
            return false;
        }
    }
    return true;
}

// The texts are left out because the record does not own them.
bool coap_message_can_be_freed(const coap_message* message, const Memory& memory) {
    return coap_list_is_sound(message->uri_path, memory) &&
           coap_list_is_sound(message->uri_query, memory) &&
           coap_list_is_sound(message->location_path, memory) &&
           memory.holds(message->payload, message->payload_length) &&
           memory.holds(message->buffer, message->datagram_length);
}

bool coap_message_can_be_sent(const coap_message* message, const Memory& memory) {
    const auto holds = [&](const Text& text) {
        return text.length <= UINT16_MAX && memory.holds(text.text, text.length);
    };
    return coap_message_can_be_freed(message, memory) && holds(message->uri_host) &&
           holds(message->proxy_uri) && holds(message->location_query);
}

// Each pointer is cleared before its nodes go, so a second call finds nothing to free. The
// presence bits stay set.
void coap_free_option_lists(coap_message* message, const Memory& memory) {
    for (auto* list : {&message->uri_path, &message->uri_query, &message->location_path}) {
        free_list(std::exchange(*list, nullptr), memory);
    }
}

void coap_replace_payload(coap_message* message, const void* block, std::uint16_t length,
                          const Memory& memory) {
    const auto address = [](const void* at) { return reinterpret_cast<std::uintptr_t>(at); };
    // Unsigned, so that one comparison covers both ends. With 20 bytes at 0x1000, a payload at
    // 0x100C has offset 12 and is kept, while one at 0x0F00 wraps to a huge offset and is
    // released. With datagram_length 0 no offset is inside.
    const std::uintptr_t offset = address(message->payload) - address(message->buffer);
    if (offset >= message->datagram_length) memory.release(message->payload);
    coap_set_payload(message, block, length);
}

// The parsed block goes after the lists and the payload, since borrowed nodes are read in it and
// the payload is measured against it. The record ends up empty, with its type, code and id.
void coap_message_release(coap_message* message, const Memory& memory) {
    coap_free_option_lists(message, memory);
    coap_replace_payload(message, nullptr, 0, memory);
    if (message->is_parsed()) memory.release(coap_parsed_record(*message));
    coap_message_init(message, message->type, message->code, message->id);
}

// Works on a copy, so the record itself is never written; if it can't be read, nothing is freed.
// For a parsed one the last release also takes the datagram's copy, which lies in the same block.
void coap_message_free(coap_message* message, const Memory& memory) {
    auto copy = memory.read(message);
    if (!copy) return;
    coap_free_option_lists(&*copy, memory);
    coap_replace_payload(&*copy, nullptr, 0, memory);
    memory.release(message);
}
