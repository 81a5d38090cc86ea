// The integrity file, which refreshes an assistance file during its life.
#include "dataservices/location/orbd/client.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdClient");

namespace geon_orbd {
namespace {

// The times below are seconds to wait: 0 means now, and a negative one means not for this
// assistance file.
constexpr std::int32_t kNever = -1;
constexpr std::uint32_t kSecondsPerDay = 86'400;
constexpr std::uint32_t kDaysBetween = 2;
constexpr std::uint32_t kFirstDelaySeconds = 5;
constexpr std::uint32_t kBackoffWithoutSessionMs = 65'535'000;

// By the life of the assistance file.
constexpr struct Plan {
    // A file of seven days gets up to two downloads, from day 3 on; one of three days gets one,
    // from day 1 on; one of a single day gets none.
    std::uint32_t days, mostDownloads, firstDay;
} kPlans[] = {{7, 2, 3}, {3, 1, 1}, {1, 0, 1}};

}  // namespace

// All is unsigned and 32 bits wide: through the wrap, "no integrity time" lies long ago.
std::int32_t timeToNextIntegrity(const OrbdConfig& config, const IntegrityHistory& history,
                                 std::uint32_t now) {
    // 168 hours are 604,800 seconds, or 7 days.
    const std::uint32_t duration = config.fileDurationHours() * 3600,
                        days = duration / kSecondsPerDay;
    const std::uint32_t minutes = config.minutesPerDay, last = history.downloadTime;
    const auto days_since = [=](std::uint32_t time) {
        // minutesPerDay sets the length of a day in this schedule: with 10 instead of 1440, a day
        // passes in ten minutes. The test for 0 prevents a division by zero.
        return minutes != 0 ? (now - time) / 60 / minutes : 0;
    };
    // Nothing is fetched without an assistance file or in the last day of its life. For seven
    // days, that begins 518,400 seconds after the download.
    if (last == kLocNoTime || last + duration - kSecondsPerDay < now ||
        days_since(last) >= days - 1)
        return kNever;
    const Plan* plan = std::ranges::find(kPlans, days, &Plan::days);
    // Only whole days with a plan pass. 100 hours round down to 4 days, which has none; 80 hours
    // round down to 3, but leave a remainder.
    if (plan == std::end(kPlans) || duration % kSecondsPerDay != 0) {
        LOC_LOG(ERROR, "Invalid orbd file duration %d sec", int(duration));
        return kNever;
    }
    if (history.count >= plan->mostDownloads) return kNever;
    // One day after the download of a seven-day file, 259,200 - 86,400 leaves 172,800 seconds.
    if (days_since(last) < plan->firstDay) return last + plan->firstDay * minutes * 60 - now;
    if (days_since(history.integrityTime) >= kDaysBetween) return 0;
    // If the last integrity file came 100,000 seconds ago, 72,800 of the two days are left.
    return history.integrityTime + kDaysBetween * minutes * 60 - now;
}

std::int32_t OrbdClient::minimumTimeToIntegrity() const {
    // Comes before the test of integrityEnabled, so requestIntegrity() has to test that itself.
    if (!config_.throttle) return 0;
    if (!config_.integrityEnabled) return kNever;
    const IntegrityHistory history{
        items_.readTime(kDownloadTime), items_.readTime(kIntegrityTime),
        static_cast<std::uint32_t>(items_.readNumber(kIntegrityCount, 0))};
    return timeToNextIntegrity(config_, history, LocOSIface::rtcSeconds());
}

void OrbdClient::startIntegrityTimer() {
    const std::int32_t seconds = minimumTimeToIntegrity();
    // A download that is due now still waits five seconds; a negative time leaves the timer alone.
    if (seconds >= 0) integrity_.timer.start(seconds != 0 ? seconds : kFirstDelaySeconds);
}

bool OrbdClient::requestIntegrity(bool isRetry, bool isBlocking) {
    if (!config_.integrityEnabled) {
        LOC_LOG(HIGH, "ORBD INT DL not supported.");
        return false;
    }
    if (const std::int32_t seconds = minimumTimeToIntegrity(); seconds != 0) {
        LOC_LOG(HIGH, "ORBD INT DL not required now.");
        // Too early: the timer is set again for the rest of the time. With kNever it is not.
        if (seconds > 0) integrity_.timer.restart(seconds);
        return false;
    }
    if (integrity_.needsCall() || integrity_.state == State::kHeldBack) {
        LOC_LOG(HIGH, "ORBD INT request dropped in state %d", int(integrity_.state));
        return false;
    }
    if (!cache_.isOpen()) {
        // The state remembers that a request came before the cache was open.
        integrity_.state = State::kDeferred;
        return false;
    }
    // A blocking request goes ahead without a session. Others come back after the backoff
    // interval, or not by this timer if that is 0.
    if (!isBlocking && !engineHasSession()) {
        LOC_LOG(HIGH, "No GNSS session on Modem, retry INT dl after %d sec",
                int(config_.backoffRetryInterval));
        if (config_.backoffRetryInterval != 0)
            integrity_.timer.restart(config_.backoffRetryInterval);
        return false;
    }
    integrity_.begin(isRetry);
    postDownload(integrity_, DownloadType::kIntegrity);
    // The state after posting decides, so true means that the download is under way.
    return integrity_.state == State::kInProgress;
}

void OrbdClient::onOrbdIntegrityResult(Status status, std::string_view data) {
    // Goes back to idle first, since the request below is dropped in a state that needs a call or
    // is held back.
    integrity_.state = State::kIdle;
    if (status != Status::kSuccess) {
        LOC_LOG(ERROR, "the ORBD INT download has failed with status %d", int(status));
        // An error that the server itself answered holds back further requests; reaching no server
        // does not.
        const bool holds_back = status == Status::kClientError || status == Status::kServerError;
        return integrity_.retryTimer.restart(retryDelay(integrity_, status, holds_back));
    }
    // A file that is fetched again at once is not counted: the second one would wait for days.
    const bool is_taken = inject(data);
    // The first file that is refused sets this and is fetched again. If the second is refused too,
    // it becomes false, and the file is counted like one that was taken.
    isInjectionRetried_ = !is_taken && !isInjectionRetried_;
    if (isInjectionRetried_ && requestIntegrity(true, false)) return;

    items_.saveNumber(kIntegrityTime, LocOSIface::rtcSeconds());
    items_.saveNumber(kIntegrityCount, items_.readNumber(kIntegrityCount, 0) + 1);
    if (isScheduleSet_ && config_.throttle) items_.incrementToday(kIntegrityRequestRate);
    // Needs the time and count saved above, from which it works out the next wait.
    scheduleIntegrity();
    integrity_.retries = 0;
    integrity_.retryTimer.stop();
}

void OrbdClient::scheduleIntegrity() {
    if (const std::int32_t seconds = minimumTimeToIntegrity(); seconds > 0)
        integrity_.timer.restart(seconds);
}

bool OrbdClient::engineHasSession() {
    LocationMetaData data;
    // A failed query counts as no session, and so does a backoff of 65,535 seconds or more.
    return engine_.getBackoffTime(&data) == LocationError::kSuccess &&
           data.backoffMs < kBackoffWithoutSessionMs;
}

void OrbdClient::onIntegrityRetryTimer() {
    // Must come first: requestIntegrity() drops a request while the state is kHeldBack.
    integrity_.leave(State::kHeldBack);
    requestIntegrity(true, false);
}

}  // namespace geon_orbd
