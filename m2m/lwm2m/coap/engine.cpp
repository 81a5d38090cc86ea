// One message in, and what answers it.
#include "m2m/lwm2m/coap/engine.h"

#include <cstdio>
#include <string>

#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/push/push.h"
#include "m2m/lwm2m/services/contexts.h"

TRACE_SOURCE("coap_engine", TC_LWM2M);

namespace lwm2m {
namespace {

using coap_kit::Status;

constexpr std::uint8_t kNotEncoded = 193, kPing = 195;  // statuses of our own
constexpr std::size_t kHeaderRoom = 124;
constexpr int kMostAnswers = 32;  // that wait to be sent; beyond them no request is taken
constexpr std::uint32_t kTextLifetimeS = 3600;

struct Incoming {
    std::span<std::uint8_t> bytes;
    AddressPtr source;  // null: an SMS that no server has sent
    bool is_by_sms = false;
    char number[kPushSenderSize] = "";  // of an SMS
};

Incoming read_message(CoapLayer& layer) {
    Incoming in;
    const int descriptor = task_push_descriptor();
    const int pushed = descriptor < 0 ? 0
                                      : brant_lwm2m_sms_push_read(descriptor, layer.received,
                                                                  sizeof layer.received, in.number);
    std::size_t length = 0;
    if (pushed > 0) {
        AGENT_TRACE(LOG, "SMS coap recv!");
        in.is_by_sms = true;
        in.source = peer_of_number(layer, in.number);
        length = pushed;
    } else {
        NetworkSocket_Receive(layer.socket, layer.received, &in.source, &length);
    }
    in.bytes = std::span(layer.received).first(length);
    return in;
}

// An SMS for a Server instance wakes the agent for that server.
void take_wake_up(CoapLayer& layer, const Message& message, Incoming* in) {
    int object = -1, instance = -1, resource = -1;
    const int matches = std::sscanf(std::string(message.uri_path).c_str(), "%5d/%5d/%5d", &object,
                                    &instance, &resource);
    if (object != kServerObject) return;
    AGENT_TRACE(DEBUG, "  Calling Handle SrcAddress: matches(%d) srvInstance %d ", matches,
                instance);
    if (!coap_SetSmsServerAddress(layer, &in->source, instance, in->number)) return;
    AGENT_TRACE(DEBUG, "  Calling Handle newWakeUpSMS: %5d/%5d/%5d ", object, instance, resource);
    coap_UpdateWakeUp(layer, instance);
}

void send_now(CoapLayer& layer, NetworkAddress& peer, const Message& message) {
    std::uint8_t bytes[kHeaderRoom];
    er_coap_net_send(layer, &peer, std::span(bytes).first(serialise(message, bytes)));
}

// ---- Answers

Status take_other(CoapLayer& layer, NetworkAddress& peer, const Message& message,
                  const coap_kit::Mark& mark) {
    if (message.type == coap_kit::kConfirmable && message.code == coap_kit::kEmpty) {
        AGENT_TRACE(DEBUG, "Received Ping\n");
        return {kPing};
    }
    if (message.type == coap_kit::kAcknowledgement) AGENT_TRACE(DEBUG, "Received ACK\n");
    if (message.type == coap_kit::kReset) {
        AGENT_TRACE(DEBUG, "Received RST\n");
        coap_ResetObserveByMid(layer, peer, message.id);
    }
    Answered* const known = answered_of(layer, peer.address);
    const bool was_taken = known != nullptr && known->answers.find(mark, known->used_s);
    const bool is_awaited = was_taken || take_answer(layer, peer, message);
    if (message.type == coap_kit::kConfirmable) {
        if (known != nullptr && is_awaited) known->answers.keep(mark, {}, known->used_s);
        const auto type = is_awaited ? coap_kit::kAcknowledgement : coap_kit::kReset;
        send_now(layer, peer, {.type = type, .id = message.id});
    } else if (message.type == coap_kit::kAcknowledgement && !is_awaited) {
        AGENT_TRACE(WARNING, "Received ACK for a not existing transaction.");
    }
    return {};
}

// ---- Requests

int unsent_answers(const CoapLayer& layer) {
    int count = 0;
    for (const Transaction& one : entries<Transaction>(layer.transactions)) {
        count += one.callback == nullptr && !one.is_notification;
    }
    return count;
}

// So long the request may come again. A network delivers a text anew until the module's own
// acknowledgement has reached it. Reads and wake-ups do no harm twice, and a server may send the
// same text each time.
std::uint32_t lifetime_s(const Message& request, bool is_by_sms) {
    if (!is_by_sms) return kExchangeLifetimeS;
    return request.code == coap_kit::kGet || request.uri_path.starts_with("1/") ? 0
                                                                                : kTextLifetimeS;
}

Status serve(CoapLayer& layer, NetworkAddress& peer, const Message& request,
             const coap_kit::Mark& mark, bool is_by_sms) {
    if (request.block1 && (request.block1->has_more || request.block1->number != 0)) {
        AGENT_TRACE(ERROR, "Block1 NOT IMPLEMENTED\n");
        return {coap_kit::kNotImplemented, "NoBlock1Support"};
    }
    Answered* const known = answered_of(layer, peer.address);
    if (known != nullptr) {
        if (const auto answer = known->answers.find(mark, known->used_s)) {
            AGENT_TRACE(LOG, "Request %u has been served: answer it again\n", request.id);
            er_coap_net_send(layer, &peer, *answer);
            return {};
        }
    }
    // Taken first: what has been carried out must not be answered with a failure.
    TransactionPtr transaction = unsent_answers(layer) < kMostAnswers
                                     ? make_transaction(peer, kHeaderRoom + kBlockSize)
                                     : nullptr;
    if (transaction == nullptr) return {coap_kit::kUnavailable, "NoFreeTraBuffer"};

    const bool is_confirmable = request.type == coap_kit::kConfirmable;
    Message response{
        .type = is_confirmable ? coap_kit::kAcknowledgement : coap_kit::kNonConfirmable,
        .code = coap_kit::kContent,
        .id = is_confirmable ? request.id : layer.next_id(),
        .token = request.token,
        .block1 = request.block1,
    };
    if (!take_whole(known, request, &response)) {
        coap_HandleRequest(layer, peer, request, &response);
    }
    if (response.no_response) {
        AGENT_TRACE(DEBUG, "Clearing transaction for NO RESPONSE case");
        return {};
    }
    cut_block(known, request, &response);
    if (!encode(*transaction, response)) return {kNotEncoded};
    if (known != nullptr) {
        known->answers.keep(mark, {transaction->bytes.get(), transaction->length}, known->used_s,
                            lifetime_s(request, is_by_sms));
    }
    er_coap_send_trans(layer, std::move(transaction));
    return {};
}

void refuse(CoapLayer& layer, NetworkAddress& peer, const Message& message, Status status) {
    AGENT_TRACE(ERROR, "ERROR %u: %s\n", status.code, status.text);
    if (status.code == kPing)
        return send_now(layer, peer, {.type = coap_kit::kReset, .id = message.id});
    if (status.code == kNotEncoded) status.code = coap_kit::kInternalError;
    send_now(layer, peer,
             {.type = coap_kit::kAcknowledgement,
              .code = status.code,
              .id = message.id,
              .token = message.token,
              .payload = bytes_of_text(status.text)});
}

}  // namespace

// One more server has the place of whoever was silent longest.
Answered* answered_of(CoapLayer& layer, const Address& peer) {
    if (layer.context == nullptr ||
        Lwm2mSecurity_FindByAddress(layer.context, &peer, kPreferRegistered) == nullptr) {
        return nullptr;
    }
    auto found = std::ranges::find_if(layer.answered, [&](const Answered& one) {
        return Lwm2mCore_AddressOrder(&one.server, &peer) == 0;
    });
    if (found == layer.answered.end()) {
        found = std::ranges::min_element(layer.answered, {}, &Answered::used_s);
        found->server = peer;
        found->answers.clear();
    }
    found->used_s = brant_lwm2m_time_seconds(nullptr);
    return &*found;
}

bool coap_receive(CoapLayer* layer) {
    if (layer == nullptr || layer->socket == nullptr) {
        AGENT_TRACE(ERROR, "BAD params for coap_receive");
        return false;
    }
    Incoming in = read_message(*layer);
    // DTLS's own records have a source, and no length.
    if (in.bytes.size() < coap_kit::kHeaderSize) return in.source != nullptr || !in.bytes.empty();
    if (!brant_lwm2m_utils_task_cid_active()) {
        AGENT_TRACE(WARNING, "receiving UDP datagram But context is not Active. SKIP it. ");
        return true;
    }
    AGENT_TRACE(DEBUG, "receiving UDP datagram from: %s Length: %u\n",
                in.source != nullptr ? Lwm2mCore_FormatAddressText(&in.source->address) : "",
                in.bytes.size());

    const coap_kit::Mark mark = coap_kit::mark_of(in.bytes);
    Message message;
    Status status = parse(in.bytes, &message);
    if (in.bytes.size() > kLongestMessage) status = {coap_kit::kTooLarge, "Message too large"};
    if (status.code == 0) {
        // The payload is not shown: a bootstrap server's holds keys.
        AGENT_TRACE(DEBUG, "  Parsed: v %u, t %u, tkl %u, c %u, mid %u\n", 1u, message.type,
                    message.token.bytes().size(), message.code, message.id);
        AGENT_TRACE(DEBUG, "  URL: %s, payload: %u bytes\n", std::string(message.uri_path).c_str(),
                    message.payload.size());
        if (in.is_by_sms) take_wake_up(*layer, message, &in);
    }
    if (in.source == nullptr) return true;
    if (status.code == 0) {
        status = message.is_request() ? serve(*layer, *in.source, message, mark, in.is_by_sms)
                                      : take_other(*layer, *in.source, message, mark);
    }
    if (status.code != 0) refuse(*layer, *in.source, message, status);
    return true;
}

}  // namespace lwm2m
