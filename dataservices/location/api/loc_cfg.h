// Configuration files: lines "NAME = value"; those that begin with "#" are remarks.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>

struct loc_config_entry {
    const char* name;
    void* value;
    std::uint32_t size;      // of the value, in bytes
    bool* is_set = nullptr;  // tells whether the file had it
    char type = 'n';         // 'n' a decimal number, 's' a text
};

template <typename Number>
requires std::is_integral_v<Number>
constexpr loc_config_entry loc_number_entry(const char* name, Number& value,
                                            bool* is_set = nullptr) {
    return {name, &value, sizeof value, is_set};
}

// A text that does not fit, with its NUL, is logged and changes nothing.
constexpr loc_config_entry loc_text_entry(const char* name, std::span<char> text) {
    return {name, text.data(), text.size(), nullptr, 's'};
}

struct loc_config_line {
    std::string_view name, text;
    std::int32_t number;
};

// Reads the table's values and the log's settings. Without the file all stay as they are.
void loc_read_conf(const char* path, std::span<const loc_config_entry> table);
// From an open file, until as many values were set as the table has entries. A line of more than
// 159 characters is skipped. 0; -1: a bad descriptor.
int loc_read_conf_r(int file, std::span<const loc_config_entry> table);
// The same from a text: how many lines were handled; -1 without a text or a table.
int loc_update_conf(std::string_view text, std::span<const loc_config_entry> table);
// 0: the line was for this entry, and is stored; else -1.
int loc_set_config_entry(const loc_config_entry& entry, const loc_config_line& line);

void loc_util_trim_space(char* text);
