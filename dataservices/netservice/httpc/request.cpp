// A request: what the caller prepares, its text, and its way out.
#include <cctype>
#include <charconv>

#include "core/kernel/dxi/waits.h"
#include "dataservices/netservice/httpc/inner.h"

using namespace httpc;
using client::Buffer;
using Status = client::Stream::Status;

namespace {

constexpr std::uint32_t kTargetSlack = 258;    // beyond the URL's own length
constexpr std::uint32_t kRequestSlack = 1024;  // beyond the body and the fields
constexpr std::uint32_t kRetryDelayMs = 1000;
constexpr std::uint16_t kPlainPort = 80, kSecurePort = 443;

constexpr std::string_view kMethods[] = {"GET", "POST", "PUT", "PATCH", "HEAD", "CONNECT"};
constexpr std::string_view kSchemes[] = {"http://", "https://"};

// ---- Preparing

void httpc_url_encode(Prepared& out, std::string_view text) {
    constexpr char kDigits[] = "0123456789abcdef";
    const std::uint32_t before = out.length;
    for (const char& character : text) {
        const auto byte = static_cast<std::uint8_t>(character);
        const char escaped[] = {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        const bool stays =
            std::isalnum(byte) || std::string_view("-._~").find(character) != text.npos;
        out.append(stays              ? std::string_view(&character, 1)
                   : character == ' ' ? "+"
                                      : std::string_view(escaped, sizeof escaped));
    }
    // The text itself is left out: it may be a password.
    MSG_TEXT(kMsgLow, "HTTP client encoded URL string[%s] of length(%u)\n", "...",
             out.length - before);
}

// ---- The text

std::size_t scheme_length(std::string_view url) {
    for (const std::string_view scheme : kSchemes) {
        if (url.starts_with(scheme)) return scheme.size();
    }
    return 0;
}

void write_number(ByteWriter& out, std::uint32_t number) {
    char digits[10];
    out.text({digits, std::to_chars(digits, std::end(digits), number).ptr});
}

void write_path(ByteWriter& out, std::string_view url) {
    if (!url.starts_with('/') && scheme_length(url) == 0) out.u8('/');
    for (const char character : url) character == ' ' ? out.text("%20") : out.u8(character);
}

// The far end of a tunnel: the URL's host, with its port or that of HTTPS.
void write_authority(ByteWriter& out, std::string_view url) {
    url.remove_prefix(scheme_length(url));
    const std::string_view host = url.substr(0, url.find_first_of("/ "));
    out.text(host);
    if (host.find(':') != host.npos && !host.ends_with(']')) return;
    out.u8(':');
    write_number(out, kSecurePort);
}

void write_host(ByteWriter& out, const Session& session) {
    const bool is_ipv6 = std::strchr(session.host, ':') != nullptr;
    if (is_ipv6) out.u8('[');
    out.text(session.host);
    if (is_ipv6) out.u8(']');
    if (session.port == kPlainPort || session.port == kSecurePort) return;
    out.u8(':');
    write_number(out, session.port);
}

void write_request(ByteWriter& out, const Session& session, Command command,
                   std::string_view target) {
    const std::string_view body = session.body.text(), fields = session.fields.text();
    const bool has_query = command == kGet && !body.empty();
    out.text(kMethods[command - kGet]);
    out.u8(' ');
    out.text(target);
    if (has_query) {
        out.u8('?');
        out.text(body);
    }
    out.text(" HTTP/1.1\r\nHost: ");
    command == kConnect ? out.text(target) : write_host(out, session);
    out.text("\r\n");
    if (fields.empty()) {
        out.text("Accept: text/html, */*\r\n");
        out.text("User-Agent: UVK Client\r\n");
        out.text("Content-Type: application/x-www-form-urlencoded\r\n");
    }
    if (!has_query && command != kHead && command != kConnect) {
        out.text("Content-length: ");
        write_number(out, body.size());
        out.text("\r\n");
    }
    out.text(fields.empty() ? "Connection: keep-alive\r\nCache-control: no-cache\r\n" : fields);
    out.text("\r\n");
    if (command == kPost || command == kPut || command == kPatch) out.text(body);
}

// ---- Sending

int httpc_send(const Session& session, std::span<const std::uint8_t> rest) {
    const httpc_config& config = session.config;
    unsigned retries = config.send_retries;
    std::uint32_t stalled_ms = 0;  // the server does not read
    while (!rest.empty()) {
        const auto sent = session.stream.write(
            rest.data(), std::min<std::size_t>(rest.size(), config.chunk_bytes));
        if (sent.status == Status::kMoved) {
            MSG(kMsgLow, "HTTP session[%d] - sent [%d] data bytes to the server successfully\n",
                session.index, sent.count);
            retries = config.send_retries;
            stalled_ms = 0;
            rest = rest.subspan(sent.count);
            if (!rest.empty() && !dxi::pause_ms(config.chunk_delay_ms)) return kSendFailed;
            continue;
        }
        MSG(kMsgError, "HTTP session[%d] - sending data to the server failed[%d]\n", session.index,
            sent.error);
        if (sent.status != Status::kWouldBlock) return kSendFailed;
        if (sent.error == sock::kNoBuffers && retries-- == 0) return kSendFailed;
        if (stalled_ms >= kLongestStallMs || !dxi::pause_ms(kRetryDelayMs)) return kSendFailed;
        stalled_ms += kRetryDelayMs;
    }
    return kOk;
}

// A server that refuses a request may say so, and close, before it has come whole.
bool has_answer(const client::Stream& stream) {
    std::uint32_t bytes = 0;  // with TLS, deciphered ones
    dxi_getsockopt(stream.socket, sock::kSocketLevel, sock::kBytesToReceive, &bytes, sizeof bytes);
    return bytes != 0;
}

int httpc_send_request(Session& session, Command command, std::string_view target) {
    const int index = session.index;
    const std::uint32_t size = session.fields.length + session.body.length + kRequestSlack;
    Buffer packet;
    if (!packet.allocate(size)) {
        MSG(kMsgError,
            "HTTP session[%d] - allocating [%d] bytes memory to send request[%d] failed\n", index,
            size, command);
        return kNoRoom;
    }
    MSG(kMsgLow, "HTTP session[%d] - state[%u],  flags[0x%x]\n", index, session.phase,
        session.flags());
    MSG_TEXT(kMsgLow, "HTTP session[%d] - server URL[%s], rqst command[%u]\n", index, session.host,
             command);
    MSG(kMsgLow, "HTTP session[%d] - packet size[%d], header size[%d], data size[%d]\n", index,
        size, session.fields.length, session.body.length);
    ByteWriter out(packet.bytes());
    write_request(out, session, command, target);
    if (!out.ok()) {
        MSG(kMsgError, "HTTP session[%d] - memory not sufficient to send request\n", index);
        return kNoRoom;
    }
    if (const int failed = httpc_send(session, out.written())) {
        MSG(kMsgError, "HTTP session[%d] - sending the request packet[%d] failed\n", index,
            command);
        // The server would take the next request for the rest of this one.
        session.has_unsent = true;
        session.reconnects = session.proxy == Session::Proxy::kNone;
        if (!has_answer(session.stream)) {
            disconnect(session);
            return failed;
        }
    }
    MSG(kMsgLow, "HTTP session[%d] - sent request packet with command[%d] successfully\n", index,
        command);
    session.parser = Parser(index, {session.header.data(), session.header.size()}, command);
    session.last_activity = kron_sysclock_get_ticks();
    // A part of it may have arrived already.
    const std::uint32_t length = out.written().size();
    session.unacknowledged = session.stream.waiting() < length ? length : 0;
    session.has_lost_a_piece = false;
    session.is_pending = true;
    MSG(kMsgLow, "HTTP session[%d] - request command[%d] pending\n", index, command);
    return kOk;
}

// What a server sends between two requests answers neither, and is dropped.
bool server_has_closed(const Session& session) {
    constexpr unsigned kMostReads = 64;
    if (session.has_unsent) return true;
    if (session.proxy == Session::Proxy::kNone && session.parser.announces_close()) return true;
    for (unsigned reads = 0; reads < kMostReads; ++reads) {
        char unasked[256];
        const Status status = session.stream.read(unasked, sizeof unasked).status;
        if (status != Status::kMoved) return status != Status::kWouldBlock;
    }
    return true;
}

int make_ready(Session& session) {
    if (session.phase != Session::kIdle && server_has_closed(session)) {
        session.reconnects = session.proxy == Session::Proxy::kNone;
        session.reconnects ? close_connection(session) : disconnect(session);
    }
    if (session.reconnects && session.phase == Session::kIdle) connect(session);
    if (session.phase == Session::kConnected || session.proxy == Session::Proxy::kSecure)
        return kOk;
    MSG(kMsgError, "HTTP session[%d] - invalid state[%d]\n", session.index, session.phase);
    return kNotConnected;
}

int request(Session& session, Command command, std::string_view url) {
    const int index = session.index;
    session.body.was_refused = session.fields.was_refused = true;  // unless it is sent
    if (has_line_end(url) || (command == kGet && has_line_end(session.body.text()))) {
        return kBadArgument;
    }
    Buffer target;
    if (!target.allocate(url.size() + kTargetSlack - 1)) {
        MSG(kMsgError, "HTTP session[%d] - send request failure (no memory for URL)\n", index);
        return kNoRoom;
    }
    ByteWriter out(target.bytes());
    command == kConnect ? write_authority(out, url) : write_path(out, url);
    if (!out.ok()) {
        MSG(kMsgError, "HTTP session[%d] - send request failure (no memory to encode URL)\n",
            index);
        return kNoRoom;
    }
    // A query, or a login in front of the host, may hold a password.
    MSG_TEXT(kMsgHigh, "HTTP session[%d] - request cmd[%d], URL[%s]\n", index, command,
             url.find_first_of("?@") == url.npos ? target.data() : "...");
    if (session.is_pending) {
        MSG(kMsgError, "HTTP session[%d] - request pending[%d]\n", index, session.is_pending);
        return kBusy;
    }
    if (const int failed = make_ready(session)) return failed;

    const int failed = httpc_send_request(session, command, target.data());
    session.body.clear();
    session.fields.clear();
    if (failed != kOk) {
        MSG(kMsgError, "HTTP session[%d] - send request failed\n", index);
        return failed;
    }
    kron_signal_set(&the_client().event, kRequestSent);
    MSG(kMsgHigh, "HTTP session[%d] - send request successful\n", index);
    return kOk;
}

}  // namespace

int httpc_set_body(httpc_sess handle, const void* data, std::uint32_t length) {
    return with_session(handle, [=](Session& session) {
        if (length > session.body.room.size()) {
            MSG(kMsgError, "HTTP session[%d] - setting the body failed[%d>%d]\n", session.index,
                length, session.body.room.size());
            return kBadArgument;
        }
        session.body.clear();
        if (length == 0) {
            MSG(kMsgLow, "HTTP session[%d] - clear body successful\n", session.index);
            return kOk;
        }
        session.body.append({static_cast<const char*>(data), length});
        MSG(kMsgLow, "HTTP session[%d] - data size[%u]\n", session.index, length);
        MSG(kMsgLow, "HTTP session[%d] - set body successful\n", session.index);
        return kOk;
    });
}

int httpc_set_param(httpc_sess handle, const char* key, const char* value) {
    return with_session(handle, [=](Session& session) {
        session.body.begin_anew_if_refused();
        if (session.body.length != 0) session.body.append("&");
        httpc_url_encode(session.body, key);
        session.body.append("=");
        httpc_url_encode(session.body, value);
        MSG(kMsgLow, "HTTP session[%d] - set parameters successful\n", session.index);
        return kOk;
    });
}

int httpc_add_header_field(httpc_sess handle, const char* name, const char* value) {
    return with_session(handle, [=](Session& session) {
        if (has_line_end(name) || has_line_end(value)) return kBadArgument;
        Prepared& fields = session.fields;
        fields.begin_anew_if_refused();
        const std::string_view parts[] = {name, ": ", value, "\r\n"};
        std::uint32_t needed = fields.length;
        for (const std::string_view part : parts) needed += part.size();
        if (needed >= fields.room.size()) {
            MSG(kMsgError, "HTTP session[%d] - adding header field failed[%d>%d]\n", session.index,
                needed, fields.room.size());
            return kBadArgument;
        }
        for (const std::string_view part : parts) fields.append(part);
        MSG(kMsgLow, "HTTP session[%d] - add header field successful\n", session.index);
        return kOk;
    });
}

int httpc_clear_header(httpc_sess handle) {
    return with_session(handle, [](Session& session) {
        session.fields.clear();
        MSG(kMsgLow, "HTTP session[%d] - clear header successful\n", session.index);
        return kOk;
    });
}

int httpc_request(httpc_sess handle, std::uint8_t command, const char* url) {
    return with_session(handle, [=](Session& session) -> int {
        if (command >= kGet && command <= kConnect) return request(session, Command{command}, url);
        MSG(kMsgError, "HTTP session[%d] - invalid request cmd[%d]\n", session.index, command);
        return kBadArgument;
    });
}
