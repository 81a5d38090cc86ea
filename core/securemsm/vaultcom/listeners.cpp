// A request of the secure world arrives in the thread that made the secure call. That thread wakes
// the listener's own, waits for its response and takes it back to the secure world.
#include <optional>

#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "core/memory/owned.h"
#include "core/securemsm/clock_vote/clock_vote.h"
#include "core/securemsm/support/list.h"
#include "core/securemsm/vaultcom/driver.h"
#include "core/services/msg/msg.h"

namespace vaultcom {
namespace {

// The secure world uses the crypto engine on their responses.
constexpr std::uint32_t kProtectedStorageListener = 0x2000;
constexpr std::uint32_t kSecureDiskListener = 0x3000;

constexpr std::uint32_t kNotServed = ~0u;
constexpr std::uint64_t kTickMs = 10;

struct Listener {
    std::uint32_t id = 0;
    std::uint32_t serial = 0;  // tells it from an earlier or later one of that id
    trix::Ref memory;
    std::uint32_t size = 0;
    const Client* client = nullptr;
    bool in_use = false;  // by a call, from its request until its response has gone back
    bool request_pending = false;
    bool response_sent = false;
    Listener* next = nullptr;

    std::uint8_t* buffer() const { return buffer_of(memory).address; }
};

securemsm::List<Listener> g_listeners;
std::uint32_t g_last_serial;

Listener* find(std::uint32_t id) {
    return g_listeners.find([=](const Listener& listener) { return listener.id == id; });
}

// 0 when the response is in the shared buffer.
int let_serve(const Client* client, std::uint32_t id) {
    Listener* listener = find(id);
    if (listener == nullptr) {
        MSG_ERROR("Listener Svc %d does not exist\n", id);
        return kVaultcomFailure;
    }
    const std::uint32_t serial = listener->serial;
    listener->in_use = listener->request_pending = true;
    listener->response_sent = false;
    MSG(kMsgLow, "waking up rcv_req_cw and waiting for send_resp_cw\n");
    driver.guard.wake_all();

    while (!listener->response_sent) {
        const bool aborted = listener->client->aborted || (client != nullptr && client->aborted);
        if (!aborted) driver.guard.wait();
        listener = find(id);
        if (aborted || listener == nullptr || listener->serial != serial) {
            MSG_ERROR("Abort clnt %d waiting on lstnr svc %d, ret %d",
                      client != nullptr ? client->id : 0, id, kVaultcomAborted);
            return kVaultcomAborted;
        }
    }
    buffer_of(listener->memory).clean_cache();
    return 0;
}

// Only calls that load or unload an application have a client.
int respond(const Client* client, std::uint32_t id, bool served, scm_resp* response) {
    std::optional<securemsm::ClockVote> vote;
    if (id == kProtectedStorageListener || (id == kSecureDiskListener && client != nullptr)) {
        vote.emplace();
    }
    const std::uint32_t status = served ? 0 : kNotServed;
    const int result = driver.whitelist_support
                           ? send({kListenerResponseListed, id, status, 0, 0}, response)
                           : send({kListenerResponse, id, status}, response);
    if (Listener* listener = find(id)) listener->in_use = false;
    driver.guard.wake_all();
    return result;
}

// The call in the way may not have reached the driver yet, or may be blocked itself. Then the
// listener looks free, and asking again at once could keep that call from ever running.
int continue_blocked(bool again, scm_resp* response) {
    const auto [result, session, id] = *response;
    const auto in_use = [id = id] {
        const Listener* listener = find(id);
        return listener != nullptr && listener->in_use;
    };
    if (again && !in_use()) {
        const securemsm::Unlock unlocked(driver.guard.mutex());
        kron_thread_sleep_ticks(kTickMs * kKronCountsPerMs);
    }
    while (in_use()) driver.guard.wait();
    MSG(kMsgLow, "Lsntr %d is available, unblock session(%d) in TZ\n", id, session);
    return send({kContinueBlocked, session}, response);
}

}  // namespace

// A request that was not served is reported at the end: the command still has to come to it, or its
// application would stay taken.
int process_incomplete_cmd(const Client* client, scm_resp* response) {
    int not_served = 0;
    bool was_blocked = false;
    while (response->result != secure::kSuccess) {
        const std::uint32_t id = response->data;
        if (response->result == secure::kBlocked) {
            if (const int failed = continue_blocked(std::exchange(was_blocked, true), response)) {
                return failed;
            }
            continue;
        }
        if (response->result != secure::kNeedsListener) return kVaultcomFailure;

        const int failure = let_serve(client, id);
        if (failure != 0) not_served = failure;
        if (const int failed = respond(client, id, failure == 0, response)) return failed;
        if (response->result == secure::kBlocked && response->data == id) {
            MSG_ERROR("lstnr %d should not be blocked!\n", id);
            return kVaultcomFailure;
        }
    }
    return not_served;
}

int vaultcom_register_listener(Client& client, void* record) {
    vaultcom_register_listener_req request;
    if (const int failed = copy_record(request, record)) return failed;
    if (find(request.listener) != nullptr) return kVaultcomListenerExists;
    auto listener = heap::make<Listener>();
    if (listener == nullptr) return kVaultcomNoMemory;
    listener->memory = find_memory(request.memory);
    if (!listener->memory) return kVaultcomFailure;
    const scm_buffer& buffer = buffer_of(listener->memory);
    if (request.buffer_size > buffer.size) return kVaultcomNoMemory;

    scm_resp response;
    if (const int failed =
            send({kRegisterListener, request.listener, buffer.physical, request.buffer_size},
                 &response)) {
        return failed;
    }
    if (response.result != secure::kSuccess) return kVaultcomListenerRefused;

    client.kind = Client::kListener;
    client.id = listener->id = request.listener;
    listener->serial = ++g_last_serial;
    listener->size = request.buffer_size;
    listener->client = &client;
    g_listeners.add(listener.release());
    return 0;
}

// The listener goes whatever the secure world says: its thread must end, and its client may go.
int vaultcom_unregister_listener(Client& client, void*) {
    client.aborted = true;
    driver.guard.wake_all();
    // What it has answered still goes to the secure world, which takes it from the shared buffer.
    const Listener& listener = *find(client.id);
    while (listener.in_use && listener.response_sent) driver.guard.wait();

    scm_resp response;
    const int status = send({kDeregisterListener, client.id}, &response);
    while (client.calls > 1) driver.guard.wait();

    heap::Destroy()(g_listeners.remove(find(client.id)));
    driver.guard.wake_all();
    if (status != 0) return status;
    return response.result == secure::kSuccess ? 0 : kVaultcomListenerRefused;
}

int vaultcom_receive_req(Client& client, void* record) {
    vaultcom_buffer_req request;
    if (const int failed = copy_record(request, record)) return failed;
    if (request.buffer == nullptr || request.length == 0) return kVaultcomFailure;
    Listener* listener = find(client.id);  // it stays while this call is in progress
    if (listener == nullptr) return kVaultcomNoListener;
    if (request.length > listener->size) {
        MSG_ERROR("[vaultcom_receive_req] Overflow\n");
        return kVaultcomNoMemory;
    }

    while (!listener->request_pending && !client.aborted) driver.guard.wait();
    if (client.aborted) {
        MSG(kMsgHigh, "Aborting Listener Service = %d\n", client.id);
        return kVaultcomAborted;
    }
    listener->request_pending = false;
    return copy_to_caller(request.buffer, request.length, listener->buffer(), request.length);
}

int vaultcom_reentrancy_send_resp(Client& client, void* record) {
    vaultcom_buffer_req request;
    if (const int failed = copy_record(request, record)) return failed;
    Listener* listener = find(client.id);
    if (listener == nullptr) return kVaultcomNoListener;
    if (request.length > listener->size) return kVaultcomNoMemory;
    if (copy_from_caller(listener->buffer(), listener->size, request.buffer, request.length) != 0) {
        return kVaultcomImageFailed;
    }
    listener->response_sent = true;
    MSG(kMsgLow, "lstnr %d send resp, wakeup\n", client.id);
    driver.guard.wake_all();
    return 0;
}

}  // namespace vaultcom
