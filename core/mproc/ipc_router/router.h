// The message router: ports that send each other datagrams, on this processor and on others, and
// the list of who serves what. Sockets on top of it are in `nsocket.h`.
//
// From threads only. A port and its inbox belong to their owner and stay where they are while the
// port is open.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/memory/heap.h"
#include "platform/modem/node/frame.h"

int ipc_router_init();  // start-up row

namespace ipc {

inline constexpr std::uint32_t kMostBytes = 66'000;  // of a datagram
inline constexpr std::uint32_t kAnyInstance = 0xFFFF;

struct Datagram {
    Datagram* next;
    std::uint32_t port;  // that it came to
    Address from;        // port `kControlPort`: a `Notice`
    std::uint32_t size;
    std::uint8_t header[FrameHeader::kSize];  // the router's, for the way to another node

    std::uint8_t* data() { return reinterpret_cast<std::uint8_t*>(this + 1); }
    std::span<std::uint8_t> bytes() { return {data(), size}; }
};
static_assert(sizeof(Datagram) == offsetof(Datagram, header) + FrameHeader::kSize);
using DatagramPtr = heap::Ptr<Datagram>;

DatagramPtr datagram_make(std::uint32_t size);  // null when there is no room

// Where the datagrams of one or more ports wait, in order of arrival.
class Inbox {
  public:
    // `arrived` is called after each arrival, in any thread and without locks held.
    constexpr Inbox(void (*arrived)(void* context), void* context)
        : arrived_(arrived), context_(context) {}

    bool empty() const { return first_ == nullptr; }
    DatagramPtr take();  // null when empty

  private:
    friend class Router;

    static constexpr std::uint32_t kMostWaiting = 256;

    bool put(DatagramPtr& datagram);  // false when too many wait
    void forget(std::uint32_t port);

    void (*const arrived_)(void* context);
    void* const context_;
    Datagram* first_ = nullptr;
    Datagram* last_ = nullptr;
    std::uint32_t count_ = 0;
};

// Closed by its owner before its memory goes.
class Port {
  public:
    constexpr Port() = default;
    Port(const Port&) = delete;
    Port& operator=(const Port&) = delete;

    void open(Inbox& inbox);
    // Withdraws its server, tells the other nodes and drops what waits in the inbox.
    void close();
    bool is_open() const { return number_ != 0; }
    std::uint32_t number() const { return number_; }

    // False when nobody is there, the receiver has too much waiting, or memory is short.
    bool send(Address to, DatagramPtr datagram);
    bool send(Address to, std::span<const std::uint8_t> bytes);

    // One server a port. False when it has one already or the list is full.
    bool announce(Server server);

    // From now on the port gets a notice when a server of this service comes or goes.
    static constexpr std::uint32_t kEverything = 0xFFFFFFFF;   // any server or port
    static constexpr std::uint32_t kClosedPorts = 0xFFFFFFFE;  // only when a port closes
    void watch(std::uint32_t service);

    // An empty datagram comes when that port closes or withdraws its server.
    void follow(Address peer);

  private:
    friend class Router;

    Port* next_ = nullptr;
    std::uint32_t number_ = 0;
    Inbox* inbox_ = nullptr;
    bool watches_ = false;
    std::uint32_t watched_ = 0;
    Address peer_;
};

// For one that has only the number of the sending port.
bool send(std::uint32_t port, Address to, DatagramPtr datagram);

struct ServerRecord {
    Server server;
    Address address;
};

// How many servers of the service there are; as many as fit are put into `out`, oldest first.
std::uint32_t find_servers(std::uint32_t service, std::uint32_t instance,
                           std::span<ServerRecord> out);

}  // namespace ipc
