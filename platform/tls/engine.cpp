/*
 * Runs one TLS or DTLS connection on Mbed TLS, with records and output held in memory. `process`
 * drives it: it lets the library work until it wants input, hands it the next record through
 * `receive`, and returns as soon as the caller has something to do. What the library writes
 * arrives in `send` and waits in `output_` for `take_output`. A failure or a closing alert is
 * remembered in `has_failed_` and `is_closed_`, which later calls check first.
 */
#include "platform/tls/engine.h"

#include <mbedtls/ssl_internal.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <utility>

#include "platform/bytes/bytes.h"

namespace tls {
namespace {

constexpr std::size_t kLongestDraw = 512;
constexpr std::size_t kWordBytes = 4;
constexpr std::size_t kHelloRandomBytes = 32;

// Whether a server's hello has the extension.
bool has_extension(Bytes hello, std::uint16_t wanted) {
    // The fields before the extensions have to be stepped over in order, as the session's id has a
    // length of its own. Each extension is a type, a length and that many bytes.
    ByteReader in(hello);
    in.skip(sizeof(std::uint16_t) + kHelloRandomBytes);
    in.skip(in.u8());                    // the session's id
    in.skip(sizeof(std::uint16_t) + 1);  // suite and compression
    ByteReader extensions(in.bytes(in.be16()));
    while (extensions.ok() && extensions.left() != 0) {
        if (extensions.be16() == wanted) return true;
        extensions.skip(extensions.be16());
    }
    return false;
}

bool is_lack_of_memory(int error) {
    return error == MBEDTLS_ERR_SSL_ALLOC_FAILED || error == MBEDTLS_ERR_X509_ALLOC_FAILED ||
           error == MBEDTLS_ERR_MPI_ALLOC_FAILED;
}

// For a certificate that cannot be read the library gives the error of its parser.
bool is_from_certificate(int error, int state) {
    // The codes are negative and the protocol's own lie at or below this one, while the
    // certificate parser's, such as -0x2180, lie above it.
    const bool is_from_protocol = error <= MBEDTLS_ERR_SSL_BAD_CONFIG;  // the first of its codes
    return error == MBEDTLS_ERR_SSL_BAD_HS_CERTIFICATE ||
           (!is_from_protocol &&
            (state == MBEDTLS_SSL_SERVER_CERTIFICATE || state == MBEDTLS_SSL_CLIENT_CERTIFICATE));
}

}  // namespace

// ---- Input

Result Engine::process() {
    if (has_failed_ || is_closed_)
        return is_handshake_complete() ? kInternalError : kHandshakeNotComplete;
    if (const int error = has_started_ ? 0 : start()) return fail(error);

    // Each pass first lets the library use up what it has; a new record is fetched only when it
    // asks for more. `has_alert` tells of the record fetched in the pass before.
    for (bool has_alert = false;;) {
        const bool was_complete = is_handshake_complete();
        const int error = was_complete ? read_record() : step_handshake();
        if (error != 0 && error != MBEDTLS_ERR_SSL_WANT_READ) return fail(error);
        if (is_handshake_complete() && !was_complete) {
            // The end of the handshake is reported as output whether or not there is any, so the
            // flag must not cause a second report.
            has_new_output_ = false;
            return kOutputReady;
        }
        // Must come before the next record is fetched, so that the caller takes the waiting
        // plaintext first.
        if (plaintext_left() != 0) return kDataReady;
        if (error == 0) continue;
        if (has_alert) {  // the library goes past a warning without a word
            last_alert_ = {Alert::kWarning, ssl_.in_msg[1]};
            return kAlertReceived;
        }
        // Output is reported once, before more input is asked for, since the peer may be waiting
        // for it.
        if (std::exchange(has_new_output_, false)) return kOutputReady;

        const Input::Next next = input_.next(ssl_.transform_in == nullptr);
        if (next.fault) return fail(refuse(*next.fault));
        if (next.record.empty()) return kNeedsMore;
        // A record that is left out leaves the library without input, so the next pass fetches the
        // one after it.
        if (!would_end_server(next.record)) record_ = next.record;
        has_alert = is_stream() && next.record.front() == kAlertRecord;
    }
}

// A DTLS server that waits for a hello takes any other record for a broken one.
bool Engine::would_end_server(Bytes record) const {
    if (is_stream() || is_client() || ssl_.state != MBEDTLS_SSL_CLIENT_HELLO) return false;
    // The header starts with type, version and epoch. A first hello can only be a handshake record
    // of epoch 0.
    ByteReader in(record);
    const std::uint8_t type = in.u8();
    in.skip(sizeof(std::uint16_t));
    const std::uint16_t epoch = in.be16();
    return type != kHandshakeRecord || epoch != 0;
}

// Asks for no bytes: the plaintext stays in the library's buffer.
int Engine::read_record() {
    std::uint8_t none;
    return mbedtls_ssl_read(&ssl_, &none, 0);
}

std::uint32_t Engine::take_plaintext(std::span<std::uint8_t> out) {
    // With nothing left, the library would go on to read another record; that is for `process` to
    // do. An error gives 0 bytes.
    if (plaintext_left() == 0 || out.empty()) return 0;
    return std::max(mbedtls_ssl_read(&ssl_, out.data(), out.size()), 0);
}

int Engine::receive(std::span<std::uint8_t> out) {
    if (record_.empty()) return MBEDTLS_ERR_SSL_WANT_READ;
    const std::size_t count = std::min(out.size(), record_.size());
    std::memcpy(out.data(), record_.data(), count);
    // A stream may be read in parts, first the header and then the rest. A datagram is handed over
    // once, and what does not fit is lost, as with a socket.
    record_ = is_stream() ? record_.subspan(count) : Bytes();
    return count;
}

// ---- The handshake

int Engine::step_handshake() {
    // Kept from before the step, which moves the library's state on.
    const int state = ssl_.state;
    // The key is set only now because the server's hint, read one state earlier, may have chosen
    // another.
    if (state == MBEDTLS_SSL_CLIENT_KEY_EXCHANGE && psk_ != nullptr) {
        if (use_psk(*psk_) != 0) return MBEDTLS_ERR_SSL_INTERNAL_ERROR;  // a key that is too long
    }
    // Read before the step, as the library may free its handshake data in it.
    if (state == MBEDTLS_SSL_HANDSHAKE_WRAPUP) is_resumed_ = ssl_.handshake->resume != 0;
    const std::size_t pieces = output_.size();
    if (const int error = mbedtls_ssl_handshake_step(&ssl_)) return error;
    ++steps_;
    // A new flight starts with the short interval again, whatever `retransmit` had made of it.
    if (output_.size() > pieces) interval_s_ = kFirstIntervalS;
    return after_step(state);
}

int Engine::after_step(int state) {
    const int peer_hello = is_client() ? MBEDTLS_SSL_SERVER_HELLO : MBEDTLS_SSL_CLIENT_HELLO;
    const int peer_certificate =
        is_client() ? MBEDTLS_SSL_SERVER_CERTIFICATE : MBEDTLS_SSL_CLIENT_CERTIFICATE;
    if (state == peer_hello && ssl_.state > state) {  // else the client was asked for a cookie
        std::uint8_t on_wire[2];
        // Gives the version as it is sent: TLS 1.2 is 0x0303, but DTLS 1.2 is 0xFEFD.
        mbedtls_ssl_write_version(ssl_.major_ver, ssl_.minor_ver, config_.transport, on_wire);
        version_ = ByteReader(on_wire, sizeof on_wire).be16();
        is_client() ? note_server_hello() : note_client_hello();
    }
    if (state == MBEDTLS_SSL_SERVER_KEY_EXCHANGE && psk_ != nullptr) note_psk_hint();
    // The peer is judged right after its certificate was handled, before the handshake goes on.
    if (state == peer_certificate) return check_peer();
    if (is_handshake_complete()) {
        if (fragment_) input_.limit_fragments(*fragment_);
        set_datagram_size(0);
    }
    return 0;
}

Bytes Engine::message_body() const {
    // The library's length includes the message's header, of 4 bytes in TLS and 12 in DTLS.
    return Bytes(ssl_.in_msg, ssl_.in_hslen).subspan(mbedtls_ssl_hs_hdr_len(&ssl_));
}

void Engine::note_client_hello() {
    std::uint8_t& code = ssl_.session_negotiate->mfl_code;
    // The library's own hello, written in a later step, repeats this code. Clearing it turns the
    // client's request down.
    if (!wanted_fragment_) code = MBEDTLS_SSL_MAX_FRAG_LEN_NONE;
    if (code != MBEDTLS_SSL_MAX_FRAG_LEN_NONE) fragment_ = fragment_of_code(code);
}

void Engine::note_server_hello() {
    if (has_extension(message_body(), MBEDTLS_TLS_EXT_MAX_FRAGMENT_LENGTH)) {
        fragment_ = wanted_fragment_;
    } else {
        // The server did not agree, so the client must not keep to the size it had asked for.
        mbedtls_ssl_conf_max_frag_len(&config_, MBEDTLS_SSL_MAX_FRAG_LEN_NONE);
    }
}

void Engine::note_psk_hint() {
    // The message is optional, so another one may stand in the buffer. A hint that matches no key
    // leaves the present one in place.
    if (ssl_.in_msg[0] != MBEDTLS_SSL_HS_SERVER_KEY_EXCHANGE) return;
    ByteReader in(message_body());
    if (const Psk* hinted = credentials().find_psk(in.bytes(in.be16()))) psk_ = hinted;
}

int Engine::check_peer() {
    if (peer_check_ == nullptr || !credentials().psks.empty()) return 0;
    const mbedtls_x509_crt* peer = ssl_.session_negotiate->peer_cert;
    // A peer without a certificate is passed on as empty bytes, and the check decides about it.
    const auto fault = peer_check_(peer != nullptr ? Bytes(peer->raw.p, peer->raw.len) : Bytes());
    return fault ? refuse(*fault) : 0;
}

int Engine::refuse(Alert::Description why) {
    // Closes the connection before `fail` sees the error, so its own alert is not sent:
    // `encode_alert` finds this one waiting and reports it.
    encode_alert({Alert::kFatal, why});
    return MBEDTLS_ERR_SSL_UNEXPECTED_MESSAGE;
}

Result Engine::fail(int error) {
    // Set first, because `encode_alert` uses it to notice an alert that the library has already
    // sent.
    has_failed_ = true;
    if (error == MBEDTLS_ERR_SSL_FATAL_ALERT_MESSAGE ||
        error == MBEDTLS_ERR_SSL_PEER_CLOSE_NOTIFY) {
        last_alert_ = {ssl_.in_msg[0], ssl_.in_msg[1]};
        // A close notify is only a warning. The connection then takes no more records, but can
        // still send a farewell of its own.
        is_closed_ = last_alert_.level == Alert::kFatal;
        return kAlertReceived;
    }
    if (random_failed_ || error == MBEDTLS_ERR_SSL_INTERNAL_ERROR) return kInternalError;
    if (is_lack_of_memory(error)) return kNoMemory;
    if (is_from_certificate(error, ssl_.state)) {
        // Drops all that waits, including any alert of the library, so the peer hears nothing of
        // the reason.
        output_.clear();
        is_closed_ = true;
        return kCertificateError;
    }
    const auto why = is_handshake_complete() ? Alert::kDecodeError : Alert::kHandshakeFailure;
    return encode_alert({Alert::kFatal, why});
}

int Engine::draw(std::span<std::uint8_t> out) {
    std::uint8_t words[kLongestDraw];
    while (!out.empty()) {
        const std::size_t count = std::min(out.size(), kLongestDraw);
        // Asks for whole words: 5 bytes are rounded up to 8. The longest draw is a multiple of 4,
        // so the array is large enough.
        if (random_(words, (count + kWordBytes - 1) / kWordBytes * kWordBytes) != 0) {
            // Remembered apart, so that `fail` reports an internal error even if the library
            // returns another code for it.
            random_failed_ = true;
            return MBEDTLS_ERR_SSL_NO_RNG;
        }
        std::memcpy(out.data(), words, count);
        wipe(words, count);
        out = out.subspan(count);
    }
    return 0;
}

// ---- Output

// Gets one record of a stream, or one datagram.
int Engine::send(Bytes bytes) {
    has_new_output_ = true;
    // A stream's records gather in one piece until it is taken; each datagram gets a piece of its
    // own, as its borders matter.
    if (output_.empty() || !is_stream()) output_.emplace_back();
    Buffer& piece = output_.back();
    const bool is_plain = ssl_.transform_out == nullptr;
    // Only plain records can be cut afterwards. An encrypted one is protected as a whole and must
    // stay as it is.
    if (is_stream() && is_plain && fragment_) {
        append_cut(piece, bytes, *fragment_);
    } else {
        const std::size_t start = piece.size();
        piece.resize(start + bytes.size());
        std::memcpy(piece.data() + start, bytes.data(), bytes.size());
    }
    return bytes.size();
}

Buffer Engine::take_output() {
    if (output_.empty()) return {};
    Buffer piece = std::move(output_.front());
    output_.pop_front();
    return piece;
}

Result Engine::encrypt(Bytes fragment) {
    if (!is_handshake_complete()) return kHandshakeNotComplete;
    // The library would write only a part of a longer fragment, so it is refused beforehand.
    if (has_failed_ || is_closed_ || fragment.size() > longest_write()) return kInternalError;
    const int written = mbedtls_ssl_write(&ssl_, fragment.data(), fragment.size());
    has_new_output_ = false;
    return written == static_cast<int>(fragment.size()) ? kRecordReady : kInternalError;
}

Result Engine::encode_alert(Alert alert) {
    // Only the first closing alert is sent. Asking again succeeds while output still waits.
    if (is_closed_) return output_.empty() ? kInternalError : kAlertReady;
    last_alert_ = alert;
    is_closed_ = alert.level == Alert::kFatal || alert.description == Alert::kCloseNotify;
    // For most faults the library has sent one of its own.
    if (has_failed_ && has_new_output_ && ssl_.out_msgtype == MBEDTLS_SSL_MSG_ALERT)
        return kAlertReady;
    // Before any hello the version is still 0, so the alert carries the lowest one allowed.
    if (ssl_.major_ver == 0) {
        ssl_.major_ver = config_.min_major_ver;
        ssl_.minor_ver = config_.min_minor_ver;
    }
    const int error = mbedtls_ssl_send_alert_message(&ssl_, alert.level, alert.description);
    has_new_output_ = false;
    return error == 0 ? kAlertReady : kInternalError;
}

// The farewell has a number that no other record of the connection will have. Some peers drop a
// record that is more than 32 bits ahead.
Buffer Engine::make_farewell() {
    if (is_stream() || ssl_.transform_out == nullptr || has_failed_) return {};
    constexpr std::size_t kUnchangedBytes = 4;  // the epoch, and the upper third of the number
    // The real number is put back after the farewell, so the records that follow go on as if it
    // had not been made. The number used is 0x7F7F7F7F, which stays below 32 bits.
    const auto next = std::to_array(ssl_.cur_out_ctr);
    std::fill(ssl_.cur_out_ctr + kUnchangedBytes, std::end(ssl_.cur_out_ctr), 0x7F);
    const std::size_t waiting = output_.size();
    mbedtls_ssl_send_alert_message(&ssl_, Alert::kWarning, Alert::kCloseNotify);
    std::ranges::copy(next, ssl_.cur_out_ctr);
    has_new_output_ = false;
    if (output_.size() == waiting) return {};
    Buffer record = std::move(output_.back());
    // Taken out of the queue, so that it is not sent with the ordinary output; the caller keeps
    // it.
    output_.pop_back();
    return record;
}

void Engine::retransmit() {
    if (is_stream() || is_handshake_complete() || has_failed_ || is_closed_) return;
    interval_s_ = std::min(2 * interval_s_, kLongestIntervalS);
    // There is no flight before the first message has been sent, and then only the interval grows.
    // A failed resend ends the connection.
    if (ssl_.handshake->flight != nullptr) has_failed_ = mbedtls_ssl_resend(&ssl_) != 0;
}

// ---- State

// TLS 1.0 sends the first byte of a block cipher's fragment in a record of its own.
std::uint32_t Engine::expansion() const {
    const std::uint32_t of_one = std::max(mbedtls_ssl_get_record_expansion(&ssl_), 0);
    return version_ == kTls10 ? 2 * of_one : of_one;
}

std::uint32_t Engine::longest_write() const {
    // An error counts as 0, which makes `encrypt` refuse all but an empty fragment.
    return std::max(mbedtls_ssl_get_max_out_record_payload(&ssl_), 0);
}

std::vector<Certificate> Engine::peer_chain() const {
    std::vector<Certificate> chain = describe(mbedtls_ssl_get_peer_cert(&ssl_));
    const auto is_needed = [&](const Certificate& sent) {
        return std::ranges::any_of(way_, [&](const mbedtls_x509_crt* one) {
            return std::ranges::equal(sent.der, Bytes(one->raw.p, one->raw.len));
        });
    };
    // For a trusted peer only the certificates on the way to the authority are kept, compared by
    // their bytes. Otherwise the chain stays as it was sent.
    if (is_peer_trusted()) std::erase_if(chain, std::not_fn(is_needed));
    return chain;
}

bool Engine::is_peer_trusted() const {
    // The library judges times by the host's clock. And many servers' certificates are for
    // enciphering keys alone, though their keys sign in every newer suite. Who may be a server at
    // all stays the library's to judge.
    constexpr std::uint32_t kNotLookedAt =
        MBEDTLS_X509_BADCERT_EXPIRED | MBEDTLS_X509_BADCERT_FUTURE |
        MBEDTLS_X509_BADCERT_CN_MISMATCH | MBEDTLS_X509_BADCERT_KEY_USAGE;
    // The result is a set of flags. One that is expired and also not trusted still has the second
    // flag left, and is refused.
    return credentials().authorities && mbedtls_ssl_get_peer_cert(&ssl_) != nullptr &&
           (mbedtls_ssl_get_verify_result(&ssl_) & ~kNotLookedAt) == 0;
}

std::optional<Session> Engine::session() const {
    Session out{};
    // The order matters: before the end of the handshake there is no session to look into. An id
    // of any other length cannot be kept.
    if (!is_handshake_complete() || ssl_.session->id_len != out.id.size()) return std::nullopt;
    std::ranges::copy(ssl_.session->id, out.id.begin());
    std::ranges::copy(ssl_.session->master, out.master_secret.begin());
    out.suite = ssl_.session->ciphersuite;
    out.version = version_;
    return out;
}

}  // namespace tls
