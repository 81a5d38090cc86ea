/*
 * Turns a JSON document into a tree of objects, instances, resources and resource instances.
 * Parsing comes first: it checks the syntax and collects flat entries whose texts are views into
 * the input, so the input must stay in place until the tree is built. Then the base name and an
 * entry's own name are joined to a path, the records along it are found or appended, and the value
 * is converted. While it grows, the tree hangs from a local root, which is cleared on failure; on
 * success the root's array passes to the caller.
 */
#include "dataservices/iot_app/lwm2m/values/json.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <optional>
#include <utility>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/values/inner.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("json");

using namespace values;

namespace {

using Text = std::string_view;

constexpr Text kBlanks = " \t\n\r";
constexpr Text kStructure = "\",:[]{}";
// 21 characters. parse_member compares them with what is left of the document, counted from the e
// of the key.
constexpr std::size_t kShortestEntries = Text(R"(e":[{"n":"0","v":0}]})").size();
// Marks the unused places of a name. As the depth is found by searching for it, a name ends at an
// id of 65535 too.
constexpr std::uint16_t kNoId = 65535;
// Object, instance and resource. A fourth id names an instance of a multiple resource.
constexpr std::size_t kResourceDepth = 3;

// The first `depth` ids count; what stands behind them has no meaning.
struct Path {
    std::array<std::uint16_t, kResourceDepth + 1> ids;
    std::size_t depth;
};

struct Entry {
    enum class Kind : std::uint8_t { kNone, kFalse, kTrue, kNumber, kString, kLink };

    Path name;
    Kind kind;
    Text text;  // in the document, without quotes
};

struct Member {
    Text key;
    Text value;  // with its quotes
};

// Entries stay null until "e" is read. That is how a second "e" is noticed, and how json_decode
// tells a document without entries.
struct Document {
    heap::Ptr<Entry[]> entries;
    std::size_t count = 0;
    std::optional<Text> base_name;
    bool has_base_time = false;
};

// ---- Syntax. What is read is taken from the front of `rest`.

Text take_until(Text& rest, Text ends) {
    const Text taken = rest.substr(0, rest.find_first_of(ends));
    rest.remove_prefix(taken.size());
    return taken;
}

void skip_blanks(Text& rest) {
    // Without any other character the search gives npos, which min turns into the whole length.
    rest.remove_prefix(std::min(rest.find_first_not_of(kBlanks), rest.size()));
}

// Blanks in front are dropped even when the expected text does not follow, so a failed attempt may
// still move `rest`.
bool take(Text& rest, Text expected) {
    skip_blanks(rest);
    if (!rest.starts_with(expected)) return false;
    rest.remove_prefix(expected.size());
    return true;
}

std::optional<Text> unquoted(Text value) {
    if (!value.starts_with('"')) return {};
    // Relies on take_value, which hands out a text starting with a quote only together with its
    // closing one.
    return value.substr(1, value.size() - 2);
}

// Empty when there is none.
Text take_value(Text& rest) {
    skip_blanks(rest);
    if (!rest.starts_with('"')) {
        // A bare value ends at a blank or comma. One that would start with a structural character
        // counts as missing.
        return rest.find_first_of(kStructure) == 0 ? "" : take_until(rest, " \t\n\r,");
    }
    for (std::size_t end = 1; end < rest.size(); ++end) {
        // A quote right behind a backslash belongs to the text and does not end it.
        if (rest[end] != '"' || rest[end - 1] == '\\') continue;
        // exchange moves `rest` behind the closing quote and yields the old view, from which the
        // value is cut. With "a",1 in `rest`, end is 2 and the value has 3 characters, both quotes
        // included.
        return std::exchange(rest, rest.substr(end + 1)).substr(0, end + 1);
    }
    return "";
}

// Leaves `rest` empty, or at the comma behind the member.
std::optional<Member> json_split_member(Text& rest) {
    if (!take(rest, "\"")) return {};
    const Text key = take_until(rest, "\"");
    if (!take(rest, "\"") || !take(rest, ":")) return {};
    const Text value = take_value(rest);
    skip_blanks(rest);
    // Anything but a comma behind the value is an error here, so the callers' loops can stop at a
    // missing comma without checking for leftovers.
    if (value.empty() || !(rest.empty() || rest.starts_with(','))) return {};
    return Member{key, value};
}

// Reads one to four ids parted by slashes, with one optional slash in front. "/3/0/1" fills three
// places and leaves the fourth as the caller set it; a fifth id makes the loop run out and the
// name fail.
bool parse_name(Text name, Path& path) {
    if (name.starts_with('/')) name.remove_prefix(1);
    if (name.empty()) return false;
    for (std::uint16_t& id : path.ids) {
        const Text digits = take_until(name, "/");
        id = 0;
        const auto [end, error] = std::from_chars(digits.begin(), digits.end(), id);
        // A stray character stops from_chars before the end, and 65536 is out of range for 16
        // bits. An empty part passes as 0, because its error is a different one.
        if (end != digits.end() || error == std::errc::result_out_of_range) return false;
        if (name.empty()) return true;
        name.remove_prefix(1);
    }
    return false;
}

bool parse_value(const Member& member, Entry& entry) {
    using enum Entry::Kind;
    // An entry has one value: a second one is refused, whatever its key.
    if (entry.kind != kNone) return false;
    const std::optional<Text> inside = unquoted(member.value);
    if (member.key == "v") {
        entry.kind = kNumber;
    } else if (member.key == "bv") {
        // A beginning of the word is enough, so t and tr count as true. The value is not empty
        // here, since json_split_member refuses that, and no beginning fits both words.
        if (Text("true").starts_with(member.value)) entry.kind = kTrue;
        if (Text("false").starts_with(member.value)) entry.kind = kFalse;
    } else if (member.key == "sv" && inside) {
        entry.kind = kString;
    } else if (member.key == "ov" && inside && inside->find(':') != Text::npos) {
        entry.kind = kLink;
    } else if (member.key == "ov") {
        LWM2M_LOG(ERROR, "Invalid object link format - expected 65535:65535");
    }
    // A number keeps the raw text of the member, while strings and links lose their quotes. For
    // true and false the kind says it all.
    entry.text = entry.kind == kNumber ? member.value : inside.value_or("");
    return entry.kind != kNone;
}

// `rest` is what stands between the braces.
bool json_parse_record(Text rest, Entry& entry) {
    entry = {{{kNoId, kNoId, kNoId, kNoId}, 0}, Entry::Kind::kNone, {}};
    Path& name = entry.name;
    bool is_named = false;
    do {
        const auto member = json_split_member(rest);
        if (!member) return false;
        if (member->key == "n") {
            const auto text = unquoted(member->value);
            if (std::exchange(is_named, true) || !text || !parse_name(*text, name)) return false;
        } else if (member->key != "t" && !parse_value(*member, entry)) {
            return false;
        }
    } while (take(rest, ","));
    // The index of the first unused place is the depth: 3, 0, 65535, 65535 gives 2. Without a name
    // it is 0, and with four ids the search ends behind the array, which gives 4.
    name.depth = std::ranges::find(name.ids, kNoId) - name.ids.begin();
    return entry.kind != Entry::Kind::kNone;
}

std::optional<Text> take_record(Text& rest) {
    if (!take(rest, "{")) return {};
    const Text inside = take_until(rest, "}");
    return take(rest, "}") ? std::optional(inside) : std::nullopt;
}

// From behind the opening bracket; 0 when the array is malformed.
std::size_t json_count_records(Text rest) {
    std::size_t count = 0;
    do {
        if (!take_record(rest)) return 0;
        ++count;
    } while (take(rest, ","));
    return take(rest, "]") ? count : 0;
}

bool parse_entries(Text& rest, Document& document) {
    if (!take(rest, ":") || !take(rest, "[")) return false;
    document.count = json_count_records(rest);
    if (document.count == 0) return false;
    document.entries.reset(static_cast<Entry*>(lwm2m_calloc(document.count, sizeof(Entry))));
    if (!document.entries) return false;
    for (Entry& entry : std::span(document.entries.get(), document.count)) {
        // The optional holds a record, since the counting pass has already taken the same ones
        // from the same text.
        if (!json_parse_record(*take_record(rest), entry)) return false;
        take(rest, ",");
    }
    return take(rest, "]");
}

bool parse_member(Text& rest, Document& document) {
    // Looked for before the text is cut at a comma or brace, because the array contains both.
    if (take(rest, "\"e\"")) {
        // The key has been taken already, so its last two characters are added again: at least 19
        // must follow it.
        const bool has_room = Text("e\"").size() + rest.size() >= kShortestEntries;
        return has_room && !document.entries && parse_entries(rest, document);
    }
    Text text = take_until(rest, ",}");
    // The base time is dropped unread, but may be given once only.
    if (take(text, "\"bt\"")) return !std::exchange(document.has_base_time, true);
    const auto member = json_split_member(text);
    if (!member || member->key != "bn" || document.base_name) return false;
    document.base_name = member->value;
    return true;
}

// What follows the closing brace is not looked at.
bool parse_document(Text rest, Document& document) {
    if (!take(rest, "{")) return false;
    if (take(rest, "}")) return true;
    do {
        if (!parse_member(rest, document)) return false;
    } while (take(rest, ","));
    return take(rest, "}");
}

std::optional<Path> base_path(const std::optional<Text>& base_name) {
    // A missing base name stands for the root, whereas one that is no quoted text leads to
    // failure.
    const std::optional<Text> text = base_name ? unquoted(*base_name) : "/";
    if (text == "/") return Path{};
    lwm2m_uri uri;
    if (!text || uri_from_text(text->data(), text->size(), &uri) == 0 ||
        uri.has(LWM2M_URI_RESOURCE_INSTANCE)) {
        return {};
    }
    // The number of flags set serves as the depth: "/0/1" has an object and an instance and gives
    // 2. The ids behind that are filled from the entry's name or ignored.
    return Path{{uri.object_id, uri.instance_id, uri.resource_id},
                static_cast<std::size_t>(std::popcount(uri.flags))};
}

// ---- The tree

bool set_number(Text text, lwm2m_value& record) {
    // The point alone decides: 5 becomes an integer and 5.0 a float.
    if (text.find('.') == text.npos) {
        record.type = LWM2M_TYPE_INTEGER;
        return utils_parseInt(text.data(), text.size(), &record.value.integer);
    }
    record.type = LWM2M_TYPE_FLOAT;
    return utils_textToFloat(text.data(), text.size(), &record.value.number);
}

bool set_link(Text text, lwm2m_value& record) {
    const std::size_t colon = text.find(':');
    std::uint16_t object, instance;
    if (!read_id(text.substr(0, colon), &object)) {
        LWM2M_LOG(ERROR, "Invalid object ID - expected to be within the range of (0-65535)");
        return false;
    }
    if (!read_id(text.substr(colon + 1), &instance)) {
        LWM2M_LOG(ERROR, "Invalid instance ID - expected to be within the range of (0-65535)");
        return false;
    }
    // Widened before the shift, since a 16-bit id would become a signed int and a large one would
    // overflow it. 3:1 gives 3 * 65536 + 1 = 196609.
    value_set_objlink(std::uint32_t{object} << 16 | instance, &record);
    return true;
}

// A later entry for the same resource replaces the earlier one.
bool json_record_value(const Entry& entry, lwm2m_value& record) {
    value_clear(&record);
    switch (entry.kind) {
        case Entry::Kind::kNumber:
            return set_number(entry.text, record);
        case Entry::Kind::kLink:
            return set_link(entry.text, record);
        case Entry::Kind::kString:
            value_set_text(entry.text.data(), entry.text.size(), &record);
            return record.type != LWM2M_TYPE_UNDEFINED;
        // True and false. An entry without a value does not get here, because json_parse_record
        // refuses it.
        default:
            value_set_bool(entry.kind == Entry::Kind::kTrue, &record);
            return true;
    }
}

lwm2m_value* json_find_child(const lwm2m_value& parent, std::uint16_t id) {
    const auto children = children_of(parent);
    const auto found = std::ranges::find(children, id, &lwm2m_value::id);
    return found != children.end() ? &*found : nullptr;
}

// While the tree is built, an array has room up to the next power of two.
lwm2m_value* json_append_child(lwm2m_value& parent, std::uint16_t id, lwm2m_value_type type) {
    auto& [count, array] = parent.value.children;
    // Full at 0, 1, 2, 4, 8 and so on. With 2 children, bit_ceil(3) gives room for 4, so the
    // fourth needs no new array.
    if (count == 0 || std::has_single_bit(count)) {
        lwm2m_value* const larger = value_array_new(std::bit_ceil(count + 1));
        if (larger == nullptr) return nullptr;
        std::copy_n(array, count, larger);
        // Frees just the old array. What its records point to now belongs to the copies.
        lwm2m_free(std::exchange(array, larger));
    }
    array[count].id = id;
    array[count].type = type;
    return &array[count++];
}

// The record that gets the value of that path.
lwm2m_value* reach(lwm2m_value& root, const Path& path) {
    lwm2m_value* record = &root;
    for (std::size_t depth = 0; depth < kResourceDepth; ++depth) {
        lwm2m_value& parent = *record;
        record = json_find_child(parent, path.ids[depth]);
        if (!record) record = json_append_child(parent, path.ids[depth], utils_depthToType(depth));
        if (!record) return nullptr;
    }
    if (path.depth == kResourceDepth) return record;
    // A resource that is new or has held a single value becomes an empty multiple resource before
    // its first instance is added.
    if (record->type != LWM2M_TYPE_MULTIPLE_RESOURCE) {
        value_clear(record);
        value_set_instances(nullptr, 0, record);
    }
    return json_append_child(*record, path.ids[kResourceDepth], LWM2M_TYPE_UNDEFINED);
}

bool json_build_tree(const Path& base, std::span<const Entry> entries, lwm2m_value& root) {
    for (const Entry& entry : entries) {
        Path path = base;
        path.depth += entry.name.depth;
        // Must come before the copy, which would otherwise run past the four ids. Base "/0/1" with
        // name "0" gives depth 3 and the path 0/1/0.
        if (path.depth < kResourceDepth || path.depth > path.ids.size()) return false;
        std::copy_n(entry.name.ids.begin(), entry.name.depth, path.ids.begin() + base.depth);
        lwm2m_value* const record = reach(root, path);
        if (record == nullptr || !json_record_value(entry, *record)) return false;
    }
    return true;
}

// Gives the arrays' spare room back.
void json_compact_tree(lwm2m_value& record) {
    if (!record.is_container()) return;
    auto& [count, array] = record.value.children;
    // If this fails, the larger array stays in use and the result is still right.
    if (void* exact = heap::realloc(array, count * sizeof *array)) {
        array = static_cast<lwm2m_value*>(exact);
    }
    // Read after the array was stored, because realloc may have moved the children.
    for (lwm2m_value& child : children_of(record)) json_compact_tree(child);
}

}  // namespace

int json_decode(const void* text, std::size_t length, lwm2m_value** out) {
    if (text == nullptr || out == nullptr) return -1;
    *out = nullptr;
    Document document;
    if (!parse_document(text_at(text, length), document)) return -1;
    if (!document.entries) return 0;

    lwm2m_value root{};  // its children are the objects
    // json_compact_tree passes over records that are no containers, so the root needs the type of
    // one.
    root.type = LWM2M_TYPE_OBJECT;
    const auto base = base_path(document.base_name);
    if (!base || !json_build_tree(*base, {document.entries.get(), document.count}, root)) {
        value_clear(&root);
        return -1;
    }
    json_compact_tree(root);
    *out = root.value.children.array;
    return root.value.children.count;
}
