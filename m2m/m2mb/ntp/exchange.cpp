#include "m2m/m2mb/ntp/exchange.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "dataservices/netservice/socket/endpoint.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/entropy.h"

TRACE_SOURCE("m2mb_ntp", TC_M2M_USER);

namespace ntp {
namespace {

constexpr std::uint16_t kDefaultPort = 123;
constexpr std::uint32_t kShortestWaitMs = 1000;
constexpr std::uint32_t kLongestRetryWaitMs = 5000;
constexpr std::size_t kAttempts = 3;

// How a step has ended.
enum Outcome : int {
    kDone = 0,
    kOtherError = 1,
    kAborted = 201,
    kRefused = 202,
    kReset = 204,
    kUnreachable = 205,
    kNothingReceived = 206,
    kReceiveFailed = 218,
    kTimedOut = 220,
    kSentShort = 272,
};

std::uint32_t now_ms() {
    const double ms = m2mb_os_getSysTicks() * double{m2mb_os_getSysTickDuration_ms()};
    return static_cast<std::uint32_t>(static_cast<std::uint64_t>(ms));
}

// ---- Packets

using Packet = std::array<std::uint8_t, 48>;
constexpr std::size_t kOriginateOffset = 24, kTransmitOffset = 40, kMarkSize = 8;

struct Request {
    Packet packet;
    std::uint32_t sent_ms;
};

// The server returns the transmit time, by which its answer is known. So it is no time, which
// others could guess.
Request make_request() {
    constexpr std::uint8_t kClientOfVersion4 = 0x23;
    Packet packet{kClientOfVersion4};
    std::ranges::copy(hw::random_bytes(kMarkSize), packet.begin() + kTransmitOffset);
    return {packet, now_ms()};
}

// The answer may be that to an earlier request. It has been under way for half of the time since.
std::optional<M2MB_NTP_TIME_T> time_in(std::span<const std::uint8_t> answer,
                                       std::span<const Request> requests) {
    constexpr unsigned kServer = 4, kBroadcast = 5;
    constexpr unsigned kNotSynchronized = 3;  // as a router's after its start, without a clock
    constexpr std::uint32_t kSecondsFrom1900To1970 = 2'208'988'800;
    ByteReader in(answer);
    const unsigned first = in.u8(), version = first >> 3 & 7, mode = first & 7;
    const unsigned stratum = in.u8();
    in.skip(kOriginateOffset - 2);
    const auto mark = in.bytes(kMarkSize);
    in.skip(sizeof(std::uint64_t));  // when it was received
    const std::uint32_t seconds = in.be32(), fraction = in.be32();

    if (!in.ok() || version == 0 || stratum == 0) return std::nullopt;
    if (first >> 6 == kNotSynchronized) return std::nullopt;
    if (mode != kServer && mode != kBroadcast) return std::nullopt;
    if (seconds == 0) return std::nullopt;
    const auto asked = std::ranges::find_if(requests, [&](const Request& one) {
        return std::ranges::equal(mark, std::span(one.packet).subspan(kTransmitOffset));
    });
    if (asked == requests.end()) return std::nullopt;
    constexpr std::uint32_t kMicroseconds = 1'000'000;
    const std::uint64_t since = (fraction * std::uint64_t{kMicroseconds} >> 32) +
                                (now_ms() - asked->sent_ms) * std::uint64_t{500};
    return M2MB_NTP_TIME_T{
        static_cast<std::uint32_t>(seconds - kSecondsFrom1900To1970 + since / kMicroseconds),
        static_cast<std::uint32_t>(since % kMicroseconds)};
}

// ---- The way to the server

class Socket {
  public:
    Socket(int family, int type) : s_(m2mb_socket_bsd_socket(family, type, 0)) {}
    ~Socket() { m2mb_socket_bsd_close(s_); }
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    operator int() const { return s_; }

  private:
    int s_;
};

struct Server {
    M2MB_SOCKET_FAMILY family;
    M2MB_SOCKADDR_IN_T four = {};
    M2MB_SOCKADDR_IN6_T six = {};

    sock::Address address() const {
        return family == M2MB_SOCKET_INET ? sock::Address::v4(four.address)
                                          : sock::Address::v6({std::to_array(six.address)});
    }

    // A connected socket hears nobody else.
    int connect(int s) const {
        return family == M2MB_SOCKET_INET ? m2mb_socket_bsd_connect(s, &four, sizeof four)
                                          : m2mb_socket_bsd_connect(s, &six, sizeof six);
    }
};

// Nothing, too, when the context has no address of that family.
std::optional<Server> find_server(const M2MB_NTP_QUERY_T& query, M2MB_SOCKET_FAMILY family,
                                  std::uint8_t cid) {
    if (m2mb_socket_set_cid(Socket(family, M2MB_SOCKET_STREAM), cid) != 0) return std::nullopt;
    M2MB_SOCKET_HOSTENT_T entry, *found = nullptr;
    alignas(void*) char buffer[1024];
    if (m2mb_socket_bsd_get_host_by_name_2_r_cid(query.server, family, &entry, buffer,
                                                 sizeof buffer, &found, nullptr, cid) != 0) {
        return std::nullopt;
    }
    Server server{family};
    server.four.port = server.six.port =
        m2mb_socket_bsd_htons(query.port != 0 ? query.port : kDefaultPort);
    void* address = server.six.address;
    if (family == M2MB_SOCKET_INET) address = &server.four.address;
    std::memcpy(address, entry.addresses[0], entry.length);
    return server;
}

// ---- The exchange

Outcome outcome_of_send(int error) {
    switch (error) {
        case M2MB_SOCKET_ECONNABORTED:
            return kAborted;
        case M2MB_SOCKET_ECONNREFUSED:
            return kRefused;
        case M2MB_SOCKET_ECONNRESET:
            return kReset;
        case M2MB_SOCKET_EHOSTUNREACH:
            return kUnreachable;
        case M2MB_SOCKET_ETIMEDOUT:
            return kTimedOut;
        default:
            return kOtherError;
    }
}

// To the last of the requests, or one before.
Outcome await_answer(int s, std::span<const Request> requests, std::uint32_t wait_ms,
                     M2MB_NTP_TIME_T& time) {
    for (std::uint32_t waited; (waited = now_ms() - requests.back().sent_ms) < wait_ms;) {
        const std::uint32_t left_ms = wait_ms - waited;
        const M2MB_SOCKET_TIMEVAL_T left{left_ms / 1000, left_ms % 1000 * 1000};
        m2mb_socket_bsd_set_sock_opt(s, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_RCVTIMEO, &left,
                                     sizeof left);
        Packet answer;
        const int count = m2mb_socket_bsd_recv(s, answer.data(), answer.size(), 0);
        if (count == 0) return kNothingReceived;
        if (count < 0) {
            const int error = m2mb_socket_errno();
            const bool is_over = error == M2MB_SOCKET_ETIMEDOUT || error == M2MB_SOCKET_EWOULDBLOCK;
            return is_over ? kTimedOut : kReceiveFailed;
        }
        if (const auto told = time_in(std::span(answer).first(count), requests)) {
            time = *told;
            return kDone;
        }
    }
    return kTimedOut;
}

Outcome exchange(const Server& server, std::uint8_t cid, std::uint32_t wait_ms,
                 M2MB_NTP_TIME_T& time) {
    if (wait_ms < kShortestWaitMs) return kOtherError;
    const Socket s(server.family, M2MB_SOCKET_DGRAM);
    if (m2mb_socket_set_cid(s, cid) != 0) return kOtherError;
    if (server.connect(s) != 0) return outcome_of_send(m2mb_socket_errno());
    Outcome outcome = kOtherError;
    std::array<Request, kAttempts> requests;
    for (std::size_t attempt = 0; attempt < kAttempts && outcome != kDone; ++attempt) {
        const Packet& packet = (requests[attempt] = make_request()).packet;
        const int sent = m2mb_socket_bsd_send(s, packet.data(), packet.size(), 0);
        if (sent < 0) return outcome_of_send(m2mb_socket_errno());
        if (sent != sizeof(Packet)) return kSentShort;
        outcome = await_answer(s, std::span(requests).first(attempt + 1), wait_ms, time);
        wait_ms = 2 * std::min(wait_ms, kLongestRetryWaitMs / 2);
    }
    return outcome;
}

}  // namespace

M2MB_NTP_RESULT ask_server(const M2MB_NTP_QUERY_T& query, std::uint8_t cid, M2MB_NTP_TIME_T& time) {
    auto server = find_server(query, M2MB_SOCKET_INET, cid);
    if (!server) server = find_server(query, M2MB_SOCKET_INET6, cid);
    if (!server) return M2MB_NTP_UNKNOWN_SERVER;
    const Outcome outcome = exchange(*server, cid, query.timeout_ms, time);
    if (outcome == kDone) return M2MB_NTP_OK;
    TRACE(ERROR, "no time from %s: error %d", query.server, outcome);
    sock::note_silence(server->address());
    return outcome == kTimedOut ? M2MB_NTP_TIMEOUT : M2MB_NTP_FAILED;
}

}  // namespace ntp
