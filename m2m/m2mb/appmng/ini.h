// Reads files of `[section]` lines and `key = value` lines. "#" and ";" begin a remark, the latter
// also behind a value and white space.
#pragma once

#include <cstdint>
#include <string_view>

inline constexpr std::uint32_t M2MB_INI_LINE =
    149;  // characters; the rest is taken for the next line

// At most 19 characters of the section and 39 of the key. False refuses the line.
using M2MB_INI_CALLBACK = bool (*)(void* user_data, const char* section, const char* key,
                                   const char* value);

// 0, or the number of the first line that is malformed or refused; the others are read all the
// same. -1: no such file.
int m2mb_ini_parse_path(const char* path, M2MB_INI_CALLBACK callback, void* user_data);
int m2mb_ini_parse_fd(std::string_view text, M2MB_INI_CALLBACK callback, void* user_data);
