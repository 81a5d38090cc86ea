// The thread that runs the callbacks for messages, in order of arrival.
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/mproc/pcx/framework.h"

namespace pcx {
namespace {

struct {
    kron_signal_t signal;
    CallbackThread thread;
    pcx_job* first;
    pcx_job* last;
} g;

pcx_job* next_job() {
    const Lock lock(mutex());
    pcx_job* job = g.first;
    g.thread.client = job == nullptr ? nullptr : job->client;
    if (job == nullptr) return nullptr;
    g.first = job->next;
    if (g.first == nullptr) g.last = nullptr;
    return job;
}

void run_callbacks(void*) {
    for (;;) {
        kron_signal_wait(&g.signal, 1, kSignalClear);
        for (bool more = true; more;) {
            const Lock running(g.thread.running);
            pcx_job* job = next_job();
            more = job != nullptr;
            if (more) job->run(job, false);
        }
    }
}

}  // namespace

int start_callbacks() {
    kron_signal_init(&g.signal);
    return g.thread.start("pcx_callbacks", 47, run_callbacks);
}

void queue(pcx_job* job) {
    job->next = nullptr;
    (g.last == nullptr ? g.first : g.last->next) = job;
    g.last = job;
    kron_signal_set(&g.signal, 1);
}

pcx_job* take_jobs(const pcx_client* client) {
    pcx_job* taken = nullptr;
    pcx_job** end = &taken;
    g.last = nullptr;
    for (pcx_job** at = &g.first; *at != nullptr;) {
        pcx_job* job = *at;
        if (job->client != client) {
            g.last = job;
            at = &job->next;
            continue;
        }
        *at = job->next;
        job->next = nullptr;
        *end = job;
        end = &job->next;
    }
    return taken;
}

void wait_for_callback(const pcx_client* client) { g.thread.wait_for(client); }

int CallbackThread::start(const char* name, std::uint16_t priority, void (*entry)(void*)) {
    kron_pimutex_init(&running);
    return start_thread(&thread, name, priority, kStackSize, entry);
}

void CallbackThread::wait_for(const pcx_client* released) {
    if (kron_thread_get_id() == thread) return;
    {
        const Lock lock(mutex());
        if (client != released) return;
    }
    const Lock ended(running);
}

}  // namespace pcx
