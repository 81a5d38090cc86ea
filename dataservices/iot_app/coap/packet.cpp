// One received datagram: who gets it, and what is answered at once.
#include <cstring>

#include "dataservices/iot_app/coap/transaction.h"
#include "dataservices/iot_app/lwm2m/support/support.h"

// Handles one datagram for a session and returns the callbacks that are due, without making them.
// coap_handle_packet drops what has no full header, refuses what is too long or malformed, and
// otherwise looks for the transaction that the message belongs to. With one, the message may end
// it or switch it to waiting for a separate response; without one, it is checked against
// session.answers for repetition and may go to the request callback. Received owns the parsed
// block throughout, and frees it unless take() hands it on through the Callbacks.
IOTAPP_LOG_SOURCE("coap_transaction");

using namespace coap;

namespace {

// A parsed datagram, freed unless somebody takes it.
class Received {
  public:
    Received(const Memory& memory, std::span<const std::uint8_t> datagram)
        : memory_(memory), datagram_(datagram) {
        // Parsing happens here, so result has to be looked at before the options or take() are
        // used. After a failure the header fields are still filled in, which refuse() relies on.
        result = coap_message_parse(&message, datagram.data(), datagram.size(), memory, &error);
    }
    ~Received() { coap_message_release(&message, memory_); }
    Received(const Received&) = delete;
    Received& operator=(const Received&) = delete;

    // The record in the session's memory.
    coap_message* take() {
        // The record is found through message.buffer, so it must be fetched before the message is
        // initialised anew. From then on the destructor has no block to free, while type, code and
        // id can still be read.
        coap_message* const record = coap_parsed_record(message);
        coap_message_init(&message, message.type, message.code, message.id);
        return record;
    }
    coap_message* second_copy() const {
        // Parsing the same bytes again gives a block of its own, so that two receivers can each
        // free theirs. The result is null when the second parse fails, for instance for lack of
        // memory.
        Received again(memory_, datagram_);
        return again.result == 0 ? again.take() : nullptr;
    }

    coap_kit::Mark mark() const { return coap_kit::mark_of(datagram_); }

    coap_message message;
    std::uint8_t result;
    const char* error;

  private:
    // Both members only refer to what the caller holds: the Memory and the datagram's bytes must
    // outlive this object, since the destructor and second_copy() use them.
    const Memory& memory_;
    const std::span<const std::uint8_t> datagram_;
};

void refuse(Session& session, const Received& received) {
    IOTAPP_LOG(ERROR, "COAP: Message parsing failed %u.%2u", received.result >> 5,
               received.result & 31);
    // Id and token are those of the refused message, so the peer can tell what the answer is for.
    // The code is the parser's verdict: 0x82, say, is logged as class 130 >> 5 = 4 and detail 130
    // & 31 = 2.
    coap_message refusal;
    coap_message_init(&refusal, kAcknowledgement, received.result, received.message.id);
    refusal.token = received.message.token;
    coap_set_payload(&refusal, received.error, std::strlen(received.error));
    coap_send_message(session, refusal);
}

// The end of such a datagram is lost, but its header tells whom to refuse.
void refuse_long(Session& session, std::span<const std::uint8_t> datagram) {
    IOTAPP_LOG(ERROR, "COAP: A datagram is too long\n");
    // The first byte holds version, type and token length in 2, 2 and 4 bits: 0x44 gives type 0x44
    // >> 4 & 3 = 0 and a token of 4 bytes.
    const std::uint8_t type = datagram[0] >> 4 & 3, token_length = datagram[0] & 15;
    // Only a confirmable request gets an answer; anything else that is too long is dropped after
    // the log line.
    if (type != kConfirmable || !is_request(datagram[1])) return;
    coap_message refusal;
    coap_message_init(&refusal, kAcknowledgement, kTooLarge, datagram[2] << 8 | datagram[3]);
    coap_set_token(&refusal, &datagram[kHeaderSize], std::min<std::size_t>(token_length, 8));
    coap_send_message(session, refusal);
}

Callbacks with_transaction(Session& session, Transaction& transaction, Received& received) {
    const coap_message& message = received.message;
    Callbacks due;
    // Until the request is acknowledged, a separate response is dropped without an
    // acknowledgement. Its mark is not kept either, so that a later copy from the peer still
    // counts as new.
    if (message.type == kConfirmable && !transaction.awaits_separate) {
        IOTAPP_LOG(HIGH, "COAP:CON Message Recieved before getting ACK with MID : %u \n",
                   message.id);
        return due;
    }
    if (message.type == kAcknowledgement && message.code == kEmpty && transaction.is_request) {
        // Each repetition of the request is acknowledged, too.
        if (transaction.awaits_separate) return due;
        IOTAPP_LOG(HIGH, "COAP:TF Got an Empty ACK , Response pending\n");
        await_separate_response(transaction);
        return due;
    }
    if (message.type == kReset) {
        IOTAPP_LOG(HIGH, "COAP:RST MESSAGE RECEIVED  \n");
        // Each of the two callbacks frees what it gets.
        if (session.config.callback != nullptr) due.request = received.second_copy();
        // There is no return here: a reset goes on to transaction_handle_response, so both the
        // request callback and the transaction can learn of it.
        due.is_reset = true;
    }
    // The mark is entered before the response is handled. A copy that arrives once the transaction
    // is gone then ends in is_repeated instead of at the application.
    if (message.type == kConfirmable) session.answers.keep(received.mark(), {}, lwm2m_gettime());
    // The record is taken only when the transaction accepted the message and there is an info to
    // deliver it with. Otherwise received frees it on return.
    if (transaction_handle_response(session, transaction, message, due) && due.info != nullptr) {
        due.answer = received.take();
    }
    return due;
}

// What was carried out must not be carried out again when the peer repeats it, or the network
// doubles it. Nor may a read reach its application again, which may be giving its values one by
// one. A response that a transaction has taken is acknowledged again.
bool is_repeated(Session& session, const coap_message& message, const coap_kit::Mark& mark) {
    const std::uint32_t now = lwm2m_gettime();
    if (const auto answer = session.answers.find(mark, now)) {
        IOTAPP_LOG(HIGH, "COAP: Request %u is repeated\n", message.id);
        // An entry with an empty answer means that there is nothing to send again yet: the copy is
        // swallowed, but still counts as repeated.
        if (!answer->empty()) coap_buffer_send(session, *answer, CoapSending::kOnce);
        return true;
    }
    // A request is marked before the application sees it, so a copy that comes while it is still
    // at work is dropped as well.
    if (is_request(message.code)) session.answers.keep(mark, {}, now);
    return false;
}

Callbacks without_transaction(Session& session, Received& received) {
    const coap_message& message = received.message;
    if (message.type == kAcknowledgement) {
        IOTAPP_LOG(HIGH, "COAP: Dropping this ACK as TRANSACTION not found \n");
        return {};
    }
    if (message.type == kConfirmable && message.code == kEmpty) {
        IOTAPP_LOG(HIGH, "COAP: Received CON:NON request message type\n");
        acknowledge(session, message.id);
        IOTAPP_LOG(HIGH, "COAP: Sending ACK for CON message Request\n");
        return {};
    }
    if (message.type == kNonConfirmable && message.code == kEmpty) {
        IOTAPP_LOG(HIGH, "COAP: Empty message with NON CON is invalid \n");
        return {};
    }
    if (message.type == kReset) IOTAPP_LOG(HIGH, "COAP: Received NON CON request message type\n");
    if (is_repeated(session, message, received.mark())) return {};
    // Without a callback nobody would free the record, so it stays with received. The request was
    // marked above all the same.
    return {.request = session.config.callback != nullptr ? received.take() : nullptr};
}

}  // namespace

Callbacks coap_handle_packet(Session& session, std::span<const std::uint8_t> datagram) {
    IOTAPP_LOG(HIGH, "COAP:COAP_HANDLE_PACKET");
    const Memory memory = session.memory_to_allocate();
    // Everything below reads the four header bytes without asking for the size again, refuse_long
    // included.
    if (datagram.size() < kHeaderSize || !memory.is_there()) return {};
    if (datagram.size() > kLongestReceived) {
        refuse_long(session, datagram);
        return {};
    }

    Received received(memory, datagram);
    if (received.result == kOutOfMemory) {  // the peer repeats what matters
        if (memory.is_pool()) {
            IOTAPP_LOG(ERROR, "COAP: Uspace Memory Allocation Failed\n");
        } else {
            IOTAPP_LOG(ERROR, "COAP: Memory Allocation Failed\n");
        }
        return {};
    }
    if (received.result != 0) {
        refuse(session, received);
        return {};
    }
    const coap_message& message = received.message;
    LWM2M_LOG(HIGH, "Parsed: ver %u, type %u, tkl %u, code %u.%.2u, mid %u, Contenttype: %d",
              message.version, message.type, message.token.length, message.code >> 5,
              message.code & 31, message.id, message.content_format);
    LWM2M_LOG(HIGH, "Payload: %u bytes", message.payload_length);  // a bootstrap writes keys

    Transaction* const transaction = find_transaction(session, message);
    return transaction != nullptr ? with_transaction(session, *transaction, received)
                                  : without_transaction(session, received);
}
