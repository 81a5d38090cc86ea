// A connection's control block, and what the files of TCP share.
#pragma once

#include "dataservices/netservice/tcp/segment.h"
#include "dataservices/netservice/tcp/tcp.h"

namespace tcp {

enum class State : std::uint8_t {
    kClosed,
    kListen,
    kSynSent,
    kSynReceived,
    kEstablished,
    kCloseWait,
    kFinWait1,
    kClosing,
    kLastAck,
    kFinWait2,
    kTimeWait,
};

// They count half seconds; 0 is stopped.
enum Timer : std::uint8_t {
    kPersist = 1,
    kKeep = 2,
    kTwoLifetimes = 3,
    kLingering = 4,
    // Runs while the own address is gone, since a send was refused, the interface has another one,
    // or only the peer's FIN is awaited.
    kCutOff = 5,
    kTimers,
};

// Bits of `t_flags`.
inline constexpr std::uint16_t kAckNow = 0x0001;
inline constexpr std::uint16_t kAckLater = 0x0002;
inline constexpr std::uint16_t kNoDelay = 0x0004;
inline constexpr std::uint16_t kFinSent = 0x0010;
inline constexpr std::uint16_t kPeerTakesBlocks = 0x0020;
inline constexpr std::uint16_t kBlocksDue = 0x0040;
inline constexpr std::uint16_t kPeerScales = 0x0080;
inline constexpr std::uint16_t kFillsHoles = 0x0200;
inline constexpr std::uint16_t kUserSegmentSize = 0x0400;
inline constexpr std::uint16_t kRoundTripMeasured = 0x0800;
inline constexpr std::uint16_t kWaitsForBuffer = 0x1000;  // the 10 ms timer tries again

// Times in stack ticks.
inline constexpr std::uint64_t kFirstInterval = 3 * net::kTicksPerSecond;
inline constexpr std::uint64_t kShortestInterval = net::kTicksPerSecond;
inline constexpr std::uint64_t kLongestInterval = 64 * net::kTicksPerSecond;

// Times in half seconds.
inline constexpr std::uint32_t tcp_keepidle = 14400;
inline constexpr std::uint32_t tcp_keepintvl = 150;
inline constexpr std::uint32_t kKeepProbes = 8;
inline constexpr std::uint32_t tcp_maxidle = kKeepProbes * tcp_keepintvl;
inline constexpr std::uint32_t kEstablishmentTime = 150;
inline constexpr std::uint32_t kPersistTime = 2;
inline constexpr std::uint32_t kCutOffTime = 1024;  // about as long as lost data is sent again
inline constexpr std::uint32_t kReplacedTime = 20;

inline constexpr std::uint32_t kMostRetransmissions = 12;
inline constexpr std::uint32_t kAckDelayUnitMs = 10;

// Data that came before its turn. Those of a connection are in order, and don't overlap.
struct Early {
    Early* next;
    Range range;
    mbuf* data;
};

// What the peer's selective acknowledgments say it lacks.
struct Holes {
    static constexpr unsigned kMost = 32;

    std::array<Range, kMost> ranges;  // rising; each fits one segment
    std::uint8_t count, done;
    Seq first_block;
    Seq sent_up_to;  // nothing below is sent again before a time-out
    Seq recovered_at;
};

enum class Urgent : std::uint8_t { kNone, kAnnounced, kHave, kHad };

struct tcpcb {
    tcpcb* next;
    net_sock* so;
    sock::Endpoint local, foreign;
    const net_if* iface;  // that had the local address when the connection began, or null

    State t_state;
    std::uint16_t t_flags;
    std::uint16_t t_maxseg;
    bool t_force;

    // Sending
    Seq iss, snd_una, snd_nxt, snd_max, snd_up, snd_wl1, snd_wl2;
    std::uint32_t snd_wnd, max_sndwnd;
    std::uint32_t snd_cwnd = 2920;
    std::uint32_t snd_ssthresh = kLargestWindow;
    std::uint8_t snd_scale;
    std::uint8_t t_dupacks;
    Holes holes;

    // Receiving
    Seq irs, rcv_nxt, rcv_adv, rcv_up, last_ack_sent;
    Early* early;
    Seq last_early;          // its block is reported first
    std::optional<Seq> fin;  // where the peer's stream ends, while data before it is missing
    Urgent t_oobflags;
    std::uint8_t t_iobc;
    std::uint8_t t_delack = 20;  // in `kAckDelayUnitMs`; 0: never delayed
    std::uint8_t delack_left;

    // Retransmission, in stack ticks
    std::uint64_t t_rxtcur = kFirstInterval;
    std::uint64_t t_rxtcnt;  // counts down; 0: stopped
    std::uint64_t t_srtt;    // times 8
    std::uint64_t t_rttvar;
    std::uint64_t t_rtt;  // when the segment `t_rtseq` was sent; 0: none is timed
    Seq t_rtseq;
    std::uint64_t expire;  // 0: not running
    std::uint32_t t_rxtshift;

    std::array<std::uint32_t, kTimers> t_timer;
    std::uint32_t t_idle;  // half seconds since the last segment came
    std::uint8_t t_tmrfires;
    std::uint32_t stalled;  // half seconds of probing since the peer last took anything

    // The user's settings; 0: the default
    std::uint32_t t_max_rxtshift, t_ot, t_irt, keep_idle, keep_intvl, keep_cnt;

    bool is(std::uint16_t flag) const { return (t_flags & flag) != 0; }
    bool synchronized() const { return t_state >= State::kEstablished; }
    bool has_received_fin() const {
        return t_state >= State::kCloseWait && t_state != State::kFinWait1 &&
               t_state != State::kFinWait2;
    }
    std::uint32_t idle_time() const { return keep_idle != 0 ? keep_idle : tcp_keepidle; }
    std::uint32_t probe_interval() const { return keep_intvl != 0 ? keep_intvl : tcp_keepintvl; }
    std::uint32_t idle_limit() const {
        const std::uint64_t probes = keep_cnt != 0 ? keep_cnt : kKeepProbes;
        return std::min<std::uint64_t>(probes * probe_interval(), INT32_MAX);
    }
};

inline tcpcb* control_of(const net_sock* so) { return static_cast<tcpcb*>(so->so_pcb); }

extern tcp_mib_counters mib;
extern tcp_statistics stats;

// ---- connections.cpp

extern tcpcb* connections;

int attach(net_sock* so);
int bind(tcpcb* tp, sock::Endpoint wanted);
int set_peer(tcpcb* tp, sock::Endpoint peer);  // with a local address and port, if it has none
tcpcb* find(const sock::Endpoint& local, const sock::Endpoint& foreign);
std::uint32_t tcp_mss(const tcpcb* tp);
// At most `t_maxseg`: the interface's MTU changes with each data call, and falls when a router on
// the way refuses a longer packet. Firewalls may drop the fragments of longer segments.
std::uint32_t present_segment_size(const tcpcb* tp);
void begin_sending(tcpcb* tp, Seq iss);
void enter_time_wait(tcpcb* tp);
void await_fin(tcpcb* tp);  // in FIN_WAIT_2, for a socket that nobody reads
void tell_tls(net_sock* so, int event);
void tell_tls_of_fin(net_sock* so);
// Both free the block, and the socket too if it has been closed.
void tcp_close(tcpcb* tp);
void tcp_drop(tcpcb* tp, int error);

// ---- acks.cpp

void take_ack(tcpcb* tp, Seq ack);  // one above `snd_una`, up to `snd_max`
void count_duplicate_ack(tcpcb* tp);
void note_blocks(tcpcb* tp, const Header& header);
void restart_slowly(tcpcb* tp);

// ---- receive.cpp

std::uint32_t receive_space(const tcpcb* tp);
// These take the data. The TLS layer that they call may close the connection.
void deliver(tcpcb* tp, mbuf* data);
void reassemble(tcpcb* tp, Seq seq, mbuf* data);
void note_urgent(tcpcb* tp, Seq end);
void report_blocks(const tcpcb* tp, Options& options);
void drop_early(tcpcb* tp);

// ---- output.cpp

int tcp_output(tcpcb* tp);  // 0, a socket error or a result of port.h
// Answers a segment with `length` bytes of data that belongs to no connection.
void tcp_respond(const Header& received, std::uint32_t length);
void send_keepalive(tcpcb* tp);

// ---- timers.cpp

extern std::uint32_t segment_lifetime;  // in half seconds
void watch(const tcpcb* tp);            // after starting something that the timer of 10 ms counts
void extend_expiry(tcpcb* tp);

// ---- options.cpp

int set_option(net_sock* so, int name, std::uint32_t value);
int get_option(net_sock* so, int name, std::uint32_t* value);

}  // namespace tcp
