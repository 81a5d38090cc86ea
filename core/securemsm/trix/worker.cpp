// A secure call can take seconds, and a module's thread does not get that long when it is to end.
// So a thread of the firmware makes its calls, on copies, and clears up when nobody waits any more.
#include <algorithm>
#include <cstring>
#include <optional>

#include "core/kernel/dxi/waits.h"
#include "core/kernel/start_thread.h"
#include "core/kernel/time_counts.h"
#include "core/memory/owned.h"
#include "core/securemsm/clock_vote/clock_vote.h"
#include "core/securemsm/objects/objects.h"
#include "core/securemsm/support/guard.h"
#include "core/securemsm/support/list.h"
#include "core/securemsm/support/scm_buffer.h"
#include "core/securemsm/trix/internal.h"
#include "platform/secure/protocol/protocol.h"

namespace trix {
namespace {

constexpr std::uint32_t kDone = 1;

constexpr std::uint16_t kPriority = 175;
constexpr std::uint32_t kStackSize = 8192;

// How long a module's end waits for the releases of its objects.
constexpr int kReleasePauses = 50;
constexpr std::uint64_t kReleasePauseMs = 10;

struct Job {
    Job() { kron_signal_init(&signal); }
    ~Job() { kron_signal_destroy(&signal); }
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

    kron_signal_t signal{};  // set when it is done
    bool done = false;
    bool abandoned = false;  // the caller has left it to the worker
    int status = 0;
    Invocation invocation{};
    std::optional<scm_buffer> copies;
    Job* next = nullptr;
};

constinit securemsm::Guard g_guard;
struct {
    kron_thread_t thread;
    securemsm::List<Job> jobs;
    securemsm::List<trix_remote_obj> releases;
    std::uint32_t releases_due;  // with the one under way
    bool invoking;
} g;

int invoke_here(Invocation& invocation) {
    auto& [target, owner, buffers_of, request, args] = invocation;
    if (!target) return setup_execute_scm_msg(secure::kRootHandle, owner, &request, args);
    const securemsm::ClockVote vote;
    return setup_execute_scm_msg(remote_of(target.get())->handle, owner, &request, args);
}

// ---- The worker; it holds the lock between its steps

void drop_reference(trix_remote_obj* object) {
    {
        const securemsm::Unlock unlocked(g_guard.mutex());
        trix_remote_obj_invoke(object, kTrixRelease, nullptr, 0);
    }
    --g.releases_due;
}

void discard(heap::Owner<Job> job) {
    const securemsm::Unlock unlocked(g_guard.mutex());
    if (job->status == 0) close_ids(job->invocation.outputs(), job->invocation.owner);
    job.reset();
}

void run(Job& job) {
    g.invoking = true;
    {
        const securemsm::Unlock unlocked(g_guard.mutex());
        job.status = invoke_here(job.invocation);
    }
    g.invoking = false;
    job.done = true;
    kron_signal_set(&job.signal, kDone);
}

// Releases come first: what a module has released is gone before its next invocation.
void work(void*) {
    const Lock lock(g_guard.mutex());
    for (;;) {
        if (trix_remote_obj* object = g.releases.first()) {
            drop_reference(g.releases.remove(object));
        } else if (Job* left =
                       g.jobs.find([](const Job& job) { return job.done && job.abandoned; })) {
            discard(heap::Owner<Job>(g.jobs.remove(left)));
        } else if (Job* waiting = g.jobs.find([](const Job& job) { return !job.done; })) {
            run(*waiting);
        } else {
            g_guard.wait();
        }
    }
}

// ---- The thread that ends a module

// The ids are free at once. The secure world hears of it before this returns, unless it is busy.
void module_ended(std::uint32_t module) {
    while (Ref object = drv_obj_take(module)) {
        trix_remote_obj* remote = remote_of(object.get());
        if (remote != nullptr && release_later(*remote)) object.release();
    }
    for (int i = 0; i < kReleasePauses && g.releases_due != 0 && !g.invoking; ++i) {
        kron_thread_sleep_ticks(kReleasePauseMs * kKronCountsPerMs);
    }
}

// ---- A module's thread

bool have_worker() {
    if (g.thread != nullptr) return true;
    if (start_thread(&g.thread, "trix_worker", kPriority, kStackSize, work) != 0) {
        g.thread = nullptr;
        return false;
    }
    dxi_on_module_end(module_ended);
    return true;
}

// The copies lie in the drivers' own pool, which so limits what modules can have under way.
int copy_in(const Invocation& from, Job& job) {
    const Positions at(from.request.counts);
    std::uint64_t size = 0;
    for (std::uint32_t i = 0; i < at.objects_in; ++i) size += from.args[i].b.size;
    if (size > UINT32_MAX) return kTrixBadBuffer;
    std::copy_n(from.args, at.end, job.invocation.args);
    if (size == 0) return 0;

    kron_mem_pool_t pool = nullptr;
    kron_mem_pool_attach("VAULTCOM_POOL", &pool);
    if (create_scm_buffer(job.copies.emplace(size), pool) != 0) return kTrixNoCopy;
    std::uint8_t* place = job.copies->address;
    for (std::uint32_t i = 0; i < at.objects_in; ++i) {
        const auto [address, length] = from.args[i].b;
        if (address == nullptr) continue;
        if (from.buffers_of != 0 && !dxi_module_may_read(address, length)) {
            return kTrixBadRequest;
        }
        if (i < at.buffers_out) std::memcpy(place, address, length);
        job.invocation.args[i].b.addr = std::exchange(place, place + length);
    }
    return 0;
}

// The module may have given its memory up while its thread waited.
int copy_out(Invocation& from, Invocation& to) {
    const Positions at(to.request.counts);
    for (std::uint32_t i = at.buffers_out; i < at.objects_in; ++i) {
        const auto [address, length] = from.args[i].b;
        if (length != 0 && !dxi_copy_to_module(to.buffers_of, to.args[i].b.addr, address, length)) {
            close_ids(from.outputs(), from.owner);
            return kTrixBadRequest;
        }
        to.args[i].b.size = length;
    }
    std::ranges::copy(from.outputs(), to.outputs().begin());
    return 0;
}

// Gives the job back when it is done, and nothing when the caller is to end before. The call is
// made even then: it may be one that gives something back.
int hand_over(heap::Owner<Job>& job) {
    {
        const Lock lock(g_guard.mutex());
        if (!have_worker()) return kTrixNoCopy;
        g.jobs.add(job.get());
        g_guard.wake_all();
    }
    dxi::wait(&job->signal, kDone);
    const Lock lock(g_guard.mutex());
    if (job->done) {
        g.jobs.remove(job.get());
        return 0;
    }
    job.release()->abandoned = true;
    g_guard.wake_all();
    return kTrixNoModule;
}

int invoke_by_worker(Invocation& invocation) {
    heap::Owner<Job> job = heap::make<Job>();
    if (job == nullptr) return kTrixNoCopy;
    job->invocation.target = std::move(invocation.target);
    job->invocation.owner = invocation.owner;
    job->invocation.request = invocation.request;
    if (const int failed = copy_in(invocation, *job)) return failed;
    if (const int failed = hand_over(job)) return failed;
    invocation.request.result = job->invocation.request.result;
    return job->status != 0 ? job->status : copy_out(job->invocation, invocation);
}

}  // namespace

int carry_out(Invocation& invocation) {
    return dxi_calling_module() == 0 ? invoke_here(invocation) : invoke_by_worker(invocation);
}

bool release_later(trix_remote_obj& object) {
    const Lock lock(g_guard.mutex());
    if (!have_worker()) return false;
    g.releases.add(&object);
    ++g.releases_due;
    g_guard.wake_all();
    return true;
}

}  // namespace trix
