// Requests of customer modules to the SSL family. The response's word is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"
#include "m2m/m2mb/ssl/ssl.h"

// With an M2MB_REQUEST_T, unless the line says otherwise.
enum M2MB_SSL_SUBFUNCTION : std::uint16_t {
    M2MB_SSL_CREATE_CTXT = 0,
    M2MB_SSL_CREATE_CONFIG = 1,  // M2MB_SSL_NEW_CONFIG_T
    M2MB_SSL_SECURE_SOCKET = 2,  // M2MB_SSL_SECURE_T
    M2MB_SSL_CONNECT = 3,
    M2MB_SSL_WRITE = 4,  // M2MB_SSL_TRANSFER_T, here and in the next
    M2MB_SSL_READ = 5,
    M2MB_SSL_SHUTDOWN = 6,
    M2MB_SSL_DELETE_CTXT = 7,
    M2MB_SSL_DELETE_CONFIG = 8,
    M2MB_SSL_CERT_STORE = 9,  // M2MB_SSL_CERT_T; in the next two up to `type`
    M2MB_SSL_CERT_LOAD = 10,
    M2MB_SSL_CERT_DELETE = 11,
    M2MB_SSL_UNSERVED = 12,
};

struct M2MB_SSL_NEW_CONFIG_T {
    M2MB_REQUEST_T about;
    std::uint32_t mode;
    const std::uint8_t* suites;
    std::uint32_t count;
    int* error;
};
static_assert(sizeof(M2MB_SSL_NEW_CONFIG_T) == 24);

struct M2MB_SSL_SECURE_T {
    M2MB_REQUEST_T about;  // the new connection
    std::uint32_t config, context;
    std::uint32_t socket;  // a handle of the socket family
    int* error;
};
static_assert(sizeof(M2MB_SSL_SECURE_T) == 24);

struct M2MB_SSL_TRANSFER_T {
    M2MB_REQUEST_T about;
    std::uint32_t length;
    void* buffer;
    std::uint32_t unused;
};
static_assert(sizeof(M2MB_SSL_TRANSFER_T) == 20);

struct M2MB_SSL_CERT_T {
    M2MB_REQUEST_T about;
    const char* name;
    std::uint16_t unused;
    std::uint8_t type;
    M2MB_SSL_ITEMS_T items;
};
static_assert(sizeof(M2MB_SSL_CERT_T) == 60 && offsetof(M2MB_SSL_CERT_T, items) == 16);
inline constexpr std::uint16_t M2MB_SSL_CERT_NAME_SIZE = 15;
