// The registered commands, newest first.
#pragma once

#include <cstdint>
#include <string_view>

#include "m2m/m2mb/atp/atp.h"

struct M2MB_ATP_CMD_T {
    M2MB_ATP_T* owner;
    char* name;  // upper case
    std::uint16_t flags;
    M2MB_ATP_CALLBACK callback;
    void* user_data;
    M2MB_ATP_CMD_T* next;
    std::uint32_t users;  // the list, and each instance that runs the command
};

namespace atp {

constexpr char to_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

M2MB_ATP_CMD_T* find_command(std::string_view upper_case_name);
void let_go(M2MB_ATP_CMD_T* command);  // frees it when nobody uses it any more

}  // namespace atp
