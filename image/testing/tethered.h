// A host on the USB network cable that writes its own frames, so its time can be virtual.
#pragma once

#include "dataservices/mobileap/dhcp/testing.h"
#include "dataservices/netservice/start/testing_transport.h"
#include "image/testing/scripted.h"
#include "platform/usb/testing.h"

namespace testing_image {

// Plays the computer at the far end of the cable, with raw frames in place of a network stack.
// come() plugs in, watches the plug for input and broadcasts a DHCP message; ask() does so first
// if needed, then sends a datagram and a name query. hear() answers ARP requests for the host's
// address and counts the replies. plug_ is empty while the cable is out, and send() may be called
// only while it is set.
class Tethered {
  public:
    Tethered(std::filesystem::path usb, std::uint16_t port) : usb_(std::move(usb)), port_(port) {}
    ~Tethered() { leave(); }

    void come() {
        if (plug_) return;
        plug_.emplace(usb_);
        if (!plug_->is_in()) return plug_.reset();  // nobody holds the other end yet
        hw::watch_input(
            plug_->file(), [](void* self) { static_cast<Tethered*>(self)->hear(); }, this);
        send(testing_net::udp4({0, 68}, {net::kBroadcast, 67}, testing_net::dhcp_message(1)));
    }
    void leave() {
        if (!plug_) return;
        // The watch must end before the plug closes its file.
        hw::unwatch_input(plug_->file());
        plug_.reset();
    }
    // Sends a datagram to the computer's port, and asks the module for a new name.
    void ask() {
        using namespace testing_net;
        come();
        if (!plug_) return;
        send(udp4({kHost, kEchoPort}, {kComputer, port_}));
        char name[7];
        // The count has at most five digits, so with the letter and the final zero it fits 7
        // bytes. The third query asks for h00003.test.
        std::snprintf(name, sizeof name, "h%05u", ++asked_);
        send(udp4({kHost, kNamePort}, {kModuleOnCable, 53},
                  join(be16(asked_), be16(0x100), be16(1), Bytes(6), text("\x6"), text(name),
                       text("\4test"), Bytes{0}, be32(0x10001))));
    }

    int echoes = 0, names = 0;  // that have come

  private:
    static constexpr std::uint16_t kEchoPort = 4000, kNamePort = 4001;
    static constexpr ip_addr kComputer = net::ipv4(10, 0, 0, 2);

    void send(const testing_net::Bytes& packet, std::uint16_t type = net::kTypeIpv4) const {
        plug_->send(testing_net::frame(net::kLinkBroadcast, testing_net::kHostMac, type, packet));
    }
    void hear() {
        using namespace testing_net;
        while (const auto frame = plug_->next()) {
            const Bytes type = part(*frame, 12, 2), packet = part(*frame, 14);
            if (type == be16(net::kTypeArp)) {
                if (part(packet, 6, 2) != be16(1) || part(packet, 24, 4) != bytes_of(kHost))
                    continue;
                send(join(part(packet, 0, 6), be16(2), kHostMac, bytes_of(kHost),
                          part(packet, 8, 10)),
                     net::kTypeArp);
            } else {
                // Assumes an IP header of 20 bytes: the destination port is at 20 + 2, and the DNS
                // answer count at 28 + 6.
                const Bytes port = part(packet, 22, 2);
                echoes += part(packet, 12, 4) == bytes_of(kComputer) && port == be16(kEchoPort);
                names += port == be16(kNamePort) && part(packet, 34, 2) == be16(1);  // one answer
            }
        }
    }

    const std::filesystem::path usb_;
    const std::uint16_t port_;
    std::optional<testing_usb::Plug> plug_;
    std::uint16_t asked_ = 0;
};

}  // namespace testing_image
