#include "dataservices/location/adapters/flp.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("FlpLocationAdapter");

namespace geon_core {
namespace {

using enum LocationError;

// The modem has 255 numbers for them. The last ones are kept for the firmware.
constexpr std::size_t kMostDistanceBasedOfModules = 224;

}  // namespace

std::uint32_t FlpLocationAdapter::startTrackingCommand(LocationAPI* api,
                                                       const LocationOptions& options,
                                                       bool forGnssData) {
    const auto run = [=, this](const Client& client, Key key) {
        return startTracking(client, {key, options, forGnssData});
    };
    return newCommand("MsgStartTracking", api, run, "FLP Start Tracking");
}

bool FlpLocationAdapter::updateTrackingOptionsCommand(LocationAPI* api, std::uint32_t id,
                                                      const LocationOptions& options) {
    return command("MsgUpdateTracking", {api, id}, [=, this](const Client& client) {
        return updateTracking(client, {api, id}, options);
    });
}

bool FlpLocationAdapter::stopTrackingCommand(LocationAPI* api, std::uint32_t id) {
    return command("MsgStopTracking", {api, id}, [=, this](const Client&) {
        return stopTracking({api, id});
    });
}

LocationError FlpLocationAdapter::startTracking(const Client& client, const Session& session) {
    const bool can_report = session.forGnssData ? client.callbacks.gnssData != nullptr
                                                : client.callbacks.tracking != nullptr;
    if (!can_report) return kCallbackMissing;
    if (session.options.size == 0) return kInvalidParameter;
    if (!makeRoom(tracking_, client.api)) return kFailure;
    tracking_.add_reserved(session);
    Session& added = tracking_.end()[-1];
    const LocationError error =
        added.isTimeBased() ? multiplex() : startDistanceBased(client, added);
    if (error == kFailure && hasWaitedForEngine_ && added.isTimeBased()) {
        // The client counts on it already, and an engine that has just come is asked again.
        settleLater();
        return kSuccess;
    }
    if (error != kSuccess) {
        tracking_.erase(&added);
        settle();
    }
    return error;
}

LocationError FlpLocationAdapter::startDistanceBased(const Client& client, Session& session) {
    const std::size_t others = tracking_.count(
        [&](const Session& one) { return !one.isTimeBased() && one.key != session.key; });
    if (client.callbacks.isOfModule && others >= kMostDistanceBasedOfModules) return kFailure;
    const LocationError error = engine_.startDistanceBasedTracking(session.key.id, session.options);
    if (error == kSuccess) session.opening = engine_.opening();
    return error;
}

std::optional<LocationError> FlpLocationAdapter::updateTracking(const Client& client, Key key,
                                                                const LocationOptions& options) {
    if (find(shots_, key) != nullptr) return std::nullopt;
    if (options.size == 0) return kInvalidParameter;
    Session* session = find(tracking_, key);
    if (session == nullptr) {
        LOC_LOG(ERROR, "Unknown session ID %d for client %p", int(key.id),
                static_cast<void*>(key.client));
        return kUnknownId;
    }
    return changeTracking(client, *session, options);
}

// When it fails, the old options stay in force.
LocationError FlpLocationAdapter::changeTracking(const Client& client, Session& session,
                                                 const LocationOptions& options) {
    const LocationOptions old = session.options;
    if (session.isTimeBased()) {
        inEngine().interval.reset();  // it begins anew
    } else {
        engine_.stopDistanceBasedTracking(session.key.id);
        session.opening = 0;
    }
    session.options = options;
    LocationError error = kSuccess;
    if (session.isTimeBased()) {
        error = multiplex();
        if (error != kSuccess)
            LOC_LOG(ERROR, "updateTimeBasedTrackingMultiplex failed, err %d", int(error));
    } else {
        error = startDistanceBased(client, session);
    }
    if (error != kSuccess) session.options = old;
    settle();
    return error;
}

LocationError FlpLocationAdapter::stopTracking(Key key) {
    Session* session = find(tracking_, key);
    if (session == nullptr) return kUnknownId;
    if (!session->isTimeBased()) engine_.stopDistanceBasedTracking(key.id);
    tracking_.erase(session);
    settle();
    return kSuccess;
}

LocationError FlpLocationAdapter::multiplex() {
    if (findShot(false) != nullptr) {
        LOC_LOG(MEDIUM, "Single shot request active, ignore update multiplex request.");
        return kSuccess;
    }
    const Session* fastest = nullptr;
    for (const Session& session : tracking_) {
        if (!session.isTimeBased()) continue;
        if (fastest == nullptr || session.options.minInterval < fastest->options.minInterval)
            fastest = &session;
    }
    InEngine& now = inEngine();
    // An engine that is away gets the session when it is back.
    if (!engine_.isOpen()) return kSuccess;
    if (fastest == nullptr) {
        engine_.stopSession();
        now.interval.reset();
        now.hasShot = false;
        return kSuccess;
    }
    if (now.interval == fastest->options.minInterval) return kSuccess;
    now.interval.reset();
    const LocationError error = engine_.startTracking(settings_.accuracy, fastest->options);
    if (error != kSuccess) return error;
    now.interval = fastest->options.minInterval;
    now.hasShot = false;
    return kSuccess;
}

bool FlpLocationAdapter::takesPosition(const LocationAPI* client, LocationStatus status,
                                       std::uint32_t session) {
    const std::uint64_t now = LocOSIface::uptimeMs();
    const std::uint32_t interval = inEngine().interval.value_or(0);
    bool takes = false;
    for (Session& one : tracking_) {
        const std::uint32_t own = one.isTimeBased() ? kTimeBasedPosition : one.key.id;
        if (one.key.client != client || one.forGnssData || own != session) continue;
        const bool waits = one.isTimeBased() && one.options.minInterval > interval && one.lastMs;
        if (waits && now + interval / 2 < *one.lastMs + one.options.minInterval) continue;
        if (status != LocationStatus::kIntermediate) one.lastMs = now;
        takes = true;
    }
    return takes;
}

bool FlpLocationAdapter::tracks(const LocationAPI* client, bool forGnssData) const {
    return tracking_.find([=](const Session& one) {
        return (client == nullptr || one.key.client == client) && one.forGnssData == forGnssData;
    }) != nullptr;
}

}  // namespace geon_core
