// Bytes that a record owns, 3000 at most.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lwm2m {

inline constexpr std::uint32_t kBufferLimit = 3000;

// Its holder frees it, with `brant_lwm2m_utils_generic_free`.
struct Buffer {
    std::uint32_t length = 0;
    std::uint8_t* data = nullptr;  // null while empty; else a zero follows the bytes
};

// For `m2mb_os_free`: the bytes, or zeros when `data` is null, and a zero behind them. Null without
// memory.
std::uint8_t* copy_bytes(const void* data, std::size_t length);

}  // namespace lwm2m

// All answer 0 or -1. A size that is refused leaves the buffer as it was.
int brant_lwm2m_utils_generic_free(lwm2m::Buffer* buffer);
int brant_lwm2m_utils_generic_resize(lwm2m::Buffer* buffer, std::uint32_t size);  // all zeros
// `data` may lie in the buffer itself.
int brant_lwm2m_utils_set_generic_data(lwm2m::Buffer* buffer, const void* data,
                                       std::uint32_t length, bool append);

// Line `number`, counted from 1, without its end. -1: there are fewer.
int brant_lwm2m_utils_get_line(const lwm2m::Buffer* buffer, int number, lwm2m::Buffer* out);
