// The socket layer, as the protocols and the TLS layer see it. Clients use dxi_socket.h.
//
// The way through this folder: requests.cpp checks what a module asks, dxi_socket.cpp and
// select.cpp the arguments of a call; descriptors.cpp finds the socket; calls.cpp, transfer.cpp and
// options.cpp turn the call into requests to the socket's protocol, and wait. The protocols answer
// through state.cpp and buffers.cpp, and reach IP through transport.cpp.
//
// Everything about a socket is read and written under the stack lock.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/owned.h"
#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/socket/endpoint.h"
#include "dataservices/netservice/socket/sleepers.h"
#include "platform/packets/mbuf.h"

struct net_sock;

namespace sock {

// Bits of `so_state`.
inline constexpr std::uint16_t kNoDescriptor = 0x0001;  // closed, or not yet accepted
inline constexpr std::uint16_t kConnected = 0x0002;
inline constexpr std::uint16_t kConnecting = 0x0004;
inline constexpr std::uint16_t kDisconnecting = 0x0008;
inline constexpr std::uint16_t kCannotSend = 0x0010;
inline constexpr std::uint16_t kCannotReceive = 0x0020;
inline constexpr std::uint16_t kAtMark = 0x0040;
inline constexpr std::uint16_t kNeverWaits = 0x0100;
inline constexpr std::uint16_t kTlsDataPending = 0x0400;
inline constexpr std::uint16_t kInUpcall = 0x0800;
inline constexpr std::uint16_t kTlsToldOfClose = 0x1000;
inline constexpr std::uint16_t kConnectEnded = 0x2000;
inline constexpr std::uint16_t kDataLost = 0x8000;  // the peer has not acknowledged all

// Bits of `so_options`.
inline constexpr std::uint16_t kAccepting = 0x0002;
inline constexpr std::uint16_t kReusesAddress = 0x0004;
inline constexpr std::uint16_t kKeepsAlive = 0x0008;
inline constexpr std::uint16_t kDoesNotRoute = 0x0010;
inline constexpr std::uint16_t kLingers = 0x0080;
inline constexpr std::uint16_t kUrgentInline = 0x0100;
inline constexpr std::uint16_t kAcksSelectively = 0x0200;
inline constexpr std::uint16_t kScalesWindow = 0x0400;
inline constexpr std::uint16_t kBringsHeader = 0x2000;
inline constexpr std::uint16_t kSkipsSlowStart = 0x4000;

// Bits of `sb_flags`.
inline constexpr std::uint16_t kBufferLocked = 0x0001;
inline constexpr std::uint16_t kBufferAwaited = 0x0004;
inline constexpr std::uint16_t kBufferSelected = 0x0008;
inline constexpr std::uint16_t kMergesReceived = 0x0080;  // records of type MT_RXDATA
inline constexpr std::uint16_t kMergesSent = 0x0100;      // MT_TXDATA

// Bits of `pr_flags`.
inline constexpr std::uint32_t kAtomic = 0x01;
inline constexpr std::uint32_t kCarriesAddresses = 0x02;
inline constexpr std::uint32_t kNeedsConnection = 0x04;
inline constexpr std::uint32_t kWantsReceived = 0x08;

// `so_req`, with the two records that the handler gets.
enum class Request : int {
    kAttach = 0,
    kDetach = 1,
    kBind = 2,  // -, address
    kListen = 3,
    kConnect = 4,  // -, address
    kAccept = 5,   // -, address to fill
    kDisconnect = 6,
    kShutdown = 7,
    kReceived = 8,
    kSend = 9,  // data, address or null
    kAbort = 10,
    kReceiveOutOfBand = 13,   // record to fill, not null to peek
    kSendOutOfBand = 14,      // data
    kOwnName = 15,            // -, address to fill
    kPeerName = 16,           // -, address to fill
    kSetNonIpHandle = 22,     // -, the option's value
    kSetNonIpException = 23,  // -, the option's value
};

// What `so_ssl` is told, beside the error that dropped the connection.
inline constexpr int kEventReset = kReset;
inline constexpr int kEventPeerClosed = kShutDown;

// Results of `pr_send_packets`, beside those of port.h.
inline constexpr int kPacketsWouldBlock = -22;
inline constexpr int kPacketsNotConnected = -23;

inline constexpr std::uint32_t kDatagramBufferBytes = 32768;
inline constexpr unsigned kMostMemberships = 20;

}  // namespace sock

struct sockbuf {
    std::uint32_t sb_cc;  // bytes of data; address records don't count
    std::uint32_t sb_hiwat;
    mbuf* sb_mb;
    mbuf* sb_last;
    std::uint16_t sb_flags;
    std::uint32_t sb_timeo;  // stack ticks; 0: for ever

    std::uint32_t space() const { return sb_hiwat > sb_cc ? sb_hiwat - sb_cc : 0; }
};

struct net_multicast_options : ip_moptions {
    std::uint16_t count = 0;
    ip_mcast_group* groups[sock::kMostMemberships] = {};
};

// A protocol's entry in the switch. All but the handler may be null.
struct protosw {
    sock::Type pr_type;
    std::uint16_t pr_protocol;
    std::uint32_t pr_flags;
    // Serves `so_req` under the stack lock, without giving it up: 0, a socket error or a result of
    // port.h. It takes the data of a stream, also when it fails; all other records are only lent.
    int (*pr_usrreq)(net_sock* so, mbuf* data, mbuf* argument);
    // The largest datagram (65,535 when null), or the size of a stream's segments.
    std::uint32_t (*pr_largest)(const net_sock* so) = nullptr;
    // Sends ready packets, and takes them when it answers 0.
    int (*pr_send_packets)(net_sock* so, net_pkt* packet, mbuf* to) = nullptr;
    // The options that only this protocol has.
    int (*pr_setopt)(net_sock* so, int name, std::uint32_t value) = nullptr;
    int (*pr_getopt)(net_sock* so, int name, std::uint32_t* value) = nullptr;
    // Whether clients may not send, receive or select yet.
    bool (*pr_refused)(const net_sock* so) = nullptr;
};

struct net_sock {
    net_sock* next;
    void* so_pcb;  // the socket is not freed while its protocol keeps something here
    const protosw* so_proto;
    // Gets an event, or event 0 with received data, which it has taken when it answers 0.
    int (*so_ssl)(net_sock* so, net_pkt* data, int event);
    net_multicast_options* so_mopts;
    std::uint16_t so_options;
    sock::Family so_domain;
    int so_error;    // why the last call failed, or else `so_pending`
    int so_pending;  // what befell the socket and no call has reported: see `soerror`
    sock::Request so_req;
    std::int16_t so_linger;  // seconds
    std::uint16_t so_state;
    sock::Type so_type;
    std::uint16_t so_protocol;  // as it was asked for; may be 0
    sockbuf so_rcv;
    sockbuf so_snd;
    std::uint32_t so_arrived;  // bytes from a stream's peer, also those that cannot be read yet
    std::uint32_t so_oobmark;
    net_sock* so_head;  // the listening socket in one of whose two rings this one waits
    net_sock* so_q0;    // half-open connections
    net_sock* so_q;     // completed ones
    std::uint8_t so_q0len, so_qlen, so_qlimit;
    ip_socopts* so_ipopts;
    net_sig* so_wakeup;  // `so_sig`, or that of a select
    net_sig* so_sig;
    void* so_sslconn;  // the TLS layer's; then plain calls would read or send between its records
    int (*so_dtls)(net_pkt* packet, net_sock* so);  // 0: it has taken the packet

    int so_descriptor;  // 0: none
    sock::Sleepers so_sleepers;
    std::uint16_t so_holds;
    bool so_freed;

    bool is(std::uint16_t state) const { return (so_state & state) != 0; }
    bool has(std::uint16_t option) const { return (so_options & option) != 0; }
};

namespace sock {

// Keeps a socket's record readable for a scope, even if the socket is closed and freed meanwhile.
class Hold {
  public:
    explicit Hold(net_sock* so = nullptr) { reset(so); }
    ~Hold() { reset(nullptr); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

    void reset(net_sock* so);
    net_sock* get() const { return so_; }

  private:
    net_sock* so_ = nullptr;
};

net_sock* first_socket();        // of all that live, in the order of their making
bool is_writable(net_sock* so);  // as select sees it

// The TLS layer enters itself here; its hook for UDP is `udp_rx_hook`. They are called under the
// stack lock. A send from inside them never waits.
struct TlsHooks {
    // Takes a chain of in-order data. Not 0: something was delivered, or the connection failed.
    int (*tcp_receive)(net_sock* so, mbuf* chain);
    std::uint32_t (*tcp_space)(const net_sock* so);
    void (*closed)(net_sock* so);  // TCP's control block is gone
    // 0: it has taken the packet. Null: the datagram goes straight to the socket.
    int (*nonip_receive)(net_pkt* packet, net_sock* so);
    // The packets that modules got for sends with `kPacketChain`; null: none.
    const dxi::Owned* module_packets;
};
extern TlsHooks tls;

// The descriptors of modules, for every road by which these come; they are closed at the module's
// end. Ask `module_may_open` before making one: the last four are kept for the firmware.
extern const dxi::Owned kModuleSockets;
// A socket for a service that acts for the calling thread, or -1. For a module it counts
// against what modules may hold, but the module cannot name it.
int open_for_caller(Family family, Type type = kStream);
bool module_may_open();

}  // namespace sock

// ---- Start-up

void net_proto_register(const protosw& protocol);  // in the place of its type
int net_sock_tables_init(std::uint32_t sockets);   // 0, or -1 for more than 24
extern const kron_dxi_handler dxi_socket_dispatch;

// ---- Descriptors

// Entries of a family's operation table. They take descriptors, and answer as dxi_socket.h says.
struct net_sock_ops {
    int (*socket)(int type, int protocol, net_sock* existing);
    int (*bind)(int s, const void* address, int length);
    int (*listen)(int s, int backlog);
    int (*accept)(int s, void* address);  // null, or room for an address of the family
    int (*connect)(int s, const void* address, int length);
    int (*setsockopt)(int s, int level, int name, const void* value, int length);
    int (*getsockopt)(int s, int level, int name, void* value, int length);
    int (*close)(int s);
    int (*recvfrom)(int s, void* buffer, int length, int flags, void* from, int* from_length);
    int (*sendto)(int s, const void* buffer, int length, int flags, const void* to, int to_length);
    int (*last_error)(int s);
    int (*getpeername)(int s, void* address, int* length);
    int (*getsockname)(int s, void* address, int* length);
    int (*shutdown)(int s, int how);
};

// Null when the descriptor names no socket. Neither takes a lock: the socket is good until the
// next kernel call, or as long as the stack lock or a `sock::Hold` is held.
net_sock* net_sock_of(int s);
const net_sock_ops* net_sock_ops_of(int s);

// ---- Calls on a socket. They take the stack lock, leave their result in `so_error`, and answer -1
// on failure, also for a socket that has been closed. With the lock already held they never wait.

net_sock* net_sock_create(int domain, int type, int protocol);  // null on failure
int net_sock_bind(net_sock* so, const void* address, int length);
int net_sock_listen(net_sock* so, int backlog);
net_sock* net_sock_accept(net_sock* so, void* address);  // null on failure
int net_sock_connect(net_sock* so, const void* address, int length);
int net_sock_setopt(net_sock* so, int level, int name, const void* value, int length);
int net_sock_getopt(net_sock* so, int level, int name, void* value, int length);
int net_sock_send(net_sock* so, const void* buffer, int length, int flags, const void* to,
                  int to_length);
int net_sock_recv(net_sock* so, void* buffer, int length, int flags, void* from, int* from_length);
int net_sock_shutdown(net_sock* so, int how);
int net_sock_close(net_sock* so);
int net_sock_errno(net_sock* so);  // and clears it
int net_sock_name(net_sock* so, void* address, int* length, bool peer);

// ---- For the protocols and the TLS layer, under the stack lock

bool net_sock_is_open(const net_sock* so);  // any pointer may be asked about
int sorequest(net_sock* so, sock::Request request, mbuf* data = nullptr, mbuf* argument = nullptr);

// Gives the stack lock up while it waits. False when the caller's module has ended.
bool net_sock_sleep(net_sock* so, std::int32_t timeout);
void net_sock_wakeup(net_sock* so);
void sowakeup(net_sock* so, sockbuf* buffer);  // if somebody waits for that buffer
// The next receive that finds no data, or the connect under way, fails with this error.
void soerror(net_sock* so, int error);

void soisconnecting(net_sock* so);
void soisconnected(net_sock* so);
void soisdisconnecting(net_sock* so);
void soisdisconnected(net_sock* so);
void socantsendmore(net_sock* so);
void socantrcvmore(net_sock* so);
net_sock* sonewconn(net_sock* listening);  // null when the backlog is full, or without memory
void sofree(net_sock* so);                 // once it has neither control block nor descriptor

void sbreserve(sockbuf* buffer, std::uint32_t limit);
void soreserve(net_sock* so, std::uint32_t send_limit, std::uint32_t receive_limit);
void sbappend(sockbuf* buffer, mbuf* chain);  // takes the chain
// The same behind a record with that socket address. False, and the chain stays the caller's,
// without room or memory.
bool sbappendaddr(sockbuf* buffer, std::span<const std::uint8_t> address, mbuf* chain);
void sbdrop(sockbuf* buffer, std::uint32_t bytes);
void sbflush(sockbuf* buffer);
mbuf* sbtake(sockbuf* buffer);                                     // all its records
bool sbwait(net_sock* so, sockbuf* buffer, std::int32_t timeout);  // as `net_sock_sleep`

// What a socket is to keep until it is read, which may be never: the packet itself, or a copy
// outside the packet buffers when few of these are free. Null without memory, and when the socket's
// buffer then holds many records.
namespace sock {
net_pkt* to_be_kept(const sockbuf& buffer, net_pkt* packet);
}
// Queues a received datagram and wakes the readers; `from` is null for a protocol without
// addresses. `kNoBuffers`, and the packet stays the caller's, when the socket is full.
int soqueue_datagram(net_sock* so, net_pkt* packet, const sock::Endpoint* from);
