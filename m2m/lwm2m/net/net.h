// An agent's datagrams: the addresses of its peers (`addresses.cpp`), its UDP sockets
// (`sockets.cpp`), and the DTLS sessions that lie between the two (`sessions.cpp`).
//
// All of it belongs to the calling task, and has no lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "m2m/lwm2m/base/address.h"

// ---- Addresses. One lives as long as somebody holds it; the first five of a task are cached
// meanwhile, so that all who name the same peer share a record.

struct NetworkAddress {
    static constexpr std::size_t kPskSize = 128;  // an identity or a key is shorter

    bool is_secure() const { return address.secure != 0; }
    bool has_psk() const { return identity[0] != 0 && key_length != 0; }

    lwm2m::Address address;
    int references = 0;
    NetworkAddress** cache_entry = nullptr;
    char* authority = nullptr;  // "coap://host:5683"; owned, and null for a sender
    char identity[kPskSize] = "";
    std::uint8_t key[kPskSize] = {};
    std::size_t key_length = 0;
};

void NetworkAddress_Release(NetworkAddress** reference);  // and clears it

namespace lwm2m {

struct ReleaseAddress {
    void operator()(NetworkAddress* address) const { NetworkAddress_Release(&address); }
};
using AddressPtr = std::unique_ptr<NetworkAddress, ReleaseAddress>;

inline AddressPtr hold(NetworkAddress& address) {
    ++address.references;
    return AddressPtr(&address);
}

// The task's record for this peer, which takes the secure flag. Null: no memory.
AddressPtr address_of(const Address& peer);
AddressPtr cached_address(const Address& peer);  // or null; it keeps its own flag

// A URI up to the first "/" behind its "//".
std::string_view authority_of(std::string_view uri);

}  // namespace lwm2m

// "coap://host" or "coaps://[fd00::2]:5999/path". A name is looked up through the task's context,
// in a thread of its own. Null: no such URI or host, no memory, or the answer has not come yet.
lwm2m::AddressPtr NetworkAddress_Resolve(std::string_view uri);
// True while the answer is awaited. Else the call above has it for the next seconds.
bool NetworkAddress_IsResolving(std::string_view uri);
bool NetworkAddress_IsResolvingAny();                  // for any agent
void NetworkAddress_ForgetName(std::string_view uri);  // the next call above looks it up again
// From now on look-ups prefer a name's other addresses.
void NetworkAddress_NoteSilence(const NetworkAddress& peer);
lwm2m::AddressPtr NetworkAddress_FromLiteral(const char* text, std::uint16_t port);  // not cached
int NetworkAddress_Cmp(const NetworkAddress* a, const NetworkAddress* b);  // 0: the same peer
// Each of the two is copied unless it is empty or too long.
void NetworkAddress_StorePSK(NetworkAddress* address, std::string_view identity,
                             std::span<const std::uint8_t> key);
void NetworkAddress_ToSockAddr(const NetworkAddress* address, lwm2m::Address* out);

// "coaps://10.0.2.2:5684"
void Lwm2mCore_FormatUriOfAddress(char* out, std::size_t size, const lwm2m::Address* address);
// "[fd00::2]:5683"; good until the task's next call.
const char* Lwm2mCore_FormatAddressText(const lwm2m::Address* address);

// ---- Sockets

struct NetworkSocket {
    static constexpr int kClosed = -1;
    enum Type : std::uint8_t { kUdp = 1, kSecure = 4 };  // bits
    enum Error : std::uint8_t {
        kNoError = 0,
        kBadArguments = 2,
        kReceiveFailed = 3,
        kSendFailed = 4,
    };
    enum Sent : int {
        kSent = 0,
        kNotYet = 1,  // there is no DTLS session; its handshake is under way
        kNotSent = 2,
        kNoSocket = 3,
    };

    int ipv4 = kClosed;
    int ipv6 = kClosed;
    NetworkAddress* local = nullptr;  // held; null: both families
    std::uint8_t type = kUdp;
    std::uint16_t port = 0;
    Error last_error = kNoError;

    // Gets a sender that is not cached, with the socket's secure flag. The owner may know better,
    // and may have its credentials.
    void (*identify)(void* owner, NetworkAddress* sender) = nullptr;
    void* owner = nullptr;
};

// `local_address` may be null or empty. Null: it is no address, or there is no memory.
NetworkSocket* NetworkSocket_Create(const char* local_address, std::uint8_t type,
                                    std::uint16_t port);
void NetworkSocket_Destroy(NetworkSocket** socket);
bool NetworkSocket_StartListening(NetworkSocket* socket);  // true: one family at least is bound
// To the context's address, which is a new one whenever the context has come up. One for IPv4 also
// takes IPv6 from then on when the context has nothing else, as it does when it sends to a peer
// with IPv6.
bool NetworkSocket_BindCid(NetworkSocket* socket, int cid);
int NetworkSocket_Descriptor(const NetworkSocket* socket);

// Never waits. The length is 0 when nothing has come, or nothing but DTLS's own records. What is
// longer than the buffer is cut. False: the socket has failed.
bool NetworkSocket_Receive(NetworkSocket* socket, std::span<std::uint8_t> buffer,
                           lwm2m::AddressPtr* source, std::size_t* length);
NetworkSocket::Sent NetworkSocket_Send(NetworkSocket* socket, NetworkAddress* destination,
                                       std::span<const std::uint8_t> data);
bool sendUDP(NetworkSocket* socket, const NetworkAddress* destination,
             std::span<const std::uint8_t> data);  // as it is

// ---- DTLS sessions: eight for each task. A ninth takes the place of the one that has been idle
// for longest.

using DtlsRawSend = decltype(&sendUDP);

void DtlsLevel_Init();
void DtlsLevel_SetRawSend(DtlsRawSend send);

// True: `out` has data. The first record of data counts, as far as it fits. A peer without
// credentials opens no session.
bool DtlsLevel_Decrypt(NetworkAddress* peer, std::span<const std::uint8_t> datagram,
                       std::span<std::uint8_t> out, std::size_t* length, NetworkSocket* socket);
// True: `out` has a record. Else the handshake has been begun, or moved on.
bool DtlsLevel_Encrypt(NetworkAddress* peer, std::span<const std::uint8_t> data,
                       std::span<std::uint8_t> out, std::size_t* length, NetworkSocket* socket);

// Peers are told through the socket, unless it is null.
void DtlsLevel_CloseSession(const NetworkAddress* peer, NetworkSocket* socket);
void DtlsLevel_FreeTaskSessions(NetworkSocket* socket);

// Alerts since the last data. Without a peer: the highest count, and all sessions.
int DtlsLevel_GetAlertCount(const NetworkAddress* peer = nullptr);
int DtlsLevel_ResetAlertCount(const NetworkAddress* peer = nullptr);  // -1: there is no session
