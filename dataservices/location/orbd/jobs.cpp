// The way into the download task and back, and the data call.
#include <array>

#include "dataservices/location/orbd/awake.h"
#include "dataservices/location/orbd/client.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdClient");

namespace geon_orbd {
namespace {

constexpr std::uint32_t kCallStartSeconds = 60, kCallStopSeconds = 5;
constexpr std::uint32_t kServicePauseSeconds = 10;
constexpr std::uint32_t kPauseAfterResultMs = 500;

}  // namespace

template <typename Transfer>
void OrbdClient::postJob(Activity& activity, Transfer transfer) {
    if (cache_.isOpen() && downloadTask_ == nullptr)
        downloadTask_ = MsgTask::create({.name = "OrbdNtpDownloadMsgTask"});
    const auto job = [this, &activity, transfer] {
        if (hasCallFor(activity)) transfer();
    };
    if (cache_.isOpen() && downloadTask_ != nullptr && downloadTask_->post("OrbdTransfer", job))
        return;
    LOC_LOG(HIGH, "a job is dropped: location is off, or there is no memory");
    activity.state = State::kIdle;
}

// In the download task.
template <typename Result>
void OrbdClient::report(const Activity& activity, const char* name, Result result) {
    if (!isCallNeeded(&activity)) net_.stopDataCallBlocking(kCallStopSeconds);
    adapter_.postSurely(name, [this, result] {
        result();
        endIdleCall();
    });
    loc_sleep_ms(kPauseAfterResultMs);
}

void OrbdClient::postDownload(Activity& activity, DownloadType type) {
    if (isEmpty(config_.assistanceServers)) {
        LOC_LOG(HIGH, "the engine has named no assistance server");
        activity.state = State::kIdle;
        return;
    }
    postJob(activity, [this, &activity, type, servers = config_.assistanceServers] {
        const Status status = request_.download(type, servers, &activity.body);
        const std::int32_t awake = request_.takeAwake();
        if (type == DownloadType::kAssistance) {
            report(activity, "OrbdDownloadResultMsg", [this, status, awake] {
                onOrbdDownloadResult(status, loc::view(std::exchange(assistance_.body, {})));
                let_sleep(awake);
            });
        } else {
            report(activity, "OrbdIntDownloadResultMsg", [this, status, awake] {
                onOrbdIntegrityResult(status, loc::view(std::exchange(integrity_.body, {})));
                let_sleep(awake);
            });
        }
    });
}

void OrbdClient::postTimeJob() {
    postJob(time_, [this, servers = config_.timeServers] {
        report(time_, "NtpDownloadResultMsg",
               [this, time = timeStep(servers.names[0])] { onNtpDownloadResult(time); });
    });
}

// In the download task. When it answers false, the adapters' task goes on with the activity.
bool OrbdClient::hasCallFor(Activity& activity) {
    if (!cache_.isOpen()) {
        adapter_.postSurely("OrbdJobDropped", [this, &activity] {
            activity.state = State::kDeferred;
            if (cache_.isOpen()) resumeDeferred();
            endIdleCall();
        });
        return false;
    }
    if (net_.isConnected()) return true;
    adapter_.postSurely("OrbdWaitForCall",
                        [&activity] { activity.state = State::kWaitingForCall; });
    if (!startCall()) adapter_.postSurely("OrbdNoConnection", [this] { onNoConnection(); });
    return false;
}

// Without service a call fails at once. The network has as long to come as a call to come up.
bool OrbdClient::startCall() {
    const auto uptime_s = [] { return static_cast<std::uint32_t>(LocOSIface::uptimeMs() / 1000); };
    const std::uint32_t end = uptime_s() + kCallStartSeconds;
    for (std::uint32_t now = uptime_s(); now < end; now = uptime_s()) {
        if (net_.startDataCallBlocking(end - now) == 0) return true;
        loc_sleep_ms(kServicePauseSeconds * 1000);
    }
    return false;
}

bool OrbdClient::isCallNeeded(const Activity* except) const {
    return timeDelayTimer_.isRunning() ||
           std::ranges::any_of(
               std::array{&assistance_, &integrity_, &time_},
               [=](const Activity* one) { return one != except && one->needsCall(); });
}

void OrbdClient::onNoConnection() {
    if (time_.state == State::kWaitingForCall) onNtpDownloadResult(std::nullopt);
    if (assistance_.state == State::kWaitingForCall)
        onOrbdDownloadResult(Status::kNoConnection, {});
    if (integrity_.state == State::kWaitingForCall)
        onOrbdIntegrityResult(Status::kNoConnection, {});
}

void OrbdClient::onConnected() {
    // A new assistance file needs no integrity file.
    if (integrity_.leave(State::kWaitingForCall) && assistance_.state != State::kWaitingForCall)
        requestIntegrity(false, true);
    if (assistance_.leave(State::kWaitingForCall))
        requestAssistance(isDownloadARetry_, downloadSource_);
    if (time_.leave(State::kWaitingForCall)) timeDelayTimer_.start(OrbdConfig::kNtpDelay);
    endIdleCall();
}

// For a call whose last job has ended without a transfer, or while a result was on its way.
void OrbdClient::endIdleCall() {
    if (!net_.isConnected() || isCallNeeded(nullptr)) return;
    downloadTask_->postSurely("OrbdEndCall", [this] {
        if (!isCallNeeded(nullptr)) net_.stopDataCallBlocking(kCallStopSeconds);
    });
}

}  // namespace geon_orbd
