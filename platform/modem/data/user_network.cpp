#include "platform/modem/data/user_network.h"

#include <signal.h>
#include <slirp/libslirp.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/log/log.h"

namespace modem {
namespace {

constexpr std::uint32_t kNothingToDo = UINT32_MAX;
// What the library answers while it has no connection. One that is over has no file any more, but
// ends only with time; until then it would pass over the next from the same port.
constexpr std::uint32_t kWithoutConnectionMs = 1000;
// The library reads one datagram of each socket in a turn. A flood must leave time for threads.
constexpr int kMostTurns = 64;
// To look at so many sockets takes long, and is an interrupt. So it is no longer done whenever one
// of them is ready, but after a pause that leaves threads as much time.
constexpr std::size_t kManyFiles = 100;
constexpr std::uint64_t kShortestPause = 5 * Timer::kCountsPerMs;

in_addr to_host(const Ipv4Address& address) {
    in_addr host;
    std::memcpy(&host, address.data(), address.size());
    return host;
}
in6_addr to_host(const Ipv6Address& address) {
    in6_addr host;
    std::memcpy(&host, address.data(), address.size());
    return host;
}

std::int64_t now_ns() {
    return static_cast<std::int64_t>(hw::clock_now() / 12 * 625 + hw::clock_now() % 12 * 625 / 12);
}

// The library counts its milliseconds in 32 bits. In the last minutes of a round it would take a
// new datagram socket, whose time ends in the next one, for expired. So it never sees them: this is
// how far its clock is ahead.
std::int64_t ahead_ms() {
    constexpr std::int64_t kRound = std::int64_t{1} << 32, kLeftOut = 5 * 60 * 1000;
    return now_ns() / 1'000'000 / (kRound - kLeftOut) * kLeftOut;
}

constexpr struct {
    int library;
    short host;
} kEvents[] = {
    {SLIRP_POLL_IN, POLLIN},   {SLIRP_POLL_OUT, POLLOUT}, {SLIRP_POLL_PRI, POLLPRI},
    {SLIRP_POLL_ERR, POLLERR}, {SLIRP_POLL_HUP, POLLHUP},
};

// The library opens a file for each flow, and a tethered host may have thousands. The module's own
// files must not lack them.
void allow_many_files() {
    rlimit files;
    if (::getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
}

}  // namespace

struct UserNetwork::Callbacks {
    static UserNetwork& from(void* network) { return *static_cast<UserNetwork*>(network); }

    static ssize_t send_packet(const void* frame, std::size_t size, void* network) {
        from(network).output_({static_cast<const std::uint8_t*>(frame), size});
        return static_cast<ssize_t>(size);
    }
    static void guest_error(const char* message, void*) { log_line("modem: %s", message); }
    static std::int64_t clock(void*) { return now_ns() + ahead_ms() * 1'000'000; }

    static void* timer_new(SlirpTimerId id, void* argument, void* network) {
        return new Timer(
            [id, argument, network] { slirp_handle_timer(from(network).slirp_, id, argument); });
    }
    static void timer_free(void* timer, void*) { delete static_cast<Timer*>(timer); }
    static void timer_mod(void* timer, std::int64_t ms, void*) {
        const auto due = static_cast<std::uint64_t>(ms - ahead_ms()) * Timer::kCountsPerMs;
        static_cast<Timer*>(timer)->start_at(due);
    }

    // `look_for_files` learns them all. The library asks for the errors of its datagrams with the
    // address of who reported them, which QEMU writes to a wrong place in a 32-bit program's
    // memory. Without them a datagram to a closed port is lost in silence, as behind many a
    // firewall.
    static void watch_file(int file, void*) {
        const int off = 0;
        ::setsockopt(file, SOL_IP, IP_RECVERR, &off, sizeof off);
        ::setsockopt(file, SOL_IPV6, IPV6_RECVERR, &off, sizeof off);
        hw::announce_input(file);
    }
    static void forget_file(int, void*) {}
    static void notify(void* network) { from(network).serve_soon(); }

    static int add_file(int file, int events, void* network) {
        auto& files = from(network).files_;
        pollfd entry{file, 0, 0};
        for (const auto& event : kEvents) {
            if ((events & event.library) != 0) entry.events |= event.host;
        }
        files.push_back(entry);
        return static_cast<int>(files.size() - 1);
    }
    static int events_of(int index, void* network) {
        const short happened = from(network).files_.at(static_cast<std::size_t>(index)).revents;
        int events = 0;
        for (const auto& event : kEvents) {
            if ((happened & event.host) != 0) events |= event.library;
        }
        return events;
    }
};

UserNetwork::UserNetwork(Subnet subnet, bool dhcp, Output output)
    : subnet_(subnet), output_(std::move(output)) {
    static constexpr SlirpCb kCallbacks{
        .send_packet = Callbacks::send_packet,
        .guest_error = Callbacks::guest_error,
        .clock_get_ns = Callbacks::clock,
        .timer_new = nullptr,
        .timer_free = Callbacks::timer_free,
        .timer_mod = Callbacks::timer_mod,
        .register_poll_fd = Callbacks::watch_file,
        .unregister_poll_fd = Callbacks::forget_file,
        .notify = Callbacks::notify,
        .init_completed = nullptr,
        .timer_new_opaque = Callbacks::timer_new,
    };
    SlirpConfig config{};
    config.version = 4;
    config.in_enabled = true;
    config.vnetwork = to_host(subnet.ipv4(0));
    config.vnetmask = to_host(Ipv4Address{255, 255, 255, 0});
    config.vhost = to_host(subnet.ipv4(kGatewayHost));
    config.vnameserver = to_host(subnet.ipv4(subnet.name_server()));
    config.vdhcp_start = to_host(subnet.module4());
    config.disable_dhcp = !dhcp;
    config.in6_enabled = true;
    config.vprefix_addr6 = to_host(subnet.ipv6(0));
    config.vprefix_len = kPrefixLength6;
    config.vhost6 = to_host(subnet.ipv6(kGatewayHost));
    config.vnameserver6 = to_host(subnet.ipv6(subnet.name_server()));
    allow_many_files();
    slirp_ = slirp_new(&config, &kCallbacks, this);
    ::signal(SIGPIPE, SIG_IGN);  // a write to a closed connection tells it too
}

UserNetwork::~UserNetwork() {
    files_.clear();
    watch_files();
    slirp_cleanup(slirp_);
}

void UserNetwork::send(std::span<const std::uint8_t> frame) {
    arrived_.emplace_back(frame.begin(), frame.end());
    serve_soon();
}

void UserNetwork::forward(const Forward& forward) {
    const int failed = slirp_add_hostfwd(slirp_, forward.udp, in_addr{htonl(INADDR_LOOPBACK)},
                                         forward.host, to_host(subnet_.module4()), forward.module);
    if (failed != 0) log_line("modem: port %u of this computer is taken", forward.host);
    serve_soon();
}

// Frames go in with every turn: what the library has read waits for our answer to its ARP request.
bool UserNetwork::take_turn() {
    // The library reads the clock only in this call. After minutes without it, a new UDP flow would
    // be born expired, and its first answer lost.
    if (files_.empty()) slirp_pollfds_poll(slirp_, true, Callbacks::events_of, this);
    for (const auto& frame : std::exchange(arrived_, {})) {
        slirp_input(slirp_, frame.data(), static_cast<int>(frame.size()));
    }
    look_for_files();
    const int ready = ::poll(files_.data(), files_.size(), 0);
    slirp_pollfds_poll(slirp_, ready < 0, Callbacks::events_of, this);
    return ready > 0;
}

void UserNetwork::serve_soon() {
    if (files_.size() < kManyFiles) work_.start(0);
}

void UserNetwork::serve() {
    const std::uint64_t began = hw::clock_now();
    for (int turn = 0; turn < kMostTurns; ++turn) {
        if (!take_turn()) break;
    }
    const std::uint32_t ms = look_for_files();
    watch_files();
    const std::uint64_t now = hw::clock_now();
    if (files_.size() >= kManyFiles) {
        work_.start_at(now + std::max(now - began, kShortestPause));
    } else if (!arrived_.empty()) {
        work_.start(0);
    } else if (!files_.empty() || ms < kWithoutConnectionMs) {
        work_.start(ms);  // connections have times of their own
    }
}

std::uint32_t UserNetwork::look_for_files() {
    files_.clear();
    std::uint32_t ms = kNothingToDo;
    slirp_pollfds_fill(slirp_, &ms, Callbacks::add_file, this);
    return ms;
}

void UserNetwork::watch_files() {
    const auto ready = [](void* network) { static_cast<UserNetwork*>(network)->serve(); };
    std::map<int, short> wanted;
    if (files_.size() < kManyFiles) {
        for (const pollfd& file : files_) wanted[file.fd] |= file.events & (POLLIN | POLLOUT);
    }
    for (const auto& [file, events] : watched_) {
        const short gone = events & ~(wanted.contains(file) ? wanted[file] : 0);
        if ((gone & POLLIN) != 0) hw::unwatch_input(file);
        if ((gone & POLLOUT) != 0) hw::unwatch_output(file);
    }
    for (const auto& [file, events] : wanted) {
        if ((events & POLLIN) != 0) hw::watch_input(file, ready, this);
        if ((events & POLLOUT) != 0) hw::watch_output(file, ready, this);
    }
    watched_ = std::move(wanted);
}

}  // namespace modem
