// The assistance file.
#include "dataservices/location/orbd/client.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdClient");

namespace geon_orbd {

bool OrbdClient::passesRateCheck() const {
    if (!config_.throttle || items_.countToday(kRequestRate) == 0) return true;
    LOC_LOG(HIGH, "no ORBD download: there was one today");
    return false;
}

void OrbdClient::requestAssistance(bool isRetry, std::uint32_t source) {
    if (!isRetry && source != kEngineSource && config_.engineOnly)
        return LOC_LOG(HIGH, "only MP requests allowed");
    if (assistance_.needsCall() || assistance_.state == State::kHeldBack) {
        return LOC_LOG(HIGH, "ORBD request dropped in state %d", int(assistance_.state));
    }
    downloadSource_ = source;
    isDownloadARetry_ = isRetry;
    if (!cache_.isOpen()) {
        assistance_.state = State::kDeferred;
        return LOC_LOG(HIGH, "ORBD request deferred until location is on");
    }
    if (!passesRateCheck()) return;
    if (isRetry && assistance_.retries >= config_.retryCap) {
        LOC_LOG(HIGH, "Max ORBD retries done, ignore this retry");
        assistance_.retries = 0;
        // With `engineOnly` the engine asks again.
        if (!config_.engineOnly) assistance_.retryTimer.start(config_.retryLong);
        return;
    }
    assistance_.begin(isRetry);
    postDownload(assistance_, DownloadType::kAssistance);
}

void OrbdClient::onOrbdDownloadResult(Status status, std::string_view data) {
    assistance_.state = State::kIdle;
    isScheduleSet_ = true;
    reportedAgeHours_ = 0;
    if (status == Status::kSuccess && !isTaken(data)) status = Status::kFailed;
    if (status != Status::kSuccess) {
        LOC_LOG(ERROR, "the ORBD download has failed with status %d", int(status));
        return assistance_.retryTimer.start(
            retryDelay(assistance_, status, status == Status::kClientError));
    }
    items_.saveNumber(kDownloadTime, LocOSIface::rtcSeconds());
    items_.incrementToday(kRequestRate);
    assistance_.timer.restart(config_.interval);
    assistance_.retries = 0;
    items_.saveNumber(kIntegrityCount, 0);
    scheduleIntegrity();
}

// An engine that refuses the file itself gets it once more; then it counts as the day's.
bool OrbdClient::isTaken(std::string_view data) {
    if (!inject(data) && !(engine_.isOpen() && isFileRefused_)) {
        isFileRefused_ = engine_.isOpen();
        return false;
    }
    isFileRefused_ = false;
    return true;
}

bool OrbdClient::inject(std::string_view data) {
    const auto result =
        engine_.injectOrbdData({reinterpret_cast<const std::uint8_t*>(data.data()), data.size()});
    if (result == geon_core::GeonResult::kSuccess) return true;
    LOC_LOG(ERROR, "the engine has not taken %zu bytes: %d", data.size(), int(result));
    return false;
}

void OrbdClient::onAssistanceTimer() {
    constexpr std::uint32_t kNextLookSeconds = 3600;
    if (!config_.engineOnly && !passesRateCheck()) return assistance_.timer.start(kNextLookSeconds);
    requestAssistance(false, kNoSource);
}

void OrbdClient::onAssistanceRetryTimer() {
    assistance_.state = State::kIdle;
    requestAssistance(true, kNoSource);
}

}  // namespace geon_orbd
