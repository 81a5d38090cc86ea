/*
 * Fills the settings from defaults and the configuration file, then takes over the server lists
 * that the engine reports. The constructor reads the file once, and a second time in test mode,
 * which the first pass has to find out. Both setters send their list through the same filter and
 * replace the stored one only if a name is left, so an empty report keeps the earlier names. The
 * two const methods work out their answers from the settings at each call and store nothing.
 */
#include "dataservices/location/orbd/config.h"

#include <algorithm>
#include <cstring>

#include "dataservices/location/api/loc_cfg.h"
#include "dataservices/location/net/product.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdConfig");

namespace geon_orbd {
namespace {

constexpr char kFile[] = "/location/location.conf";
// Two days and seven days in seconds; both ends are allowed.
constexpr std::uint32_t kShortestInterval = 172'800, kLongestInterval = 604'800;

// How many were kept.
std::size_t gather(const ServerNames& from, bool dropsRepetitions, ServerNames* to) {
    *to = {};
    // Kept names close up at the front in their old order: "a", "", "b" becomes "a", "b".
    // isEmpty() looks at the first entry alone and relies on this.
    std::size_t count = 0;
    for (const std::string_view name : from.names) {
        // The comparison needs terminated names. copy() writes no terminator, so it comes from
        // clearing the whole list above.
        const bool is_repeated = std::find(to->names, to->names + count, name) != to->names + count;
        if (!name.empty() && !(dropsRepetitions && is_repeated))
            name.copy(to->names[count++], name.size());
    }
    return count;
}

}  // namespace

OrbdConfig::OrbdConfig() {
    // Comes before the file is read, so that NTP_SERVER can replace it.
    std::strcpy(timeServers.names[0], loc::product::kTimeServer);
    const loc_config_entry always[] = {
        loc_number_entry("CAPABILITIES", capabilities),
        loc_number_entry("ORBD_VERSION_CHECK", versionCheck),
        loc_number_entry("ORBD_INTERVAL", interval),
        loc_text_entry("NTP_SERVER", timeServers.names[0]),
        loc_text_entry("ORBD_CA_PATH", caPath),
        loc_number_entry("ORBD_MP_ONLY", engineOnly),
        loc_number_entry("NTP_MP_ONLY", ntpEngineOnly),
        loc_number_entry("ORBD_INTEGRITY_DOWNLOAD_ENABLED", integrityEnabled),
        loc_number_entry("DEVICE_PROFILE_TYPE", profileType),
        loc_number_entry("ORBD_FILE_DURATION_HOURS", durationHours),
        loc_number_entry("ORBD_URL_DURATION_UPDATE_ENABLED", urlDurationUpdate),
        loc_number_entry("ORBD_URL_REGION_UPDATE_ENABLED", urlRegionUpdate),
        loc_number_entry("ORBD_TEST_ENABLED", testEnabled),
        loc_number_entry("ORBD_SYSTEM_TIME_INJECT", systemTimeInject),
    };
    const loc_config_entry in_test_mode[] = {
        loc_number_entry("NTP_INTERVAL", ntpInterval),
        loc_number_entry("RETRY_INTERVAL_BASE", retryBase),
        loc_number_entry("ORBD_RETRY_LONG_INTERVAL", retryLong),
        loc_number_entry("ORBD_RETRY_TIMES_CAP", retryCap),
        loc_number_entry("NTP_RETRY_TIMES_CAP", ntpRetryCap),
        loc_text_entry("ORBD_UA_MANUFACTURER", manufacturer),
        loc_text_entry("ORBD_UA_MODEL", model),
        loc_text_entry("ORBD_UA_CARRIER", carrier),
        loc_text_entry("ORBD_UA_BRAND", brand),
        loc_number_entry("ORBD_THROTTLE_ENABLED", throttle),
        loc_number_entry("ORBD_FORCE_HTTP", forceHttp),
        loc_number_entry("ORBD_FORCE_HTTPS", forceHttps),
        loc_number_entry("ORBD_INT_RATE_CHECK_MIN_PER_DAY", minutesPerDay),
        loc_number_entry("ORBD_INT_BACKOFF_RETRY_INTERVAL", backoffRetryInterval),
    };
    loc_read_conf(kFile, always);
    // testEnabled comes from the first table, so the two reads cannot be swapped or merged.
    if (testEnabled) {
        loc_read_conf(kFile, in_test_mode);
    } else if (interval < kShortestInterval || interval > kLongestInterval) {
        // A value that is too short also becomes the longest one: 100,000 gives 604,800, not
        // 172,800. Test mode skips this check and keeps its short intervals.
        LOC_LOG(ERROR, "ORBD_INTERVAL %u is out of range, using %u", interval, kLongestInterval);
        interval = kLongestInterval;
    }
}

std::uint32_t OrbdConfig::fileDurationHours() const {
    // A duration from the file wins over the profile; 0 means that none is set.
    if (durationHours != 0) return durationHours;
    if (profileType == 1 || profileType == 2) return 168;
    // Profile 4 gives one day, and any other one, the default 0 included, gives three.
    return profileType == 4 ? 24 : 72;
}

bool OrbdConfig::asksForTimeItself() const {
    constexpr std::uint32_t kEngineAsksForTime = 0x10;
    // With the bit set, as in 0x11, the answer is false; with the default of 0 it is true.
    return (capabilities & kEngineAsksForTime) == 0;
}

void OrbdConfig::setAssistanceServers(const ServerNames& servers) {
    ServerNames kept;
    if (gather(servers, false, &kept) == 0)
        return LOC_LOG(HIGH, "the engine names no assistance server");
    assistanceServers = kept;
    LOC_LOG(MEDIUM, "ORBD server: %s %s %s", servers.names[0], servers.names[1], servers.names[2]);
}

void OrbdConfig::setTimeServers(const ServerNames& servers) {
    ServerNames kept;
    const std::size_t count = gather(servers, true, &kept);
    if (count == 0) return LOC_LOG(HIGH, "the engine names no time server");
    timeServers = kept;
    LOC_LOG(MEDIUM, "Ntp server Size:%zu : %s, %s, %s", count, kept.names[0], kept.names[1],
            kept.names[2]);
}

}  // namespace geon_orbd
