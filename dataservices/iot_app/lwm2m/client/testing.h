// For tests of the running client: the modem, the stack, TLS and CoAP, the client's files, and a
// server that the test plays by hand. Their build file says `TEST_APPLICATIONS keyrix32`.
//
//     testing_client::run([] {
//         Scripted server;
//         start({.config = "VERSION=1.1;"});
//         EXPECT_EQ(server.serve().path, "/rd");
//     });
#pragma once

#include <deque>
#include <sstream>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "core/services/msg/testing.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/coap/testing.h"
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/netservice/nonip/nonip.h"
#include "platform/bytes/testing.h"

namespace testing_client {

using testing_dss::script;
using testing_inet::now_s;

inline std::string& log() {
    static auto& text = *new std::string;
    return text;
}
inline bool has_logged(std::string_view text) { return log().find(text) != std::string::npos; }

inline void sleep_s(std::uint32_t seconds) { testing_kernel::sleep_ms(seconds * 1000); }

inline std::uint32_t from_environment(const char* name, std::uint32_t usual) {
    const char* const text = std::getenv(name);
    return text != nullptr ? std::atoi(text) : usual;
}

[[nodiscard]] inline bool within(int seconds, const std::function<bool()>& condition) {
    for (int turn = 0; turn < seconds * 10 && !condition(); ++turn) testing_kernel::sleep_ms(100);
    return condition();
}

inline void put(const std::string& path, std::string_view content) {
    EXPECT_EQ(
        efs_put(path.c_str(), content.data(), content.size(), kEfsCreate | kEfsDirectories, 0644),
        0);
}
inline std::string content(const std::string& path) {  // empty when it is missing
    efs_stat_buf status{};
    efs_stat(path.c_str(), &status);
    std::string bytes(status.size, 0);
    efs_get(path.c_str(), bytes.data(), bytes.size());
    return bytes;
}

inline std::uint16_t scripted_port = 9;  // that of the last `Scripted`
inline std::string scripted_uri() { return "coap://10.0.2.2:" + std::to_string(scripted_port); }

// What the factory has left, for the server 101.
struct Factory {
    std::string config = "";  // items of lwm2m_cfg
    std::string uri = scripted_uri();
    int lifetime = 100;
    std::string binding = "UQ";
    std::string security = R"({"n":"2","v":3})";  // the mode and what goes with it
    std::string server = "";                      // more resources, each behind a comma
    std::string documents = "";                   // more lines of bootstrap.ini
};

// For `documents`: the server 102, whose Security instance may get more resources.
inline std::string second_server(const std::string& uri, const std::string& more = "") {
    return R"({"bn":"/0/1/","e":[{"n":"0","sv":")" + uri + R"("},{"n":"1","bv":false},)" +
           R"({"n":"2","v":3},)" + more + R"({"n":"10","v":102}]})" + "\n" +
           R"({"bn":"/1/1/","e":[{"n":"0","v":102},{"n":"1","v":86400},{"n":"6","bv":true},)" +
           R"({"n":"7","sv":"U"}]})" + "\n";
}
// The server 103, which has a key, and never answers.
inline const std::string kSecureServer =
    R"({"bn":"/0/2/","e":[{"n":"0","sv":"coaps://10.0.2.2:1"},{"n":"1","bv":false},)"
    R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"},{"n":"10","v":103}]})"
    "\n"
    R"({"bn":"/1/2/","e":[{"n":"0","v":103},{"n":"1","v":86400},{"n":"6","bv":true},)"
    R"({"n":"7","sv":"U"}]})"
    "\n";
// The bootstrap server 100, with a hold-off of one second.
inline std::string bootstrap_server(const std::string& uri, int instance) {
    return R"({"bn":"/0/)" + std::to_string(instance) + R"(/","e":[{"n":"0","sv":")" + uri +
           R"("},{"n":"1","bv":true},{"n":"2","v":3},{"n":"10","v":100},{"n":"11","v":1}]})" + "\n";
}

inline void provision(const Factory& factory) {
    put(lwm2m_client::kEnableFile, "");
    put(lwm2m_client::kConfigFile, "{BOOT_UP_SLEEP_TIME=1;" + factory.config + "}");
    put("/datatx/bootstrap.ini",
        R"({"bn":"/0/0/","e":[{"n":"0","sv":")" + factory.uri + R"("},{"n":"1","bv":false},)" +
            factory.security + R"(,{"n":"10","v":101}]})" + "\n" +
            R"({"bn":"/1/0/","e":[{"n":"0","v":101},{"n":"1","v":)" +
            std::to_string(factory.lifetime) + R"(},{"n":"6","bv":true},{"n":"7","sv":")" +
            factory.binding + "\"}" + factory.server + "]}\n" + factory.documents);
}

inline void start(const Factory& factory = {}) {
    provision(factory);
    lwm2m_client_start();
}

inline bool has_ended() { return lwm2m_client::thread() == nullptr; }

// As when its data calls have given up. One that waits for the network stays where it is.
inline void stop() {
    if (has_ended()) return;
    lwm2m_client::run.exits = true;
    cfg_info.startup_mode = 0;
    lwm2m_client::raise(LWM2M_STEP_IND);
    (void)within(20, has_ended);
}

// -1 without such a server.
inline int status_of(std::uint16_t short_id = 101) {
    const lwm2m_client::EngineLock lock;
    const lwm2m_server* const server = lwm2m_client::find_server(short_id);
    return server != nullptr ? server->status : -1;
}

struct Request {
    explicit operator bool() const { return !bytes.empty(); }

    std::string bytes;
    int method = 0;
    std::string path, query, payload;
    double at_s = 0;
};

// A socket of the host's loopback, which delivers within the call that sends: time can be virtual.
class Scripted {
  public:
    explicit Scripted(int family = AF_INET)
        : family_(family), socket_(::socket(family, SOCK_DGRAM | SOCK_NONBLOCK, 0)) {
        const sockaddr_in four{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        const sockaddr_in6 six{AF_INET6, 0, 0, IN6ADDR_LOOPBACK_INIT, 0};
        EXPECT_EQ(family == AF_INET ? ::bind(socket_, address(four), sizeof four)
                                    : ::bind(socket_, address(six), sizeof six),
                  0);
        socklen_t size = sizeof client_;
        EXPECT_EQ(::getsockname(socket_, address(client_), &size), 0);
        scripted_port = port_ = ntohs(from_port());
    }
    Scripted(const Scripted&) = delete;
    ~Scripted() { ::close(socket_); }

    std::string uri() const {
        return (family_ == AF_INET ? "coap://10.0.2.2:" : "coap://[2001:db8:0:2::2]:") +
               std::to_string(port_);
    }

    // The next datagram; false when none comes in that time.
    Request receive(int seconds = 300) {
        Request request;
        const auto has_come = [&] {
            char bytes[2048];
            socklen_t size = sizeof client_;
            const ssize_t count =
                request ? 0 : ::recvfrom(socket_, bytes, sizeof bytes, 0, address(client_), &size);
            if (count > 0 && !is_lost()) last_ = request.bytes.assign(bytes, count);
            return bool(request);
        };
        if (!within(seconds, has_come)) return {};
        request.at_s = now_s();
        coap_message message;
        EXPECT_EQ(coap_message_parse(&message, last_.data(), last_.size()), 0);
        request.method = message.code;
        for (auto* part = message.uri_path; part != nullptr; part = part->next)
            (request.path += '/') += part->view();
        for (auto* item = message.uri_query; item != nullptr; item = item->next)
            (request.query += item == message.uri_query ? '?' : '&') += item->view();
        request.payload.assign(message.payload, message.payload + message.payload_length);
        coap_message_release(&message);
        return request;
    }

    // To where the last datagram came from. It returns when the client has had the time to read it.
    void send(std::string_view datagram) {
        post(datagram);
        testing_kernel::sleep_ms(600);  // the task `coap` notices a new socket within half a second
    }
    void post(std::string_view datagram) {  // and this one at once
        if (is_lost()) return;
        EXPECT_GE(::sendto(socket_, datagram.data(), datagram.size(), 0, address(client_),
                           sizeof client_),
                  0);
    }
    // With the last request's id and, unless the code is empty, its token.
    void answer(std::uint8_t code, const std::string& options = "",
                coap::Type type = coap::kAcknowledgement) {
        const int token_length = code != coap::kEmpty ? last_[0] & 15 : 0;
        send(std::string{char(0x40 | type << 4 | token_length), char(code)} +
             last_.substr(2, 2 + token_length) + options);
    }

    // Receives a request and agrees to it; the location is "/rd/5a".
    Request serve(int seconds = 300) {
        const Request request = receive(seconds);
        agree(request);
        return request;
    }
    void agree(const Request& request) {  // the last one
        if (request.path == "/rd") {
            answer(coap::kCreated,
                   "\x82rd\x02"
                   "5a");
        } else if (request) {
            answer(request.method == coap::kDelete ? coap::kDeleted : coap::kChanged);
        }
    }

    std::uint16_t from_port() const { return client_.sin6_port; }  // of the last datagram

    int loses_every = 0;  // so many datagrams, counted both ways, one is lost

  private:
    bool is_lost() { return loses_every != 0 && ++datagrams_ % loses_every == 0; }
    static sockaddr* address(sockaddr_in6& it) { return reinterpret_cast<sockaddr*>(&it); }
    template <class T>
    static const sockaddr* address(const T& it) {
        return reinterpret_cast<const sockaddr*>(&it);
    }

    const int family_, socket_;
    std::uint16_t port_;
    sockaddr_in6 client_{};  // large enough for both families, which have the port in one place
    std::string last_;
    int datagrams_ = 0;
};

// One life of the module, on the flash folder that is there.
inline void live(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    hw::clock_mode(clock);
    net_proto_register(nonip_protocol);
    ASSERT_TRUE(modem::start());
    testing_clock_vote::run([&] {
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        testing_ssl::start();
        ASSERT_EQ(ipc_router_init(), 0);
        ASSERT_EQ(pcx_fw_init(), 0);
        testing_dss::start_manager();
        testing_coap::start();
        lwm2m_pkt_task_init();
        testing_kernel::spawn("lwm2m_cmdq_task", 51, lwm2m_signal_wait);
        testing_msg::capture(&log());
        body();
        if (testing::Test::HasFailure()) std::fputs(log().c_str(), stderr);
        stop();
        testing_msg::capture(nullptr);
    });
}

inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    const testing_flash::Folder folder;
    live(body, clock);
}

// A server that manages the client, with the commands of docs/lwm2m-server.md. It agrees to the
// client's requests, and acknowledges notifications.
//
//     server.ask("get /1/0/1")  is "2.05 100"; a payload that is no text is "0x" and digits
//     server.next()             is "POST /rd/5a?lt=120", or for a notification "2.05 #1 13"
class Manager : public Scripted {
  public:
    using Change = std::function<void(coap_message&)>;

    // The answer, with its options; "ack" for an empty one, and empty when none comes.
    std::string ask(const std::string& command, const Change& change = {}) {
        asked_ = datagram(command, change);
        return repeat();
    }
    std::string repeat() {  // the same datagram
        post(asked_);
        while (const Request got = receive(3)) {
            const bool is_ours = got.bytes.substr(2, 2) == asked_.substr(2, 2) && type_of(got) == 2;
            if (is_ours) return show(got);
            heard_.push_back(take(got));
        }
        return "";
    }

    // What the client sends of its own accord; empty when nothing comes in that time.
    std::string next(int seconds = 10) {
        if (heard_.empty()) {
            const Request got = receive(seconds);
            if (!got) return "";
            heard_.push_back(take(got));
        }
        last = heard_.front();
        heard_.pop_front();
        if (!coap::is_request(last.method)) return show(last);
        return (last.method == coap::kPost ? "POST " : "DELETE ") + last.path + last.query;
    }

    void reset() { send(std::string{'\x70', 0} + last.bytes.substr(2, 2)); }  // for `last`

    Request last;  // of `next`

  private:
    static int type_of(const Request& got) { return got.bytes[0] >> 4 & 3; }

    Request take(const Request& got) {
        if (coap::is_request(got.method)) {
            agree(got);
        } else if (type_of(got) == coap::kConfirmable &&
                   show(got).find(" #") != std::string::npos) {
            post(std::string{'\x60', 0} + got.bytes.substr(2, 2));
        }
        return got;
    }

    // The token is the path's text, so that each observation has its own.
    std::string datagram(const std::string& command, const Change& change) {
        std::string verb, target, value;
        int format = -1;
        std::istringstream words(command);
        if (!(words >> verb >> target >> format)) format = -1;
        words >> value;
        if (value.starts_with("0x")) value = testing_bytes::from_hex(value.substr(2));
        const std::size_t query = std::min(target.find('?'), target.size());
        const coap::Code method = verb == "put"      ? coap::kPut
                                  : verb == "post"   ? coap::kPost
                                  : verb == "delete" ? coap::kDelete
                                                     : coap::kGet;
        coap_message message;
        coap_message_init(&message, coap::kConfirmable, method, ++id_);
        coap_set_token(&message, target.data(), query);
        coap_set_uri_path(&message, target.substr(0, query));
        if (query != target.size()) coap_set_uri_query(&message, target.substr(query));
        if (verb == "observe" || verb == "cancel") coap_set_observe(&message, verb == "cancel");
        if (format >= 0)
            (method == coap::kGet ? coap_set_accept : coap_set_content_format)(&message, format);
        coap_set_payload(&message, value.data(), value.size());
        if (change) change(message);
        std::uint8_t bytes[coap::kLongestDatagram];
        const std::size_t length = coap_message_serialize(&message, bytes, sizeof bytes);
        coap_free_option_lists(&message);
        return {bytes, bytes + length};
    }

    static std::string show(const Request& got) {
        if (got.method == coap::kEmpty) return got.bytes.size() == coap::kHeaderSize ? "ack" : "?";
        coap_message message;
        EXPECT_EQ(coap_message_parse(&message, got.bytes.data(), got.bytes.size()), 0);
        std::ostringstream out;
        out << (got.method >> 5) << ((got.method & 31) < 10 ? ".0" : ".") << (got.method & 31);
        if (message.has(coap::kObserve)) out << " #" << message.observe;
        for (const coap::Option option : {coap::kBlock1, coap::kBlock2}) {
            const coap_block& block = option == coap::kBlock1 ? message.block1 : message.block2;
            if (message.has(option))
                out << ' ' << block.number << '/' << +block.more << '/' << block.size;
        }
        if (message.location_path != nullptr)
            out << ' ' << heap::Ptr<char>(coap_path_text(message.location_path)).get();
        const bool is_text = message.content_format <= LWM2M_CONTENT_LINK;
        if (!got.payload.empty())
            out << ' ' << (is_text ? got.payload : "0x" + testing_bytes::to_hex(got.payload));
        coap_message_release(&message);
        return out.str();
    }

    std::uint16_t id_ = 0;
    std::string asked_;
    std::deque<Request> heard_;
};

// What a bootstrap server writes: the Security and the Server instance of the server 101.
inline std::string account(const std::string& uri) {
    return testing_bytes::to_hex(std::string{'\xc8', 0, char(uri.size())} + uri) +
           "c10100c10203c10a65";
}
inline const std::string kServer = "c10065c20103e8c10601c10755";

// The whole of a bootstrap, after the client's request.
inline void lead_to(const std::string& uri, Manager& bootstrap) {
    EXPECT_EQ(bootstrap.ask("delete /"), "2.02");
    EXPECT_EQ(bootstrap.ask("put /0/1 11542 0x" + account(uri)), "2.04");
    EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
    EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
}

// The client, registered with that server for a day.
inline void run_managed(const std::function<void(Manager&)>& body, Factory factory = {}) {
    run([&] {
        Manager server;
        factory.uri = server.uri();
        factory.lifetime = 86400;
        start(factory);
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        body(server);
    });
}

}  // namespace testing_client
