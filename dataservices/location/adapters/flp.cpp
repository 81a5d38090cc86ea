#include "dataservices/location/adapters/flp.h"

#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("FlpLocationAdapter");

namespace geon_core {
namespace {

using enum LocationError;

constexpr std::uint32_t kEvents =
    kPositionEvents | kNmeaEvents | kPositionNmeaEvents | kBatchFullEvents | kLiveBatchEvents;
constexpr std::uint32_t kSingleShotCheckSeconds = 5;

LocationError mark_gnss(bool enabled) {
    if (assistance.setGnssEnabled != nullptr) assistance.setGnssEnabled(enabled);
    return kSuccess;
}

}  // namespace

FlpLocationAdapter::FlpLocationAdapter(ContextBase& context, const FlpSettings& settings)
    : GeonAdapterBase(context, kEvents, "FlpCleanUp", settings.delay), settings_(settings) {
    timer_.setDuration(kSingleShotCheckSeconds);
}

void FlpLocationAdapter::initializeCommand(std::uint32_t batchSize) {
    postSurely("FlpInitialize", [=, this] { engine_.setBatchSize(batchSize); });
}

void FlpLocationAdapter::cleanUp() {
    while (!clients_.empty()) removeClient(clients_[0].api);
    timer_.stop();
    engine_.releaseBatch();
}

// ---- Clients

void FlpLocationAdapter::addClientCommand(LocationAPI* client, const LocationCallbacks& callbacks) {
    postSurely("MsgAddClient", [=, this] { addClient(client, callbacks); });
}

void FlpLocationAdapter::removeClientCommand(LocationAPI* client) {
    postSurely("MsgRemoveClient", [=, this] { removeClient(client); });
}

// Its sessions go, whatever the engine answers.
void FlpLocationAdapter::removeClient(LocationAPI* client) {
    while (Session* session = findOf(tracking_, client)) {
        if (!session->isTimeBased()) engine_.stopDistanceBasedTracking(session->key.id);
        eraseTracking(session);
    }
    while (Session* session = findOf(batching_, client)) {
        if (stopBatching(session->key) != kSuccess) batching_.erase(session);
    }
    shots_.erase_if([=](const SingleShot& shot) { return shot.key.client == client; });
    afterSingleShots();
    eraseClient(client);
}

// ---- The control client

template <typename Function>
std::uint32_t FlpLocationAdapter::controlCommand(const char* name, Function function) {
    const std::uint32_t id = generateSessionId();
    postSurely(name, [=, this] {
        const LocationError error = function();
        if (control_.response != nullptr) control_.response(error, id);
    });
    return id;
}

void FlpLocationAdapter::setControlCallbacksCommand(const LocationControlCallbacks& callbacks) {
    postSurely("MsgSetControlCallbacks", [=, this] { control_ = callbacks; });
}

std::uint32_t FlpLocationAdapter::enableCommand(LocationTechnologyType technology) {
    return controlCommand("MsgEnableGnss", [=, this] {
        if (technology == LocationTechnologyType::kGnss) return mark_gnss(true);
        return technology == LocationTechnologyType::kTerrestrial ? engine_.enableTerraWwan()
                                                                  : kInvalidParameter;
    });
}

std::uint32_t FlpLocationAdapter::disableCommand(LocationTechnologyType technology) {
    return controlCommand("MsgDisableGnss", [=] {
        if (technology == LocationTechnologyType::kGnss) return mark_gnss(false);
        return technology == LocationTechnologyType::kTerrestrial ? kNotSupported
                                                                  : kInvalidParameter;
    });
}

std::uint32_t FlpLocationAdapter::enableTerraWwanCommand() {
    return controlCommand("MsgEnableTerraWwan", [this] { return engine_.enableTerraWwan(); });
}

std::uint32_t FlpLocationAdapter::disableTerraWwanCommand() {
    return controlCommand("MsgDisableTerraWwan", [this] { return engine_.disableTerraWwan(); });
}

// ---- Meta data

std::uint32_t FlpLocationAdapter::getBackoffTimeCommand(LocationAPI* api) {
    return newCommand("MsgGetBackoffTime", api, [this](const Client& client, Key) {
        if (client.callbacks.metaData == nullptr) {
            LOC_LOG(ERROR, "No metaDataCb to report backoff time.");
            return kCallbackMissing;
        }
        LocationMetaData data;
        const LocationError error = engine_.getBackoffTime(&data);
        error == kSuccess ? client.callbacks.metaData(client.api, data)
                          : LOC_LOG(ERROR, "Failed to get backoff time, err %d", int(error));
        return error;
    });
}

std::uint32_t FlpLocationAdapter::getGnssEnergyConsumedCommand(LocationAPI* api) {
    return newCommand("MsgGetGnssEnergyConsumed", api, [this](const Client& client, Key) {
        if (client.callbacks.metaData == nullptr) {
            LOC_LOG(ERROR, "No metaDataCb to report gnss energy consumed.");
            return kCallbackMissing;
        }
        LocationMetaData data;
        const LocationError error = engine_.getGnssEnergyConsumed(&data);
        error == kSuccess
            ? client.callbacks.metaData(client.api, data)
            : LOC_LOG(ERROR, "Failed to get gnss energy consumed, err %d", int(error));
        return error;
    });
}

// ---- Restarts of the engine

void FlpLocationAdapter::handleEngineUpEvent() {
    if (std::exchange(engineWasUp_, true))
        postSurely("MsgRestartSessions", [this] { restartSessions(); });
    GeonAdapterBase::handleEngineUpEvent();
}

void FlpLocationAdapter::handleEngineDownEvent() { LOC_LOG(HIGH, "the engine is down"); }

void FlpLocationAdapter::restartSessions() {
    const auto check = [](LocationError error) {
        if (error != kSuccess) LOC_LOG(ERROR, "a session was not restarted, err %d", int(error));
    };
    engine_.resetBatching();
    engineInterval_.reset();
    const SingleShot* shot =
        shots_.find([](const SingleShot& one) { return !one.options.lowPower; });
    check(shot != nullptr ? engine_.startSingleShot(settings_.accuracy, shot->options)
                          : multiplex());
    for (const Session& session : tracking_) {
        if (!session.isTimeBased())
            check(engine_.startDistanceBasedTracking(session.key.id, session.options));
    }
    for (const Session& session : batching_) {
        check(engine_.startBatching(session.key.id, session.options, settings_.batching));
    }
}

}  // namespace geon_core
