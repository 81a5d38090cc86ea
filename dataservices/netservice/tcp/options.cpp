// The options of stream sockets.
#include <algorithm>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/tcp/control.h"

namespace tcp {
namespace {

constexpr std::uint32_t kLargestSegment4 = 1960;
constexpr std::uint32_t kLargestSegment6 = 1940;
constexpr std::uint32_t kLongestAckDelayMs = 500;

// A number from 1 to 65535 that can be set until the connection is started.
struct Tuning {
    int name;
    std::uint32_t tcpcb::*field;
    std::uint32_t factor;  // from the user's unit to the field's
    std::uint32_t unset;   // what is read then
    void (*log)(std::uint16_t value);
};

constexpr Tuning kTunings[] = {
    {sock::kMaxRetransmissions, &tcpcb::t_max_rxtshift, 1, kMostRetransmissions,
     [](std::uint16_t value) { MSG(kMsgLow, "t_max_rxtshift = %hu\n", value); }},
    {sock::kExpirySeconds, &tcpcb::t_ot, 1, 0,
     [](std::uint16_t value) { MSG(kMsgLow, "t_ot = %hu\n", value); }},
    {sock::kFirstRetransmissionSeconds, &tcpcb::t_irt, 1, kFirstInterval,
     [](std::uint16_t value) { MSG(kMsgLow, "t_irt = %hu\n", value); }},
    {sock::kKeepIdle, &tcpcb::keep_idle, 2, tcp_keepidle,
     [](std::uint16_t value) { MSG(kMsgLow, "keep_idle = %hu\n", value); }},
    {sock::kKeepInterval, &tcpcb::keep_intvl, 2, tcp_keepintvl,
     [](std::uint16_t value) { MSG(kMsgLow, "keep_intvl = %hu\n", value); }},
    {sock::kKeepCount, &tcpcb::keep_cnt, 1, kKeepProbes,
     [](std::uint16_t value) { MSG(kMsgLow, "keep_cnt = %hu\n", value); }},
};

const Tuning* tuning_of(int name) {
    const auto found = std::ranges::find(kTunings, name, &Tuning::name);
    return found != std::end(kTunings) ? found : nullptr;
}

int tune(tcpcb* tp, const Tuning& tuning, std::uint32_t value) {
    if (value == 0 || value > UINT16_MAX) return sock::kInvalid;
    tp->*tuning.field = value * tuning.factor;
    if (tuning.name == sock::kFirstRetransmissionSeconds) {
        tp->t_rxtcur = tp->t_rxtcnt = std::uint64_t{value} * net::kTicksPerSecond;
    }
    tuning.log(tp->*tuning.field);
    return 0;
}

int set_segment_size(tcpcb* tp, std::uint32_t size) {
    const bool four = tp->so->so_domain == sock::kInet;
    if (size == 0 || size > (four ? kLargestSegment4 : kLargestSegment6)) {
        four ? MSG(kMsgHigh, "(IPV4)Failure-MSS value out of range")
             : MSG(kMsgHigh, "(IPV6)Failure-MSS value out of range");
        return sock::kInvalid;
    }
    tp->t_maxseg = size;
    tp->t_flags |= kUserSegmentSize;
    MSG(kMsgLow, "tp->t_maxseg = %hu\n", tp->t_maxseg);
    return 0;
}

}  // namespace

int set_option(net_sock* so, int name, std::uint32_t value) {
    tcpcb* tp = control_of(so);
    if (tp == nullptr) return sock::kNotConnected;
    switch (name) {
        case sock::kAckDelayMs:
            if (value < kAckDelayUnitMs || value > kLongestAckDelayMs) return sock::kInvalid;
            tp->t_delack = value / kAckDelayUnitMs;
            return 0;
        case sock::kNoAckDelay:
            tp->t_delack = 0;
            return 0;
        case sock::kNoDelay:
            tp->t_flags = value != 0 ? tp->t_flags | kNoDelay : tp->t_flags & ~kNoDelay;
            return 0;
        default:
            if (tp->t_state != State::kClosed) return sock::kInvalid;
            const Tuning* tuning = tuning_of(name);
            return tuning != nullptr ? tune(tp, *tuning, value) : set_segment_size(tp, value);
    }
}

int get_option(net_sock* so, int name, std::uint32_t* value) {
    const tcpcb* tp = control_of(so);
    if (tp == nullptr) return sock::kNotConnected;
    if (const Tuning* tuning = tuning_of(name)) {
        *value = tp->*tuning->field != 0 ? tp->*tuning->field : tuning->unset;
    } else if (name == sock::kAckDelayMs) {
        *value = tp->t_delack * kAckDelayUnitMs;
    } else if (name == sock::kNoAckDelay) {
        *value = tp->t_delack == 0;
    } else if (name == sock::kNoDelay) {
        *value = tp->is(kNoDelay);
    } else {
        *value = tcp_mss(tp);
    }
    return 0;
}

}  // namespace tcp
