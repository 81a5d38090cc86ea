// Between messages and the core's records.
#include <cstring>
#include <string>

#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/coap/engine.h"

// Carries requests from decoded messages to the core's callback and back, and the core's own
// requests and notifications out to its servers. An incoming request goes through
// `coap_HandleRequest`, which checks it, calls the callback at once and copies the result into the
// response. Outgoing ones find their peer, are encoded into a transaction and are handed on for
// sending; what becomes of them returns through `report_answer` and `report_loss`. All of this
// hangs on one layer per client, which needs both a context and a callback before it serves
// requests.
TRACE_SOURCE("coap_abstraction", TC_LWM2M);

using namespace lwm2m;

namespace {

// Lengths without the leading '/' or '?'. Both limits are inclusive in `is_for_core`: a path of 62
// characters passes, one of 63 is answered with 4.00.
constexpr std::size_t kLongestPath = 62, kLongestQuery = 126;
constexpr std::size_t kTokenSize = 4;
// Bounds one `coap_RunOnce`, so that a steady stream of messages cannot hold up the repeats that
// are due after the loop.
constexpr int kMostMessagesInATurn = 32;

// By `Method`
constexpr struct {
    // Observing and cancelling are a GET too and differ only in the Observe option. Comparing this
    // field with `kGet` therefore covers all three ways to read.
    coap_kit::Code code;
    const char* trace;
} kMethods[] = {
    {coap_kit::kGet, "Coap GET for %s"},     {coap_kit::kPut, "Coap PUT for %s"},
    {coap_kit::kPost, "Coap POST for %s"},   {coap_kit::kDelete, "Coap DELETE for %s"},
    {coap_kit::kGet, "Coap OBSERVE for %s"}, {coap_kit::kGet, "Coap CANCEL OBSERVE for %s"},
};

// Null as long as the client has no layer, so callers have to check. `coap_Init` hands its new
// layer to the caller and does not set it here itself.
CoapLayer* own_layer() { return TarnStaticClient_GetCoapContext(); }

// The wire keeps the class in the upper three bits and the detail in the lower five: 205 becomes 2
// * 32 + 5 = 69, and `decimal_of` turns 69 back into 205.
std::uint8_t code_of(int decimal) { return decimal / 100 * 32 + decimal % 100; }
int decimal_of(std::uint8_t code) { return code / 32 * 100 + code % 32; }

// Keeps `kNoFormat` off the wire: it becomes a missing option, not a number.
std::optional<std::uint16_t> format_option(int format) {
    return format != kNoFormat ? std::optional<std::uint16_t>(format) : std::nullopt;
}

// "rd?ep=name" gives "rd" and "ep=name"; without a '?' the whole text is the path and the query is
// empty. Both results are views into `text`, which must outlive them.
std::pair<std::string_view, std::string_view> split_query(std::string_view text) {
    const std::size_t mark = text.find('?');
    return {text.substr(0, mark), mark != text.npos ? text.substr(mark + 1) : ""};
}

// ---- A server's request

Method method_of(const Message& request) {
    if (request.code == coap_kit::kPost) return Method::kPost;
    if (request.code == coap_kit::kPut) return Method::kPut;
    if (request.code == coap_kit::kDelete) return Method::kDelete;
    // Reached by GET and by whatever code is none of the three above, so an Observe option on a
    // write has no effect. Without the option, or with a number above 1, it is a plain read.
    if (request.observe == 0u) return Method::kObserve;
    return request.observe == 1u ? Method::kCancelObserve : Method::kGet;
}

int format_of(const Message& request) {
    // A read says which format it wants, a write which format it brings. The result is `kNoFormat`
    // when the option is missing, and for a DELETE even when it is there.
    const auto& option = request.code == coap_kit::kGet ? request.accept : request.content_format;
    return option && request.code != coap_kit::kDelete ? *option : kNoFormat;
}

// Only the bootstrap server may speak of the root.
bool is_for_core(const CoapLayer& layer, const NetworkAddress& peer, const Message& request) {
    // The order counts: the context is known to be there before the last operand passes it on, and
    // the accounts are searched only for an empty path.
    return layer.callback != nullptr && layer.context != nullptr &&
           request.uri_path.size() <= kLongestPath && request.uri_query.size() <= kLongestQuery &&
           (!request.uri_path.empty() ||
            Lwm2mSecurity_IsBootstrapServer(layer.context, &peer.address));
}

void fill_response(Method method, const Response& result, Message* response) {
    // A view into the layer's answer buffer, as are the payload and location set from it below.
    // The response must be encoded before the next request is handled.
    const coap_kit::Bytes payload = result.buffer.first(result.length);
    response->no_response = result.code == kNoResponse;
    response->code = code_of(result.code);
    // A failure carries no Observe number, which tells the server that it has no observation. 205
    // is 69 and gets one; 404 is 132, not below 4.00 (128), and gets none.
    if (method == Method::kObserve && response->code < coap_kit::kBadRequest) {
        response->observe = result.sequence;
    }
    if (payload.empty()) return;
    if (kMethods[static_cast<int>(method)].code == coap_kit::kGet) {
        response->content_format = format_option(result.content_format);
    }
    // Bytes that come with another code are not sent as a payload. For a create they are the
    // location of what was made, and go into options instead.
    if (result.code == kContent) response->payload = payload;
    if (result.code == kCreated && method == Method::kPost) {
        std::tie(response->location_path, response->location_query) =
            split_query({reinterpret_cast<const char*>(payload.data()), payload.size()});
    }
}

// ---- Our own messages

TransactionPtr transaction_for(NetworkAddress& peer, const Message& message) {
    // Null means either no memory or a message that did not encode; callers treat both as not
    // sent.
    TransactionPtr transaction = make_transaction(peer, room_for(message));
    return transaction != nullptr && encode(*transaction, message) ? std::move(transaction)
                                                                   : nullptr;
}

// The path, query and payload are views into the request, so it must stay alive until the message
// is encoded. Each call uses up a message id.
Message message_of(CoapLayer& layer, const CoapRequest& request) {
    Message message{
        .code = kMethods[static_cast<int>(request.method)].code,
        .id = layer.next_id(),
        .token = coap_kit::Token(bytes_of_text(hw::random_bytes(kTokenSize))),
    };
    std::tie(message.uri_path, message.uri_query) =
        split_query(request.uri.substr(authority_of(request.uri).size()));
    if (message.code == coap_kit::kGet) {
        message.accept = format_option(request.content_format);
    } else if (message.code != coap_kit::kDelete && request.content_format != kNoFormat) {
        // The payload goes only with a format. A PUT or POST with `kNoFormat` leaves without its
        // body, and a DELETE carries neither.
        message.content_format = request.content_format;
        message.payload = request.payload;
    }
    return message;
}

}  // namespace

namespace lwm2m {

void register_coap_transport() {
    // Designated initializers have to follow the order in which the fields are declared. The
    // lambdas capture nothing, so they can stand in for plain functions.
    register_transport({
        .coap_Init = coap_Init,
        .coap_Destroy = coap_Destroy,
        .coap_SetAgentContext = coap_SetAgentContext,
        .coap_SetRequestCallback = coap_SetRequestCallback,
        .coap_RunOnce = coap_RunOnce,
        .coap_ClearTransactions = coap_ClearTransactions,
        .coap_SetCid = coap_SetCid,
        .coap_SendNotify = coap_SendNotify,
        .coap_IsNotifying = coap_IsNotifying,
        .coap_IsWaiting = coap_IsWaiting,
        .coap_IsResolving = [](const char* uri) { return NetworkAddress_IsResolving(uri); },
        .coap_ResolveUriAddress = coap_ResolveUriAddress,
        .coap_AddEndpointPath = coap_AddEndpointPath,
        .coap_RemoveEndpointPath = coap_RemoveEndpointPath,
        .coap_SetTraceLevel = coap_SetTraceLevel,
        .DtlsLevel_GetAlertCount = [] { return coap_GetDtlsAlertCount(nullptr); },
        .DtlsLevel_ResetAlertCount = [] { coap_ResetDtlsAlertCount(nullptr); },
        .DtlsLevel_FreeTaskSessions =
            [] {
                const CoapLayer* layer = own_layer();
                DtlsLevel_FreeTaskSessions(layer != nullptr ? layer->socket : nullptr);
            },
        .Lwm2mCore_FormatUriOfAddress = Lwm2mCore_FormatUriOfAddress,
        .Lwm2mCore_FormatAddressText = Lwm2mCore_FormatAddressText,
    });
}

void coap_HandleRequest(CoapLayer& layer, const NetworkAddress& peer, const Message& request,
                        Message* response) {
    // Set beforehand, so that a request refused on the next line is answered with 4.00 and never
    // reaches the core.
    response->code = coap_kit::kBadRequest;
    if (!is_for_core(layer, peer, request)) return;
    const Method method = method_of(request);
    // The core is given the separators that the message leaves out: "1/1/1" becomes "/1/1/1", and
    // a missing query becomes "?".
    const std::string path = '/' + std::string(request.uri_path);
    const std::string query = '?' + std::string(request.uri_query);
    AGENT_TRACE(LOG, kMethods[static_cast<int>(method)].trace, path.c_str());

    Address source;
    NetworkAddress_ToSockAddr(&peer, &source);
    // One buffer of the layer serves each answer in turn. The callback must have filled in the
    // result when it returns, as it is read right after.
    Response result{.buffer = layer.answer};
    layer.callback({method, layer.context, source, path, query, request.token.bytes(),
                    format_of(request), request.payload},
                   &result);
    AGENT_TRACE(LOG, "Coap Response code %d", result.code);
    fill_response(method, result, response);
}

void report_loss(CoapLayer& layer, const Transaction& notification) {
    // The id is the one `coap_SendNotify` answered, by which the core can tell which notification
    // was lost.
    Lwm2m_LoseNotification(layer.context, notification.id);
}

void report_answer(CoapLayer& layer, const Transaction& request, const Message* response) {
    if (layer.context == nullptr) return;
    // No answer came: the empty record has code 0, which no real response code turns into.
    if (response == nullptr) return request.callback(layer.context, request.short_server_id, {});
    // A Location-Path "rd/5a" is reported as "/rd/5a". This string is a local and the answer holds
    // only a view of it, so the callback has to copy what it wants to keep.
    const std::string path = response->location_path.empty()
                                 ? request.path.get()
                                 : '/' + std::string(response->location_path);
    // The code goes back to its decimal form, 68 to 204. A missing format is reported as 0, so the
    // callback cannot tell it from a format that is 0.
    request.callback(layer.context, request.short_server_id,
                     {decimal_of(response->code), path, response->content_format.value_or(0),
                      response->payload});
}

int coap_ResetObserveByMid(CoapLayer& layer, const NetworkAddress& peer, int message_id) {
    AGENT_TRACE(DEBUG, "RESET Observe by MID.");
    if (layer.context == nullptr) {
        AGENT_TRACE(ERROR, "RESET Observe by MID %d. Context Error", message_id);
        return kFailed;
    }
    // The peer's address goes along with the id, since ids are not unique among servers and a
    // reset from elsewhere must not end an observation. Any result but 0 is reported as `kFailed`.
    if (Lwm2m_ResetObserveByMid(layer.context, peer.address, message_id) == 0) return 0;
    AGENT_TRACE(ERROR, "RESET Observe by MID %d. Error", message_id);
    return kFailed;
}

}  // namespace lwm2m

// ---- The layer

CoapLayer* coap_Init(const char* address, int port, bool is_secure) {
    // The arguments of a second call are ignored: the layer keeps its first address, port and
    // security.
    if (CoapLayer* existing = own_layer()) return existing;
    SecretPtr<CoapLayer> layer = make_secret<CoapLayer>();  // a bootstrap brings keys
    if (layer == nullptr) {
        AGENT_TRACE(ERROR, "Failed to allocate CoAP context");
        return nullptr;
    }
    // A random start makes it unlikely that the ids after a restart repeat some that a server
    // still remembers, which it would drop as duplicates.
    layer->last_id = random_word();
    DtlsLevel_Init();
    const std::uint8_t type = NetworkSocket::kUdp | (is_secure ? NetworkSocket::kSecure : 0);
    layer->socket = NetworkSocket_Create(address, type, port);
    if (layer->socket == nullptr) {
        AGENT_TRACE(ERROR, "Failed to bind port: %d", port);
        return nullptr;
    }
    if (!NetworkSocket_StartListening(layer->socket)) {
        AGENT_TRACE(ERROR, "Failed to start listening");
        // Closed by hand, as in `coap_Destroy`, before the layer goes.
        NetworkSocket_Destroy(&layer->socket);
        return nullptr;
    }
    layer->socket->identify = identify_sender;
    // A bare pointer back to the layer, so the socket must be gone before the layer is freed.
    layer->socket->owner = layer.get();
    AGENT_TRACE(LOG, "Bind port: %d", port);
    // From here the caller owns the layer and ends it with `coap_Destroy`.
    return layer.release();
}

void coap_Destroy(CoapLayer* layer) {
    AGENT_TRACE(LOG, "coap_Destroy");
    if (layer == nullptr) return;
    // Taken from the client first, so that nothing called during the teardown finds a
    // half-destroyed layer through `own_layer`.
    if (own_layer() == layer) TarnStaticClient_SetCoapContext(nullptr);
    NetworkSocket_Destroy(&layer->socket);
    clear_transactions(*layer);
    FreeSecret()(layer);
}

// With a null context the layer stays up, but requests are answered with 4.00 and answers to our
// own requests are dropped.
void coap_SetAgentContext(CoapLayer* layer, Lwm2mCoreContext* context) {
    if (layer != nullptr) layer->context = context;
}

void coap_SetRequestCallback(CoapLayer* layer, RequestHandler callback) {
    if (layer != nullptr) layer->callback = callback;
}

bool coap_SetCid(int cid) {
    CoapLayer* layer = own_layer();
    return layer != nullptr && NetworkSocket_BindCid(layer->socket, cid);
}

int coap_RunOnce(int delay_ms) {
    CoapLayer* layer = own_layer();
    // Ends at the first call that finds nothing, or after 32 messages; the rest waits for the next
    // turn. `coap_receive` is called without a layer, too.
    for (int count = 0; count < kMostMessagesInATurn && coap_receive(layer);) ++count;
    // Comes after receiving, so that an acknowledgement which is already here stops a repeat that
    // would be due now.
    if (layer != nullptr) er_coap_expire_trans(*layer);
    return delay_ms;
}

bool coap_ClearTransactions() {
    CoapLayer* layer = own_layer();
    if (layer != nullptr) clear_transactions(*layer);
    return layer != nullptr;
}

// ---- Sending

bool coap_SendRequest(const CoapRequest& request) {
    CoapLayer* layer = own_layer();
    // A callback is required: a transaction that has one is what `coap_CancelRequests` takes for a
    // request.
    if (layer == nullptr || request.callback == nullptr) return false;
    const AddressPtr peer = peer_of_uri(*layer, request.uri, request.short_server_id);
    if (peer == nullptr) return false;
    AGENT_TRACE(LOG, "Coap request: %s", std::string(request.uri).c_str());

    const Message message = message_of(*layer, request);
    TransactionPtr transaction = transaction_for(*peer, message);
    // A copy, because the answer may come long after the caller's URI is gone; `report_answer`
    // falls back on it. The view has no terminator of its own, hence the string in between.
    m2mb::Ptr<char[]> path(brant_lwm2m_strdup(std::string(message.uri_path).c_str()));
    if (transaction == nullptr || path == nullptr) {
        AGENT_TRACE(ERROR, "coap_createCoapRequest fails - HEAP ERR. ");
        return false;
    }
    transaction->callback = request.callback;
    transaction->short_server_id = request.short_server_id;
    transaction->path = std::move(path);
    AGENT_TRACE(DEBUG, "Sending transaction [%d]: %p", message.id, transaction.get());
    // The transaction belongs to the layer's sending from here on, so it is filled in and traced
    // before this call.
    er_coap_send_trans(*layer, std::move(transaction));
    return true;
}

void coap_CancelRequests(int short_server_id) {
    CoapLayer* layer = own_layer();
    if (layer == nullptr) return;
    // The body frees the entry it stands on, so the iteration must not read that entry again
    // afterwards.
    for (Transaction& one : entries<Transaction>(layer->transactions)) {
        // Notifications have no callback set and are passed over.
        if (one.callback != nullptr && one.short_server_id == short_server_id) Destroy()(&one);
    }
}

int coap_SendNotify(const char* uri, std::span<const std::uint8_t> token, int content_format,
                    std::span<const std::uint8_t> payload, int sequence, bool is_confirmable) {
    CoapLayer* layer = own_layer();
    const AddressPtr peer = layer != nullptr && uri != nullptr ? peer_of_uri(*layer, uri) : nullptr;
    if (peer == nullptr) return 0;
    AGENT_TRACE(LOG, "Coap notify: %s", uri);

    // The last one is sent as 5.00 without an Observe number, which ends the observation at the
    // server.
    const bool is_last = sequence == kLastNotification;
    Message message{.type = is_confirmable ? coap_kit::kConfirmable : coap_kit::kNonConfirmable,
                    .code = is_last ? coap_kit::kInternalError : coap_kit::kContent,
                    .id = layer->next_id(),
                    .token = coap_kit::Token(token),
                    .content_format = format_option(content_format)};
    if (!is_last) message.observe = sequence;
    // As with requests, a payload is sent only when there is a format to describe it.
    if (message.content_format) message.payload = payload;
    if (message.payload.size() > kBlockSize) {
        std::string_view path = std::string_view(uri).substr(authority_of(uri).size());
        // The server will ask for the further blocks by a path without the leading '/', and
        // `content_of` must give the same sum for both.
        path.remove_prefix(path.starts_with('/'));
        Answered* const known = answered_of(*layer, peer->address);
        const Message request{.uri_path = path};
        // The server is still fetching an earlier content of this path, which this one would
        // replace halfway. Answering 0 leaves it to the core to try again.
        if (known != nullptr && known->answers.is_fetching(content_of(request), known->used_s))
            return 0;
        // The request made here has no Block2 option, so the first block of the usual size is cut,
        // and the whole is kept for the server's next reads if `known` is there.
        cut_block(known, request, &message);
    }
    TransactionPtr transaction = transaction_for(*peer, message);
    if (transaction == nullptr) return 0;
    transaction->is_notification = true;
    er_coap_send_trans(*layer, std::move(transaction));
    return message.id;
}

bool coap_IsNotifying(int message_id) {
    const CoapLayer* layer = own_layer();
    return layer != nullptr &&
           find_entry<Transaction>(layer->transactions, [=](const Transaction& one) {
               // Requests draw their ids from the same counter, so the id alone would not do.
               return one.is_notification && one.id == message_id;
           }) != nullptr;
}

bool coap_IsWaiting() {
    const CoapLayer* layer = own_layer();
    return NetworkAddress_IsResolvingAny() || (layer != nullptr && !layer->transactions.empty());
}

// ---- Peers

bool coap_ResolveUriAddress(const char* uri, Address* out) {
    // Turns away "" and "/", which name no host.
    if (uri == nullptr || out == nullptr || std::strlen(uri) <= 1) return false;
    AGENT_TRACE(LOG, "resolve address from Uri: %s", uri);
    NetworkAddress_ForgetName(uri);  // who asks here wants to know where the server is now
    const AddressPtr peer = NetworkAddress_Resolve(uri);
    NetworkAddress_ToSockAddr(peer.get(), out);
    return peer != nullptr;
}

void coap_CloseSessionByUri(const char* uri) {
    CoapLayer* layer = own_layer();
    if (layer == nullptr || uri == nullptr) return;
    DtlsLevel_CloseSession(peer_of_uri(*layer, uri).get(), layer->socket);
}

int coap_GetDtlsAlertCount(const NetworkAddress* peer) { return DtlsLevel_GetAlertCount(peer); }

int coap_ResetDtlsAlertCount(const NetworkAddress* peer) { return DtlsLevel_ResetAlertCount(peer); }
