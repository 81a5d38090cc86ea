// The time for the engine.
#include "dataservices/location/orbd/client.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdClient");

namespace geon_orbd {
namespace {

constexpr std::uint32_t kCachedUncertaintyMs = 12'000;
constexpr std::uint64_t kOldestCachedMs = 604'800'000;
constexpr std::uint64_t kMsPerMsOfDrift = 50'000;  // a clock is off by up to two seconds a day

}  // namespace

void OrbdClient::requestTime(bool isRetry, std::uint32_t source) {
    if (!isRetry && config_.ntpEngineOnly && source != kEngineSource && source != kStartSource) {
        return LOC_LOG(HIGH, "only MP requests allowed");
    }
    if (!isRetry && config_.systemTimeInject) injectCachedTime();
    if (time_.needsCall())
        return LOC_LOG(HIGH, "time request dropped in state %d", int(time_.state));
    if (!cache_.isOpen()) {
        time_.state = State::kDeferred;
        return LOC_LOG(HIGH, "time request deferred until location is on");
    }
    time_.begin(isRetry);
    postTimeJob();
}

// Within one interval the last answer serves again.
std::optional<KnownTime> OrbdClient::timeStep(const char* server) {
    const std::uint32_t now = LocOSIface::rtcSeconds();
    if (!answer_ || now - answerSeconds_ >= config_.ntpInterval) {
        answer_ = OrbdTimeRequest::query(server, net_);
        answerSeconds_ = LocOSIface::rtcSeconds();
    }
    std::optional<KnownTime> time = answer_;
    if (time) {
        time->uncertaintyMs += (LocOSIface::uptimeMs() - time->referenceMs) / kMsPerMsOfDrift;
    }
    return time;
}

void OrbdClient::onNtpDownloadResult(const std::optional<KnownTime>& time) {
    time_.state = State::kIdle;
    if (time) {
        injectTime(serverTime_ = *time);
        if (config_.asksForTimeItself()) time_.timer.start(config_.ntpInterval);
        time_.retries = 0;
    } else if (time_.retries < config_.ntpRetryCap) {
        time_.retryTimer.start(shortDelay(++time_.retries));
    } else {
        time_.retries = 0;
        time_.retryTimer.start(config_.ntpInterval);
    }
}

void OrbdClient::injectCachedTime() {
    const std::uint64_t now = LocOSIface::uptimeMs(), then = serverTime_.referenceMs;
    if (then != 0 && then <= now && now - then < kOldestCachedMs) {
        injectTime({serverTime_.utcMs, then, kCachedUncertaintyMs});
    }
}

void OrbdClient::injectTime(const KnownTime& time) {
    const auto result = engine_.injectTime(time.utcMs, time.referenceMs, time.uncertaintyMs);
    if (result != geon_core::GeonResult::kSuccess)
        LOC_LOG(ERROR, "the engine has not taken the time: %d", int(result));
}

void OrbdClient::onTimeDelayTimer() {
    requestTime(true, kNoSource);
    endIdleCall();
}

}  // namespace geon_orbd
