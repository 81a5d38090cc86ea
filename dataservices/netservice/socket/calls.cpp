// The calls that make, connect and end sockets.
#include <algorithm>
#include <cstring>

#include "dataservices/netservice/socket/layer.h"

using namespace sock;

namespace {

constexpr int kLongestBacklog = 5;
constexpr std::uint32_t kScopes = net::kMostInterfaces + 1;

constexpr struct {
    int result;
    Error error;
} kTranslations[] = {
    {-10, kInvalid},     {-12, kNotSupported}, {-20, kNoMemory},    {-21, kNoBuffers},
    {-22, kNoMemory},    {-24, kTimedOut},     {-25, kInvalid},     {-30, kInternal},
    {-31, kUnreachable}, {-33, kUnreachable},  {-34, kUnreachable},
};

bool is_address_length(int length) { return length > 0 && length <= int{kMbufOwnBytes}; }

// The scope identifier of a link-local address, 0 for any other IPv6 one.
std::optional<std::uint32_t> scope_of(const net_sock* so, const void* address, int length) {
    if (so->so_domain != kInet6 || length != sizeof(dxi_sockaddr_in6)) return std::nullopt;
    dxi_sockaddr_in6 given;
    std::memcpy(&given, address, sizeof given);
    const bool link_local = given.address[0] == 0xFE && given.address[1] == 0x80;
    return link_local ? given.scope : 0;
}

int sobind(net_sock* so, const void* address, int length) {
    std::uint8_t wildcard[kMbufOwnBytes];
    if (address == nullptr) {
        length = write_sockaddr({{so->so_domain}}, wildcard);
        address = wildcard;
    }
    if (!is_address_length(length)) return kInvalid;
    if (const auto scope = scope_of(so, address, length)) {
        if (const int error = set_scope(so, *scope < kScopes ? *scope : 0)) return error;
    }
    mbuf name = m_view(MT_SONAME, address, length);
    return sorequest(so, Request::kBind, nullptr, &name);
}

int ask_name(net_sock* so, Request request, void* address) {
    std::uint8_t bytes[kMbufOwnBytes] = {};
    mbuf name = m_view(MT_SONAME, bytes, sizeof bytes);
    const int error = sorequest(so, request, nullptr, &name);
    if (error == 0 && address != nullptr) std::memcpy(address, bytes, sockaddr_size(so->so_domain));
    return error;
}

int await_connection(const Call& call, net_sock* so) {
    if (!so->has(kAccepting)) return kInvalid;
    while (so->so_qlen == 0) {
        if (so->is(kNeverWaits) || !call.may_wait()) return kWouldBlock;
        if (so->so_pending != 0) return take_pending(so);
        if (so->is(kCannotReceive)) return kAborted;
        if (!net_sock_sleep(so, net::kForever) || !call.open()) return kAborted;
    }
    return 0;
}

// What a repeated connect tells a socket that never waits about the first one.
std::optional<int> earlier_attempt(net_sock* so) {
    if (!so->is(kNeverWaits) || (so->so_proto->pr_flags & kNeedsConnection) == 0)
        return std::nullopt;
    if (so->is(kConnecting)) return kInProgress;
    if (so->is(kConnected)) return 0;
    if (!so->is(kConnectEnded)) return std::nullopt;
    return so->so_pending != 0 ? take_pending(so) : kTimedOut;
}

int soconnect(const Call& call, net_sock* so, const void* address, int length) {
    if (address == nullptr || !is_address_length(length)) return kInvalid;
    if (const int error = note_scope(so, address, length)) return error;
    if (const auto result = earlier_attempt(so)) return *result;
    if (so->has(kAccepting)) return kNotSupported;
    if (so->is(kConnected | kConnecting) && ((so->so_proto->pr_flags & kNeedsConnection) != 0 ||
                                             sorequest(so, Request::kDisconnect) != 0)) {
        return kAlreadyConnected;
    }

    so->so_pending = 0;
    mbuf name = m_view(MT_SONAME, address, length);
    if (const int error = sorequest(so, Request::kConnect, nullptr, &name)) return error;
    while (so->is(kConnecting) && so->so_pending == 0) {
        if (so->is(kNeverWaits) || !call.may_wait()) return kInProgress;
        if (!net_sock_sleep(so, net::kForever) || !call.open()) return kAborted;
    }
    if (so->so_pending == 0 && so->is(kConnectEnded)) return kAborted;  // by a shutdown
    return take_pending(so);
}

void abort_queued(net_sock* so) {
    while (so->so_q0 != so) sorequest(so->so_q0, Request::kAbort);
    while (so->so_q != so) sorequest(so->so_q, Request::kAbort);
}

void linger(net_sock* so) {
    const Deadline deadline(std::uint64_t{net::kTicksPerSecond} * std::max<int>(so->so_linger, 0));
    while (so->is(kConnected) && !deadline.passed() && net_sock_sleep(so, deadline.left()))
        continue;
}

int close_stream(net_sock* so, bool may_linger) {
    int error = 0;
    if (so->is(kConnected)) {
        if (!so->is(kDisconnecting)) error = sorequest(so, Request::kDisconnect);
        if (!so->has(kLingers)) {
            if (so->so_snd.sb_cc != 0) return error;  // the protocol frees it when all is sent
        } else if (may_linger && error == 0 && !(so->is(kNeverWaits) && so->is(kDisconnecting))) {
            linger(so);
        }
    }
    const int detached = so->so_pcb != nullptr ? sorequest(so, Request::kDetach) : 0;
    return error != 0 ? error : detached;
}

}  // namespace

namespace sock {

Call::Call(net_sock* so) : nested_(net::holds_lock(net::kStackLock)) {
    if (net_sock_is_open(so)) hold_.reset(so);
}

int Call::finish(int error, int result) const {
    if (!open()) return kFailed;
    net_sock* so = hold_.get();
    so->so_error = error != 0 ? error : so->so_pending;
    return error != 0 ? kFailed : result;
}

int translate(int error) {
    if (error >= 0) return error;
    for (const auto& row : kTranslations) {
        if (row.result == error) return row.error;
    }
    return kOtherInternal;
}

int note_scope(net_sock* so, const void* address, int length) {
    const auto scope = scope_of(so, address, length);
    if (!scope) return 0;
    return *scope < kScopes ? set_scope(so, *scope) : kInvalid;
}

int soclose(net_sock* so, bool may_linger) {
    const Call call(so);
    if (!call.open()) return kFailed;
    // Marked first: calls that wait on it end, and it is freed even if this task never wakes again.
    so->so_state |= kNoDescriptor;
    net_sock_wakeup(so);
    if (so->has(kAccepting)) abort_queued(so);
    const int error = so->so_type == kStream ? close_stream(so, may_linger && call.may_wait())
                                             : sorequest(so, Request::kDetach);
    sofree(so);
    return error != 0 ? kFailed : 0;
}

}  // namespace sock

net_sock* net_sock_create(int domain, int type, int protocol) {
    const net::Locked locked;
    const protosw* entry = find_protocol(type, protocol);
    if (entry == nullptr || (domain != kInet && domain != kInet6)) return nullptr;
    net_sock* so = make_socket(entry, static_cast<Family>(domain));
    if (so == nullptr) return nullptr;
    so->so_protocol = protocol;
    if (sorequest(so, Request::kAttach) == 0) return so;
    so->so_state |= kNoDescriptor;
    sofree(so);
    return nullptr;
}

int net_sock_bind(net_sock* so, const void* address, int length) {
    const Call call(so);
    return call.open() ? call.finish(sobind(so, address, length)) : kFailed;
}

int net_sock_listen(net_sock* so, int backlog) {
    const Call call(so);
    if (!call.open()) return kFailed;
    if (const int error = sorequest(so, Request::kListen)) return call.finish(error);
    so->so_options |= kAccepting;
    so->so_q0 = so->so_q = so;
    so->so_qlimit = std::clamp(backlog, 0, kLongestBacklog);
    return call.finish(0);
}

net_sock* net_sock_accept(net_sock* so, void* address) {
    const Call call(so);
    if (!call.open() || call.finish(await_connection(call, so)) == kFailed) return nullptr;
    net_sock* accepted = so->so_q;
    if (!leave_queue(accepted, true)) kron_abort_entry("accept");
    accepted->so_state &= ~kNoDescriptor;
    ask_name(accepted, Request::kAccept, address);
    return accepted;
}

int net_sock_connect(net_sock* so, const void* address, int length) {
    const Call call(so);
    if (!call.open()) return kFailed;
    const int error = soconnect(call, so, address, length);
    if (error != kInProgress) so->so_state &= ~kConnectEnded;
    return call.finish(error);
}

int net_sock_shutdown(net_sock* so, int how) {
    const Call call(so);
    if (!call.open()) return kFailed;
    if (how < kStopReceiving || how > kStopBoth) return call.finish(kInvalid);
    if (how != kStopSending) sorflush(so);
    const int error = how != kStopReceiving ? sorequest(so, Request::kShutdown) : 0;
    if (how == kStopBoth) return error != 0 ? kFailed : 0;
    return call.finish(error);
}

int net_sock_close(net_sock* so) { return soclose(so, true); }

int net_sock_errno(net_sock* so) {
    const Call call(so);
    if (!call.open()) return kNotASocket;
    const int error = so->so_error;
    if (so->so_pending == error) so->so_pending = 0;
    so->so_error = so->so_pending;
    return translate(error);
}

int net_sock_name(net_sock* so, void* address, int* length, bool peer) {
    const Call call(so);
    if (!call.open()) return kFailed;
    if (peer && !so->is(kConnected)) return call.finish(kNotConnected);
    const int size = sockaddr_size(so->so_domain);
    if (*length < size) return call.finish(kInvalid);
    const int error = ask_name(so, peer ? Request::kPeerName : Request::kOwnName, address);
    if (error == 0) *length = size;
    return call.finish(error);
}
