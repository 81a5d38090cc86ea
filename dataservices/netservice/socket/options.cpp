// Socket options. Those of multicast are in multicast.cpp, those of TCP and raw sockets with them.
#include <algorithm>
#include <cstring>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/socket/layer.h"
#include "dataservices/netservice/socket/transport.h"

using namespace sock;

namespace {

constexpr std::uint32_t kDefaultTtl = 64;
constexpr std::uint32_t kLongestValue = sizeof(dxi_ipv6_mreq);

// These have the value of their bit in `so_options`.
constexpr int kFlags[] = {kDebug,           kReuseAddress, kKeepAlive,
                          kOutOfBandInline, kSelectiveAck, kNoSlowStart};
constexpr int kReadOnlyFlags[] = {kRouteless, kBroadcast};
constexpr int kWithoutValue[] = {kPassedSources, kSetNonBlocking, kSetBlocking, kOwnWakeUp};
constexpr int kOfStreams[] = {
    kMaxMessage, kAckDelayMs,         kNoAckDelay,    kMaxSegment,
    kNoDelay,    kMaxRetransmissions, kExpirySeconds, kFirstRetransmissionSeconds,
    kKeepIdle,   kKeepInterval,       kKeepCount};

bool among(std::span<const int> names, int name) { return std::ranges::count(names, name) != 0; }

int set_bit(std::uint16_t& bits, std::uint16_t bit, bool on) {
    bits = on ? bits | bit : bits & ~bit;
    return 0;
}

template <typename Field>
int set_ip_field(net_sock* so, Field ip_socopts::*field, std::uint32_t value) {
    if (so->so_ipopts == nullptr) so->so_ipopts = make_record<ip_socopts>();
    if (so->so_ipopts == nullptr) return kNoBuffers;
    so->so_ipopts->*field = value;
    return 0;
}

int set_ip_option(net_sock* so, int name, ByteReader value) {
    switch (name) {
        case kIpTos:
            return set_ip_field(so, &ip_socopts::tos, value.u8());
        case kIpTtl:
            return set_ip_field(so, &ip_socopts::ttl, value.u8());
        case kIpScope: {
            const std::uint32_t index = value.le32();
            return index <= net::kMostInterfaces ? set_scope(so, index) : kInvalid;
        }
        case kIpExtra:
            return set_ip_field(so, &ip_socopts::hop_limit, value.u8());
        case kIpSelectiveAck:
            return set_bit(so->so_options, kAcksSelectively, true);
        case kIpWindowScale:
            return set_bit(so->so_options, kScalesWindow, true);
        default:
            return kInvalid;
    }
}

int set_linger(net_sock* so, ByteReader value) {
    const bool on = value.le32() != 0;
    so->so_linger = static_cast<std::int16_t>(value.le16());
    MSG(kMsgLow, "linger_time = %d ", so->so_linger);
    return set_bit(so->so_options, kLingers, on);
}

int set_limit(net_sock* so, sockbuf* buffer, std::int32_t limit) {
    if (limit < 0) return kInvalid;
    sbreserve(buffer, limit);
    sowakeup(so, buffer);
    return 0;
}

int set_timeout(sockbuf* buffer, ByteReader value) {
    const std::uint64_t seconds = value.le32();
    const std::uint64_t microseconds = value.le32();
    std::uint64_t ticks =
        seconds * net::kTicksPerSecond + microseconds * net::kTicksPerSecond / 1'000'000;
    if (ticks == 0 && microseconds != 0) ticks = 1;  // 0 would be for ever
    buffer->sb_timeo = std::min<std::uint64_t>(ticks, UINT32_MAX);
    return 0;
}

template <typename Function>
int set_hook(net_sock* so, Type type, Function*& hook, const void* value) {
    if (so->so_type != type) return kInvalid;
    hook = reinterpret_cast<Function*>(const_cast<void*>(value));
    return 0;
}

int set_of_protocol(net_sock* so, Type type, int name, std::uint32_t value) {
    return so->so_type == type ? so->so_proto->pr_setopt(so, name, value) : kInvalid;
}

// Options whose argument is not the address of a number or record.
std::optional<int> set_by_pointer(net_sock* so, int name, const void* value) {
    if (name == kTlsUpcall) return set_hook(so, kStream, so->so_ssl, value);
    if (name == kDtlsHook) return set_hook(so, kDatagram, so->so_dtls, value);
    if (name != kPassedSources) return std::nullopt;
    return set_of_protocol(so, kRaw, name, reinterpret_cast<std::uint32_t>(value));
}

int set_general_option(net_sock* so, int name, ByteReader value) {
    if (is_multicast_option(name)) return set_multicast_option(so, name, value);
    const std::uint32_t word = ByteReader(value).le32();
    if (among(kFlags, name)) return set_bit(so->so_options, name, word != 0);
    if (among(kOfStreams, name)) return set_of_protocol(so, kStream, name, word);
    switch (name) {
        case kHeaderIncluded:
            return set_bit(so->so_options, kBringsHeader, word != 0);
        case kLinger:
            return set_linger(so, value);
        case kSendBuffer:
            return set_limit(so, &so->so_snd, word);
        case kReceiveBuffer:
            return set_limit(so, &so->so_rcv, word);
        case kSendTimeout:
            return set_timeout(&so->so_snd, value);
        case kReceiveTimeout:
            return set_timeout(&so->so_rcv, value);
        case kSetNonBlocking:
        case kSetBlocking:
            return set_bit(so->so_state, kNeverWaits, name == kSetNonBlocking);
        case kNonBlocking:
            return set_bit(so->so_state, kNeverWaits, word != 0);
        case kOwnWakeUp:
            net_sock_wakeup(so);  // a select that loses the socket looks again
            so->so_wakeup = so->so_sig;
            return 0;
        default:
            return kNoSuchOption;
    }
}

int sosetopt(net_sock* so, int level, int name, const void* value, int length) {
    const bool general = level != kIpLevel;
    if (value == nullptr && !(general && among(kWithoutValue, name))) return kInvalid;
    if (general && (name == kNonIpHandle || name == kNonIpException)) {
        if (length < 0) return kInvalid;
        mbuf option = m_view(MT_TXDATA, value, length);
        const Request request =
            name == kNonIpHandle ? Request::kSetNonIpHandle : Request::kSetNonIpException;
        return sorequest(so, request, nullptr, &option);
    }
    if (const auto result = general ? set_by_pointer(so, name, value) : std::nullopt)
        return *result;

    std::uint8_t padded[kLongestValue] = {};
    if (!general || !among(kWithoutValue, name)) {
        if (length <= 0) return kInvalid;
        std::memcpy(padded, value, std::min<std::uint32_t>(length, sizeof padded));
    }
    const ByteReader in(padded, sizeof padded);
    return general ? set_general_option(so, name, in) : set_ip_option(so, name, in);
}

// ---- Reading

ip_addr own_address(net_sock* so) {
    const net_if* iface = nullptr;
    std::uint8_t bytes[kMbufOwnBytes];
    mbuf name = m_view(MT_SONAME, bytes, sizeof bytes);
    if (so->is(kConnected) && sorequest(so, Request::kOwnName, nullptr, &name) == 0) {
        iface = interface_with(read_sockaddr(so->so_domain, name.bytes())->address);
    }
    return (iface != nullptr ? iface : net_if_get_by_index(0))->address;
}

int take_error(net_sock* so) {
    if (so->so_pending != 0) return translate(take_pending(so));
    return so->so_error == kInProgress && so->is(kConnected) ? 0 : translate(so->so_error);
}

std::optional<std::uint32_t> get_ip_option(const net_sock* so, int name) {
    const ip_socopts options = so->so_ipopts != nullptr ? *so->so_ipopts : ip_socopts();
    if (name == kIpTos) return options.tos;
    if (name == kIpTtl) return options.ttl != 0 ? options.ttl : kDefaultTtl;
    return std::nullopt;
}

std::optional<std::uint32_t> get_general_option(net_sock* so, int name) {
    if (is_multicast_option(name)) return get_multicast_option(so, name);
    if (among(kFlags, name) || among(kReadOnlyFlags, name)) return so->so_options & name;
    switch (name) {
        case kHeaderIncluded:
            return so->has(kBringsHeader);
        case kLinger:
            return so->so_options & kLingers;
        case kSendBuffer:
            return so->so_snd.sb_hiwat;
        case kReceiveBuffer:
            return so->so_rcv.sb_hiwat;
        case kSendTimeout:
            return so->so_snd.sb_timeo;
        case kReceiveTimeout:
            return so->so_rcv.sb_timeo;
        case kPendingError:
            return take_error(so);
        case kSocketType:
            return so->so_type;
        case kBytesToReceive:
            return so->so_rcv.sb_cc;
        case kBytesToSend:
            return so->so_snd.sb_cc;
        case kOwnAddress:
            return own_address(so);
        case kNonBlocking:
            return so->is(kNeverWaits);
        default:
            return std::nullopt;
    }
}

int get_word(net_sock* so, int level, int name, std::uint32_t* word) {
    if (level != kIpLevel && (among(kOfStreams, name) || name == kPassedSources)) {
        const Type type = name == kPassedSources ? kRaw : kStream;
        return so->so_type == type ? so->so_proto->pr_getopt(so, name, word) : kInvalid;
    }
    // 0 would tell that the peer has everything.
    if (level != kIpLevel && name == kBytesToSend && so->is(kDataLost)) return kNotConnected;
    const auto found = level == kIpLevel ? get_ip_option(so, name) : get_general_option(so, name);
    if (!found) return level == kIpLevel ? kInvalid : kNoSuchOption;
    *word = *found;
    return 0;
}

int sogetopt(net_sock* so, int level, int name, void* value, int length) {
    if (value == nullptr || length <= 0) return kInvalid;
    std::uint32_t words[2] = {0, static_cast<std::uint16_t>(so->so_linger)};
    if (const int error = get_word(so, level, name, words)) return error;
    const std::uint32_t size = name == kLinger ? sizeof(dxi_linger) : sizeof words[0];
    std::memcpy(value, words, std::min<std::uint32_t>(length, size));
    return 0;
}

}  // namespace

int sock::set_scope(net_sock* so, std::uint32_t index) {
    if (index == 0 && so->so_ipopts == nullptr) return 0;
    return set_ip_field(so, &ip_socopts::scope_index, index);
}

int net_sock_setopt(net_sock* so, int level, int name, const void* value, int length) {
    const Call call(so);
    return call.open() ? call.finish(sosetopt(so, level, name, value, length)) : kFailed;
}

int net_sock_getopt(net_sock* so, int level, int name, void* value, int length) {
    const Call call(so);
    return call.open() ? call.finish(sogetopt(so, level, name, value, length)) : kFailed;
}
