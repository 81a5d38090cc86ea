/*
 * Serves the commands that read, write and execute resources on a chosen LwM2M agent, and those
 * that set and get the host's own values. A callback deals with the other command forms first,
 * then turns the parameters into a path and puts one request to the agent through
 * command.link.ask, which fills an answer structure. Values on their way to the host pass through
 * the say_ functions, and values from the host are checked and converted before they are sent.
 * Read, write and execute take an agent as the first parameter; set and get take a value type
 * there. Only the table of resource types in type_to_set lasts from one command to the next.
 */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "m2m/at/lwm2m/commands.h"
#include "m2m/at/param/lwm2m_values.h"
#include "m2m/at/param/param.h"
#include "m2m/lwm2m/base/text.h"

using namespace at_lwm2m;

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::size_t kLongestValue = 512;
constexpr std::size_t kLongestOpaqueRead = 502;
// The text limit counts characters, not bytes: 128 hex digits of an opaque value make 64 bytes.
constexpr int kLongestSetText = 128, kLongestSetFloat = 20;
constexpr std::size_t kLongestGetValue = 256;
constexpr int kLastAgent = 4;

// The first parameter of #LWM2MSET and #LWM2MGET.
enum HostType : std::uint8_t { kInteger, kFloat, kString, kOpaque, kUnsupported };

// ---- Parameters: the first is an agent or a type, then comes the path

bool _RWEParametersParsing(const Command& command, m2mb_lwm2m_uri& uri) {
    // A fifth parameter makes the path one level deeper. The level is also the number of ids that
    // the loop below reads, so it must not exceed the four entries of ids.
    uri = {command.has(4) ? M2MB_LWM2M_RESOURCE_INSTANCE : M2MB_LWM2M_RESOURCE, 0, 0, 0, 0};
    std::uint16_t* const ids[] = {&uri.object, &uri.instance, &uri.resource,
                                  &uri.resource_instance};
    for (unsigned index = 0; index < uri.level; ++index) {
        const auto id = command.number(index + 1, UINT16_MAX);
        if (!id) return false;
        *ids[index] = *id;
    }
    // choose_agent and _SetGetParametersParsing use the first digit without looking whether it is
    // there, so they may run only after this has returned true.
    return command.digit(0).has_value();
}

// All of the first five parameters must be there, so the path names a resource instance. Type 4
// still passes, and the callers answer it with kNotSupported; type 5 fails here and becomes
// kNotAllowed.
bool _SetGetParametersParsing(unsigned count, const Command& command, m2mb_lwm2m_uri& uri,
                              HostType& type) {
    if (command.count() != count || !command.has(4) || !_RWEParametersParsing(command, uri)) {
        return false;
    }
    type = static_cast<HostType>(*command.digit(0));
    return type <= kUnsupported;
}

// Needs a command that _RWEParametersParsing has accepted. Whether the agent exists is decided by
// the call alone, as kLastAgent appears only in the text of the test form.
bool choose_agent(const Command& command) {
    return m2mb_lwm2m_agent_config(command.link.handle(), *command.digit(0)) == m2mb::kDone;
}

// For all forms but the one that sets.
Outcome other_form(const Command& command, const char* tail = "") {
    if (command.input.type == M2MB_ATP_READ) return kOk;
    if (command.input.type != M2MB_ATP_TEST) return command.unserved();
    return command.say("%s: (0-%d),(0-%d),(0-%d),(0-%d),(0-%d)%s", command.name, kLastAgent,
                       UINT16_MAX, UINT16_MAX, UINT16_MAX, UINT16_MAX, tail);
}

// ---- Values for the host. Each line begins with the command's name.

template <typename Number>
Number read_as(Bytes value) {
    // The bytes may lie at any address, so they are copied and not read through a cast pointer.
    // The caller must have checked that there are enough of them.
    Number number;
    std::memcpy(&number, value.data(), sizeof number);
    return number;
}

Outcome say_hex(const Command& command, Bytes value) {
    // Two digits for each of 502 bytes and a terminator make 1005 characters. The size must be
    // checked before the conversion fills them.
    char digits[2 * kLongestOpaqueRead + 1];
    if (value.size() > kLongestOpaqueRead) return kNotAllowed;
    at_bytes_to_hex(digits, value.data(), value.size());
    return command.say("%s: %s", command.name, digits);
}

// One byte that may not stand between quotes turns the whole value into hex. An empty value counts
// as text and gives just the quotes. The bytes are copied by length, as they have no terminator
// for a %s.
Outcome say_text(const Command& command, Bytes value, const char* quote) {
    if (!std::ranges::all_of(value, at_may_be_quoted)) return say_hex(command, value);
    char line[at_task::kLineSize];
    char* end = line + std::snprintf(line, sizeof line, "%s: %s", command.name, quote);
    end = std::ranges::copy(value, end).out;
    end = std::ranges::copy(std::string_view(quote), end).out;
    return command.say_bytes({line, end});
}

Outcome say_integer(const Command& command, Bytes value) {
    std::int64_t number = 0;
    if (brant_lwm2m_utils_widen(&number, value.data(), value.size()) != 0) return kNotAllowed;
    return command.say("%s: %lld", command.name, number);
}

// The length tells a float from a double, and any other length is refused. Both branches of the
// choice become a double, which is what %lf takes.
Outcome say_float(const Command& command, Bytes value) {
    if (value.size() != sizeof(float) && value.size() != sizeof(double)) return kNotAllowed;
    return command.say(
        "%s: %lf", command.name,
        value.size() == sizeof(float) ? read_as<float>(value) : read_as<double>(value));
}

// A link is two 16-bit ids, the object first: 3 and 0 give "/3/0". Object 0 stands for a link that
// leads nowhere, and only the name is printed.
Outcome say_link(const Command& command, Bytes value) {
    if (value.size() != 2 * sizeof(std::uint16_t)) return kNotAllowed;
    const unsigned object = read_as<std::uint16_t>(value);
    const unsigned instance = read_as<std::uint16_t>(value.subspan(2));
    if (object == 0) return command.say("%s:", command.name);
    return command.say("%s: /%u/%u", command.name, object, instance);
}

// The type comes from the agent's answer and not from the host, so a type without a case here is
// refused.
Outcome say_value(const Command& command, std::uint8_t type, Bytes value) {
    switch (type) {
        case M2MB_LWM2M_STRING:
            return say_text(command, value, "\"");
        case M2MB_LWM2M_INTEGER:
        case M2MB_LWM2M_TIME:
            return say_integer(command, value);
        case M2MB_LWM2M_FLOAT:
            return say_float(command, value);
        case M2MB_LWM2M_BOOLEAN:
            // Only the first byte counts, and it must be 0 or 1. The bytes behind it are cut off,
            // or they would change the number that is printed.
            return value.empty() || value[0] > 1 ? kNotAllowed
                                                 : say_integer(command, value.first(1));
        case M2MB_LWM2M_OPAQUE:
            return say_hex(command, value);
        case M2MB_LWM2M_OBJECT_LINK:
            return say_link(command, value);
        default:
            return kNotAllowed;
    }
}

// ---- Values from the host

// Booleans and times are set as integers. A server would read the bytes of anything else as another
// number.
bool can_hold(std::uint16_t resource, HostType type) {
    // Opaque values go in as the raw bytes that the host gave, whatever the type of the resource.
    if (type == kOpaque) return true;
    switch (resource) {
        case M2MB_LWM2M_INTEGER:
        case M2MB_LWM2M_TIME:
        case M2MB_LWM2M_BOOLEAN:
            return type == kInteger;
        case M2MB_LWM2M_FLOAT:
            return type == kFloat;
        case M2MB_LWM2M_STRING:
            return type == kString;
        default:
            return true;
    }
}

// None when the agent does not know the resource.
std::optional<std::uint16_t> type_of(const Command& command, const m2mb_lwm2m_uri& uri) {
    // The agent writes the type through this pointer and not into the answer, so it is used only
    // when the question has succeeded.
    std::uint16_t type = 0;
    M2MB_LWM2M_GET_TYPE_RES_T answer;
    const bool is_known = command.link.ask(M2MB_LWM2M_GET_TYPE_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_get_resource_type(handle, &uri, &type);
    });
    return is_known ? std::optional(type) : std::nullopt;
}

// Of the agent that keeps the host's values, whichever the last command has chosen. A question
// takes as long as the value itself, and a host sets the same resources again and again: a type
// stays as it is until the next start. It sets them in turn, so with too few places none would be
// found again.
std::optional<std::uint16_t> type_to_set(const Command& command, const m2mb_lwm2m_uri& uri) {
    struct Known {
        std::uint16_t object, resource, type;
    };
    // Static storage starts as zeros, so type 0 marks a free place and the search passes over it.
    static Known known[256];
    static unsigned questions;
    for (const Known& one : known) {
        // The instance is left out on purpose: all instances of an object share the types of its
        // resources, so one question serves them all.
        if (one.type != 0 && one.object == uri.object && one.resource == uri.resource)
            return one.type;
    }
    m2mb_lwm2m_agent_config(command.link.handle(), 0);
    const auto type = type_of(command, uri);
    // The places are filled in a ring: the 257th answer overwrites the first. Failed questions are
    // not counted and not kept, so the next command asks again.
    if (type) known[questions++ % std::size(known)] = {uri.object, uri.resource, *type};
    return type;
}

// For kInteger the value must point to a std::int64_t, as it is read as one here. When the type of
// the resource cannot be found, nothing is compared and the agent decides.
Outcome set(const Command& command, const m2mb_lwm2m_uri& uri, HostType type, const void* value,
            std::uint16_t length) {
    const auto resource = type_to_set(command, uri);
    if (resource && !can_hold(*resource, type)) return kNotAllowed;
    // A time always has eight bytes, and any other integer as few as it needs.
    if (type == kInteger && resource != M2MB_LWM2M_TIME) {
        const std::int64_t number = *static_cast<const std::int64_t*>(value);
        // 70000 goes out as four bytes and 3000000000 as eight. Only the length changes, which
        // works because a little-endian number has its low half first.
        if (std::in_range<std::int32_t>(number)) length = sizeof(std::int32_t);
    }
    M2MB_LWM2M_SET_RES_T answer;
    return ok_if(command.link.ask(M2MB_LWM2M_SET_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_set(handle, &uri, value, length);
    }));
}

template <typename Number>
Outcome set_number(const Command& command, const m2mb_lwm2m_uri& uri, HostType type) {
    // A missing value becomes an empty text, which from_chars refuses, so it needs no check of its
    // own.
    std::string_view text = command.has(5) ? command.text(5) : "";
    // from_chars takes a minus sign but no plus sign.
    if (text.starts_with('+')) text.remove_prefix(1);
    Number number;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    // The whole text must be a number, so "12a" is refused. "inf" and "nan" would parse as a
    // double, hence the last check. The number has no value after an error, so the order matters.
    if (error != std::errc{} || end != text.end() || !std::isfinite(number)) return kNotAllowed;
    return set(command, uri, type, &number, sizeof number);
}

// Serves strings and opaque values. An empty text is allowed and sets a value of no bytes.
Outcome set_text(const Command& command, const m2mb_lwm2m_uri& uri, HostType type) {
    const char* unquoted = command.unquoted(5);
    if (unquoted == nullptr || std::strlen(unquoted) > kLongestSetText) return kNotSupported;
    // The parser's text is gone if the port is started anew during the first wait.
    char text[kLongestSetText + 1];
    std::strcpy(text, unquoted);
    std::uint16_t length = std::strlen(text);
    if (type == kOpaque && length != 0) {
        // Two digits make a byte: "0A1B" becomes two bytes and "0A1" is refused. The conversion
        // writes over the text and halves the length, which must then be passed along, as the
        // bytes may contain zeros.
        if (length % 2 != 0 || !at_param_is_hex(text)) return kNotSupported;
        at_hex_to_bytes_in_place(text, &length);
    }
    return set(command, uri, type, text, length);
}

}  // namespace

Outcome atlwm2mREADCallback(const Command& command) {
    if (command.input.type != M2MB_ATP_SET) return other_form(command);
    // The fifth parameter must be there but may be empty; the path then ends at the resource.
    if (command.count() != 5) return kNotSupported;
    m2mb_lwm2m_uri uri;
    if (!_RWEParametersParsing(command, uri)) return kNotAllowed;
    if (!choose_agent(command)) return kNotSupported;
    std::uint8_t value[kLongestValue];
    M2MB_LWM2M_READ_RES_T answer;
    const bool is_read = command.link.ask(M2MB_LWM2M_READ_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_read(handle, &uri, value, sizeof value);
    });
    // The length in the answer bounds the value. What lies behind it in the buffer was never set.
    return is_read ? say_value(command, answer.type, {value, answer.length}) : kNotAllowed;
}

Outcome atlwm2mWRITECallback(const Command& command) {
    if (command.input.type != M2MB_ATP_SET) return other_form(command, ",");
    // Five parameters get through here, but without a value they end as kNotAllowed below, after
    // the agent has been chosen.
    if (command.count() != 5 && command.count() != 6) return kNotSupported;
    m2mb_lwm2m_uri uri;
    if (!_RWEParametersParsing(command, uri)) return kNotAllowed;
    if (!choose_agent(command)) return kNotSupported;
    const char* unquoted = command.has(5) ? command.unquoted(5) : nullptr;
    if (unquoted == nullptr) return kNotAllowed;
    if (std::strlen(unquoted) > kLongestValue) return kNotSupported;
    // The parser's text is gone if the port is started anew during the first wait.
    char text[kLongestValue + 1];
    std::strcpy(text, unquoted);

    // Asked anew for each write, as the table in type_to_set knows only the types of agent 0.
    const auto type = type_of(command, uri);
    if (!type) return kNotAllowed;
    std::uint8_t value[kLongestValue + 1];
    // The size is worked out first, and a negative one means that the text does not suit the type.
    // The conversion then has to get the same type, text and size.
    const int size = atlwm2m_getDataSizeForType(*type, text, kLongestValue);
    if (size < 0 || atlwm2m_convertDataForWrite(*type, text, value, size) != 1)
        return kNotSupported;
    M2MB_LWM2M_WRITE_RES_T answer;
    return ok_if(command.link.ask(M2MB_LWM2M_WRITE_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_write(handle, &uri, value, size);
    }));
}

Outcome atlwm2mEXECCallback(const Command& command) {
    if (command.input.type != M2MB_ATP_SET) return other_form(command);
    if (command.count() != 5) return kNotSupported;
    m2mb_lwm2m_uri uri;
    M2MB_LWM2M_EXEC_RES_T answer;
    // The order counts: the agent is chosen only for a valid path, and nothing is executed unless
    // that choice has worked.
    return ok_if(_RWEParametersParsing(command, uri) && choose_agent(command) &&
                 command.link.ask(M2MB_LWM2M_EXEC_RES, answer,
                                  [&](auto* handle) { return m2mb_lwm2m_exec(handle, &uri); }));
}

Outcome atlwm2mSETCallback(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) {
        return command.say(
            "#LWM2MSET: 0,(0-65535),(0-65535),(0-65535),(0-65535),(0-65535)\r\n"
            "#LWM2MSET: 1,(0-65535),(0-65535),(0-65535),(0-65535),%d\r\n"
            "#LWM2MSET: 2,(0-65535),(0-65535),(0-65535),(0-65535),%d\r\n"
            "#LWM2MSET: 3,(0-65535),(0-65535),(0-65535),(0-65535),%d",
            kLongestSetFloat, kLongestSetText, kLongestSetText);
    }
    if (command.input.type != M2MB_ATP_SET) return other_form(command);
    m2mb_lwm2m_uri uri;
    HostType type;
    // From here on the type is at most kUnsupported. Integers are parsed as 64 bits and floats as
    // doubles; set then decides how many bytes of an integer go out.
    if (!_SetGetParametersParsing(6, command, uri, type)) return kNotAllowed;
    if (type == kInteger) return set_number<std::int64_t>(command, uri, type);
    if (type == kFloat) return set_number<double>(command, uri, type);
    return type == kUnsupported ? kNotSupported : set_text(command, uri, type);
}

Outcome atlwm2mGETCallback(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) {
        return command.say("#LWM2MGET: (0-%d),(0-65535),(0-65535),(0-65535),(0-65535)", kOpaque);
    }
    if (command.input.type != M2MB_ATP_SET) return other_form(command);
    m2mb_lwm2m_uri uri;
    HostType type;
    if (!_SetGetParametersParsing(5, command, uri, type)) return kNotAllowed;
    if (type == kUnsupported) return kNotSupported;

    // An integer that a server has written may have eight bytes.
    const bool is_number = type == kInteger || type == kFloat;
    // The zeros matter for numbers: see the length below.
    std::uint8_t buffer[kLongestGetValue] = {};
    // Eight bytes hold a double as well as a 64-bit integer.
    const std::uint16_t room = is_number ? sizeof(double) : sizeof buffer;
    M2MB_LWM2M_GET_RES_T answer;
    const bool is_read = command.link.ask(M2MB_LWM2M_GET_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_get(handle, &uri, buffer, room);
    });
    if (!is_read) return kNotAllowed;
    // A number that comes without a length is read from all eight bytes, so a buffer that was left
    // untouched gives 0 and not an error. Texts and opaque values keep their length of zero.
    const Bytes value(buffer, is_number && answer.length == 0 ? room : answer.length);
    if (is_number)
        return type == kInteger ? say_integer(command, value) : say_float(command, value);
    // Unlike the read command, this one prints texts without quotes.
    return type == kString ? say_text(command, value, "") : say_hex(command, value);
}
