#include "dataservices/location/adapters/flp.h"

namespace geon_core {

using enum LocationError;

std::uint32_t FlpLocationAdapter::startBatchingCommand(LocationAPI* api,
                                                       const LocationOptions& options) {
    const auto run = [=, this](const Client& client, Key key) {
        return startBatching(client, {key, options});
    };
    return newCommand("MsgStartBatching", api, run, "FLP Start Batching");
}

bool FlpLocationAdapter::updateBatchingOptionsCommand(LocationAPI* api, std::uint32_t id,
                                                      const LocationOptions& options) {
    return command("MsgUpdateBatching", {api, id}, [=, this](const Client&) {
        return updateBatching({api, id}, options);
    });
}

bool FlpLocationAdapter::stopBatchingCommand(LocationAPI* api, std::uint32_t id) {
    return command("MsgStopBatching", {api, id}, [=, this](const Client&) {
        return stopBatching({api, id});
    });
}

bool FlpLocationAdapter::getBatchedLocationsCommand(LocationAPI* api, std::uint32_t id,
                                                    std::uint32_t count) {
    return command("MsgGetBatchedLocations", {api, id}, [=, this](const Client& client) {
        if (client.callbacks.batching == nullptr) return kCallbackMissing;
        return find(batching_, {api, id}) != nullptr ? engine_.getBatchedLocations(count)
                                                     : kUnknownId;
    });
}

LocationError FlpLocationAdapter::startBatching(const Client& client, const Session& session) {
    if (client.callbacks.batching == nullptr) return kCallbackMissing;
    if (session.options.size == 0) return kInvalidParameter;
    if (!makeRoom(batching_, client.api)) return kFailure;
    const LocationError error =
        engine_.startBatching(session.key.id, session.options, settings_.batching);
    if (error == kSuccess) batching_.add_reserved(session);
    return error;
}

LocationError FlpLocationAdapter::updateBatching(Key key, const LocationOptions& options) {
    Session* session = find(batching_, key);
    if (session == nullptr) return kUnknownId;
    if (options.size == 0) return kInvalidParameter;
    if (const LocationError error = engine_.stopBatching(key.id); error != kSuccess) return error;
    const LocationError error = engine_.startBatching(key.id, options, settings_.batching);
    if (error == kSuccess) {
        session->options = options;
    } else {
        engine_.startBatching(key.id, session->options, settings_.batching);
    }
    return error;
}

// The engine has one batch: it goes on for the newest of the sessions that are left.
LocationError FlpLocationAdapter::stopBatching(Key key) {
    Session* session = find(batching_, key);
    if (session == nullptr) return kUnknownId;
    if (batching_.size() == 1) {
        if (const LocationError error = engine_.stopBatching(key.id); error != kSuccess)
            return error;
    }
    batching_.erase(session);
    if (batching_.empty()) {
        engine_.releaseBatch();
    } else {
        const Session& newest = batching_.end()[-1];
        engine_.startBatching(newest.key.id, newest.options, settings_.batching);
    }
    return kSuccess;
}

bool FlpLocationAdapter::reportLocations(std::span<const Location> positions) {
    for (const auto& [api, callbacks] : clients_) {
        if (callbacks.batching != nullptr && findOf(batching_, api) != nullptr)
            callbacks.batching(api, positions);
    }
    return true;
}

}  // namespace geon_core
