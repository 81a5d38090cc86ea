// An application's arguments: texts with commas between them, counted from 1.
#pragma once

#include <cstdint>
#include <string_view>

#include "m2m/m2mb/appmng/app_ini.h"

std::uint32_t argument_count(std::string_view arguments);
std::string_view argument_at(std::string_view arguments, std::uint32_t index);  // empty: none
// One behind the last is appended. False: no index, or all are too long then.
bool set_argument(char (&arguments)[kAppArgumentsSize], std::uint32_t index, std::string_view text);
