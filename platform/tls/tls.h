// TLS 1.0 to 1.2 and DTLS over mbed TLS, without sockets, tasks or a clock: bytes in, bytes out.
//
//     connection.feed(received);
//     for (;;) switch (connection.process()) {
//         case kOutputReady: ... take_output() until it is empty ...
//         case kDataReady: ... take_plaintext() ...
//         case kNeedsMore: return;
//
// The way through this folder: records.cpp cuts what comes into the pieces that the library can
// take, engine.cpp steps the library and sorts its answers, object.cpp keeps the credentials.
//
// An object and its connections are used by one task at a time.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "platform/tls/certificates.h"

namespace tls {

enum class Role { kServer = 1, kClient = 2 };
enum class Transport { kStream, kDatagrams };

enum Result : int {
    kInternalError = 1,
    kNoMemory = 2,
    kDataReady = 3,
    kOutputReady = 4,  // also the end of the handshake, even with nothing to send
    kNeedsMore = 5,
    kAlertReady = 6,
    kAlertReceived = 7,
    kRecordReady = 8,
    kHandshakeNotComplete = 9,
    kCertificateError = 11,
    kOutOfBuffers = 13,  // for the kit's user, when it has no room for the plaintext
};

struct Alert {
    enum Level : std::uint8_t { kWarning = 1, kFatal = 2 };
    enum Description : std::uint8_t {
        kCloseNotify = 0,
        kUnexpectedMessage = 10,
        kRecordOverflow = 22,
        kHandshakeFailure = 40,
        kBadCertificate = 42,
        kUnsupportedCertificate = 43,
        kCertificateExpired = 45,
        kDecodeError = 50,
        kInternalError = 80,
    };

    std::uint8_t level;
    std::uint8_t description;
};

// Versions as they are on the wire.
inline constexpr std::uint16_t kTls10 = 0x0301, kTls11 = 0x0302, kTls12 = 0x0303;
inline constexpr std::uint16_t kDtls10 = 0xFEFF, kDtls12 = 0xFEFD;

inline constexpr std::uint32_t kLongestFragment = 16384;
inline constexpr std::uint32_t kMostExpansion = 320;  // IV, digest and the longest padding
inline constexpr unsigned kMostOwnSuites = 9;
inline constexpr std::uint8_t kPskTableMark = 0xB7;

bool is_known_suite(std::uint16_t id);

struct Session {
    ~Session() { wipe(master_secret.data(), master_secret.size()); }

    std::array<std::uint8_t, 32> id;
    std::uint16_t suite;
    std::array<std::uint8_t, 48> master_secret;
    std::uint16_t version;
    // Kept for the kit's user: times in seconds, and which CA list has vouched for the peer.
    std::uint32_t created, last_used, lifetime;
    std::uint32_t authority;
};

// A role and its credentials. These change only while it has no connections: else the calls that
// take one are false, as they are for data that is not what they need.
class Object {
  public:
    explicit Object(Role role);
    ~Object();  // after its connections

    Role role() const { return role_; }
    unsigned connections() const { return connections_; }

    // In the place of an earlier one, by its number, or behind all.
    bool add_certificate(Bytes converted, std::size_t place = SIZE_MAX);
    bool take_ca_list(Bytes list);  // as for `read_certificates`; unreadable ones are skipped
    // The mark, a zero and the number of entries; then identities and keys, each behind its length.
    // Numbers have 16 bits and are big-endian. The table stays the caller's and must live on.
    bool take_psk_table(Bytes table);
    void drop_ca_list();
    void drop_psk_table();

    // The cache has room for one session.
    const Session* session() const { return session_ ? &*session_ : nullptr; }
    const Session* find_session(Bytes id) const;
    bool add_session(const Session& session);  // false: it is full
    void delete_session() { session_.reset(); }

  private:
    friend class Engine;
    struct Credentials;

    const Role role_;
    unsigned connections_ = 0;
    const std::unique_ptr<Credentials> credentials_;
    std::optional<Session> session_;
};

class Connection {
  public:
    // Fills whole 32-bit words, at most 512 bytes a call. 0 when it has.
    using Random = int (*)(void* buffer, std::uint32_t length);
    // Gets the certificate that the peer presents, or no bytes. An alert ends the handshake.
    using PeerCheck = std::function<std::optional<Alert::Description>(Bytes der)>;

    // Null without memory.
    static std::unique_ptr<Connection> create(Object& object, Transport transport, Random random);
    virtual ~Connection() = default;

    // ---- Before the first `process`. False: refused, or too late.

    virtual bool set_version(std::uint16_t version) = 0;  // that one only
    // Without any, all known suites that fit the credentials are offered.
    virtual bool add_suite(std::uint16_t id) = 0;
    virtual bool set_server_name(const char* name) = 0;
    // A client asks for this length, 512, 1024, 2048 or 4096; a server then confirms any that it
    // is asked for.
    virtual bool negotiate_fragment(std::uint32_t length) = 0;
    virtual void set_datagram_size(std::uint32_t bytes) = 0;  // for the handshake
    virtual void set_peer_check(PeerCheck check) = 0;         // a server asks for a certificate
    virtual bool allows_suite(std::uint16_t id) const = 0;
    // A client offers the session, a server accepts it. False when the settings rule it out.
    virtual bool resume(const Session& session) = 0;

    // ---- Input. There is room for the longest record and one more segment.

    virtual std::uint32_t free_space() const = 0;
    virtual std::uint32_t buffered() const = 0;  // fed and not yet processed
    virtual bool feed(Bytes bytes) = 0;          // one datagram, or any part of a stream
    virtual void shrink_input(std::uint32_t size) = 0;

    // Begins the handshake, or goes on until there is something to tell.
    virtual Result process() = 0;

    // After `kDataReady`: what is left of that record.
    virtual std::uint32_t plaintext_left() const = 0;
    virtual std::uint32_t take_plaintext(std::span<std::uint8_t> out) = 0;

    // ---- Output. It must be sent in the order in which it is taken.

    virtual Buffer take_output() = 0;  // the next datagram, or all of a stream; empty: nothing
    virtual Result encrypt(Bytes fragment) = 0;    // `kRecordReady`
    virtual Result encode_alert(Alert alert) = 0;  // `kAlertReady`
    // DTLS: a close_notify that may be sent at any time from now on, or never. Empty: there are no
    // keys yet.
    virtual Buffer make_farewell() = 0;

    // DTLS: queues the last flight again, and doubles the interval, from 1 s up to 60 s.
    virtual void retransmit() = 0;
    virtual std::uint32_t retransmission_interval_s() const = 0;

    // ---- State

    virtual bool has_started() const = 0;
    virtual std::uint32_t handshake_steps() const = 0;  // grows while the handshake gets on
    virtual bool is_handshake_complete() const = 0;
    virtual bool is_closed() const = 0;  // by a fatal alert, or by its own close_notify
    virtual bool is_resumed() const = 0;
    virtual Alert last_alert() const = 0;             // sent or received
    virtual std::uint16_t version() const = 0;        // 0 until it is negotiated
    virtual std::uint32_t expansion() const = 0;      // what `encrypt` adds at most
    virtual std::uint32_t longest_write() const = 0;  // for `encrypt`
    virtual std::optional<std::uint32_t> negotiated_fragment() const = 0;

    // ---- After the handshake

    // Its own certificate first. What the peer has sent beside the way to a trusted authority is
    // left out, such as a new authority's certificate by an old one.
    virtual std::vector<Certificate> peer_chain() const = 0;
    // By the CA list. Names and times are not looked at.
    virtual bool is_peer_trusted() const = 0;
    virtual std::optional<Session> session() const = 0;  // nothing when it cannot be resumed
};

}  // namespace tls
