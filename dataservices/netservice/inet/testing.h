// For tests of everything that uses sockets: the stack with them on it, and sockets that close
// themselves.
//
//     testing_inet::run([] {
//         const auto [client, server] = testing_inet::connected_pair();
//         client.send("hello");
//         EXPECT_EQ(server.receive(), "hello");
//     });
#pragma once

#include <random>
#include <string>
#include <utility>

#include "dataservices/netservice/inet/inet.h"
#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/start/testing.h"

namespace testing_inet {

// Before the stack starts. The random numbers are the same in every run.
inline void fill_hooks() {
    net::connect_sockets();
    net::hooks.random = []() -> std::uint32_t {
        static std::mt19937 numbers;
        return numbers();
    };
}

inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    fill_hooks();
    testing_net::run(body, clock);
}

inline sock::Endpoint at(ip_addr address, std::uint16_t port) {
    return {sock::Address::v4(address), port};
}
inline sock::Endpoint at(const ip6_addr& address, std::uint16_t port) {
    return {sock::Address::v6(address), port};
}
inline sock::Endpoint loopback(sock::Family family, std::uint16_t port) {
    return family == sock::kInet ? at(net::kLoopback, port) : at(net::kLoopback6, port);
}

inline double now_s() { return static_cast<double>(net::long_ticks()) / net::kTicksPerSecond; }

// Bytes in which a piece that is missing, doubled or misplaced shows.
inline std::string pattern(std::size_t size, unsigned seed = 1) {
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}

// Its calls answer 0 or the socket's error, unless they say otherwise.
class Socket {
  public:
    explicit Socket(int descriptor) : s_(descriptor) {}
    Socket(sock::Family family, sock::Type type, int protocol = 0)
        : s_(dxi_socket(family, type, protocol)) {
        EXPECT_NE(s_, -1);
    }
    Socket(Socket&& other) : s_(std::exchange(other.s_, -1)) {}
    ~Socket() { close(); }

    operator int() const { return s_; }
    int close() { return dxi_socketclose(std::exchange(s_, -1)); }
    int error_of(int result) const { return result < 0 ? dxi_errno(s_) : 0; }

    int bind(const sock::Endpoint& own) const { return with(own, dxi_bind); }
    int connect(const sock::Endpoint& peer) const { return with(peer, dxi_connect); }
    Socket accept() const { return Socket(dxi_accept(s_, nullptr, nullptr)); }

    template <typename Value = int>
    int set(int name, const Value& value = 1, int level = sock::kSocketLevel) const {
        return error_of(dxi_setsockopt(s_, level, name, &value, sizeof value));
    }
    // The value, or the error with a minus.
    int get(int name, int level = sock::kSocketLevel) const {
        int value = 0;
        const int error = error_of(dxi_getsockopt(s_, level, name, &value, sizeof value));
        return error != 0 ? -error : value;
    }
    sock::Endpoint name() const {
        std::uint8_t bytes[sizeof(dxi_sockaddr_in6)];
        int length = sizeof bytes;
        EXPECT_EQ(dxi_getsockname(s_, bytes, &length), 0);
        return endpoint_of({bytes, static_cast<std::size_t>(length)});
    }

    int send(std::string_view data, int flags = 0) const {
        return error_of(dxi_send(s_, data.data(), data.size(), flags));
    }
    int send_to(const sock::Endpoint& peer, std::string_view data) const {
        return with(peer, [&](int s, const void* to, int length) {
            return dxi_sendto(s, data.data(), data.size(), 0, to, length);
        });
    }
    // What one receive gives, or "error N".
    std::string receive(int flags = 0, int most = 4096, sock::Endpoint* from = nullptr) const {
        std::string data(most, 0);
        std::uint8_t bytes[sizeof(dxi_sockaddr_in6)];
        int length = sizeof bytes;
        const int count = dxi_recvfrom(s_, data.data(), most, flags, bytes, &length);
        if (count < 0) return "error " + std::to_string(dxi_errno(s_));
        if (from != nullptr) *from = endpoint_of({bytes, static_cast<std::size_t>(length)});
        data.resize(count);
        return data;
    }
    // Up to the end of the stream, or an error.
    std::string receive_all() const {
        std::string all;
        char piece[4096];
        for (int count; (count = dxi_recv(s_, piece, sizeof piece, 0)) > 0;)
            all.append(piece, count);
        return all;
    }

  private:
    static sock::Endpoint endpoint_of(std::span<const std::uint8_t> bytes) {
        return sock::read_sockaddr(sock::Family{sock::sockaddr_family(bytes)}, bytes).value();
    }
    template <typename Call>
    int with(const sock::Endpoint& endpoint, Call call) const {
        std::uint8_t bytes[sizeof(dxi_sockaddr_in6)];
        return error_of(call(s_, bytes, sock::write_sockaddr(endpoint, bytes)));
    }

    int s_;
};

inline Socket listening(std::uint16_t port, sock::Family family = sock::kInet, int backlog = 5) {
    Socket socket(family, sock::kStream);
    EXPECT_EQ(socket.bind({{family}, port}), 0);
    EXPECT_EQ(dxi_listen(socket, backlog), 0);
    return socket;
}

// The client's end and the server's, over the loopback.
inline std::pair<Socket, Socket> connected_pair(sock::Family family = sock::kInet) {
    const Socket listener = listening(0, family);
    Socket client(family, sock::kStream);
    EXPECT_EQ(client.connect(loopback(family, listener.name().port)), 0);
    return {std::move(client), listener.accept()};
}

inline unsigned live_sockets() {
    unsigned count = 0;
    for (const net_sock* so = sock::first_socket(); so != nullptr; so = so->next) ++count;
    return count;
}

// Runs beside the test; the end of the scope waits for it.
class Task {
  public:
    explicit Task(std::function<void()> body, std::uint16_t priority = 100) {
        testing_kernel::spawn("task", priority, [this, body = std::move(body)] {
            body();
            done_ = true;
        });
    }
    ~Task() {
        while (!done_) testing_net::settle();
    }
    bool done() const { return done_; }

  private:
    bool done_ = false;
};

}  // namespace testing_inet
