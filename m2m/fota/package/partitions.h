// The numbers by which an update, and the images of its package, name flash partitions.
#pragma once

#include <cstdint>

namespace fota {

inline constexpr std::uint32_t kStatusPartition = 0;
inline constexpr std::uint32_t kApps = 1;
// Three views of "scrub": from its start, the copy of the application image; behind that, the
// package; and in its last ten blocks, the agents' backups. Only the package area is cut to size.
inline constexpr std::uint32_t kAppsBackup = 2;
inline constexpr std::uint32_t kPackageArea = 3;
inline constexpr std::uint32_t kAgentBackup = 4;
inline constexpr std::uint32_t kKcfStore = 5;
inline constexpr std::uint32_t kRam = 19;  // offsets are addresses in memory
inline constexpr std::uint32_t kPartitionIds = 35;

struct PartitionName {
    std::uint32_t id;
    const char* name;
};
inline constexpr PartitionName kPartitionNames[] = {
    {0, "t_fota_stat"},  {1, "apps"},         {2, "scrub"},      {3, "scrub"},
    {4, "scrub"},        {5, "ico"},          {6, "tz_backup"},  {7, "rpm_backup"},
    {8, "0:BACKUP"},     {10, "sbl"},         {11, "mibib"},     {12, "tz"},
    {13, "0:MBA"},       {14, "acdb"},        {15, "rpm"},       {16, "qdsp"},
    {17, "secdata"},     {18, "0:DEVCFG"},    {19, "0:QDSP"},    {30, "qdsp_tiny"},
    {31, "qdsp_paging"}, {32, "multi_image"}, {33, "tz_devcfg"}, {34, "tz_devcfg_backup"},
};

// No image may be written there: it would destroy the update's own state, or memory.
constexpr bool is_protected(std::uint32_t id) {
    return id == kStatusPartition || id == kAppsBackup || id == kPackageArea ||
           id == kAgentBackup || id == kRam;
}

}  // namespace fota
