// What the location services keep in files, and the time as they see it. Failures of the file
// system are logged with its error number. loc_misc_utils.h has the helpers for texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "core/services/time/calendar/calendar.h"
#include "dataservices/location/task/list.h"

inline constexpr int kLocFileMode = 0660;

struct LocFSIface {
    static int fileSize(const char* path);  // or -1
    // How many bytes were read: 0 when the file does not open or `count` exceeds the capacity.
    static std::uint32_t read(void* buffer, std::uint32_t capacity, std::uint32_t count,
                              const char* path);
    // Creates the file. Without `append` it writes over its beginning. How many bytes were written.
    static std::uint32_t write(const void* data, std::uint32_t count, const char* path,
                               bool append);
    // 0 or -1.
    static int remove(const char* path);
    static int makeDirectory(const char* path, int mode);
    static int changeMode(const char* path, int mode);
    static int changeOwner(const char* path, int user, int group);
};

// Files of lines "key=value". Neither may be empty or hold "=" or a line feed. Both answer 0 or -1.
struct LocDBIface {
    // `value` gets the characters, without a NUL.
    static int read(const char* file, std::string_view key, loc::List<char>* value);
    // After a power cut the file is the old or the new one.
    static int write(const char* file, std::string_view key, std::string_view value);
};
// Where the key's line begins.
std::optional<std::size_t> LocDBIface_searchKey(std::string_view text, std::string_view key);

// The pseudo client id, under which assistance servers know this device. It is made at the first
// call in the device's life.
std::uint64_t loc_get_pcid();

struct LocOSIface {
    // The time service's, since 1980.
    static std::uint64_t timeOfDayMs();
    static std::uint32_t timeOfDaySeconds();
    static bool isTimeValid();
    static time_julian_type julianTime();
    static std::uint64_t uptimeMs();
    static std::uint32_t rtcSeconds();                  // `time_get_rtc_secs`
    static bool knowsAge(std::uint32_t storedSeconds);  // `time_knows_age`

    // Since 1970, as positions have it.
    struct UnixTime {
        std::uint64_t seconds;
        std::uint32_t microseconds;
    };
    static UnixTime unixTime();
    static std::uint64_t unixTimeMs();

    // How many bytes it has delivered: all, or none before the secure world has answered.
    static std::uint32_t randomBytes(void* buffer, std::uint32_t count);
};
