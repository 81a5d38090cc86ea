// How a service is described. One header a service: its messages, then the list of its message ids.
//
//     PCX_GROUP(dms_image_version,
//         u32(type),
//         text(version, 128))
//
//     PCX_MESSAGE(dms_software_versions_resp,
//         result(),
//         required(0x01, text(first, 256)),
//         optional(0x10, text(second, 256)),
//         optional(0x11, list(images, dms_image_version, 30)),
//         reserved(52))
//
// makes the plain structures that everybody fills and reads
//
//     struct dms_software_versions_resp {
//         std::uint32_t result, error;
//         char first[257];
//         std::uint8_t second_present;
//         char second[257];
//         std::uint8_t images_present;
//         std::uint32_t images_count;
//         dms_image_version images[30];
//         std::uint8_t reserved[52];
//     };
//
// and the table that drives the coding. What an element or a group holds:
//
//     u8 u16 u32 u64 i8 i16 i32 i64 f32 f64 (name)
//     group(name, TYPE)         one PCX_GROUP
//     text(name, MOST)          at most MOST characters; in memory with a NUL behind them
//     bytes(name, MOST)         at most MOST bytes, `name_count` of them
//     list(name, TYPE, MOST)    the same of numbers, groups or pcx_text<N>
//     array(name, TYPE, COUNT)  always COUNT of them; characters are padded with NUL
//     counted(name, FIELD, MOST)  bytes whose number is an earlier u32 field of the same group
//     reserved(N)               N bytes of the structure that are not on the wire, at its end
//
// The list binds ids to structures. A third argument is the structure's size where one is given;
// the compiler refuses another and tells the real one: `reserved` fills the difference. Without a
// structure a request has no elements and a response only its result.
//
//     enum dms_message_id : std::uint16_t { kDmsGetSoftwareVersions = 81 };
//     inline constexpr pcx_idl::Message kDmsMessages[] = {
//         pcx_idl::request<kDmsGetSoftwareVersions>(),
//         pcx_idl::response<kDmsGetSoftwareVersions, dms_software_versions_resp, 4660>(),
//     };
//     PCX_SERVICE(kDmsService, pcx_dms_get_service_object, 2, 1, 70, 6, kDmsMessages)
//
// Put `// clang-format off` above the messages: one item a line reads best. Of a compiler's long
// complaint the first line tells the fault; the rest retraces these macros. A member cannot have
// the name of its type.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

#include "platform/modem/idl/idl.h"

template <std::size_t Most>
using pcx_text = char[Most + 1];

namespace pcx_idl {

enum class Presence : std::uint8_t { kInGroup, kResult, kRequired, kOptional };
enum class Value : std::uint8_t { kNumber, kText, kGroup };
enum class Count : std::uint8_t {
    kFixed,    // `most` of them
    kWritten,  // a count stands before them
    kRest,     // as many as the element holds; in a group as above
    kInField,  // an earlier field tells
};

struct Field {
    Presence presence = Presence::kInGroup;
    std::uint8_t tag = 0;
    Value value = Value::kNumber;
    Count count = Count::kFixed;
    std::uint32_t present_at = 0;  // offsets in the structure
    std::uint32_t count_at = 0;
    std::uint32_t at = 0;
    std::uint32_t size = 0;  // of one value in memory
    std::uint32_t most = 1;
    std::span<const Field> group = {};
};

template <class Structure>
inline constexpr auto kFields = Structure::pcx_fields();

// True when a group lies in memory as it goes on the wire: numbers without a gap.
constexpr bool is_plain(std::span<const Field> group, std::size_t size) {
    std::size_t end = 0;
    for (const Field& field : group) {
        if (field.value != Value::kNumber || field.count != Count::kFixed || field.at != end) {
            return false;
        }
        end += field.size * field.most;
    }
    return end == size;
}

// A member that holds one value or an array of them.
template <class Member>
constexpr Field field(std::size_t at, Count count = Count::kFixed, std::size_t count_at = 0) {
    using One = std::remove_extent_t<Member>;
    Field field;
    field.count = count;
    field.count_at = static_cast<std::uint32_t>(count_at);
    field.at = static_cast<std::uint32_t>(at);
    field.size = sizeof(One);
    field.most = sizeof(Member) / sizeof(One);
    if constexpr (std::is_array_v<One>) {
        field.value = Value::kText;
    } else if constexpr (std::is_class_v<One>) {
        if (is_plain(kFields<One>, sizeof(One))) return field;  // copied whole, like a number
        field.value = Value::kGroup;
        field.group = kFields<One>;
    }
    return field;
}

// Element 02 of a response: the first two words of its structure.
inline constexpr Field kResult{.presence = Presence::kResult, .tag = 0x02, .size = 4, .most = 2};

// Reserved bytes of a group.
inline constexpr Field kNothing{.most = 0};

constexpr Field element(Presence presence, std::uint8_t tag, std::size_t present_at, Field field) {
    field.presence = presence;
    field.tag = tag;
    field.present_at = static_cast<std::uint32_t>(present_at);
    return field;
}

struct Message {
    std::uint16_t id;
    pcx_message_kind kind;
    std::uint32_t size;
    std::span<const Field> fields;
};

struct Service {
    std::uint32_t id;
    std::uint32_t major, minor, library;
    std::span<const Message> messages;

    const Message* find(std::uint32_t kind, std::uint32_t message) const;
};

template <std::uint16_t Id, pcx_message_kind Kind, class Structure, std::size_t Size>
constexpr Message message() {
    if constexpr (std::is_void_v<Structure>) {
        static_assert(Size == 0);
        return {Id, Kind, 0, {}};
    } else {
        static_assert(Size == 0 || Size == sizeof(Structure), "add or change reserved(N)");
        static_assert(kFields<Structure>.size() <= 64);
        return {Id, Kind, sizeof(Structure), kFields<Structure>};
    }
}

}  // namespace pcx_idl

// ---- The words of a description. Each gives: name, form, type, number.

#define PCX_WORD_u8(name) name, one, std::uint8_t, 1
#define PCX_WORD_u16(name) name, one, std::uint16_t, 1
#define PCX_WORD_u32(name) name, one, std::uint32_t, 1
#define PCX_WORD_u64(name) name, one, alignas(8) std::uint64_t, 1
#define PCX_WORD_i8(name) name, one, std::int8_t, 1
#define PCX_WORD_i16(name) name, one, std::int16_t, 1
#define PCX_WORD_i32(name) name, one, std::int32_t, 1
#define PCX_WORD_i64(name) name, one, alignas(8) std::int64_t, 1
#define PCX_WORD_f32(name) name, one, float, 1
#define PCX_WORD_f64(name) name, one, alignas(8) double, 1
#define PCX_WORD_group(name, type) name, one, type, 1
#define PCX_WORD_text(name, most) name, text, char, most
#define PCX_WORD_bytes(name, most) name, bytes, std::uint8_t, most
#define PCX_WORD_list(name, type, most) name, list, type, most
#define PCX_WORD_array(name, type, count) name, array, type, count
#define PCX_WORD_counted(name, by, most) name, counted, by, most
#define PCX_WORD_reserved(size) reserved, reserved, std::uint8_t, size

#define PCX_DECLARE(...) PCX_DECLARE_(__VA_ARGS__)
#define PCX_DECLARE_(name, form, type, number) PCX_DECLARE_##form(name, type, number)
#define PCX_DECLARE_one(name, type, number) type name;
#define PCX_DECLARE_array(name, type, number) type name[number];
#define PCX_DECLARE_text(name, type, number) type name[number + 1];
#define PCX_DECLARE_list(name, type, number) \
    std::uint32_t name##_count;              \
    type name[number];
#define PCX_DECLARE_bytes(name, type, number) PCX_DECLARE_list(name, type, number)
#define PCX_DECLARE_counted(name, by, number) std::uint8_t name[number];
#define PCX_DECLARE_reserved(name, type, number) type name[number];

#define PCX_FIELD(...) PCX_FIELD_(__VA_ARGS__)
#define PCX_FIELD_(name, form, type, number) PCX_FIELD_##form(name, type)
#define PCX_FIELD_one(name, type) pcx_idl::field<decltype(Self::name)>(offsetof(Self, name))
#define PCX_FIELD_array(name, type) PCX_FIELD_one(name, type)
#define PCX_FIELD_text(name, type) pcx_idl::field<decltype(Self::name)[1]>(offsetof(Self, name))
#define PCX_FIELD_many(name, count, counter)                                          \
    pcx_idl::field<decltype(Self::name)>(offsetof(Self, name), pcx_idl::Count::count, \
                                         offsetof(Self, counter))
#define PCX_FIELD_list(name, type) PCX_FIELD_many(name, kWritten, name##_count)
#define PCX_FIELD_bytes(name, type) PCX_FIELD_many(name, kRest, name##_count)
#define PCX_FIELD_counted(name, by) PCX_FIELD_many(name, kInField, by)
#define PCX_FIELD_reserved(name, type) pcx_idl::kNothing

#define PCX_NAME(...) PCX_NAME_(__VA_ARGS__)
#define PCX_NAME_(name, form, type, number) name
#define PCX_PRESENT(name) PCX_PRESENT_(name)
#define PCX_PRESENT_(name) name##_present

// ---- Items: first as members of the structure, then as rows of its table.

#define PCX_GROUP_MEMBER(word) PCX_DECLARE(PCX_WORD_##word)
#define PCX_GROUP_ROW(word) PCX_FIELD(PCX_WORD_##word),

#define PCX_MEMBER(item) PCX_MEMBER_##item
#define PCX_MEMBER_result() std::uint32_t result, error;
#define PCX_MEMBER_required(tag, word) PCX_DECLARE(PCX_WORD_##word)
#define PCX_MEMBER_optional(tag, word)                   \
    std::uint8_t PCX_PRESENT(PCX_NAME(PCX_WORD_##word)); \
    PCX_DECLARE(PCX_WORD_##word)
#define PCX_MEMBER_reserved(size) std::uint8_t reserved[size];

#define PCX_ROW(item) PCX_ROW_##item
#define PCX_ROW_result() pcx_idl::kResult,
#define PCX_ROW_required(tag, word) \
    pcx_idl::element(pcx_idl::Presence::kRequired, tag, 0, PCX_FIELD(PCX_WORD_##word)),
#define PCX_ROW_optional(tag, word)                                          \
    pcx_idl::element(pcx_idl::Presence::kOptional, tag,                      \
                     offsetof(Self, PCX_PRESENT(PCX_NAME(PCX_WORD_##word))), \
                     PCX_FIELD(PCX_WORD_##word)),
#define PCX_ROW_reserved(size)

// ---- `does(item)` for every item

#define PCX_EACH(does, ...) PCX_AGAIN4(PCX_STEP(does, __VA_ARGS__))
#define PCX_STEP(does, item, ...) \
    does(item) __VA_OPT__(PCX_NEXT PCX_NO_ARGUMENTS(does, __VA_ARGS__))
#define PCX_NEXT() PCX_STEP
#define PCX_NO_ARGUMENTS ()
#define PCX_AGAIN4(...) PCX_AGAIN3(PCX_AGAIN3(PCX_AGAIN3(PCX_AGAIN3(__VA_ARGS__))))
#define PCX_AGAIN3(...) PCX_AGAIN2(PCX_AGAIN2(PCX_AGAIN2(PCX_AGAIN2(__VA_ARGS__))))
#define PCX_AGAIN2(...) PCX_AGAIN1(PCX_AGAIN1(PCX_AGAIN1(PCX_AGAIN1(__VA_ARGS__))))
#define PCX_AGAIN1(...) __VA_ARGS__

#define PCX_STRUCTURE(name, member, row, ...)              \
    struct name {                                          \
        PCX_EACH(member, __VA_ARGS__)                      \
        static constexpr auto pcx_fields() {               \
            using Self [[maybe_unused]] = name;            \
            return std::array{PCX_EACH(row, __VA_ARGS__)}; \
        }                                                  \
    };
#define PCX_GROUP(name, ...) PCX_STRUCTURE(name, PCX_GROUP_MEMBER, PCX_GROUP_ROW, __VA_ARGS__)
#define PCX_MESSAGE(name, ...) PCX_STRUCTURE(name, PCX_MEMBER, PCX_ROW, __VA_ARGS__)

// Defines the service's object and its getter, which gives null for another version.
#define PCX_SERVICE(object, getter, id, major, minor, library, messages)                     \
    inline constexpr pcx_idl::Service getter##_service{id, major, minor, library, messages}; \
    inline constexpr pcx_service_object object = &getter##_service;                          \
    inline pcx_service_object getter(std::uint32_t asked_major, std::uint32_t asked_minor,   \
                                     std::uint32_t asked_library) {                          \
        const bool same =                                                                    \
            asked_major == major && asked_minor == minor && asked_library == library;        \
        return same ? object : nullptr;                                                      \
    }

// A response that holds nothing but its result.
PCX_MESSAGE(pcx_result_resp, result())

namespace pcx_idl {

template <std::uint16_t Id, class Structure = void, std::size_t Size = 0>
constexpr Message request() {
    return message<Id, kPcxRequest, Structure, Size>();
}
template <std::uint16_t Id, class Structure = pcx_result_resp, std::size_t Size = 0>
constexpr Message response() {
    return message<Id, kPcxResponse, Structure, Size>();
}
template <std::uint16_t Id, class Structure = void, std::size_t Size = 0>
constexpr Message indication() {
    return message<Id, kPcxIndication, Structure, Size>();
}

}  // namespace pcx_idl
