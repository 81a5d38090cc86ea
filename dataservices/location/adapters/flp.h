// Positions for all clients. The engine has one session without a distance: it runs at the shortest
// interval that anybody wants, and gives way to single shots. It also has one batch, which fills at
// the shortest interval and distance. Both follow from the lists of what clients want.
//
//     flp.cpp           clients, the control client, meta data, restarts
//     tracking.cpp      single_shots.cpp      batching.cpp
//     reports.cpp       positions and sentences on their way to the clients
//
// A command that answers a number gives the new session's id, or 0 when there is no memory; the
// others answer whether they were posted. The outcome comes to the client's response callback.
#pragma once

#include <optional>

#include "dataservices/location/adapters/adapters.h"
#include "dataservices/location/adapters/system_status.h"

namespace geon_core {

struct FlpSettings {
    BatchingSettings batching;
    std::uint8_t accuracy;
    bool intermediatePositions;
    std::uint32_t wwanAccuracyThreshold;  // metres
    bool modemWritesNmea;
    DelaySettings delay;
    bool noZppBeforeWwan;
    bool skipNmeaTimeCheck;
    bool nmeaForIntermediate;
};

class FlpLocationAdapter final : public GeonAdapterBase, private FlpTimer::Adapter {
  public:
    FlpLocationAdapter(ContextBase& context, const FlpSettings& settings);

    void initializeCommand(std::uint32_t batchSize);
    void addClientCommand(LocationAPI* client, const LocationCallbacks& callbacks);
    void removeClientCommand(LocationAPI* client);

    // These are answered to the control client, if there is one.
    void setControlCallbacksCommand(const LocationControlCallbacks& callbacks);
    std::uint32_t enableCommand(LocationTechnologyType technology);
    std::uint32_t disableCommand(LocationTechnologyType technology);
    std::uint32_t enableTerraWwanCommand();
    std::uint32_t disableTerraWwanCommand();

    std::uint32_t startTrackingCommand(LocationAPI* client, const LocationOptions& options,
                                       bool forGnssData);
    bool updateTrackingOptionsCommand(LocationAPI* client, std::uint32_t id,
                                      const LocationOptions& options);
    bool stopTrackingCommand(LocationAPI* client, std::uint32_t id);

    std::uint32_t getSingleShotCommand(LocationAPI* client, const SingleShotOptions& options);
    bool cancelSingleShotCommand(LocationAPI* client, std::uint32_t id);
    std::uint32_t getBestAvailablePositionCommand(LocationAPI* client);

    std::uint32_t startBatchingCommand(LocationAPI* client, const LocationOptions& options);
    bool updateBatchingOptionsCommand(LocationAPI* client, std::uint32_t id,
                                      const LocationOptions& options);
    bool stopBatchingCommand(LocationAPI* client, std::uint32_t id);
    bool getBatchedLocationsCommand(LocationAPI* client, std::uint32_t id, std::uint32_t count);

    std::uint32_t getBackoffTimeCommand(LocationAPI* client);
    std::uint32_t getGnssEnergyConsumedCommand(LocationAPI* client);

    bool reportLocations(std::span<const Location> positions) override;
    bool reportPosition(const Location& position, const LocationExtended& extended,
                        LocationStatus status, std::uint32_t session) override;
    bool reportWwanFix(const Location& position, LocationError error) override;
    bool reportNmea(std::string_view sentence) override;
    bool reportSv(std::span<GnssSv> satellites) override;
    void handleEngineDownEvent() override;

  private:
    static constexpr std::uint32_t kSingleShotTimer = 1;  // its kind

    struct Session {
        Key key;
        LocationOptions options;
        bool forGnssData = false;
        std::uint32_t opening = 0;  // of the engine that has it, when it is distance-based
        std::optional<std::uint64_t> lastMs = {};  // its last position, by the uptime

        bool isTimeBased() const { return options.minDistance == 0; }
    };
    struct SingleShot {
        Key key;
        std::uint64_t startMs;  // of the uptime
        SingleShotOptions options;
    };

    template <typename Item>
    static Item* find(const loc::List<Item>& list, Key key) {
        return list.find([=](const Item& one) { return one.key == key; });
    }
    template <typename Item>
    static Item* findOf(const loc::List<Item>& list, const LocationAPI* client) {
        return list.find([=](const Item& one) { return one.key.client == client; });
    }
    // What the engine does for all.
    struct InEngine {
        std::uint32_t opening = 0;                   // of the engine that does it
        std::optional<std::uint32_t> interval = {};  // of the session; nothing: it does not track
        bool hasShot = false;                        // it is for a single shot
        bool seeksCells = false;                     // for single shots of low power
        std::optional<LocationOptions> batch = {};
    };
    InEngine& inEngine();

    // For one more session of the client; false when it has as many as it may. After it
    // `add_reserved` cannot fail.
    template <typename Item>
    static bool makeRoom(loc::List<Item>& list, const LocationAPI* client) {
        return list.count([=](const Item& one) { return one.key.client == client; }) <
                   kLocMostSessions &&
               list.reserve(list.size() + 1);
    }

    // The function's result, unless it is nothing, is the client's response.
    template <typename Function>
    bool command(const char* name, Key key, Function function, Start start = {}) {
        const auto run = [=](const Client& client) {
            const std::optional<LocationError> error = function(client);
            if (error) client.callbacks.response(client.api, *error, key.id);
        };
        return postCommand(name, key, run, start);
    }
    // The same under a new id, which the function gets as well.
    template <typename Function>
    std::uint32_t newCommand(const char* name, LocationAPI* api, Function function,
                             Start start = {}) {
        const Key key{api, generateSessionId()};
        const auto run = [=](const Client& client) { return function(client, key); };
        return command(name, key, run, start) ? key.id : 0;
    }
    template <typename Function>
    std::uint32_t controlCommand(const char* name, Function function);

    void cleanUp() override;
    void removeClient(LocationAPI* client);
    void settle() override;

    LocationError startTracking(const Client& client, const Session& session);
    LocationError startDistanceBased(const Client& client, Session& session);
    std::optional<LocationError> updateTracking(const Client& client, Key key,
                                                const LocationOptions& options);
    LocationError changeTracking(const Client& client, Session& session,
                                 const LocationOptions& options);
    LocationError stopTracking(Key key);
    // Makes the engine's session fit the time-based ones.
    LocationError multiplex();
    // Whether the client, or any for null, has a session for GNSS data, or one for positions.
    bool tracks(const LocationAPI* client, bool forGnssData) const;
    // Whether the session's position is for the client. With somebody else's shorter interval most
    // come too early.
    bool takesPosition(const LocationAPI* client, LocationStatus status, std::uint32_t session);

    LocationError getSingleShot(const Client& client, Key key, const SingleShotOptions& options);
    LocationError cancelSingleShot(Key key);
    LocationError startGnssShot(const SingleShot& shot);
    LocationError startCellShot();
    const SingleShot* findShot(bool lowPower) const;
    bool getGoodBestPosition(Location* position);
    void answerSingleShot(const SingleShot& shot, const Location& position, LocationError error);
    void postSingleShotTimeout(std::uint32_t kind) override;
    void expireSingleShots();
    void afterSingleShots();

    LocationError startBatching(const Client& client, const Session& session);
    LocationError updateBatching(Key key, const LocationOptions& options);
    LocationError stopBatching(Key key);
    // Makes the engine's batch fit all of them.
    LocationError multiplexBatch();

    bool wantsNmea() const;
    void writeNmea(const Location& position, const LocationExtended& extended,
                   LocationStatus status);
    void reportGnssData();

    const FlpSettings settings_;
    LocationControlCallbacks control_;
    InEngine inEngine_{};

    loc::List<Session> tracking_;
    loc::List<SingleShot> shots_;
    FlpTimer timer_{this, kSingleShotTimer, true};
    loc::List<Session> batching_;

    UsedSatellites used_{};
    SystemStatus status_;
};

}  // namespace geon_core
