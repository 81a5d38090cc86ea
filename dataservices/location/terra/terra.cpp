// A session's state belongs to the adapters' task; the exchange and the end of the call, which wait
// for the network, are posted to the download task. That may be long after the last location client
// has gone, so there is one client for cells, for ever.
#include "dataservices/location/terra/terra.h"

#include "dataservices/location/net/items.h"
#include "dataservices/location/net/product.h"
#include "dataservices/location/net/timer.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"
#include "dataservices/location/terra/exchange.h"
#include "dataservices/location/terra/protocol.h"

IOTAPP_LOG_SOURCE("TerraWwanClient");

namespace geon_terrawwan {
namespace {

using namespace geon_core;

using TerraWwanTimer = LocAdapterTimer;

constexpr char kBanTime[] = "blacklisttime";
constexpr std::uint32_t kLongestBanSeconds = 31'536'000;
constexpr std::uint32_t kCallStopSeconds = 1, kPauseAfterResultMs = 500;

struct TerraWwanConfig {
    TerraWwanConfig() {
        constexpr char kFile[] = "/location/location.conf";
        LocDBIface::read(kFile, "TERRA_URL", &configuredUrl);
        if (loc::List<char> text; LocDBIface::read(kFile, "TERRAWWAN_INTERVAL", &text) == 0) {
            callWaitSeconds = std::max(loc_util_string_to_int(loc::view(text)), 0);
        }
    }
    std::string_view url() const {
        return configuredUrl.empty() ? loc::product::kTerraUrl : loc::view(configuredUrl);
    }

    loc::List<char> configuredUrl;
    std::uint32_t callWaitSeconds = 10;
};

void inject(GeonApiV02& engine, loc_terrestrial_result_req result, Status status) {
    result.status = static_cast<std::int32_t>(status);
    const GeonResult answer = engine.injectTerraWwanResult(result);
    LOC_LOG(HIGH, "the engine answers %d to a result with status %d", int(answer), int(status));
}

class TerraWwanClient : public loc::Allocated {
  public:
    TerraWwanClient(GeonAdapterBase& adapter, GeonApiV02& engine)
        : adapter_(adapter), engine_(engine) {}

    void startSession(const loc_terrestrial_request_ind& request);
    // Ends the call. The session follows as soon as the download task notices.
    void giveUp() {
        net_.stopDataCall(true);
        onConnectionStatusChange(false);
    }

  private:
    enum class Phase { kIdle, kCalling, kExchanging, kEnding };

    // What a session takes from the engine, and makes of it.
    struct Session : loc::Allocated {
        loc_terrestrial_request_ind request;
        std::uint64_t pcid;
        loc_cells_ind cells;
        loc_observation observations[10];
        std::uint8_t message[kMostRequestBytes];
    };

    static void locNetIfaceCallback(bool connected, void* data);
    static void onTerraWwanDataDownloadResult(Status status, void* data);
    bool initTerraWwanClient(const loc_terrestrial_request_ind& request);
    bool isBanned() const;
    void onConnectionStatusChange(bool connected);
    void onTimeout();
    void sendMsgTerraWwanUploadRequest();
    void onTerraWwanDownloadResult(Status status);
    void onTerraWwanDownloadResultInternal(Status status);

    GeonAdapterBase& adapter_;
    GeonApiV02& engine_;
    const TerraWwanConfig config_;
    LocNvItems items_{"/location/readonly/terrawwan_nv_items.db"};
    LocNetIface net_{locNetIfaceCallback, this};
    TerraWwanDataRequest exchange_{net_, onTerraWwanDataDownloadResult, this};
    TerraWwanTimer timer_{"timer", adapter_,
                          TerraWwanTimer::call<TerraWwanClient, &TerraWwanClient::onTimeout>, this};
    MsgTask* downloadTask_ = nullptr;
    std::unique_ptr<Session> session_;
    Phase phase_ = Phase::kIdle;
};

void TerraWwanClient::startSession(const loc_terrestrial_request_ind& request) {
    if (phase_ != Phase::kIdle)
        return LOC_LOG(HIGH, "Orbd-t session running so ignoring current request");
    LOC_LOG(HIGH, "Orbd-t session started");
    if (!initTerraWwanClient(request)) return inject(engine_, {}, Status::kNotStarted);
    phase_ = Phase::kCalling;
    if (isBanned()) return onTerraWwanDownloadResult(Status::kNotStarted);
    if (net_.isConnected()) return onConnectionStatusChange(true);
    if (net_.startDataCall() == 0) return timer_.start(config_.callWaitSeconds);
    LOC_LOG(ERROR, "FAILURE in starting data call");
    onTerraWwanDownloadResult(Status::kNoCall);
}

void TerraWwanClient::locNetIfaceCallback(bool connected, void* data) {
    auto* self = static_cast<TerraWwanClient*>(data);
    self->adapter_.postSurely("TerraWwanCallStatus",
                              [=] { self->onConnectionStatusChange(connected); });
}

void TerraWwanClient::onTerraWwanDataDownloadResult(Status status, void* data) {
    auto* self = static_cast<TerraWwanClient*>(data);
    self->adapter_.postSurely("TerraWwanExchangeEnded", [=] {
        if (self->phase_ == Phase::kExchanging) self->onTerraWwanDownloadResult(status);
    });
}

bool TerraWwanClient::initTerraWwanClient(const loc_terrestrial_request_ind& request) {
    if (downloadTask_ == nullptr)
        downloadTask_ = MsgTask::create({.name = "TerraWwanDownloadMsgTask"});
    if (downloadTask_ == nullptr) {
        LOC_LOG(ERROR, "%s:Failed to create new MsgTask for TerraWwan download", __func__);
        return false;
    }
    session_.reset(new Session{});
    if (session_ == nullptr) return false;
    session_->request = request;
    session_->pcid = loc_get_pcid();
    LOC_LOG(MEDIUM, "%s:value of PCID %lld,interval %ld", __func__, session_->pcid,
            long(config_.callWaitSeconds));
    return true;
}

bool TerraWwanClient::isBanned() const {
    const std::uint32_t until = items_.readNumber(kBanTime, kLocNoTime),
                        now = LocOSIface::rtcSeconds();
    // A ban that seems to last for longer was written before the clock began anew.
    if (until == kLocNoTime || now >= until || until - now > kLongestBanSeconds) return false;
    LOC_LOG(HIGH, "Device is blaclisted till %ld sec", long(until - now));
    return true;
}

void TerraWwanClient::onConnectionStatusChange(bool connected) {
    if (phase_ != Phase::kCalling && phase_ != Phase::kExchanging) return;
    timer_.stop();
    if (!connected) return onTerraWwanDownloadResult(Status::kNoCall);
    if (std::exchange(phase_, Phase::kExchanging) == Phase::kCalling)
        sendMsgTerraWwanUploadRequest();
}

// The call may still come up, and then serves the next session.
void TerraWwanClient::onTimeout() {
    LOC_LOG(HIGH, "TerraWwanCallback due to expiry in timer");
    onTerraWwanDownloadResult(Status::kTimedOut);
}

void TerraWwanClient::sendMsgTerraWwanUploadRequest() {
    Session& session = *session_;
    std::uint32_t observed = 0;
    if (engine_.getObservations(session.observations, &observed) != GeonResult::kSuccess) {
        LOC_LOG(HIGH, "FAILED TO get BsObs list from the Modem");
    }
    if (engine_.getCells(&session.cells) != GeonResult::kSuccess)
        return onTerraWwanDownloadResult(Status::kNoCells);
    const std::size_t length =
        TerraProtocol::encode({session.pcid,
                               session.request,
                               {session.cells.cells, session.cells.cells_count},
                               {session.observations, observed}},
                              session.message);
    if (length == 0) return onTerraWwanDownloadResult(Status::kNotEncoded);
    downloadTask_->postSurely("handleTerraWwanDataRequest", [this, length] {
        exchange_.doDownloadTerraWwanData(config_.url(), {session_->message, length});
    });
}

// Whatever else the exchange or the call still report comes before the result, and is ignored.
void TerraWwanClient::onTerraWwanDownloadResult(Status status) {
    phase_ = Phase::kEnding;
    downloadTask_->postSurely("TerraWwanDataDownloadResult", [this, status] {
        LOC_LOG(MEDIUM, "Orbd-T Test DownloadResultMsg proc()");
        exchange_.release();
        if (net_.isConnected()) net_.stopDataCallBlocking(kCallStopSeconds);
        adapter_.postSurely("TerraWwanDownloadResultMsg", [this, status] {
            LOC_LOG(MEDIUM, "Orbd-T DownloadResultMsg proc()");
            onTerraWwanDownloadResultInternal(status);
        });
        loc_sleep_ms(kPauseAfterResultMs);
    });
}

void TerraWwanClient::onTerraWwanDownloadResultInternal(Status status) {
    const loc::List<std::uint8_t> answer = exchange_.takeResponse();
    std::optional<TerraProtocol::Response> response;
    if (status == Status::kSuccess) {
        LOC_LOG(HIGH, "ORBD-T DOWNLOAD SUCCESS, inject data into modem.");
        response = TerraProtocol::decode({answer.begin(), answer.size()}, session_->cells.cells[0]);
        if (!response) status = Status::kBadResponse;
    }
    if (!response) {
        LOC_LOG(ERROR, "TERRA FAILED");
        response.emplace();
    }
    if (response->banSeconds != 0)
        items_.saveNumber(kBanTime, LocOSIface::rtcSeconds() + response->banSeconds);
    inject(engine_, response->result, status);
    session_.reset();
    phase_ = Phase::kIdle;
}

class TerraWwanGeonAdapter final : public GeonAdapterBase {
  public:
    explicit TerraWwanGeonAdapter(ContextBase& context)
        : GeonAdapterBase(context, kTerrestrialEvents, "TerraWwanCleanUp") {}

    void switchTo(bool on) {
        isOn_ = on;
        if (!on && client_ != nullptr) client_->giveUp();
    }

    bool requestTerraWwanData(const loc_terrestrial_request_ind& request) override {
        if (isOn_ && client_ == nullptr) client_ = new TerraWwanClient(*this, engine_);
        isOn_&& client_ != nullptr ? client_->startSession(request)
                                   : inject(engine_, {}, Status::kNotStarted);
        return true;
    }

  private:
    bool isOn_ = false;
    TerraWwanClient* client_ = nullptr;
};

TerraWwanGeonAdapter* g_adapter;

void switchTerraWwan(bool on) {
    if (on && g_adapter == nullptr)
        g_adapter = GeonAdapterBase::create<TerraWwanGeonAdapter>("terra-loc-api");
    if (g_adapter != nullptr)
        g_adapter->postSurely("TerraWwanSwitch", [on] { g_adapter->switchTo(on); });
}

}  // namespace

void install() { assistance.switchTerraWwan = switchTerraWwan; }

}  // namespace geon_terrawwan
