#include "dataservices/location/adapters/flp.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("FlpLocationAdapter");

namespace geon_core {
namespace {

using enum LocationError;

// For the log.
int metres(float accuracy) { return accuracy > 0 ? static_cast<int>(std::min(accuracy, 1e9F)) : 0; }

}  // namespace

std::uint32_t FlpLocationAdapter::getSingleShotCommand(LocationAPI* api,
                                                       const SingleShotOptions& options) {
    const auto run = [=, this](const Client& client, Key key) {
        return getSingleShot(client, key, options);
    };
    return newCommand("MsgGetSingleShot", api, run, {"FLP Get Singleshot", true});
}

bool FlpLocationAdapter::cancelSingleShotCommand(LocationAPI* api, std::uint32_t id) {
    return command("MsgCancelSingleShot", {api, id}, [=, this](const Client&) {
        return cancelSingleShot({api, id});
    });
}

std::uint32_t FlpLocationAdapter::getBestAvailablePositionCommand(LocationAPI* api) {
    return newCommand("MsgGetBestAvailablePosition", api, [this](const Client& client, Key) {
        if (client.callbacks.singleShot == nullptr) return kCallbackMissing;
        Location position;
        const LocationError error = engine_.getBestAvailablePosition(&position);
        client.callbacks.singleShot(client.api, position, error);
        return error;
    });
}

// A shot that the engine has refused is pending all the same: its time-out answers it.
LocationError FlpLocationAdapter::getSingleShot(const Client& client, Key key,
                                                const SingleShotOptions& options) {
    if (client.callbacks.singleShot == nullptr) return kCallbackMissing;
    if (options.size == 0 || options.timeoutMs == 0) return kInvalidParameter;
    if (Location best;
        options.lowPower && !settings_.noZppBeforeWwan && getGoodBestPosition(&best)) {
        client.callbacks.singleShot(client.api, best, kSuccess);
        return kSuccess;
    }
    if (!makeRoom(shots_, client.api)) return kFailure;
    // Timed from before the request, so that it has expired when the engine gives up.
    shots_.add_reserved({key, LocOSIface::uptimeMs(), options});
    timer_.start();
    if (!engine_.isOpen()) return kSuccess;
    const LocationError error =
        options.lowPower ? startCellShot() : startGnssShot(shots_.end()[-1]);
    if (error != kSuccess) settleLater();
    return error;
}

LocationError FlpLocationAdapter::startGnssShot(const SingleShot& shot) {
    InEngine& now = inEngine();
    now.interval.reset();
    const LocationError error = engine_.startSingleShot(settings_.accuracy, shot.options);
    now.hasShot = error == kSuccess;
    return error;
}

LocationError FlpLocationAdapter::startCellShot() {
    const LocationError error = engine_.requestWwanFix();
    inEngine().seeksCells = error == kSuccess;
    return error;
}

LocationError FlpLocationAdapter::cancelSingleShot(Key key) {
    SingleShot* shot = find(shots_, key);
    if (shot == nullptr) return kUnknownId;
    shots_.erase(shot);
    afterSingleShots();
    return kSuccess;
}

const FlpLocationAdapter::SingleShot* FlpLocationAdapter::findShot(bool lowPower) const {
    return shots_.find([=](const SingleShot& shot) { return shot.options.lowPower == lowPower; });
}

bool FlpLocationAdapter::getGoodBestPosition(Location* position) {
    return engine_.getBestAvailablePosition(position) == kSuccess && position->accuracy > 0 &&
           position->accuracy < settings_.wwanAccuracyThreshold;
}

void FlpLocationAdapter::answerSingleShot(const SingleShot& shot, const Location& position,
                                          LocationError error) {
    const Client* client = findClient(shot.key.client);
    if (client == nullptr || client->callbacks.singleShot == nullptr) return;
    client->callbacks.singleShot(client->api, position, error);
}

bool FlpLocationAdapter::reportWwanFix(const Location& wwan, LocationError error) {
    Location best;
    const bool has_best = engine_.getBestAvailablePosition(&best) == kSuccess;
    if (!has_best && error != kSuccess) {
        LOC_LOG(ERROR, "WWAN and ZPP both failed !");
        return true;
    }
    if (error == kSuccess) {
        LOC_LOG(MEDIUM, "ZPP accuracy %d WWAN accuracy %d", metres(best.accuracy),
                metres(wwan.accuracy));
        if (!(best.accuracy > 0) || (wwan.accuracy > 0 && wwan.accuracy < best.accuracy))
            best = wwan;
    } else {
        LOC_LOG(MEDIUM, "ZPP accuracy %d WWAN accuracy NA", metres(best.accuracy));
    }
    if (!(best.accuracy > 0 && best.accuracy <= settings_.wwanAccuracyThreshold)) {
        LOC_LOG(HIGH, "Accuracy unacceptable %d, required %d", metres(best.accuracy),
                int(settings_.wwanAccuracyThreshold));
        return true;
    }
    shots_.erase_if([&](const SingleShot& shot) {
        if (shot.options.lowPower) answerSingleShot(shot, best, kSuccess);
        return shot.options.lowPower;
    });
    afterSingleShots();
    return true;
}

void FlpLocationAdapter::postSingleShotTimeout(std::uint32_t kind) {
    post("MsgFlpSingleShotCb", [=, this] {
        kind == kSingleShotTimer ? expireSingleShots()
                                 : LOC_LOG(ERROR, "unknown timer kind %u", kind);
    });
}

void FlpLocationAdapter::expireSingleShots() {
    const std::uint64_t now = LocOSIface::uptimeMs();
    shots_.erase_if([&](const SingleShot& shot) {
        if (now - shot.startMs < shot.options.timeoutMs) return false;
        if (Location best; shot.options.lowPower && getGoodBestPosition(&best)) {
            LOC_LOG(HIGH, "Providing best avail pos on singleshot timeout, accuracy %d",
                    metres(best.accuracy));
            answerSingleShot(shot, best, kSuccess);
        } else {
            answerSingleShot(shot, {}, kTimeout);
        }
        return true;
    });
    afterSingleShots();
}

// Gives the engine's session back to tracking when no shot needs it.
void FlpLocationAdapter::afterSingleShots() {
    if (shots_.empty() && timer_.isRunning()) timer_.stop();
    settle();
}

}  // namespace geon_core
