#include "m2m/at/lwm2m_client/parameters.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <utility>

#include "core/memory/heap.h"
#include "platform/tls/certificates.h"

namespace lwm2m_at {
namespace {

constexpr std::uint32_t kLongestValue = 8192;

template <class Number, class... Base>
std::optional<Number> whole(std::string_view text, Base... base) {
    Number number;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number, base...);
    return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

std::optional<std::string_view> between(char first, std::string_view text, char last) {
    if (text.size() < 3 || text.size() > kLongestParameter) return std::nullopt;
    if (text.front() != first || text.back() != last) return std::nullopt;
    return text.substr(1, text.size() - 2);
}

int to_opaque(std::string_view quoted, lwm2m_value* out) {
    const std::string_view text = to_text(quoted).value_or("");
    if (!text.starts_with("0x") || text.size() % 2 != 0) return kBadParameter;
    std::uint8_t bytes[kLongestParameter / 2];
    std::size_t count = 0;
    for (std::string_view left = text.substr(2); !left.empty(); left.remove_prefix(2)) {
        const auto byte = whole<std::uint8_t>(left.substr(0, 2), 16);
        if (!byte) return kBadParameter;
        bytes[count++] = *byte;
    }
    value_set_opaque(bytes, count, out);
    tls::wipe(bytes, count);
    return 0;
}

std::optional<std::int32_t> to_integer(std::string_view text) {
    if (text.starts_with('-')) return whole<std::int32_t>(text);
    return to_number(text);
}

std::optional<std::uint32_t> to_link(std::string_view text) {
    std::string_view inside = between('[', text, ']').value_or("");
    const auto object = to_number(take_until(inside, ':'), UINT16_MAX);
    const auto instance = to_number(inside, UINT16_MAX);
    return object && instance ? std::optional(*object << 16 | *instance) : std::nullopt;
}

template <class Parsed, class Set>
int set_from(const std::optional<Parsed>& parsed, Set set, lwm2m_value* out) {
    if (parsed) set(*parsed, out);
    return parsed ? 0 : kBadParameter;
}

int parse_value(std::uint32_t type, std::string_view text, lwm2m_value* out) {
    const auto set_text = [](std::string_view it, lwm2m_value* to) {
        value_set_text(it.data(), it.size(), to);
    };
    switch (type) {
        case LWM2M_TYPE_STRING:
            return set_from(to_text(text), set_text, out);
        case LWM2M_TYPE_OPAQUE:
            return to_opaque(text, out);
        case LWM2M_TYPE_INTEGER:
            return set_from(to_integer(text), value_set_int, out);
        case LWM2M_TYPE_FLOAT:
            return set_from(to_float(text), value_set_float, out);
        case LWM2M_TYPE_BOOLEAN:
            return set_from(to_flag(text), value_set_bool, out);
        case LWM2M_TYPE_OBJECT_LINK:
            return set_from(to_link(text), value_set_objlink, out);
        default:
            return kBadParameter;
    }
}

}  // namespace

std::optional<std::uint32_t> to_number(std::string_view text, std::uint32_t most) {
    const bool is_hex = text.starts_with("0x") || text.starts_with("0X");
    const auto number = whole<std::uint32_t>(text.substr(is_hex ? 2 : 0), is_hex ? 16 : 10);
    return number <= most ? number : std::nullopt;
}

std::optional<bool> to_flag(std::string_view text) {
    return text == "0" || text == "1" ? std::optional(text == "1") : std::nullopt;
}

std::optional<double> to_float(std::string_view text) {
    const auto number = whole<double>(text);
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<std::string_view> to_text(std::string_view quoted) {
    return between('"', quoted, '"');
}

std::optional<lwm2m_uri> to_path(std::string_view quoted) {
    std::string_view text = to_text(quoted).value_or("");
    if (!text.starts_with('/') || text.ends_with('/')) return std::nullopt;
    text.remove_prefix(1);
    lwm2m_uri path{};
    for (std::uint16_t* const id :
         {&path.object_id, &path.instance_id, &path.resource_id, &path.resource_instance_id}) {
        const auto number = whole<std::uint16_t>(take_until(text, '/'));
        if (!number) break;
        *id = *number;
        path.flags = path.flags << 1 | 1;
        if (text.empty()) return path;
    }
    return std::nullopt;
}

int to_value(std::uint32_t type, std::string_view text, lwm2m_value* out) {
    *out = {};
    if (const int error = parse_value(type, text, out)) return error;
    return out->type != LWM2M_TYPE_UNDEFINED ? 0 : kNoMemory;
}

void discard(lwm2m_value& value) {
    if (value.has_buffer() && value.value.buffer.length != 0)
        tls::wipe(value.value.buffer.bytes, value.value.buffer.length);
    value_clear(&value);
}

std::string_view take_until(std::string_view& text, char separator) {
    const std::string_view part = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(part.size() + 1, text.size()));
    return part;
}

int Pieces::add(const lwm2m_uri& path, std::uint32_t type, std::string_view text,
                std::uint32_t remaining) {
    lwm2m_value piece;
    int error = to_value(type, text, &piece);
    if (error == 0 && remaining != 0 && !piece.has_buffer()) error = kBadParameter;
    if (error == 0 && is_open() &&
        (path != path_ || type != value_.type || remaining != remaining_ - 1))
        error = kNoContinuation;
    if (error == 0) error = join(piece);
    discard(piece);
    if (error != 0) return drop(), error;
    path_ = path;
    remaining_ = remaining;
    return 0;
}

int Pieces::join(lwm2m_value& piece) {
    if (!is_open()) return std::swap(value_, piece), 0;
    const auto first = value_.value.buffer, second = piece.value.buffer;
    if (second.length == 0) return 0;
    const std::uint32_t length = first.length + second.length;
    auto* const both =
        static_cast<std::uint8_t*>(length <= kLongestValue ? heap::malloc(length) : nullptr);
    if (both == nullptr) return kNoMemory;
    std::copy_n(second.bytes, second.length, std::copy_n(first.bytes, first.length, both));
    discard(value_);
    value_.type = piece.type;
    value_.value.buffer = {length, both};
    return 0;
}

lwm2m_value Pieces::take() { return std::exchange(value_, {}); }

void Pieces::drop() {
    discard(value_);
    remaining_ = 0;
}

}  // namespace lwm2m_at
