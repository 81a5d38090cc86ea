#include <algorithm>

#include "core/kernel/static_mutex.h"
#include "dataservices/location/engine/engine.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("GeonApiV02");

namespace geon_core {
namespace {

constexpr std::uint32_t kRetrySeconds = 5;

constexpr struct {
    std::uint32_t any_of;
    std::uint64_t gives;
} kMasks[] = {
    {kPositionEvents, kLocPositionEvent},
    {kSatelliteEvents, 0x2},
    {kNmeaEvents | kPositionNmeaEvents, kLocNmeaEvent},
    {kAssistanceEvents, kLocTimeRequestEvent | kLocAssistanceRequestEvent | 0x20},
    {kStatusEvents, 0x40},
    {kPositionEvents | kPositionNmeaEvents, 0x100},
    {kSatelliteEvents | kPositionNmeaEvents | kBreachEvents, kLocGeofenceBreachEvent},
    {kPositionEvents | kNmeaEvents | kPositionNmeaEvents, 0x1000},
    {kBatchFullEvents, kLocBatchFullEvent},
    {kLiveBatchEvents, 0x800},
    {kTerrestrialEvents, kLocTerrestrialRequestEvent},
};
constexpr std::uint64_t kOnlyInASession = kLocPositionEvent | 0x2 | kLocNmeaEvent | 0x40 | 0x4000;

struct {
    StaticMutex mutex;
    MsgTask* task = nullptr;
    ContextBase* context = nullptr;
} g;

}  // namespace

std::uint64_t convertMask(std::uint32_t mask, bool sessionRuns) {
    std::uint64_t events = 0;
    for (const auto& row : kMasks) {
        if ((mask & row.any_of) != 0) events |= row.gives;
    }
    return sessionRuns ? events : events & ~kOnlyInASession;
}

bool GeonApiBase::isFeatureSupported(std::uint32_t index) const {
    return index / 8 < sizeof features_ && (features_[index / 8] >> index % 8 & 1) != 0;
}

bool GeonApiBase::add(GeonListener& adapter, std::uint32_t mask) {
    Entry* entry = std::ranges::find(adapters_, adapters_ + count_, &adapter, &Entry::listener);
    if (entry == std::end(adapters_)) return false;
    if (entry == adapters_ + count_) ++count_;
    *entry = {&adapter, mask};
    return true;
}

void GeonApiBase::remove(GeonListener& adapter) {
    count_ -= std::ranges::remove(adapters_, adapters_ + count_, &adapter, &Entry::listener).size();
}

std::uint32_t GeonApiBase::joinedMask() const {
    std::uint32_t mask = 0;
    for (const Entry& entry : std::span(adapters_, count_)) mask |= entry.mask;
    return mask;
}

void GeonApiBase::tellAll(void (GeonListener::*slot)()) {
    for (std::size_t i = 0; i < count_; ++i) (adapters_[i].listener->*slot)();
}

void GeonApiBase::storeFeatures(std::span<const std::uint8_t> bits) {
    if (std::exchange(hasFeatures_, true)) return;
    std::ranges::copy(bits, features_);
    for (std::size_t i = 0; i < bits.size(); ++i)
        LOC_LOG(LOW, "feature byte %zu: 0x%02x", i, bits[i]);
}

GeonApiV02::GeonApiV02(MsgTask& task) : task_(task) {
    const auto expired = [](void* data) {
        auto* self = static_cast<GeonApiV02*>(data);
        self->task_.postSurely("LocAgainMsg",
                               [self] { self->isOpen() ? self->askAgain() : self->tryOpen(); });
    };
    againTimer_.set(kRetrySeconds, expired, this);
}

void GeonApiV02::addAdapter(GeonListener& adapter, std::uint32_t mask) {
    if (!add(adapter, mask)) return LOC_LOG(ERROR, "no room for another adapter");
    if (!isOpen()) return tryOpen();
    registerEvents();
    adapter.handleEngineUpEvent();
}

void GeonApiV02::removeAdapter(GeonListener& adapter) {
    remove(adapter);
    if (!hasAdapters()) {
        againTimer_.stop();
        close();
    } else if (isOpen()) {
        registerEvents();
    }
}

LocationError GeonApiV02::updateEventMask(std::uint32_t bits, bool add) {
    furtherMask_ = add ? furtherMask_ | bits : furtherMask_ & ~bits;
    return registerEvents();
}

bool GeonApiV02::open() {
    constexpr LocClientCallbacks kCallbacks{
        .event = [](LocClient&, std::uint32_t id, const void* payload,
                    void* self) { static_cast<GeonApiV02*>(self)->onEvent(id, payload); },
        .response = [](LocClient&, std::uint32_t id, const void* payload,
                       void* self) { static_cast<GeonApiV02*>(self)->onResponse(id, payload); },
        .error =
            [](LocClient&, void* data) {
                auto* self = static_cast<GeonApiV02*>(data);
                self->task_.postSurely("LocSsrMsg",
                                       [self, lost = self->opening_] { self->restart(lost); });
            },
    };
    ++opening_;
    if (client_.open(wantedMask(), kPcxAnyInstance, kCallbacks, this) !=
        LocClientStatus::kSuccess) {
        return false;
    }
    loc_enable_caching();
    const loc_features_req request{1};
    loc_features_ind features{};
    if (ask(kLocGetFeatures, &request, &features) == LocationError::kSuccess) {
        storeFeatures({features.bits, features.bits_count});
    }
    tellAll(&GeonListener::handleEngineUpEvent);
    return true;
}

void GeonApiV02::close() {
    if (!isOpen()) return;
    sessionActive_ = false;
    distanceSessions_ = {};
    outstanding_ = {};
    batchingActive_ = false;
    batchSize_ = 0;
    client_.close();
    loc_disable_caching();
}

void GeonApiV02::tryOpen() {
    if (isOpen() || !hasAdapters() || open()) return;
    LOC_LOG(ERROR, "the location service is not there");
    againTimer_.start();
}

void GeonApiV02::restart(std::uint32_t opening) {
    if (!isOpen() || opening != opening_) return;
    close();
    tellAll(&GeonListener::handleEngineDownEvent);
    tryOpen();
}

std::uint64_t GeonApiV02::wantedMask() const {
    return convertMask(joinedMask() | furtherMask_, sessionActive_ || !distanceSessions_.empty());
}

LocationError GeonApiV02::registerEvents() {
    if (client_.registerEvents(wantedMask()) == LocClientStatus::kSuccess)
        return LocationError::kSuccess;
    if (isOpen()) againTimer_.start();
    return LocationError::kFailure;
}

LocationError GeonApiV02::toError(LocClientStatus status) {
    if (status == LocClientStatus::kSuccess) return LocationError::kSuccess;
    return status == LocClientStatus::kInvalidParameter ? LocationError::kInvalidParameter
                                                        : LocationError::kFailure;
}

ContextBase* LocDualContext::getContext(const char* name, LocMsg* first) {
    const Lock lock(g.mutex);
    if (g.task == nullptr) g.task = MsgTask::create({.name = "LocHalWorker"});
    if (g.task != nullptr && g.context == nullptr) {
        LOC_LOG(MEDIUM, "location context made for %s", name);
        g.context = new ContextBase(*g.task);
    }
    if (g.context == nullptr) {
        delete first;
    } else if (first != nullptr) {
        g.task->sendMsg(first);
    }
    return g.context;
}

}  // namespace geon_core
