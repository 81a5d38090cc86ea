#include "dataservices/location/adapters/flp.h"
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
    const LocationError error =
        session.isTimeBased() ? multiplex() : startDistanceBased(client, session);
    if (error != kSuccess) {
        tracking_.erase(tracking_.end() - 1);
    } else if (session.isTimeBased()) {
        gnssDataOnly_ = session.forGnssData;
    }
    return error;
}

LocationError FlpLocationAdapter::startDistanceBased(const Client& client, const Session& session) {
    const std::size_t others = tracking_.count(
        [&](const Session& one) { return !one.isTimeBased() && one.key != session.key; });
    if (client.callbacks.isOfModule && others >= kMostDistanceBasedOfModules) return kFailure;
    return engine_.startDistanceBasedTracking(session.key.id, session.options);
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
    const Session old = session;
    if (!old.isTimeBased()) {
        if (const LocationError error = engine_.stopDistanceBasedTracking(old.key.id);
            error != kSuccess) {
            return error;
        }
    }
    session.options = options;
    LocationError error = kSuccess;
    if (session.isTimeBased()) {
        error = multiplex(old.isTimeBased());
        if (error != kSuccess)
            LOC_LOG(ERROR, "updateTimeBasedTrackingMultiplex failed, err %d", int(error));
    } else {
        multiplex();
        error = startDistanceBased(client, session);
    }
    if (error == kSuccess) return kSuccess;
    session = old;
    old.isTimeBased() ? multiplex() : engine_.startDistanceBasedTracking(old.key.id, old.options);
    return error;
}

LocationError FlpLocationAdapter::stopTracking(Key key) {
    Session* session = find(tracking_, key);
    if (session == nullptr) return kUnknownId;
    if (session->isTimeBased()) {
        eraseTracking(session);
        return multiplex();
    }
    const LocationError error = engine_.stopDistanceBasedTracking(key.id);
    if (error == kSuccess) eraseTracking(session);
    return error;
}

void FlpLocationAdapter::eraseTracking(Session* session) {
    if (session->forGnssData) gnssDataOnly_ = false;
    tracking_.erase(session);
}

LocationError FlpLocationAdapter::multiplex(bool anew) {
    if (hasGnssSingleShot()) {
        LOC_LOG(MEDIUM, "Single shot request active, ignore update multiplex request.");
        return kSuccess;
    }
    const Session* fastest = nullptr;
    for (const Session& session : tracking_) {
        if (!session.isTimeBased()) continue;
        if (fastest == nullptr || session.options.minInterval < fastest->options.minInterval)
            fastest = &session;
    }
    if (fastest == nullptr) {
        if (!engineInterval_ && !engineHasShot_) return kSuccess;
        engineInterval_.reset();
        engineHasShot_ = false;
        return engine_.stopSession();
    }
    // An engine that is away gets the session when it is back.
    if (!engine_.isOpen() || (engineInterval_ == fastest->options.minInterval && !anew))
        return kSuccess;
    const LocationError error = engine_.startTracking(settings_.accuracy, fastest->options);
    if (error != kSuccess) return error;
    engineInterval_ = fastest->options.minInterval;
    engineHasShot_ = false;
    return kSuccess;
}

}  // namespace geon_core
