/*
 * Carries a timer's expiry over into the adapter's task. The underlying timer calls postExpiry,
 * which posts a message, and the owner's callback runs when the adapter handles that message.
 */
#include "dataservices/location/net/timer.h"

#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdTimer");

LocAdapterTimer::LocAdapterTimer(const char* name, geon_core::GeonAdapterBase& adapter,
                                 Callback expire, void* owner)
    : LocUtilTimer(name, Silent{}), adapter_(adapter), expire_(expire), owner_(owner) {
    set(0, postExpiry, this);
    LOC_LOG(MEDIUM, "OrbdTimer %s created.", name);
}

void LocAdapterTimer::start(std::uint32_t seconds) {
    if (isArmed_) return;
    ++starts_;
    // A wait of 0 becomes one second.
    isArmed_ = LocUtilTimer::start(std::max(seconds, 1u));
}

void LocAdapterTimer::restart(std::uint32_t seconds) {
    stop();
    start(seconds);
}

void LocAdapterTimer::stop() {
    LocUtilTimer::stop();
    isArmed_ = false;
}

void LocAdapterTimer::postExpiry(void* self) {
    auto* timer = static_cast<LocAdapterTimer*>(self);
    // The message carries the number of its run. If run 1 has expired and a restart begins run 2
    // before the message is handled, 1 differs from 2 and nothing happens. isArmed_ is cleared
    // before the callback, so the callback can start the timer again.
    timer->adapter_.postSurely(timer->name_, [timer, run = timer->starts_] {
        if (run == timer->starts_ && std::exchange(timer->isArmed_, false))
            timer->expire_(timer->owner_);
    });
}

void LocAdapterTimer::logNotStarted() const {
    LOC_LOG(MEDIUM, "orbd timer [%s] not started yet", name_);
}
