// The table of key ids in replay-protected storage: a rollback-resistant key works only while its
// id stands there. No request switches the store on; while it is off, every call on it succeeds
// without effect and no key is rollback resistant.
#pragma once

#include <cstdint>

#include "keymaster/context/context.h"

namespace km {

inline constexpr int kStorageFailure = -8;
inline constexpr int kStorageNotOpen = -14;
inline constexpr int kKeyIdTableFull = -56;

// For whoever has opened the partition, before the first request.
void enable_key_id_store(std::uint64_t partition_handle, std::uint64_t area_handle);

}  // namespace km

// Whole sectors, counted from the beginning of area 0, 1 or 2.
[[nodiscard]] int km_rpmb_read_sectors(std::uint32_t area, km::MutableBytes buffer,
                                       std::uint32_t sector);
[[nodiscard]] int km_rpmb_write_sectors(std::uint32_t area, km::Bytes buffer, std::uint32_t sector);

[[nodiscard]] int rpmb_alloc_read();  // fills the cache of the table, unless that was done
[[nodiscard]] int km_check_key_id_rpmb(std::uint64_t key_id);
[[nodiscard]] int km_add_key_id_rpmb(std::uint64_t key_id);
void km_rpmb_cache_free();

// Draws the key's id; a generated key becomes rollback resistant when the table has room for it.
[[nodiscard]] int addkeyId(bool generated, km::KeyContext& context);
[[nodiscard]] int km_check_key_id(const km::KeyContext& context, bool is_public);
