// What we have sent, or have yet to send.
#include <utility>

#include "m2m/lwm2m/coap/engine.h"
#include "m2m/lwm2m/core/core.h"

TRACE_SOURCE("coap_transactions", TC_LWM2M);

namespace lwm2m {
namespace {

constexpr int kNotSent = -3;
// Three transmissions in all: the first and two more. The third expiry raises the count to 3, and
// that ends the transaction.
constexpr std::uint8_t kMostRetransmissions = 2;
constexpr std::uint32_t kShortestIntervalMs = 3000, kIntervalSpreadMs = 1501;
// With pauses of 5 s, eleven failures take about 50 s before a message that never got out is
// dropped.
constexpr std::uint8_t kMostSendFailures = 11;
constexpr std::uint32_t kFailurePauseS = 5;

std::uint32_t now_s() { return brant_lwm2m_time_seconds(nullptr); }

void free_transaction(Transaction& transaction) {
    AGENT_TRACE(DEBUG, "Freeing transaction %u: %p", transaction.id, &transaction);
    Destroy()(&transaction);
}

// Ends a transaction with a response, or with null for a loss. It leaves the list before the
// callback runs, so that a search of the list from there cannot meet it. The reference is dead
// afterwards.
void finish(CoapLayer& layer, Transaction& transaction, const Message* response) {
    ListHead_Remove(&transaction);
    if (transaction.callback != nullptr) {
        report_answer(layer, transaction, response);
    } else if (response == nullptr && transaction.is_notification) {
        report_loss(layer, transaction);
    }
    free_transaction(transaction);
}

int transmit(CoapLayer& layer, const Transaction& transaction) {
    return er_coap_net_send(layer, transaction.peer.get(),
                            {transaction.bytes.get(), transaction.length});
}

void time_out(CoapLayer& layer, Transaction& transaction) {
    AGENT_TRACE(WARNING, "Timeout reached for transaction %u", transaction.id);
    // A peer that has acknowledged the request is reachable and only its answer is missing, so it
    // is not counted as silent.
    if (!transaction.is_acknowledged) NetworkAddress_NoteSilence(*transaction.peer);
    finish(layer, transaction, nullptr);
}

// The expiry is in whole seconds. A first interval of 4500 ms gives 4 s, then 9 s and 18 s when
// doubled; the doubling works on the milliseconds, so the half second is not lost for good.
void start_timer(Transaction& transaction) {
    AGENT_TRACE(DEBUG, "Keeping transaction %u", transaction.id);
    if (transaction.retransmissions == 0) {
        transaction.interval_ms = kShortestIntervalMs + random_word() % kIntervalSpreadMs;
        AGENT_TRACE(DEBUG, "Initial interval %lu msec, count: (%u)",
                    static_cast<unsigned long>(transaction.interval_ms), 0u);
    } else {
        transaction.interval_ms *= 2;
        AGENT_TRACE(DEBUG, "Doubled (%u) interval %lu s\n", transaction.retransmissions,
                    static_cast<unsigned long>(transaction.interval_ms / 1000));
    }
    transaction.expiry = now_s() + transaction.interval_ms / 1000;
}

// No answer is awaited for such a message, so it is freed as soon as it is out. After a failure it
// stays in the list for age to try again.
void send_once(CoapLayer& layer, Transaction& transaction) {
    AGENT_TRACE(DEBUG, "Sending NON transaction %u", transaction.id);
    const int result = transmit(layer, transaction);
    if (result >= 0) return free_transaction(transaction);
    AGENT_TRACE(ERROR, "Error Sending NON transaction %u. ERR %d", transaction.id, result);
    // Set by the first failure only; later ones must not push the end back.
    if (transaction.expiry == 0) transaction.expiry = now_s() + kExchangeLifetimeS;
}

// If the first transmission fails, is_sent stays false and age tries again without using up a
// retransmission. If a later one fails, is_sent is already true, so the timer starts anyway and
// the attempt counts.
void send_confirmable(CoapLayer& layer, Transaction& transaction) {
    if (transaction.retransmissions > kMostRetransmissions) return time_out(layer, transaction);
    AGENT_TRACE(DEBUG, "not timed out yet\n");
    AGENT_TRACE(DEBUG, "Sending CON transaction");
    if (const int result = transmit(layer, transaction); result < 0) {
        AGENT_TRACE(ERROR, "Error Sending CON transaction %u. ERR %d", transaction.id, result);
        ++transaction.send_failures;
        transaction.last_failure = now_s();
    } else {
        transaction.send_failures = 0;
        transaction.is_sent = true;
    }
    if (transaction.is_sent) start_timer(transaction);
}

void send_step(CoapLayer& layer, Transaction& transaction) {
    transaction.type == coap_kit::kConfirmable ? send_confirmable(layer, transaction)
                                               : send_once(layer, transaction);
}

void coap_retransmit_transaction(CoapLayer& layer, Transaction& transaction) {
    AGENT_TRACE(DEBUG, "COAP TIMER: coap_retransmit_transaction\n");
    // Counted first, because both the limit and the choice of interval depend on it.
    ++transaction.retransmissions;
    AGENT_TRACE(DEBUG, "Retransmitting %u (%u)\n", transaction.id, transaction.retransmissions);
    send_step(layer, transaction);
}

// Moves one transaction on by at most one step. It may be freed on the way, so the caller must not
// touch it afterwards.
void age(CoapLayer& layer, Transaction& transaction) {
    // From a new address it would come before the update that tells the server of it.
    if (transaction.is_notification && !Lwm2m_MayNotify(layer.context, transaction.peer->address)) {
        return finish(layer, transaction, nullptr);
    }
    const bool has_expired = transaction.expiry != 0 && now_s() >= transaction.expiry;
    if (transaction.is_sent) {
        if (!has_expired) return;
        transaction.is_acknowledged ? time_out(layer, transaction)
                                    : coap_retransmit_transaction(layer, transaction);
    } else if (has_expired || transaction.send_failures >= kMostSendFailures) {
        AGENT_TRACE(ERROR, "transaction with MID %u failed: deleting it", transaction.id);
        NetworkAddress_NoteSilence(*transaction.peer);
        if (transaction.is_notification) report_loss(layer, transaction);
        free_transaction(transaction);
    } else if (transaction.send_failures == 0 ||
               now_s() - transaction.last_failure >= kFailurePauseS) {
        // Right away if no attempt has been counted as failed, otherwise 5 s after the last
        // failure.
        send_step(layer, transaction);
    }
}

// An acknowledgement or a reset names the message; a response by itself, the request's token.
bool is_answered_by(const Transaction& transaction, const Message& answer) {
    if (answer.type == coap_kit::kConfirmable || answer.type == coap_kit::kNonConfirmable) {
        // Without a callback there is nobody to take a separate response, so the token alone
        // matches nothing.
        return transaction.callback != nullptr && answer.token == transaction.token;
    }
    // An empty acknowledgement or a reset has no token, so the id must do; a token that is present
    // has to agree as well.
    return answer.id == transaction.id &&
           (answer.token.bytes().empty() || answer.token == transaction.token);
}

}  // namespace

TransactionPtr make_transaction(NetworkAddress& peer, std::size_t room) {
    TransactionPtr transaction(m2mb::make<Transaction>().release());
    if (transaction == nullptr) return nullptr;
    transaction->peer = hold(peer);
    transaction->bytes = make_secret_bytes(room);
    transaction->room = room;
    return transaction->bytes != nullptr ? std::move(transaction) : nullptr;
}

// Fills in what sending and matching read later, so it has to come before er_coap_send_trans.
// False means that serialise gave no bytes.
bool encode(Transaction& transaction, const Message& message) {
    transaction.type = message.type;
    transaction.id = message.id;
    transaction.token = message.token;
    transaction.length = serialise(message, {transaction.bytes.get(), transaction.room});
    return transaction.length != 0;
}

// The list takes the transaction over. A non-confirmable one may be freed before this returns, so
// no pointer to it should be kept.
void er_coap_send_trans(CoapLayer& layer, TransactionPtr transaction) {
    ListHead_AddTail(transaction.get(), &layer.transactions);
    send_step(layer, *transaction.release());
}

int er_coap_net_send(CoapLayer& layer, NetworkAddress* peer, coap_kit::Bytes bytes) {
    if (peer == nullptr) {
        AGENT_TRACE(ERROR, "failed to send - no endpoint\n");
        return kFailed;
    }
    if (const int result = NetworkSocket_Send(layer.socket, peer, bytes)) {
        AGENT_TRACE(ERROR, " failed to send transaction - ERR %d ", result);
        return kNotSent;
    }
    AGENT_TRACE(DEBUG, "sent to %s %u bytes\n", Lwm2mCore_FormatAddressText(&peer->address),
                bytes.size());
    return bytes.size();
}

bool take_answer(CoapLayer& layer, const NetworkAddress& peer, const Message& answer) {
    Transaction* found = find_entry<Transaction>(layer.transactions, [&](const Transaction& one) {
        return one.is_sent && NetworkAddress_Cmp(one.peer.get(), &peer) == 0 &&
               is_answered_by(one, answer);
    });
    if (found == nullptr) return false;
    AGENT_TRACE(DEBUG, "Found transaction for MID %u: %p", found->id, found);
    const bool is_bare =
        answer.type == coap_kit::kAcknowledgement && answer.code == coap_kit::kEmpty;
    // A bare acknowledgement settles a message without a callback. For a request it only says that
    // the answer will come separately, so the transaction waits on.
    if (!is_bare || found->callback == nullptr) {
        finish(layer, *found, &answer);
    } else if (!std::exchange(found->is_acknowledged, true)) {
        // Once only: a repeated acknowledgement does not extend the wait.
        found->expiry = now_s() + kExchangeLifetimeS;
    }
    return true;
}

void er_coap_expire_trans(CoapLayer& layer) {
    for (Transaction& transaction : entries<Transaction>(layer.transactions)) {
        age(layer, transaction);
    }
}

void clear_transactions(CoapLayer& layer) {
    for (Transaction& transaction : entries<Transaction>(layer.transactions)) {
        AGENT_TRACE(DEBUG, "clearing transaction with MID %u", transaction.id);
        if (transaction.is_notification) report_loss(layer, transaction);
        free_transaction(transaction);
    }
}

}  // namespace lwm2m
