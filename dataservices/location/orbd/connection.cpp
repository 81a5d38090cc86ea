/*
 * Opens one connection to a server, with or without TLS, and moves bytes over it. connect() looks
 * up the host, opens the socket, connects it and shakes hands if the address is secure; the first
 * step that fails decides the status. send() and receive() then use the same stream in both cases.
 * What a failed step leaves behind stays in the members until the destructor releases it.
 */
#include "dataservices/location/orbd/connection.h"

#include <cstring>

#include "dataservices/location/net/trust.h"
#include "dataservices/location/task/log.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

IOTAPP_LOG_SOURCE("PalNetIf");

namespace geon_orbd {
namespace {

// Sixty seconds, for a single read or write and not for a whole transfer.
constexpr dxi_timeval kLongestSilence{60, 0};
constexpr std::uint32_t kPauseAfterHandshakeMs = 50;

}  // namespace

PalNetIf::~PalNetIf() {
    // The TLS connection in the stream was made from object_, so the stream closes before the
    // object is freed.
    stream_.close();
    if (object_ != 0) dxi_Net_SSL_Obj_Free(object_);
}

Status PalNetIf::connect(const Address& address, const char* caFile) {
    Status status = resolve(address.host.c_str(), address.port);
    if (status == Status::kSuccess) status = openSocket();
    if (status != Status::kSuccess) return status;
    if (const int error = stream_.connect(server_)) {
        LOC_LOG(ERROR, "no connection to %s, error %d", address.host.c_str(), error);
        return Status::kNoConnection;
    }
    // A plain address is done here and never touches caFile.
    return !address.isSecure || shakeHands(address.host.c_str(), caFile) ? Status::kSuccess
                                                                         : Status::kTlsFailed;
}

Status PalNetIf::send(std::string_view text) const {
    // A part of the text is a failure as well: 300 of 400 bytes give kSendFailed, and the rest is
    // not sent later.
    return stream_.write(text.data(), text.size()).count == text.size() ? Status::kSuccess
                                                                        : Status::kSendFailed;
}

std::size_t PalNetIf::receive(std::span<char> buffer) const {
    return stream_.read(buffer.data(), buffer.size()).count;
}

Status PalNetIf::resolve(const char* host, std::uint16_t port) {
    server_.port = port;
    return net_.LocNetIface_gethostbyname(host, &server_.address) == 0 ? Status::kSuccess
                                                                       : Status::kNoAddress;
}

Status PalNetIf::openSocket() {
    if (!net_.open(stream_, sock::kStream)) return Status::kNoSocket;
    // Set before connecting, so that the handshake is under the limits too.
    for (const sock::Option option : {sock::kReceiveTimeout, sock::kSendTimeout}) {
        dxi_setsockopt(stream_.socket, sock::kSocketLevel, option, &kLongestSilence,
                       sizeof kLongestSilence);
    }
    return Status::kSuccess;
}

bool PalNetIf::shakeHands(const char* host, const char* caFile) {
    ssl_config config{};
    config.version = ssl::kTls12;
    config.server_name = host;
    config.server_name_length = std::strlen(host);
    // The expected host goes into the configuration before that is applied to the connection. If
    // this fails, no handshake takes place.
    if (!loc::expect_host(config, host)) return false;
    if ((object_ = loc::make_trusting_object(caFile, "loc_orbd_ca_list")) == 0) return false;
    // The order matters: the connection is made from the object, then configured, then tied to the
    // socket, and only then can it shake hands.
    if ((stream_.tls = dxi_Net_SSL_Con_New(object_, ssl::kTls)) == 0 ||
        dxi_Net_SSL_Configure(stream_.tls, &config) != ssl::kOk ||
        dxi_Net_SSL_Fd_Set(stream_.tls, stream_.socket) != ssl::kOk) {
        return false;
    }
    const int result = dxi_Net_SSL_Connect(stream_.tls);
    // The pause follows a failed handshake too; the result is already kept.
    loc_sleep_ms(kPauseAfterHandshakeMs);
    if (result != ssl::kAccepted)
        LOC_LOG(ERROR, "the handshake with %s has failed: %d", host, result);
    return result == ssl::kAccepted;
}

}  // namespace geon_orbd
