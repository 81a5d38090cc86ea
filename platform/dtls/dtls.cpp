/*
 * Keeps a DTLS session with one peer on top of a tls::Connection. Datagrams enter through handle,
 * which cuts them into records; take_record sends a ClientHello to take_hello, lets the handler
 * object to a hint or identity, and feeds the rest to the connection. After each accepted record,
 * run drives the connection until it needs more input, passing output to the write handler and
 * plaintext to the read handler. Time is looked at only when connect or handle is called. The
 * farewell record and the count of alerts belong to the context and outlive the peer.
 */
#include "platform/dtls/dtls.h"

#include <algorithm>
#include <cstring>

#include "platform/bytes/bytes.h"
#include "platform/hw/clock.h"
#include "platform/hw/entropy.h"
#include "platform/tls/tls.h"

namespace dtls {
namespace {

constexpr std::uint16_t kPskWithAes128Ccm8 = 0xC0A8;
constexpr std::size_t kLongestCredential = 128;
constexpr std::uint32_t kLastIntervalS = 60;  // when it has run out, the handshake is given up

constexpr std::uint8_t kHandshakeRecord = 22;
// Content type 1, version 2, epoch and sequence 8, length 2.
constexpr std::size_t kRecordHeaderSize = 13;
// Type 1, length 3, message sequence 2, fragment offset 3, fragment length 3.
constexpr std::size_t kMessageHeaderSize = 12;
constexpr std::size_t kHelloRandomSize = 32;

enum MessageType : std::uint8_t {
    kClientHello = 1,
    kHelloVerifyRequest = 3,
    kServerKeyExchange = 12,
    kClientKeyExchange = 16,
};

int draw(void* buffer, std::uint32_t length) {
    std::string bytes = hw::random_bytes(length);
    std::memcpy(buffer, bytes.data(), length);
    // The string is a second copy of the random bytes, so it is wiped before it is freed.
    tls::wipe(bytes.data(), length);
    return 0;
}

}  // namespace

struct Context::Peer {
    explicit Peer(tls::Role role) : object(role) {}

    bool is_client() const { return object.role() == tls::Role::kClient; }
    void start_timer() {
        const std::uint64_t seconds = connection->retransmission_interval_s();
        deadline = hw::clock_now() + seconds * hw::kCountsPerSecond;
    }

    // Declared before object, and object before connection: members are destroyed in reverse
    // order, so nothing outlives what it was built on.
    tls::Buffer psk_table;  // the object points into it
    tls::Object object;
    std::unique_ptr<tls::Connection> connection;
    // Lets take_hello recognise a repeated hello of the same session.
    std::array<std::uint8_t, kHelloRandomSize> client_random = {};  // in a server
    // Nothing is due until send_output has sent a first datagram and started the timer.
    std::uint64_t deadline = hw::kNever;
};

// Read here only as far as the engine cannot be asked: cookies, hints and identities.
struct Context::Record {
    explicit Record(ByteReader& in) {
        const Bytes header = in.bytes(kRecordHeaderSize);
        ByteReader fields(header);
        const std::uint8_t content = fields.u8();
        fields.skip(sizeof(std::uint16_t));
        epoch_and_sequence = fields.be64();
        ByteReader message(in.bytes(fields.be16()));
        // A record that is cut short leaves whole empty, which ends the loop in handle just as the
        // end of the datagram does.
        if (!in.ok()) return;
        whole = {header.data(), header.size() + message.left()};
        // The epoch is the top 16 bits. From epoch 1 on the content is encrypted, so message_type
        // stays 0 and only the connection looks inside.
        if (content != kHandshakeRecord || epoch_and_sequence >> 48 != 0) return;

        const std::uint32_t type_and_length = message.be32();
        message_sequence = message.be16();
        // Skips the remaining 12 - 4 - 2 = 6 bytes, the fragment's offset and length.
        message.skip(kMessageHeaderSize - sizeof type_and_length - sizeof message_sequence);
        // The length is that of the whole message. In a fragment fewer bytes follow, the reader
        // fails, and message_type stays 0.
        body = message.bytes(type_and_length & 0xFF'FFFF);
        if (message.ok()) message_type = type_and_length >> 24;
    }

    Bytes whole;  // empty: the datagram has no further one
    std::uint64_t epoch_and_sequence = 0;
    // Of a plain handshake message that is not cut
    std::uint8_t message_type = 0;
    std::uint16_t message_sequence = 0;
    Bytes body;
};

Context::Context(void* application, const Handlers& handlers)
    : application_(application), handlers_(handlers) {
    draw(cookie_.data(), cookie_.size());
}

// Defined here because unique_ptr needs the complete Peer to delete it.
Context::~Context() = default;

State Context::state() const {
    if (peer_ == nullptr) return kNoPeer;
    return peer_->connection->is_handshake_complete() ? kConnected : kHandshaking;
}

// The peer may have a session also when only its last answer of the handshake was lost.
void Context::reset_peer() {
    // For a connected peer, run has already prepared the farewell when the handshake completed.
    if (state() == kHandshaking) prepare_farewell();
    peer_.reset();
}

void Context::close() {
    // Goes first, as reset_peer may replace the farewell during a handshake.
    say_farewell();
    reset_peer();
}

int Context::connect() {
    // With a peer present, a further call only serves the retransmission timer.
    if (peer_ != nullptr) return resend_if_due();
    // Comes before the farewell, so that nothing is sent when the credentials are refused.
    const int result = begin(true);
    if (result < 0) return result;
    say_farewell();
    return run();
}

int Context::write(Bytes data) {
    if (state() != kConnected || peer_->connection->encrypt(data) != tls::kRecordReady) {
        return kFailed;
    }
    const tls::Buffer record = peer_->connection->take_output();
    // The handler must take the whole record, which is longer than the data: for 10 bytes it has
    // to answer 39, and the caller then gets 10. A failure here leaves the session as it is.
    const bool is_taken = handlers_.write(application_, record) == static_cast<int>(record.size());
    return is_taken ? static_cast<int>(data.size()) : kFailed;
}

int Context::handle(Bytes datagram) {
    if (alerts_ > kMostAlerts) return kTooManyAlerts;
    for (ByteReader in(datagram);;) {
        const Record record(in);
        // Also reached with an empty datagram, which therefore only checks the timer.
        if (record.whole.empty()) return resend_if_due();
        const int result = take_record(record);
        // Looked at before the result, because run answers a received alert with kFailed and the
        // caller should learn of the limit instead.
        if (alerts_ > kMostAlerts) return kTooManyAlerts;
        if (result < 0) return result;
    }
}

// The new peer replaces the old one only when it could be made.
int Context::begin(bool is_client) {
    // Both start at the longest size for the handler to fill, and are then cut to the length it
    // answers.
    tls::Buffer identity(kLongestCredential), key(kLongestCredential);
    const int identity_length = handlers_.psk(application_, kIdentity, {}, identity);
    if (identity_length < 0) return identity_length;
    identity.resize(identity_length);
    const int key_length = handlers_.psk(application_, kKey, identity, key);
    if (key_length < 0) return key_length;
    key.resize(key_length);

    auto peer = std::make_unique<Peer>(is_client ? tls::Role::kClient : tls::Role::kServer);
    // Four 16-bit fields surround the texts: mark, a 1, and two lengths. An identity of 5 bytes
    // and a key of 16 take 8 + 21 = 29.
    peer->psk_table.resize(4 * sizeof(std::uint16_t) + identity.size() + key.size());
    ByteWriter table(peer->psk_table);
    table.be16(tls::kPskTableMark << 8);
    table.be16(1);
    for (const tls::Buffer* field : {&identity, &key}) {
        table.be16(field->size());
        table.bytes(*field);
    }
    if (!peer->object.take_psk_table(peer->psk_table)) return kFailed;
    peer->connection = tls::Connection::create(peer->object, tls::Transport::kDatagrams, draw);
    if (peer->connection == nullptr || !peer->connection->set_version(tls::kDtls12) ||
        !peer->connection->add_suite(kPskWithAes128Ccm8)) {
        return kFailed;
    }
    peer_ = std::move(peer);
    return 0;
}

int Context::take_record(const Record& record) {
    // A plain handshake message shows that the peer answers, so the old farewell is no longer
    // needed before a hello. This must precede run, which may store the new session's farewell.
    if (record.message_type != 0 && state() == kHandshaking) farewell_.clear();
    if (record.message_type == kClientHello) return take_hello(record);
    if (peer_ == nullptr) return 0;
    // The handler is asked before the connection sees the record, so an objection ends the
    // handshake first.
    if (const int answer = ask_about(record); answer < 0) return refuse(answer);
    return peer_->connection->feed(record.whole) ? run() : 0;
}

int Context::take_hello(const Record& record) {
    ByteReader hello(record.body);
    hello.skip(sizeof(std::uint16_t));
    const Bytes random = hello.bytes(kHelloRandomSize);
    hello.skip(hello.u8());  // the session's id
    const Bytes cookie = hello.bytes(hello.u8());
    if (!hello.ok()) return 0;

    if (peer_ != nullptr && !peer_->is_client() &&
        std::ranges::equal(random, peer_->client_random)) {
        // The hello of this session again: our answer was lost, or somebody replays it.
        return state() == kHandshaking && peer_->connection->feed(record.whole) ? run() : 0;
    }
    // A first hello carries no cookie or an outdated one and falls through to the request below.
    // Until the cookie comes back, no peer is made and an existing one stays.
    if (std::ranges::equal(cookie, cookie_)) {
        if (const int result = begin(false); result < 0) return result;
        // Replaced once begin has succeeded, so a cookie opens one session; a later hello that
        // repeats it gets a new request.
        draw(cookie_.data(), cookie_.size());
        std::ranges::copy(random, peer_->client_random.begin());
        return peer_->connection->feed(record.whole) ? run() : 0;
    }

    // Version 2, cookie length 1 and cookie 16 make 19 bytes, and the whole datagram 13 + 12 + 19
    // = 44.
    constexpr std::uint16_t kBodySize = sizeof(std::uint16_t) + 1 + sizeof cookie_;
    std::uint8_t request[kRecordHeaderSize + kMessageHeaderSize + kBodySize];
    ByteWriter out(request);
    out.u8(kHandshakeRecord);
    out.be16(tls::kDtls10);  // whatever will be agreed (RFC 6347, 4.2.1)
    // Both sequence numbers are copied from the hello, so no counter has to be kept for a sender
    // that has no session.
    out.be64(record.epoch_and_sequence);
    out.be16(kMessageHeaderSize + kBodySize);
    out.be32(kHelloVerifyRequest << 24 | kBodySize);
    out.be16(record.message_sequence);
    out.fill(0, 4);  // the only fragment's offset, and the high byte of its length
    out.be16(kBodySize);
    out.be16(tls::kDtls10);
    out.u8(cookie_.size());
    out.bytes(cookie_);
    handlers_.write(application_, out.written());
    return 0;
}

// The handler hears of a server's hint and of a client's identity, and may object.
int Context::ask_about(const Record& record) {
    const MessageType awaited = peer_->is_client() ? kServerKeyExchange : kClientKeyExchange;
    if (state() != kHandshaking || record.message_type != awaited) return 0;
    ByteReader in(record.body);
    const Bytes given = in.bytes(in.be16());
    // Only the sign of the answer counts here; the connection works with the key that begin put
    // into the table.
    tls::Buffer unused(kLongestCredential);
    return handlers_.psk(application_, peer_->is_client() ? kHint : kKey, given, unused);
}

int Context::run() {
    tls::Connection& connection = *peer_->connection;
    for (;;) {
        // Taken before the step, so that the completion of the handshake is noticed once.
        const bool was_connected = connection.is_handshake_complete();
        const tls::Result result = connection.process();
        // Sent before the result is judged, since reset_peer below drops the connection with any
        // output left in it.
        send_output();
        if (result == tls::kNeedsMore) return 0;
        if (result == tls::kDataReady) {
            tls::Buffer data(connection.plaintext_left());
            connection.take_plaintext(data);
            // Data has arrived in a working session, so earlier alerts no longer count towards the
            // limit.
            alerts_ = 0;
            handlers_.read(application_, data);
        } else if (result != tls::kOutputReady) {
            reset_peer();
            if (result == tls::kAlertReceived) {
                ++alerts_;
                // Must follow reset_peer, which may have prepared a farewell; a peer that sent an
                // alert itself needs none.
                farewell_.clear();
            }
            return kFailed;
        } else if (!was_connected && connection.is_handshake_complete()) {
            prepare_farewell();
            if (handlers_.event) handlers_.event(application_, kConnectedEvent);
        }
    }
}

int Context::resend_if_due() {
    if (state() != kHandshaking || hw::clock_now() < peer_->deadline) return 0;
    if (peer_->connection->retransmission_interval_s() >= kLastIntervalS) {
        reset_peer();
        return kFailed;
    }
    // The second hello goes alone: a server that knows no such session may take the record for a
    // broken handshake, and drop the hello behind it, too.
    if (peer_->connection->retransmission_interval_s() > 1) say_farewell();
    peer_->connection->retransmit();
    // Follows retransmit, so that the interval is read after it. The timer starts even if
    // send_output finds nothing to send.
    peer_->start_timer();
    send_output();
    return 0;
}

void Context::send_output() {
    for (tls::Buffer datagram; !(datagram = peer_->connection->take_output()).empty();) {
        // The answer is ignored: during a handshake, a datagram that got lost goes out again when
        // the timer has run out.
        handlers_.write(application_, datagram);
        peer_->start_timer();
    }
}

void Context::prepare_farewell() {
    const tls::Buffer record = peer_->connection->make_farewell();
    if (!record.empty()) set_farewell(record);
}

void Context::say_farewell() {
    if (!farewell_.empty()) handlers_.write(application_, farewell_);
}

int Context::refuse(int fatal) {
    // The low byte is the alert's description: fatal_alert(47) is -(0x200 | 0x2F) = -559, and the
    // cast of 559 gives 47 again. The alert must be sent before reset_peer drops the connection.
    peer_->connection->encode_alert({tls::Alert::kFatal, static_cast<std::uint8_t>(-fatal)});
    send_output();
    reset_peer();
    return fatal;
}

}  // namespace dtls
