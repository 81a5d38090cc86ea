/*
 * Sends a client's requests and brings each one back to its caller as an answer or a loss. Both
 * public calls fill a transaction for `send`, which encodes the request, puts the transaction on
 * the client's open list under the framework's mutex, and passes the datagram on after letting the
 * mutex go. A response, a lost client or a passed deadline takes the transaction off the list and
 * calls its `answered`, which wakes a waiting caller or queues a callback job. Being on the list
 * decides who finishes a transaction, so it is unlinked before it is answered.
 */
#include <algorithm>
#include <new>

#include "core/kernel/dxi/waits.h"
#include "core/mproc/pcx/framework.h"
#include "core/services/msg/msg.h"

namespace {

// A null `answer` stands for a request that was lost, and `loss` then says why;
// `lose_late_requests` sets it to kPcxTimeout. Otherwise the elements behind the header are
// decoded straight into the caller's response buffer.
std::int32_t decode_answer(const pcx_client* client, const pcx_transaction& transaction,
                           ipc::Datagram* answer) {
    if (answer == nullptr) return transaction.loss;
    const auto elements = answer->bytes().subspan(pcx_header::kSize);
    return pcx_idl_message_decode(client->service, kPcxResponse, transaction.message,
                                  elements.data(), static_cast<std::uint32_t>(elements.size()),
                                  transaction.response, transaction.response_size);
}

// ---- A caller that waits. The transaction lives on its stack, the answer is decoded for it.

struct Synchronous : pcx_transaction {
    kron_signal_t signal;
    bool done = false;
    // What the caller gets when its wait ends and nobody has answered.
    std::int32_t result = kPcxTimeout;
};

// The result and `done` are stored before the signal is set. The waiter reads them under the
// mutex, so an answer that comes just as the wait runs out is still seen.
void wake_caller(pcx_transaction* transaction, const pcx_client* client, ipc::DatagramPtr answer) {
    auto* waiting = static_cast<Synchronous*>(transaction);
    waiting->result = decode_answer(client, *waiting, answer.get());
    waiting->done = true;
    kron_signal_set(&waiting->signal, 1);
}

// ---- A caller that gets a callback. The transaction becomes the job that runs it.

struct Asynchronous : pcx_transaction, pcx_job {
    pcx_client_recv_msg_async_cb callback = nullptr;
    void* data = nullptr;
    // Kept undecoded until the job runs; null for a lost request.
    ipc::DatagramPtr answer;
};

// Takes back the ownership that `pcx_client_send_msg_async` released, so the request is freed when
// this returns, after the callback. The callback gets a null response on any error, but still the
// response size.
void call_back(pcx_job* job, bool) {
    const heap::Ptr<Asynchronous> request(static_cast<Asynchronous*>(job));
    const ipc::DatagramPtr answer = std::move(request->answer);
    const std::int32_t error = decode_answer(job->client, *request, answer.get());
    request->callback(job->client, request->message, error == kPcxOk ? request->response : nullptr,
                      request->response_size, request->data, error);
}

void queue_callback(pcx_transaction* transaction, const pcx_client*, ipc::DatagramPtr answer) {
    auto* request = static_cast<Asynchronous*>(transaction);
    request->answer = std::move(answer);
    pcx::queue(request);
}

// ----

std::uint16_t next_id(pcx_client* client) {
    // The caller holds the mutex, as this walks the client's open list.
    const auto in_use = [&](std::uint16_t id) {
        const pcx_transaction* open = client->open;
        while (open != nullptr && open->id != id) open = open->next;
        return open != nullptr;
    };
    // Zero is never given out, and an id still on the open list is passed over: after 7, with 8
    // still open, the next one is 9. A response could otherwise reach the wrong transaction.
    do {
        ++client->last_transaction;
    } while (client->last_transaction == 0 || in_use(client->last_transaction));
    return client->last_transaction;
}

// False when it was not open any more.
bool close_request(pcx_client* client, const pcx_transaction* transaction) {
    // `at` points at the link rather than the item, so the first item needs no case of its own.
    // `transaction` is only compared until it is found, so it may already have been freed by
    // whoever answered it.
    pcx_transaction** at = &client->open;
    while (*at != nullptr && *at != transaction) at = &(*at)->next;
    if (*at == nullptr) return false;
    *at = transaction->next;
    return true;
}

struct Encoded {
    ipc::DatagramPtr datagram;
    std::int32_t result;
};

Encoded encode(pcx_service_object service, std::uint32_t message, const void* request,
               std::uint32_t size) {
    const std::uint32_t most = pcx_idl_message_most(service, kPcxRequest, message);
    // The datagram is made for the longest encoding of this message and cut to the real length
    // afterwards. kPcxNoMemory is the result that stands if there is no datagram.
    Encoded encoded{ipc::datagram_make(pcx_header::kSize + most), kPcxNoMemory};
    if (encoded.datagram == nullptr) return encoded;
    const auto elements = encoded.datagram->bytes().subspan(pcx_header::kSize);
    std::uint32_t length = 0;
    encoded.result = pcx_idl_message_encode(service, kPcxRequest, message, request, size,
                                            elements.data(), most, &length);
    encoded.datagram->size = pcx_header::kSize + length;
    return encoded;
}

// What to send for a transaction that was just put on its client's list.
struct Sending {
    std::uint32_t port = 0;
    ipc::Address server;
    std::int32_t result = kPcxBadHandle;
};

// The client is checked again because the mutex was free during encoding, and it may have been
// released or have lost its server. The header is written here since the id is chosen only now.
// Port and server are returned as copies, so that sending needs neither the mutex nor the client.
Sending open_request(pcx_client_handle client, pcx_transaction* transaction, ByteWriter header,
                     std::uint32_t length) {
    const Lock lock(pcx::mutex());
    if (!pcx::is_client(client)) return {};
    if (client->gone) return {0, {}, kPcxNoServer};
    transaction->id = next_id(client);
    transaction->next = client->open;
    client->open = transaction;
    // A deadline of 0 means none, as in `lose_late_requests`.
    if (transaction->deadline != 0) pcx::look_at(transaction->deadline);
    pcx_header{kPcxRequest, transaction->id, transaction->message,
               static_cast<std::uint16_t>(length)}
        .write(header);
    return {client->port.number(), client->server, kPcxOk};
}

// After a success the transaction belongs to whoever answers it.
std::int32_t send(pcx_client_handle client, const void* request, std::uint32_t request_size,
                  pcx_transaction* transaction, std::uint32_t* id) {
    pcx_service_object service = nullptr;
    {
        // Only the service description is taken out under the mutex; checking and encoding go on
        // without it.
        const Lock lock(pcx::mutex());
        if (!pcx::is_client(client) || !client->port.is_open()) return kPcxBadHandle;
        service = client->service;
    }
    std::uint32_t size = 0;
    // The answer is later decoded into the caller's buffer, so its size must equal that of the
    // message's structure exactly. A null buffer passes only for a response without content.
    if (pcx_idl_get_message_c_struct_len(service, kPcxResponse, transaction->message, &size) != 0 ||
        size != transaction->response_size || (size != 0 && transaction->response == nullptr)) {
        return kPcxBadArgument;
    }
    Encoded encoded = encode(service, transaction->message, request, request_size);
    if (encoded.result != kPcxOk) return encoded.result;

    const std::uint32_t length = encoded.datagram->size - pcx_header::kSize;
    const Sending sending =
        open_request(client, transaction, ByteWriter(encoded.datagram->bytes()), length);
    if (sending.result != kPcxOk) return sending.result;
    if (id != nullptr) *id = transaction->id;
    if (ipc::send(sending.port, sending.server, std::move(encoded.datagram))) return kPcxOk;

    // Nobody is there. Its notice may have come meanwhile and told the transaction so.
    const Lock lock(pcx::mutex());
    // If the transaction is still on the list, it is taken off and the caller keeps it, with
    // kPcxNoServer. If it is gone, it has been answered already, and kPcxOk leaves the result to
    // that answer instead of reporting it twice.
    return pcx::is_client(client) && close_request(client, transaction) ? kPcxNoServer : kPcxOk;
}

}  // namespace

namespace pcx {

// The id and the message must both match an open transaction. A response that comes after its
// request timed out finds none, and is logged and dropped.
void take_response(pcx_client* client, const pcx_header& header, ipc::DatagramPtr datagram) {
    pcx_transaction* open = client->open;
    while (open != nullptr && open->id != header.transaction) open = open->next;
    if (open == nullptr || open->message != header.message) {
        return MSG(kMsgHigh, "service %u: nobody waits for response %u of message %u",
                   static_cast<unsigned>(pcx_idl_service_id(client->service)), header.transaction,
                   header.message);
    }
    // Unlinked first: once answered, the transaction may be freed or its caller's stack frame
    // gone.
    close_request(client, open);
    open->answered(open, client, std::move(datagram));
}

// The head is read anew each time and moved on before `answered`, since the lost item may not be
// touched after that call.
void lose_requests(pcx_client* client) {
    while (client->open != nullptr) {
        pcx_transaction* lost = client->open;
        client->open = lost->next;
        lost->answered(lost, client, nullptr);
    }
}

// Answers every request whose deadline is `now` or earlier, and returns the nearest deadline left,
// or kNever. With `now` 100 and deadlines 0, 90 and 150, the second is lost with kPcxTimeout, the
// others stay, and 150 is returned.
std::uint64_t lose_late_requests(pcx_client* client, std::uint64_t now) {
    std::uint64_t next = kNever;
    for (pcx_transaction** at = &client->open; *at != nullptr;) {
        pcx_transaction* open = *at;
        if (open->deadline == 0 || open->deadline > now) {
            if (open->deadline != 0) next = std::min(next, open->deadline);
            at = &open->next;
            continue;
        }
        *at = open->next;
        open->loss = kPcxTimeout;
        open->answered(open, client, nullptr);
    }
    return next;
}

}  // namespace pcx

// The transaction is on this stack, so it must be off the client's list before the return: `send`
// sees to that when it fails, the answer or the code after the wait when it succeeds.
std::int32_t pcx_client_send_msg_sync(pcx_client_handle client, std::uint32_t message,
                                      const void* request, std::uint32_t request_size,
                                      void* response, std::uint32_t response_size,
                                      std::uint32_t timeout_ms) {
    Synchronous waiting;
    waiting.message = static_cast<std::uint16_t>(message);
    waiting.response = response;
    waiting.response_size = response_size;
    waiting.answered = wake_caller;
    kron_signal_init(&waiting.signal);

    std::int32_t result = send(client, request, request_size, &waiting, nullptr);
    if (result == kPcxOk) {
        // Less than a tick would not wait at all.
        const bool limited = timeout_ms != 0 && timeout_ms != 0xFFFFFFFF;
        const std::uint64_t counts =
            std::max<std::uint64_t>(timeout_ms * kKronCountsPerMs, kernel::kCountsPerTick);
        // Timeouts of 0 and 0xFFFFFFFF both wait without limit. The limit is applied by this wait
        // and not by the transaction's deadline, which is not set here.
        dxi::wait(&waiting.signal, 1, limited ? counts : kKronForever);
        // Whoever answers holds the mutex, so nobody touches `waiting` after this.
        const Lock lock(pcx::mutex());
        // `done` decides, not how the wait ended: an answer that slipped in before the lock still
        // counts. Otherwise the request is closed, and a later response finds nobody.
        if (!waiting.done) close_request(client, &waiting);
        result = waiting.result;
    }
    kron_signal_destroy(&waiting.signal);
    return result;
}

// After kPcxOk the callback reports the outcome; after any other result it is not called and the
// request is freed here. `response` must stay valid until the callback, because the answer is
// decoded into it just before.
std::int32_t pcx_client_send_msg_async(pcx_client_handle client, std::uint32_t message,
                                       const void* request, std::uint32_t request_size,
                                       void* response, std::uint32_t response_size,
                                       pcx_client_recv_msg_async_cb callback, void* data,
                                       std::uint32_t* transaction, std::uint32_t timeout_ms) {
    if (callback == nullptr) return kPcxBadArgument;
    void* block = heap::malloc(sizeof(Asynchronous));
    if (block == nullptr) return kPcxNoMemory;
    heap::Ptr<Asynchronous> open(new (block) Asynchronous);
    open->message = static_cast<std::uint16_t>(message);
    open->response = response;
    open->response_size = response_size;
    open->answered = queue_callback;
    open->client = client;
    open->run = call_back;
    open->callback = callback;
    open->data = data;
    if (timeout_ms != 0 && timeout_ms != 0xFFFFFFFF) {
        // An absolute time, to be compared with the `now` of `lose_late_requests`.
        open->deadline = kron_sysclock_get_ticks() + timeout_ms * kKronCountsPerMs;
    }

    const std::int32_t result = send(client, request, request_size, open.get(), transaction);
    // The job may already have run and freed the request, so this only lets go of the pointer and
    // reads nothing through it.
    if (result == kPcxOk) open.release();
    return result;
}
