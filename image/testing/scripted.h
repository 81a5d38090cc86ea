// Peers on this computer's loopback that live in the test's own process. They are served in the
// module's interrupts and answer at once, so time can be virtual.
#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/coap/coap.h"
#include "platform/dtls/dtls.h"
#include "platform/hw/clock.h"
#include "platform/tls/testing.h"

namespace scripted {

using testing_tls::bytes;

// Serves UDP and TCP peers from input handlers: a socket that has input calls its owner, which
// reads until nothing is left and answers in the same call. What must wait goes through Later,
// which runs it from an alarm on the module's clock. Manager handles CoAP messages, plain or
// through DTLS, and keeps its orders until they are answered or given up; Reflector returns
// datagrams. Listener gives each TCP connection its own stream, such as Web or Broker, whose
// answer() turns the bytes received into the bytes to send, empty while there is nothing to say.
class Socket {
  public:
    // The handler gets this object's address, so the object must stay where it is; that is why it
    // cannot be copied.
    explicit Socket(int file, std::function<void()> ready) : file_(file), ready_(std::move(ready)) {
        hw::watch_input(
            file_, [](void* self) { static_cast<Socket*>(self)->ready_(); }, this);
    }
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;
    ~Socket() {
        // The watch ends before the file is closed, as the system may give the same number to the
        // next file opened.
        hw::unwatch_input(file_);
        ::close(file_);
    }
    operator int() const { return file_; }

  private:
    const int file_;
    const std::function<void()> ready_;
};

inline int open(int type) {
    const int file = ::socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    // Port 0 lets the system choose a free one, which port_of() then finds out.
    const sockaddr_in own{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(0, ::bind(file, reinterpret_cast<const sockaddr*>(&own), sizeof own));
    // Listening is expected to fail on a datagram socket, so one line serves both types.
    EXPECT_EQ(type == SOCK_STREAM ? 0 : -1, ::listen(file, 8));
    return file;
}

inline std::uint16_t port_of(int file) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    ::getsockname(file, reinterpret_cast<sockaddr*>(&own), &size);
    return ntohs(own.sin_port);
}

// What happens later, by the module's clock and in its interrupts.
class Later {
  public:
    Later() = default;
    Later(const Later&) = delete;
    Later& operator=(const Later&) = delete;
    ~Later() { hw::alarm_clear(alarm_); }

    void after(double seconds, std::function<void()> what) {
        events_.emplace(hw::clock_now() + std::uint64_t(seconds * hw::kCountsPerSecond),
                        std::move(what));
        // The new event may be earlier than those waiting, so the alarm is always set to the
        // first.
        hw::alarm_set(alarm_, events_.begin()->first);
    }

  private:
    void happen() {
        while (!events_.empty() && events_.begin()->first <= hw::clock_now()) {
            // Taken out before it is called, since it may call after() and so change the map. An
            // event it adds for the present moment still runs in this loop.
            events_.extract(events_.begin()).mapped()();
        }
        if (!events_.empty()) hw::alarm_set(alarm_, events_.begin()->first);
    }

    // Events for the same time run in the order in which they were added, so datagrams with equal
    // delays do not overtake each other.
    std::multimap<std::uint64_t, std::function<void()>> events_;  // by their time
    hw::Alarm alarm_{[](void* self) { static_cast<Later*>(self)->happen(); }, this};
};

// An LwM2M server for one device, over DTLS if there is a key. Without it, the server knows the
// device by the address of its last registration or update, and takes nothing from another. It
// observes `path`, and writes the next value there with each update. The network may be slow and
// lose datagrams.
class Manager {
  public:
    using Message = coap_kit::Message;
    using Done = std::function<void(const Message&)>;

    Manager(std::string identity, std::string key, std::string path,
            std::vector<std::string> values)
        : identity_(std::move(identity)),
          key_(std::move(key)),
          path_(std::move(path)),
          values_(std::move(values)) {}

    std::uint16_t port() const { return port_of(socket_); }

    void read() { ask({.code = coap_kit::kGet}); }
    // The next value. The device then notifies of it.
    void write() {
        if (!is_observing_) observe();  // the question or its answer was lost
        // The values are used in turn and then from the start again: with two, the third write
        // sends the first. The list must not be empty, as its size is the divisor.
        const std::string& value = values_[writes_++ % values_.size()];
        ask({.code = coap_kit::kPut, .content_format = 0, .payload = bytes(value)});
    }

    // Whatever else a server asks.
    void ask(std::uint8_t code, std::string_view path, std::string_view text = "") {
        Message request{.code = code, .payload = bytes(text)};
        if (!text.empty()) request.content_format = 0;
        request.uri_path = path;
        ask(request);
    }

    // `done` hears the answer, or an empty message when none comes; of an observation also what
    // follows, and its end.
    void order(Message request, Done done) {
        request.id = ++id_;
        // The token carries the id in two bytes, so 258 gives '#', 1, 2. conclude() can thus find
        // the order even when the answer comes in a message with an id of its own.
        const std::uint8_t token[] = {kOrder, std::uint8_t(id_ >> 8), std::uint8_t(id_)};
        request.token = coap_kit::Token(token);
        orders_[id_] = {encoded(request), std::move(done), {}};
        repeat(id_, 0);
    }
    bool awaits_answers() const {
        // An observation stays in the map after its first notification, but then has a number and
        // no longer counts as waiting.
        return std::ranges::any_of(orders_, [](const auto& one) { return !one.second.number; });
    }

    // Sessions and registrations are forgotten.
    void restart() {
        dtls_.emplace(this, kHandlers);
        is_registered_ = false;
        // A request after the restart must be dealt with anew, even if its bytes equal those of
        // the last one.
        request_.clear();
        forget_orders();
    }
    bool is_registered() const { return is_registered_; }
    // The device has registered before this process.
    void expect_registered() { is_registered_ = true; }

    double delay_s = 0;  // there and back
    unsigned loses = 0;  // one datagram in so many

    std::string attributes;  // of the observation
    bool is_silent = false;
    int registrations = 0, updates = 0, notifications = 0, answers = 0, refusals = 0;
    int datagrams = 0;                  // of all kinds
    int commands = 0;                   // that want an answer of their own
    int strangers = 0;                  // datagrams from an unknown address
    std::vector<std::string> contents;  // of the answers

  private:
    static constexpr std::uint8_t kOrder = '#';  // begins its token
    struct Order {
        std::vector<std::uint8_t> datagram;  // empty: it has arrived
        Done done;
        std::optional<std::uint32_t> number;  // of the newest notification
    };

    void carry(std::function<void()> arrive) {
        // With 0 nothing is lost, with 1 everything, and with 10 about one in ten.
        if (loses != 0 && random_() % loses == 0) return;
        // Without a delay it arrives within this very call; otherwise each way takes half, so 3
        // seconds there and back are 1.5 each.
        if (delay_s == 0) return arrive();
        later_.after(delay_s / 2, std::move(arrive));
    }

    void receive() {
        std::uint8_t datagram[2048];
        sockaddr_in from;
        socklen_t size = sizeof from;
        ssize_t count;
        while ((count = ::recvfrom(socket_, datagram, sizeof datagram, 0,
                                   reinterpret_cast<sockaddr*>(&from), &size)) > 0) {
            ++datagrams;
            // The bytes and the address are copied, because the buffer is used again for the next
            // datagram while this one may still be on its way.
            carry(
                [this, from, data = std::vector(datagram, datagram + count)] { hear(from, data); });
        }
    }
    void hear(const sockaddr_in& from, std::span<const std::uint8_t> received) {
        // Looked at on arrival, so that datagrams already on their way are dropped too when the
        // silence begins.
        if (is_silent) return;
        if (!key_.empty()) {
            device_ = from;
            // What this decrypts comes back through on_read(), which only collects it in heard_.
            dtls_->handle(received);
        } else if (is_request(received) || from.sin_port == device_.sin_port) {
            device_ = from;
            on_read(this, received);
        } else {
            ++strangers;
        }
        // Messages are taken after the DTLS context has returned, so answers are not written from
        // within its callback. The list is emptied first, so each message is taken once.
        for (auto& data : std::exchange(heard_, {})) take(data);
    }
    static bool is_request(std::span<const std::uint8_t> message) {
        // The second byte of a CoAP message is its code: 0 is an empty message, 1 to 31 are
        // requests, and answers begin at 64.
        return message.size() > 1 && message[1] != 0 && message[1] < 32;
    }

    void take(std::vector<std::uint8_t>& data) {
        const std::vector<std::uint8_t> datagram = data;  // parsing changes it
        Message message;
        EXPECT_EQ(0, parse(data, &message).code);
        if (message.is_request()) {
            // The same bytes again are a repetition by the device. It gets the stored answer, and
            // nothing is counted or asked twice.
            if (request_ == datagram) return write(agreement_);  // the device has not heard it
            request_ = datagram;
            return agree(message);
        }
        if (message.token[0] == kOrder) return conclude(message);
        // An empty acknowledgement has no token, only the id. It shows that the order has arrived,
        // so it is not sent again, but the answer itself may still come later.
        if (const auto order = orders_.find(message.id); order != orders_.end()) {
            order->second.datagram.clear();
        }
        if (message.code != coap_kit::kEmpty) ++(message.observe ? notifications : answers);
        // Stays set until the next registration, so write() asks for the observation again only
        // while no notification has been heard.
        is_observing_ |= message.observe && message.code == coap_kit::kContent;
        if (message.code == coap_kit::kContent && !message.observe) {
            contents.emplace_back(message.payload.begin(), message.payload.end());
        }
        if (message.code >= coap_kit::kBadRequest) ++refusals;
        // The device would repeat a confirmable message that nobody acknowledges.
        if (message.type == coap_kit::kConfirmable) {
            send({.type = coap_kit::kAcknowledgement, .id = message.id});
        }
    }

    void agree(const Message& request) {
        // A request to "rd" registers; of the others a POST is an update and the rest are taken as
        // deletions. Both of these get kNotFound while no registration is known, as after
        // restart().
        const bool is_new = request.uri_path == "rd";
        is_registered_ |= is_new;
        const bool is_update = !is_new && request.code == coap_kit::kPost;
        agreement_ = encoded({.type = coap_kit::kAcknowledgement,
                              .code = is_new            ? coap_kit::kCreated
                                      : !is_registered_ ? coap_kit::kNotFound
                                      : is_update       ? coap_kit::kChanged
                                                        : coap_kit::kDeleted,
                              .id = request.id,
                              .token = request.token,
                              .location_path = is_new ? "rd/5a" : ""});
        // The answer leaves before the commands that follow from it, and is kept in agreement_ for
        // a repeated request.
        write(agreement_);
        if (is_new) {
            ++registrations;
            forget_orders();
            // The attributes go to the device before the observation they are meant for begins.
            if (!attributes.empty()) ask({.code = coap_kit::kPut, .uri_query = attributes});
            is_observing_ = false;
            observe();
        } else if (is_update && is_registered_) {
            ++updates;
            write();
        }
    }

    // Sends an order and plans its repetition. The waits are 2 to 3 seconds, doubled each time, so
    // an order is sent up to five times, and `done` gets the empty message after 62 to 93 seconds.
    // An order whose datagram has been cleared is not sent, but its waits go on, as its answer may
    // still come.
    void repeat(std::uint16_t id, int times) {
        const auto found = orders_.find(id);
        if (found == orders_.end() || found->second.number) return;  // it has its answer
        if (times == 5) return orders_.extract(found).mapped().done({});
        if (!found->second.datagram.empty()) write(found->second.datagram);
        later_.after((2 + random_() % 1000 / 1000.0) * (1 << times),
                     [=, this] { repeat(id, times + 1); });
    }
    void conclude(const Message& message) {
        const auto found = orders_.find(message.token[1] << 8 | message.token[2]);
        const bool is_unknown = found == orders_.end();
        if (message.type == coap_kit::kConfirmable) {
            // A reset tells the device to end an observation nobody here knows any more, while an
            // acknowledgement would let it continue.
            send({.type =
                      is_unknown && message.observe ? coap_kit::kReset : coap_kit::kAcknowledgement,
                  .id = message.id});
        }
        if (is_unknown) return;
        // An answer without an observe number is the last one. The order leaves the map before
        // `done` is called, so `done` may give new orders.
        if (!message.observe) return orders_.extract(found).mapped().done(message);
        // Compared with an empty number this is false, so the first notification passes. After
        // number 7, a late 6 is dropped.
        if (*message.observe < found->second.number) return;  // later ones have come already
        found->second.number = message.observe;
        found->second.done(message);
    }
    void forget_orders() {
        // The map is emptied before the calls, so an order given by `done` does not disturb the
        // loop. Repetitions still planned find no order and end.
        for (const auto& [_, order] : std::exchange(orders_, {})) order.done({});
    }

    void observe() { ask({.code = coap_kit::kGet, .observe = 0}); }
    void ask(Message request) {
        // Nothing is sent to a device that has not registered. Unlike order(), this sends once and
        // never repeats.
        if (!is_registered_) return;
        if (!request.observe) ++commands;
        request.id = ++id_;
        // The two tokens keep clear of kOrder, so take() does not mistake these answers for those
        // of an order.
        request.token = coap_kit::Token(bytes(request.observe ? "observer" : "me"));
        if (request.uri_path.empty()) request.uri_path = path_;
        send(request);
    }
    void send(const Message& message) { write(encoded(message)); }
    static std::vector<std::uint8_t> encoded(const Message& message) {
        std::vector<std::uint8_t> buffer(room_for(message));
        buffer.resize(serialise(message, buffer));
        return buffer;
    }
    void write(dtls::Bytes message) {
        // Both ways end in on_write(), with DTLS after encryption, so silence, loss and delay
        // apply to both.
        key_.empty() ? void(on_write(this, message)) : void(dtls_->write(message));
    }

    static int on_write(void* self, dtls::Bytes datagram) {
        Manager& it = *static_cast<Manager*>(self);
        // The full size is returned even when nothing leaves, so the sender sees no difference, as
        // with a datagram lost on the way.
        if (it.is_silent) return datagram.size();
        it.carry([&it, to = it.device_, data = std::vector(datagram.begin(), datagram.end())] {
            ::sendto(it.socket_, data.data(), data.size(), 0,
                     reinterpret_cast<const sockaddr*>(&to), sizeof to);
        });
        return datagram.size();
    }
    static int on_read(void* self, dtls::Bytes data) {
        static_cast<Manager*>(self)->heard_.emplace_back(data.begin(), data.end());
        return data.size();
    }
    // What has left in one session is never repeated in the next, where the device would take it
    // for a new order (RFC 7252, 9.1.1).
    static void on_event(void* self, int event) {
        if (event != dtls::kConnectedEvent) return;
        // The orders themselves stay, and still wait for an answer or for the end of their
        // repetitions.
        for (auto& [_, order] : static_cast<Manager*>(self)->orders_) order.datagram.clear();
    }
    static int on_psk(void* self, dtls::PskQuestion question, dtls::Bytes,
                      std::span<std::uint8_t> out) {
        const Manager& it = *static_cast<Manager*>(self);
        const std::string& answer = question == dtls::kKey ? it.key_ : it.identity_;
        std::ranges::copy(answer, out.begin());
        return answer.size();
    }
    static constexpr dtls::Handlers kHandlers = {on_write, on_read, on_event, on_psk};

    const std::string identity_, key_, path_;
    const std::vector<std::string> values_;
    const Socket socket_{open(SOCK_DGRAM), [this] { receive(); }};
    sockaddr_in device_{};
    std::vector<std::vector<std::uint8_t>> heard_;
    std::uint16_t id_ = 0;
    std::size_t writes_ = 0;
    std::map<std::uint16_t, Order> orders_;          // by their ids
    std::vector<std::uint8_t> request_, agreement_;  // the device's last one, and the answer
    // Starts from its default seed, so each Manager draws the same numbers, and the same traffic
    // loses the same datagrams in each run.
    std::minstd_rand random_;
    // Declared after the socket and the orders, so it is destroyed before them and no event meets
    // them gone.
    Later later_;
    std::optional<dtls::Context> dtls_{std::in_place, this, kHandlers};
    bool is_registered_ = false, is_observing_ = false;
};

// Sends each datagram back. As a name server it answers that every name is 10.0.0.2, or has the
// addresses with these last parts.
class Reflector {
  public:
    explicit Reflector(bool serves_names, std::string hosts = "\2")
        : serves_names_(serves_names), hosts_(std::move(hosts)) {}

    std::uint16_t port() const { return port_of(socket_); }

  private:
    void reflect() {
        char text[512];
        sockaddr_in from;
        socklen_t size = sizeof from;
        auto* const peer = reinterpret_cast<sockaddr*>(&from);
        for (ssize_t count; (count = ::recvfrom(socket_, text, 400, 0, peer, &size)) > 0;) {
            std::string answer(text, count);
            if (serves_names_) {
                // The type of the question is read from the end of the query, which must therefore
                // end with its question. Any type but 1 gets an answer without addresses.
                const std::string hosts = answer[count - 3] == 1 ? hosts_ : "";  // none for IPv6
                answer.replace(2, 2, "\x81\x80");
                answer[7] = hosts.size();
                for (const char host : hosts) {
                    // The length is given because the text contains zero bytes, at which it would
                    // otherwise end.
                    answer += std::string("\xC0\x0C\0\1\0\1\0\0\0\1\0\4\x0A\0\0", 15) + host;
                }
            }
            ::sendto(socket_, answer.data(), answer.size(), 0, peer, size);
        }
    }

    const bool serves_names_;
    const std::string hosts_;
    const Socket socket_{open(SOCK_DGRAM), [this] { reflect(); }};
};

// ---- What a TCP server answers to the bytes of one connection

// Answers every request with the same page.
struct Web {
    static inline const std::string page = std::string(20'000, 'a');

    std::string answer(std::string_view received) {
        request += received;
        // A request may come in several parts, so they are collected until the blank line that
        // ends its head. A body is not expected.
        if (!request.ends_with("\r\n\r\n")) return "";
        request.clear();
        ++served;
        return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(page.size()) + "\r\n\r\n" +
               page;
    }

    std::string request;
    static inline int served = 0;
};

// An MQTT broker without subscribers, over TLS.
class Broker {
  public:
    static inline const testing_tls::Party own =
        testing_tls::make({.name = "10.0.0.2", .not_before = "20000101000000"});
    // Shared by all connections, since each has a Broker of its own.
    static inline int connections = 0, reports = 0;

    std::string answer(std::string_view received) {
        std::string out;
        tls_->feed(bytes(received));
        // Goes on while there is data to read or output to send, and collects the output after
        // each step. In any other state the connection can do no more without new input, and what
        // has gathered is returned.
        for (;;) {
            switch (tls_->process()) {
                case tls::kDataReady: {
                    std::string plain(tls_->plaintext_left(), '\0');
                    tls_->take_plaintext(
                        {reinterpret_cast<std::uint8_t*>(plain.data()), plain.size()});
                    received_ += plain;
                    // One read may hold several packets or only a part of one; the rest stays in
                    // received_ for the next call. The packet is a view into received_, so it is
                    // erased only after the reply has been made.
                    for (std::string_view packet; !(packet = next_packet()).empty();) {
                        const std::string reply = answer_to(packet);
                        if (!reply.empty()) tls_->encrypt(bytes(reply));
                        received_.erase(0, packet.size());
                    }
                    break;
                }
                case tls::kOutputReady:
                    break;
                default:
                    take_output(out);
                    return out;
            }
            take_output(out);
        }
    }

  private:
    static int draw(void* buffer, std::uint32_t length) {
        return testing_tls::draw(nullptr, static_cast<std::uint8_t*>(buffer), length);
    }
    static tls::Object& credentials() {
        // Made at the first connection and never destroyed, so it outlives the connections that
        // refer to it.
        static tls::Object& object = *[] {
            auto* const server = new tls::Object(tls::Role::kServer);
            tls::Buffer converted;
            EXPECT_EQ(tls::kConverted,
                      tls::convert_certificate(bytes(own.certificate), bytes(own.key), nullptr,
                                               converted));
            EXPECT_TRUE(server->add_certificate(converted));
            return server;
        }();
        return object;
    }

    void take_output(std::string& out) {
        for (tls::Buffer part; !(part = tls_->take_output()).empty();) {
            out.append(part.begin(), part.end());
        }
    }

    // The first one that is whole. All here are shorter than 128 bytes.
    std::string_view next_packet() const {
        const std::string_view all = received_;
        if (all.size() < 2) return {};
        // The second byte is the length of what follows, so a 14 there makes a packet of 16 bytes.
        // This holds for one byte of length, hence the limit of 128.
        const std::size_t size = 2 + all[1];
        return all.size() < size ? std::string_view() : all.substr(0, size);
    }
    static std::string answer_to(std::string_view packet) {
        constexpr int kConnect = 1, kPublish = 3, kPing = 12;
        // The upper four bits are the packet's type. Without the cast, a first byte of 0xC0 could
        // be negative and would not give 12.
        switch (static_cast<std::uint8_t>(packet[0]) >> 4) {
            case kConnect:
                ++connections;
                return {'\x20', 2, 0, 0};
            case kPublish: {
                ++reports;
                // The low byte of the topic's length; the topic begins at 4 and the packet's id
                // follows it. For "positions", 9 long, the id is in bytes 13 and 14, and the
                // acknowledgement repeats it. A report must therefore be sent with an id, that is,
                // at least once.
                const std::size_t topic = packet[3];
                return std::string{'\x40', 2} + std::string(packet.substr(4 + topic, 2));
            }
            case kPing:
                return {'\xD0', 0};
            default:
                return "";
        }
    }

    std::string received_;
    const std::unique_ptr<tls::Connection> tls_ =
        tls::Connection::create(credentials(), tls::Transport::kStream, draw);
};

// Takes connections; each has a stream of its own.
template <typename OneStream>
class Listener {
  public:
    std::uint16_t port() const { return port_of(socket_); }

  private:
    struct Connection {
        explicit Connection(int file, std::function<void()> ready)
            : socket(file, std::move(ready)) {}
        const Socket socket;
        OneStream stream;
    };

    void accept() {
        for (int file; (file = ::accept4(socket_, nullptr, nullptr, SOCK_NONBLOCK)) >= 0;) {
            // Built in place, as a Socket can be neither copied nor moved. Open files have
            // distinct numbers, so the number serves as the key.
            connections_.emplace(std::piecewise_construct, std::tuple(file),
                                 std::tuple(file, [this, file] { receive(file); }));
            if constexpr (requires { OneStream::kGreeting; }) {
                ::send(file, OneStream::kGreeting, sizeof OneStream::kGreeting - 1, MSG_NOSIGNAL);
            }
        }
    }
    void receive(int file) {
        char part[4096];
        ssize_t count;
        OneStream& stream = connections_.at(file).stream;
        while ((count = ::recv(file, part, sizeof part, 0)) > 0) {
            const std::string answer = stream.answer({part, std::size_t(count)});
            // The whole answer must fit into the socket's buffer at once, for what is left over is
            // not sent later. An empty answer sends nothing and passes.
            EXPECT_EQ(::send(file, answer.data(), answer.size(), MSG_NOSIGNAL), std::ssize(answer));
        }
        // EAGAIN only means that all has been read; an end or another error removes the
        // connection. This closes the socket and destroys the function that called this one, so
        // nothing may come after it.
        if (count == 0 || errno != EAGAIN) connections_.erase(file);
    }

    std::map<int, Connection> connections_;
    // Declared last, so it is destroyed first and takes no new connection while the others go.
    const Socket socket_{open(SOCK_STREAM), [this] { accept(); }};
};

}  // namespace scripted
