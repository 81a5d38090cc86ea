// The file requests of customer modules: 65836 and up, in the order of the calls in dxi_fs.h. The
// arguments of a call follow each other as 32-bit words, an offset as two, the low one first.
#pragma once

#include <cstdint>

// The handler of the request block. A module reaches only what the registry of protected paths
// allows, and by descriptor or iterator only what it opened itself; that is closed at its end.
std::int32_t dxi_fs_request(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t w0,
                            std::uint32_t w1, std::uint32_t w2, std::uint32_t w3, std::uint32_t w4,
                            std::uint32_t w5, std::uint32_t w6, std::uint32_t w7, std::uint32_t w8,
                            std::uint32_t w9);
