// Where things lie in the Kcf store, for its agents.
#pragma once

#include <cstdint>
#include <iterator>

#include "m2m/fota/agents/xkcf.h"

namespace xkcf {

inline constexpr std::uint32_t kRewrittenSize = 0x40200;  // what the agents back up

struct Container {
    std::uint32_t offset;
    std::uint32_t magic_id, magic;  // the next id is the count, the version or a length
};
inline constexpr Container kContainers[] = {
    // by XKCF_CONTAINER
    {0, 0, 0xFEDC},
    {992, 4096, 0xDEADBEEF},
    {1024, 8192, 0xBACCBEEF},
    {0x40000, 0x2A00, 0xCEF5BEEF},
    {0x100000, 11008, 0xA5A5BEEF},
};

inline constexpr std::uint32_t kHeaderVersionId = 1;
inline constexpr std::uint32_t kRestoreDoneId = 4098, kRestoreFlagId = 4099;

// A profile has four items: its magic, its length, a word and its data.
inline constexpr std::uint32_t kProfileIds[] = {8448, 8464, 8480, 8512, 8528};
inline constexpr int kProfiles = fota::kKcfProfiles;
static_assert(std::size(kProfileIds) == kProfiles);
inline constexpr std::uint32_t kProfileLength = 1, kProfileData = 3;  // added to its id
inline constexpr std::uint32_t kProfileMagic = 0xC5C5BEEF;
inline constexpr std::uint32_t kProfileDataSize = 30708;

// These two take an item that exists, and ask neither its rule nor its container.
std::uint32_t load(const std::uint8_t* base, std::uint32_t container, std::uint32_t id);
void store(std::uint8_t* base, std::uint32_t container, std::uint32_t id, std::uint32_t value);

// Its magic is right, and so is the item behind it.
bool has_valid_start(const std::uint8_t* base, std::uint32_t container);

}  // namespace xkcf
