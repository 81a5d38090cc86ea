// The thread that runs every callback, in order of arrival.
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/mproc/pcx/framework.h"

namespace pcx {
namespace {

struct {
    kron_signal_t signal;
    kron_mutex_t running;  // held while a callback runs
    kron_thread_t thread;
    const pcx_client* client;  // whose callback runs
    pcx_job* first;
    pcx_job* last;
} g;

pcx_job* next_job() {
    const Lock lock(mutex());
    pcx_job* job = g.first;
    g.client = job == nullptr ? nullptr : job->client;
    if (job == nullptr) return nullptr;
    g.first = job->next;
    if (g.first == nullptr) g.last = nullptr;
    return job;
}

void run_callbacks(void*) {
    for (;;) {
        kron_signal_wait(&g.signal, 1, kSignalClear);
        for (bool more = true; more;) {
            const Lock running(g.running);
            pcx_job* job = next_job();
            more = job != nullptr;
            if (more) job->run(job, false);
        }
    }
}

}  // namespace

int start_callbacks() {
    kron_signal_init(&g.signal);
    kron_pimutex_init(&g.running);
    return start_thread(&g.thread, "pcx_callbacks", 47, kStackSize, run_callbacks);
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

void wait_for_callback(const pcx_client* client) {
    if (kron_thread_get_id() == g.thread) return;
    {
        const Lock lock(mutex());
        if (g.client != client) return;
    }
    const Lock running(g.running);
}

}  // namespace pcx
