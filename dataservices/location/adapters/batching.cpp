#include "dataservices/location/adapters/flp.h"

namespace geon_core {

namespace {

using enum LocationError;

constexpr std::uint32_t kBatch = 1;  // its number at the engine
constexpr std::uint32_t kNoDistance = 0xFFFFFFFF;

}  // namespace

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
    batching_.add_reserved(session);
    const LocationError error = multiplexBatch();
    if (error != kSuccess) {
        batching_.erase(batching_.end() - 1);
        settle();
    }
    return error;
}

// When it fails, the old options stay in force.
LocationError FlpLocationAdapter::updateBatching(Key key, const LocationOptions& options) {
    Session* session = find(batching_, key);
    if (session == nullptr) return kUnknownId;
    if (options.size == 0) return kInvalidParameter;
    const LocationOptions old = std::exchange(session->options, options);
    const LocationError error = multiplexBatch();
    if (error != kSuccess) {
        session->options = old;
        settle();
    }
    return error;
}

LocationError FlpLocationAdapter::stopBatching(Key key) {
    Session* session = find(batching_, key);
    if (session == nullptr) return kUnknownId;
    batching_.erase(session);
    settle();
    return kSuccess;
}

LocationError FlpLocationAdapter::multiplexBatch() {
    InEngine& now = inEngine();
    if (!engine_.isOpen()) return kSuccess;
    if (batching_.empty()) {
        engine_.stopBatching(kBatch);
        engine_.releaseBatch();
        now.batch.reset();
        return kSuccess;
    }
    LocationOptions all = batching_[0].options;
    for (const Session& one : batching_) {
        const std::uint32_t distance = one.options.minDistance;
        all.minInterval = std::min(all.minInterval, one.options.minInterval);
        const bool has_none = all.minDistance == kNoDistance || distance == kNoDistance;
        all.minDistance = has_none ? kNoDistance : std::min(all.minDistance, distance);
    }
    if (now.batch && now.batch->minInterval == all.minInterval &&
        now.batch->minDistance == all.minDistance) {
        return kSuccess;
    }
    now.batch.reset();
    const LocationError error = engine_.startBatching(kBatch, all, settings_.batching);
    if (error == kSuccess) now.batch = all;
    return error;
}

bool FlpLocationAdapter::reportLocations(std::span<const Location> positions) {
    for (const auto& [api, callbacks] : clients_) {
        if (callbacks.batching != nullptr && findOf(batching_, api) != nullptr)
            callbacks.batching(api, positions);
    }
    return true;
}

}  // namespace geon_core
