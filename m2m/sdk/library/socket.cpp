// Sockets.
#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/socket/requests.h"
#include "m2m/sdk/library/module.h"

// The arguments go to module::request behind the identifier of the call, in the order of the
// signature, and its result comes back as it is. No wrapper here checks, converts or remembers
// anything, so a failure reaches the caller just as the request reported it.
int dxi_socket(int family, int type, int protocol) {
    return module::request(kDxiSocket, family, type, protocol);
}
int dxi_bind(int s, const void* address, int length) {
    return module::request(kDxiBind, s, address, length);
}
int dxi_listen(int s, int backlog) { return module::request(kDxiListen, s, backlog); }
// The length goes as a pointer, unlike in dxi_bind and dxi_connect, so that it can be written as
// well as read.
int dxi_accept(int s, void* address, int* length) {
    return module::request(kDxiAccept, s, address, length);
}
int dxi_connect(int s, const void* address, int length) {
    return module::request(kDxiConnect, s, address, length);
}
int dxi_setsockopt(int s, int level, int name, const void* value, int length) {
    return module::request(kDxiSetSockOpt, s, level, name, value, length);
}
int dxi_getsockopt(int s, int level, int name, void* value, int length) {
    return module::request(kDxiGetSockOpt, s, level, name, value, length);
}
int dxi_socketclose(int s) { return module::request(kDxiSocketClose, s); }
// An error is asked for by socket, in a request of its own.
int dxi_errno(int s) { return module::request(kDxiErrno, s); }

int dxi_recvfrom(int s, void* buffer, int length, int flags, void* from, int* from_length) {
    return module::request(kDxiRecvFrom, s, buffer, length, flags, from, from_length);
}
int dxi_recv(int s, void* buffer, int length, int flags) {
    return module::request(kDxiRecv, s, buffer, length, flags);
}
int dxi_sendto(int s, const void* buffer, int length, int flags, const void* to, int to_length) {
    return module::request(kDxiSendTo, s, buffer, length, flags, to, to_length);
}
int dxi_send(int s, const void* buffer, int length, int flags) {
    return module::request(kDxiSend, s, buffer, length, flags);
}

// The timeout is a plain number, not a pointer to a structure as in the select of POSIX.
int dxi_select(dxi_fdset* read, dxi_fdset* write, dxi_fdset* exceptions, int timeout_ms) {
    return module::request(kDxiSelect, read, write, exceptions, timeout_ms);
}
// Sets are changed by requests, not by bit operations here, so these functions do not depend on
// the layout of dxi_fdset. A set with two sockets takes three requests: one to clear it and two to
// add.
int dxi_fd_zero(dxi_fdset* set) { return module::request(kDxiFdZero, set); }
int dxi_fd_clr(int s, dxi_fdset* set) { return module::request(kDxiFdClr, s, set); }
int dxi_fd_set(int s, dxi_fdset* set) { return module::request(kDxiFdSet, s, set); }
int dxi_fd_isset(int s, const dxi_fdset* set) { return module::request(kDxiFdIsSet, s, set); }

int dxi_getsockname(int s, void* address, int* length) {
    return module::request(kDxiGetSockName, s, address, length);
}
int dxi_getpeername(int s, void* address, int* length) {
    return module::request(kDxiGetPeerName, s, address, length);
}
int dxi_shutdown(int s, int how) { return module::request(kDxiShutdown, s, how); }
