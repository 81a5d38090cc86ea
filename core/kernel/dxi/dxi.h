// The registry of numbered requests: one handler for each block of ids from 0x10000.
#pragma once

#include <cstdint>

// Gets the request id, two words and ten further ones. Ids of its block that it does not know
// answer -1 unless the service says otherwise.
using kron_dxi_handler = std::int32_t (*)(std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                                          std::uint32_t w0, std::uint32_t w1, std::uint32_t w2,
                                          std::uint32_t w3, std::uint32_t w4, std::uint32_t w5,
                                          std::uint32_t w6, std::uint32_t w7, std::uint32_t w8,
                                          std::uint32_t w9);

// In place of the address of the ten words: there are none.
inline constexpr std::uint32_t kDxiNoWords = 0x4E415247;

// A block that the registry itself claims at start. A null handler is refused and sets the row's
// bit in the failure mask.
struct kron_dxi_block {
    std::uint32_t first;
    std::uint32_t count;
    kron_dxi_handler handler;
};

// Before the start-up groups. `blocks` ends with a row whose first id is 0.
void kron_dxi_init(const kron_dxi_block* blocks);
std::uint32_t kron_dxi_failures();  // bit n: row n was refused

int kron_dxi_register(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler);
int kron_dxi_register_quiet(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler);

// `index` is the request id less 0x10000; p2 the address of the ten words or `kDxiNoWords`.
std::int32_t kron_dxi_dispatch(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                               std::uint32_t p2);

// The handler of blocks without operations: -8 to every id.
std::int32_t kron_dxi_unsupported(std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                                  std::uint32_t w0, std::uint32_t w1, std::uint32_t w2,
                                  std::uint32_t w3, std::uint32_t w4, std::uint32_t w5,
                                  std::uint32_t w6, std::uint32_t w7, std::uint32_t w8,
                                  std::uint32_t w9);
