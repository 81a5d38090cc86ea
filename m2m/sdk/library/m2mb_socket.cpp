// A socket's number here is its handle, not the firmware's descriptor.
#include "m2m/m2mb/socket/family/records.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/sdk/library/listening.h"

namespace {

constexpr int kFailed = -1;

M2MB_REQUEST_T about(int s) { return {0, 0, static_cast<std::uint32_t>(s)}; }

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request, std::uint16_t size = sizeof(Request)) {
    return module::ask(M2MB_FAMILY_SOCKET, subfunction, request, kFailed, size).result;
}

int ask_address(std::uint32_t subfunction, int s, const void* address, int length, int* out) {
    return ask(subfunction,
               M2MB_SOCKET_ADDRESS_T{about(s), length, const_cast<void*>(address), 0, out});
}

M2MB_SOCKET_TRANSFER_T transfer(int s, const void* buffer, int count, int flags,
                                const void* address = nullptr, int length = 0, int* out = nullptr) {
    return {about(s), count, const_cast<void*>(buffer), flags, length, const_cast<void*>(address),
            0,        out};
}

int ask_option(std::uint32_t subfunction, int s, int level, int name, const void* value, int length,
               int* room) {
    return ask(subfunction, M2MB_SOCKET_OPTION_T{about(s), level, name, length,
                                                 const_cast<void*>(value), 0, room});
}

int ask_set(std::uint32_t subfunction, int s, const M2MB_SOCKET_FD_SET_T* set) {
    return ask(subfunction, M2MB_SOCKET_SET_T{about(s), 0, const_cast<M2MB_SOCKET_FD_SET_T*>(set)});
}

// Programs have arrays with a place for each number, and look through all up to the highest. So the
// numbers stay small, and one that was closed comes again as late as possible.
constexpr int kNumbers = 63;
bool is_taken[kNumbers + 1];

int take_number() {
    static std::uint32_t last;
    for (int i = 0; i < kNumbers; ++i) {
        const int number = __atomic_fetch_add(&last, 1, __ATOMIC_RELAXED) % kNumbers + 1;
        if (!__atomic_test_and_set(&is_taken[number], __ATOMIC_RELAXED)) return number;
    }
    return kNumbers + module::new_handle();  // tasks that were ended in an accept have kept theirs
}

void give_back(int s) {
    if (s > 0 && s <= kNumbers) __atomic_clear(&is_taken[s], __ATOMIC_RELAXED);
}

int if_opened(int s, int result) {
    if (result != kFailed) return s;
    give_back(s);
    return kFailed;
}

}  // namespace

int m2mb_socket_bsd_socket(int family, int type, int protocol) {
    const int s = take_number();
    return if_opened(s,
                     ask(M2MB_SOCKET_SOCKET, M2MB_SOCKET_NEW_T{about(s), family, type, protocol}));
}
int m2mb_socket_bsd_bind(int s, const void* address, int length) {
    return ask_address(M2MB_SOCKET_BIND, s, address, length, nullptr);
}
int m2mb_socket_set_cid(int s, std::uint8_t cid) {
    return ask(M2MB_SOCKET_SET_CID, M2MB_SOCKET_PLAIN_T{about(s), 0, cid});
}
int m2mb_socket_bsd_connect(int s, const void* address, int length) {
    return ask_address(M2MB_SOCKET_CONNECT, s, address, length, nullptr);
}
int m2mb_socket_bsd_listen(int s, int backlog) {
    return ask(M2MB_SOCKET_LISTEN, M2MB_SOCKET_PLAIN_T{about(s), backlog, 0});
}
int m2mb_socket_bsd_close(int s) {
    const int result = ask(M2MB_SOCKET_CLOSE, M2MB_SOCKET_PLAIN_T{about(s), 0, 0});
    if (result == 0) give_back(s);
    return result;
}

int m2mb_socket_bsd_accept(int s, void* address, int* length) {
    const int accepted = take_number();
    const M2MB_SOCKET_ACCEPT_T request{about(accepted), about(s).handle, 0, address, 0, length};
    return if_opened(accepted, ask(M2MB_SOCKET_ACCEPT, request));
}
int m2mb_socket_bsd_get_peer_name(int s, void* address, int* length) {
    return ask_address(M2MB_SOCKET_GET_PEER_NAME, s, address, 0, length);
}
int m2mb_socket_bsd_get_sock_name(int s, void* address, int* length) {
    return ask_address(M2MB_SOCKET_GET_SOCK_NAME, s, address, 0, length);
}

int m2mb_socket_bsd_recv(int s, void* buffer, int length, int flags) {
    return ask(M2MB_SOCKET_RECV, transfer(s, buffer, length, flags), M2MB_SOCKET_TRANSFER_SIZE);
}
int m2mb_socket_bsd_recv_from(int s, void* buffer, int length, int flags, void* address,
                              int* address_length) {
    return ask(M2MB_SOCKET_RECV_FROM,
               transfer(s, buffer, length, flags, address, 0, address_length));
}
int m2mb_socket_bsd_send(int s, const void* buffer, int length, int flags) {
    return ask(M2MB_SOCKET_SEND, transfer(s, buffer, length, flags), M2MB_SOCKET_TRANSFER_SIZE);
}
int m2mb_socket_bsd_send_to(int s, const void* buffer, int length, int flags, const void* address,
                            int address_length) {
    return ask(M2MB_SOCKET_SEND_TO, transfer(s, buffer, length, flags, address, address_length));
}

int m2mb_socket_bsd_get_sock_opt(int s, int level, int name, void* value, int* length) {
    return ask_option(M2MB_SOCKET_GET_SOCK_OPT, s, level, name, value, 0, length);
}
int m2mb_socket_bsd_set_sock_opt(int s, int level, int name, const void* value, int length) {
    return ask_option(M2MB_SOCKET_SET_SOCK_OPT, s, level, name, value, length, nullptr);
}
int m2mb_socket_bsd_ioctl(int s, int command, const std::uint32_t* argument) {
    return ask_option(M2MB_SOCKET_IOCTL, s, 0, command, argument, 0, nullptr);
}

int m2mb_socket_bsd_select(int count, M2MB_SOCKET_FD_SET_T* read, M2MB_SOCKET_FD_SET_T* write,
                           M2MB_SOCKET_FD_SET_T* exceptions, const M2MB_SOCKET_TIMEVAL_T* timeout) {
    return ask(M2MB_SOCKET_SELECT,
               M2MB_SOCKET_SELECT_T{{}, count, 0, read, 0, write, 0, exceptions, 0, timeout});
}
void m2mb_socket_bsd_fd_zero(M2MB_SOCKET_FD_SET_T* set) { ask_set(M2MB_SOCKET_FD_ZERO, 0, set); }
void m2mb_socket_bsd_fd_set(int s, M2MB_SOCKET_FD_SET_T* set) {
    ask_set(M2MB_SOCKET_FD_SET, s, set);
}
void m2mb_socket_bsd_fd_clr(int s, M2MB_SOCKET_FD_SET_T* set) {
    ask_set(M2MB_SOCKET_FD_CLR, s, set);
}
int m2mb_socket_bsd_fd_isset(int s, const M2MB_SOCKET_FD_SET_T* set) {
    return ask_set(M2MB_SOCKET_FD_ISSET, s, set) == 1;
}

int m2mb_socket_errno() { return ask(M2MB_SOCKET_ERRNO, M2MB_SOCKET_PLAIN_T{}); }

char* m2mb_socket_bsd_inet_ntop(int family, const void* address, char* buffer, std::uint32_t size) {
    const M2MB_SOCKET_TEXT_T request{0, family, 0, const_cast<void*>(address), size, buffer};
    const std::uint32_t text =
        module::ask(M2MB_FAMILY_SOCKET, M2MB_SOCKET_INET_NTOP, request, 0).word;
    return text != 0 ? buffer : nullptr;
}
int m2mb_socket_bsd_inet_pton(int family, const char* text, void* address) {
    return ask(M2MB_SOCKET_INET_PTON,
               M2MB_SOCKET_TEXT_T{0, family, 0, address, 0, const_cast<char*>(text)});
}

int m2mb_socket_bsd_get_host_by_name_2_r_cid(const char* name, int family,
                                             M2MB_SOCKET_HOSTENT_T* entry, char* buffer,
                                             std::uint32_t length, M2MB_SOCKET_HOSTENT_T** result,
                                             int* error, std::uint8_t cid) {
    const M2MB_SOCKET_HOST_T request{{},     name, family, 0, entry, length,
                                     buffer, 0,    result, 0, error, cid};
    return ask(M2MB_SOCKET_GET_HOST, request, M2MB_SOCKET_HOST_SIZE);
}
