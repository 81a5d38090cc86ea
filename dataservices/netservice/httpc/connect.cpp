// A session's connection: to a server or a proxy, with or without TLS.
#include "core/kernel/dxi/waits.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/httpc/inner.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/socket/transport.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

using namespace httpc;

namespace {

// Taken for port 0 also when the session has a TLS object, so a caller who wants 443 has to name
// it.
constexpr std::uint16_t kUsualPort = 80;

// Shorter than the field, so that the terminating zero fits too. A line end is refused because the
// host is written into the request's header, where it would begin a new line.
bool is_host(const char* host) {
    return std::strlen(host) < sizeof(Session::host) && !has_line_end(host);
}

// Copies without a check of the length, so `is_host` must have passed first. Without an address it
// clears one from an earlier connect, and the host is looked up again.
void set_server(Session& session, const char* host, std::uint16_t port,
                std::optional<sock::Address> address = std::nullopt) {
    std::strcpy(session.host, host);
    session.address = address;
    session.port = port != 0 ? port : kUsualPort;
}

int refuse_as_busy(const Session& session) {
    MSG(kMsgError, "HTTP session[%d] - state[%u], flags[0x%x] socket[%d] already busy\n",
        session.index, session.phase, session.flags(), session.stream.socket);
    return kBusy;
}

// Tries the cheapest source first: an address the caller has given, then the host read as an IPv4
// or IPv6 address, and a name server last. `inet_pton` answers 0 for success here, unlike the
// POSIX function.
int httpc_resolve_host(const Session& session, sock::Address& address) {
    if (session.address) {
        address = *session.address;
        return kOk;
    }
    if (ip_addr four; net::inet_pton(net::kIpv4, session.host, &four) == 0) {
        MSG(kMsgLow, "HTTP session[%d] - IPv4 addr:%d\n", session.index, four);
        address = sock::Address::v4(four);
        return kOk;
    }
    if (ip6_addr six; net::inet_pton(net::kIpv6, session.host, &six) == 0) {
        MSG_TEXT(kMsgLow, "HTTP session[%d] - IPv6 addr:%s\n", session.index, session.host);
        address = sock::Address::v6(six);
        return kOk;
    }
    MSG_TEXT(kMsgLow, "HTTP session[%d] - Host name:%s\n", session.index, session.host);
    const std::uint16_t wanted = session.config.family;
    // Any value but the two families, such as the default 0, leaves both open, and the loop's
    // order then puts IPv4 first.
    const bool takes_either = wanted != sock::kInet && wanted != sock::kInet6;
    for (const sock::Family family : {sock::kInet, sock::kInet6}) {
        if (!takes_either && family != wanted) continue;
        dxi_ip_address found{family, 0, {}};
        if (dxi_Net_DNSc_Reshost(session.host, &found) != 0) continue;
        // The family goes in first, because `used()` is asked right after how many bytes to copy.
        address = {family};
        std::copy_n(found.address, address.used().size(), address.bytes.begin());
        // Taken after the lookup, so that the lock is not held while a name server is awaited.
        const net::Locked lock;
        // An address counts only if the module has a source address to reach it from. On a network
        // with IPv6 alone, a name with both kinds fails here for IPv4, and the next turn takes its
        // IPv6 address.
        if (sock::source_for(nullptr, address)) return kOk;
    }
    return kNotConnected;
}

// On failure the socket may be left open; `connect_socket` closes it through `disconnect`. The
// options are applied before the connect, and the first one that fails ends the attempt with its
// own error.
int open_socket(Session& session, const sock::Address& address) {
    const int index = session.index;
    client::Stream& stream = session.stream;
    MSG(kMsgLow, "HTTP session[%d] - invalid socket desriptor (creating one)\n", index);
    if (!stream.open(address.family)) {
        MSG(kMsgError, "HTTP session[%d] - creating socket failed[%d]\n", index, stream.socket);
        return kNoSocket;
    }
    MSG(kMsgLow, "HTTP session[%d] - socket desriptor[%d]\n", index, stream.socket);
    if (address.family == sock::kInet) {
        MSG(kMsgLow, "HTTP session[%d] - address[%u], port[%u]\n", index, address.four(),
            session.port);
    } else {
        MSG_TEXT(kMsgLow, "HTTP session[%d] - address[%s], port[%u]\n", index,
                 net::Ip6Text(address.six()).text, session.port);
    }
    for (const auto& option : session.options.entries()) {
        if (const int failed = option.apply(stream.socket)) {
            MSG(kMsgError, "HTTP session[%d] - setting socket option[%d] failed with error[%d]\n",
                index, option.name, failed);
            return failed;
        }
    }
    // The polling in `httpc_sock_connect` rests on this: a blocking socket would hold the caller
    // inside the first connect.
    const int failed = stream.set_non_blocking();
    if (failed != 0) {
        MSG(kMsgError,
            "HTTP session[%d] - setting non-blocking socket option failed with error[%d]\n", index,
            failed);
    }
    return failed;
}

int httpc_sock_connect(Session& session) {
    sock::Endpoint server{.address = {}, .port = session.port};
    if (const int failed = httpc_resolve_host(session, server.address)) {
        MSG(kMsgError, "HTTP session[%d] - resolving host name failed[%d]\n", session.index,
            failed);
        return failed;
    }
    if (const int failed = open_socket(session, server.address)) return failed;

    int error = session.stream.connect(server);
    // Asks again by repeating the connect until the result is no longer "in progress". With the
    // defaults, 15 polls of 500 ms, that is up to 16 calls over 7.5 s. A pause that returns false
    // ends the wait early, and an attempt still in progress at the end counts as failed.
    for (unsigned polls = session.config.connect_polls;
         error == sock::kInProgress && polls != 0 && dxi::pause_ms(session.config.connect_poll_ms);
         --polls) {
        error = session.stream.connect(server);
    }
    if (error == 0) return kOk;
    MSG(kMsgError, "HTTP session[%d] - connection request failed with sock_err[%d]\n",
        session.index, error);
    return kNotConnected;
}

// Runs the handshake on a socket that is already connected. The host expected is `session.host`,
// which for a tunnel is by now the server behind the proxy. On failure it leaves the TLS
// connection in the stream, and the callers `connect` and `secure_tunnel` clean up by
// disconnecting.
int httpc_ssl_connect(Session& session) {
    client::Stream& stream = session.stream;
    stream.tls = dxi_Net_SSL_Con_New(session.tls_object, ssl::kTls);
    if (const int failed = dxi_Net_SSL_Fd_Set(stream.tls, stream.socket)) {
        MSG(kMsgError, "HTTP session[%d] - creating SSL connection failed[%d]\n", session.index,
            failed);
        return kTlsFailed;
    }
    // Bound once more: the socket's buffer is sized for the fragments that are configured.
    if (dxi_Net_SSL_Configure(stream.tls, &session.tls_config.get()) != ssl::kOk ||
        dxi_Net_SSL_Expect_Host(stream.tls, session.host) != ssl::kOk ||
        dxi_Net_SSL_Fd_Set(stream.tls, stream.socket) != ssl::kOk) {
        return kTlsRefused;
    }
    if (const int result = dxi_Net_SSL_Connect(stream.tls); result != ssl::kAccepted) {
        MSG(kMsgError, "HTTP session[%d] - connecting to SSL server failed[%d]\n", session.index,
            result);
        return kTlsFailed;
    }
    MSG(kMsgHigh, "HTTP session[%d] - connected to SSL server...\n", session.index);
    return kOk;
}

// The common first step for servers and proxies. `reconnects` is cleared before the attempt, so
// that after a failure `disconnect` also forgets the host, the port and what was prepared, and the
// session is idle again.
int connect_socket(Session& session) {
    session.phase = Session::kConnecting;
    session.reconnects = false;
    const int failed = httpc_sock_connect(session);
    if (failed == kOk) return kOk;
    MSG(kMsgError, "HTTP session[%d] - Socket connect request failed[%d]\n", session.index, failed);
    disconnect(session);
    return failed;
}

int connect_to(httpc_sess handle, const char* host, std::uint16_t port,
               std::optional<sock::Address> address) {
    return with_session(handle, [=](Session& session) -> int {
        if (!is_host(host)) return kBadArgument;
        // Checked before `set_server`, so a refused call leaves the host and port of the present
        // connection as they are.
        if (session.phase != Session::kIdle) return refuse_as_busy(session);
        set_server(session, host, port, address);
        return connect(session);
    });
}

// Leaves the phase at `kConnecting`: that is how `httpc_proxy_connect` knows its second call. TLS
// does not start yet, as the request to the proxy must go in clear.
int connect_to_proxy(Session& session, bool secure) {
    if (const int failed = connect_socket(session)) return failed;
    MSG(kMsgHigh, "HTTP session[%d] - Socket connect request successful with proxy\n",
        session.index);
    session.proxy = secure ? Session::Proxy::kSecure : Session::Proxy::kPlain;
    return kOk;
}

// The second half of a secure proxy connect: TLS with the server, over the socket that leads to
// the proxy.
int secure_tunnel(Session& session) {
    MSG(kMsgHigh, "HTTP session[%d] - Performing secure connection via the HTTP PROXY server\n",
        session.index);
    if (const int failed = httpc_ssl_connect(session)) {
        MSG(kMsgError, "HTTP session[%d] - SSL connect request failed\n", session.index);
        disconnect(session);
        return failed;
    }
    MSG(kMsgHigh, "HTTP session[%d] - SSL connect request successful via HTTP PROXY server\n",
        session.index);
    return kOk;
}

}  // namespace

// The phase becomes `kConnected` only after the TLS handshake, if there is one. Each failure
// leaves the session disconnected, so the caller has nothing to undo.
int httpc::connect(Session& session) {
    if (const int failed = connect_socket(session)) return failed;
    MSG(kMsgHigh, "HTTP session[%d] - Socket connect request successful\n", session.index);
    if (session.tls_object != 0) {
        if (const int failed = httpc_ssl_connect(session)) {
            MSG(kMsgError, "HTTP session[%d] - SSL connect request failed[%d]\n", session.index,
                failed);
            disconnect(session);
            return failed;
        }
        MSG(kMsgHigh, "HTTP session[%d] - SSL connect request successful\n", session.index);
    }
    session.phase = Session::kConnected;
    return kOk;
}

// Drops the connection but keeps the host, the port, the body and the fields, which a new
// connection for the same session needs. The session becomes idle even if the socket does not
// close properly.
void httpc::close_connection(Session& session) {
    session.is_pending = session.has_unsent = false;
    if (!session.stream.close()) {
        MSG(kMsgError, "HTTP session[%d] - closing the socket failed\n", session.index);
    }
    session.phase = Session::kIdle;
    session.proxy = Session::Proxy::kNone;
    session.parser = {};
}

void httpc::disconnect(Session& session) {
    close_connection(session);
    // A session that is to connect again keeps its server and the prepared request; otherwise both
    // are forgotten, and a new connect must name the host.
    if (!session.reconnects) {
        session.host[0] = '\0';
        session.port = 0;
        session.body.clear();
        session.fields.clear();
    }
    std::ranges::fill(session.header.bytes(), 0);
    MSG(kMsgLow, "HTTP session[%d] is reset\n", session.index);
    MSG(kMsgHigh, "HTTP session[%d] - disconnect request successful\n", session.index);
}

int httpc_connect(httpc_sess handle, const char* host, std::uint16_t port) {
    return connect_to(handle, host, port, std::nullopt);
}

// The host is still needed beside the address: it is the name that TLS asks the server for.
int httpc_connect_address(httpc_sess handle, const char* host, std::uint16_t port,
                          const sock::Address& address) {
    return connect_to(handle, host, port, address);
}

// Called twice, and the phase tells which call it is. From `kIdle` it connects to the proxy and
// stays in `kConnecting`; the second call then finds that phase, starts TLS if `secure`, and ends
// in `kConnected`.
int httpc_proxy_connect(httpc_sess handle, const char* host, std::uint16_t port, bool secure) {
    return with_session(handle, [=](Session& session) -> int {
        if (!is_host(host)) return kBadArgument;
        // Both must agree: a secure proxy needs a TLS object, and a plain one must not have any.
        if (secure != (session.tls_object != 0)) {
            MSG(kMsgError, "HTTP session[%d] - Invalid secure proxy configuration\n",
                session.index);
            return kBadArgument;
        }
        // While the proxy's answer to a request is pending, the tunnel is not ready for the second
        // call.
        if (session.phase == Session::kConnected || session.is_pending) {
            return refuse_as_busy(session);
        }
        // The second call overwrites the proxy's name with the server's, while the socket remains
        // the one to the proxy.
        set_server(session, host, port);
        if (session.phase == Session::kIdle) return connect_to_proxy(session, secure);
        // With a plain proxy the second call sends nothing; it records the server and marks the
        // session connected.
        if (const int failed = secure ? secure_tunnel(session) : kOk) return failed;
        session.phase = Session::kConnected;
        return kOk;
    });
}

int httpc_disconnect(httpc_sess handle) {
    return with_session(handle, [](Session& session) {
        disconnect(session);
        session.serial = ++the_client().last_serial;
        // Cleared here as well, because `disconnect` keeps both when the session is to connect
        // again, and a caller who disconnects gives the prepared request up.
        session.body.clear();
        session.fields.clear();
        return kOk;
    });
}
