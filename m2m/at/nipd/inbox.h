// The datagrams that the host has not read yet, as one stream of bytes. For any task.
#pragma once

#include <cstdint>
#include <span>

namespace at_nipd {

// False when it is dropped: the heap is needed for other things, the host's commands above all.
[[nodiscard]] bool keep(std::span<const std::uint8_t> datagram);

// A read may end within a datagram, or span several. The number of bytes.
std::uint32_t _nipd_read_data(std::span<std::uint8_t> out);

struct Totals {
    std::uint32_t received, read;  // bytes since `discard`
};
Totals totals();

void discard();

}  // namespace at_nipd
