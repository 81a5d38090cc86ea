// TLS and DTLS clients over connected sockets of m2m/m2mb/socket.
//
// A context holds credentials, a configuration says how to negotiate, and `m2mb_ssl_secure_socket`
// makes a connection of both and a socket. With an authentication type the server's chain and dates
// are checked. No host name is sent or compared. m2m/sdk/samples/fetch.cpp shows the calls.
#pragma once

#include <cstdint>

#include "dataservices/netservice/ssl/ssl.h"

enum M2MB_SSL_ERROR : int {
    M2MB_SSL_OK = 0,
    M2MB_SSL_FAILED = -1,
    M2MB_SSL_BAD_PARAMETER = -6,
};

enum M2MB_SSL_VERSION : std::uint8_t {
    M2MB_SSL_TLS_1_0 = 0,
    M2MB_SSL_TLS_1_1 = 1,
    M2MB_SSL_TLS_1_2 = 2,
    M2MB_SSL_DTLS_1_0 = 3,
    M2MB_SSL_DTLS_1_2 = 4,
};
enum M2MB_SSL_AUTHENTICATION : std::uint8_t {
    M2MB_SSL_NO_AUTH = 0,
    M2MB_SSL_SERVER_AUTH = 1,
    M2MB_SSL_SERVER_CLIENT_AUTH = 2,
};
constexpr std::uint32_t m2mb_ssl_mode(M2MB_SSL_VERSION version, M2MB_SSL_AUTHENTICATION kind) {
    return version | kind << 8;
}

// The IANA numbers of the suites. A configuration names them by their places here.
inline constexpr std::uint16_t M2MB_SSL_SUITES[] = {
    0x008A, 0x008B, 0x008C, 0x008D, 0x00A8, 0x00A9, 0x00AE, 0x00AF, 0x002F, 0x0033, 0x0035,
    0x0039, 0x003C, 0x003D, 0x0067, 0x006B, 0x009C, 0x009D, 0x009E, 0x009F, 0xC004, 0xC005,
    0xC009, 0xC00A, 0xC00E, 0xC00F, 0xC013, 0xC014, 0xC023, 0xC024, 0xC025, 0xC026, 0xC027,
    0xC028, 0xC029, 0xC02A, 0xC02B, 0xC02C, 0xC02D, 0xC02E, 0xC02F, 0xC030, 0xC031, 0xC032,
    0xC09C, 0xC09D, 0xC09E, 0xC09F, 0xC0A0, 0xC0A1, 0xC0A2, 0xC0A3, 0xCC13, 0xCC14, 0xCC15,
};
inline constexpr std::uint32_t M2MB_SSL_MOST_SUITES = 9;

struct M2MB_SSL_CTXT_T;
struct M2MB_SSL_CONFIG_T;
using M2MB_SSL_CONNECTION = std::uint32_t;  // 0 is none

M2MB_SSL_CTXT_T* m2mb_ssl_create_ctxt();  // or null
void m2mb_ssl_delete_ctxt(M2MB_SSL_CTXT_T* context);

// `mode` is an `m2mb_ssl_mode`. Without suites the TLS layer offers its own. Null with an error.
M2MB_SSL_CONFIG_T* m2mb_ssl_create_config(std::uint32_t mode, const std::uint8_t* suites,
                                          std::uint32_t count, int* error);
int m2mb_ssl_delete_context(M2MB_SSL_CONFIG_T* config);  // deletes the configuration; 0 or -1

// With an authentication type the context must hold a CA list or a PSK table. The socket stays the
// caller's, to be closed after the shutdown.
M2MB_SSL_CONNECTION m2mb_ssl_secure_socket(M2MB_SSL_CONFIG_T* config, M2MB_SSL_CTXT_T* context,
                                           int s, int* error);
int m2mb_ssl_connect(M2MB_SSL_CONNECTION connection);  // 0; with -1 the connection is gone

// As `dxi_Net_SSL_Write`, `..._Read` and `..._Shutdown`, but for the end of what is read: 0 once
// when the server has ended the connection in order, and negative from then on. It is negative at
// once when the connection was cut off, and something may be missing. When nothing has come in the
// socket's receive time-out, it is negative too, with M2MB_SOCKET_SO_ERROR at `sock::kWouldBlock`,
// and the connection goes on.
int m2mb_ssl_write(M2MB_SSL_CONNECTION connection, const void* data, std::uint32_t length);
int m2mb_ssl_read(M2MB_SSL_CONNECTION connection, void* buffer, std::uint32_t length);
int m2mb_ssl_shutdown(M2MB_SSL_CONNECTION connection);

// For the firmware only: as `dxi_Net_SSL_Expect_Host`, but 0 or -1.
int m2mb_ssl_expect_host(M2MB_SSL_CONNECTION connection, const char* host);

// ---- Stored credentials, shared by name. The calls answer 0 or -1.

enum M2MB_SSL_CERT_TYPE : std::uint8_t {
    M2MB_SSL_CA_LIST = 0,
    M2MB_SSL_CERTIFICATE = 1,  // with its key
    M2MB_SSL_PSK_TABLE = 2,
};

using M2MB_SSL_BYTES_T = ssl_ca_input;
union M2MB_SSL_ITEMS_T {
    ssl_ca_list_input ca_list;
    ssl_certificate_input certificate;
    M2MB_SSL_BYTES_T psk_table;  // lines of "identity:hexadecimal key"
};
static_assert(sizeof(M2MB_SSL_ITEMS_T) == 44);

int m2mb_ssl_cert_store(std::uint8_t type, const M2MB_SSL_ITEMS_T& items, const char* name);
int m2mb_ssl_cert_load(M2MB_SSL_CTXT_T* context, std::uint8_t type, const char* name);
int m2mb_ssl_cert_delete(std::uint8_t type, const char* name);
