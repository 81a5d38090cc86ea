// Formatted texts as `snprintf` makes them, without a C library.
#pragma once

#include <cstdarg>
#include <cstdint>

namespace module {

// At most `size` bytes with the end; returns the length without it, and with a size of 0 the whole
// text's. `h` and `hh` do not cut a number: mask a negative one.
int format(char* out, std::uint32_t size, const char* format, std::va_list arguments);
[[gnu::format(printf, 3, 4)]] int print(char* out, std::uint32_t size, const char* format, ...);

}  // namespace module
