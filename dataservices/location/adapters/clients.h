// The adapters' clients. Their callbacks run in the context's task.
#pragma once

#include <cstdint>
#include <span>

#include "dataservices/location/records/engine_records.h"

class LocationAPI;  // to the adapters, only a client's identity

struct LocationCallbacks {
    std::uint32_t size = sizeof(LocationCallbacks);
    void (*capabilities)(LocationAPI* client, std::uint32_t mask) = nullptr;
    void (*response)(LocationAPI* client, LocationError error, std::uint32_t id) = nullptr;
    void (*collectiveResponse)(LocationAPI* client, std::span<const LocationError> errors,
                               std::span<const std::uint32_t> ids) = nullptr;
    void (*tracking)(LocationAPI* client, const Location& position) = nullptr;
    void (*batching)(LocationAPI* client, std::span<const Location> positions) = nullptr;
    void (*geofenceBreach)(LocationAPI* client, const dxi_loc_breach& breach) = nullptr;
    void (*singleShot)(LocationAPI* client, const Location& position,
                       LocationError error) = nullptr;
    void (*gnssData)(LocationAPI* client, const dxi_loc_gnss_data& data) = nullptr;
    void (*metaData)(LocationAPI* client, const LocationMetaData& data) = nullptr;
    void (*nmea)(LocationAPI* client, const dxi_loc_nmea& sentence) = nullptr;
    bool isOfModule = false;  // it gets nothing of what is kept for the firmware
};

struct LocationControlCallbacks {
    std::uint32_t size = sizeof(LocationControlCallbacks);
    void (*response)(LocationError error, std::uint32_t id) = nullptr;
};

enum class LocationTechnologyType : std::uint32_t { kGnss = 0, kTerrestrial = 1 };

// What one client may have at a time; a further one is answered with a failure.
inline constexpr std::size_t kLocMostSessions = 32;  // of each kind
inline constexpr std::size_t kLocMostGeofences = 256;
