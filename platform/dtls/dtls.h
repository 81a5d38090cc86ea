// DTLS 1.2 with a pre-shared key (TLS_PSK_WITH_AES_128_CCM_8) for one peer, in either role, over
// `platform/tls`. There is no task and no timer: handlers are called from within the calls below,
// and a lost flight goes out again when `connect` or `handle` finds its time run out.
//
// A context is used by one task at a time.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace dtls {

using Bytes = std::span<const std::uint8_t>;

inline constexpr int kFailed = -1;
inline constexpr int kTooManyAlerts = 90;
inline constexpr int kMostAlerts = 12;
inline constexpr int kConnectedEvent = 478;
inline constexpr std::size_t kRecordOverhead = 29;  // what `write` adds

enum State : int {
    kNoPeer = 0,
    kHandshaking = 1,
    kConnected = 12,
};

enum PskQuestion : int {
    kHint = 0,      // the server has given this one; the answer is the identity
    kIdentity = 1,  // our own, and the one that a client is expected to have
    kKey = 2,       // of this identity
};

enum Alert : std::uint8_t {
    kIllegalParameter = 47,
    kInternalError = 80,
};
// As a handler's answer: ends the handshake, and tells the peer why.
constexpr int fatal_alert(Alert description) { return -(0x200 | description); }

// None of them may block, or call the context.
struct Handlers {
    int (*write)(void* application, Bytes datagram);  // the bytes sent
    int (*read)(void* application, Bytes data);       // of one record
    void (*event)(void* application, int event);      // may be null
    // Fills `out` and answers the length, or a `fatal_alert`.
    int (*psk)(void* application, PskQuestion question, Bytes given, std::span<std::uint8_t> out);
};

class Context {
  public:
    Context(void* application, const Handlers& handlers);
    ~Context();
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;

    State state() const;
    void reset_peer();  // sends nothing
    void close();       // tells the peer first

    // The record that ends the last session, whenever it is sent. A peer that still has the session
    // may ignore every handshake from the same port, so it hears this before each hello but the
    // second until it has answered one. Whoever keeps it can do so after a restart, too.
    Bytes farewell() const { return farewell_; }
    void set_farewell(Bytes record) { farewell_.assign(record.begin(), record.end()); }

    // Begins a client's handshake unless there is a peer. 0, or negative when it has failed.
    int connect();
    int write(Bytes data);  // as one record: the bytes taken, or negative
    // 0, also for what is dropped because it does not authenticate; negative when the session has
    // ended by it; or `kTooManyAlerts`. A ClientHello is answered with a cookie, and when that
    // comes back we are the server of a new session.
    int handle(Bytes datagram);

    // Alerts received since the last data, over all sessions.
    int alert_count() const { return alerts_; }
    void set_alert_count(int count) { alerts_ = count; }

  private:
    struct Peer;
    struct Record;

    int begin(bool is_client);
    int take_record(const Record& record);
    int take_hello(const Record& record);
    int ask_about(const Record& record);
    int run();
    int resend_if_due();
    void send_output();
    void prepare_farewell();
    void say_farewell();
    int refuse(int fatal);

    void* const application_;
    const Handlers handlers_;
    std::unique_ptr<Peer> peer_;
    std::array<std::uint8_t, 16> cookie_;  // good for one session
    std::vector<std::uint8_t> farewell_;
    int alerts_ = 0;
};

}  // namespace dtls
