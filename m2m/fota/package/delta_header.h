// The record that opens a delta and each of its sections. docs/delta-format.md explains the words.
#pragma once

#include <array>
#include <cstdint>

struct kv_delta_header {
    using Words = std::array<std::uint32_t, 25>;

    std::uint32_t delta_sig;  // of all that follows this word
    std::uint32_t delta_size;
    std::uint32_t ver;
    std::uint32_t scout_ver;
    std::uint32_t flags;
    std::uint32_t runtype_flags;
    std::uint32_t delta_sizeH;
    std::uint32_t unused[2];
    std::uint32_t numBuffers;
    std::uint32_t sector_size;
    std::uint32_t ram_size;
    std::uint32_t dwNumOfExcludes;
    std::uint32_t dwNumOfDeltas;
    std::uint32_t numInternalBuffers;
    std::uint32_t oldOffset;
    std::uint32_t newOffset;
    std::uint32_t oldSize;
    std::uint32_t newSize;
    std::uint32_t page_size;
    std::uint32_t z_del_sz;  // this and the rest are only printed
    std::uint32_t to_z_sz;
    std::uint32_t del_sig;
    std::uint32_t bg_ram_use;
    std::uint32_t vm_only_ram_use;

    std::uint64_t size() const { return std::uint64_t{delta_sizeH} << 32 | delta_size; }
};
static_assert(sizeof(kv_delta_header) == 100);
