// Blocks are sent and fetched here and not by the library, so that each has the whole waiting time.
#include <algorithm>
#include <bit>
#include <map>
#include <utility>

#include "peer.h"
#include "words.h"

namespace peer {
namespace {

// Blocks are powers of two within these bounds, which block_at relies on.
constexpr unsigned kSmallestBlock = 16, kLargestBlock = 1024;

// A request whose answer has not come, or not all of it.
struct Exchange {
    Request request;
    // Copied from the setting when the request is made, and lowered if the device asks for smaller
    // blocks. For a notification it starts at 0 and is set from the Block2 option before anything
    // is sent.
    unsigned block_size;
    std::size_t sent = 0;  // of the value, before the block that is on its way
    std::string received = {};
    bool is_notification = false;  // it fetches the rest of one
};

std::chrono::seconds patience;
unsigned block_size = 512;
bool resets_notification;
// An exchange stays here after "no answer", so that a late answer is still recognised and printed.
std::map<std::string, Exchange> exchanges;    // by token
std::map<std::string, Request> observations;  // by token; cancelled ones too, to show strays
std::optional<std::string> awaited;           // its token
Clock::time_point deadline;

std::string new_token() {
    std::string token(4, 0);
    coap_prng(token.data(), token.size());
    return token;
}

// An observation is renewed and cancelled under its own token.
std::string token_for(const Request& request) {
    for (const auto& [token, observed] : observations) {
        if (request.observe && observed.path == request.path) return token;
    }
    return new_token();
}

void add_parts(coap_pdu_t* message, coap_option_num_t option, std::string_view text, char between) {
    while (!text.empty()) {
        const std::string_view part = text.substr(0, text.find(between));
        add_text(message, option, part);
        // The last part has no separator behind it, so the step is cut to what is left. "1/0"
        // gives the options "1" and "0"; an empty text gives none.
        text.remove_prefix(std::min(part.size() + 1, text.size()));
    }
}

coap_block_t block_at(std::size_t offset, unsigned size, bool more) {
    // The offset has to be a multiple of the size. Offset 32 with size 16 is block 2. The size is
    // coded as the number of doublings from 16, so 16 is 0 and 512 is 5.
    return {offset / size, more, unsigned(std::countr_zero(size / kSmallestBlock))};
}

void send(coap_session_t* session, const std::string& token, Exchange exchange) {
    const Request& request = exchange.request;
    const std::string_view target = request.path, value = request.value;
    const std::size_t query = std::min(target.find('?'), target.size());
    const unsigned size = exchange.block_size;

    coap_pdu_t* message = coap_new_pdu(COAP_MESSAGE_CON, request.method, session);
    coap_add_token(message, token.size(), reinterpret_cast<const std::uint8_t*>(token.data()));
    // Options go in by rising number, from Observe (6) to Size1 (60), as CoAP codes each as the
    // distance from the one before.
    if (request.observe) add_number(message, COAP_OPTION_OBSERVE, *request.observe);
    // The path has to begin with a slash, which is dropped here. For "/3?pmin=1" query is 2, which
    // leaves "3".
    add_parts(message, COAP_OPTION_URI_PATH, target.substr(1, query - 1), '/');
    if (request.format) add_number(message, COAP_OPTION_CONTENT_FORMAT, *request.format);
    if (query < target.size()) {
        add_parts(message, COAP_OPTION_URI_QUERY, target.substr(query + 1), '&');
    }
    if (request.accept) add_number(message, COAP_OPTION_ACCEPT, *request.accept);
    if (!exchange.received.empty()) {
        add_block(message, COAP_OPTION_BLOCK2, block_at(exchange.received.size(), size, false));
    }
    if (value.size() > size) {
        const bool more = exchange.sent + size < value.size();
        add_block(message, COAP_OPTION_BLOCK1, block_at(exchange.sent, size, more));
        add_number(message, COAP_OPTION_SIZE1, value.size());
    }
    const std::string_view piece = value.substr(exchange.sent, size);
    coap_add_data(message, piece.size(), reinterpret_cast<const std::uint8_t*>(piece.data()));

    // Moved this late because request, value and piece look into the exchange. A cancellation
    // replaces an observing request that is still open under the same token.
    exchanges.insert_or_assign(token, std::move(exchange));
    coap_send(session, message);
}

// Makes the exchange ready for its next block. False when it is over.
bool advance(Exchange& exchange, const coap_pdu_t* response) {
    const bool succeeded = COAP_RESPONSE_CLASS(coap_pdu_get_code(response)) == 2;
    coap_block_t block{};
    if (succeeded && exchange.sent + exchange.block_size < exchange.request.value.size()) {
        // The offset grows by the size that was sent, before the size may shrink. It stays a
        // multiple of the smaller size: after 512 bytes, blocks of 16 go on at number 32.
        exchange.sent += exchange.block_size;
        if (coap_get_block(response, COAP_OPTION_BLOCK1, &block)) {
            exchange.block_size = std::min(exchange.block_size, kSmallestBlock << block.szx);
        }
        return true;
    }
    // An error drops the blocks fetched so far, so its own payload is reported alone.
    if (!succeeded) exchange.received.clear();
    exchange.received += payload_of(response);
    if (!coap_get_block(response, COAP_OPTION_BLOCK2, &block) || !block.m) return false;
    exchange.block_size = kSmallestBlock << block.szx;
    // What follows fetches the rest: it must not observe again or repeat the value. With the value
    // empty, sent has to be 0, or substr in send would throw.
    exchange.request.observe.reset();
    exchange.request.value.clear();
    exchange.sent = 0;
    return true;
}

void report(const Exchange& exchange, coap_pdu_code_t code) {
    if (!exchange.is_notification) return print("answer " + show_code(code), exchange.received);
    const std::string error = COAP_RESPONSE_CLASS(code) == 2 ? "" : ' ' + show_code(code);
    print("notify " + exchange.request.path + error, exchange.received);
}

void go_on(coap_session_t* session, Exchange exchange, const coap_pdu_t* response) {
    // A cancellation is awaited under the observation's token, so a notification with that token
    // must not end the wait.
    const bool is_awaited = !exchange.is_notification && awaited == token_of(response);
    if (!advance(exchange, response)) {
        if (is_awaited) awaited.reset();
        return report(exchange, coap_pdu_get_code(response));
    }
    const std::string token = new_token();
    if (is_awaited) {
        awaited = token;
        deadline = Clock::now() + patience;
    }
    send(session, token, std::move(exchange));
}

// A notification may cross the request that cancels its observation.
bool answers(const coap_pdu_t* response, const Request& request) {
    coap_opt_iterator_t options;
    // Only a cancellation has to tell the two apart, as it shares the observation's token. Its own
    // answer comes in an acknowledgement or lacks the Observe option.
    return request.observe != COAP_OBSERVE_CANCEL ||
           coap_pdu_get_type(response) == COAP_MESSAGE_ACK ||
           coap_check_option(response, COAP_OPTION_OBSERVE, &options) == nullptr;
}

coap_response_t on_response(coap_session_t* session, const coap_pdu_t*, const coap_pdu_t* response,
                            coap_mid_t) {
    device_spoke(session);
    const std::string token = token_of(response);
    if (const auto open = exchanges.find(token);
        open != exchanges.end() && answers(response, open->second.request)) {
        // Taken out of the map first, so that a repeated answer finds nothing open.
        go_on(session, std::move(exchanges.extract(open).mapped()), response);
        return COAP_RESPONSE_OK;
    }
    if (coap_pdu_get_type(response) == COAP_MESSAGE_ACK) return COAP_RESPONSE_OK;  // a repetition

    if (const auto observed = observations.find(token); observed != observations.end()) {
        go_on(session, {.request = observed->second, .block_size = 0, .is_notification = true},
              response);
    } else {
        print("notify ?", payload_of(response));
    }
    // The flag is spent here and not by answers, which return earlier. The notification is handled
    // all the same; the failure makes the library send a reset.
    return std::exchange(resets_notification, false) ? COAP_RESPONSE_FAIL : COAP_RESPONSE_OK;
}

void on_failure(coap_session_t*, const coap_pdu_t* sent, coap_nack_reason_t why, coap_mid_t) {
    // Other failures leave the exchange open, and the deadline ends the wait.
    if (why != COAP_NACK_RST || sent == nullptr || exchanges.erase(token_of(sent)) == 0) return;
    if (awaited == token_of(sent)) awaited.reset();
    print("answer reset");
}

}  // namespace

void hear_answers(coap_context_t* context, std::chrono::seconds longest) {
    patience = longest;
    coap_register_response_handler(context, on_response);
    coap_register_nack_handler(context, on_failure);
}

bool set_block_size(std::uint32_t bytes) {
    // Zero has no single bit and is refused too. Requests under way keep their own size.
    if (!std::has_single_bit(bytes) || bytes < kSmallestBlock || bytes > kLargestBlock)
        return false;
    block_size = bytes;
    return true;
}

void reset_next_notification() { resets_notification = true; }

void ask(const Request& request) {
    const std::string token = token_for(request);
    if (request.observe == COAP_OBSERVE_ESTABLISH) observations.insert_or_assign(token, request);
    awaited = token;
    deadline = Clock::now() + patience;
    send(device_session(), token, {request, block_size});
}

std::optional<Clock::time_point> await_answer() {
    if (awaited && Clock::now() >= deadline) {
        awaited.reset();
        print("no answer");
    }
    return awaited ? std::optional(deadline) : std::nullopt;
}

}  // namespace peer
