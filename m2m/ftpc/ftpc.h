// The FTP client, for the firmware's services: two handles, each used by one task at a time.
//
//     m2mb_ftpc_handle* ftp = nullptr;
//     m2mb_ftpc_init(&ftp, on_event, context);
//     m2mb_ftpc_connect(ftp, "files.test:2121");      // over context 1, which is up
//     m2mb_ftpc_login(ftp, "user", "password");
//     ftpc_xfer_info into{.kind = M2MB_FTPC_BUFFER, .buffer = room, .length = sizeof room};
//     m2mb_ftpc_get(ftp, &into, "a.bin", M2MB_FTPC_BINARY);
//
// Every call waits for the server, and each command for a second before it is sent. They answer 1;
// 0 when the server refuses, the network fails, or a text holds a CR or LF; -1 for a bad argument.
//
// The way through this folder: ftpc.cpp has these calls, control.cpp sends commands and reads
// replies, data.cpp opens data connections, and transfers.cpp moves their bytes.
#pragma once

#include <cstdint>

struct m2mb_ftpc_handle;

// Only transfers with a buffer have events. A length has at most 65535 bytes.
enum M2MB_FTPC_EVENT : int {
    M2MB_FTPC_RX_START_EVT = 1,
    // The buffer holds `length` new bytes; a pause of 200 ms follows. When the callback gives the
    // `ftpc_xfer_info` a length of 0, the download ends there, and fails.
    M2MB_FTPC_RX_EVT = 2,
    M2MB_FTPC_RX_END_EVT = 3,  // also of a download that has broken off: see the call's result
    M2MB_FTPC_TX_START_EVT = 4,
    // These bytes have gone; a pause of 500 ms follows. With the last of the buffer, the callback
    // gives the `ftpc_xfer_info` new content or a length of 0.
    M2MB_FTPC_TX_EVT = 5,
    M2MB_FTPC_TX_END_EVT = 6,
};
using m2mb_ftpc_callback = void (*)(m2mb_ftpc_handle* handle, M2MB_FTPC_EVENT event,
                                    std::uint16_t length, void* buffer, void* context);

// With the values that follow each. They count from the next connect on, the time-out from the next
// command.
enum M2MB_FTPC_OPTION : int {
    M2MB_FTPC_CONF_CID = 0,      // 0 to 127, while not connected; 1 at first
    M2MB_FTPC_CONF_CID_GET = 1,  // std::uint8_t*
    // M2MB_SSL_CONFIG_T*, M2MB_SSL_CTXT_T*, which stay the caller's: commands and data go over TLS
    // (RFC 4217), or the connect fails. With a CA list the certificate must name the host.
    M2MB_FTPC_CONF_SSL = 2,
    M2MB_FTPC_CONF_MODE = 3,      // M2MB_FTPC_MODE
    M2MB_FTPC_CONF_FTPTO = 4,     // how long the server may be silent: 10000 to 500000 ms
    M2MB_FTPC_CONF_PIPIGNO = 5,   // 1: a PASV reply's private or local address is the server's
    M2MB_FTPC_CONF_PORT = 6,      // for a server text without one; 21 at first
    M2MB_FTPC_CONF_PDP_TYPE = 7,  // 0 to 2; only kept, as the next
    M2MB_FTPC_CONF_PDP_HANDLE = 8,
};

enum M2MB_FTPC_MODE : std::uint8_t {
    M2MB_FTPC_PASSIVE = 1,
    M2MB_FTPC_ACTIVE = 2,
    M2MB_FTPC_EXTENDED = 4,  // added to either: EPSV or EPRT
};

inline constexpr char M2MB_FTPC_ASCII = 'A';  // downloads only; CR LF becomes LF
inline constexpr char M2MB_FTPC_BINARY = 'I';

enum FTPC_LIB_TYPE : int {
    FTPC_LIB_DIR = 1,          // NLST
    FTPC_LIB_DIR_VERBOSE = 2,  // LIST
    FTPC_LIB_FILE_READ = 3,
    FTPC_LIB_FILE_WRITE = 4,
    FTPC_LIB_FILE_APPEND = 5,
};

enum M2MB_FTPC_KIND : std::uint8_t { M2MB_FTPC_FILE = 0, M2MB_FTPC_BUFFER = 1 };

// The local side of a transfer.
struct ftpc_xfer_info {
    std::uint8_t kind = M2MB_FTPC_FILE;
    const char* path = nullptr;  // of a file; a download without one is counted and dropped
    void* buffer = nullptr;
    std::uint32_t length = 0;  // of the buffer
    // The bytes that are to arrive; 0: unknown. A file that ends short of them is asked for again
    // from there, four times at most.
    std::uint32_t expected = 0;
};

int m2mb_ftpc_init(m2mb_ftpc_handle** out, m2mb_ftpc_callback callback, void* context);  // was null
int m2mb_ftpc_deinit(m2mb_ftpc_handle* handle);  // closes what is open, without QUIT
int m2mb_ftpc_conf(m2mb_ftpc_handle* handle, int count, int option, ...);  // `count` is not used

int m2mb_ftpc_connect(m2mb_ftpc_handle* handle, const char* server);  // "host" or "host:port"
int m2mb_ftpc_login(m2mb_ftpc_handle* handle, const char* user, const char* password);  // 57 each
int m2mb_ftpc_quit(m2mb_ftpc_handle* handle);  // with 0 it stays connected
int m2mb_ftpc_abort(m2mb_ftpc_handle* handle);
const char* m2mb_ftpc_last_response(m2mb_ftpc_handle* handle);  // its last line, or null

int m2mb_ftpc_chdir(m2mb_ftpc_handle* handle, const char* path);
int m2mb_ftpc_mkdir(m2mb_ftpc_handle* handle, const char* path);
int m2mb_ftpc_rmdir(m2mb_ftpc_handle* handle, const char* path);
int m2mb_ftpc_dele(m2mb_ftpc_handle* handle, const char* path);
int m2mb_ftpc_cdup(m2mb_ftpc_handle* handle);
int m2mb_ftpc_rename(m2mb_ftpc_handle* handle, const char* from, const char* to);
int m2mb_ftpc_size(m2mb_ftpc_handle* handle, const char* path, std::uint32_t* size, char mode);
// At most `count` characters of the reply behind its code, without a zero.
int m2mb_ftpc_mod_date(m2mb_ftpc_handle* handle, const char* path, char* out, std::uint32_t count);
int m2mb_ftpc_pwd(m2mb_ftpc_handle* handle, char* out, std::uint32_t capacity);
int m2mb_ftpc_pwd_verbose(m2mb_ftpc_handle* handle, char* out);  // 200 bytes of the reply

// A transfer has succeeded only when the server's final reply says so. A file whose expected bytes
// have all come may do without one.
int m2mb_ftpc_get(m2mb_ftpc_handle* handle, ftpc_xfer_info* local, const char* path, char mode);
// These two take a file; the second also no path.
int m2mb_ftpc_put(m2mb_ftpc_handle* handle, ftpc_xfer_info* local, const char* path, char mode);
int m2mb_ftpc_nlst(m2mb_ftpc_handle* handle, ftpc_xfer_info* local, const char* path);
// These two take a buffer, and a FTPC_LIB_TYPE. Only the download of a file has an offset.
int m2mb_ftpc_put_or_append(m2mb_ftpc_handle* handle, ftpc_xfer_info* local, const char* path,
                            char mode, int type, std::uint32_t offset);
int m2mb_ftpc_get_or_list(m2mb_ftpc_handle* handle, ftpc_xfer_info* local, const char* path,
                          char mode, int type, std::uint32_t offset);
