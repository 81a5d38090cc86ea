// Commands and replies, and the reading and writing that data connections share with them.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "m2m/ftpc/connection.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("m2mb_ftpc_utility", TC_FTPC);

using namespace ftpc;

namespace {

constexpr std::uint32_t kDrainMs = 1000, kLateReplyMs = 10'000;
constexpr int kDrainBytes = 100;
constexpr std::size_t kCodeLength = 3;
constexpr unsigned kMostReplyLines = 10000;
constexpr int kInterrupted = 16, kTryAgain = 213;

bool is_transient(bool is_tls) {
    return !is_tls && (m2mb_socket_errno() == kInterrupted || m2mb_socket_errno() == kTryAgain);
}

bool set_timeout(int socket, M2MB_SOCKET_OPTION which, std::uint32_t ms) {
    const M2MB_SOCKET_TIMEVAL_T time{ms / 1000, ms % 1000 * 1000};
    if (m2mb_socket_bsd_set_sock_opt(socket, M2MB_SOCKET_SOL_SOCKET, which, &time, sizeof time) ==
        0)
        return true;
    FTPC_ERROR("m2mb_socket_bsd_set_sock_opt");
    return false;
}

// Into the empty line buffer: the number of bytes, 0 at the end, or -1.
int refill(ftpc_conn& from) {
    if (!ftpc_socket_wait(&from)) return -1;
    const int count = ftpc_net_read(from.channel(), from.buf, kLineBufferSize, from.has_tls());
    if (count < 0) {
        FTPC_ERROR(from.has_tls() ? "[ftpc_read_line](secure) net_read returned -1"
                                  : "[ftpc_read_line] net_read returned -1");
        return -1;
    }
    from.rd_pos = from.buf;
    from.avail = count;
    return count;
}

// Up to and with a line feed. The number of characters.
int take_line(ftpc_conn& from, char* out, int room) {
    const std::string_view waiting(from.rd_pos, std::min(from.avail, room));
    const int count = waiting.copy(out, std::min(waiting.find('\n'), waiting.size()) + 1);
    out[count] = '\0';
    from.rd_pos += count;
    from.avail -= count;
    return count;
}

bool is_accepted(char digit, int expected) {
    if (expected > 0) return digit == expected;
    return digit == '0' + -expected / 10 || digit == '0' + -expected % 10;
}

// False when there is no end to them.
bool skip_to_last_line(ftpc_conn& control) {
    const char last[] = {control.reply[0], control.reply[1], control.reply[2], ' ', '\0'};
    for (unsigned lines = 0; lines < kMostReplyLines; ++lines) {
        if (ftpc_read_line(control.reply, sizeof control.reply, &control) < 0) {
            FTPC_ERROR("[ftpc_read_resp] got reply -1 from <ftpc_read_line>");
            return true;
        }
        if (std::string_view(control.reply).starts_with(last)) return true;
    }
    return false;
}

// The last command has not waited for it any longer, and the next one would take it for its own.
void drop_late_reply(ftpc_conn& control) {
    if (!control.owes_reply) return;
    set_timeout(control.handle, M2MB_SOCKET_SO_RCVTIMEO, kLateReplyMs);
    ftpc_read_resp(kComplete, &control);
    const bool has_begun = !control.owes_reply && control.reply[0] == kBegun;
    if (has_begun) ftpc_read_resp(kComplete, &control);  // the transfer's end
    control.owes_reply = false;  // what has not come by now hardly ever will
}

}  // namespace

int ftpc_socket_control_set(ftpc_conn** nControl, int socket) {
    ftpc_conn* control = make_connection(socket, true);
    if (control == nullptr) return 0;
    if (!ftpc_read_resp(kComplete, control)) {
        FTPC_ERROR("ftpc_read_resp Error");
        destroy(control);
        return 0;
    }
    *nControl = control;
    return 1;
}

int ftpc_send_cmd(const char* command, int expected, ftpc_conn* nControl) {
    if (command == nullptr || nControl == nullptr) {
        FTPC_ERROR("[ftpc_send_cmd] ERROR NULL pointer");
        return 0;
    }
    const std::string_view text(command);
    if (nControl->direction != kControl || text.size() > kLongestCommand || has_line_end(text)) {
        return 0;
    }
    FTPC_DEBUG("FtpSendCmd");
    FTPC_DEBUG(text.starts_with("PASS ")   ? "PASS ****"
               : text.starts_with("USER ") ? "USER ****"
                                           : command);
    char line[kLongestCommand + sizeof "\r\n"];
    const int length = std::snprintf(line, sizeof line, "%s\r\n", command);
    drop_late_reply(*nControl);
    ftpc_flush(nControl);
    if (ftpc_net_write(nControl->channel(), line, length, nControl->has_tls()) != length) {
        FTPC_ERROR(nControl->has_tls()
                       ? "[ftpc_send_cmd] ERROR response from >ftpc_net_write< SECURE"
                       : "[ftpc_send_cmd] ERROR response from >ftpc_net_write<");
        return 0;
    }
    return ftpc_read_resp(expected, nControl);
}

int ftpc_read_resp(int expected, ftpc_conn* nControl) {
    nControl->owes_reply = ftpc_read_line(nControl->reply, sizeof nControl->reply, nControl) < 0;
    if (nControl->owes_reply) return 0;
    const std::string_view first(nControl->reply);
    const char digit = nControl->reply[0];
    const bool has_more = first.size() > kCodeLength && first[kCodeLength] == '-';
    return (!has_more || skip_to_last_line(*nControl)) && is_accepted(digit, expected);
}

int ftpc_read_line(char* out, int size, ftpc_conn* connection) {
    ftpc_conn& from = *connection;
    if (from.direction != kControl && from.direction != kRead) return -1;
    if (size == 0) return 0;
    int count = 0;
    const auto has_line = [&] { return count != 0 && out[count - 1] == '\n'; };
    while (!has_line() && count < size - 1) {
        const int waiting = from.avail != 0 ? from.avail : refill(from);
        from.has_failed = waiting < 0;
        if (from.has_failed || (waiting == 0 && count == 0)) return -1;
        if (waiting == 0) break;
        count += take_line(from, out + count, size - 1 - count);
    }
    if (!has_line() && count == size - 1) {
        if (from.direction == kControl) {
            out[0] = '\0';
        } else if (count > 1 && out[count - 1] == '\r') {
            out[--count] = '\0';  // it waits for the line feed that may follow
            --from.rd_pos;
            ++from.avail;
        }
    }
    from.wire_bytes += count;
    if (!std::string_view(out, count).ends_with("\r\n")) return count;
    std::strcpy(out + count - 2, "\n");
    return count - 1;
}

void ftpc_flush(ftpc_conn* connection) {
    if (connection == nullptr || connection->handle == -1) {
        FTPC_ERROR("[ftpc_flush] ERROR no connection");
        return;
    }
    if (!set_timeout(connection->handle, M2MB_SOCKET_SO_RCVTIMEO, kDrainMs)) return;
    char unasked[kDrainBytes];
    const int count =
        ftpc_net_read(connection->channel(), unasked, sizeof unasked, connection->has_tls());
    TRACE(DEBUG, "[ftpc_flush] ftpc_net_read RETURNED %d", count);
    connection->avail = 0;
    set_timeout(connection->handle, M2MB_SOCKET_SO_RCVTIMEO, connection->RCVTO);
    FTPC_DEBUG("[ftpc_flush] ftpc_flush FLUSHED, restoring RCVTO");
}

// Many servers close a data connection without TLS's closing alert. The reply behind a transfer
// tells whether it was whole.
int ftpc_net_read(int channel, void* buffer, int size, bool is_tls) {
    do {
        const int count = is_tls ? dxi_Net_SSL_Read(channel, buffer, size)
                                 : m2mb_socket_bsd_recv(channel, buffer, size, 0);
        if (count >= 0) return count;
    } while (is_transient(is_tls));
    if (is_tls && dxi_Net_SSL_Got_Close_Notify(channel)) return 0;
    FTPC_DEBUG("[ftpc_net_read] RETURN (-1)");
    return -1;
}

int ftpc_net_write(int channel, const void* data, int length, bool is_tls) {
    int done = 0;
    while (done < length) {
        if (data == nullptr) {
            FTPC_ERROR("[ftpc_net_write] ERROR NULL buffer pointer");
            return -1;
        }
        const char* rest = static_cast<const char*>(data) + done;
        const int count = is_tls ? m2mb_ssl_write(channel, rest, length - done)
                                 : m2mb_socket_bsd_send(channel, rest, length - done, 0);
        if (count == 0) break;
        if (count > 0) {
            done += count;
        } else if (!is_transient(is_tls)) {
            TRACE(ERROR, "[ftpc_net_write] socket ERROR, err_no %d, return -1",
                  m2mb_socket_errno());
            return -1;
        }
    }
    return done;
}

int ftpc_socket_wait(ftpc_conn* connection) {
    ftpc_conn& data = *connection;
    if (data.direction == kControl || data.idle_callback == nullptr) return 1;
    const M2MB_SOCKET_TIMEVAL_T period{data.idle_sec, data.idle_usec};
    const bool reads = data.direction == kRead;
    std::uint32_t silent_ms = 0;
    do {
        M2MB_SOCKET_FD_SET_T wanted{};
        m2mb_socket_bsd_fd_set(data.handle, &wanted);
        M2MB_SOCKET_FD_SET_T failed = wanted;  // the end of TLS shows as an error
        const int ready = m2mb_socket_bsd_select(1, reads ? &wanted : nullptr,
                                                 reads ? nullptr : &wanted, &failed, &period);
        if (ready < 0) set_reply_to_socket_error(*data.control);
        if (ready != 0) return ready > 0;
        silent_ms += period.seconds * 1000 + period.microseconds / 1000;
    } while (data.idle_callback(&data, data.bytes_total, data.idle_arg) &&
             (data.RCVTO == 0 || silent_ms < data.RCVTO));
    return 0;
}

namespace ftpc {

int send(ftpc_conn& control, int expected, const char* format, ...) {
    char command[kLongestCommand + 2];  // what is cut here is still too long
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(command, sizeof command, format, arguments);
    va_end(arguments);
    return ftpc_send_cmd(command, expected, &control);
}

void set_reply(ftpc_conn& control, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(control.reply, sizeof control.reply, format, arguments);
    va_end(arguments);
}

// The numbers are not the C library's, whose texts would mislead.
void set_reply_to_socket_error(ftpc_conn& control) {
    set_reply(control, "socket error %d", m2mb_socket_errno());
}

ftpc_conn* make_connection(int socket, bool reads_lines) {
    auto made = m2mb::make<ftpc_conn>();
    if (made != nullptr && reads_lines) {
        made->buf = static_cast<char*>(m2mb_os_malloc(kLineBufferSize));
    }
    if (made == nullptr || (reads_lines && made->buf == nullptr)) {
        FTPC_FATAL(made == nullptr ? "m2mb_os_calloc Error" : "m2mb_os_malloc Error");
        m2mb_socket_bsd_close(socket);
        return nullptr;
    }
    made->handle = socket;
    return made.release();
}

void destroy(ftpc_conn* connection) {
    if (connection->sslConnHndl != 0) m2mb_ssl_shutdown(connection->sslConnHndl);
    if (connection->handle != -1) m2mb_socket_bsd_close(connection->handle);
    if (connection->control != nullptr) connection->control->data_conn = nullptr;
    if (connection->buf != nullptr) m2mb_os_free(connection->buf);
    m2mb_os_free(connection);
}

bool set_timeouts(int socket, std::uint32_t ms) {
    return set_timeout(socket, M2MB_SOCKET_SO_RCVTIMEO, ms) &&
           set_timeout(socket, M2MB_SOCKET_SO_SNDTIMEO, ms);
}

// All of a session's connections are of one context, so the later ones resume the first.
bool start_tls(ftpc_conn& connection, const ftpc_conn& control) {
    connection.sslConnHndl =
        m2mb_ssl_secure_socket(control.ssl_config, control.ssl_context, connection.handle, nullptr);
    if (connection.sslConnHndl == 0 ||
        m2mb_ssl_expect_host(connection.sslConnHndl, control.host) != M2MB_SSL_OK) {
        FTPC_ERROR("m2mb_ssl_secure_socket error");
        return false;
    }
    // What came before the handshake must never pass for a protected reply.
    connection.avail = 0;
    if (connection.direction != kControl) ftpc_flush(&connection);
    if (m2mb_ssl_connect(connection.sslConnHndl) != M2MB_SSL_OK) {
        FTPC_ERROR("m2mb_ssl_connect error");
        connection.sslConnHndl = 0;
        return false;
    }
    connection.issecure = true;
    return true;
}

}  // namespace ftpc
