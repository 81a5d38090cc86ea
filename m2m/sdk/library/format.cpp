#include "m2m/sdk/library/format.h"

#define STB_SPRINTF_IMPLEMENTATION
#define STB_SPRINTF_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wshadow"
#include <stb/stb_sprintf.h>
#pragma GCC diagnostic pop

namespace module {

int format(char* out, std::uint32_t size, const char* format, std::va_list arguments) {
    const int length = stbsp_vsnprintf(out, static_cast<int>(size), format, arguments);
    return size == 0 || length < static_cast<int>(size) ? length : static_cast<int>(size) - 1;
}

int print(char* out, std::uint32_t size, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int length = module::format(out, size, format, arguments);
    va_end(arguments);
    return length;
}

}  // namespace module
