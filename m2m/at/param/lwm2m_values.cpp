/*
 * Turns the text of a command's parameter into the binary value of an LwM2M resource and tells how
 * many bytes that value takes. A caller can ask for the size first and convert into a buffer of
 * that size afterwards; the size alone doesn't prove that the text is valid, since numbers and
 * hexadecimal digits are examined only in the conversion. Numbers pass a check of their form, then
 * `parse` for their range, then `store` for the room.
 */
#include "m2m/at/param/lwm2m_values.h"

#include <charconv>
#include <cstring>
#include <string_view>

#include "m2m/at/param/param.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atlwm2m_utils", TC_LWM2M);

namespace {

// Bounds the buffer's size, not the text's: even a short string is refused with a buffer of 513
// bytes.
constexpr std::uint32_t kLongestValue = 512;

int size_of(std::uint32_t type, std::string_view text, std::uint32_t limit) {
    switch (type) {
        case ATLWM2M_STRING:
            return text.size() > limit ? -1 : static_cast<int>(text.size());
        case ATLWM2M_INTEGER:
            return 4;
        case ATLWM2M_FLOAT:
        case ATLWM2M_TIME:
            return 8;
        case ATLWM2M_BOOLEAN:
            return text.size() == 1 ? 1 : -1;
        case ATLWM2M_OPAQUE:
            // The limit counts digits here, not bytes: "ABCD" needs a limit of 4 although its
            // value has 2 bytes.
            return text.size() > limit ? -1 : static_cast<int>(text.size() / 2);
        default:
            TRACE(ERROR, "%s@%d: Data type not supported. Resource not writable", __func__,
                  __LINE__);
            return -1;
    }
}

template <typename Value>
int store(Value value, void* output, std::uint32_t size) {
    if (size < sizeof value) return -1;
    // Copied bytewise, as the output need not be aligned for the type. The bytes keep the
    // machine's own order.
    std::memcpy(output, &value, sizeof value);
    return 1;
}

// What stands behind the number counts for nothing; one out of range is refused.
template <typename Number>
bool parse(std::string_view text, Number* out) {
    // `from_chars` takes a minus sign but no plus.
    if (text.starts_with('+')) text.remove_prefix(1);
    return std::from_chars(text.data(), text.data() + text.size(), *out).ec == std::errc{};
}

int write_string(std::string_view text, void* output, std::uint32_t size) {
    if (size > kLongestValue || size < text.size()) return -1;
    // The rest of the buffer becomes zeros: "ab" in 4 bytes is 61 62 00 00. A text that fills the
    // buffer has no NUL behind it.
    std::memset(output, 0, size);
    std::memcpy(output, text.data(), text.size());
    return 1;
}

int write_opaque(const char* text, void* output, std::uint32_t size) {
    const std::size_t length = std::strlen(text);
    if (size > kLongestValue || size < length / 2) return -1;
    if (!at_param_is_hex(text)) {
        TRACE(ERROR, "%s@%d: invalid chars in the input string", __func__, __LINE__);
        return -1;
    }
    if (length % 2 != 0) {
        TRACE(ERROR, "%s@%d: Parameter for Opaque type not valid", __func__, __LINE__);
        return -1;
    }
    // Reached only after all checks, so a refused text leaves the output as it was. Bytes beyond
    // the value are not cleared, unlike those of a string.
    at_hex_to_bytes(text, static_cast<std::uint8_t*>(output));
    return 1;
}

int write_boolean(std::string_view text, void* output, std::uint32_t size) {
    if (text.size() != 1) return -1;
    std::uint8_t value = 0;
    // The result is ignored on purpose of the zero above: `from_chars` leaves the value alone when
    // it finds no digit.
    parse(text, &value);  // a letter is 0
    return value > 1 ? -1 : store(value, output, size);
}

}  // namespace

int atlwm2m_getDataSizeForType(std::uint32_t type, const char* text, std::int32_t limit) {
    const int size = text == nullptr ? -1 : size_of(type, text, static_cast<std::uint32_t>(limit));
    TRACE(DEBUG, "%s@%d: Data size (%d)", __func__, __LINE__, size);
    return size;
}

int atlwm2m_convertDataForWrite(std::uint32_t type, const char* text, void* output,
                                std::int32_t signed_size) {
    // A negative size has to go before the cast, which would make a huge one of it.
    if (text == nullptr || output == nullptr || signed_size < 0) return -1;
    const auto size = static_cast<std::uint32_t>(signed_size);
    std::int32_t number;
    double real;
    switch (type) {
        case ATLWM2M_STRING:
            return write_string(text, output, size);
        case ATLWM2M_INTEGER:
            if (!at_param_is_decimal(text, true) || !parse(text, &number)) return -1;
            return store(number, output, size);
        case ATLWM2M_FLOAT:
            // The point is required even where the number would parse without it: "3" and "1e5"
            // are refused, "3.0" passes.
            if (std::strchr(text, '.') == nullptr || !parse(text, &real)) return -1;
            return store(real, output, size);
        case ATLWM2M_BOOLEAN:
            return write_boolean(text, output, size);
        case ATLWM2M_OPAQUE:
            return write_opaque(text, output, size);
        case ATLWM2M_TIME:
            // Parsed in 32 bits and widened only for storing, so the latest time is 2147483647.
            if (!at_param_is_unsigned(text) || !parse(text, &number)) return -1;
            return store(std::int64_t{number}, output, size);
        default:
            return 0;
    }
}
