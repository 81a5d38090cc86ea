// HTTP/1.1 as the firmware's services and customers' modules use it: four sessions, each with one
// request at a time.
//
//     const httpc_sess web = dxi_Net_HTTPc_New_sess(10000, 0, on_response, nullptr, 256, 256);
//     dxi_Net_HTTPc_Connect(web, "web.test", 80);
//     dxi_Net_HTTPc_Request(web, httpc::kGet, "/a");   // then `on_response`, piece by piece
//
// The calls run in the caller's task and answer an `httpc::Result`; -1 also for a null pointer.
// Names are resolved as by `dxi_Net_DNSc_Reshost` of dns/dxi_dns.h.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "dataservices/netservice/client/socket_option.h"
#include "dataservices/netservice/ssl/ssl.h"

enum : std::uint32_t {
    kDxiHttpStart = dxi::kHttpIds.first,
    kDxiHttpStop,
    kDxiHttpNewSession,
    kDxiHttpFreeSession,
    kDxiHttpConnect,
    kDxiHttpDisconnect,
    kDxiHttpRequest,
    kDxiHttpSetBody,
    kDxiHttpSetParam,
    kDxiHttpAddHeaderField,
    kDxiHttpClearHeader,
    kDxiHttpConfigureSsl,
    kDxiHttpProxyConnect,
    kDxiHttpConfigure,
};
static_assert(kDxiHttpConfigure == 66280);

namespace sock {
struct Address;
}

using httpc_sess = std::uint32_t;  // random; 0 is none

namespace httpc {

enum Command : std::uint8_t { kGet = 1, kPost = 2, kPut = 3, kPatch = 4, kHead = 5, kConnect = 6 };

enum Result : int {
    kOk = 0,
    kFailed = -1,  // or no memory
    kStaleHandle = -2,
    kNotConnected = -3,  // or the connect has failed
    kSendFailed = -4,
    kNoRoom = -5,  // for the request
    kBusy = -6,
    kBadArgument = -7,
    kTlsFailed = -8,
    kNoSocket = -9,
    kTlsRefused = -10,  // its configuration
};

// Every state but `kMore` ends the response; a negative one also disconnects the session.
enum State : int {
    kMore = 1,
    kComplete = 0,
    kSocketError = -1,
    kNoMemory = -3,  // in a module's pool
    kTimedOut = -4,
    kBadStatus = -5,
    kHeaderTooLarge = -6,
    kMalformed = -7,  // a chunk's size, or the content length
    kClosed = -8,     // by the server, before the end; the next request connects again
};

inline constexpr std::uint32_t kLargestPiece = 8349;  // and the largest header

}  // namespace httpc

// It and what it points to are good until the callback returns.
struct httpc_response {
    std::uint32_t length;
    std::uint32_t status;
    const char* data;
    const char* header;  // only in the first call for a response
    std::uint32_t header_length;
};
static_assert(sizeof(httpc_response) == 20);

// The firmware's runs in the task "httpc" with the client locked: it makes no call for its own
// session. A module's runs in its callback thread, and gets a copy in the pool that the module has
// offered for the session as `net::kRegionHttp` (m2m/sdk/library/region.h).
using httpc_callback = void (*)(void* argument, int state, const httpc_response* response);

// 0 keeps a default.
struct httpc_config {
    std::uint16_t family;  // 2 or 3; else IPv4 is tried first, then IPv6
    std::uint32_t option_count;
    const net_socket_option* options;  // copied, with their values
    std::uint16_t chunk_bytes;         // of a request: 2000
    std::uint16_t chunk_delay_ms;      // 400
    std::uint8_t send_retries;         // 10
    std::uint8_t connect_polls;        // 15
    std::uint32_t connect_poll_ms;     // 500
};
static_assert(sizeof(httpc_config) == 24);

// The client is started with the stack; starting it again gives 0. A stop frees every session. A
// module's stop frees its own, and leaves the client running for the others.
int dxi_Net_HTTPc_Start();
int dxi_Net_HTTPc_Stop();

// The time-out, 0 (none) or at least 3000 ms, ends a response after so long a silence. Once a part
// of the request has arrived, the time in which the rest leaves does not count, unless it stands
// still for a minute. With a TLS object, which stays the caller's, the server is asked for TLS. The
// sizes are those of a request's body and fields. 0 on failure.
httpc_sess dxi_Net_HTTPc_New_sess(std::uint32_t timeout_ms, ssl_obj_hndl object,
                                  httpc_callback callback, void* argument, std::uint16_t body_size,
                                  std::uint16_t header_size);
int dxi_Net_HTTPc_Free_sess(httpc_sess session);

int dxi_Net_HTTPc_Configure(httpc_sess session, const httpc_config* config);
// Unless it names somebody else, the server is asked for the host, and a certificate that is
// checked against a CA list must name that, also when it is an address.
int dxi_Net_HTTPc_Configure_SSL(httpc_sess session, const ssl_config* config);

int dxi_Net_HTTPc_Connect(httpc_sess session, const char* host, std::uint16_t port);  // 0 is 80
// For the firmware, when it has looked up the host itself.
int dxi_Net_HTTPc_Connect_Address(httpc_sess session, const char* host, std::uint16_t port,
                                  const sock::Address& address);
// Twice: for the proxy, then for the server. A secure one has a TLS object, and between the two a
// request `kConnect` for "host[:port]" and its answer. A plain one takes whole URLs.
int dxi_Net_HTTPc_Proxy_Connect(httpc_sess session, const char* host, std::uint16_t port,
                                std::uint8_t secure);
// After it no callback begins before the next request; a module's may still be running.
int dxi_Net_HTTPc_Disconnect(httpc_sess session);

// These prepare the next request only, also while an answer is awaited. After one that was refused,
// ask again with the same, or prepare it anew. Parameters are encoded into the body, cut at its
// end; the body of a GET is its query. Without fields of the caller's, a usual set is sent.
int dxi_Net_HTTPc_Set_Body(httpc_sess session, const void* data, std::uint32_t length);
int dxi_Net_HTTPc_Set_Param(httpc_sess session, const char* key, const char* value);
int dxi_Net_HTTPc_Add_Header_Field(httpc_sess session, const char* name, const char* value);
int dxi_Net_HTTPc_Clear_Header(httpc_sess session);

// Returns when it is sent, or when the server has answered and takes no more of it. A connection
// that the server has closed is made again first.
int dxi_Net_HTTPc_Request(httpc_sess session, std::uint8_t command, const char* url);
