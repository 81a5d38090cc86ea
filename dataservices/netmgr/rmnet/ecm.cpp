// The Ethernet of the USB cable.
#include <cstdio>

#include "dataservices/netmgr/rmnet/driver.h"
#include "dataservices/netmgr/rmnet/rmnet.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/port/shares.h"

namespace {

net_if* ecm;
net::MacAddress own_address;
net::EcmReceiveDone receive_done;
net::EcmTransmit transmit;

bool is_for_many(const net::EthernetHeader& frame) { return (frame.destination[0] & 1) != 0; }

// A bridge also brings what is for somebody whom it doesn't know. Routed on, that would arrive
// twice. IPv6 is for the mobile network's router, which tells the hosts an address of its own.
bool is_for_another(const net::EthernetHeader& frame) {
    return frame.type == net::kTypeIpv4 && !is_for_many(frame) && frame.destination != own_address;
}

bool is_for_the_network(const net::EthernetHeader& frame, ByteReader packet) {
    if (is_for_many(frame) || frame.type == net::kTypeArp) return false;
    net::Ip4Header ip;
    return frame.type != net::kTypeIpv4 || !ip.read(packet) ||
           (ip.destination & ecm->mask) != ecm->network;
}

// What a host sends faster than the network takes it leaves large buffers, and places on the way to
// the modem, to the module's own connections, and to what hosts have for the module itself. When
// those hold the others, a few of the host's packets still pass.
net_pkt* take_in(std::span<const std::uint8_t> frame, bool goes_on) {
    net::Packet packet(net::make_packet(0, frame));
    const bool is_large = packet != nullptr && packet->buffer_size == pk_largest_size();
    const std::uint32_t left = goes_on ? net::left_by::kHost : net::left_by::kToModule;
    const bool takes_spare = (is_large && pk_free_count() < left) ||
                             (goes_on && net::packets_under_way > net::under_way::kMostForHost);
    const std::uint32_t own = net::under_way_of[kPacketForwarded >> kPacketSenderShift];
    return takes_spare && own > net::under_way::kFewOfTheHost ? nullptr : packet.release();
}

// The frame keeps its header until `pktdemux`, which needs the destination for its counters.
void queue_frame(std::span<const std::uint8_t> frame) {
    ByteReader in(frame);
    net::EthernetHeader header;
    const bool fits = header.read(in) && in.left() != 0 && frame.size() <= pk_largest_size();
    if (fits && is_for_another(header)) return;
    net_pkt* packet = fits ? take_in(frame, is_for_the_network(header, in)) : nullptr;
    if (packet == nullptr) {
        ++(fits ? ecm->mib.ifInDiscards : ecm->mib.ifInErrors);
        return;
    }
    packet->iface = ecm;
    packet->type = header.type;
    net::queue_received(packet);
}

void on_received(void* frame, std::uint32_t length) {
    if (frame != nullptr) queue_frame({static_cast<const std::uint8_t*>(frame), length});
    if (receive_done != nullptr) receive_done(frame);
}

void on_transmitted(void* packet) { pk_free(static_cast<net_pkt*>(packet)); }

// The module gets its own address just after the first host has come. One that asks for it sooner
// would keep the null address of the answer for minutes: unanswered, it asks again.
int ecm_transmit(net_pkt* packet) {
    const bool has_address = own_address != net::MacAddress{};
    if (transmit == nullptr || !has_address) return net::drop(packet, net::kOk);
    net::EthernetHeader header;
    net::read_at(packet, 0, header);
    header.source = own_address;
    net::write_first(packet, header);
    transmit(packet->data, packet, packet->length);
    return net::kOk;
}

}  // namespace

int rmnet_ecm_prepare(int index) {
    ecm = net_if_get_by_index(index);
    std::snprintf(ecm->name, sizeof ecm->name, "ecm%d", index);
    ecm->mib.ifType = net::kEthernet;
    ecm->mib.ifPhysAddress = own_address.data();
    ecm->mib.ifAdminStatus = ecm->mib.ifOperStatus = net::kUp;
    ecm->flags = net::kIfEthernet | net::kIfMulticast | net::kIfMac48;
    ecm->link_header = net::EthernetHeader::kSize;
    ecm->mtu = rmnet::kMtu + ecm->link_header;
    ecm->packet_send = ecm_transmit;
    return rmnet::enable_ipv6(*ecm);
}

int rmnet_ecm_register() {
    if (net::hooks.ecm_register == nullptr) return net::kOk;
    const int done = net::hooks.ecm_register(on_received, &receive_done, &transmit, on_transmitted);
    return done != 0 ? net::kOk : net::kFailed;
}

int rmnet_ecm_set_mac(const net::MacAddress& host) {
    const net::Locked lock;
    net_if* iface = net_if_find_by_name("ecm5");
    if (iface == nullptr) return net::kFailed;
    iface->peer = own_address = host;
    --own_address.back();
    if (iface->ipv6.state == net::kDisabled) iface->ipv6.state = net::kUp;
    return net::form_link_local(*iface) ? net::kOk : net::kFailed;
}
