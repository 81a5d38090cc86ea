/*
 * Plays the server that a device registers with. One handler takes the device's requests for every
 * path, joins bodies that come in blocks, prints and records each finished request, and answers as
 * the `reply` setting says. Late answers wait in a queue that the main loop empties through
 * `send_late_replies`. The session heard from last is kept so that the peer can send its own
 * requests on it. All of this state is global and without locks, so it belongs to a single thread.
 */
#include <algorithm>
#include <deque>
#include <vector>

#include "peer.h"
#include "words.h"

namespace peer {
namespace {

constexpr auto kLateness = std::chrono::seconds(1);

// Holds a reference to the session, so that the session still exists when the message is due.
struct LateReply {
    Clock::time_point due;
    coap_session_t* session;  // with a reference
    coap_pdu_t* message;
};

Reply reply;
coap_session_t* last_session;  // with a reference
std::vector<std::string> visits;
// All wait equally long, so the order of arrival is also the order in which they fall due.
std::deque<LateReply> late_replies;
// There is one for all sessions, so only one transfer in blocks can be under way at a time.
std::string body;  // of a request in blocks

const std::uint8_t* bytes_of(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

// The options of that number, the first behind `first` and the others behind `further`.
std::string join(const coap_pdu_t* message, coap_option_num_t number, char first, char further) {
    std::string text;
    coap_opt_iterator_t options;
    coap_option_iterator_init(message, &options, COAP_OPT_ALL);
    while (const coap_opt_t* option = coap_option_next(&options)) {
        if (options.number != number) continue;
        // With '/' and '/', the options `rd` and `5a` give "/rd/5a"; with '?' and '&', `a=1` and
        // `b=2` give "?a=1&b=2". No option at all gives an empty text.
        text += text.empty() ? first : further;
        text.append(reinterpret_cast<const char*>(coap_opt_value(option)), coap_opt_length(option));
    }
    return text;
}

coap_pdu_code_t usual_code(coap_pdu_code_t method, const std::string& path) {
    constexpr struct {
        coap_pdu_code_t method;
        std::string_view path;
        coap_pdu_code_t code;
    } kAnswers[] = {
        {COAP_REQUEST_CODE_POST, "/rd", COAP_RESPONSE_CODE_CREATED},
        {COAP_REQUEST_CODE_POST, "/rd/5a", COAP_RESPONSE_CODE_CHANGED},
        {COAP_REQUEST_CODE_DELETE, "/rd/5a", COAP_RESPONSE_CODE_DELETED},
        {COAP_REQUEST_CODE_POST, "/bs", COAP_RESPONSE_CODE_CHANGED},
    };
    // A known path with another method is refused with 4.05, such as GET on `/rd`; an unknown path
    // gets 4.04.
    coap_pdu_code_t refusal = COAP_RESPONSE_CODE_NOT_FOUND;
    for (const auto& answer : kAnswers) {
        if (answer.path != path) continue;
        if (answer.method == method) return answer.code;
        refusal = COAP_RESPONSE_CODE_NOT_ALLOWED;
    }
    return refusal;
}

void fill(coap_pdu_t* response, coap_pdu_code_t code) {
    coap_pdu_set_code(response, code);
    // A created registration also names its place, `/rd/5a`, which `usual_code` knows for the
    // later update and removal.
    if (code != COAP_RESPONSE_CODE_CREATED) return;
    add_text(response, COAP_OPTION_LOCATION_PATH, "rd");
    add_text(response, COAP_OPTION_LOCATION_PATH, "5a");
}

void reply_later(coap_session_t* session, const coap_pdu_t* request, coap_pdu_code_t code) {
    coap_pdu_t* message = coap_new_pdu(COAP_MESSAGE_CON, code, session);
    // The request is gone when the message is sent, so the token, by which the device matches the
    // answer, is copied now.
    const std::string token = token_of(request);
    coap_add_token(message, token.size(), bytes_of(token));
    fill(message, code);
    late_replies.push_back({Clock::now() + kLateness, coap_session_reference(session), message});
}

// The library acknowledges a response without a code, unless that is non-confirmable.
void answer(coap_session_t* session, const coap_pdu_t* request, coap_pdu_code_t usual,
            coap_pdu_t* response) {
    switch (reply.kind) {
        case Reply::kNormal:
            return fill(response, usual);
        case Reply::kCode:
            return fill(response, coap_pdu_code_t(reply.code));
        case Reply::kLate:
            return reply_later(session, request, usual);
        case Reply::kNone:
            // Without a code and non-confirmable, the response isn't sent at all.
            return coap_pdu_set_type(response, COAP_MESSAGE_NON);
    }
}

void on_request(coap_resource_t*, coap_session_t* session, const coap_pdu_t* request,
                const coap_string_t*, coap_pdu_t* response) {
    device_spoke(session);
    coap_block_t block{};
    const bool in_blocks = coap_get_block(request, COAP_OPTION_BLOCK1, &block);
    // Cuts the body back to where this block starts, so a block that comes twice replaces itself.
    // Block 2 with `szx` 5 starts at 2 << 9 = 1024. Block 0 and a request without blocks start at
    // 0, which drops what an earlier request left.
    body.resize(std::min<std::size_t>(body.size(), block.num << (block.szx + 4)));
    body += payload_of(request);

    // More blocks follow: ask for the next one, and neither print nor record the request yet.
    if (block.m) {
        coap_pdu_set_code(response, COAP_RESPONSE_CODE_CONTINUE);
    } else {
        constexpr const char* kMethods[] = {"GET", "POST", "PUT", "DELETE"};
        const coap_pdu_code_t method = coap_pdu_get_code(request);
        std::string path = join(request, COAP_OPTION_URI_PATH, '/', '/');
        if (path.empty()) path = "/";
        // The codes of GET, POST, PUT and DELETE are 1 to 4, so they index the table from 0. Only
        // these four have a handler; one more method would need another name here.
        print(std::string("device ") + kMethods[method - COAP_REQUEST_CODE_GET] + ' ' + path +
                  join(request, COAP_OPTION_URI_QUERY, '?', '&'),
              body);
        visits.push_back(path);
        answer(session, request, usual_code(method, path), response);
    }
    // A response without a code is an empty message and must not carry options.
    if (in_blocks && coap_pdu_get_code(response) != 0) {
        add_block(response, COAP_OPTION_BLOCK1, block);
    }
}

}  // namespace

void serve_device(coap_context_t* context) {
    // The handler given here serves PUT for unknown paths; the loop adds the other methods.
    coap_resource_t* everything = coap_resource_unknown_init(on_request);
    for (const coap_request_t method : {COAP_REQUEST_GET, COAP_REQUEST_POST, COAP_REQUEST_DELETE}) {
        coap_register_handler(everything, method, on_request);
    }
    coap_add_resource(context, everything);
}

void set_reply(Reply wanted) { reply = wanted; }

// Sends what is due and returns when the next one is, or nothing when the queue is empty.
// `coap_send` takes over the message, so only the session's reference is let go here.
std::optional<Clock::time_point> send_late_replies() {
    for (; !late_replies.empty(); late_replies.pop_front()) {
        const LateReply& late = late_replies.front();
        if (late.due > Clock::now()) return late.due;
        coap_send(late.session, late.message);
        coap_session_release(late.session);
    }
    return {};
}

void device_spoke(coap_session_t* session) {
    // A request that is never answered must not hold the later ones back.
    coap_session_set_nstart(session, UINT8_MAX);
    // The new reference is taken before the old one is let go: both may be the same session, which
    // could otherwise be freed in between.
    coap_session_reference(session);
    if (last_session != nullptr) coap_session_release(last_session);
    last_session = session;
}

coap_session_t* device_session() {
    // A session that has ended is given up, and null makes commands wait until the device speaks
    // again.
    if (last_session != nullptr &&
        coap_session_get_state(last_session) != COAP_SESSION_STATE_ESTABLISHED) {
        coap_session_release(last_session);
        last_session = nullptr;
    }
    return last_session;
}

bool take_visit(const std::string& path) {
    const auto last = std::find(visits.rbegin(), visits.rend(), path);
    if (last == visits.rend()) return false;
    // Removes the newest match and everything before it. With visits /a, /b, /a, /c, taking /a
    // leaves only /c.
    visits.erase(visits.begin(), last.base());
    return true;
}

// The view points into the message and is good only as long as that is.
std::string_view payload_of(const coap_pdu_t* message) {
    std::size_t size = 0;
    const std::uint8_t* data = nullptr;
    if (!coap_get_data(message, &size, &data)) return {};
    return {reinterpret_cast<const char*>(data), size};
}

std::string token_of(const coap_pdu_t* message) {
    const coap_bin_const_t token = coap_pdu_get_token(message);
    return {token.s, token.s + token.length};
}

void add_number(coap_pdu_t* message, coap_option_num_t option, std::uint32_t number) {
    std::uint8_t bytes[4];
    // The number takes as few bytes as it needs: 0 takes none, 300 takes two.
    coap_add_option(message, option, coap_encode_var_safe(bytes, sizeof bytes, number), bytes);
}

void add_text(coap_pdu_t* message, coap_option_num_t option, std::string_view text) {
    coap_add_option(message, option, text.size(), bytes_of(text));
}

void add_block(coap_pdu_t* message, coap_option_num_t option, coap_block_t block) {
    // Number, more-flag and size share one value: block 2 with more to come and `szx` 5 is 32 + 8
    // + 5 = 45.
    add_number(message, option, block.num << 4 | block.m << 3 | block.szx);
}

}  // namespace peer
