// An application that uses the network.
//
//     AT#NETPING="127.0.0.1"[,SIZE]       pings an IPv4 or IPv6 address
//     #NETPING: 0,"Ping Reply",64         result, text and TTL
//     OK
//
//     AT#NETECHO="::1",7,TYPE,BYTES       sends bytes over TCP (1) or UDP (2) and reads them back
//     #NETECHO: 1000,0                    how many came back unchanged, and the socket's error
//     OK
//
// It also sends back whatever arrives on its own port 7.
#include <algorithm>
#include <cstring>

#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("online", TC_M2M_USER);

namespace {

// ---- Parameters

struct Address {
    int family;
    ip_addr ipv4;
    ip6_addr ipv6;
};

bool read_address(const char* parameter, Address& address) {
    char text[64] = "";
    const std::size_t length = std::strlen(parameter);
    if (length < 2 || length > sizeof text) return false;
    if (parameter[0] != '"' || parameter[length - 1] != '"') return false;
    std::memcpy(text, parameter + 1, length - 2);
    address.family = net::inet_pton(net::kIpv4, text, &address.ipv4) == 0 ? net::kIpv4 : net::kIpv6;
    return address.family == net::kIpv4 || net::inet_pton(net::kIpv6, text, &address.ipv6) == 0;
}

bool read_number(const char* parameter, std::uint32_t& number) {
    if (*parameter == '\0' || std::strlen(parameter) > 9) return false;
    for (number = 0; *parameter >= '0' && *parameter <= '9'; ++parameter) {
        number = number * 10 + (*parameter - '0');
    }
    return *parameter == '\0';
}

// ---- Sockets

// Binds or connects.
int with_address(int (*call)(int, const void*, int), int s, const Address& address,
                 std::uint16_t port) {
    const dxi_sockaddr_in four{.port = sock::swap16(port), .address = address.ipv4};
    dxi_sockaddr_in6 six{.port = four.port};
    std::memcpy(six.address, &address.ipv6, sizeof six.address);
    return address.family == net::kIpv4 ? call(s, &four, sizeof four) : call(s, &six, sizeof six);
}

// For packet buffers to come free: nothing tells when they have.
void pause() { dxi_select(nullptr, nullptr, nullptr, 10); }

// Serves port 7 in both families, from one task.
class EchoServer {
  public:
    [[noreturn]] void run() {
        for (const int family : {net::kIpv4, net::kIpv6}) {
            add(open(family, sock::kStream), Kind::kListener);
            add(open(family, sock::kDatagram), Kind::kDatagrams);
        }
        for (;;) serve_ready();
    }

  private:
    static constexpr std::uint16_t kPort = 7;

    enum class Kind { kFree, kListener, kDatagrams, kStream, kFullStream };
    struct Entry {
        Kind kind;
        int s;
    };

    static int open(int family, int type) {
        const int s = dxi_socket(family, type, 0);
        if (with_address(dxi_bind, s, {family, 0, {}}, kPort) != 0 ||
            (type == sock::kStream && dxi_listen(s, 2) != 0)) {
            TRACE(ERROR, "no echo of type %d in family %d", type, family);
        }
        // A connection may be gone again before it is accepted; those that are inherit this.
        dxi_setsockopt(s, sock::kSocketLevel, sock::kSetNonBlocking, nullptr, 0);
        return s;
    }

    void add(int s, Kind kind) {
        if (s == -1) return;
        Entry* free = std::ranges::find(entries_, Kind::kFree, &Entry::kind);
        free != std::end(entries_) ? void(*free = {kind, s}) : void(dxi_socketclose(s));
    }

    void serve_ready() {
        dxi_fdset readable{}, writable{};
        const auto set_of = [&](const Entry& entry) {
            return entry.kind == Kind::kFullStream ? &writable : &readable;
        };
        for (const Entry& entry : entries_) {
            if (entry.kind != Kind::kFree) dxi_fd_set(entry.s, set_of(entry));
        }
        if (dxi_select(&readable, &writable, nullptr, sock::kForever) <= 0) return pause();
        for (Entry& entry : entries_) {
            if (entry.kind == Kind::kFree || dxi_fd_isset(entry.s, set_of(entry)) != 1) continue;
            if (entry.kind == Kind::kListener) {
                add(dxi_accept(entry.s, nullptr, nullptr), Kind::kStream);
            } else {
                entry.kind == Kind::kDatagrams ? echo_datagram(entry.s) : echo_stream(entry);
            }
        }
    }

    void echo_datagram(int s) {
        dxi_sockaddr_in6 peer;
        int length = sizeof peer;
        const int count = dxi_recvfrom(s, buffer_, sizeof buffer_, 0, &peer, &length);
        // Two such servers would echo each other for ever.
        if (count > 0 && peer.port != sock::swap16(kPort))
            dxi_sendto(s, buffer_, count, 0, &peer, length);
    }

    // Only what could be sent is taken out of the socket, so a peer that does not read stops
    // nobody.
    void echo_stream(Entry& entry) {
        const int count = dxi_recv(entry.s, buffer_, sizeof buffer_, sock::kPeek);
        const int sent = count > 0 ? dxi_send(entry.s, buffer_, count, 0) : -1;
        if (sent > 0) {
            dxi_recv(entry.s, buffer_, sent, 0);
            entry.kind = sent < count ? Kind::kFullStream : Kind::kStream;
        } else if (count > 0 && dxi_errno(entry.s) == sock::kNoBuffers) {
            if (entry.kind == Kind::kFullStream) pause();
            entry.kind = Kind::kFullStream;
        } else {
            dxi_socketclose(entry.s);
            entry.kind = Kind::kFree;
        }
    }

    Entry entries_[8] = {};
    std::uint8_t buffer_[4096] = {};
} echo_server;

// Sends a pattern on a socket that never waits, and counts how much of it comes back.
class EchoClient {
  public:
    EchoClient(int s, std::uint32_t total) : s_(s), total_(total) {}

    std::uint32_t matched() const { return matched_; }

    // The socket's error.
    int run() {
        constexpr int kSilenceMs = 5000;
        while (matched_ < total_) {
            dxi_fdset readable{}, writable{}, failed{};
            dxi_fd_set(s_, &readable);
            dxi_fd_set(s_, &failed);
            if (sent_ < total_) dxi_fd_set(s_, &writable);
            if (dxi_select(&readable, &writable, &failed, kSilenceMs) <= 0 || failed.count != 0)
                return dxi_errno(s_);
            if (readable.count != 0 ? receive() : send()) continue;
            const int error = dxi_errno(s_);
            if (error != sock::kNoBuffers) return error;
            pause();
        }
        return 0;
    }

  private:
    static std::uint8_t byte_at(std::uint32_t index) { return index * 7 + index / 251; }

    bool send() {
        const std::uint32_t count = std::min<std::uint32_t>(total_ - sent_, sizeof buffer_);
        for (std::uint32_t i = 0; i < count; ++i) buffer_[i] = byte_at(sent_ + i);
        const int sent = dxi_send(s_, buffer_, count, 0);
        if (sent > 0) sent_ += sent;
        return sent > 0;
    }

    bool receive() {
        const int count = dxi_recv(s_, buffer_, sizeof buffer_, 0);
        for (int i = 0; i < count; ++i, ++matched_) {
            if (buffer_[i] != byte_at(matched_)) return false;
        }
        return count > 0;
    }

    static inline std::uint8_t buffer_[4096];  // longer than any datagram that can be sent
    const int s_;
    const std::uint32_t total_;
    std::uint32_t sent_ = 0, matched_ = 0;
};

// ---- Commands. Each writes the line of its answer, or is false for wrong parameters.

using Answer = char[200];

bool ping(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    Address to{};
    std::uint32_t size = 0;
    if (input.count < 1 || input.count > 2 || !read_address(input.parameters[0], to)) return false;
    if (input.count == 2 && !read_number(input.parameters[1], size)) return false;

    const std::uint32_t flags = kPingHasDestination | kPingHasSource | kPingHasSize;
    const dxi_ping4_options request4{flags, {to.ipv4, 0, size, 0}, 0};
    const dxi_ping6_options request6{flags, {to.ipv6, {}, size, 0, nullptr}, 0};
    dxi_ping_long_result outcome{};
    const int result = to.family == net::kIpv4 ? dxi_Net_Ping_Options(&request4, &outcome)
                                               : dxi_Net_Ping6_Options(&request6, &outcome);
    module::print(answer, sizeof answer, "#NETPING: %d,\"%s\",%u", result, outcome.text,
                  outcome.ttl);
    return true;
}

bool echo(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    Address to{};
    std::uint32_t port, type, bytes;
    if (input.count != 4 || !read_address(input.parameters[0], to) ||
        !read_number(input.parameters[1], port) || !read_number(input.parameters[2], type) ||
        !read_number(input.parameters[3], bytes)) {
        return false;
    }
    if (port > UINT16_MAX || (type != sock::kStream && type != sock::kDatagram)) return false;
    const int s = dxi_socket(to.family, type, 0);
    if (s == -1) return false;

    dxi_setsockopt(s, sock::kSocketLevel, sock::kSetNonBlocking, nullptr, 0);
    int error = with_address(dxi_connect, s, to, port) == 0 ? 0 : dxi_errno(s);
    EchoClient client(s, bytes);
    if (error == 0 || error == sock::kInProgress) error = client.run();
    dxi_socketclose(s);
    module::print(answer, sizeof answer, "#NETECHO: %u,%d", client.matched(), error);
    return true;
}

struct Command {
    const char* name;
    bool (*run)(const M2MB_ATP_PARAM_T& input, Answer& answer);
};
constexpr Command kCommands[] = {
    {"#NETPING", ping},
    {"#NETECHO", echo},
};

void on_command(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data,
                void* row) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    Answer answer;
    const bool is_done = m2mb_atp_get_input_data(parser, instance, &input) == 1 &&
                         input->type == M2MB_ATP_SET &&
                         static_cast<const Command*>(row)->run(*input, answer);
    if (is_done) m2mb_atp_msgout(parser, instance, answer);
    m2mb_atp_release(parser, instance, is_done ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    const bool has_parser = m2mb_atp_init(&parser, nullptr, nullptr) == 1;
    for (const Command& command : kCommands) {
        void* row = const_cast<Command*>(&command);
        if (!has_parser || m2mb_atp_register(parser, command.name, kAlways, on_command, row) != 1) {
            TRACE(ERROR, "no command %s", command.name);
        }
    }
    echo_server.run();
}
