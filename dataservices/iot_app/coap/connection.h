// A session's way to its peer: a socket, with or without DTLS. All under the session's mutex.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/netservice/socket/endpoint.h"

namespace coap {

struct Session;

enum ConnectionResult : int {
    kConnected = 0,
    kMissingArgument = kIncompleteRequest,
    kNoSocket = -2,
    kNoDtls = -3,
};

struct Credentials {
    using Name = std::array<char, ssl::kLongestName + 1>;
    bool operator==(const Credentials&) const = default;

    std::uint8_t mode;
    Name certificate, ca_list, pre_shared_key, device_identity;
};

struct Security {
    Credentials credentials;
    ssl_config config;  // its server name lies in the next member
    std::array<char, 255> server_name;
    bool no_close_notify;
};

// A request with all that it pointed to, from which the connection can be made again.
struct Target {
    sock::Family family;
    std::uint32_t data_call;
    std::optional<sock::Endpoint> local;
    sock::Endpoint peer;
    std::uint32_t resumption_timeout_s;
    std::optional<Security> security;
};

struct Connection {
    bool is_open() const { return socket != -1; }

    std::optional<Target> target;  // of the last that succeeded; it stays after a close
    bool is_prepared = false;      // the first message makes it
    int socket = -1;               // also while the handshake runs
    bool is_invalid = false;       // reading has failed
    bool is_resumed = false;
    std::uint32_t last_packet_s = 0;  // of `lwm2m_gettime`, as the next
    std::uint32_t last_heard_s = 0;   // the peer's last packet, or the handshake
    ssl_con_hndl dtls = 0;
    ssl_obj_hndl ssl_object = 0;  // with the credentials of `target`, and a session to resume
};

bool has_been_idle(const Connection& connection);  // for longer than its resumption time
std::array<char, 46> text_of(std::uint16_t family, const void* address);  // empty without IP

// Loads the credentials unless the connection has an object, and shakes hands. It may add the name
// to match to `target`. After a failure the connection has neither DTLS nor an object.
bool start_dtls(Connection& connection, Target& target, int socket);
void end_dtls(Connection& connection, bool keeps_ssl_object);

void close_connection(Session& session, bool keeps_ssl_object);

}  // namespace coap

// `request` and what it points to are the firmware's. When it waits, the first message makes it.
coap::ConnectionResult connection_create(coap::Session& session,
                                         const coap_connection_request& request,
                                         bool waits = false);
coap::ConnectionResult coap_session_resumption(coap::Session& session);
// Takes the session's mutex itself, since it calls back in between.
coap::ConnectionResult coap_reconnect(coap::Session& session, const char* local_address,
                                      std::uint32_t resumption_timeout_s);

// `kOk`, `kResumptionFailed` or `kNotSent`. A connection that has been idle for too long is made
// anew, unless this is a retransmission.
enum class CoapSending { kOnce, kFirstOfTransaction, kRetransmission };
coap::Result coap_buffer_send(coap::Session& session, std::span<const std::uint8_t> bytes,
                              CoapSending sending);

// Whether the host of that URI is an address, or a name that the data call's servers know: 0 or -1.
int connection_parse_identifier(const char* identifier, std::uint32_t data_call,
                                std::uint16_t family);
