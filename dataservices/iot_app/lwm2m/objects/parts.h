// What objects are made of: the loops over a request's values, the values' decoding, and files of
// records. access_control.cpp is a small object that shows them in use.
#pragma once

#include <initializer_list>
#include <limits>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

#include "dataservices/iot_app/lwm2m/engine/engine.h"

namespace lwm2m_client {

using Ids = std::span<const std::uint16_t>;
using Values = std::span<lwm2m_value>;

lwm2m_object* new_object(std::uint16_t id);  // without callbacks; null without memory

// ---- Reading and discovering. These answer 2.05, or why not.

// Where the caller has asked for no resource in particular, it gets records for `all`.
std::uint8_t ask_for_all(Ids all, int* count, lwm2m_value** values);

// The same, and `fill(lwm2m_value&)` for each until one fails.
template <class Fill>
std::uint8_t read_each(Ids all, int* count, lwm2m_value** values, Fill fill) {
    std::uint8_t result = ask_for_all(all, count, values);
    for (int i = 0; result == coap::kContent && i < *count; ++i) result = fill((*values)[i]);
    return result;
}

std::uint8_t give_int(std::int64_t number, lwm2m_value& value);
std::uint8_t give_bool(bool flag, lwm2m_value& value);
std::uint8_t give_link(std::uint32_t link, lwm2m_value& value);
std::uint8_t give_text(const char* text, lwm2m_value& value);  // null is the empty text
std::uint8_t give_bytes(const void* bytes, std::size_t length, lwm2m_value& value);
std::uint8_t give_dimension(std::size_t count, lwm2m_value& value);  // for a discover

// A multiple resource from the nodes that `has(node)`, each by `give(node, value)`; or only the
// instance that is asked for. 4.04 when there is none.
template <class Node, class Give, class Has>
std::uint8_t give_list(Node* list, std::uint16_t resource_instance, lwm2m_value& value, Give give,
                       Has has) {
    if (resource_instance != kWholeResource) {
        const Node* const node = lwm2m_idlist_find(list, resource_instance);
        return node != nullptr && has(*node) ? give(*node, value) : +coap::kNotFound;
    }
    int count = 0;
    for (const Node& node : each(list)) count += has(node);
    if (count == 0) return coap::kNotFound;
    lwm2m_value* child = value_array_new(count);
    if (child == nullptr) return coap::kInternalError;
    value_set_instances(child, count, &value);
    for (const Node& node : each(list)) {
        if (!has(node)) continue;
        child->id = node.id;
        if (const std::uint8_t result = give(node, *child++); result != coap::kContent)
            return result;
    }
    return coap::kContent;
}

// The same for a list of numbers or texts.
template <class Node>
std::uint8_t give_list(Node* list, std::uint16_t resource_instance, lwm2m_value& value) {
    const auto give = [](const Node& node, lwm2m_value& to) {
        if constexpr (std::is_integral_v<decltype(node.value)>) {
            return give_int(node.value, to);
        } else {
            return give_text(node.value, to);
        }
    };
    return give_list(list, resource_instance, value, give, [](const Node&) { return true; });
}

// ---- Writing. These answer 2.04, or why not, and then leave their target alone.

// What a create answers when its values could not be written.
inline std::uint8_t refusal_of_create(std::uint8_t result) {
    return result == coap::kInternalError ? result : +coap::kBadRequest;
}

// `write(const lwm2m_value&)` for each until one fails. A resource that it does not know, 4.04, is
// passed over among several. `failed_id`, if given, gets the id at which it stopped.
template <class Write>
std::uint8_t write_each(Values values, Write write, std::uint16_t* failed_id = nullptr) {
    for (const lwm2m_value& value : values) {
        const std::uint8_t result = write(value);
        if (result == coap::kChanged || (result == coap::kNotFound && values.size() > 1)) continue;
        if (failed_id != nullptr) *failed_id = value.id;
        return result;
    }
    return coap::kChanged;
}

// The first of the values that is not among `ids`, and the first id that is not among the values.
std::optional<std::uint16_t> first_other(Values values, Ids ids);
std::optional<std::uint16_t> first_missing(Values values, std::initializer_list<std::uint16_t> ids);

// The same as checks that log what is wrong.
bool are_writable(Values values, Ids writable);
bool has_mandatory(Values values, std::initializer_list<std::uint16_t> ids);

// Whether a package's object takes these. A bootstrap may write all, and its first value tells
// whether this was the package's last block.
bool begin_package_write(Values values, Ids writable, bool is_bootstrap);

// The blocks of a package, which come from one server at a time.
class Transfer {
  public:
    // 2.04; 4.08 for a block that does not follow the last one. The first one begins anew.
    std::uint8_t check(const lwm2m_value& block) const;
    void note(const lwm2m_value& block);  // when it has been taken

  private:
    std::uint16_t server_ = 0;
    std::uint32_t next_offset_ = 0;
};

lwm2m_value empty_value(std::uint16_t id);  // of no type

template <class Number>
std::uint8_t take_int(const lwm2m_value& value, Number& to, std::int64_t least = 0,
                      std::int64_t most = std::numeric_limits<Number>::max()) {
    std::int64_t number;
    if (!value_get_int(&value, &number) || number < least || number > most)
        return coap::kBadRequest;
    to = number;
    return coap::kChanged;
}
std::uint8_t take_bool(const lwm2m_value& value, bool& to);

// A string or opaque value without a zero in it.
std::optional<std::string_view> text_of(const lwm2m_value& value);
// One that is shorter than `least`, or does not fit with its terminator, is refused.
std::uint8_t take_text(const lwm2m_value& value, std::span<char> to, std::size_t least = 1);
// A string or opaque value, as far as it fits and has no zero.
std::uint8_t take_cut_text(const lwm2m_value& value, std::span<char> to);
std::uint8_t take_new_text(std::string_view text, char*& to);  // frees the old one

struct ListRules {
    std::uint16_t most_entries;
    std::uint16_t highest_value;
    void (*log_entry)(std::uint16_t value, int index) = nullptr;
};
// From a multiple resource. One entry too many counts as lack of memory, 5.00.
std::uint8_t take_list(const lwm2m_value& value, lwm2m_resinst_u16*& list, bool replaces,
                       const ListRules& rules);

// ---- The carrier's resource of Security and Server

std::uint8_t give_carrier_list(lwm2m_resinst_u16* list, std::uint16_t resource_instance,
                               lwm2m_value& value);
std::uint8_t take_carrier_list(const lwm2m_value& value, std::uint16_t resource_instance,
                               lwm2m_resinst_u16*& list, void (*log_entry)(std::uint16_t, int));
// `all` ends with that resource, which is left out unless there is something to show.
Ids with_carrier_list(Ids all, const lwm2m_resinst_u16* list);

// ---- Records

// For an object with one instance: cleans it, and leaves an empty file so that the next start makes
// none. 2.02, 4.04, or 5.00 with the instance left.
std::uint8_t delete_and_mark(lwm2m_object& object, std::uint16_t instance_id, const char* marker);

// A field of `size` bytes: the text, cut to leave room for its terminator, and zeros.
void put_text(ByteWriter& out, const char* text, std::size_t size);
std::string_view get_text(ByteReader& in, std::size_t size);  // at most `size` - 1 characters
void get_text(ByteReader& in, std::span<char> to);            // from a field of that size

// `count` places of six bytes: used, zero, id, value. Reading fails only without memory.
void put_slots(ByteWriter& out, const lwm2m_resinst_u16* list, std::size_t count);
[[nodiscard]] bool get_slots(ByteReader& in, lwm2m_resinst_u16** list, std::size_t count);

// Where an instance's record lies at its number, one with a high number would make the file take
// the flash of all others.
constexpr bool fits_file(std::uint16_t id, std::size_t record_size) {
    constexpr std::size_t kLongestFile = 4 << 20;
    return (id + 1) * record_size <= kLongestFile;
}

// Whether a stored record's id is that of an instance which is still to be made.
inline bool is_new_id(const lwm2m_object& object, std::uint16_t id) {
    return id != kNoId && object.find(id) == nullptr;
}

// Among records that begin with their instance's id: the place of that instance's, or the one
// behind the last whole record.
template <std::size_t Size>
std::optional<std::uint32_t> find_place(File& file, std::uint16_t id) {
    std::uint8_t record[Size];
    for (std::uint32_t place = 0;; ++place) {
        const File::Read got = file.read(record);
        if (got == File::Read::kFailed) return std::nullopt;
        if (got == File::Read::kEnd || ByteReader(record).le16() == id) return place;
    }
}

// Gives each whole record to `bool load(ByteReader&)`. When that or the file fails, the object is
// emptied and the result is -1.
template <std::size_t Size, class Load>
int load_records(File& file, lwm2m_object& object, Load load) {
    std::uint8_t record[Size];
    File::Read got;
    while ((got = file.read(record)) == File::Read::kWhole) {
        ByteReader in(record);
        if (!load(in)) break;
    }
    if (got == File::Read::kEnd) return 0;
    object.clean(&object);
    return -1;
}

}  // namespace lwm2m_client
