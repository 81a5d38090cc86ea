// The thread that takes messages from the router and gives them to their clients.
#include <new>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/mproc/pcx/framework.h"
#include "core/services/msg/msg.h"

namespace {

// `mutex` guards the list and what the reader changes in its clients. `arrived` wakes the reader.
struct {
    kron_mutex_t mutex;
    kron_signal_t arrived;
    pcx_client* clients;
} g;

// The wake-up only sets a bit, so several datagrams may give a single one; the reader therefore
// empties the inbox each time.
constinit ipc::Inbox g_inbox{[](void*) { kron_signal_set(&g.arrived, 1); }, nullptr};
constinit ipc::Port g_notices;

struct Indication : pcx_job {
    std::uint16_t message = 0;
    ipc::DatagramPtr datagram;
    // Kept here, since the client may be released in its callback.
    pcx_client_ind_cb callback = nullptr;
    void* data = nullptr;
};

// The job is freed on both ways out. The datagram is held here until the callback returns, which
// keeps `buffer` valid that long.
void run_indication(pcx_job* job, bool released) {
    const heap::Ptr<Indication> indication(static_cast<Indication*>(job));
    const ipc::DatagramPtr datagram = std::move(indication->datagram);
    if (released) return;
    const auto elements = datagram->bytes().subspan(pcx_header::kSize);
    indication->callback(job->client, indication->message, elements.data(),
                         static_cast<std::uint32_t>(elements.size()), indication->data);
}

struct ServiceEvent : pcx_job {
    std::uint32_t event = 0;
};

// Reads the callback when the job runs, not when it was queued, so the one registered last is
// called. `released` is tested first: a released client must not be looked into.
void run_notify(pcx_job* job, bool released) {
    const heap::Ptr<ServiceEvent> event(static_cast<ServiceEvent*>(job));
    pcx_client* notifier = job->client;
    if (released || notifier->notify == nullptr) return;
    notifier->notify(notifier, notifier->notify_data, event->event);
}

void run_error(pcx_job* job, bool released) {
    const heap::Ptr<pcx_job> freed(job);
    pcx_client* client = job->client;
    if (released || client->error == nullptr) return;
    client->error(client, kPcxNoServer, client->error_data);
}

// The job belongs to its `run`, which frees it. Without memory the event is logged and its
// callback does not come.
template <class Job>
Job* make_job(pcx_client* client, void (*run)(pcx_job*, bool)) {
    void* block = heap::malloc(sizeof(Job));
    if (block == nullptr) {
        MSG_ERROR("no memory for a callback");
        return nullptr;
    }
    Job* job = new (block) Job;
    job->client = client;
    job->run = run;
    return job;
}

// Without a callback the datagram is dropped here. The caller holds the mutex, so callback and
// data are copied as a pair.
void take_indication(pcx_client* client, std::uint16_t message, ipc::DatagramPtr datagram) {
    if (client->indication == nullptr) return;
    auto* indication = make_job<Indication>(client, run_indication);
    if (indication == nullptr) return;
    indication->message = message;
    indication->datagram = std::move(datagram);
    indication->callback = client->indication;
    indication->data = client->indication_data;
    pcx::queue(indication);
}

void take_message(ipc::DatagramPtr datagram) {
    const Lock lock(g.mutex);
    pcx_client* client = g.clients;
    while (client != nullptr && client->port.number() != datagram->port) client = client->next;
    // The port belongs to no client, for example because it was released while the message waited.
    if (client == nullptr) return;

    ByteReader in(datagram->bytes());
    pcx_header header;
    // Only the client's own server may speak to it, and a client gets no requests. The header is
    // copied out here, before the datagram is moved on.
    if (!(datagram->from == client->server) || !header.read(in) || header.kind == kPcxRequest) {
        return MSG_ERROR("service %u: a message of %u bytes dropped",
                         static_cast<unsigned>(pcx_idl_service_id(client->service)),
                         static_cast<unsigned>(datagram->size));
    }
    if (header.kind == kPcxResponse) {
        pcx::take_response(client, header, std::move(datagram));
    } else {
        take_indication(client, header.message, std::move(datagram));
    }
}

void tell_notifier(pcx_client* notifier, std::uint32_t event) {
    // The signal is raised for a server that comes, not for one that goes, and also when there is
    // no callback or no memory for the job.
    if (event == kPcxServiceUp) pcx::raise(notifier->params);
    if (notifier->notify == nullptr) return;
    auto* job = make_job<ServiceEvent>(notifier, run_notify);
    if (job == nullptr) return;
    job->event = event;
    pcx::queue(job);
}

// `gone` keeps a second notice from ending the client twice. Open requests are given up before the
// error is queued, so their callbacks come first.
void lose_server(pcx_client* client) {
    client->gone = true;
    pcx::lose_requests(client);
    if (client->lasting != nullptr) pcx::look_at(0);
    if (client->error == nullptr) return;
    auto* job = make_job<pcx_job>(client, run_error);
    if (job != nullptr) pcx::queue(job);
}

void take_notice(ipc::DatagramPtr datagram) {
    ByteReader in(datagram->bytes());
    ipc::Notice notice;
    if (!notice.read(in)) return;
    const bool up = notice.event == ipc::Event::kServerUp;
    const bool closed = notice.event == ipc::Event::kPortClosed;
    const Lock lock(g.mutex);
    if (up) pcx::look_at(0);
    for (pcx_client* client = g.clients; client != nullptr; client = client->next) {
        // An open port marks a client, which is tied to one address; the others are notifiers,
        // which look at the service alone, whatever the instance. A closed port ends the clients
        // of that address but is not told to notifiers.
        if (client->port.is_open()) {
            if (!up && !client->gone && client->server == notice.address) lose_server(client);
        } else if (!closed && notice.server.service == pcx_idl_service_id(client->service)) {
            tell_notifier(client, up ? kPcxServiceUp : kPcxServiceDown);
        }
    }
}

void read_messages(void*) {
    for (;;) {
        // The bit is cleared before the inbox is emptied, so a datagram that comes meanwhile wakes
        // the thread again.
        kron_signal_wait(&g.arrived, 1, kSignalClear);
        while (ipc::DatagramPtr datagram = g_inbox.take()) {
            const bool notice = datagram->port == g_notices.number();
            (notice ? take_notice : take_message)(std::move(datagram));
        }
    }
}

constexpr dxi::Ids kModuleRequests[] = {dxi::kPcxClientIds, dxi::kPcxCodingIds};

}  // namespace

namespace pcx {

kron_mutex_t& mutex() { return g.mutex; }

ipc::Inbox& inbox() { return g_inbox; }

pcx_client* clients() { return g.clients; }

// Compares addresses only and does not look into `handle`, so a released or null one may be asked
// about. The caller holds the mutex, as for the other list functions here.
bool is_client(pcx_client_handle handle) {
    const pcx_client* client = g.clients;
    while (client != nullptr && client != handle) client = client->next;
    return client != nullptr;
}

void add_client(pcx_client* client) {
    client->next = g.clients;
    g.clients = client;
}

// The client must be in the list: the search has no other end.
void remove_client(pcx_client* client) {
    pcx_client** at = &g.clients;
    while (*at != client) at = &(*at)->next;
    *at = client->next;
}

}  // namespace pcx

// Mutex and signal must be ready before the port opens, since a notice may come at once. The
// reader starts last because it queues jobs for the threads started before it. The first result
// other than 0 ends the start.
int pcx_fw_init() {
    kron_pimutex_init(&g.mutex);
    kron_signal_init(&g.arrived);
    g_notices.open(g_inbox);
    g_notices.watch(ipc::Port::kEverything);
    for (const dxi::Ids ids : kModuleRequests) kron_dxi_register(ids, kron_dxi_unsupported);
    if (const int result = pcx::start_callbacks()) return result;
    if (const int result = pcx::start_lasting()) return result;
    kron_thread_t reader = nullptr;
    return start_thread(&reader, "pcx_reader", 46, pcx::kStackSize, read_messages);
}
