// Texts, hexadecimal digits and fingerprints.
#pragma once

#include <cstddef>
#include <cstdint>

// For `m2mb_os_free`. Null for a null text, or without memory.
char* brant_lwm2m_strdup(const char* text);

// ---- Hexadecimal. A character that is no digit counts as 0.

std::uint8_t brant_lwm2m_utils_hex_pair(char high, char low);
// Two upper-case digits a byte, and no terminator.
void brant_lwm2m_utils_bin2hex(char* out, const void* bytes, std::size_t count);
// From `digits` characters, an even number, half as many bytes and a terminator.
int brant_lwm2m_utils_hex2bin(std::uint8_t* out, const char* text, std::size_t digits);
// Frees `*buffer` and puts a new one there. `digits` must be even and the text's length.
int brant_lwm2m_utils_hex2bin_alloc(const char* text, std::uint8_t** buffer, std::size_t digits);

// ---- Texts

bool brant_lwm2m_utils_all_printable(const char* text, std::size_t count);
bool brant_lwm2m_utils_all_digits(const char* text, std::size_t count);
char* brant_lwm2m_utils_rtrim(char* text);    // in place
char* brant_lwm2m_utils_ltrim(char* text);    // the first character that is no white space
void brant_lwm2m_utils_cut_crlf(char* text);  // each CR and LF becomes a terminator
// The first character that is in the set, or the end of the text.
const char* brant_lwm2m_utils_find_any(const char* text, const char* set);
int brant_lwm2m_utils_copy_n(char* out, const char* text, std::size_t count);  // and a terminator
// The difference of the first unequal pair; -1 for a null text or a negative count.
int brant_lwm2m_utils_strncasecmp(const char* a, const char* b, int count);
int brant_lwm2m_utils_strlen(const char* text);  // -1 for null
// 0: both have `count` characters, and those are the same.
int brant_lwm2m_utils_prefix(const char* a, const char* b, std::size_t count);
// Null when there is none.
const char* brant_lwm2m_utils_find_first(const char* text, const char* part);
const char* brant_lwm2m_utils_find_last(const char* text, const char* part);
const char* brant_lwm2m_utils_line_end(const char* text);  // the first LF, else the first CR

// A signed number of 1, 2, 4 or 8 bytes, at any alignment.
int brant_lwm2m_utils_widen(std::int64_t* out, const void* value, std::size_t size);

// ---- SHA-256, as 64 lower-case digits and a terminator

namespace lwm2m {
inline constexpr std::size_t kSha256TextSize = 65;
struct Sha256;
}  // namespace lwm2m

int brant_lwm2m_utils_sha256_hex(const char* text, char* out, std::size_t size);
lwm2m::Sha256* brant_lwm2m_utils_sha256_create();  // null: no memory
int brant_lwm2m_utils_sha256_update(lwm2m::Sha256* context, const void* data, std::size_t length);
// Frees the context, also when it fails.
int brant_lwm2m_utils_sha256_finish(lwm2m::Sha256* context, char* out, std::size_t size);
