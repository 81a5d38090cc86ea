// Sockets as the firmware's clients and customers' modules use them. The numbers are the stack's
// own, not the host's.
//
// Every call runs in the caller's task and answers -1 on failure. Where the descriptor named a
// socket, `dxi_errno` then tells why.
#pragma once

#include <cstdint>

namespace sock {

enum Family : std::uint16_t { kInet = 2, kInet6 = 3, kNonIp = 11 };
enum Type : std::uint8_t { kStream = 1, kDatagram = 2, kRaw = 3, kNonIpData = 4 };
enum Protocol : std::uint16_t { kTcp = 6, kUdp = 17, kNonIpProtocol = 254, kAllProtocols = 255 };
enum Shutdown : int { kStopReceiving = 0, kStopSending = 1, kStopBoth = 2 };

enum MessageFlag : int {
    kOutOfBand = 0x01,
    kPeek = 0x02,
    kDoNotRoute = 0x04,
    kDoNotWait = 0x20,
    kPacketChain = 0x1000,  // the buffer is a packet, which a send that succeeds takes over
};

enum Error : int {
    kNoBuffers = 1,
    kTimedOut = 2,
    kAlreadyConnected = 3,
    kNotSupported = 4,
    kAborted = 5,
    kWouldBlock = 6,
    kRefused = 7,
    kReset = 8,
    kNotConnected = 9,
    kAlreadyDisconnecting = 10,
    kInvalid = 11,
    kMessageTooLong = 12,
    kBrokenPipe = 13,
    kAddressRequired = 14,
    kShutDown = 15,
    kNoSuchOption = 16,
    kOutOfBandArrived = 17,
    kNoMemory = 18,
    kAddressNotAvailable = 19,
    kAddressInUse = 20,
    kFamilyNotSupported = 21,
    kInProgress = 22,
    kLowerLayer = 23,
    kNotASocket = 24,
    kInternal = 27,
    kTooManyReferences = 28,
    kOtherInternal = 29,
    kUnreachable = 30,
};

// Every level but `kIpLevel` means the socket level.
enum Level : int { kSocketLevel = -1, kIpLevel = 1 };

enum IpOption : int {
    kIpTos = 3,  // a byte
    kIpTtl = 4,  // a byte
    kIpScope = 14,
    kIpExtra = 15,  // a byte
    kIpSelectiveAck = 512,
    kIpWindowScale = 1024,
};

// The value is a 32-bit word unless the line says otherwise. A shorter one counts as filled up
// with zeros.
enum Option : int {
    kDebug = 1,
    kHeaderIncluded = 2,
    kReuseAddress = 4,
    kKeepAlive = 8,
    kMulticastInterface = 9,  // its IPv4 address
    kMulticastTtl = 10,       // a byte
    kMulticastLoop = 11,      // a byte
    kAddMembership = 12,      // dxi_ip_mreq
    kDropMembership = 13,
    kRouteless = 16,            // read only
    kPassedSources = 17,        // a list of dxi_source; not for modules
    kBroadcast = 32,            // read only
    kMulticastInterface6 = 80,  // its index, counted from 1
    kMulticastHops6 = 81,
    kMulticastLoop6 = 82,
    kJoinGroup6 = 83,  // dxi_ipv6_mreq
    kLeaveGroup6 = 84,
    kLinger = 128,  // dxi_linger
    kOutOfBandInline = 256,
    kSelectiveAck = 512,
    kSendBuffer = 4097,
    kReceiveBuffer = 4098,
    kSendTimeout = 4101,  // set as dxi_timeval, read in ticks of 19,200 a second
    kReceiveTimeout = 4102,
    kPendingError = 4103,
    kSocketType = 4104,
    kMaxMessage = 4112,  // the same as `kMaxSegment`
    kBytesToReceive = 4113,
    kBytesToSend = 4114,  // or not acknowledged; fails when the connection has ended before that
    kOwnAddress = 4115,
    kSetNonBlocking = 4116,  // no value
    kSetBlocking = 4117,     // no value
    kNonBlocking = 4118,
    kTlsUpcall = 4119,  // the value is the function; not for modules
    kOwnWakeUp = 4120,  // no value
    kDtlsHook = 4121,   // the value is the function; not for modules
    kAckDelayMs = 8193,
    kNoAckDelay = 8194,
    kMaxSegment = 8195,
    kNoDelay = 8196,
    kMaxRetransmissions = 8197,
    kExpirySeconds = 8198,
    kFirstRetransmissionSeconds = 8199,
    kKeepIdle = 8200,  // set in seconds, read in half seconds
    kKeepInterval = 8201,
    kKeepCount = 8208,
    kNoSlowStart = 0x4000,
    kNonIpHandle = 0x10000,
    kNonIpException = 0x20000,  // a byte
};

// The options that are not for modules.
constexpr bool carries_pointer(int option) {
    return option == kPassedSources || option == kTlsUpcall || option == kDtlsHook;
}

inline constexpr int kForever = -1;  // as the time-out of `dxi_select`
inline constexpr unsigned kSetSize = 16;

// Between host and network order, either way.
constexpr std::uint16_t swap16(std::uint16_t value) { return __builtin_bswap16(value); }
constexpr std::uint32_t swap32(std::uint32_t value) { return __builtin_bswap32(value); }

}  // namespace sock

// Ports and addresses are in network order.
struct dxi_sockaddr_in {
    std::uint16_t family = sock::kInet;
    std::uint16_t port = 0;
    std::uint32_t address = 0;
    std::uint8_t zero[8] = {};
};
static_assert(sizeof(dxi_sockaddr_in) == 16);

struct dxi_sockaddr_in6 {
    std::uint16_t family = sock::kInet6;
    std::uint16_t port = 0;
    std::uint32_t flow = 0;
    std::uint8_t address[16] = {};
    std::uint32_t scope = 0;  // of a link-local address: the interface, counted from 1
};
static_assert(sizeof(dxi_sockaddr_in6) == 28);

// Only the `dxi_fd_*` calls look inside.
struct dxi_fdset {
    std::uint32_t count;
    void* sockets[sock::kSetSize];
};
static_assert(sizeof(dxi_fdset) == 68);

struct dxi_timeval {
    std::uint32_t seconds, microseconds;
};
struct dxi_linger {
    std::int32_t on;
    std::int16_t seconds;
};
struct dxi_ip_mreq {
    std::uint32_t group, interface_address;
};
struct dxi_ipv6_mreq {
    std::uint8_t group[16];
    std::uint32_t interface_index;
};
struct dxi_source {
    dxi_source* next;
    std::uint8_t address[sizeof(dxi_sockaddr_in6)];  // a socket address of the socket's family
};

// A descriptor. Family `kNonIp` goes with type `kNonIpData` only.
int dxi_socket(int family, int type, int protocol);
int dxi_bind(int s, const void* address, int length);
int dxi_listen(int s, int backlog);
// The new connection's descriptor. `address`, if given, gets as much of the peer's as `*length`
// has room for.
int dxi_accept(int s, void* address, int* length);
int dxi_connect(int s, const void* address, int length);
int dxi_setsockopt(int s, int level, int name, const void* value, int length);
int dxi_getsockopt(int s, int level, int name, void* value, int length);
// Calls that wait on the socket in other tasks end with -1.
int dxi_socketclose(int s);
int dxi_errno(int s);

// The number of bytes; a receive gives 0 when the peer has ended the stream. A stream send that
// may not wait gives what it could queue, or -1 with `kNoBuffers`.
int dxi_recvfrom(int s, void* buffer, int length, int flags, void* from, int* from_length);
int dxi_recv(int s, void* buffer, int length, int flags);
int dxi_sendto(int s, const void* buffer, int length, int flags, const void* to, int to_length);
int dxi_send(int s, const void* buffer, int length, int flags);

// Leaves in each given set the sockets that are ready, and answers how many these are.
int dxi_select(dxi_fdset* read, dxi_fdset* write, dxi_fdset* exceptions, int timeout_ms);
int dxi_fd_zero(dxi_fdset* set);
int dxi_fd_clr(int s, dxi_fdset* set);  // also, with -1, when it was just closed
int dxi_fd_set(int s, dxi_fdset* set);  // a full set stays as it is
int dxi_fd_isset(int s, const dxi_fdset* set);

int dxi_getsockname(int s, void* address, int* length);
int dxi_getpeername(int s, void* address, int* length);
int dxi_shutdown(int s, int how);
