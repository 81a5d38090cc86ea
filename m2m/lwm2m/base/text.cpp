#include "m2m/lwm2m/base/text.h"

#include <mbedtls/sha256.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_utils", TC_LWM2M);

struct lwm2m::Sha256 {
    mbedtls_sha256_context state;
};

using namespace lwm2m;

namespace {

constexpr char kWhiteSpace[] = " \t\n\v\f\r";

std::uint8_t hex_digit(char digit) {
    std::uint8_t value = 0;
    std::from_chars(&digit, &digit + 1, value, 16);
    return value;
}

bool all_within(const char* text, std::size_t count, char first, char last) {
    return text != nullptr &&
           std::all_of(text, text + count, [&](char one) { return one >= first && one <= last; });
}

template <typename Narrow>
std::int64_t load(const void* value) {
    Narrow narrow;
    std::memcpy(&narrow, value, sizeof narrow);
    return narrow;
}

}  // namespace

char* brant_lwm2m_strdup(const char* text) {
    return text != nullptr ? reinterpret_cast<char*>(copy_bytes(text, std::strlen(text))) : nullptr;
}

std::uint8_t brant_lwm2m_utils_hex_pair(char high, char low) {
    return hex_digit(high) << 4 | hex_digit(low);
}

void brant_lwm2m_utils_bin2hex(char* out, const void* bytes, std::size_t count) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    if (out == nullptr || bytes == nullptr) return;
    for (std::size_t index = 0; index < count; ++index) {
        const std::uint8_t byte = static_cast<const std::uint8_t*>(bytes)[index];
        *out++ = kDigits[byte >> 4];
        *out++ = kDigits[byte & 0xF];
    }
}

int brant_lwm2m_utils_hex2bin(std::uint8_t* out, const char* text, std::size_t digits) {
    if (out == nullptr || text == nullptr || digits % 2 != 0) return kBadArgument;
    for (std::size_t at = 0; at < digits; at += 2) {
        *out++ = brant_lwm2m_utils_hex_pair(text[at], text[at + 1]);
    }
    *out = 0;
    return 0;
}

int brant_lwm2m_utils_hex2bin_alloc(const char* text, std::uint8_t** buffer, std::size_t digits) {
    if (text == nullptr || buffer == nullptr || digits == 0 || digits % 2 != 0 ||
        digits != std::strlen(text)) {
        return kBadArgument;
    }
    std::uint8_t* bytes = copy_bytes(nullptr, digits / 2);
    if (bytes == nullptr) return kFailed;
    for (std::size_t at = 0; at < digits; at += 2) {
        const char pair[] = {text[at], text[at + 1], '\0'};
        std::sscanf(pair, "%2hhx", &bytes[at / 2]);
    }
    m2mb_os_free(*buffer);
    *buffer = bytes;
    return 0;
}

bool brant_lwm2m_utils_all_printable(const char* text, std::size_t count) {
    return all_within(text, count, ' ', '~');
}

bool brant_lwm2m_utils_all_digits(const char* text, std::size_t count) {
    return all_within(text, count, '0', '9');
}

char* brant_lwm2m_utils_rtrim(char* text) {
    if (text != nullptr) text[std::string_view(text).find_last_not_of(kWhiteSpace) + 1] = '\0';
    return text;
}

char* brant_lwm2m_utils_ltrim(char* text) {
    return text != nullptr ? text + std::strspn(text, kWhiteSpace) : nullptr;
}

void brant_lwm2m_utils_cut_crlf(char* text) {
    if (text == nullptr) return;
    std::replace_if(
        text, text + std::strlen(text), [](char one) { return one == '\r' || one == '\n'; }, '\0');
}

const char* brant_lwm2m_utils_find_any(const char* text, const char* set) {
    return text != nullptr ? text + std::strcspn(text, set != nullptr ? set : "") : nullptr;
}

int brant_lwm2m_utils_copy_n(char* out, const char* text, std::size_t count) {
    if (out == nullptr || text == nullptr) return kBadArgument;
    std::memmove(out, text, count);
    out[count] = '\0';
    return 0;
}

int brant_lwm2m_utils_strncasecmp(const char* a, const char* b, int count) {
    if (a == nullptr || b == nullptr || count < 0) return kFailed;
    for (int at = 0; at < count; ++at) {
        const int difference = std::tolower(static_cast<unsigned char>(a[at])) -
                               std::tolower(static_cast<unsigned char>(b[at]));
        if (difference != 0 || a[at] == '\0') return difference;
    }
    return 0;
}

int brant_lwm2m_utils_strlen(const char* text) {
    return text != nullptr ? static_cast<int>(std::strlen(text)) : kFailed;
}

int brant_lwm2m_utils_prefix(const char* a, const char* b, std::size_t count) {
    if (a == nullptr || b == nullptr || count == 0) return kBadArgument;
    return strnlen(a, count) == count && std::strncmp(a, b, count) == 0 ? 0 : kFailed;
}

const char* brant_lwm2m_utils_find_first(const char* text, const char* part) {
    return text != nullptr && part != nullptr ? std::strstr(text, part) : nullptr;
}

const char* brant_lwm2m_utils_find_last(const char* text, const char* part) {
    if (text == nullptr || part == nullptr) return nullptr;
    const std::size_t at = std::string_view(text).rfind(part);
    return at != std::string_view::npos ? text + at : nullptr;
}

const char* brant_lwm2m_utils_line_end(const char* text) {
    if (text == nullptr) return nullptr;
    const char* feed = std::strchr(text, '\n');
    return feed != nullptr ? feed : std::strchr(text, '\r');
}

int brant_lwm2m_utils_widen(std::int64_t* out, const void* value, std::size_t size) {
    if (out == nullptr || value == nullptr) {
        AGENT_TRACE(ERROR, "Invalid parameters");
        return kBadArgument;
    }
    switch (size) {
        case 1:
            *out = load<std::int8_t>(value);
            return 0;
        case 2:
            *out = load<std::int16_t>(value);
            return 0;
        case 4:
            *out = load<std::int32_t>(value);
            return 0;
        case 8:
            *out = load<std::int64_t>(value);
            return 0;
        default:
            AGENT_TRACE(ERROR, "Invalid input data size");
            return kBadArgument;
    }
}

int brant_lwm2m_utils_sha256_hex(const char* text, char* out, std::size_t size) {
    if (text == nullptr) return kBadArgument;
    Sha256* context = brant_lwm2m_utils_sha256_create();
    if (context == nullptr) return kFailed;
    const int updated = brant_lwm2m_utils_sha256_update(context, text, std::strlen(text));
    const int finished = brant_lwm2m_utils_sha256_finish(context, out, size);
    return updated != 0 ? updated : finished;
}

Sha256* brant_lwm2m_utils_sha256_create() {
    auto context = m2mb::make<Sha256>();
    if (context == nullptr) return nullptr;
    mbedtls_sha256_init(&context->state);
    return mbedtls_sha256_starts_ret(&context->state, 0) == 0 ? context.release() : nullptr;
}

int brant_lwm2m_utils_sha256_update(Sha256* context, const void* data, std::size_t length) {
    if (context == nullptr || (data == nullptr && length != 0)) return kBadArgument;
    const auto* bytes = static_cast<const unsigned char*>(data);
    return mbedtls_sha256_update_ret(&context->state, bytes, length) == 0 ? 0 : kFailed;
}

int brant_lwm2m_utils_sha256_finish(Sha256* context, char* out, std::size_t size) {
    if (context == nullptr) return kBadArgument;
    unsigned char digest[32];
    const bool is_done = mbedtls_sha256_finish_ret(&context->state, digest) == 0;
    mbedtls_sha256_free(&context->state);
    m2mb_os_free(context);
    if (out == nullptr || size < kSha256TextSize) return kBadArgument;
    if (!is_done) return kFailed;
    for (const unsigned char byte : digest) out += std::snprintf(out, 3, "%02x", byte);
    return 0;
}
