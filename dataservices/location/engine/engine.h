// The modem's location engine, as the adapters use it.
//
//     client.h        the client of the modem's service, and requests that wait for their outcome
//     connection.cpp  adapters, the event mask, opening and closing, restarts of the engine
//     sessions.cpp    positions, geofences and batches
//     assistance.cpp  what helps the engine: time, assistance data, cells
//     events.cpp      indications become messages for the adapters (listener.h); convert.h has
//                     their records
//
// Everything here is called in the context's task and may wait for the modem, unless its line says
// otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "dataservices/location/engine/client.h"
#include "dataservices/location/engine/listener.h"
#include "dataservices/location/task/list.h"
#include "dataservices/location/task/task.h"
#include "dataservices/location/task/timer.h"

namespace geon_core {

// What an adapter wants to hear of.
enum EventMask : std::uint32_t {
    kPositionEvents = 0x1,
    kSatelliteEvents = 0x2,
    kNmeaEvents = 0x4,
    kPositionNmeaEvents = 0x8,
    kAssistanceEvents = 0x20,
    kStatusEvents = 0x100,
    kBatchFullEvents = 0x800,
    kLiveBatchEvents = 0x1000,
    kBreachEvents = 0x2000,
    kDwellEvents = 0x40000,
    kTerrestrialEvents = 0x80000,
};
// The same as the modem's service numbers it.
std::uint64_t convertMask(std::uint32_t mask, bool sessionRuns);

// Of what helps the engine.
enum class GeonResult : std::uint32_t { kSuccess = 0, kFailure = 1, kInvalid = 2 };

// The adapters, and what is known of the engine without asking.
class GeonApiBase {
  public:
    static constexpr std::size_t kMostAdapters = 10;

    bool isFeatureSupported(std::uint32_t index) const;

    // Until one answers true.
    template <typename... Parameters, typename... Arguments>
    void report(bool (GeonListener::*slot)(Parameters...), const Arguments&... arguments) {
        for (std::size_t i = 0; i < count_; ++i) {
            if ((adapters_[i].listener->*slot)(arguments...)) return;
        }
    }

  protected:
    bool add(GeonListener& adapter, std::uint32_t mask);  // false: the table is full
    void remove(GeonListener& adapter);
    bool hasAdapters() const { return count_ != 0; }
    std::uint32_t joinedMask() const;
    void tellAll(void (GeonListener::*slot)());
    void storeFeatures(std::span<const std::uint8_t> bits);  // only the first are kept

  private:
    struct Entry {
        GeonListener* listener;
        std::uint32_t mask;
    };

    Entry adapters_[kMostAdapters] = {};
    std::size_t count_ = 0;
    std::uint8_t features_[100] = {};
    bool hasFeatures_ = false;
};

struct BatchingSettings {
    std::uint8_t accuracy;
    std::uint32_t timeoutMs;  // 0: none
    bool batchAll;
};

class GeonApiV02 final : public GeonApiBase, public loc::Allocated {
  public:
    explicit GeonApiV02(MsgTask& task);

    // ---- The connection

    // The first adapter opens the engine and the last one closes it. While the modem's service is
    // away, the open is tried again every five seconds.
    void addAdapter(GeonListener& adapter, std::uint32_t mask);
    void removeAdapter(GeonListener& adapter);

    bool isOpen() const { return client_.isOpen(); }
    // Counts the opens: the engine has forgotten what was made under another number.
    std::uint32_t opening() const { return opening_; }
    // Events beyond those of the adapters' masks.
    LocationError updateEventMask(std::uint32_t bits, bool add);

    // ---- Positions. Accuracy: 0 low, 1 medium, else high. What is stopped, removed or released
    // has ended for the caller; while the modem refuses or is silent, it is asked again.

    LocationError startSingleShot(std::uint8_t accuracy, const SingleShotOptions& options);
    LocationError startTracking(std::uint8_t accuracy, const LocationOptions& options);
    void stopSession();  // of either; there is one
    LocationError startDistanceBasedTracking(std::uint32_t id, const LocationOptions& options);
    void stopDistanceBasedTracking(std::uint32_t id);
    LocationError getBestAvailablePosition(Location* position);
    LocationError requestWwanFix();  // answered by `reportWwanFix`

    // ---- Geofences. Confidence: 2, 3, else the lowest.

    LocationError addGeofence(std::uint32_t transaction, const GeofenceInfo& area,
                              const GeofenceOption& option, std::uint32_t confidence,
                              std::uint32_t* engineId);
    void removeGeofence(std::uint32_t engineId);

    // ---- The batch; there is one

    void setBatchSize(std::uint32_t size) { wantedBatchSize_ = size; }
    LocationError startBatching(std::uint32_t id, const LocationOptions& options,
                                const BatchingSettings& settings);
    void stopBatching(std::uint32_t id);
    // To `reportLocations`. A full batch is read without being asked for.
    LocationError getBatchedLocations(std::uint32_t count) { return readBatch(count, true); }
    void releaseBatch();

    // ---- The engine's own state

    LocationError getBackoffTime(LocationMetaData* data);
    LocationError getGnssEnergyConsumed(LocationMetaData* data);

    // ---- What helps it

    GeonResult setOrbdVersionCheck(std::uint32_t value);  // 0 to 3
    GeonResult injectGeonPcid(std::uint64_t pcid);
    GeonResult injectOrbdData(std::span<const std::uint8_t> data);
    // It was `utcMs` since 1970 at the uptime `referenceMs`.
    GeonResult injectTime(std::uint64_t utcMs, std::uint64_t referenceMs,
                          std::uint32_t uncertaintyMs);
    GeonResult injectPosition(double latitude, double longitude, float accuracy);
    GeonResult requestOrbdServers();  // to `reportOrbdServers`
    void requestOrbdConfigInfo(std::uint32_t mask,
                               std::uint32_t source);  // to `reportOrbdConfigInfo`

    // ---- Positions from cells. Air interfaces are numbered as their server does.

    LocationError enableTerraWwan() { return switchTerraWwan(true); }
    LocationError disableTerraWwan() { return switchTerraWwan(false); }
    GeonResult injectTerraWwanResult(loc_terrestrial_result_req result);
    GeonResult getObservations(std::span<loc_observation> observations, std::uint32_t* count);
    GeonResult getCells(loc_cells_ind* cells);

  private:
    static constexpr std::uint32_t kOutcomeWaitMs = 1000;
    // The modem numbers both kinds of session alike: this one is kept for the kind without a
    // distance.
    static constexpr std::uint8_t kTimeBasedSession = 0;

    struct DistanceSession {
        std::uint32_t id;
        std::uint8_t number;  // at the modem
    };

    // A request that must reach the modem in the end: it runs on although nobody wants it, or keeps
    // a full batch.
    struct Insistence {
        std::uint32_t message;
        std::uint32_t number;  // what it is about; of the batch: its positions
    };

    bool open();
    void close();
    void tryOpen();
    void restart(std::uint32_t opening);
    std::uint64_t wantedMask() const;
    LocationError registerEvents();

    LocationError startSession(std::uint8_t accuracy, std::uint32_t intervalMs, bool isSingle,
                               std::uint32_t timeoutMs);
    std::uint8_t freeSessionNumber() const;
    LocationError send(const Insistence& what);
    void insist(const Insistence& what);
    void askAgain();  // for the right events, and for what is outstanding
    bool isOutstanding(const Insistence& what) const;
    void forget(std::uint32_t message);  // it is not insisted on any more
    LocationError readBatch(std::uint32_t count, bool reportsNone);
    LocationError askBatchSize();
    LocationError switchTerraWwan(bool on);

    // Both of these run in the thread of the message framework.
    void onEvent(std::uint32_t id, const void* payload);
    void onResponse(std::uint32_t id, const void* payload);
    void onPosition(const loc_position_ind& indication);
    void onNmea(const loc_nmea_ind& indication);
    // Without a number it is the batch's.
    void postPosition(const Location& position, const LocationExtended& extended,
                      LocationStatus status, std::optional<std::uint8_t> number = {});
    std::uint32_t sessionOf(std::optional<std::uint8_t> number) const;

    static LocationError toError(LocClientStatus status);
    // Success is an indication with the status 0.
    template <typename Indication>
    LocationError ask(std::uint32_t id, const void* request, Indication* outcome) {
        const LocClientStatus status =
            loc_sync_send_req(client_, id, request, kOutcomeWaitMs, outcome);
        if (status != LocClientStatus::kSuccess) return toError(status);
        return outcome->status == 0 ? LocationError::kSuccess : LocationError::kFailure;
    }
    template <typename Indication>
    LocationError ask(std::uint32_t id, const void* request) {
        Indication outcome{};
        return ask(id, request, &outcome);
    }

    MsgTask& task_;
    LocClient client_;
    std::uint32_t opening_ = 0;
    std::uint32_t furtherMask_ = 0;
    bool sessionActive_ = false;
    loc::List<DistanceSession> distanceSessions_;
    loc::List<Insistence> outstanding_;
    LocUtilTimer againTimer_{"geon_again_timer"};  // for the open, too
    bool batchingActive_ = false;
    std::uint32_t wantedBatchSize_ = 0;
    std::uint32_t batchSize_ = 0;  // as the engine has accepted it; 0: not asked yet
    std::uint32_t transaction_ = 0;
};

// There is one, for the life of the system.
class ContextBase : public loc::Allocated {
  public:
    explicit ContextBase(MsgTask& task) : task_(task), engine_(task) {}

    MsgTask& task() const { return task_; }  // "LocHalWorker"
    GeonApiV02& engine() { return engine_; }

  private:
    MsgTask& task_;
    GeonApiV02 engine_;
};

struct LocDualContext {
    // From any thread. The first call makes it; null when there is no memory for that. `first` is
    // posted to its task.
    static ContextBase* getContext(const char* name, LocMsg* first = nullptr);
};

}  // namespace geon_core
