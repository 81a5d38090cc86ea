#include "dataservices/iot_app/lwm2m/values/utils.h"

#include <mbedtls/base64.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <limits>

#include "dataservices/iot_app/lwm2m/values/inner.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("utils");

using namespace values;

namespace {

constexpr double kPrecision = std::numeric_limits<float>::epsilon();
constexpr double kIntegerLimit = 0x1p63;

template <typename... Targets>
bool missing(const Targets*... pointers) {
    if (((pointers != nullptr) && ...)) return false;
    LWM2M_LOG(ERROR, "Passed  Argument is NULL");
    return true;
}

bool all_digits(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

// `shifted` is 1 plus the fraction, so that leading zeros stay; the 1 makes room for the point.
int format_fraction(double shifted, char* buffer, std::size_t size) {
    double noise = kPrecision;
    do {
        shifted *= 10;
        noise *= 10;
    } while (shifted - std::trunc(shifted) > noise);
    const int length = utils_formatInt(static_cast<std::int64_t>(shifted), buffer, size);
    if (length != 0) buffer[0] = '.';
    return length;
}

}  // namespace

int utils_parseInt(const void* text, std::size_t length, std::int64_t* out) {
    if (missing(text, out) || length == 0) return 0;
    const std::string_view all = text_at(text, length);
    const bool is_negative = all.starts_with('-');
    const std::string_view digits = all.substr(is_negative);
    std::int64_t magnitude = 0;
    if (!all_digits(digits) || std::from_chars(digits.begin(), digits.end(), magnitude).ec ==
                                   std::errc::result_out_of_range) {
        return 0;
    }
    *out = is_negative ? -magnitude : magnitude;
    return 1;
}

int utils_textToFloat(const void* text, std::size_t length, double* out) {
    if (missing(text, out)) return 0;
    const std::string_view all = text_at(text, length);
    const std::string_view digits = all.substr(all.starts_with('-'));
    const std::string_view whole = digits.substr(0, digits.find('.'));
    const std::string_view fraction = digits.substr(std::min(whole.size() + 1, digits.size()));
    if (digits.empty() || digits.ends_with('.') || !all_digits(whole) || !all_digits(fraction)) {
        return 0;
    }
    double number = 0;  // and so it stays when it is too small to tell
    const auto result = std::from_chars(all.begin(), all.end(), number, std::chars_format::fixed);
    if (result.ec != std::errc{} && whole.find_first_not_of('0') != whole.npos) return 0;
    *out = number;
    return 1;
}

int utils_formatInt(std::int64_t value, void* buffer, std::size_t size) {
    if (missing(buffer)) return 0;
    char* const text = static_cast<char*>(buffer);
    const auto [end, error] = std::to_chars(text, text + size, value);
    return error == std::errc{} ? end - text : 0;
}

int utils_formatFloat(void* buffer, std::size_t size, double value) {
    if (buffer == nullptr) {
        LWM2M_LOG(ERROR, "Passed NULL Arguments\n");
        return 0;
    }
    if (!(std::fabs(value) < kIntegerLimit)) return 0;
    char* const text = static_cast<char*>(buffer);
    const auto whole = static_cast<std::int64_t>(value);
    // The sum must not be rounded up to 2, which would lose the whole fraction.
    const double shifted = std::min(1 + std::fabs(value - whole), 2 - kPrecision / 2);

    int length = 2;
    if (whole == 0 && value < 0) {
        if (size < sizeof "-0.") return 0;
        std::memcpy(text, "-0", length);
    } else {
        length = utils_formatInt(whole, text, size);
    }
    if (length == 0 || shifted <= 1 + kPrecision) return length;
    const int more = format_fraction(shifted, text + length, size - length);
    return more != 0 ? length + more : 0;
}

int utils_formatIntAlloc(std::int64_t value, std::uint8_t** out) {
    if (missing(out)) return 0;
    char text[32];
    return hand_out(text_at(text, utils_formatInt(value, text, sizeof text)), out);
}

int utils_formatInt32Alloc(std::int32_t value, std::uint8_t** out) {
    return utils_formatIntAlloc(value, out);
}

int utils_floatToTextAlloc(double value, std::uint8_t** out) {
    if (missing(out)) return 0;
    char text[64];
    return hand_out(text_at(text, utils_formatFloat(text, sizeof text, value)), out);
}

int utils_formatIntTerminated(char* buffer, std::size_t size, std::int32_t value) {
    const int length = size != 0 ? utils_formatInt(value, buffer, size - 1) : 0;
    if (length == 0) return -1;
    buffer[length] = '\0';
    return length;
}

int utils_copyString(char* destination, std::size_t size, const char* source) {
    if (missing(destination, source)) return -1;
    for (std::size_t i = 0; i < size; ++i) {
        destination[i] = source[i];
        if (source[i] == '\0') return i;
    }
    if (size != 0) destination[size - 1] = '\0';
    return -1;
}

void utils_decimalText(char* buffer, std::uint32_t value) {
    char digits[10];
    if (missing(buffer)) return;
    *std::copy_n(digits, utils_formatInt(value, digits, sizeof digits), buffer) = '\0';
}

std::size_t utils_base64Length(std::size_t length) { return 4 * (length / 3 + (length % 3 != 0)); }

std::size_t utils_base64Encode(const void* bytes, std::size_t length, void* buffer,
                               std::size_t size) {
    if (missing(bytes, buffer) || size < utils_base64Length(length)) return 0;
    // In pieces, since the kit terminates what it writes.
    constexpr std::size_t kPiece = 48;
    ByteReader in(bytes, length);
    ByteWriter out(buffer, size);
    while (in.left() != 0) {
        const auto piece = in.bytes(std::min(in.left(), kPiece));
        std::uint8_t text[kPiece / 3 * 4 + 1];
        std::size_t written = 0;
        mbedtls_base64_encode(text, sizeof text, &written, piece.data(), piece.size());
        out.bytes(text, written);
    }
    return out.size();
}

std::uint16_t utils_acceptContentType(std::uint32_t format) {
    LWM2M_LOG(HIGH, "Content type %d", static_cast<int>(format));
    for (const std::uint16_t known :
         {LWM2M_CONTENT_TEXT, LWM2M_CONTENT_LINK, LWM2M_CONTENT_OPAQUE, LWM2M_CONTENT_TLV}) {
        if (format == known) return known;
    }
    return LWM2M_CONTENT_UNSUPPORTED;
}

std::uint8_t utils_bindingToFlags(const void* text, std::size_t length) {
    if (text == nullptr || length == 0) {
        LWM2M_LOG(ERROR, "Invalid arguments - binding_buf[0x%x], len[0x%x]",
                  reinterpret_cast<std::uintptr_t>(text), length);
        return 0;
    }
    constexpr std::string_view kLetters = "USQNT";  // in the order of their bits
    std::uint8_t flags = 0;
    for (const char letter : text_at(text, length)) {
        const std::size_t bit = kLetters.find(letter);
        if (bit == kLetters.npos) return 0;
        flags |= 1 << bit;
    }
    return flags;
}

bool utils_sameSession(std::uint32_t a, std::uint32_t b) { return a != 0 && a == b; }

bool utils_checkAltPath(const char* text) {
    if (missing(text) || *text != '/') return false;
    return std::ranges::all_of(std::string_view(text + 1), [](unsigned char c) {
        return std::isalnum(c) || std::strchr("%-._~", c) != nullptr;
    });
}

lwm2m_value_type utils_depthToType(int depth) {
    if (depth == 0) return LWM2M_TYPE_OBJECT;
    return depth == 1 ? LWM2M_TYPE_OBJECT_INSTANCE : LWM2M_TYPE_UNDEFINED;
}
