// The start, the engine's report of what it has, and the delays between retries.
#include "dataservices/location/orbd/client.h"

#include "dataservices/location/store/store.h"

namespace geon_orbd {
namespace {

using geon_core::OrbdConfigInfo;

constexpr std::uint32_t kBootDelaySeconds = 3;
constexpr std::uint32_t kNoNetworkDelaySeconds = 300, kJitterSeconds = 60;
constexpr std::uint32_t kSecondsPerHour = 3600, kLongestAgeHours = 168;

std::uint32_t less_or_zero(std::uint32_t from, std::uint32_t amount) {
    return from - std::min(from, amount);
}

}  // namespace

OrbdClient::OrbdClient(geon_core::GeonAdapterBase& adapter, geon_core::GeonApiV02& engine,
                       const ConcurrentOrbdInfoCache& cache)
    : adapter_(adapter),
      engine_(engine),
      cache_(cache),
      net_(
          [](bool connected, void* data) {
              // A start that fails is told by the download task, which may try again.
              auto* self = static_cast<OrbdClient*>(data);
              if (connected)
                  self->adapter_.postSurely("OrbdConnected", [=] { self->onConnected(); });
          },
          this) {
    const std::uint64_t uptime = LocOSIface::uptimeMs() / 1000,
                        marker = items_.readNumber(kBootMarker, UINT64_MAX);
    if (uptime < marker) items_.saveNumber(kBootMarker, uptime);
    config_.bootMarker = std::min(uptime, marker);
}

void OrbdClient::onGnssChange() {
    std::exchange(hasBooted_, true) ? applyGnssState() : bootTimer_.start(kBootDelaySeconds);
}

// An engine that has restarted does not know the setting any more.
void OrbdClient::onEngineUp() {
    if (!isScheduleSet_) return;
    adapter_.post("OrbdVersionCheck",
                  [this] { engine_.setOrbdVersionCheck(config_.versionCheck); });
}

void OrbdClient::applyGnssState() {
    bootTimer_.stop();
    if (!cache_.isOpen()) return endIdleCall();
    if (!isScheduleSet_ && assistance_.state == State::kIdle) {
        engine_.setOrbdVersionCheck(config_.versionCheck);
        requestOrbdConfigInfo(OrbdConfig::kRequestMask, kStartSource);
    }
    startTimers();
    resumeDeferred();
}

// Timers that run stay as they are, also while location is off: what falls due then is deferred.
void OrbdClient::startTimers() {
    const std::uint32_t last = items_.readTime(kDownloadTime), now = LocOSIface::rtcSeconds();
    std::uint32_t wait = config_.interval;
    // A file of unknown age is old.
    if (last != kLocNoTime) wait = LocOSIface::knowsAge(last) ? less_or_zero(wait, now - last) : 0;
    assistance_.timer.start(wait);
    if (config_.asksForTimeItself()) time_.timer.start(config_.ntpInterval);
    startIntegrityTimer();
}

void OrbdClient::resumeDeferred() {
    if (integrity_.leave(State::kDeferred) && assistance_.state != State::kDeferred)
        requestIntegrity(false, false);
    if (assistance_.leave(State::kDeferred)) requestAssistance(isDownloadARetry_, downloadSource_);
    if (time_.leave(State::kDeferred)) requestTime(true, kNoSource);
}

// ---- The engine's report

void OrbdClient::requestOrbdConfigInfo(std::uint32_t mask, std::uint32_t source) {
    if (!cache_.isOpen()) return;
    adapter_.post("RequestOrbdConfigInfo",
                  [=, this] { engine_.requestOrbdConfigInfo(mask, source); });
}

void OrbdClient::onRequestOrbdServersAndData(std::uint32_t source) {
    adapter_.post("RequestOrbdServersAndDataMsg", [=, this] {
        engine_.requestOrbdServers();
        requestAssistance(false, source);
    });
}

void OrbdClient::onReceiveOrbdConfigInfo(const OrbdConfigInfo& info) {
    const auto has = [&](OrbdConfigInfo::Part part) { return (info.mask & part) != 0; };
    if (has(OrbdConfigInfo::kAssistanceServers))
        config_.setAssistanceServers(info.assistanceServers);
    if (has(OrbdConfigInfo::kTimeServers)) config_.setTimeServers(info.timeServers);
    reportedAgeHours_ = has(OrbdConfigInfo::kAge) ? info.ageHours : 0;
    if (has(OrbdConfigInfo::kPreferredHours) && info.preferredHours <= kLongestAgeHours) {
        config_.ageThresholdHours = info.preferredHours;
    }
    adapter_.post("ReceiveOrbdConfigMsg",
                  [this, status = info.status, source = info.source, mask = info.mask,
                   flag = info.timeFlag] { followConfigInfo(status, source, mask, flag); });
}

void OrbdClient::followConfigInfo(std::uint32_t status, std::uint32_t source, std::uint32_t mask,
                                  std::uint8_t timeFlag) {
    if (status != OrbdConfigInfo::kAnswered) {
        reportedAgeHours_ = 0;
        if (status == OrbdConfigInfo::kNoData) {
            isScheduleSet_ = true;
        } else if (source == kStartSource) {
            requestTime(false, kEngineSource);
            onRequestOrbdServersAndData(kStartSource);
        }
        return;
    }
    const bool has_age = mask & OrbdConfigInfo::kAge,
               has_time = mask & OrbdConfigInfo::kTimeInformation;
    const bool wants_time =
        (mask & OrbdConfigInfo::kTimeFlag) && timeFlag == 1 && source == kStartSource;
    if (wants_time || (has_time && !has_age)) requestTime(false, source);
    if (has_age) return checkAge(source);
    if (!has_time) requestAssistance(false, source);
}

void OrbdClient::checkAge(std::uint32_t source) {
    if (config_.ageThresholdHours < reportedAgeHours_) {
        requestAssistance(false, source);
    } else {
        assistance_.timer.restart(
            less_or_zero(config_.interval / kSecondsPerHour, reportedAgeHours_) * kSecondsPerHour);
        isScheduleSet_ = true;
    }
    reportedAgeHours_ = 0;
}

// ---- Retries

void OrbdClient::Activity::begin(bool isRetry) {
    if (!isRetry && retryTimer.isRunning()) {
        retryTimer.stop();
        retries = 0;
    }
    state = State::kInProgress;
}

std::uint32_t OrbdClient::shortDelay(std::uint32_t retries) {
    return retries * (config_.retryBase + jitter_.below(kJitterSeconds));
}

// Counts the failure.
std::uint32_t OrbdClient::retryDelay(Activity& activity, Status status, bool holdsBack) {
    if (status == Status::kTooManyBroken) return kSecondsForABrokenFile;  // then one may come
    if (status <= Status::kNoConnection) {
        return activity.retries++ < config_.retryCap ? kNoNetworkDelaySeconds : config_.retryLong;
    }
    if (holdsBack) {
        activity.state = State::kHeldBack;
    } else if (status != Status::kOverLimits && activity.retries < config_.retryCap) {
        return shortDelay(++activity.retries);
    }
    activity.retries = 0;
    return config_.retryLong;
}

}  // namespace geon_orbd
