// Confirmable messages on their way, and what arrives. All under the session's mutex; the callbacks
// that become due are handed back, to be made without it.
#pragma once

#include <cstdint>
#include <span>

#include "dataservices/iot_app/coap/session.h"

namespace coap {

// In the session's list, by message id. It goes over whatever connection the session has.
struct Transaction {
    Transaction* next;
    std::uint16_t id;
    coap_message* message;  // only handed back or freed: a module may have changed it
    bool is_request;
    Tag token;
    const std::uint8_t* packet;  // in the session's memory
    std::uint16_t packet_length;
    coap_transaction_callback callback;
    void* user_data;
    bool is_acknowledged;
    bool awaits_separate;      // an empty acknowledgement has announced the response
    std::uint16_t send_count;  // the number of the next transmission
    std::uint64_t next_ms;     // of the uptime, which nobody sets
};

struct Callbacks {
    void make(Session& session) const;  // without the session's mutex

    coap_message* request = nullptr;  // for the session's callback
    bool is_reset = false;            // of a transaction
    coap_transaction_callback callback = nullptr;
    coap_transaction_info* info = nullptr;
    coap_message* answer = nullptr;
};

// The `clean_up` of a module's two callbacks.
void after_request_callback(const std::uint32_t (&words)[5]);
void after_transaction_callback(const std::uint32_t (&words)[5]);

// `copy` is what `message` holds. After a failure there is no transaction.
Result start_transaction(Session& session, const Memory& memory, coap_message* message,
                         const coap_message& copy, const coap_send_parameters& parameters);

// Sends what is due, up to the first transaction that ends with a callback; then it is true, and is
// to be called again.
bool scan_timers(Session& session, Callbacks& due);

// The transaction that this message acknowledges, resets or answers.
Transaction* find_transaction(const Session& session, const coap_message& received);
void await_separate_response(Transaction& transaction);

// Removes the transaction. False when its callback cannot be given its record: it then stays.
// Without a callback its message is freed.
bool end_transaction(Session& session, Transaction& transaction, Callbacks& due);
void drop_transactions(Session& session);
// For a new connection, beside the usual repetitions: those may all have left by the last one.
void repeat_requests(Session& session);

void acknowledge(Session& session, std::uint16_t id);  // with an empty message

}  // namespace coap

coap::Result transaction_send(coap::Session& session, coap::Transaction& transaction);
// Whether the transaction has ended with that message. If so, `due` lacks only its answer.
bool transaction_handle_response(coap::Session& session, coap::Transaction& transaction,
                                 const coap_message& received, coap::Callbacks& due);

// Sends once. What `message` points to lies in `memory`.
coap::Result coap_send_message(coap::Session& session, const coap_message& message,
                               const coap::Memory& memory = {});
coap::Callbacks coap_handle_packet(coap::Session& session, std::span<const std::uint8_t> datagram);
