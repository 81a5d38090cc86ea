// A key outside the secure world: its characteristics in the clear (header.cpp), its secret under
// AES-GCM with a key of its own (protection.cpp), and an HMAC over both (blob.cpp). All keys come
// from the device's secret (derivation.cpp).
#pragma once

#include <cstdint>

#include "keymaster/context/context.h"

namespace km {

inline constexpr std::size_t kBlobHeaderBytes = 395;  // all that stands before the key material
inline constexpr std::size_t kDerivedKeyBytes = 32;

// Purposes of `getDerivedKey`.
inline constexpr std::uint32_t kBlobMacKey = 1;
inline constexpr std::uint32_t kAuthTokenKey = 4;  // drawn once for each boot

struct BootState {
    std::uint32_t os_version;
    std::uint32_t os_patchlevel;
};

// The rows stand above this component, so a caller brings the way to them. Null: there is none.
using RowLookup = const AlgorithmRow* (*)(std::uint32_t algorithm);

// The part of a buffer that further references may point into.
struct IndirectData {
    std::size_t lowest;
    std::size_t end;
};

// Refuses, with a line in the log, a response buffer below `needed` bytes.
[[nodiscard]] int check_response_room(const Output& output, std::size_t needed, const char* writer);

}  // namespace km

// Adds what the application itself says of a new key: its id, origin, date and boot state.
[[nodiscard]] int add_kmta_origin_tags(km::KeyContext& context, km::Origin origin);

km::BootState km_rot_default(km::KeyContext& context);  // and places the root of trust

[[nodiscard]] int getDerivedKey(std::uint32_t purpose, km::MutableBytes out);
[[nodiscard]] int getDeviceBoundDerivedKey(bool iterate, km::Bytes context, km::MutableBytes out);

// For the rows' `protect`: `secret` is the part of the material that must not be seen.
[[nodiscard]] int encryptDecryptKeyBlob(const km::Protection& protection, km::MutableBytes secret,
                                        const km::KeyContext& context);

// Leaves the context's material encrypted.
[[nodiscard]] int serializeKeyBlob(km::Output& output, km::KeyContext& context,
                                   const km::AlgorithmRow& row);

// Fills in the key's id, characteristics and material; the caller has placed the root of trust and
// the application's id and data. The blob is changed while it is checked, and put back. A secret
// that is not needed stays encrypted, and asks for neither id nor data.
[[nodiscard]] int deserializeKeyBlobCommon(km::MutableBytes blob, km::KeyContext& context,
                                           km::BootState boot, km::RowLookup lookup,
                                           bool needs_secret = true);

// Accepts a reference that lies in what is left, and leaves only what follows it.
[[nodiscard]] int km_check_indirect_data(km::IndirectData& data, std::size_t offset,
                                         std::size_t length);

// This device has no secure processing unit.
inline int spuKmInit() { return km::kNoSecureProcessor; }
