/*
 * Joins a USB host to the modem in two ways. Packets from the control channel lose their header in
 * take() and go to the service they name, through a HostClient made at the first message of each
 * pair of service and client; what the service delivers returns under the same header. Ethernet
 * frames pass between a mux channel and a UserNetwork, which exists from the first opening on.
 */
#include "platform/modem/data/usb.h"

#include "platform/bytes/bytes.h"
#include "platform/log/log.h"

namespace modem {
namespace {

constexpr std::size_t kLongestMessage = 16384;

struct HostHeader {
    static constexpr std::size_t kSize = 6;
    static constexpr std::uint8_t kMark = 1;

    std::uint8_t service = 0;
    std::uint8_t client = 0;

    void write(ByteWriter& out, std::size_t message) const {
        out.u8(kMark);
        // Five header bytes stand behind the mark, so a message of 10 bytes gives 15.
        out.le16(static_cast<std::uint16_t>(kSize - 1 + message));
        out.u8(0);
        out.u8(service);
        out.u8(client);
    }
    bool read(ByteReader& in) {
        const bool marked = in.u8() == kMark;
        in.skip(3);  // a packet tells its length itself
        service = in.u8();
        client = in.u8();
        return in.ok() && marked;
    }
};

}  // namespace

class UsbControl::HostClient : public Client {
  public:
    HostClient(ChannelEnd& end, HostHeader header, Service& service)
        : end_(end), header_(header), service_(service) {
        service_.attach(*this);
    }
    ~HostClient() override { service_.detach(*this); }

    void request(std::span<const std::uint8_t> message) { service_.request(*this, message); }

  private:
    void deliver(std::span<const std::uint8_t> message) override {
        // Header and message go out in one write; when that takes nothing, the message is dropped
        // with a line in the log.
        Bytes packet(HostHeader::kSize + message.size());
        ByteWriter out{std::span(packet)};
        header_.write(out, message.size());
        out.bytes(message);
        if (end_.write(packet) == 0) log_line("modem: the USB host does not read its messages");
    }

    ChannelEnd& end_;
    const HostHeader header_;
    Service& service_;
};

UsbControl::UsbControl() : end_(channel(kControlChannel).modem) {
    end_.attach([](void* control) { static_cast<UsbControl*>(control)->receive(); }, this);
    end_.drive(kDtr, true);
    receive();  // what has come before
}

UsbControl::~UsbControl() { end_.detach(); }

void UsbControl::receive() {
    // With the host gone its clients go too, and each destructor detaches from its service; a host
    // that returns starts with new ones.
    if (!end_.other_attached()) return clients_.clear();
    Bytes packet(kLongestMessage);
    while (const std::size_t size = end_.read(packet)) take({packet.data(), size});
}

void UsbControl::take(std::span<const std::uint8_t> packet) {
    ByteReader in(packet);
    HostHeader header;
    if (!header.read(in)) return;
    Service* service = find_service(header.service);
    if (service == nullptr || !service->is_up()) return;
    auto& client = clients_[{header.service, header.client}];
    if (client == nullptr) client = std::make_unique<HostClient>(end_, header, *service);
    client->request(in.rest());
}

void UsbNetwork::opened() {
    // Opening again replaces the network, and the old one's connections end with it.
    network_.emplace(kUsbSubnet, true,
                     [this](std::span<const std::uint8_t> frame) { send(frame); });
}

void UsbNetwork::received(std::span<const std::uint8_t> frame) {
    // Frames that come before the first opening are dropped.
    if (network_) network_->send(frame);
}

}  // namespace modem
