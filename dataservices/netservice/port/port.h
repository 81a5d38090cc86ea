// What the IP stack stands on: its results, locks, tasks, signals, clock, memory, queues, packet
// chains and console. The stack calls these and never the kernel layer itself.
//
// The way through `netservice`: a frame enters at `netmgr/rmnet`, waits in `rcvdq`, and `pktdemux`
// (start) hands it to `ipv4` or `ipv6`. What lies above those is reached through hooks.h. On its
// way out, a socket's packet goes through its protocol (`udp`, `tcp`) and `socket/transport` to the
// same two, and leaves by its interface's `packet_send`.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "core/debugtools/ulog/ulog.h"
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"
#include "platform/packets/packets.h"

namespace net {

// ---- Results

inline constexpr int kOk = 0;
inline constexpr int kQueued = 1;   // the packet waits for its neighbour's link address
inline constexpr int kDropped = 2;  // not an error: the packet was not for us
inline constexpr int kFailed = -1;
inline constexpr int kNotTaken = -10;     // nobody wanted the packet; it is still the caller's
inline constexpr int kBadArgument = -11;  // or a bad header
inline constexpr int kNotSupported = -12;
inline constexpr int kNoMemory = -20;
inline constexpr int kNoBuffer = -21;
inline constexpr int kNoEntry = -22;
inline constexpr int kTimedOut = -24;
inline constexpr int kNoWayToSend = -30;
inline constexpr int kBadChecksum = -32;  // or a bad length
inline constexpr int kNoRoute = -33;      // or the interface is down
inline constexpr int kNoSource = -34;     // no address to send from
inline constexpr int kCopyFailed = -36;
inline constexpr int kHeaderUnreadable = -37;
inline constexpr int kNotBridged = -42;
inline constexpr int kBadAddress = -20021;
inline constexpr int kNoInterface = -20022;

// ---- Time. Time-outs are in stack ticks; any but 0 lasts at least one tick of the kernel.

inline constexpr std::uint32_t kTicksPerSecond = 19200;
inline constexpr std::uint64_t kCountsPerStackTick = 1000;  // of the counter at 19.2 MHz
inline constexpr std::int32_t kForever = -1;
inline constexpr std::int32_t kNoWait = 0;

constexpr std::uint64_t ticks_of_ms(std::uint64_t ms) { return ms * kTicksPerSecond / 1000; }
// Right across the wrap, for deadlines of up to 111,848 s.
constexpr bool is_due(std::uint32_t deadline, std::uint32_t now) {
    return static_cast<std::int32_t>(deadline - now) <= 0;
}
std::uint64_t long_ticks();  // the same clock without the wrap, for what lies further ahead

// ---- Locks. Their owner may take them again. The order is descriptors, stack, socket buffers.

inline constexpr int kReceivedLock = 1;  // `rcvdq`
inline constexpr int kPoolLock = 2;      // taken by `pk_alloc` and `pk_free` themselves
inline constexpr int kSocketBufferLock = 3;
inline constexpr int kStackLock = 4;  // sockets, protocols, routes, interfaces
inline constexpr int kRegionLock = 5;
inline constexpr int kDnsLock = 7;
inline constexpr int kDnsProxyLock = 8;
inline constexpr int kPingLock = 9;
inline constexpr int kDescriptorLock = 10;
inline constexpr int kSslLock = 11;
inline constexpr int kDeviceInfoLock = 12;
inline constexpr int kLocks = 14;

inline constexpr int kLockBusy = -2;

}  // namespace net

// 0; -1 for no such lock; `kLockBusy` when it was not had in time.
int net_resource_lock(int index, std::int32_t timeout);
int net_resource_unlock(int index);  // 0; -1 before the locks exist; an index above 13 itself
inline void net_enter_crit() {}      // queues are guarded by their users' locks
inline void net_exit_crit() {}

std::uint32_t net_cticks();
int net_sysclk_read(std::uint32_t (&words)[2]);  // the 19.2 MHz counter, low word first
void net_sleep_ticks(std::uint32_t counts);      // of that counter, not of the stack's clock
void net_sleep_ms(std::uint32_t ms);

// ---- Tasks and signals

using net_task = kron_thread_t;
using net_sig = kron_signal_t;

int net_task_create(void (*entry)(void* argument), std::uint32_t stack_bytes, const char* name,
                    std::uint16_t priority, std::uint32_t reserved, void* argument, net_task* out);
int net_task_suspend(net_task task);  // null: the caller
int net_task_resume(net_task task);
int net_task_exit(net_task task);  // null ends the caller; -1 for any other task
void net_task_yield();

net_sig* net_sig_alloc();                                  // null without memory
void net_sig_free(net_sig* signal);                        // null is ignored
int net_sig_create(net_sig* signal, const net_sig* like);  // `like` may be null
int net_sig_delete(net_sig* signal);
// Waits for bit 1 and clears it. 0; `kTimedOut`; -1 when the signal was deleted meanwhile.
int net_sig_wait(net_sig* signal, std::int32_t timeout);
void net_sig_set(net_sig* signal, std::uint32_t bits);
void net_sig_post(net_sig* signal);  // sets bit 1

// ---- Memory

void* net_calloc(std::uint32_t size);  // null when there is no room
void net_free(void* block);
void net_memcpy(void* to, const void* from, std::uint32_t size);

// ---- Queues of packets

struct net_q {
    net_pkt* head;
    net_pkt* tail;
    std::uint32_t length;
    std::uint32_t high_water;
    std::uint32_t low_water;
};
void net_q_put(net_q* queue, net_pkt* packet);
net_pkt* net_q_get(net_q* queue);                   // null when it is empty
net_pkt* net_q_del(net_q* queue, net_pkt* packet);  // null when it is not in the queue

extern net_q rcvdq;  // received packets, for `netmain`

// ---- Chains. Offsets count from `data` of the first buffer.

// Writes over what is there and on behind it, as far as the buffers reach; the lengths cover what
// was written. The bytes written; -1 for a null or negative argument, or an offset past the end.
int net_pkt_copy_in(net_pkt* packet, int offset, const void* data, int length);
// Up to `length` bytes. The bytes copied; -1 for a null or negative argument.
int net_pkt_copy_out(const net_pkt* packet, int offset, void* out, int length);
// 0; -1 when the source holds less, or the destination has no room for it.
int net_pkt_copy_chain(net_pkt* to, int to_offset, const net_pkt* from, int from_offset,
                       int length);
// Copies into the room in front of the data; here the offset counts from the start of the first
// buffer. With `becomes_data` the packet begins with these bytes afterwards. 0 or -1.
int net_pkt_place(net_pkt* packet, int offset, const void* data, int length, bool becomes_data);
// The free bytes in front of the data. `enough`, which may be null: `wanted` of them lie in the
// buffer in which the data begins.
int net_pkt_headroom(const net_pkt* packet, int wanted, bool* enough);
// Both free the buffers that they empty, but for one, and copy what they remove to `out`. They
// change nothing when the packet is shorter: then -1, or null instead of the new first buffer.
int net_pkt_trim_tail(net_pkt* packet, int count, void* out = nullptr);
[[nodiscard]] net_pkt* net_pkt_trim_head(net_pkt* packet, int count, void* out = nullptr);

// What a new first buffer takes over from the old one.
inline constexpr std::uint32_t kKeepTag = 0x01;
inline constexpr std::uint32_t kKeepInterface = 0x02;
inline constexpr std::uint32_t kKeepHosts = 0x04;
inline constexpr std::uint32_t kKeepType = 0x08;  // and the flags
inline constexpr std::uint32_t kKeepMulticastOptions = 0x10;
inline constexpr std::uint32_t kKeepIpOptions = 0x20;
inline constexpr std::uint32_t kKeepAll = 0x3F;
// Brings the first `count` bytes into the first buffer, which may be another one afterwards. 0; -1
// without a buffer or when the packet is shorter. Either way `*packet` is the caller's.
int net_pkt_pullup(net_pkt** packet, int count, std::uint32_t keep = kKeepAll);

// ---- The console: the first serial port, when "/datatx/vcon_config" begins with "1"

[[gnu::format(printf, 1, 2)]] void netcon_printf(const char* format, ...);
void netcon_write(std::uint32_t length, const char* text);

namespace net {

bool holds_lock(int index);  // the calling thread

// Holds one of the locks for a scope.
class Locked {
  public:
    explicit Locked(int index = kStackLock) : index_(index) { net_resource_lock(index_, kForever); }
    ~Locked() { net_resource_unlock(index_); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

  private:
    const int index_;
};

// Gives a held lock up for a scope.
class Unlocked {
  public:
    explicit Unlocked(int index = kStackLock) : index_(index) { net_resource_unlock(index_); }
    ~Unlocked() { net_resource_lock(index_, kForever); }
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

  private:
    const int index_;
};

// The signals of the stack's tasks. A task with nothing to time sleeps until it is woken.
enum class Signal {
    kNetmain,
    kTcpTick,
    kFragmentTick,
    kArpNatTick,
    kDnsProxy,
    kPingReply,
    kDnsTick,
    kDnsAnswer,
    kCount,
};
net_sig* signal_of(Signal signal);  // null before the start
void wake(Signal signal);

// Puts a packet with its interface and type on `rcvdq`, and wakes `netmain`.
void queue_received(net_pkt* packet);
void loop_back(net_pkt* packet, std::uint16_t type);  // the same for a packet of our own
void free_all(net_q& queue);

// A packet of `length` bytes, still to be written, with room for headers in front. Null without a
// buffer, here and below.
net_pkt* alloc_packet(std::uint32_t headroom, std::uint32_t length);
net_pkt* make_packet(std::uint32_t headroom, std::span<const std::uint8_t> bytes);
net_pkt* copy_packet(const net_pkt* packet);  // with all it carries
// The packet in one buffer. Frees it, and gives null, when that cannot be.
[[nodiscard]] net_pkt* flatten(net_pkt* packet);
// Makes the packet `count` bytes longer at its front, where `data` then points, if need be with a
// new first buffer. Frees it, and gives null, when there is none.
[[nodiscard]] net_pkt* prepend(net_pkt* packet, std::uint32_t count);
void append(net_pkt* packet, net_pkt* tail);  // takes `tail` into the chain
std::uint32_t segment_count(const net_pkt* packet);

// Reads up to `Most` bytes from anywhere in a chain; reading past the packet's end marks it.
template <std::size_t Most>
class Peek {
  public:
    Peek(const net_pkt* packet, std::uint32_t offset)
        : in_(bytes_.data(), std::max(net_pkt_copy_out(packet, offset, bytes_.data(), Most), 0)) {}
    Peek(const Peek&) = delete;
    Peek& operator=(const Peek&) = delete;

    ByteReader& reader() { return in_; }

  private:
    std::array<std::uint8_t, Most> bytes_;
    ByteReader in_;
};

// A header of protocols.h from anywhere in a chain; false when it is not there whole.
template <typename Header>
bool read_at(const net_pkt* packet, std::uint32_t offset, Header& header) {
    return header.read(Peek<Header::kSize>(packet, offset).reader());
}

// Writes it over the packet's first bytes, which lie in one buffer.
template <typename Header>
void write_first(net_pkt* packet, const Header& header) {
    ByteWriter out(packet->bytes());
    header.write(out);
}

// Frees the packet and hands the result on.
inline int drop(net_pkt* packet, int result) {
    pk_free(packet);
    return result;
}

// The Internet checksum. What is added is summed as one run of bytes.
class Checksum {
  public:
    Checksum& add(std::span<const std::uint8_t> bytes);
    Checksum& add(const net_pkt* packet, std::uint32_t offset = 0);  // to its end
    Checksum& add16(std::uint16_t value);
    std::uint16_t sum() const;  // folded and not complemented, in host order
    // What belongs into a checksum field that was summed as 0; 0 when a right one was summed.
    std::uint16_t result() const { return static_cast<std::uint16_t>(~sum()); }

  private:
    std::uint64_t sum_ = 0;
    bool odd_ = false;
};

// For a TCP segment that a host sends on. Its first one says how long the other end's may be, but
// the host knows only its own link, and what exceeds the next one's MTU may vanish without a word.
void fit_segment_size(net_pkt* packet, std::uint32_t ip_header_size, std::uint32_t mtu);

// The driver logs "NET_TX_INFO" and "NET_RX_INFO"; null while one is not kept.
extern ULogHandle sent_log;
extern ULogHandle received_log;

// Writes a line to the debug messages and to one of these logs.
#define NET_TRACE(log, format, ...)                                                   \
    do {                                                                              \
        MSG(kMsgLow, format, __VA_ARGS__);                                            \
        if (log != nullptr) {                                                         \
            ulog_print(log, "INFO::%d:0x%X: " format, __LINE__, kron_thread_get_id(), \
                       __VA_ARGS__);                                                  \
        }                                                                             \
    } while (false)

// ---- For the start-up

void create_locks();
bool create_signals();  // false without memory
void open_console();

}  // namespace net
