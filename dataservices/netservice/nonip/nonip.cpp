#include "dataservices/netservice/nonip/nonip.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/services/msg/msg.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/dss/requests.h"

using namespace sock;

namespace {

using Receive = int (*)(net_pkt* packet, net_sock* so);

// The list is guarded by the stack lock.
struct Connection {
    Connection* next;
    std::uint8_t exception;
    dss_handle handle;  // 0 until it is bound
    Receive receive;
    net_sock* socket;
};
Connection* connections;

template <class Member, class Value>
Connection* find(Member Connection::*member, Value value) {
    Connection* found = connections;
    while (found != nullptr && found->*member != value) found = found->next;
    return found;
}

Connection* connection_of(const net_sock* so) { return find(&Connection::socket, so); }

std::uint32_t largest_datagram() { return std::min<std::uint32_t>(pk_largest_size(), UINT16_MAX); }

Connection* nonip_open(dss_handle handle, Receive receive, net_sock* so) {
    auto* connection = static_cast<Connection*>(net_calloc(sizeof(Connection)));
    if (connection == nullptr) {
        MSG(kMsgError, "nonip_open:Couldn't allocate ep storage.\n");
        return nullptr;
    }
    *connection = {connections, kDssNoException, handle, receive, so};
    return connections = connection;
}

void nonip_close(Connection* connection) {
    if (connection == nullptr || connections == nullptr) {
        return MSG(kMsgError, "nonip_close:Invalid param\n");
    }
    Connection** at = &connections;
    while (*at != nullptr && *at != connection) at = &(*at)->next;
    if (*at == nullptr) return MSG(kMsgError, "nonip_close:connenction not in list\n");
    *at = connection->next;
    net_free(connection);
}

// ---- Receiving, in the thread of the data-call manager

int receive_for_socket(net_pkt* packet, net_sock* so) {
    const bool is_secured = so->so_sslconn != nullptr && tls.nonip_receive != nullptr;
    return is_secured ? tls.nonip_receive(packet, so) : nonip_soinput(packet, so);
}

void _intr_nonip_data_rcv(dss_handle handle, void* socket, dss_event event, dss_payload* payload) {
    if (event != DSS_EVT_NIPD_DL_DATA_E || payload == nullptr || payload->data == nullptr) {
        return MSG(
            kMsgError,
            "_intr_nonip_data_rcv: evt ! = DXI_DSS_EVT_NIPD_DL_DATA_E || (payload == NULL) || "
            "(payload->data == NULL)\n");
    }
    const net::Locked locked;
    const Connection* connection = find(&Connection::handle, handle);
    if (connection == nullptr || connection->socket != socket) {
        return MSG(kMsgHigh, "_intr_nonip_data_rcv:No socket for the data\n");
    }
    net_pkt* packet = net::make_packet(0, {payload->data, payload->length});
    if (packet == nullptr) return MSG(kMsgError, "_intr_nonip_data_rcv:ENOBUFS\n");
    packet->type = kNonIpProtocol;
    if (connection->receive(packet, connection->socket) == 0) return;
    MSG(kMsgError, "_intr_nonip_data_rcv:Error returned from nonip_rcv(pkt, user_data)\n");
    pk_free(packet);
}

// ---- Requests. The DSS service may wait for the modem, so the stack lock is given up around it.

int attach(net_sock* so) {
    soreserve(so, largest_datagram(), kDatagramBufferBytes);
    if (so->so_domain != kInet) return kInvalid;
    return nonip_open(0, receive_for_socket, so) != nullptr ? 0 : kNoBuffers;
}

int detach(net_sock* so) {
    Connection* connection = connection_of(so);
    if (connection == nullptr) return kInvalid;
    nonip_close(connection);
    return 0;
}

int register_receiver(dss_handle handle, net_sock* so) {
    if (dss_is_foreign_handle(handle)) return kDssFailed;
    const net::Unlocked unlocked;
    return dxi_DSS_Nipd_Register_Callback(handle, so, _intr_nonip_data_rcv);
}

int nonip_set_dsshndl(net_sock* so, const mbuf* option) {
    dss_handle handle = 0;
    if (option != nullptr && option->m_len == sizeof handle) {
        std::memcpy(&handle, option->m_data, sizeof handle);
    }
    if (handle == 0) return kInvalid;
    Connection* connection = connection_of(so);
    if (connection == nullptr) {
        MSG(kMsgError, "nonip_set_dsshndl:!ep\n");
        return kInvalid;
    }
    const Connection* holder = find(&Connection::handle, handle);
    if (holder != nullptr && holder != connection) return kTooManyReferences;

    const dss_handle before = std::exchange(connection->handle, handle);
    const int result = register_receiver(handle, so);
    connection = connection_of(so);
    if (connection == nullptr) return kAborted;
    if (result != kDssOk) {
        MSG(kMsgError, "nonip_set_dsshndl:dss_nipd_register_callback returned ret = %d\n", result);
        connection->handle = before;
        return kLowerLayer;
    }
    MSG(kMsgHigh, "nonip_set_dsshndl:dss_nipd_register_callback successfull!! ret = %d\n", result);
    soisconnected(so);
    return 0;
}

int nonip_set_exception_type(net_sock* so, const mbuf* option) {
    if (option == nullptr || option->m_len != 1) return kInvalid;
    Connection* connection = connection_of(so);
    if (connection == nullptr) {
        MSG(kMsgError, "nonip_set_exception_type:!ep\n");
        return kInvalid;
    }
    connection->exception = option->m_data[0];
    return 0;
}

int nonip_socksend(net_sock* so, const mbuf* data) {
    const Connection* connection = connection_of(so);
    if (connection == nullptr) {
        MSG(kMsgError, "nonip_socksend:!nonipconn\n");
        return kRefused;
    }
    const Connection bound = *connection;
    const std::uint32_t length = m_length(data);
    if (length > largest_datagram()) return kMessageTooLong;
    const net::Packet packet(pk_alloc(length));
    if (packet == nullptr) {
        MSG(kMsgError, "nonip_socksend:ENOBUFS\n");
        return kNoBuffers;
    }
    if (const std::uint32_t copied = m_copy(data, 0, {packet->data, length}); copied != length) {
        MSG(kMsgError, "nonip_socksend:cb_read returned e = %d\n", copied);
        return kInvalid;
    }
    const net::Unlocked unlocked;
    const int result = dxi_DSS_Nipd_Send(bound.handle, packet->data, length, bound.exception);
    if (result == kDssOk) return 0;
    MSG(kMsgError, "nonip_socksend:dss_nipd_send returned error e = %d\n", result);
    return kLowerLayer;
}

int nonip_usrreq(net_sock* so, mbuf* data, mbuf* option) {
    MSG(kMsgLow, "nonip_usrreq:Enter req = %d\n", static_cast<int>(so->so_req));
    switch (so->so_req) {
        case Request::kAttach:
            return attach(so);
        case Request::kDetach:
            return detach(so);
        case Request::kDisconnect:
        case Request::kReceived:
            return 0;
        case Request::kSend:
            return so->so_domain == kInet && data != nullptr ? nonip_socksend(so, data) : kInvalid;
        case Request::kSetNonIpHandle:
            return nonip_set_dsshndl(so, option);
        case Request::kSetNonIpException:
            return nonip_set_exception_type(so, option);
        default:
            return kNotSupported;
    }
}

}  // namespace

const protosw nonip_protocol{kNonIpData, kNonIpProtocol, kAtomic, nonip_usrreq};

int nonip_soinput(net_pkt* packet, net_sock* so) {
    const net::Locked locked;
    const int error = soqueue_datagram(so, packet, nullptr);
    if (error != 0) MSG(kMsgError, "nonip_soinput:ENOBUFS.\n");
    return error;
}
