// The task `coap`: it runs the timers of all sessions and reads their sockets.
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/signals.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/coap/transaction.h"
#include "dataservices/iot_app/lwm2m/support/support.h"
#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

IOTAPP_LOG_SOURCE("dxi_coap");

namespace coap {
namespace {

// Set by `wake_task`; `pass` sleeps on it while no session has an open connection.
constexpr std::uint32_t kHasConnection = 1;
// Timers are scanned once a pass, so one may run about half a second late, and later still when a
// session's lock has to be waited for.
constexpr int kPassMs = 500;
// A session that is locked for longer is making its connection anew; the others must go on.
constexpr std::uint64_t kLockTimeout = 20 * kKronCountsPerMs;

kron_signal_t signal;
// One buffer for all sessions. `peek` overwrites it too, and the span that `read` hands on points
// into it, so its bytes last only until the next receive.
std::uint8_t datagram[kLongestReceived + 1];  // a longer one fills it

template <typename Visit>
void for_each_session(Visit visit) {
    // The next record is fetched while the present one is still held, so `next` is never read from
    // a record already let go.
    for (Held session = first_record(); session; session = Held(session->next)) visit(*session);
}

template <typename Visit>
void for_each_open_session(Visit visit) {
    // The look at the connection is made without the session's lock, so a visitor that depends on
    // it has to check again, as `read` does.
    for_each_session([&](Session& session) {
        if (session.connection.is_open()) visit(session);
    });
}

// Each turn collects what is due under the lock and makes the callbacks after letting it go,
// because a callback may call the library for the same session. It scans again as long as a scan
// reports an end. A lock that isn't had in time also stops the loop, and the next pass tries
// again.
void run_timers(Session& session) {
    for (bool has_ended = true; has_ended && session.transactions != nullptr;) {
        Callbacks due;
        {
            const Locked locked(session.mutex, kLockTimeout);
            has_ended = locked && scan_timers(session, due);
        }
        due.make(session);
    }
}

void clear_resumed(Session& session) {
    session.connection.is_resumed = false;
    LWM2M_LOG(HIGH, "coap: isResumed:%d for cli: %u\r\n", session.connection.is_resumed,
              session.id);
}

// Also from below DTLS, whose sockets refuse the plain calls.
int receive(const Connection& connection, int flags) {
    // The hold keeps the socket while it is read. A socket that is gone gives -1, like a failed
    // read.
    const sock::Hold socket(net_sock_of(connection.socket));
    return socket.get() == nullptr ? -1
                                   : net_sock_recv(socket.get(), datagram, sizeof datagram,
                                                   flags | sock::kDoNotWait, nullptr, nullptr);
}

// A peer that has ended DTLS leaves the socket readable for good.
bool has_ended(const Connection& connection) {
    const net_sock* so = net_sock_of(connection.socket);
    return so == nullptr || so->is(sock::kCannotReceive);
}

// Whether a datagram with data waits.
bool peek(Connection& connection) {
    const int count = receive(connection, sock::kPeek);
    LWM2M_LOG(HIGH, "coap: numBytes recieved %d\n", count);
    if (count > 0) return true;
    const int error = count < 0 ? dxi_errno(connection.socket) : 0;
    // An empty datagram has to be taken off the socket, or every select would report it again. A
    // count of 0 on a socket that has ended goes to the branch below with error 0 and makes the
    // connection invalid; -1 with `kWouldBlock` changes nothing.
    if (count == 0 && !has_ended(connection)) {
        LWM2M_LOG(HIGH, "Recvd a Zero length UDP packet dropping it!!");
        receive(connection, 0);
    } else if (error != sock::kWouldBlock) {
        LWM2M_LOG(ERROR, "There seems to be an error : %d on the socket; Marking it as invalid",
                  error);
        connection.is_invalid = true;
    }
    return false;
}

Callbacks read(Session& session) {
    // The callbacks are returned and not made here, so that the caller makes them when the lock is
    // free again.
    const Locked locked(session.mutex, kLockTimeout);
    Connection& connection = session.connection;
    if (!locked || !connection.is_open()) return {};
    // The first time a resumed connection is readable only clears the mark. The datagram stays in
    // the socket, and the next pass finds it.
    if (connection.is_resumed) {
        clear_resumed(session);
        return {};
    }
    if (!peek(connection)) return {};

    int count;
    if (connection.dtls != 0) {
        count = dxi_Net_SSL_Read(connection.dtls, datagram, sizeof datagram);
        IOTAPP_LOG(HIGH, "COAP:ssl read returns: %d\n", count);
    } else {
        count = receive(connection, 0);
    }
    connection.is_invalid = count < 0;
    if (count <= 0) return {};
    IOTAPP_LOG(HIGH, "COAP:UPdated last packet time\n");
    connection.last_packet_s = connection.last_heard_s = lwm2m_gettime();
    return coap_handle_packet(session, std::span(datagram, count));
}

void pass() {
    dxi_fdset readable;
    dxi_fd_zero(&readable);
    bool has_connection = false, has_transaction = false;
    // Also without a connection: what is sent then counts as lost, so that each transaction ends.
    for_each_session([&](Session& session) {
        run_timers(session);
        has_transaction |= session.transactions != nullptr;
    });
    for_each_open_session([&](const Session& session) {
        // An invalid connection counts here but stays out of the set. If there is no other, the
        // select below just times out, and the timers go on.
        has_connection = true;
        if (!session.connection.is_invalid) dxi_fd_set(session.connection.socket, &readable);
    });
    if (!has_connection && has_transaction) {
        std::uint32_t bits;
        // The wait has a limit because the transactions still have timers to run; a new connection
        // cuts it short.
        kron_signal_wait_timed(&signal, kHasConnection, kSignalClear, &bits,
                               kPassMs * kKronCountsPerMs);
        return;
    }
    if (!has_connection) {
        IOTAPP_LOG(HIGH, "COAP: CoAP Blocked because no connection in the list yet\n");
        kron_signal_wait(&signal, kHasConnection, kSignalClear);
        IOTAPP_LOG(HIGH, "COAP:CoAP Unblocked\n");
        return;
    }

    const int ready = dxi_select(&readable, nullptr, nullptr, kPassMs);
    if (ready <= 0) {
        LWM2M_LOG(HIGH, "coap: dxi_select(): %d\n", ready);
        if (ready < 0) for_each_open_session(clear_resumed);
        return;
    }
    // The list is walked anew, and sessions may have changed during the select; `read` therefore
    // checks again under the lock and never blocks on a plain socket.
    for_each_open_session([&](Session& session) {
        if (dxi_fd_isset(session.connection.socket, &readable) > 0) read(session).make(session);
    });
}

}  // namespace

void wake_task() { kron_signal_set(&signal, kHasConnection); }

void serve() {
    kron_dxi_register(dxi::kCoapIds, dxi_CoAP_Handler);
    for (;;) pass();
}

}  // namespace coap

// Has to come before the task runs and before `wake_task`, since both use the signal.
void coap_init() { kron_signal_init(&coap::signal); }

void coap_task() {
    // Must be reported first: `serve` never returns.
    rcinit_task_ready();
    coap::serve();
}
