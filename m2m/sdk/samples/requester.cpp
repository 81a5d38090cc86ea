// An application that asks a CoAP server. A command answers `#COAP: RESULT`.
//
//     AT#COAPOPEN="10.0.2.2",PORT,MODE,"own","trusted",IDLE
//         An empty address means data without IP, on the APN "nidd". MODE 3 is plain; 0 takes the
//         key table "own"; 2 the certificate "own" and the CA list "trusted"; 4 a device identity
//         in its place. After IDLE seconds without a packet the connection is made anew.
//     AT#COAPSEND=METHOD,"/path","query","payload",OBSERVE      1 is GET, 2 POST, 3 PUT, 4 DELETE
//     AT#COAPCLOSE
//     AT#COAPPOOL                                               the free bytes of its pool
//
// What comes is a line `#COAPANSWER: 2.05,"/location","payload"`, `#COAPANSWER: none`, or, for a
// notification or a request, `#COAPMESSAGE: ...`.
#include <algorithm>
#include <utility>

#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/iot_app/dss/dss.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"
#include "m2m/sdk/samples/commands.h"
#include "m2m/sdk/samples/data_call.h"

// Offers four AT commands around one CoAP session. Opening brings up a data call, makes the
// session on first use and asks for a connection in it; sending builds a confirmable request
// there. The command then answers with the result of the call alone, while what the server sends
// comes later through two callbacks, which print it and free it. The session handle and the call
// of the last opening are the state that the commands share, so opening comes first.
TRACE_SOURCE("requester", TC_M2M_USER);

namespace {

using coap::Header;
using sample::Line;
using sample::read_number;
using sample::read_text;

constexpr dss_value kNonIpApn{"nidd", 4};
constexpr std::uint32_t kDeviceIdentityMode = 4;
constexpr std::uint16_t kPskSuite = 0xC0A8, kCertificateSuite = 0xC0AE;  // those that CoAP asks for

module::Region<8192> region;
coap_session_id session;
// `session_call` is a copy of whichever of the other two the last opening used, or 0 when that
// call could not be had.
dss_handle ip_call, non_ip_call, session_call;

// ---- What comes

void add_bytes(Line& line, std::string_view bytes) {
    // Bytes that cannot be printed become dots, so a line end in a payload cannot break the answer
    // line: "a\r\nb" shows as "a..b".
    for (const char byte : bytes) line.add("%c", byte >= ' ' && byte <= '~' ? byte : '.');
}

void announce(const char* name, const coap_message& message) {
    Line line;
    // The upper three bits of the code are its class and the lower five its detail: 0x45 is 69, 69
    // >> 5 is 2 and 69 & 31 is 5, which prints 2.05.
    line.add("%s: %u.%02u,\"", name, message.code >> 5, message.code & 31);
    // Each segment of the path is a node of its own, so "a" and "b" print as /a/b and an empty
    // list prints nothing.
    for (const coap_option_node* node = message.location_path; node != nullptr; node = node->next) {
        add_bytes(line.add("%c", '/'), node->view());
    }
    // The payload is taken by its length, not up to a zero. Only its first 400 bytes are shown.
    add_bytes(line.add("%s", "\",\""), {reinterpret_cast<const char*>(message.payload),
                                        std::min<std::size_t>(message.payload_length, 400)});
    sample::announce(line.add("%c", '"'));
}

void on_answer(coap_session_id id, coap_transaction_info* info, coap_message* answer) {
    // This is the request that `send` left allocated. It is freed here before the answer is looked
    // at, so also when none came.
    dxi_Coap_Free_Message(id, info->message);
    if (answer == nullptr) return sample::announce(Line().add("%s", "#COAPANSWER: none"));
    announce("#COAPANSWER", *answer);
    dxi_Coap_Free_Message(id, answer);
}

std::uint8_t on_message(coap_session_id id, coap_message* message, void*) {
    announce("#COAPMESSAGE", *message);
    coap_message* empty;
    if (message->type == coap::kConfirmable &&
        dxi_Coap_Init_Message(id, &empty, coap::kAcknowledgement, coap::kEmpty) == coap::kOk) {
        const coap_send_parameters none{};
        // An acknowledgement is matched by its id, so it must carry that of the message it
        // confirms.
        empty->id = message->id;
        dxi_Coap_Send_Message(id, empty, &none);
        // No answer callback was given for this one, so it is freed at once, unlike a request.
        dxi_Coap_Free_Message(id, empty);
    }
    return dxi_Coap_Free_Message(id, message);
}

// ---- Commands

dss_handle make_call(bool is_ip) {
    constexpr dss_value kIpv4{nullptr, kDssIpv4}, kNonIp{nullptr, kDssNonIpTechnology};
    const dss_callback ignore = [](dss_handle, void*, dss_event, dss_payload*) {};
    dss_handle call;
    // 0 stands for no call, and `call_for` then tries again the next time.
    if (dxi_DSS_Get_Data_Srvc_Hndl(ignore, nullptr, &call) != 0) return 0;
    if (is_ip) {
        dxi_DSS_Set_Data_Call_Param(call, kDssIpVersion, &kIpv4);
    } else {
        dxi_DSS_Set_Data_Call_Param(call, kDssExtendedTechnology, &kNonIp);
        dxi_DSS_Set_Data_Call_Param(call, kDssApn, &kNonIpApn);
    }
    return call;
}

dss_handle call_for(std::uint16_t family) {
    const bool is_ip = family != sock::kNonIp;
    // A reference, so that a new handle lands in the static variable and later openings use the
    // same call again.
    dss_handle& call = is_ip ? ip_call : non_ip_call;
    if (call == 0) call = make_call(is_ip);
    return call != 0 && sample::bring_up(call) ? call : 0;
}

// Returns true for a failed result too: the commands return false only for parameters they cannot
// read, and a failure shows as the number.
bool tell(Line& answer, int result) {
    answer.add("#COAP: %d", result);
    return true;
}

int connect(const coap_connection_request& request) {
    const coap_session_config config{nullptr, 4, 2, 1.5, 100, 0, on_message};
    // The session is made once and further openings connect within it. The region is offered only
    // to a new session, after its creation has succeeded.
    if (session == 0) {
        if (const int failure = dxi_Coap_Create_Session(&session, &config)) return failure;
        region.offer(session, net::kRegionCoap);
    }
    return dxi_Coap_Create_Connection(session, &request);
}

bool open(char** given, Line& answer) {
    char address[16], own[64], trusted[64];
    std::uint32_t port, mode, idle_s;
    if (!read_text(given[0], address) || !read_number(given[1], port) ||
        !read_number(given[2], mode) || !read_text(given[3], own) ||
        !read_text(given[4], trusted) || !read_number(given[5], idle_s)) {
        return false;
    }
    const bool by_identity = mode == kDeviceIdentityMode;
    // In mode 4 the fifth parameter names the device identity, so it moves from the second field
    // to the last and the CA list stays null.
    const coap_credentials names{own, by_identity ? nullptr : trusted, own,
                                 by_identity ? trusted : nullptr};
    ssl_config security{};
    security.version = ssl::kDtls12;
    security.ciphers[0] = mode == coap::kPreSharedKey ? kPskSuite : kCertificateSuite;
    security.max_fragment = 2048;

    coap_connection_request request{};
    // Mode 4 goes on as certificate mode; what tells the two apart is the identity in `names`.
    request.security_mode = by_identity ? +coap::kCertificate : mode;
    request.family = address[0] != '\0' ? sock::kInet : sock::kNonIp;
    request.data_call = session_call = call_for(request.family);
    request.peer_address = address;
    request.peer_port = port;
    request.resumption_timeout_s = idle_s;
    request.security = &security;
    request.credentials = &names;
    return tell(answer, connect(request));
}

bool send(char** given, Line& answer) {
    char path[128], query[128], payload[256];
    std::uint32_t method, observes;
    if (!read_number(given[0], method) || !read_text(given[1], path) ||
        !read_text(given[2], query) || !read_text(given[3], payload) ||
        !read_number(given[4], observes)) {
        return false;
    }
    // The connection outlives its call, also when the next one has another address.
    if (session_call != 0 && !sample::bring_up(session_call)) return tell(answer, coap::kNotSent);
    coap_message* message;
    int result = dxi_Coap_Init_Message(session, &message, coap::kConfirmable, method);
    if (result != coap::kOk) return tell(answer, result);

    // An Observe option of 0 asks the server to register the client for notifications. They come
    // through `on_message`.
    const std::uint32_t begin = 0;
    const coap_send_parameters parameters{nullptr, nullptr, 0, on_answer, nullptr};
    // Each step runs only while the result is 0, so the first failure skips the rest and its code
    // is what the command answers.
    if (observes) result = dxi_Coap_Set_Header(session, message, Header::kObserve, &begin, 0);
    if (!result) result = dxi_Coap_Set_Header(session, message, Header::kUriPath, path, 0);
    if (!result) result = dxi_Coap_Set_Header(session, message, Header::kUriQuery, query, 0);
    if (!result) result = dxi_Coap_Set_Payload(session, message, payload, std::strlen(payload));
    if (!result) result = dxi_Coap_Send_Message(session, message, &parameters);
    // Once sent, the message belongs to the exchange until `on_answer` frees it. Freeing it here
    // as well would free it twice.
    if (result != coap::kOk) dxi_Coap_Free_Message(session, message);
    return tell(answer, result);
}

bool close(char**, Line& answer) {
    // The handle is cleared along with the session, so the next opening makes a new one and offers
    // the region again.
    return tell(answer, dxi_Coap_Destroy_Session(std::exchange(session, 0)));
}

bool pool(char**, Line& answer) { return tell(answer, region.free_bytes()); }

// The number is the count of parameters. The functions index `given` up to it without a check, so
// both must change together.
constexpr sample::Command kCommands[] = {
    {"#COAPOPEN", 6, open},
    {"#COAPSEND", 5, send},
    {"#COAPCLOSE", 0, close},
    {"#COAPPOOL", 0, pool},
};

}  // namespace

void module_main() {
    if (!sample::offer(kCommands)) TRACE(ERROR, "no commands");
}
