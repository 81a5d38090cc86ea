#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <optional>
#include <utility>

#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"
#include "dataservices/netservice/socket/endpoint.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/fota/download/download.h"
#include "m2m/fota/download/protocols.h"
#include "m2m/fota/download/reception.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_http.c", TC_FOTA);

namespace fota {
namespace {

using Status = M2MB_FOTA_STATUS;
using Written = AreaWriter::Result;

constexpr std::uint32_t kStackSize = 32 * 1024;
constexpr std::uint32_t kQueueLength = 50;
constexpr std::uint32_t kRoomWaitMs = 10, kLookMs = 1000;
// A server that falls silent must not keep all other updates out.
constexpr std::uint32_t kUsualTimeoutMs = 300'000;
constexpr std::uint16_t kBodySize = 2048, kHeaderSize = 350;
constexpr std::uint8_t kConnectPolls = 120;  // a minute: the first packets may be lost
constexpr int kLookUps = 4;                  // of twelve seconds, so a minute as well
constexpr ip_addr kHostMask = 0xFFFFFFFF;
constexpr Status kGoOn = M2MB_FOTA_DOWNLOADED;  // of a step that has succeeded
constexpr std::uint32_t kPartialContent = 206, kNotTold = UINT32_MAX;

struct File {  // the server's, as far as it tells
    char version[80] = "";
    std::uint32_t size = 0;
};

// A call of the client's callback; its bytes lie behind it. The queue holds pointers, and null for
// one that found no memory.
struct Piece {
    int state;
    std::uint32_t code;
    std::uint32_t length;
    File file = {};                  // in the first of a response, as the next
    std::uint32_t begin = kNotTold;  // where it begins in the file

    std::uint8_t* bytes() { return reinterpret_cast<std::uint8_t*>(this + 1); }
};

struct {
    M2MB_OS_Q_T* queue = nullptr;
    bool is_receiving = false;
    File file;  // whose bytes have come
} g;

struct Session {
    const M2MB_FOTA_HTTP_T& where;
    Reception& reception;
    sock::Address server{};
    char interface[24] = "";
    bool has_own_route = false;
    std::optional<dxi_net_ipv4_route> replaced_route{};  // the table has one place for the server
    ssl_obj_hndl tls = 0;
    ssl_config tls_config{};
    httpc_sess client = 0;
};

std::uint32_t patience_of(const M2MB_FOTA_HTTP_T& where) {
    return where.timeout_ms != 0 ? where.timeout_ms : kUsualTimeoutMs;
}

// ---- In the HTTP client's task

bool is_queue_empty() {
    std::uint32_t count = 0;
    m2mb_os_q_getItem(g.queue, M2MB_OS_Q_SEL_CMD_QUEUED, &count, sizeof count);
    return count == 0;
}

// The pieces that wait may be what fills the heap.
m2mb::Ptr<Piece> make_piece(const Piece& head, const char* data) {
    for (;;) {
        const bool can_get_no_better = !g.is_receiving || is_queue_empty();
        m2mb::Ptr<Piece> piece(static_cast<Piece*>(m2mb_os_malloc(sizeof head + head.length)));
        if (piece != nullptr) {
            *piece = head;
            std::copy_n(data, head.length, piece->bytes());
        }
        if (piece != nullptr || can_get_no_better) return piece;
        sleep_for(kRoomWaitMs);
    }
}

std::string_view field_in(std::string_view header, std::string_view name) {
    const auto lower = [](unsigned char letter) { return std::tolower(letter); };
    const auto found = std::ranges::search(header, name, {}, lower);
    std::string_view value(found.end(), header.end());
    value = value.substr(0, value.find('\r'));
    return value.substr(std::min(value.find_first_not_of(' '), value.size()));
}

// As `If-Range` takes it: a strong tag, or a date. Empty: none is told.
std::string_view version_in(std::string_view header) {
    const std::string_view tag = field_in(header, "\r\netag:");
    const bool is_usable = tag.starts_with('"') && tag.size() < sizeof File::version;
    return is_usable ? tag : field_in(header, "\r\nlast-modified:");
}

// A cache may send less of a file than was asked for, or another part. The header ends with a zero.
void read_range(std::string_view header, Piece& piece) {
    if (piece.code == kPartialContent) {
        std::sscanf(field_in(header, "\r\ncontent-range:").data(), "bytes %u-%*u/%u", &piece.begin,
                    &piece.file.size);
    } else {
        std::sscanf(field_in(header, "\r\ncontent-length:").data(), "%u", &piece.file.size);
    }
}

// Called with the HTTP client's lock, which the download's end needs: so it waits for room only
// while the download goes on.
void m2mb_fota_http_client_cb(void*, int state, const httpc_response* response) {
    if (response == nullptr) TRACE(ERROR, "FotaHttpTask : http_resp is NULL");
    const std::uint32_t code = response != nullptr ? response->status : 0;
    const std::uint32_t length = code >= 200 && code <= 206 ? response->length : 0;
    TRACE(DEBUG, "FotaHttpTask : SENDING MESSAGE (http resp %ld, size %ld)", long(code),
          long(length));
    Piece head{state, code, length};
    if (response != nullptr && response->header != nullptr) {
        const std::string_view header(response->header, response->header_length);
        version_in(header).copy(head.file.version, sizeof head.file.version - 1);
        read_range(header, head);
    }
    m2mb::Ptr<Piece> piece = make_piece(head, length != 0 ? response->data : nullptr);
    const Piece* const message = piece.get();
    M2MB_OS_RESULT_E result = M2MB_OS_WAIT_ABORTED;
    while (g.is_receiving && result != M2MB_OS_SUCCESS) {
        result = m2mb_os_q_tx(g.queue, &message, m2mb_os_ms2ticks(kRoomWaitMs), 0);
    }
    if (result == M2MB_OS_SUCCESS) return static_cast<void>(piece.release());
    TRACE(ERROR, "Send message to FotaHttpTask queue failed; error %d. MSG Len %d", int(result),
          int(length));
}

// ---- The connection

Status m2mb_fota_http_resolve_addr(Session& session) {
    const M2MB_FOTA_HTTP_T& where = session.where;
    if (!has_end(where.host) || where.host[0] == '\0') return M2MB_FOTA_BAD_ADDRESS;
    for (int tries = 1;; ++tries) {
        dxi_ip_address found{};
        const int result = m2mb_socket_find_host(where.host, where.cid, found);
        if (result == 0) {
            session.server = {found.family == sock::kInet6 ? sock::kInet6 : sock::kInet};
            std::ranges::copy_n(found.address, session.server.used().size(),
                                session.server.bytes.begin());
            return kGoOn;
        }
        TRACE(ERROR, "Can't resolve address");
        // There is no context, or it lacks the address's family: that is right on other networks.
        if (result > 0) return M2MB_FOTA_NO_PACKAGE;
        if (tries == kLookUps) {
            return result == dns::kTimeout ? M2MB_FOTA_NO_PACKAGE : M2MB_FOTA_BAD_ADDRESS;
        }
        sleep_for(kRetryDelayMs);
    }
}

struct AddressText {
    explicit AddressText(ip_addr address) {
        m2mb_socket_bsd_inet_ntop(M2MB_SOCKET_INET, &address, text, sizeof text);
    }
    char text[20] = "";
};

void log_routes(const dxi_net_ipv4_routes& routes) {
    if (routes.count == 0) {
        TRACE(LOG, "No Destination based route present");
        return;
    }
    TRACE(LOG, " Interface         Destination         SubnetMask         Next Hop \n");
    for (const dxi_net_ipv4_route& route : std::span(routes.entries, routes.count)) {
        TRACE(LOG, " %-17s %-19s %-18s %s", route.name, AddressText(route.destination).text,
              AddressText(route.mask).text, AddressText(route.gateway).text);
    }
}

dxi_net_ipv4_routes list_routes() {
    dxi_net_ipv4_routes routes{};
    dxi_Net_IPv4_Route(nullptr, kDxiRouteList, nullptr, nullptr, nullptr, &routes);
    return routes;
}

int change_route6(const Session& session, std::uint32_t operation) {
    const dxi_net_ipv6_route route{session.server.six(), {}, 128, {}, {}};
    return dxi_Net_IPv6_Route(session.interface, operation, &route, nullptr);
}

// So the connection goes over the context that was named, whichever is the default.
int m2mb_fota_http_set_route(Session& session) {
    if (m2mb_pdp_get_iface_name(session.where.cid, session.interface, sizeof session.interface) !=
        0) {
        return -1;
    }
    if (session.server.family == sock::kInet6) {
        session.has_own_route = true;
        return change_route6(session, kDxiRouteAdd);
    }
    const ip_addr server = session.server.four();
    ip_addr own, mask, gateway = 0;
    if (dxi_Net_IPv4_Config(session.interface, kDxiNetGet, &own, &mask, &gateway) != 0) return -1;
    const dxi_net_ipv4_routes before = list_routes();
    const auto* const end = before.entries + before.count;
    const auto* const known = std::find_if(before.entries, end, [&](auto& route) {
        return route.destination == server && route.mask == kHostMask;
    });
    if (known == end || std::strcmp(known->name, session.interface) != 0) {
        const int result = dxi_Net_IPv4_Route(session.interface, kDxiRouteAdd, &server, &kHostMask,
                                              &gateway, nullptr);
        if (result != 0) return result;
        session.has_own_route = true;
        if (known != end) session.replaced_route = *known;
    }
    log_routes(list_routes());
    return 0;
}

bool make_client(Session& session) {
    if (session.where.use_tls) {
        session.tls = dxi_Net_SSL_Obj_New(ssl::kClient);
        if (session.tls == 0) {
            TRACE(ERROR, "ERROR: Unable to create SSL context");
            return false;
        }
        if (!m2mb_fota_http_set_ssl_config(session.where, session.tls, session.tls_config)) {
            return false;
        }
    }
    session.client =
        dxi_Net_HTTPc_New_sess(patience_of(session.where), session.tls, m2mb_fota_http_client_cb,
                               nullptr, kBodySize, kHeaderSize);
    if (session.client == 0) TRACE(ERROR, "No available http client session");
    httpc_config config{};
    config.connect_polls = kConnectPolls;
    return session.client != 0 && dxi_Net_HTTPc_Configure(session.client, &config) == httpc::kOk;
}

bool m2mb_fota_http_connect(Session& session) {
    if (const int failed = m2mb_fota_http_set_route(session)) {
        TRACE(ERROR, "Set Route Command UnSuccessful");
        TRACE(ERROR, "http set route %d", failed);
        return false;
    }
    if (session.tls != 0) {
        const int result = dxi_Net_HTTPc_Configure_SSL(session.client, &session.tls_config);
        TRACE(LOG, "http configure SSL %d", result);
        if (result != httpc::kOk) return false;
    }
    const M2MB_FOTA_HTTP_T& where = session.where;
    if (const int failed =
            dxi_Net_HTTPc_Connect_Address(session.client, where.host, where.port, session.server)) {
        TRACE(ERROR, "http client connect failed %d", failed);
        return false;
    }
    TRACE(LOG, "http client connect success");
    return true;
}

Status m2mb_fota_http_request(const Session& session) {
    if (!has_end(session.where.path) || session.where.path[0] == '\0') {
        TRACE(ERROR, "Missing <url>");
        return M2MB_FOTA_BAD_ADDRESS;
    }
    // Not every package has digests of all its bytes, so they must be of one file.
    const std::uint32_t total = session.reception.total();
    if (total != 0 && g.file.version[0] != '\0' &&
        dxi_Net_HTTPc_Add_Header_Field(session.client, "If-Range", g.file.version) == httpc::kOk) {
        char rest[24];
        std::snprintf(rest, sizeof rest, "bytes=%u-", static_cast<unsigned>(total));
        // The client leaves out its usual fields then. Some firewalls want to know the client
        // and what it takes, and a cache may have an old package.
        for (const auto& [name, value] : {std::pair{"Range", static_cast<const char*>(rest)},
                                          {"User-Agent", "UVK Client"},
                                          {"Accept", "*/*"},
                                          {"Cache-control", "no-cache"}}) {
            dxi_Net_HTTPc_Add_Header_Field(session.client, name, value);
        }
    }
    const int result = dxi_Net_HTTPc_Request(session.client, httpc::kGet, session.where.path);
    return result == httpc::kOk ? kGoOn : M2MB_FOTA_NO_PACKAGE;
}

Status m2mb_fota_http_connection(Session& session) {
    if (session.where.cid == 0) {
        TRACE(ERROR, "WRONG CID %d", session.where.cid);
        return M2MB_FOTA_NO_PACKAGE;
    }
    if (const Status failed = m2mb_fota_http_resolve_addr(session)) return failed;
    if (!make_client(session) || !m2mb_fota_http_connect(session)) return M2MB_FOTA_NO_PACKAGE;
    return m2mb_fota_http_request(session);
}

// ---- The body

Status status_of_error(int state) {
    TRACE(ERROR, "HTTP Client Receive error: %lX,%ld", long(state), long(state));
    constexpr int kBrokenOff[] = {httpc::kSocketError, -2, httpc::kTimedOut, httpc::kClosed};
    if (state == httpc::kNoMemory) return M2MB_FOTA_NOT_STORED;
    return std::ranges::count(kBrokenOff, state) != 0 ? M2MB_FOTA_BROKEN_OFF
                                                      : M2MB_FOTA_CLIENT_FAILED;
}

bool m2mb_fota_http_write_partition(Session& session, Piece& piece) {
    const Written result = session.reception.take({piece.bytes(), piece.length});
    if (result == Written::kNotErased) TRACE(ERROR, "Error in block unlock %d", m2mb::kFailed);
    if (result == Written::kNotWritten) TRACE(ERROR, "Error in block write %d", m2mb::kFailed);
    return result == Written::kDone;
}

Status m2mb_fota_http_write_last_block(Session& session) {
    if (session.reception.finish() != Written::kDone) {
        TRACE(ERROR, "Error in data write %d", m2mb::kFailed);
        return M2MB_FOTA_NOT_STORED;
    }
    TRACE(LOG, "=> end of http GET: total size %d\n", int(session.reception.total()));
    return M2MB_FOTA_DOWNLOADED;
}

// Many servers send the rest without a look at `If-Range`, or give all files the same date. A tag
// is compared with a tag only: an answer with a part of the file may leave either of them out.
bool is_other(const File& file) {
    const std::string_view version = file.version, known = g.file.version;
    const bool has_both_sizes = file.size != 0 && g.file.size != 0;
    return (has_both_sizes && file.size != g.file.size) ||
           (!version.empty() && version.starts_with('"') == known.starts_with('"') &&
            version != known);
}

// There are firewalls that let no request for a part pass.
bool refuses_rest(std::uint32_t code) {
    constexpr std::uint32_t kForNow[] = {404, 408, 429};  // missing, too slow, too many requests
    return code / 100 == 4 && std::ranges::count(kForNow, code) == 0;
}

// Replaces a piece by the server's next one, unless there is a reason why none comes.
Status await_piece(const Reception& reception, m2mb::Ptr<Piece>& piece) {
    piece.reset();  // the next one may need its room
    Piece* message = nullptr;
    std::uint32_t silence_ms = 0;
    while (m2mb_os_q_rx(g.queue, &message, m2mb_os_ms2ticks(kLookMs)) != M2MB_OS_SUCCESS) {
        silence_ms += kLookMs;
        const bool is_lost = reception.total() != 0 && silence_ms >= kLongestSilenceMs;
        if (is_lost || !reception.has_context()) return M2MB_FOTA_BROKEN_OFF;
    }
    piece.reset(message);
    const int state = piece != nullptr ? piece->state : httpc::kNoMemory;
    return state < 0 ? status_of_error(state) : kGoOn;
}

// With its first piece: whether an answer goes on where the last one has ended, or begins anew.
Status begin_answer(Reception& reception, const Piece& piece) {
    constexpr std::uint32_t kOk = 200;
    const bool is_part = piece.code == kPartialContent;
    const bool is_elsewhere = piece.begin != kNotTold && piece.begin != reception.total();
    const bool is_of_other = is_part && (is_elsewhere || is_other(piece.file));
    if (reception.total() != 0 && (!is_part || is_of_other)) {
        // The server takes no ranges, or has another package by now.
        if (is_of_other || piece.code == kOk || refuses_rest(piece.code)) reception.begin_again();
        if (piece.code != kOk) return M2MB_FOTA_NO_PACKAGE;
    }
    if (!is_part) g.file = piece.file;
    g.file.size = std::max(g.file.size, piece.file.size);
    return kGoOn;
}

Status receive(Session& session) {
    const Reception& reception = session.reception;
    m2mb::Ptr<Piece> piece;
    bool has_begun = false;
    do {
        if (const Status failed = await_piece(reception, piece)) return failed;
        if (!std::exchange(has_begun, true)) {
            if (const Status refused = begin_answer(session.reception, *piece)) return refused;
        }
        if (!m2mb_fota_http_write_partition(session, *piece)) return M2MB_FOTA_NOT_STORED;
        TRACE(DEBUG, "STATE: %ld, CURR LEN: %ld, TOTAL LEN: %ld\n\n", long(piece->state),
              long(piece->length), long(reception.total()));
    } while (piece->state != httpc::kComplete);
    if (reception.total() == 0) return M2MB_FOTA_NO_PACKAGE;
    const bool is_part = piece->code == kPartialContent;
    if (is_part && reception.total() < g.file.size) return M2MB_FOTA_BROKEN_OFF;
    return m2mb_fota_http_write_last_block(session);
}

void m2mb_fota_http_disconnect(const Session& session) {
    g.is_receiving = false;  // first: the callback may wait for room, with the client locked
    if (session.client != 0) dxi_Net_HTTPc_Disconnect(session.client);
}

// When somebody else has taken the place meanwhile, it stays his.
void give_route_back(const Session& session) {
    if (!session.has_own_route) return;
    if (session.server.family == sock::kInet6) {
        change_route6(session, kDxiRouteDelete);
        return;
    }
    const ip_addr server = session.server.four();
    if (dxi_Net_IPv4_Route(session.interface, kDxiRouteDelete, &server, &kHostMask, nullptr,
                           nullptr) != 0) {
        return;
    }
    if (const auto& route = session.replaced_route) {
        dxi_Net_IPv4_Route(route->name, kDxiRouteAdd, &route->destination, &route->mask,
                           &route->gateway, nullptr);
    }
}

void m2mb_fota_http_free_session(const Session& session) {
    if (session.client != 0) dxi_Net_HTTPc_Free_sess(session.client);
    if (session.tls != 0) dxi_Net_SSL_Obj_Free(session.tls);
    give_route_back(session);
    for (Piece* left; m2mb_os_q_rx(g.queue, &left, M2MB_OS_NO_WAIT) == M2MB_OS_SUCCESS;) {
        if (left != nullptr) m2mb_os_free(left);
    }
}

Status visit_server(const M2MB_FOTA_HTTP_T& where, Reception& reception) {
    Session session{where, reception};
    g.is_receiving = true;
    Status status = m2mb_fota_http_connection(session);
    if (status == kGoOn) status = receive(session);
    m2mb_fota_http_disconnect(session);
    m2mb_fota_http_free_session(session);
    return status;
}

Status download(const M2MB_FOTA_HTTP_T& where) {
    Reception reception(where.cid, patience_of(where));
    sleep_for(kStartDelayMs);
    Status status;
    do status = visit_server(where, reception);
    while (reception.goes_on(status));
    return reception.outcome(status, M2MB_FOTA_BROKEN_OFF);
}

void m2mb_fota_http_close_session(Status status) {
    TRACE(LOG, "m2mb_fota_http_close_session result: %d", status);
    end_download(M2MB_FOTA_HTTP_ENDED, status);
}

void m2mb_fota_http_task(void* parameters) {
    m2mb_fota_http_close_session(download(*static_cast<const M2MB_FOTA_HTTP_T*>(parameters)));
}

bool m2mb_fota_http_task_queue_init() {
    if (const int failed = dxi_Net_HTTPc_Start()) {
        TRACE(ERROR, "HTTP Client already started, error %d\r\n", failed);
    }
    if (g.queue == nullptr) {
        g.queue = m2mb::make_queue("FotaHttpTaskQueue", 1, kQueueLength * sizeof(Piece*));
    }
    if (g.queue == nullptr) {
        TRACE(ERROR, "FotaHttpTask : Queue init failed; error %d", M2MB_OS_NO_MEMORY);
        return false;
    }
    if (Partition(kPackageArea).ok()) return true;
    TRACE(ERROR, "Error %d in m2mb_fota_base_partition_info_get_extended", m2mb::kFailed);
    return false;
}

}  // namespace

int m2mb_fota_http_start(const Download& download, M2MB_OS_TASK_T** slot) {
    if (!m2mb_fota_http_task_queue_init()) return m2mb::kFailed;
    *slot = m2mb::make_task("ChFotaHttp_Task", kDownloadPriority, kStackSize, m2mb_fota_http_task,
                            const_cast<M2MB_FOTA_HTTP_T*>(&download.http));
    if (*slot == nullptr) return m2mb::kFailed;
    TRACE(LOG, "FotaHttpTask : creation OK");
    TRACE(LOG, "HTTP MODULE Client start OK");
    return m2mb::kDone;
}

}  // namespace fota

void m2mb_fota_http_stop() {
    if (const int failed = dxi_Net_HTTPc_Stop())
        TRACE(ERROR, "HTTP Client stop failed %d\r\n", failed);
}
