// For tests of everything that uses CoAP sessions: the library on the stack, and a session that
// keeps what its callbacks get. Their build file says `TEST_APPLICATIONS keyrix32`.
//
//     testing_coap::run([] {
//         testing_coap::Client client;
//         client.connect("127.0.0.1", port);
//         client.request(coap::kGet, "/time");
//         EXPECT_EQ(client.next_answer().code, coap::kContent);
//     });
#pragma once

#include <deque>

#include "core/memory/heap.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/netservice/ssl/requests/testing.h"

namespace testing_coap {

// After `testing_ssl::start`.
inline void start() {
    // The signal has to be ready before the task can wait on it.
    coap_init();
    testing_kernel::spawn("coap", 50, coap::serve);
}

inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    testing_ssl::run(
        [&] {
            start();
            body();
        },
        clock);
}

// What a callback has got.
struct Heard {
    // -1 stays when a callback came without a message, as for a request that got no answer.
    // `Client::next` gives -2 when no callback came at all, so a test can tell the two apart.
    int type = -1;  // no message
    int code = -1;
    std::string token, location, payload;
    double at_s = 0;
};

// A session whose callbacks fill two queues that the test empties. The library gets `this` as user
// data, so a client can't be copied or moved and has to outlive its session, which the destructor
// ends.
class Client {
  public:
    Client() {
        const coap_session_config config{this, 4, 2, 1.5, 100, 60, on_message};
        EXPECT_EQ(dxi_Coap_Create_Session(&id_, &config), 0);
    }
    Client(const Client&) = delete;
    ~Client() { dxi_Coap_Destroy_Session(id_); }
    operator coap_session_id() const { return id_; }

    int connect(const char* address, std::uint16_t port, coap_connection_request request = {}) {
        request.family = std::strchr(address, ':') != nullptr ? sock::kInet6 : sock::kInet;
        request.peer_address = address;
        request.peer_port = port;
        return dxi_Coap_Create_Connection(id_, &request);
    }

    // The caller owns the result until it goes to `send`.
    coap_message* make(coap::Type type, std::uint8_t code, const char* path = "",
                       const char* query = "") const {
        coap_message* message = nullptr;
        EXPECT_EQ(dxi_Coap_Init_Message(id_, &message, type, code), 0);
        EXPECT_EQ(dxi_Coap_Set_Header(id_, message, coap::Header::kUriPath, path, 0), 0);
        EXPECT_EQ(dxi_Coap_Set_Header(id_, message, coap::Header::kUriQuery, query, 0), 0);
        return message;
    }
    // Takes the message.
    int send(coap_message* message, coap_send_parameters parameters = {}) {
        parameters.callback = on_answer;
        parameters.user_data = this;
        // Read before sending: once the library has the message, `on_answer` may free it before
        // the call returns.
        const bool is_confirmable = message->type == coap::kConfirmable;
        const int result = dxi_Coap_Send_Message(id_, message, &parameters);
        // An accepted confirmable message is still needed for its transaction and is freed in
        // `on_answer`. One that was refused, or that awaits no answer, gets no such callback and
        // is freed here.
        if (result != 0 || !is_confirmable) dxi_Coap_Free_Message(id_, message);
        return result;
    }
    int request(std::uint8_t method, const char* path, const char* query = "") {
        return send(make(coap::kConfirmable, method, path, query));
    }

    // They wait longer than a transaction lives.
    Heard next_answer() { return next(answers); }
    Heard next_message() { return next(messages); }

    std::deque<Heard> answers;
    std::deque<Heard> messages;  // a confirmable one has been acknowledged, unless:
    bool acknowledges = true;
    std::function<void()> in_callback;

  private:
    static Heard next(std::deque<Heard>& queue) {
        // 10,000 turns of 10 ms make 100 s. Sleeping lets the `coap` task run and fill the queue.
        for (int turn = 0; queue.empty() && turn < 10'000; ++turn) testing_kernel::sleep_ms(10);
        if (queue.empty())
            return {.type = -2, .token = "", .location = "", .payload = "no callback"};
        const Heard heard = queue.front();
        queue.pop_front();
        return heard;
    }

    // Copies what tests look at and then frees the message, so a `Heard` never points into the
    // library's memory. Without a message only the time is filled in.
    Heard take(coap_message* message) const {
        Heard heard;
        heard.at_s = testing_inet::now_s();
        if (message == nullptr) return heard;
        heard.type = message->type;
        heard.code = message->code;
        heard.token = message->token.view();
        // The path text is a heap string of its own; the pointer frees it after the copy.
        heard.location = heap::Ptr<char>(coap_path_text(message->location_path)).get();
        heard.payload.assign(message->payload, message->payload + message->payload_length);
        EXPECT_EQ(dxi_Coap_Free_Message(id_, message), 0);
        return heard;
    }

    static void on_answer(coap_session_id id, coap_transaction_info* info, coap_message* answer) {
        Client& self = *static_cast<Client*>(info->user_data);
        // Runs while the request and the answer still exist, so a test can call the library from
        // within a callback.
        if (self.in_callback) self.in_callback();
        EXPECT_EQ(dxi_Coap_Free_Message(id, info->message), 0);
        // Pushed last, so that a test that sees the answer also finds the request freed.
        self.answers.push_back(self.take(answer));
    }

    static std::uint8_t on_message(coap_session_id, coap_message* message, void* client) {
        Client& self = *static_cast<Client*>(client);
        if (message->type == coap::kConfirmable && self.acknowledges) {
            coap_message* const empty = self.make(coap::kAcknowledgement, coap::kEmpty);
            // An acknowledgement is matched by message id, so the id that `make` left is replaced
            // by that of the message received.
            empty->id = message->id;
            self.send(empty);
        }
        self.messages.push_back(self.take(message));
        return 0;
    }

    coap_session_id id_ = 0;
};

// A peer on the stack's loopback that is played by hand.
class Scripted {
  public:
    explicit Scripted(sock::Family family = sock::kInet) : socket(family, sock::kDatagram) {
        // Port 0 lets the stack choose; `port` tells which one it was.
        EXPECT_EQ(socket.bind(testing_inet::loopback(family, 0)), 0);
    }

    std::uint16_t port() const { return socket.name().port; }
    // Empty when nothing comes in that time.
    std::string receive(int seconds = 100) {
        dxi_fdset set{};
        dxi_fd_set(socket, &set);
        if (dxi_select(&set, nullptr, nullptr, seconds * 1000) != 1) return "";
        // Keeps the sender and the bytes: `send` goes to that sender and `answer` copies from
        // those bytes, so both need a `receive` that got something first.
        return last = socket.receive(0, 4096, &client);
    }
    // It returns when the library has had the time to read it.
    void send(std::string_view datagram) const {
        EXPECT_EQ(socket.send_to(client, datagram), 0);
        testing_net::settle();
    }
    // With the id of the last message; with a code, also with its token.
    void answer(coap::Type type, std::uint8_t code, const std::string& rest = "") const {
        // The low four bits of the first byte are the token length. If `last` begins with 0x44, an
        // acknowledgement (type 2) with a code begins with 0x40 | 2 << 4 | 4 = 0x64, followed by
        // the code and `last.substr(2, 6)`, which is two bytes of id and four of token. With
        // `kEmpty` the length is 0, and the header's four bytes are all that precedes `rest`.
        const int token_length = code != coap::kEmpty ? last[0] & 15 : 0;
        send(std::string{char(0x40 | type << 4 | token_length), char(code)} +
             last.substr(2, 2 + token_length) + rest);
    }

    testing_inet::Socket socket;
    sock::Endpoint client;
    std::string last;
};

}  // namespace testing_coap
