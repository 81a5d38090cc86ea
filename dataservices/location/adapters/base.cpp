#include "dataservices/location/adapters/adapters.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("GeonAdapterBase");

namespace geon_core {
namespace {

constexpr std::uint32_t kSettleSeconds = 5;

// A further command is carried out at once, and fails when the engine is away.
constexpr std::size_t kMostHeldOfAClient = 16;

// They need no lock: nothing makes a kernel call while it uses them.
GeonAdapterBase* g_adapters;
std::uint32_t g_last_serial, g_last_id;

}  // namespace

AssistanceHooks assistance;

GeonAdapterBase::GeonAdapterBase(ContextBase& context, std::uint32_t mask, const char* cleanUpName,
                                 const DelaySettings& delay)
    : engine_(context.engine()),
      task_(context.task()),
      mask_(mask),
      cleanUpName_(cleanUpName),
      delay_(delay) {
    const auto expired = [](void* data) {
        auto* self = static_cast<GeonAdapterBase*>(data);
        self->postSurely("MsgPendingTimeout", [self] { self->endDelay(); });
    };
    pendingTimer_.set(delay.waitSeconds, expired, this);
    const auto settle_again = [](void* data) {
        auto* self = static_cast<GeonAdapterBase*>(data);
        self->postSurely("MsgSettle", [self] { self->settle(); });
    };
    settleTimer_.set(kSettleSeconds, settle_again, this);
    serial_ = ++g_last_serial;
    next_ = std::exchange(g_adapters, this);
}

void GeonAdapterBase::attach() {
    task_.postSurely("OrbdInitMessage", assistance.initOrbdIfNot);
    postSurely("LocOpenMsg", [this] { engine_.addAdapter(*this, mask_); });
}

void GeonAdapterBase::cleanUpCommand() {
    postSurely(cleanUpName_, [this] {
        cleanUp();
        pendingTimer_.stop();
        settleTimer_.stop();
        for (const Held& one : std::exchange(held_, {})) delete one.message;
        engine_.removeAdapter(*this);
        GeonAdapterBase** link = &g_adapters;
        while (*link != this) link = &(*link)->next_;
        *link = next_;
        delete this;
    });
}

bool GeonAdapterBase::exists(std::uint32_t serial) {
    const GeonAdapterBase* adapter = g_adapters;
    while (adapter != nullptr && adapter->serial_ != serial) adapter = adapter->next_;
    return adapter != nullptr;
}

void GeonAdapterBase::handleEngineUpEvent() {
    postSurely("MsgRestartSessions", [this] {
        settle();
        runHeld();
    });
}

// An engine that is away calls when it is back.
void GeonAdapterBase::settleLater() {
    if (engine_.isOpen()) settleTimer_.start();
}

std::uint32_t GeonAdapterBase::generateSessionId() {
    return g_last_id = g_last_id % UINT32_MAX + 1;
}

// ---- Clients

void GeonAdapterBase::addClient(LocationAPI* api, const LocationCallbacks& callbacks) {
    if (Client* known = clients_.find([=](const Client& one) { return one.api == api; })) {
        known->callbacks = callbacks;
    } else if (!clients_.add({api, callbacks})) {
        LOC_LOG(ERROR, "no memory for client %p", static_cast<void*>(api));
    }
}

void GeonAdapterBase::eraseClient(LocationAPI* api) {
    clients_.erase_if([=](const Client& one) { return one.api == api; });
    held_.erase_if([=](const Held& one) {
        if (one.key.client == api) delete one.message;
        return one.key.client == api;
    });
}

const GeonAdapterBase::Client* GeonAdapterBase::findClient(LocationAPI* api) const {
    const Client* client = clients_.find([=](const Client& one) { return one.api == api; });
    if (client == nullptr) LOC_LOG(ERROR, "unknown client %p", static_cast<void*>(api));
    return client;
}

// ---- Commands that wait

bool GeonAdapterBase::mustHold(Key key, Start start) {
    const std::size_t held =
        held_.count([=](const Held& one) { return one.key.client == key.client; });
    // What starts nothing has further room: it must not overtake its start.
    if (held >= (start.name != nullptr ? kMostHeldOfAClient : 4 * kMostHeldOfAClient)) return false;
    if (held_.find([=](const Held& one) { return one.key == key; }) != nullptr) return true;
    return start.name != nullptr &&
           ((!engine_.isOpen() && !start.hasTimeout) || startDelay(start.name));
}

bool GeonAdapterBase::startDelay(const char* start) {
    if (delays_ >= delay_.retryLimit || delay_.waitSeconds == 0 ||
        !assistance.isIntegrityDownloadDue()) {
        return false;
    }
    LOC_LOG(HIGH, "%s pending on ORBD INT, wait %d sec", start, int(delay_.waitSeconds));
    if (isDelaying_) {
        LOC_LOG(MEDIUM, "Pending msg timer already running");
        return true;
    }
    assistance.requestIntegrityDownload();
    return isDelaying_ = pendingTimer_.start();
}

void GeonAdapterBase::endDelay() {
    isDelaying_ = false;
    if (++delays_ == delay_.retryLimit) {
        LOC_LOG(HIGH, "Delayed GNSS session for INT DL %d times. Limit Reached.", int(delays_));
    }
    runHeld();
}

void GeonAdapterBase::hold(Key key, LocMsg* message, bool hasTimeout) {
    const Held* first = held_.find([=](const Held& one) { return one.key == key; });
    if (held_.add({key, message, first != nullptr ? first->needsEngine : !hasTimeout})) return;
    message->proc();
    delete message;
}

// Held commands are carried out here and not posted again: a later one for the same session may be
// in the queue already.
void GeonAdapterBase::runHeld() {
    if (isDelaying_) return;
    const bool is_open = engine_.isOpen();
    held_.erase_if([=, this](const Held& one) {
        if (one.needsEngine && !is_open) return false;
        one.message->describe();
        hasWaitedForEngine_ = one.needsEngine;
        one.message->proc();
        hasWaitedForEngine_ = false;
        delete one.message;
        return true;
    });
}

}  // namespace geon_core
