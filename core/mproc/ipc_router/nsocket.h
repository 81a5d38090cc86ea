// Datagram sockets of the message router, for those who think in sockets.
//
// Results are -1 for everything that is refused or fails.
#pragma once

#include <cstdint>

inline constexpr int kFamilyIpc = 27;
inline constexpr int kSocketDatagram = 1;

inline constexpr std::uint16_t kIpcService = 1;  // an address by service and instance
inline constexpr std::uint16_t kIpcPort = 2;     // by node and port

struct ipc_socket_address {
    std::uint16_t family;
    std::uint16_t kind;
    std::uint32_t service, instance;
    std::uint32_t node, port;
    std::uint8_t zeros[24];
};
static_assert(sizeof(ipc_socket_address) == 44);

// Socket options, by level.
inline constexpr int kRouterLevel = 0;
inline constexpr int kRouterControl = 1;         // no value: the socket gets notices, 20 bytes each
inline constexpr int kRouterControlService = 2;  // u32: of that service only
inline constexpr int kSocketLevel = 1;
inline constexpr int kSocketReceiveTimeout = 2;  // u32, ms; 0 waits for ever

inline constexpr int kReceiveNoWait = 2;  // flag

int nsocket(int family, int type);
int nsetsockopt(int socket, int level, int option, const void* value, std::uint32_t length);

// How many servers there are; `out` gets the address of the first. Instance 0xFFFF: any.
int ngetaddrinfo(std::uint32_t service, std::uint32_t instance, ipc_socket_address* out);

int nconnect(int socket, const ipc_socket_address* address, std::uint32_t length);
int nbind(int socket, const ipc_socket_address* name, std::uint32_t length);  // becomes its server

// The bytes sent. Only with a destination: `nconnect`'s or the one given.
int nsend(int socket, const void* data, std::uint32_t length, int flags);
int nsendto(int socket, const void* data, std::uint32_t length, int flags,
            const ipc_socket_address* address, std::uint32_t address_length);

// One datagram; what does not fit is lost. 0: the connected server has gone.
int nrecv(int socket, void* buffer, std::uint32_t size, int flags);
int nrecvfrom(int socket, void* buffer, std::uint32_t size, int flags, ipc_socket_address* from,
              std::uint32_t* address_length);

struct ipc_poll_entry {
    int socket;
    std::uint32_t ready;  // 1 when something can be received
};
// Waits until one is readable: how many are, 0 when the time (ms, -1 none) is over.
int npoll(ipc_poll_entry* sockets, std::uint32_t count, int timeout_ms);

int nclose(int socket);
