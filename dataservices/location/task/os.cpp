#include "dataservices/location/task/os.h"

#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/results.h"
#include "core/kernel/start_thread.h"
#include "core/kernel/time_counts.h"

namespace {

constexpr char kName[] = "location";
constexpr std::uint16_t kPriority = 121;
constexpr std::uint32_t kStackSize = 20480;

std::uint16_t usual_priority() {
    const std::uint32_t listed = rcinit_lookup_priority(kName);
    return listed != 0 ? static_cast<std::uint16_t>(listed) : kPriority;
}

}  // namespace

bool LocCondition::wait(kron_mutex_t& mutex, std::uint32_t timeout_ms) {
    const auto counts = static_cast<std::uint32_t>(timeout_ms * kKronCountsPerMs);
    if (kron_cond_wait_timed(&condition_, &mutex, counts) == kKronOk) return true;
    kron_pimutex_lock(&mutex);
    return false;
}

bool LocThread::start(LocRunnable& runnable, const LocThreadAttributes& attributes) {
    const auto body = [](void* data) {
        auto& self = *static_cast<LocThread*>(data);
        while (self.runnable_->run()) continue;
        self.running_ = false;
        kron_thread_exit();
    };
    runnable_ = &runnable;
    running_ = true;
    if (start_thread(&thread_, attributes.name != nullptr ? attributes.name : kName,
                     attributes.priority != 0 ? attributes.priority : usual_priority(),
                     attributes.stack_size != 0 ? attributes.stack_size : kStackSize, body,
                     this) != kKronOk) {
        running_ = false;
        thread_ = nullptr;
    }
    return thread_ != nullptr;
}

void LocThread::join() {
    if (running_) kron_thread_join(thread_, nullptr);
    thread_ = nullptr;
}

void loc_sleep_ms(std::uint32_t ms) { kron_thread_sleep_ticks(ms * kKronCountsPerMs); }
