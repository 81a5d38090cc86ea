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
    assistance.setGnssEnabled(enabled);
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

void FlpLocationAdapter::removeClient(LocationAPI* client) {
    tracking_.erase_if([=, this](const Session& session) {
        if (session.key.client != client) return false;
        if (!session.isTimeBased()) engine_.stopDistanceBasedTracking(session.key.id);
        return true;
    });
    batching_.erase_if([=](const Session& session) { return session.key.client == client; });
    shots_.erase_if([=](const SingleShot& shot) { return shot.key.client == client; });
    eraseClient(client);
    afterSingleShots();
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

// ---- The engine

void FlpLocationAdapter::handleEngineDownEvent() { LOC_LOG(HIGH, "the engine is down"); }

FlpLocationAdapter::InEngine& FlpLocationAdapter::inEngine() {
    if (inEngine_.opening != engine_.opening()) inEngine_ = {.opening = engine_.opening()};
    return inEngine_;
}

void FlpLocationAdapter::settle() {
    if (!engine_.isOpen()) return;
    bool is_done = true;
    const auto check = [&](LocationError error) {
        if (error == kSuccess) return true;
        LOC_LOG(ERROR, "the engine does not do all that is wanted, err %d", int(error));
        return is_done = false;
    };
    const SingleShot* shot = findShot(false);
    check(shot != nullptr && !inEngine().hasShot ? startGnssShot(*shot) : multiplex());
    if (findShot(true) != nullptr && !inEngine().seeksCells) check(startCellShot());
    check(multiplexBatch());
    for (Session& session : tracking_) {
        if (session.isTimeBased() || session.opening == engine_.opening()) continue;
        if (!check(engine_.startDistanceBasedTracking(session.key.id, session.options))) {
            // Next time the others come first.
            std::rotate(&session, &session + 1, tracking_.end());
            break;
        }
        session.opening = engine_.opening();
    }
    if (!is_done) settleLater();
}

}  // namespace geon_core
