// The assistance file.
#include "dataservices/location/orbd/client.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdClient");

namespace geon_orbd {

bool OrbdClient::passesRateCheck() const {
    if (!config_.throttle || (LocOSIface::isTimeValid() && items_.countToday(kRequestRate) == 0))
        return true;
    LOC_LOG(HIGH, "no ORBD download: there was one today, or the day is not known");
    return false;
}

void OrbdClient::requestAssistance(bool isRetry, std::uint32_t source) {
    if (!isRetry && source != kEngineSource && config_.engineOnly)
        return LOC_LOG(HIGH, "only MP requests allowed");
    if (assistance_.needsCall() || assistance_.state == State::kHeldBack) {
        return LOC_LOG(HIGH, "ORBD request dropped in state %d", int(assistance_.state));
    }
    if (!cache_.orbdEnabled) return LOC_LOG(HIGH, "ORBD request dropped: no location client");
    if (source != kEngineSource && !cache_.gnssEnabled) {
        assistance_.state = State::kDeferred;
        return LOC_LOG(HIGH, "ORBD request deferred until GNSS is enabled");
    }
    if (!passesRateCheck()) return;
    if (isRetry && assistance_.retries >= config_.retryCap)
        return LOC_LOG(HIGH, "Max ORBD retries done, ignore this retry");
    if (source != kNoSource) downloadSource_ = source;
    isDownloadARetry_ = isRetry;
    assistance_.begin(isRetry);
    postDownload(assistance_, DownloadType::kAssistance);
}

void OrbdClient::onOrbdDownloadResult(Status status, std::string_view data) {
    assistance_.state = State::kIdle;
    isScheduleSet_ = true;
    forgetReport();
    if (status != Status::kSuccess) {
        LOC_LOG(ERROR, "the ORBD download has failed with status %d", int(status));
        return assistance_.retryTimer.start(
            retryDelay(assistance_, status, status == Status::kClientError));
    }
    inject(data);
    items_.saveNumber(kDownloadTime, LocOSIface::timeOfDaySeconds());
    items_.incrementToday(kRequestRate);
    assistance_.timer.restart(config_.interval);
    assistance_.retries = 0;
    items_.saveNumber(kIntegrityCount, 0);
    scheduleIntegrity();
}

bool OrbdClient::inject(std::string_view data) {
    const auto result =
        engine_.injectOrbdData({reinterpret_cast<const std::uint8_t*>(data.data()), data.size()});
    if (result == geon_core::GeonResult::kSuccess) return true;
    LOC_LOG(ERROR, "the engine has not taken %zu bytes: %d", data.size(), int(result));
    return false;
}

void OrbdClient::onAssistanceTimer() {
    if (passesRateCheck()) requestAssistance(false, kNoSource);
}

void OrbdClient::onAssistanceRetryTimer() {
    assistance_.state = State::kIdle;
    requestAssistance(true, kNoSource);
}

}  // namespace geon_orbd
