#include "dataservices/location/task/timer.h"

#include <algorithm>

#include "core/kernel/static_mutex.h"
#include "dataservices/location/task/log.h"
#include "dataservices/location/task/task.h"

IOTAPP_LOG_SOURCE("LocTimer");

namespace {

struct {
    StaticMutex mutex;  // also held while a callback runs
    timer_group_type group{};
    MsgTask* task = nullptr;
    LocTimer* running = nullptr;
    std::uint32_t last_run = 0;
} g;

bool make_task() {
    if (g.task == nullptr) g.task = MsgTask::create({.name = "LocTimerMsgTask"});
    return g.task != nullptr;
}

std::uint32_t to_ms(std::uint32_t seconds) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(seconds * 1000ull, UINT32_MAX));
}

}  // namespace

LocTimer::LocTimer() {
    const Lock lock(g.mutex);
    make_task();
}

LocTimer::~LocTimer() { stop(); }

bool LocTimer::start(std::uint32_t ms) {
    const Lock lock(g.mutex);
    if (isRunning()) {
        LOC_LOG(MEDIUM, "timer %p is already running", static_cast<void*>(this));
        return false;
    }
    g.last_run = g.last_run % UINT32_MAX + 1;
    timer_def_osal(&timer_, &g.group, kTimerNotifyFunc1, expired, g.last_run);
    if (!make_task() || timer_try_set_64(&timer_, ms, ms, units::kMilliseconds) != kTimerOk) {
        LOC_LOG(ERROR, "timer %p cannot be started", static_cast<void*>(this));
        timer_undef(&timer_);
        return false;
    }
    run_ = g.last_run;
    next_ = std::exchange(g.running, this);
    return true;
}

void LocTimer::stop() {
    const Lock lock(g.mutex);
    if (!isRunning()) return;
    timer_undef(&timer_);
    run_ = 0;
    LocTimer** link = &g.running;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
}

void LocTimer::expired(std::uint32_t run) {
    g.task->post("MsgTimerExpire", [run] {
        const Lock lock(g.mutex);
        LocTimer* timer = g.running;
        while (timer != nullptr && timer->run_ != run) timer = timer->next_;
        if (timer != nullptr) timer->timeOutCallback();
    });
}

LocUtilTimer::LocUtilTimer(const char* name) : name_(name) {
    LOC_LOG(MEDIUM, "LocUtilTimer %s created.", name);
}

void LocUtilTimer::set(std::uint32_t seconds, Callback callback, void* argument) {
    durationMs_ = to_ms(seconds);
    callback_ = callback;
    argument_ = argument;
}

bool LocUtilTimer::start() {
    LOC_LOG(MEDIUM, "start timer %s, waiting %ld ms...", name_, static_cast<long>(durationMs_));
    return LocTimer::start(durationMs_);
}

bool LocUtilTimer::start(std::uint32_t seconds) {
    durationMs_ = to_ms(seconds);
    return start();
}

void LocUtilTimer::stop() {
    if (isRunning()) {
        LOC_LOG(MEDIUM, "stop timer %s ", name_);
    } else {
        logNotStarted();
    }
    LocTimer::stop();
}

void LocUtilTimer::logNotStarted() const { LOC_LOG(MEDIUM, "timer [%s] not started yet", name_); }

void LocUtilTimer::timeOutCallback() {
    LOC_LOG(MEDIUM, "timer %s timeout", name_);
    LocTimer::stop();
    if (callback_ != nullptr) callback_(argument_);
}

FlpTimer::FlpTimer(Adapter* adapter, std::uint32_t kind, bool repeats)
    : adapter_(adapter), kind_(kind), repeats_(repeats) {
    LOC_LOG(MEDIUM, "FlpSingleShotTimer created - adapter %p type %d", static_cast<void*>(adapter),
            int(kind));
}

void FlpTimer::setDuration(std::uint32_t seconds) { durationMs_ = to_ms(seconds); }

void FlpTimer::start() {
    if (durationMs_ == 0) return LOC_LOG(ERROR, "Invalid SS time wait duration.");
    LOC_LOG(MEDIUM, "SS timer start: %u millis", durationMs_);
    LocTimer::start(durationMs_);
}

void FlpTimer::stop() {
    if (!isRunning()) return LOC_LOG(MEDIUM, "SS timer not started");
    LOC_LOG(MEDIUM, "SS timer stop");
    LocTimer::stop();
}

void FlpTimer::timeOutCallback() {
    LOC_LOG(MEDIUM, "SS timer timeout");
    if (!repeats_) LocTimer::stop();
    if (adapter_ == nullptr) return LOC_LOG(ERROR, "Flp Adapter null !");
    adapter_->postSingleShotTimeout(kind_);
}
