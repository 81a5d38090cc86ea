// What the assistance client keeps over a restart.
#pragma once

#include "dataservices/location/net/items.h"

namespace geon_orbd {

inline constexpr char kBootMarker[] = "orbd_modem_boot_time";
inline constexpr char kImageVersion[] = "imageverions";
inline constexpr char kDownloadTime[] = "orbddownloadtime";
inline constexpr char kIntegrityTime[] = "orbdintdownloadtime";
inline constexpr char kIntegrityCount[] = "orbd_int_dload_count";

// Daily counters of successes and of attempts. A server's URL names one too.
inline constexpr char kRequestRate[] = "orbd_request_rate";
inline constexpr char kIntegrityRequestRate[] = "orbd_int_request_rate";
inline constexpr char kRequestRetry[] = "orbd_request_retry";
inline constexpr char kIntegrityRequestRetry[] = "orbd_int_request_retry";
// When none of the assistance and integrity files that power cuts have broken off will count.
inline constexpr const char* kBrokenFiles[] = {"orbd_broken_files", "orbd_int_broken_files"};
inline constexpr std::uint32_t kSecondsForABrokenFile = 10'800;

class OrbdNvItems : public LocNvItems {
  public:
    OrbdNvItems() : LocNvItems("/location/readonly/orbd_nv_items.db") {}

    // The time of day. Until it is told, the clock for stored ages, which each power-on without a
    // backup battery puts on by half a day or more.
    static std::uint32_t seconds();

    std::uint32_t readTime(const char* name) const { return readNumber(name, kLocNoTime); }

    // A daily counter starts at 0 on every UTC day, and before the time is told with each power-on
    // without a backup battery. One that flash has no room for counts all the
    // same, until the next start.
    std::uint32_t countToday(const char* counter) const;
    void incrementToday(const char* counter);

  private:
    struct Unsaved {
        char counter[260];
        std::uint64_t day;
        std::uint32_t count;
    };

    mutable LocMutex mutex_;
    loc::List<Unsaved> unsaved_;
};

}  // namespace geon_orbd
