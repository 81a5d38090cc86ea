// Decides when assistance data, the integrity file and the time are fetched. Its state belongs to
// the adapters' task. What waits for the network is a job in the download task, which only reads
// that state and posts its result back:
//
//     request -> job -> the call is up:  transfer, end the call, result -> inject, or a retry timer
//                    -> it is not:       start it -> connected -> the request is made again
//
// There is one client, and it is never destroyed.
#pragma once

#include "dataservices/location/net/timer.h"
#include "dataservices/location/orbd/download.h"
#include "dataservices/location/orbd/sntp.h"

namespace geon_orbd {

using OrbdTimer = LocAdapterTimer;

// Who has asked.
enum Source : std::uint32_t { kStartSource = 0, kEngineSource = 2, kNoSource = 0xFFFF };

// What lets downloads pass. Only the adapters' task changes it.
struct ConcurrentOrbdInfoCache {
    bool isOpen() const { return orbdEnabled && gnssEnabled; }

    bool orbdEnabled = false;  // there is a location client
    bool gnssEnabled = false;
};

// Seconds since 1980 or `kLocNoTime`, and the integrity downloads since the last assistance file.
struct IntegrityHistory {
    std::uint32_t downloadTime, integrityTime, count;
};
// Seconds; 0: it is due; -1: this assistance file gets no more.
std::int32_t timeToNextIntegrity(const OrbdConfig& config, const IntegrityHistory& history,
                                 std::uint32_t now);

class OrbdClient : public loc::Allocated {
  public:
    OrbdClient(geon_core::GeonAdapterBase& adapter, geon_core::GeonApiV02& engine,
               const ConcurrentOrbdInfoCache& cache);

    // ---- client.cpp
    void onGnssChange();
    void onEngineUp();
    void onReceiveOrbdConfigInfo(const geon_core::OrbdConfigInfo& info);
    void onReceiveOrbdServers(const ServerNames& servers) { config_.setAssistanceServers(servers); }

    // ---- assistance.cpp
    bool passesRateCheck() const;
    void requestAssistance(bool isRetry, std::uint32_t source);

    // ---- integrity.cpp
    std::int32_t minimumTimeToIntegrity() const;
    // A blocking one does not wait for a session in the engine. True: a job was posted.
    bool requestIntegrity(bool isRetry, bool isBlocking);

    // ---- time.cpp
    void requestTime(bool isRetry, std::uint32_t source);

  private:
    enum class State : std::uint8_t { kIdle, kWaitingForCall, kHeldBack, kDeferred, kInProgress };

    struct Activity {
        bool needsCall() const {
            return state == State::kWaitingForCall || state == State::kInProgress;
        }
        // To idle, when that is its state.
        bool leave(State left) { return state == left && (state = State::kIdle, true); }
        // A request that is no retry takes the place of one that is pending.
        void begin(bool isRetry);

        OrbdTimer timer, retryTimer;
        State state = State::kIdle;
        std::uint32_t retries = 0;
        loc::List<char> body = {};  // the download task's, until it has posted the result
    };

    template <void (OrbdClient::*expire)()>
    OrbdTimer timer(const char* name) {
        return {name, adapter_, OrbdTimer::call<OrbdClient, expire>, this};
    }

    // ---- client.cpp
    void applyGnssState();
    void startTimers();
    void resumeDeferred();
    void requestOrbdConfigInfo(std::uint32_t mask, std::uint32_t source);
    void onRequestOrbdServersAndData(std::uint32_t source);
    void followConfigInfo(std::uint32_t status, std::uint32_t source, std::uint32_t mask,
                          std::uint8_t timeFlag);
    void checkAge(std::uint32_t source);
    std::uint32_t shortDelay(std::uint32_t retries);
    std::uint32_t retryDelay(Activity& activity, Status status, bool holdsBack);

    // ---- jobs.cpp
    void postDownload(Activity& activity, DownloadType type);
    void postTimeJob();
    template <typename Transfer>
    void postJob(Activity& activity, Transfer transfer);
    template <typename Result>
    void report(const Activity& activity, const char* name, Result result);
    bool hasCallFor(Activity& activity);
    bool startCall();
    bool isCallNeeded(const Activity* except) const;
    void onConnected();
    void onNoConnection();
    void endIdleCall();

    // ---- assistance.cpp
    void onOrbdDownloadResult(Status status, std::string_view data);
    bool isTaken(std::string_view data);
    bool inject(std::string_view data);
    void onAssistanceTimer();
    void onAssistanceRetryTimer();

    // ---- integrity.cpp
    void onOrbdIntegrityResult(Status status, std::string_view data);
    void startIntegrityTimer();
    void scheduleIntegrity();
    bool engineHasSession();
    void onIntegrityTimer() { requestIntegrity(false, false); }
    void onIntegrityRetryTimer();

    // ---- time.cpp
    std::optional<KnownTime> timeStep(const char* server);  // in the download task
    void onNtpDownloadResult(const std::optional<KnownTime>& time);
    void injectCachedTime();
    void injectTime(const KnownTime& time);
    void onTimeTimer() { requestTime(false, kNoSource); }
    void onTimeRetryTimer() { requestTime(true, kNoSource); }
    void onTimeDelayTimer();

    geon_core::GeonAdapterBase& adapter_;
    geon_core::GeonApiV02& engine_;
    const ConcurrentOrbdInfoCache& cache_;
    OrbdNvItems items_;
    OrbdConfig config_;
    LocNetIface net_;
    OrbdDataRequest request_{config_, items_, net_};
    MsgTask* downloadTask_ = nullptr;
    Jitter jitter_;

    Activity assistance_{timer<&OrbdClient::onAssistanceTimer>("orbd timer"),
                         timer<&OrbdClient::onAssistanceRetryTimer>("orbd retry timer")};
    OrbdTimer bootTimer_ = timer<&OrbdClient::applyGnssState>("bootup_delay_timer");
    Activity integrity_{timer<&OrbdClient::onIntegrityTimer>("orbd integrity timer"),
                        timer<&OrbdClient::onIntegrityRetryTimer>("orbd integrity retry timer")};
    Activity time_{timer<&OrbdClient::onTimeTimer>("ntp timer"),
                   timer<&OrbdClient::onTimeRetryTimer>("ntp retry timer")};
    OrbdTimer timeDelayTimer_ = timer<&OrbdClient::onTimeDelayTimer>("ntp delay timer");

    // Of the requests that are made again, when the call is up or location is on.
    std::uint32_t downloadSource_ = kNoSource;
    bool isDownloadARetry_ = false;

    std::uint16_t reportedAgeHours_ = 0;
    KnownTime serverTime_;

    // The download task's own: the server's last answer, and `rtcSeconds` when it came.
    std::optional<KnownTime> answer_;
    std::uint32_t answerSeconds_ = 0;

    bool isFileRefused_ = false, isInjectionRetried_ = false;
    bool isScheduleSet_ = false;
    bool hasBooted_ = false;
};

}  // namespace geon_orbd
