// The record of a control or a data connection, and what works on it. Unless a line says otherwise
// the calls answer 1 or 0.
#pragma once

#include <string_view>

#include "m2m/ftpc/ftpc.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/m2mb/trace/trace.h"

#define FTPC_FATAL(text) TRACE(FATAL, "Ftpc_Fatal: %s", text)
#define FTPC_ERROR(text) TRACE(ERROR, "Ftpc_Err: %s", text)
#define FTPC_LOG(text) TRACE(LOG, "Ftpc_Log: %s", text)
#define FTPC_DEBUG(text) TRACE(DEBUG, "Ftpc_Debug: %s", text)

namespace ftpc {

inline constexpr int kLineBufferSize = 8192;
inline constexpr std::size_t kLongestCommand = 1021;

// The first digit that a reply must have. A negative value allows either of its two.
enum Expected : int { kBegun = '1', kComplete = '2', kNeedsMore = '3', kCompleteOrAborted = -24 };

enum Direction : std::uint32_t { kControl = 0, kRead = 1, kWrite = 2, kAppend = 3 };

union Address {
    Address() : four() {}
    int size() const { return four.family == M2MB_SOCKET_INET6 ? sizeof six : sizeof four; }

    M2MB_SOCKADDR_IN_T four;  // family and port lie alike in both
    M2MB_SOCKADDR_IN6_T six;
};

inline bool has_line_end(std::string_view text) { return text.find_first_of("\r\n") != text.npos; }

}  // namespace ftpc

struct ftpc_conn {
    bool has_tls() const { return sslConnHndl != 0 && issecure; }
    int channel() const { return has_tls() ? static_cast<int>(sslConnHndl) : handle; }

    int handle = -1;  // the socket
    ftpc::Direction direction = ftpc::kControl;
    ftpc_conn* control = nullptr;    // of a data connection
    ftpc_conn* data_conn = nullptr;  // of the control connection, while one is open

    // Received and not yet taken. Binary data has no line buffer.
    char* buf = nullptr;
    char* rd_pos = nullptr;
    int avail = 0;

    std::uint32_t idle_sec = 0, idle_usec = 0;
    // After each idle period and each progress step. 0 stops a download.
    int (*idle_callback)(ftpc_conn* connection, std::uint32_t bytes, void* argument) = nullptr;
    void* idle_arg = nullptr;
    std::uint32_t progress_step = 0;
    std::uint32_t bytes_total = 0, bytes_since_progress = 0;
    std::uint32_t wire_bytes = 0;  // of what was handed out, before CR LF became LF
    bool has_failed = false;       // its stream has not ended: it broke, fell silent or was stopped
    bool owes_reply = false;       // of the control connection: one has not come in time

    std::uint32_t conn_mode = M2MB_FTPC_PASSIVE;
    std::uint8_t cid = 0;
    std::uint8_t ps_ss_family = 0;
    ftpc::Address server;
    bool PIPIgno = false;
    std::uint32_t RCVTO = 0;  // in ms; 0: none

    M2MB_SSL_CONFIG_T* ssl_config = nullptr;
    M2MB_SSL_CTXT_T* ssl_context = nullptr;
    char host[256] = "";  // whom the certificates must name
    bool issecure = false;
    M2MB_SSL_CONNECTION sslConnHndl = 0;

    char reply[1024] = "";  // the last line, or why the client has given up
};

struct ftpc_xfer_par {
    m2mb_ftpc_handle* handle;
    ftpc_conn* nControl;
    m2mb_ftpc_callback callback;
    void* context;
    int typ;
    char mode;
    std::uint32_t offset;
};

// ---- control.cpp

// Takes the socket over, also when it fails, and reads the greeting.
int ftpc_socket_control_set(ftpc_conn** nControl, int socket);
int ftpc_send_cmd(const char* command, int expected, ftpc_conn* nControl);
int ftpc_read_resp(int expected, ftpc_conn* nControl);
// The characters stored, with a zero behind them; -1 at the end, or for a failure. A line that is
// too long comes in pieces, on the control connection as an empty text.
int ftpc_read_line(char* out, int size, ftpc_conn* connection);
void ftpc_flush(ftpc_conn* connection);  // drops what comes unasked within a second
// `channel` is a socket or a TLS connection. The number of bytes, 0 at the end, or -1.
int ftpc_net_read(int channel, void* buffer, int size, bool is_tls);
int ftpc_net_write(int channel, const void* data, int length, bool is_tls);
int ftpc_socket_wait(ftpc_conn* connection);

namespace ftpc {

[[gnu::format(printf, 3, 4)]] int send(ftpc_conn& control, int expected, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void set_reply(ftpc_conn& control, const char* format, ...);
void set_reply_to_socket_error(ftpc_conn& control);

ftpc_conn* make_connection(int socket, bool reads_lines);  // closes the socket when it fails
void destroy(ftpc_conn* connection);                       // with its TLS and its socket
bool set_timeouts(int socket, std::uint32_t ms);
bool start_tls(ftpc_conn& connection, const ftpc_conn& control);

}  // namespace ftpc

// ---- data.cpp

// Opens a data connection and has the server begin. The second can leave the command TYPE out.
int ftpc_access(const char* path, int typ, char mode, ftpc_conn* nControl, ftpc_conn** nData,
                std::uint32_t offset);
int m2mb_ftpc_utility_access(const char* path, int typ, char mode, ftpc_conn* nControl,
                             ftpc_conn** nData, std::uint32_t offset, bool skips_type);
// The bytes moved; 0 at the end and for a failure, for which the second gives -1.
int ftpc_read(void* buffer, int size, ftpc_conn* nData);
int m2mb_ftpc_utility_read(void* buffer, int size, ftpc_conn* nData);
int ftpc_write(const void* data, int length, ftpc_conn* nData);
inline constexpr auto& m2mb_ftpc_utility_write = ftpc_write;
// Of a data connection: whether the final reply is good. Of the control connection: 0.
int ftpc_close(ftpc_conn* connection);

// ---- transfers.cpp

int ftpc_xfer_file(const ftpc_xfer_info* info, const char* path, const ftpc_xfer_par* par);
int ftpc_xfer_buffer(const ftpc_xfer_info* info, const char* path, const ftpc_xfer_par* par);
