// Reads files of `[section]` lines and `key = value` lines. "#" and ";" begin a remark, the latter
// also behind a value and white space.
#pragma once

#include <string_view>

// What a line has beyond its dialect's length is taken for the next line.
enum M2MB_INI_DIALECT {
    M2MB_INI_PLAIN,  // 149 characters; indentation means nothing
    // 200 characters, and a UTF-8 byte-order mark is skipped. An indented line continues a value:
    // the callback hears of the key again, with all of the value so far.
    M2MB_INI_EXTENDED,
};

// At most 19 characters of the section and 39 of the key. False refuses the line.
using M2MB_INI_CALLBACK = bool (*)(void* user_data, const char* section, const char* key,
                                   const char* value);

// 0, or the number of the first line that is malformed or refused; the others are read all the
// same. -1: no such file.
int m2mb_ini_parse_path(const char* path, M2MB_INI_CALLBACK callback, void* user_data,
                        M2MB_INI_DIALECT dialect = M2MB_INI_PLAIN);
int m2mb_ini_parse_fd(std::string_view text, M2MB_INI_CALLBACK callback, void* user_data,
                      M2MB_INI_DIALECT dialect = M2MB_INI_PLAIN);
