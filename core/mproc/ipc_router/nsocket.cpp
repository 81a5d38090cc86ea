/*
 * Puts numbered sockets on top of the router's ports: a socket is an index into a fixed table
 * whose entries pair a port with an inbox. Sending resolves an address and hands the bytes to the
 * port; receiving and polling test a condition and sleep until it holds or time runs out. Sleepers
 * stand in one list under the router's mutex. A datagram's arrival or a closed socket wakes them
 * all, and each then tests its own condition again.
 */
#include "core/mproc/ipc_router/nsocket.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "core/mproc/ipc_router/internal.h"

namespace {

constexpr int kError = -1;

// A thread that waits for sockets to become readable.
class Waiter {
  public:
    Waiter();
    ~Waiter();
    // May return although nothing has changed for this thread, so the caller tests its condition
    // after each return.
    void wait(std::uint64_t counts) {
        kron_signal_wait_timed(&signal_, 1, kSignalClear, nullptr, counts);
    }

    static void wake_all();

  private:
    kron_signal_t signal_;
    Waiter* next_;
};

struct Socket {
    bool used = false;
    ipc::Port port;
    // The callback needs no context: it does not say which socket has got something, it wakes
    // every waiter.
    ipc::Inbox inbox{[](void*) { Waiter::wake_all(); }, nullptr};
    std::uint32_t timeout_ms = 0;
    ipc::Address peer;
};

constinit std::array<Socket, 32> sockets;
Waiter* waiters;

Waiter::Waiter() {
    // Must be ready before the waiter is in the list, since another thread may set it from then
    // on.
    kron_signal_init(&signal_);
    const Lock lock(ipc::router_mutex());
    next_ = waiters;
    waiters = this;
}

Waiter::~Waiter() {
    {
        // Out of the list before the signal is destroyed, so wake_all() cannot set a dead one.
        const Lock lock(ipc::router_mutex());
        Waiter** at = &waiters;
        while (*at != this) at = &(*at)->next_;
        *at = next_;
    }
    kron_signal_destroy(&signal_);
}

void Waiter::wake_all() {
    const Lock lock(ipc::router_mutex());
    for (Waiter* waiter = waiters; waiter != nullptr; waiter = waiter->next_) {
        kron_signal_set(&waiter->signal_, 1);
    }
}

Socket* find(int socket) {
    // A negative number turns into a huge one, -1 into 0xFFFFFFFF, and fails the same bound as one
    // that is too large.
    const auto index = static_cast<std::uint32_t>(socket);
    return index < sockets.size() && sockets[index].used ? &sockets[index] : nullptr;
}

// Waits until `ready` says so. False when the time (0xFFFFFFFF: none) is over.
template <class Ready>
bool wait_until(std::uint32_t timeout_ms, const Ready& ready) {
    if (ready()) return true;
    if (timeout_ms == 0) return false;
    // In the list before the condition is tested again. A datagram that came after the first test
    // would otherwise wake nobody, and this thread would sleep on.
    Waiter waiter;
    const std::uint64_t deadline = kron_sysclock_get_ticks() + timeout_ms * kKronCountsPerMs;
    for (;;) {
        if (ready()) return true;
        std::uint64_t left = kKronForever;
        if (timeout_ms != 0xFFFFFFFF) {
            const std::uint64_t now = kron_sysclock_get_ticks();
            if (now >= deadline) return false;
            // At least one tick, however little is left, so the last stretch is a real sleep and
            // not a row of very short ones.
            left = std::max<std::uint64_t>(deadline - now, kernel::kCountsPerTick);
        }
        waiter.wait(left);
    }
}

bool resolve(const ipc_socket_address* address, std::uint32_t length, ipc::Address* out) {
    if (address == nullptr || length != sizeof *address || address->family != kFamilyIpc) {
        return false;
    }
    // Taken as it is; whether such a port exists shows when something is sent.
    if (address->kind == kIpcPort) {
        *out = {address->node, address->port};
        return true;
    }
    // A service stands for the first server found at this moment. `out` stays untouched when there
    // is none.
    ipc::ServerRecord server;
    if (address->kind != kIpcService ||
        ipc::find_servers(address->service, address->instance, {&server, 1}) == 0) {
        return false;
    }
    *out = server.address;
    return true;
}

int send(Socket& socket, ipc::Address to, const void* data, std::uint32_t length) {
    // An empty datagram is the sign that a peer has gone, so nobody may send one.
    if (data == nullptr || length == 0) return kError;
    const std::span bytes(static_cast<const std::uint8_t*>(data), length);
    return socket.port.send(to, bytes) ? static_cast<int>(length) : kError;
}

}  // namespace

int nsocket(int family, int type) {
    if (family != kFamilyIpc || type != kSocketDatagram) return kError;
    Socket* free = nullptr;
    {
        // Finding and claiming are one step under the mutex, or two threads could get the same
        // entry.
        const Lock lock(ipc::router_mutex());
        free =
            std::find_if(sockets.begin(), sockets.end(), [](const Socket& s) { return !s.used; });
        if (free == sockets.end()) return kError;
        free->used = true;
    }
    // The entry may have served an earlier socket, whose timeout and peer must not carry over.
    free->timeout_ms = 0;
    free->peer = {};
    free->port.open(free->inbox);
    return static_cast<int>(free - sockets.begin());
}

int nsetsockopt(int socket, int level, int option, const void* value, std::uint32_t length) {
    Socket* found = find(socket);
    if (found == nullptr) return kError;
    // Comes before the check of the value because this option has none.
    if (level == kRouterLevel && option == kRouterControl) {
        found->port.watch(ipc::Port::kEverything);
        return 0;
    }
    std::uint32_t word = 0;
    if (value == nullptr || length != sizeof word) return kError;
    std::memcpy(&word, value, sizeof word);
    if (level == kRouterLevel && option == kRouterControlService) {
        found->port.watch(word);
        return 0;
    }
    if (level == kSocketLevel && option == kSocketReceiveTimeout) {
        found->timeout_ms = word;
        return 0;
    }
    return kError;
}

int ngetaddrinfo(std::uint32_t service, std::uint32_t instance, ipc_socket_address* out) {
    ipc::ServerRecord server;
    const std::uint32_t count = ipc::find_servers(service, instance, {&server, 1});
    if (count != 0 && out != nullptr) {
        *out = {kFamilyIpc,
                kIpcPort,
                server.server.service,
                server.server.instance,
                server.address.node,
                server.address.port,
                {}};
    }
    return static_cast<int>(count);
}

int nconnect(int socket, const ipc_socket_address* address, std::uint32_t length) {
    Socket* found = find(socket);
    // Writes the peer only on success, so a failed call leaves an earlier connection in place.
    if (found == nullptr || !resolve(address, length, &found->peer)) return kError;
    // The socket's own copy of the peer is for nsend(); the port's copy is what gets the socket
    // told when that peer goes.
    found->port.follow(found->peer);
    return 0;
}

int nbind(int socket, const ipc_socket_address* name, std::uint32_t length) {
    Socket* found = find(socket);
    if (found == nullptr || name == nullptr || length != sizeof *name ||
        name->family != kFamilyIpc || name->kind != kIpcService) {
        return kError;
    }
    return found->port.announce({name->service, name->instance}) ? 0 : kError;
}

int nsend(int socket, const void* data, std::uint32_t length, int) {
    Socket* found = find(socket);
    return found == nullptr ? kError : send(*found, found->peer, data, length);
}

int nsendto(int socket, const void* data, std::uint32_t length, int,
            const ipc_socket_address* address, std::uint32_t address_length) {
    Socket* found = find(socket);
    ipc::Address to;
    // Looks a service up anew for each datagram, unlike a connected socket, which stays with the
    // port it found.
    if (found == nullptr || !resolve(address, address_length, &to)) return kError;
    return send(*found, to, data, length);
}

int nrecv(int socket, void* buffer, std::uint32_t size, int flags) {
    return nrecvfrom(socket, buffer, size, flags, nullptr, nullptr);
}

int nrecvfrom(int socket, void* buffer, std::uint32_t size, int flags, ipc_socket_address* from,
              std::uint32_t* address_length) {
    Socket* found = find(socket);
    if (found == nullptr || (buffer == nullptr && size != 0)) return kError;
    if (from != nullptr && (address_length == nullptr || *address_length < sizeof *from)) {
        return kError;
    }
    ipc::DatagramPtr datagram;
    // The test itself takes the datagram, and a true result ends the wait, so no second one is
    // taken. It is also true once the socket is closed, which frees a blocked reader; with no
    // datagram in hand the call then fails.
    const auto taken = [&] {
        datagram = found->inbox.take();
        return datagram != nullptr || !found->used;
    };
    // The flag wins over the option. A stored 0 becomes "no limit", and 5000 stays 5000 ms.
    const std::uint32_t timeout_ms = (flags & kReceiveNoWait) != 0 ? 0
                                     : found->timeout_ms == 0      ? 0xFFFFFFFF
                                                                   : found->timeout_ms;
    if (!wait_until(timeout_ms, taken) || datagram == nullptr) return kError;

    // With room for 2 and a datagram of 5 this is 2. It is 0 for the empty datagram of a lost
    // peer, which is a result and not an error.
    const std::uint32_t count = std::min(size, datagram->size);
    if (count != 0) std::memcpy(buffer, datagram->data(), count);
    if (from != nullptr) {
        *from = {kFamilyIpc, kIpcPort, 0, 0, datagram->from.node, datagram->from.port, {}};
        *address_length = sizeof *from;
    }
    return static_cast<int>(count);
}

int npoll(ipc_poll_entry* entries, std::uint32_t count, int timeout_ms) {
    if (entries == nullptr && count != 0) return kError;
    const std::span polled(entries, count);
    for (const ipc_poll_entry& entry : polled) {
        if (find(entry.socket) == nullptr) return kError;
    }
    int ready = 0;
    // A timeout of -1 becomes 0xFFFFFFFF, which waits without limit.
    wait_until(static_cast<std::uint32_t>(timeout_ms), [&] {
        // The test runs again after each wake-up, so the count starts over.
        ready = 0;
        for (ipc_poll_entry& entry : polled) {
            const Socket* socket = find(entry.socket);
            // A socket closed during the wait counts as ready, so its poller returns instead of
            // sleeping on.
            entry.ready = socket == nullptr || !socket->inbox.empty() ? 1 : 0;
            ready += static_cast<int>(entry.ready);
        }
        return ready != 0;
    });
    return ready;
}

int nclose(int socket) {
    Socket* found = find(socket);
    if (found == nullptr) return kError;
    // The port goes first: it must be closed before nsocket() can hand the entry out again. Waking
    // comes last, so that blocked readers see `used` already false.
    found->port.close();
    found->used = false;
    Waiter::wake_all();
    return 0;
}
