// Identifiers that are derived from the IMEI and the factory record, and the steps towards them.
// No value is logged.
#pragma once

#include <cstdint>

// The terminal id without its type: 32 hexadecimal digits in static memory. Null when it cannot be
// built.
const char* _m2mb_info_getDerivedId();

// These answer 1 or 0.
int _m2mb_info_getImeiText(char (&out)[16]);  // as item M2MB_INFO_FACTORY_IMEI
// The 24-bit value: six digits, from the third on, as a number.
int _m2mb_info_u24ToHex6(const char* imei, std::uint32_t* out);
int _m2mb_info_u64ToText(const char* imei, std::uint64_t* out);  // all 15 digits, as a number
// The first twelve digits, as two pairs of numbers of three digits.
int _m2mb_info_getPairs(const char* imei, std::uint16_t (&out)[2][2]);
int _m2mb_info_bothNotNull(const void* first, const void* second);
// SHA-256 of nine bytes: seven of `number` and two of `value`, the most significant first.
int _m2mb_info_packAndHash(std::uint64_t number, std::uint16_t value, std::uint8_t (&out)[32]);
int _m2mb_info_sha256(const void* data, std::uint32_t size, std::uint8_t (&out)[32]);
int _m2mb_info_md5(const void* data, std::uint32_t size, std::uint8_t (&out)[16]);
