// What the nodes of the message router send each other: frames of {source node, source port, target
// node, target port} and a datagram, or a notice when the target is the control port. All words are
// little-endian.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/bytes/bytes.h"

namespace ipc {

inline constexpr std::uint32_t kFirmwareNode = 1;
inline constexpr std::uint32_t kModemNode = 2;
inline constexpr std::uint32_t kControlPort = 0xFFFFFFFE;

struct Address {
    std::uint32_t node = 0;
    std::uint32_t port = 0;

    bool operator==(const Address&) const = default;
};

struct Server {
    std::uint32_t service = 0;
    std::uint32_t instance = 0;

    bool operator==(const Server&) const = default;
};

struct FrameHeader {
    static constexpr std::size_t kSize = 16;

    Address source;
    Address target;

    void write(ByteWriter& out) const {
        for (const Address& address : {source, target}) {
            out.le32(address.node);
            out.le32(address.port);
        }
    }
    bool read(ByteReader& in) {
        for (Address* address : {&source, &target}) {
            address->node = in.le32();
            address->port = in.le32();
        }
        return in.ok();
    }
};

enum class Event : std::uint32_t {
    kHello = 0,  // the sender has started and knows no server yet
    kServerUp = 1,
    kServerDown = 2,
    kPortClosed = 3,
};

struct Notice {
    static constexpr std::size_t kSize = 20;

    Event event = Event::kHello;
    Server server;
    Address address;

    void write(ByteWriter& out) const {
        out.le32(static_cast<std::uint32_t>(event));
        out.le32(server.service);
        out.le32(server.instance);
        out.le32(address.node);
        out.le32(address.port);
    }
    bool read(ByteReader& in) {
        event = static_cast<Event>(in.le32());
        server.service = in.le32();
        server.instance = in.le32();
        address.node = in.le32();
        address.port = in.le32();
        return in.ok() && event <= Event::kPortClosed;
    }
};

}  // namespace ipc
