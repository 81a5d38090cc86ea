// Numbered requests of customer modules, and their registry: one handler for each block of ids.
//
//     ids.h            which service has which block
//     block.h          a block as a table: a row checks a request's arguments and makes the call
//     owned.h          the handles that a module holds, given back at its end
//     module_access.h  the same checks by hand, for pointers inside records
//     waits.h          waits that end when their caller is to end
//     words.h          how arguments travel
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "core/kernel/dxi/words.h"

// Gets the request id, two words and ten further ones. Ids of its block that it does not know
// answer -1 unless the service says otherwise. Made by `dxi::handler`.
using kron_dxi_handler = std::int32_t (*)(std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                                          std::uint32_t w0, std::uint32_t w1, std::uint32_t w2,
                                          std::uint32_t w3, std::uint32_t w4, std::uint32_t w5,
                                          std::uint32_t w6, std::uint32_t w7, std::uint32_t w8,
                                          std::uint32_t w9);

namespace dxi {

// The results that services share.
inline constexpr std::int32_t kFailed = -1;
inline constexpr std::int32_t kBadParameter = -2;
inline constexpr std::int32_t kNoMemory = -3;
inline constexpr std::int32_t kBusy = -6;
inline constexpr std::int32_t kUnsupported = -8;

struct Request {
    std::uint32_t id;
    Words words;
};

template <const auto& Serve, typename... Word>
std::int32_t enter(std::uint32_t id, Word... words) {
    return Serve(Request{id, {words...}});
}

// The handler of a `Block`, or of a function that takes a `Request`.
template <const auto& Serve>
inline constexpr kron_dxi_handler handler = enter<Serve>;

template <std::int32_t Result>
std::int32_t always(const Request&) {
    return Result;
}

}  // namespace dxi

// The handler of blocks without operations.
inline constexpr kron_dxi_handler kron_dxi_unsupported =
    dxi::handler<dxi::always<dxi::kUnsupported>>;

// A block that the registry itself claims at start. A null handler is refused and sets the row's
// bit in the failure mask.
struct kron_dxi_block {
    dxi::Ids ids;
    kron_dxi_handler handler;
};

// Before the start-up groups. `blocks` ends with a row whose first id is 0.
void kron_dxi_init(const kron_dxi_block* blocks);
std::uint32_t kron_dxi_failures();  // bit n: row n was refused

int kron_dxi_register(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler);
int kron_dxi_register_quiet(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler);
inline int kron_dxi_register(dxi::Ids ids, kron_dxi_handler handler) {
    return kron_dxi_register(ids.first, ids.count, handler);
}

// `index` is the request id less 0x10000; p2 the address of the ten words or `kDxiNoWords`.
std::int32_t kron_dxi_dispatch(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                               std::uint32_t p2);
