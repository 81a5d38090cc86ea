// Data connections in the four modes: opening, reading, writing and closing.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "m2m/ftpc/connection.h"

TRACE_SOURCE("m2mb_ftpc_utility", TC_FTPC);

using namespace ftpc;

namespace {

constexpr std::uint16_t kActivePort = 50099, kLastActivePort = 50199;
constexpr std::string_view kCannotConnect = "425";
constexpr std::uint32_t kAcceptSeconds = 30, kOvertakenSeconds = 2;
constexpr int kMostStrangers = 10;

constexpr struct Transfer {
    const char* command;
    Direction direction;
} kTransfers[] = {
    {"NLST", kRead}, {"LIST", kRead}, {"RETR", kRead}, {"STOR", kWrite}, {"APPE", kAppend},
};

bool is_active(const ftpc_conn& control) { return (control.conn_mode & M2MB_FTPC_ACTIVE) != 0; }

std::span<std::uint8_t, 4> octets(Address& address) {
    return std::span<std::uint8_t, 4>(reinterpret_cast<std::uint8_t*>(&address.four.address), 4);
}

// Or the server's own, as it announces behind a local proxy or tunnel.
bool is_private(std::span<const std::uint8_t, 4> address) {
    constexpr std::uint8_t kThisNetwork = 0, kLoopback = 127;
    return address[0] == kThisNetwork || address[0] == kLoopback || address[0] == 10 ||
           address[0] == 172 || (address[0] == 192 && address[1] == 168);
}

// ---- Where the server listens

// Takes the character `before` and a number of at most `most` from the front of the text.
std::optional<std::uint32_t> take_number(const char*& text, char before, std::uint32_t most) {
    if (*text != before) return std::nullopt;
    for (++text; *text == ' ';) ++text;
    const char* const first = text;
    std::uint32_t number = 0;
    for (; *text >= '0' && *text <= '9' && number <= most; ++text)
        number = number * 10 + *text - '0';
    return text != first && number <= most ? std::optional(number) : std::nullopt;
}

std::optional<Address> ask_pasv(ftpc_conn& control) {
    if (!send(control, kComplete, "PASV")) return std::nullopt;
    // Not every server writes the parentheses.
    const std::string_view reply(control.reply);
    const std::size_t bracket = reply.find('(');
    const std::size_t first =
        bracket != reply.npos ? bracket + 1 : reply.find_first_of("0123456789", 3);
    if (first == reply.npos) return std::nullopt;
    const char* text = &control.reply[first - 1];
    std::uint8_t numbers[6];
    for (std::uint8_t& number : numbers) {
        const auto read = take_number(text, &number == numbers ? *text : ',', UINT8_MAX);
        if (!read) return std::nullopt;
        number = *read;
    }
    Address address;
    std::memcpy(&address.four.address, numbers, 4);
    std::memcpy(&address.four.port, numbers + 4, 2);
    if (control.PIPIgno && is_private(octets(address))) {
        FTPC_DEBUG("ftpc_open_port ignoring");
        address.four.address = control.server.four.address;
        const auto used = octets(address);
        TRACE(DEBUG, "Ftpc_Debug: SERVER ADDRESS %d.%d.%d.%d", used[0], used[1], used[2], used[3]);
    }
    return address;
}

std::optional<Address> ask_epsv(ftpc_conn& control) {
    const char* text = send(control, kComplete, "EPSV") ? std::strchr(control.reply, '(') : nullptr;
    for (int bars = 0; bars < 3 && text != nullptr; ++bars) text = std::strchr(text + 1, '|');
    const auto port = text != nullptr ? take_number(text, '|', UINT16_MAX) : std::nullopt;
    if (!port) return std::nullopt;
    Address address = control.server;
    address.four.port = m2mb_socket_bsd_htons(*port);
    return address;
}

// ---- Where we listen

int tell_port(ftpc_conn& control, Address own) {
    const auto four = octets(own);
    const int port = m2mb_socket_bsd_ntohs(own.four.port);
    return send(control, kComplete, "PORT %d,%d,%d,%d,%d,%d", four[0], four[1], four[2], four[3],
                port >> 8, port & 0xFF);
}

int tell_eprt(ftpc_conn& control, Address own) {
    const int port = m2mb_socket_bsd_ntohs(own.four.port);
    if (own.four.family == M2MB_SOCKET_INET) {
        const auto four = octets(own);
        return send(control, kComplete, "EPRT |1|%d.%d.%d.%d|%d|", four[0], four[1], four[2],
                    four[3], port);
    }
    const auto group = [&](int i) {
        return own.six.address[2 * i] << 8 | own.six.address[2 * i + 1];
    };
    return send(control, kComplete, "EPRT |2|%X:%X:%X:%X:%X:%X:%X:%X|%d|", group(0), group(1),
                group(2), group(3), group(4), group(5), group(6), group(7), port);
}

// ---- Opening

bool succeeds(int result, const char* call) {
    if (result == -1) FTPC_ERROR(call);
    return result != -1;
}

bool reuse_address(int s) {
    const std::uint32_t on = 1;
    return succeeds(m2mb_socket_bsd_set_sock_opt(s, M2MB_SOCKET_SOL_SOCKET,
                                                 M2MB_SOCKET_SO_REUSEADDR, &on, sizeof on),
                    "m2mb_socket_bsd_set_sock_opt");
}

bool connect_to(int s, const ftpc_conn& control, const Address& server) {
    if (m2mb_socket_set_cid(s, control.cid) != 0) {
        TRACE(ERROR, "[ftpc_open_port] error m2mb_socket_set_cid socket_fd: 0x%x cid: %d", s,
              control.cid);
        return false;
    }
    return reuse_address(s) &&
           succeeds(m2mb_socket_bsd_connect(s, &server, server.size()), "m2mb_socket_bsd_connect");
}

std::uint16_t g_active_port = kActivePort;  // or the next, when the control connection has it

// The control connection's address is the context's, and a socket can be bound only once.
bool listen_at(int s, Address& own) {
    const bool is_taken = m2mb_socket_bsd_ntohs(own.four.port) == g_active_port;
    own.four.port = m2mb_socket_bsd_htons(g_active_port + is_taken);
    return reuse_address(s) &&
           succeeds(m2mb_socket_bsd_bind(s, &own, own.size()), "m2mb_socket_bsd_bind") &&
           succeeds(m2mb_socket_bsd_listen(s, 1), "m2mb_socket_bsd_listen") &&
           m2mb_socket_bsd_get_sock_name(s, &own, nullptr) == 0;
}

struct Dialect {
    std::optional<Address> (*ask)(ftpc_conn& control);
    int (*tell)(ftpc_conn& control, Address own);
};

int open_socket(ftpc_conn& control, const Dialect& dialect) {  // or -1
    std::optional<Address> address = is_active(control) ? Address() : dialect.ask(control);
    if (!address) return -1;
    if (is_active(control) &&
        m2mb_socket_bsd_get_sock_name(control.handle, &*address, nullptr) != 0)
        return -1;
    const int s = m2mb_socket_bsd_socket(address->four.family, M2MB_SOCKET_STREAM, sock::kTcp);
    if (!succeeds(s, "m2mb_socket_bsd_socket")) return -1;
    if (is_active(control) ? listen_at(s, *address) && dialect.tell(control, *address)
                           : connect_to(s, control, *address)) {
        return s;
    }
    m2mb_socket_bsd_close(s);
    return -1;
}

ftpc_conn* open_data(ftpc_conn& control, char mode, Direction direction, const Dialect& dialect) {
    if (mode != M2MB_FTPC_ASCII && mode != M2MB_FTPC_BINARY) {
        set_reply(control, "Invalid mode %c\n", mode);
        return nullptr;
    }
    const int s = open_socket(control, dialect);
    ftpc_conn* data = s != -1 ? make_connection(s, mode == M2MB_FTPC_ASCII) : nullptr;
    if (data == nullptr) return nullptr;
    data->direction = direction;
    data->control = &control;
    data->idle_sec = control.idle_sec;
    data->idle_usec = control.idle_usec;
    data->idle_arg = control.idle_arg;
    data->progress_step = control.progress_step;
    if (control.idle_sec != 0 || control.idle_usec != 0 || control.progress_step != 0) {
        data->idle_callback = control.idle_callback;
    }
    data->cid = control.cid;
    data->RCVTO = control.RCVTO;
    return control.data_conn = data;
}

ftpc_conn* ftpc_open_port(ftpc_conn& control, char mode, Direction direction) {
    return open_data(control, mode, direction, {ask_pasv, tell_port});
}

ftpc_conn* ftpc_open_port_extended(ftpc_conn& control, char mode, Direction direction) {
    if (control.ps_ss_family != M2MB_SOCKET_INET && control.ps_ss_family != M2MB_SOCKET_INET6) {
        FTPC_ERROR(is_active(control) ? "[ftpc_open_port_extended] EPRT - wrong ps_ss_family!"
                                      : "[ftpc_open_port_extended] EPSV - wrong ps_ss_family!");
        return nullptr;
    }
    return open_data(control, mode, direction, {ask_epsv, tell_eprt});
}

// Anybody may connect to the port.
bool is_server(const ftpc_conn& control, const Address& peer) {
    const Address& server = control.server;
    if (peer.four.family != server.four.family) return false;
    return peer.four.family == M2MB_SOCKET_INET6
               ? std::ranges::equal(peer.six.address, server.six.address)
               : peer.four.address == server.four.address;
}

// The listening socket is closed in any case.
bool ftpc_accept_connection(ftpc_conn& data, ftpc_conn& control) {
    const int listening = std::exchange(data.handle, -1);
    const M2MB_SOCKET_TIMEVAL_T patience{kAcceptSeconds, 0};
    int ready = 0;
    bool has_come = false;
    for (int strangers = 0; strangers < kMostStrangers; ++strangers) {
        M2MB_SOCKET_FD_SET_T readable{};
        m2mb_socket_bsd_fd_set(listening, &readable);
        m2mb_socket_bsd_fd_set(control.handle, &readable);
        ready = m2mb_socket_bsd_select(2, &readable, nullptr, nullptr, &patience);
        has_come = ready > 0 && m2mb_socket_bsd_fd_isset(listening, &readable);
        if (ready > 0 && !has_come) {
            // Behind a proxy, the end of a short transfer may overtake its connection.
            const M2MB_SOCKET_TIMEVAL_T rest{kOvertakenSeconds, 0};
            readable = {};
            m2mb_socket_bsd_fd_set(listening, &readable);
            has_come = m2mb_socket_bsd_select(1, &readable, nullptr, nullptr, &rest) > 0;
        }
        Address peer;
        int size = sizeof peer;
        if (has_come) data.handle = m2mb_socket_bsd_accept(listening, &peer, &size);
        if (data.handle == -1 || is_server(control, peer)) break;
        m2mb_socket_bsd_close(std::exchange(data.handle, -1));
    }
    if (ready < 0 || (has_come && data.handle == -1)) set_reply_to_socket_error(control);
    if (ready == 0) set_reply(control, "timed out waiting for connection");
    m2mb_socket_bsd_close(listening);
    if (ready > 0 && !has_come) ftpc_read_resp(kComplete, &control);
    return data.handle != -1;
}

// Null when the server does not begin; no final reply is owed then.
ftpc_conn* try_transfer(ftpc_conn& control, char mode, Direction direction, const char* command,
                        std::uint32_t offset) {
    const auto open =
        control.conn_mode & M2MB_FTPC_EXTENDED ? ftpc_open_port_extended : ftpc_open_port;
    ftpc_conn* data = open(control, mode, direction);
    if (data == nullptr) return nullptr;
    if ((offset == 0 || send(control, kNeedsMore, "REST %u", offset)) &&
        ftpc_send_cmd(command, kBegun, &control) &&
        (!is_active(control) || ftpc_accept_connection(*data, control))) {
        return data;
    }
    destroy(data);
    return nullptr;
}

ftpc_conn* begin_transfer(ftpc_conn& control, char mode, Direction direction, const char* command,
                          std::uint32_t offset) {
    ftpc_conn* data = try_transfer(control, mode, direction, command, offset);
    const bool is_unreached = std::string_view(control.reply).starts_with(kCannotConnect);
    if (data != nullptr || !is_active(control) || !is_unreached) return data;
    // A server that calls from port 20 cannot reach the same port again for a minute.
    g_active_port = g_active_port < kLastActivePort ? g_active_port + 1 : kActivePort;
    data = try_transfer(control, mode, direction, command, offset);
    if (data == nullptr) g_active_port = kActivePort;
    return data;
}

// ---- Moving bytes

// False when the callback wants no more.
bool count_progress(ftpc_conn& data, int count) {
    data.bytes_total += count;
    if (data.idle_callback == nullptr || data.progress_step == 0) return true;
    data.bytes_since_progress += count;
    if (data.bytes_since_progress <= data.progress_step) return true;
    data.bytes_since_progress = 0;
    return data.idle_callback(&data, data.bytes_total, data.idle_arg) != 0;
}

int read_bytes(void* buffer, int size, ftpc_conn& data) {
    if (!ftpc_socket_wait(&data)) return -1;
    const int count = ftpc_net_read(data.channel(), buffer, size, data.has_tls());
    if (count > 0) data.wire_bytes += count;
    return count;
}

int read_text(void* buffer, int size, ftpc_conn& data) {
    if (size < 2) return -1;  // no room for a character and its zero
    const int count = ftpc_read_line(static_cast<char*>(buffer), size, &data);
    return count < 0 && !data.has_failed ? 0 : count;
}

// Writing in lines is not provided.
int ftpc_write_line(const void*, int, ftpc_conn&) { return -1; }

// The alert that ends TLS is sent without waiting, and a server takes its absence for a cut.
void await_room(const ftpc_conn& data) {
    M2MB_SOCKET_FD_SET_T writable{};
    m2mb_socket_bsd_fd_set(data.handle, &writable);
    const M2MB_SOCKET_TIMEVAL_T patience{data.RCVTO / 1000, 0};
    m2mb_socket_bsd_select(1, nullptr, &writable, nullptr, &patience);
}

}  // namespace

int ftpc_access(const char* path, int typ, char mode, ftpc_conn* nControl, ftpc_conn** nData,
                std::uint32_t offset) {
    return m2mb_ftpc_utility_access(path, typ, mode, nControl, nData, offset, false);
}

int m2mb_ftpc_utility_access(const char* path, int typ, char mode, ftpc_conn* nControl,
                             ftpc_conn** nData, std::uint32_t offset, bool skips_type) {
    if (nData == nullptr || nControl == nullptr) {
        FTPC_ERROR(nData == nullptr ? "[ftpc_access] ERROR - *nData is NULL!"
                                    : "[ftpc_access] ERROR - nControl is NULL!");
        return 0;
    }
    ftpc_conn& control = *nControl;
    *nData = nullptr;
    if (path == nullptr && typ >= FTPC_LIB_DIR_VERBOSE && typ <= FTPC_LIB_FILE_APPEND) {
        set_reply(control, "Missing path argument for file transfer\n");
        return 0;
    }
    if (path != nullptr && has_line_end(path)) return 0;
    if (!skips_type && !send(control, kComplete, "TYPE %c", mode)) return 0;
    if (typ < FTPC_LIB_DIR || typ > FTPC_LIB_FILE_APPEND) {
        set_reply(control, "Invalid open type %d\n", typ);
        return 0;
    }
    const Transfer& transfer = kTransfers[typ - FTPC_LIB_DIR];
    char command[kLongestCommand + 1];
    if (std::snprintf(command, sizeof command, "%s%s%s", transfer.command, path ? " " : "",
                      path ? path : "") >= std::ssize(command)) {
        return 0;
    }

    ftpc_conn* data = begin_transfer(control, mode, transfer.direction, command,
                                     typ == FTPC_LIB_FILE_READ ? offset : 0);
    if (data == nullptr) return 0;
    if (!set_timeouts(data->handle, data->RCVTO) ||
        (control.issecure && !start_tls(*data, control))) {
        ftpc_close(data);
        return 0;
    }
    *nData = data;
    return 1;
}

int ftpc_read(void* buffer, int size, ftpc_conn* nData) {
    return std::max(m2mb_ftpc_utility_read(buffer, size, nData), 0);
}

int m2mb_ftpc_utility_read(void* buffer, int size, ftpc_conn* nData) {
    if (nData->direction != kRead) return 0;
    const int count = (nData->buf != nullptr ? read_text : read_bytes)(buffer, size, *nData);
    nData->has_failed = count < 0 || !count_progress(*nData, count);
    return nData->has_failed ? std::min(count, 0) : count;
}

int ftpc_write(const void* data, int length, ftpc_conn* nData) {
    if (nData->direction != kWrite && nData->direction != kAppend) return 0;
    if (nData->buf == nullptr) ftpc_flush(nData);
    const int count = nData->buf != nullptr
                          ? ftpc_write_line(data, length, *nData)
                          : ftpc_net_write(nData->channel(), data, length, nData->has_tls());
    if (count < 0) return 0;
    count_progress(*nData, count);
    return count;
}

int ftpc_close(ftpc_conn* connection) {
    if (connection == nullptr) {
        FTPC_DEBUG("ftpc_close *nData NULL");
        return 1;
    }
    if (connection->direction == kControl) {
        if (connection->data_conn != nullptr) destroy(connection->data_conn);
        destroy(connection);
        return 0;
    }
    ftpc_conn* control = connection->control;
    if (connection->has_tls() && connection->direction != kRead) await_room(*connection);
    destroy(connection);
    const bool has_been_refused = control->reply[0] == '4' || control->reply[0] == '5';
    return !has_been_refused && ftpc_read_resp(kComplete, control);
}
