// What describes the packet data networks: one profile for each context that exists. The data
// service and the AT parser share them, and they are kept in the flash folder.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "platform/modem/idl/wds.h"

namespace modem {

inline constexpr std::uint8_t kContexts = 16;  // from 1

struct Profile {
    std::uint32_t pdp_type = kWdsPdpIpv4v6;
    std::string apn{};
    std::uint8_t apn_class = 0;
    bool apn_disabled = false;
    std::uint8_t authentication = 0;
    std::string user{};
    std::string password{};
    std::string name{};

    bool allows(wds_ip_family family) const;
};

// By context.
const std::map<std::uint8_t, Profile>& profiles();

// False when the context or a value does not exist, or when another profile has the same PDP type
// and APN: the two name a profile. Both are false when the change cannot be stored.
[[nodiscard]] bool set_profile(std::uint8_t context, const Profile& profile);
[[nodiscard]] bool remove_profile(std::uint8_t context);

// The context; 0 when there is none. APNs are compared without case.
std::uint8_t find_profile(std::uint32_t pdp_type, std::string_view apn);
std::uint8_t free_context();

bool same_apn(std::string_view one, std::string_view other);

}  // namespace modem
