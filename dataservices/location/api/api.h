// A client of the location services, and the client that switches them on and off. The adapters
// come with the first client that needs them and go with the last one.
//
// From any thread. An operation only posts its command: the outcome comes to the response callback,
// in the location task. An id of 0, or false, means that nothing was posted.
#pragma once

#include <cstdint>
#include <span>

#include "dataservices/location/adapters/clients.h"
#include "dataservices/location/task/list.h"

inline constexpr char kLocationConfigFile[] = "/location/location.conf";

struct LocationConfig {
    std::uint32_t enabled = 1;
    std::uint32_t batchSize = 40;
    std::uint32_t batchSessionTimeout = 0;
    std::uint32_t accuracy = 2;
    std::uint32_t mode = 0;
    std::uint32_t intermediatePositions = 0;
    std::uint32_t singleShotTimeoutMs = 60'000;
    std::uint32_t wwanAccuracyThreshold = 1000;
    std::uint8_t nmeaProvider = 0;
    std::uint8_t batchAllPositions = 1;
    std::uint32_t integrityWaitSeconds = 5;
    std::uint32_t integrityRetryLimit = 5;
    std::uint32_t noZppBeforeWwan = 0;
    std::uint32_t disableNmeaTimeCheck = 0;
    std::uint32_t nmeaForIntermediate = 1;
};

class LocationAPI : public loc::Allocated {
  public:
    // The first one reads the configuration. Null: one of the first three callbacks is missing, the
    // configuration has location disabled, or there is no memory.
    static LocationAPI* createInstance(const LocationCallbacks& callbacks);
    // Ends all that the client has started. Reports that are on their way still come; no other
    // client gets this address until they have.
    void destroy();
    void updateCallbacks(const LocationCallbacks& callbacks);

    static const LocationConfig& config();
    static bool isEnabled();  // by the control client, if there is one
    // Commands and reports that wait for the location task.
    static std::uint32_t pendingMessages();

    std::uint32_t startTracking(const LocationOptions& options);
    bool stopTracking(std::uint32_t id);
    bool updateTrackingOptions(std::uint32_t id, const LocationOptions& options);

    std::uint32_t startBatching(const LocationOptions& options);
    bool stopBatching(std::uint32_t id);
    bool updateBatchingOptions(std::uint32_t id, const LocationOptions& options);
    bool getBatchedLocations(std::uint32_t id, std::uint32_t count);

    loc::List<std::uint32_t> addGeofences(std::size_t count, const GeofenceOption* options,
                                          const GeofenceInfo* areas);
    bool removeGeofences(std::span<const std::uint32_t> ids);
    void modifyGeofences();  // these three are not supported
    void pauseGeofences();
    void resumeGeofences();

    std::uint32_t getSingleShot(std::uint32_t powerLevel);  // 1: what costs little power will do
    bool cancelSingleShot(std::uint32_t id);
    std::uint32_t getBestAvailablePosition();

    std::uint32_t startGnssData();
    bool stopGnssData(std::uint32_t id) { return stopTracking(id); }
    std::uint32_t getBackoffTime();
    std::uint32_t getGnssEnergyConsumed();

  private:
    LocationAPI() = default;
};

// There is at most one. It keeps the tracking adapter while it exists.
class LocationControlAPI : public loc::Allocated {
  public:
    // Null without a response callback, and as for a client.
    static LocationControlAPI* createInstance(const LocationControlCallbacks& callbacks);
    void destroy();

    std::uint32_t enable(LocationTechnologyType technology);
    std::uint32_t disable(LocationTechnologyType technology);
    std::uint32_t enableTerraWwan();
    std::uint32_t disableTerraWwan();

    bool isGnssEnabled() const { return gnss_; }
    bool isTerraWwanEnabled() const { return terrestrial_; }

  private:
    LocationControlAPI() = default;

    bool gnss_ = true;
    bool terrestrial_ = false;
};
