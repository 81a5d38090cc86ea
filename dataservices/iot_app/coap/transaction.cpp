#include "dataservices/iot_app/coap/transaction.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/module/module.h"
#include "core/services/time/time.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/lwm2m/support/support.h"

IOTAPP_LOG_SOURCE("transaction");

using namespace coap;

namespace {

constexpr unsigned kMostDoublings = 20;

// What an empty acknowledgement adds to the wait, by the send count; and the count from then on.
constexpr std::uint32_t kSeparateWaitMs[] = {0, 30'000, 28'000, 24'000, 16'000};
constexpr std::uint16_t kSeparateCount = 4;

struct Packet {
    std::span<const std::uint8_t> view() const { return {bytes.get(), length}; }

    heap::Ptr<std::uint8_t> bytes;
    std::size_t length = 0;
};

std::uint64_t now_ms() {
    std::uint64_t ms;
    time_get_uptime_ms(&ms);
    return ms;
}

std::uint64_t timeout_ms(const Session& session) { return session.config.ack_timeout_s * 1000ull; }

Result serialize(coap_message message, const Memory& memory, Packet& packet) {
    if (!coap_message_can_be_sent(&message, memory)) return kInvalid;
    const std::size_t size = coap_message_size_estimate(&message);
    LWM2M_LOG(HIGH, "Size to allocate: %d", size);
    if (size <= UINT16_MAX) packet.bytes.reset(static_cast<std::uint8_t*>(heap::malloc(size)));
    if (!packet.bytes) return kNotSent;
    // Again: the heap may have made this task wait.
    if (!coap_message_can_be_sent(&message, memory)) return kInvalid;
    packet.length = coap_message_serialize(&message, packet.bytes.get(), size);
    LWM2M_LOG(HIGH, "coap_serialize_message() returned %d", packet.length);
    return packet.length != 0 ? kOk : kNotSent;
}

// From a copy, since a send may wait.
Result transmit(Session& session, const Transaction& transaction) {
    const Memory memory = session.memory();
    const std::size_t length = transaction.packet_length;
    const Packet copy{heap::Ptr<std::uint8_t>(static_cast<std::uint8_t*>(heap::malloc(length))),
                      length};
    if (!copy.bytes || !memory.holds(transaction.packet, length)) return kNotSent;
    std::memcpy(copy.bytes.get(), transaction.packet, length);
    return coap_buffer_send(session, copy.view(),
                            transaction.send_count == 1 ? CoapSending::kFirstOfTransaction
                                                        : CoapSending::kRetransmission);
}

// Frees the transaction, but not its message.
void remove(Session& session, Transaction& transaction) {
    Transaction** link = &session.transactions;
    while (*link != &transaction) link = &(*link)->next;
    *link = transaction.next;
    session.memory().release(transaction.packet);
    heap::free(&transaction);
}

void drop(Session& session, Transaction& transaction) {
    coap_message_free(transaction.message, session.memory());
    remove(session, transaction);
}

bool is_acknowledged_by(const Transaction& transaction, const coap_message& received) {
    return !transaction.is_acknowledged && received.id == transaction.id &&
           (received.type == kAcknowledgement || received.type == kReset);
}

// Only a response answers, and only a request is answered: a server may well use the token of a
// notification that is still on its way for a request of its own.
bool is_answered_by(const Transaction& transaction, const coap_message& received) {
    return transaction.is_request && is_response(received.code) &&
           transaction.token.view() == received.token.view();
}

// A module that ended meanwhile takes no call, and its function may be another's by now. It holds
// until the next kernel call.
template <typename Function>
bool can_call(const Session& session, Function* function) {
    return kron_module_of_callable(reinterpret_cast<std::uintptr_t>(function)) == session.module;
}

void let_go(coap_session_id id, const void* info) {
    const Held session = find_record(id);
    if (!session) return;
    Memory(session->module, {}).release(info);
    --session->holds;
}

}  // namespace

// A module's callback is only queued. Its hold and its record are given up when it has run.
void Callbacks::make(Session& session) const {
    const bool is_queued = session.module != 0;
    if (request != nullptr) {
        if (is_reset) {
            IOTAPP_LOG(HIGH, "COAP: Client DL Request Callback Called for RESET MESAGE\n");
        } else {
            IOTAPP_LOG(HIGH, "COAP: Client DL Request Callback Called\n");
        }
        if (!can_call(session, session.config.callback)) return;
        session.holds += is_queued;
        const std::uint16_t id = is_queued ? 0 : request->id;  // the callback takes the message
        const int status = session.config.callback(session.id, request, session.config.user_data);
        if (!is_queued && status != 0) coap_forget_request(session.id, id);
        if (is_reset) {
            IOTAPP_LOG(HIGH, "COAP:TF Client DL Request Returned for RESET MESAGE\n");
        } else {
            LWM2M_LOG(HIGH, "CoAP: Client DL Request Callback Returned with Status %d \n", status);
        }
    }
    if (info == nullptr) return;
    if (!is_queued) {
        IOTAPP_LOG(HIGH, "COAP: Transaction callback Called in Kernel Mode\n");
        callback(session.id, info, answer);
        return heap::free(info);
    }
    IOTAPP_LOG(HIGH, "COAP: Transaction callback Called in DAM Mode\n");
    if (!can_call(session, callback)) return;
    ++session.holds;
    callback(session.id, info, answer);
}

void coap::after_request_callback(const std::uint32_t (&words)[5]) { let_go(words[0], nullptr); }

void coap::after_transaction_callback(const std::uint32_t (&words)[5]) {
    let_go(words[0], reinterpret_cast<const void*>(words[1]));
}

Result coap::start_transaction(Session& session, const Memory& memory, coap_message* message,
                               const coap_message& copy, const coap_send_parameters& parameters) {
    if (memory.is_pool() && lwm2m_idlist_count(session.transactions) >= kMostTransactions) {
        return kNoMemory;
    }
    Packet packet;
    if (const Result failure = serialize(copy, memory, packet)) return failure;
    heap::Ptr<Transaction> made(static_cast<Transaction*>(heap::calloc(1, sizeof(Transaction))));
    if (!made) return kFailed;
    made->packet =
        memory.is_pool()
            ? static_cast<std::uint8_t*>(memory.allocate(packet.length, packet.bytes.get()))
            : packet.bytes.release();
    if (made->packet == nullptr) return kNoMemory;

    Transaction& transaction = *made.release();
    transaction.packet_length = packet.length;
    transaction.id = copy.id;
    transaction.message = message;
    transaction.is_request = is_request(copy.code);
    transaction.token = copy.token;
    transaction.callback = parameters.callback;
    transaction.user_data = parameters.user_data;
    transaction.send_count = 1;
    session.transactions = lwm2m_idlist_add(session.transactions, &transaction);
    LWM2M_LOG(HIGH, "Exiting on success");
    if (transaction.user_data != nullptr) {
        IOTAPP_LOG(HIGH, "COAP Transaction Sending Message for Server %p\n", transaction.user_data);
    }
    IOTAPP_LOG(HIGH, "COAP:Transaction Send Called\n");
    IOTAPP_LOG(HIGH, "COAP SEND MESSGAGE Transaction Address %p and User Data %p ", &transaction,
               transaction.user_data);

    const Result result = transaction_send(session, transaction);
    if (result != kOk) remove(session, transaction);
    return result;
}

bool coap::scan_timers(Session& session, Callbacks& due) {
    LWM2M_LOG(HIGH, "Entering");
    const std::uint64_t now = now_ms();
    for (Transaction* next = session.transactions; next != nullptr;) {
        Transaction& transaction = *std::exchange(next, next->next);
        if (transaction.next_ms > now) continue;
        if (!transaction.is_acknowledged &&
            transaction.send_count <= session.config.max_retransmissions + 1) {
            transaction_send(session, transaction);
            continue;
        }
        if (!transaction.is_acknowledged && session.connection.target) {
            sock::note_silence(session.connection.target->peer.address);
        }
        if (end_transaction(session, transaction, due) && due.info != nullptr) return true;
    }
    return false;
}

Transaction* coap::find_transaction(const Session& session, const coap_message& received) {
    for (const auto fits : {is_acknowledged_by, is_answered_by}) {
        for (Transaction* one = session.transactions; one != nullptr; one = one->next) {
            if (fits(*one, received)) return one;
        }
    }
    return nullptr;
}

void coap::await_separate_response(Transaction& transaction) {
    if (transaction.send_count < std::size(kSeparateWaitMs)) {
        transaction.next_ms += kSeparateWaitMs[transaction.send_count];
    }
    transaction.send_count = kSeparateCount;
    transaction.awaits_separate = true;
}

bool coap::end_transaction(Session& session, Transaction& transaction, Callbacks& due) {
    if (transaction.callback == nullptr) {
        drop(session, transaction);
        return true;
    }
    LWM2M_LOG(HIGH, "Transaction Handle Response transaction address %p and userdata %p ",
              &transaction, transaction.user_data);
    coap_transaction_info info;
    std::memset(&info, 0, sizeof info);  // a module sees the gaps too
    info.message_id = transaction.id;
    info.message = transaction.message;
    info.user_data = transaction.user_data;
    info.acknowledged = transaction.is_acknowledged;
    info.send_count = transaction.send_count;
    info.next_time_ms = time_get_ms_u64() + (transaction.next_ms - now_ms());
    due.info = session.memory().copy_of(info);
    if (due.info == nullptr) {
        LWM2M_LOG(ERROR, "USPACE Memory Allocation Failed \n");
        return false;
    }
    due.callback = transaction.callback;
    remove(session, transaction);
    return true;
}

void coap::repeat_requests(Session& session) {
    constexpr int kTimeoutsToAnswer = 10;  // in deep coverage
    const std::uint64_t end_ms = now_ms() + kTimeoutsToAnswer * timeout_ms(session);
    const std::uint32_t count_at_end = session.config.max_retransmissions + 2;
    for (Transaction* one = session.transactions; one != nullptr; one = one->next) {
        if (!one->is_request) continue;
        transmit(session, *one);
        if (one->send_count != count_at_end || one->next_ms >= end_ms) continue;
        one->next_ms = end_ms;
        ++one->send_count;  // so only once: over short connections it would never end
    }
}

void coap::drop_transactions(Session& session) {
    while (session.transactions != nullptr) drop(session, *session.transactions);
}

// A retransmission that fails counts like one that is lost, so that the transaction has an end.
Result transaction_send(Session& session, Transaction& transaction) {
    LWM2M_LOG(HIGH, "Entering  transaction_send");
    const Result result = transmit(session, transaction);
    if (transaction.send_count == 1) transaction.next_ms = now_ms();
    transaction.next_ms += timeout_ms(session)
                           << std::min(transaction.send_count - 1u, kMostDoublings);
    ++transaction.send_count;
    return result;
}

bool transaction_handle_response(Session& session, Transaction& transaction,
                                 const coap_message& received, Callbacks& due) {
    if (is_acknowledged_by(transaction, received)) transaction.is_acknowledged = true;
    if (received.type == kReset || !transaction.is_request) {
        return end_transaction(session, transaction, due);
    }
    if (!is_answered_by(transaction, received)) {
        transaction.next_ms = now_ms() + transaction.send_count * timeout_ms(session);
        return false;
    }
    if (received.type == kConfirmable) acknowledge(session, received.id);
    if (received.code == kUnauthorized &&
        transaction.send_count < session.config.max_retransmissions) {
        transaction.is_acknowledged = false;
        transaction.next_ms += timeout_ms(session);
        return false;
    }
    return end_transaction(session, transaction, due);
}

void coap::acknowledge(Session& session, std::uint16_t id) {
    coap_message empty;
    coap_message_init(&empty, kAcknowledgement, kEmpty, id);
    coap_send_message(session, empty);
}

Result coap_send_message(Session& session, const coap_message& message, const Memory& memory) {
    Packet packet;
    if (const Result failure = serialize(message, memory, packet)) return failure;
    // For a request that its peer repeats.
    if (message.type >= kAcknowledgement) session.answers.complete(message.id, packet.view());
    return coap_buffer_send(session, packet.view(), CoapSending::kOnce);
}
