// The modem's profiles, by the context that each describes. Every exchange waits up to five
// seconds. The calls answer 0, or a negative number: `kNoSuchContext` is the modem's word, with any
// other the caller still knows nothing.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/modem/idl/wds.h"

namespace pdp {

inline constexpr int kNoSuchContext = -5;
inline constexpr std::uint32_t kLongestApn = 150;
inline constexpr std::uint32_t kLongestCredential = 127;

// What is written: only the items that are there.
struct Changes {
    const char* apn = nullptr;
    const char* user = nullptr;
    const char* password = nullptr;
    std::optional<std::uint32_t> type = {};
    std::optional<std::uint8_t> authentication = {};
    // The profile keeps the IP families that it has beside this type's: others may need them.
    std::optional<std::uint32_t> added_type = {};

    bool fit() const;  // no text is longer than the modem takes it
};

// What is read. Type and APN are always there.
using Settings = wds_read_by_apn_resp;

// By its index.
[[nodiscard]] int read_profile(std::uint8_t index, wds_read_profile_resp* out);

}  // namespace pdp

int _m2mb_cid2APNIP(std::uint8_t cid, wds_context* out);
int _m2mb_pdp_getProfileSetting(std::uint8_t cid, pdp::Settings* out);
int _m2mb_pdp_setProfileSetting(std::uint8_t cid, const pdp::Changes& changes);
int _m2mb_pdp_getAttachParams(wds_attach_parameters_resp* out);

// These two answer the profile's index in place of 0.
int _m2mb_pdp_createProfileSetting_cid(std::uint8_t cid);
int _m2mb_pdp_cid2profile(std::uint8_t cid);
