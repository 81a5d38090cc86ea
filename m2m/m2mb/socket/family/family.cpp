// A module's sockets are also entered in `sock::kModuleSockets`. So they count against the share of
// all modules, and it is the socket layer that closes them at the module's end.
#include "m2m/m2mb/socket/family/family.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "dataservices/netservice/socket/socket.h"
#include "m2m/m2mb/socket/family/records.h"
#include "m2m/m2mb/socket/socket.h"

namespace {

using Accept = M2MB_SOCKET_ACCEPT_T;
using Address = M2MB_SOCKET_ADDRESS_T;
using Host = M2MB_SOCKET_HOST_T;
using Option = M2MB_SOCKET_OPTION_T;
using Plain = M2MB_SOCKET_PLAIN_T;
using Select = M2MB_SOCKET_SELECT_T;
using Set = M2MB_SOCKET_SET_T;
using Text = M2MB_SOCKET_TEXT_T;
using Transfer = M2MB_SOCKET_TRANSFER_T;

constexpr int kFailed = -1;

// ---- Handles

void leave_to_socket_layer(int) {}
using Handles = rm::Handles<M2MB_FAMILY_SOCKET, int, leave_to_socket_layer>;

// The module may have closed the socket with a request of the platform.
int if_own(int s) { return sock::kModuleSockets.is_own(s) ? s : 0; }

template <typename Request>
int find(const rm::Call& call, const Request& request) {
    return m2mb_socket_descriptor(call, request.about.handle);
}

int adopt(const rm::Call& call, std::uint32_t handle, int s) {
    if (s == kFailed) return kFailed;
    if (sock::module_may_open() && sock::kModuleSockets.adopt(s) &&
        Handles::adopt(call, handle, s)) {
        return s;
    }
    m2mb_socket_bsd_close(s);
    return kFailed;
}

// ---- Addresses that go to the module: how long one is shows only after the call

struct Found {
    M2MB_SOCKADDR_IN6_T address;
    int length = 0;

    // False when the module's record has no room for it.
    template <typename Request>
    bool give(const rm::Call& call, Request& request) const {
        if (length == 0) return true;
        if (request.address != nullptr) {
            if (!call.may_write(request.address, length)) return false;
            std::memcpy(request.address, &address, length);
        }
        request.length = length;
        if (request.length_out != nullptr) *request.length_out = length;
        return true;
    }
};

// ---- Sockets

int open(rm::Call& call, const M2MB_SOCKET_NEW_T& request) {
    return adopt(call, request.about.handle,
                 m2mb_socket_bsd_socket(request.family, request.type, request.protocol));
}

template <auto kCall>
int with_address(rm::Call& call, const Address& request) {
    return kCall(find(call, request), request.address, request.length);
}

template <auto kCall>
int for_address(rm::Call& call, Address& request) {
    Found found;
    const int result = kCall(find(call, request), &found.address, &found.length);
    return found.give(call, request) ? result : call.refuse();
}

int listen(rm::Call& call, const Plain& request) {
    return m2mb_socket_bsd_listen(find(call, request), request.backlog);
}

int accept(rm::Call& call, Accept& request) {
    Found peer;
    const int s = m2mb_socket_bsd_accept(m2mb_socket_descriptor(call, request.listening),
                                         &peer.address, &peer.length);
    if (peer.give(call, request)) return adopt(call, request.about.handle, s);
    m2mb_socket_bsd_close(s);
    return call.refuse();
}

int close(rm::Call& call, const Plain& request) {
    const auto end = [](int s) { return m2mb_socket_bsd_close(if_own(s)); };
    return Handles::close(call, request.about.handle, end, 0);
}

int set_cid(rm::Call& call, const Plain& request) {
    return m2mb_socket_set_cid(find(call, request), request.cid);
}

int last_error(rm::Call&, const Plain&) { return m2mb_socket_errno(); }

// ---- Data

template <auto kCall>
int transfer(rm::Call& call, const Transfer& request) {
    return kCall(find(call, request), request.buffer, request.count, request.flags);
}

int receive_from(rm::Call& call, Transfer& request) {
    Found from;
    const int count = m2mb_socket_bsd_recv_from(find(call, request), request.buffer, request.count,
                                                request.flags, &from.address, &from.length);
    return from.give(call, request) ? count : call.refuse();
}

int send_to(rm::Call& call, const Transfer& request) {
    return m2mb_socket_bsd_send_to(find(call, request), request.buffer, request.count,
                                   request.flags, request.address, request.length);
}

// ---- Options

int get_option(rm::Call& call, const Option& request) {
    int room = request.room != nullptr ? std::max(*request.room, 0) : 0;
    if (request.value != nullptr && room != 0 && !call.may_write(request.value, room)) {
        return call.refuse();
    }
    return m2mb_socket_bsd_get_sock_opt(find(call, request), request.level, request.name,
                                        request.value, &room);
}

int set_option(rm::Call& call, const Option& request) {
    return m2mb_socket_bsd_set_sock_opt(find(call, request), request.level, request.name,
                                        request.value, request.length);
}

int control(rm::Call& call, const Option& request) {
    return m2mb_socket_bsd_ioctl(find(call, request), request.name,
                                 static_cast<const std::uint32_t*>(request.value));
}

// ---- Sets. A module's hold its handles. Many a program takes a socket out only when it has closed
// it, and by then another one may have its place in the stack.

std::span<void*> handles_in(dxi_fdset& set) {
    return {set.sockets, std::min(set.count, sock::kSetSize)};
}

template <typename Matches>
void remove_from(dxi_fdset& set, Matches matches) {
    const auto handles = handles_in(set);
    set.count = std::remove_if(handles.begin(), handles.end(), matches) - handles.begin();
}

int descriptor_of(const rm::Call& call, const void* handle) {
    return m2mb_socket_descriptor(call, reinterpret_cast<std::uint32_t>(handle));
}

// As the stack has it, without what is no socket of the module any more.
dxi_fdset sockets_of(const rm::Call& call, dxi_fdset* given) {
    dxi_fdset sockets{};
    if (given == nullptr) return sockets;
    for (const void* handle : handles_in(*given)) {
        dxi_fd_set(descriptor_of(call, handle), &sockets);
    }
    return sockets;
}

void keep_ready(const rm::Call& call, dxi_fdset* given, const dxi_fdset& ready) {
    if (given == nullptr) return;
    remove_from(*given, [&](const void* handle) {
        return dxi_fd_isset(descriptor_of(call, handle), &ready) != 1;
    });
}

int select(rm::Call& call, const Select& request) {
    dxi_fdset read = sockets_of(call, request.read);
    dxi_fdset write = sockets_of(call, request.write);
    dxi_fdset exceptions = sockets_of(call, request.exceptions);
    const int ready =
        m2mb_socket_bsd_select(request.count, &read, &write, &exceptions, request.timeout);
    if (ready == kFailed) return kFailed;
    keep_ready(call, request.read, read);
    keep_ready(call, request.write, write);
    keep_ready(call, request.exceptions, exceptions);
    return ready;
}

void empty_set(rm::Call&, const Set& request) { m2mb_socket_bsd_fd_zero(request.set); }

void clear_in_set(rm::Call&, const Set& request) {
    if (request.set == nullptr) return;
    auto* const own = reinterpret_cast<void*>(request.about.handle);
    remove_from(*request.set, [=](const void* handle) { return handle == own; });
}

void add_to_set(rm::Call& call, const Set& request) {
    if (request.set == nullptr) return;
    dxi_fdset one{};
    m2mb_socket_bsd_fd_set(find(call, request), &one);
    clear_in_set(call, request);
    dxi_fdset& set = *request.set;
    if (one.count == 0 || set.count == sock::kSetSize) return;
    set.sockets[set.count++] = reinterpret_cast<void*>(request.about.handle);
}

int is_in_set(rm::Call& call, const Set& request) {
    const dxi_fdset sockets = sockets_of(call, request.set);
    return m2mb_socket_bsd_fd_isset(find(call, request), &sockets);
}

// ---- Numbers and names

void swap_half(rm::Call&, M2MB_SOCKET_SWAP_T& request) {
    request.half = m2mb_socket_bsd_htons(request.half);
}

void swap_word(rm::Call&, M2MB_SOCKET_SWAP_T& request) {
    request.word = m2mb_socket_bsd_htonl(request.word);
}

std::uint32_t address_size(const Text& request) {
    return request.family == M2MB_SOCKET_INET ? 4 : 16;
}

char* to_text(rm::Call& call, Text& request) {
    if (!call.may_read(request.address, address_size(request))) {
        call.refuse();
        return nullptr;
    }
    return request.text = m2mb_socket_bsd_inet_ntop(request.family, request.address, request.text,
                                                    request.room);
}

int from_text(rm::Call& call, const Text& request) {
    if (!call.may_write(request.address, address_size(request))) return call.refuse();
    return m2mb_socket_bsd_inet_pton(request.family, request.text, request.address);
}

int get_host(rm::Call&, const Host& request) {
    return m2mb_socket_bsd_get_host_by_name_2_r_cid(request.name, request.family, request.entry,
                                                    request.buffer, request.length, request.result,
                                                    request.error, request.cid);
}

constexpr auto kAddressIn = rm::reads(&Address::address, &Address::length);
constexpr auto kLengthOut = rm::writes(&Address::length_out);
constexpr auto kDataIn = rm::reads(&Transfer::buffer, &Transfer::count);
constexpr auto kDataOut = rm::writes(&Transfer::buffer, &Transfer::count);
constexpr auto kSetOut = rm::writes(&Set::set);

constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_SOCKET_SOCKET),
    rm::operation<with_address<m2mb_socket_bsd_bind>>(M2MB_SOCKET_BIND, kAddressIn),
    rm::operation<with_address<m2mb_socket_bsd_connect>>(M2MB_SOCKET_CONNECT, kAddressIn),
    rm::operation<listen>(M2MB_SOCKET_LISTEN),
    rm::operation<accept>(M2MB_SOCKET_ACCEPT, rm::writes(&Accept::length_out)),
    rm::operation<close>(M2MB_SOCKET_CLOSE),
    rm::operation<for_address<m2mb_socket_bsd_get_peer_name>>(M2MB_SOCKET_GET_PEER_NAME,
                                                              kLengthOut),
    rm::operation<for_address<m2mb_socket_bsd_get_sock_name>>(M2MB_SOCKET_GET_SOCK_NAME,
                                                              kLengthOut),
    rm::operation<transfer<m2mb_socket_bsd_recv>>(M2MB_SOCKET_RECV, kDataOut)
        .sized(M2MB_SOCKET_TRANSFER_SIZE),
    rm::operation<receive_from>(M2MB_SOCKET_RECV_FROM, kDataOut, rm::writes(&Transfer::length_out)),
    rm::operation<transfer<m2mb_socket_bsd_send>>(M2MB_SOCKET_SEND, kDataIn)
        .sized(M2MB_SOCKET_TRANSFER_SIZE),
    rm::operation<send_to>(M2MB_SOCKET_SEND_TO, kDataIn,
                           rm::reads(&Transfer::address, &Transfer::length)),
    rm::operation<get_option>(M2MB_SOCKET_GET_SOCK_OPT, rm::reads(&Option::room)),
    rm::operation<set_option>(M2MB_SOCKET_SET_SOCK_OPT, rm::reads(&Option::value, &Option::length)),
    rm::operation<control>(M2MB_SOCKET_IOCTL, rm::reads(&Option::value, sizeof(std::uint32_t))),
    rm::operation<select>(M2MB_SOCKET_SELECT, rm::writes(&Select::read), rm::writes(&Select::write),
                          rm::writes(&Select::exceptions), rm::reads(&Select::timeout)),
    rm::operation<empty_set>(M2MB_SOCKET_FD_ZERO, kSetOut),
    rm::operation<add_to_set>(M2MB_SOCKET_FD_SET, kSetOut),
    rm::operation<clear_in_set>(M2MB_SOCKET_FD_CLR, kSetOut),
    rm::operation<is_in_set>(M2MB_SOCKET_FD_ISSET, rm::reads(&Set::set)),
    rm::operation<last_error>(M2MB_SOCKET_ERRNO),
    rm::operation<swap_half>(M2MB_SOCKET_HTONS),
    rm::operation<swap_half>(M2MB_SOCKET_NTOHS),
    rm::operation<swap_word>(M2MB_SOCKET_HTONL),
    rm::operation<swap_word>(M2MB_SOCKET_NTOHL),
    rm::operation<to_text>(M2MB_SOCKET_INET_NTOP, rm::writes(&Text::text, &Text::room)),
    rm::operation<from_text>(M2MB_SOCKET_INET_PTON, rm::text(&Text::text)),
    rm::operation<get_host>(M2MB_SOCKET_GET_HOST, rm::text(&Host::name), rm::writes(&Host::entry),
                            rm::writes(&Host::buffer, &Host::length), rm::writes(&Host::result),
                            rm::writes(&Host::error))
        .sized(M2MB_SOCKET_HOST_SIZE),
    rm::operation<set_cid>(M2MB_SOCKET_SET_CID),
    rm::unserved(M2MB_SOCKET_UNSERVED, sizeof(Plain)),
};
constexpr rm::Family m2mb_socket_dispatcher_req_priv = {
    .id = M2MB_FAMILY_SOCKET,
    .operations = kOperations,
    .response_size = 8,
};

}  // namespace

void m2mb_socket_register() { rm::serve<m2mb_socket_dispatcher_req_priv>(); }

int m2mb_socket_descriptor(const rm::Call& call, std::uint32_t handle) {
    return if_own(Handles::find(call, handle));
}
