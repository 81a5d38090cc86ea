#include "dataservices/netservice/socket/requests.h"

#include "core/kernel/dxi/block.h"
#include "dataservices/netservice/socket/layer.h"

namespace sock {
namespace {

using namespace dxi::arguments;

std::int32_t not_all_protocols(std::uint32_t protocol) {
    return protocol == kAllProtocols ? kFailed : 0;
}

std::int32_t carries_no_pointer(std::uint32_t name) { return carries_pointer(name) ? kFailed : 0; }

std::int32_t leaves_reserve(std::uint32_t) { return module_may_open() ? 0 : kFailed; }

// With one of the two hooks, a socket takes every buffer for a packet.
std::int32_t takes_bytes(std::uint32_t s) {
    const net_sock* so = net_sock_of(s);
    return so != nullptr && so->so_ssl == nullptr && so->so_dtls == nullptr ? 0 : kFailed;
}

// Whether there is a descriptor left for it is known only when a connection has come.
int accept(int s, void* address, int* length) {
    const int accepted = dxi_accept(s, address, length);
    if (accepted == kFailed || module_may_open()) return accepted;
    close_descriptor(accepted, false);
    return Call(net_sock_of(s)).finish(kNoBuffers);
}

int select(dxi_fdset* read, dxi_fdset* write, dxi_fdset* exceptions, int timeout_ms) {
    const auto is_own = [](int s) { return kModuleSockets.is_own(s); };
    return select_among(is_own, read, write, exceptions, timeout_ms);
}

// The packet is set aside during the call, so that no other task of the module can free it.
int send_packet_to(int s, void* packet, int length, int flags, const void* to, int to_length) {
    dxi::Closing aside;
    if (tls.module_packets == nullptr || !aside.begin(*tls.module_packets, dxi::to_word(packet))) {
        return kFailed;
    }
    const int sent = dxi_sendto(s, packet, length, flags, to, to_length);
    if (sent != kFailed) aside.closed();
    return sent;
}

int send_packet(int s, void* packet, int length, int flags) {
    return send_packet_to(s, packet, length, flags, nullptr, 0);
}

constexpr dxi::Argument kOwn = own(kModuleSockets);
constexpr dxi::Argument kOption = value.checked(carries_no_pointer);
constexpr dxi::Argument kSet = out.or_null();

constexpr dxi::Row kRows[] = {
    dxi::row<dxi_socket>(kDxiSocket, value.checked(leaves_reserve), value,
                         value.checked(not_all_protocols))
        .returns(kModuleSockets, kFailed),
    dxi::row<dxi_bind>(kDxiBind, kOwn, reads(2).copied(), value),
    dxi::row<dxi_listen>(kDxiListen, kOwn, value),
    dxi::row<accept>(kDxiAccept, kOwn, writes(2).copied().or_null(), out.or_null())
        .returns(kModuleSockets, kFailed),
    dxi::row<dxi_connect>(kDxiConnect, kOwn, reads(2).copied(), value),
    dxi::row<dxi_setsockopt>(kDxiSetSockOpt, kOwn, value, kOption, reads(4).copied().or_null(),
                             value),
    dxi::row<dxi_getsockopt>(kDxiGetSockOpt, kOwn, value, kOption, writes(4).copied(), value),
    dxi::row<dxi_socketclose>(kDxiSocketClose, closes(kModuleSockets).in_any_case()),
    dxi::row<dxi_errno>(kDxiErrno, kOwn),
    dxi::row<dxi_recvfrom>(kDxiRecvFrom, kOwn, writes(2).received(), value, value,
                           writes(5).copied().or_null(), out.or_null()),
    dxi::row<dxi_recv>(kDxiRecv, kOwn, writes(2).received(), value, value),
    dxi::row<dxi_sendto>(kDxiSendTo, kOwn.checked(takes_bytes), reads(2).copied(), value, value,
                         reads(5).copied().or_null(), value),
    dxi::row<dxi_send>(kDxiSend, kOwn.checked(takes_bytes), reads(2).copied(), value, value),
    dxi::row<select>(kDxiSelect, kSet, kSet, kSet, value),
    dxi::row<dxi_fd_zero>(kDxiFdZero, out),
    dxi::row<dxi_fd_clr>(kDxiFdClr, value, out),
    dxi::row<dxi_fd_set>(kDxiFdSet, kOwn, out),
    dxi::row<dxi_fd_isset>(kDxiFdIsSet, kOwn, in),
    dxi::row<dxi_getsockname>(kDxiGetSockName, kOwn, writes(2).copied(), out),
    dxi::row<dxi_getpeername>(kDxiGetPeerName, kOwn, writes(2).copied(), out),
    dxi::row<dxi_shutdown>(kDxiShutdown, kOwn, value),
};
constexpr dxi::Block kBlock{.rows = kRows};

// The two sends, when their flags make the buffer a packet.
constexpr dxi::Row kPacketRows[] = {
    dxi::row<send_packet_to>(kDxiSendTo, kOwn, opaque, value, value, reads(5).copied().or_null(),
                             value),
    dxi::row<send_packet>(kDxiSend, kOwn, opaque, value, value),
};
constexpr dxi::Block kPacketBlock{.rows = kPacketRows};

std::int32_t serve(const dxi::Request& request) {
    constexpr unsigned kFlagsWord = 3;
    const bool sends = request.id == kDxiSend || request.id == kDxiSendTo;
    return (sends && (request.words[kFlagsWord] & kPacketChain) != 0 ? kPacketBlock
                                                                     : kBlock)(request);
}

}  // namespace
}  // namespace sock

const kron_dxi_handler dxi_socket_dispatch = dxi::handler<sock::serve>;
