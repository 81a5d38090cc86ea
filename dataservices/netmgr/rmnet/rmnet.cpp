// The links to the modem and the loopback: IP packets behind a header that names their link.
#include "dataservices/netmgr/rmnet/rmnet.h"

#include <algorithm>
#include <cstdio>

#include "core/mproc/bam_dmux/bam_dmux.h"
#include "dataservices/netmgr/rmnet/driver.h"
#include "dataservices/netservice/port/port.h"
#include "platform/modem/mux/packet.h"

namespace {

constexpr std::uint32_t kChannel = 0;
constexpr std::uint32_t kHeaderSize = mux::LinkHeader::kSize;
// A link's mux id is its interface index plus one, which keeps 0 invalid; the loopback has the
// highest.
constexpr std::uint8_t kLastMuxId = net::kLoopbackIndex + 1;
constexpr int kNoData = -3;
// The header and the headroom are written in place before the packet's data, so the room left
// there must hold both.
static_assert(kHeaderSize + kBamDmuxHeadroom <= kPacketLinkRoom);

bam_dmux_handle channel;

// Pads the packet to whole words and puts the header in front.
void encapsulate(net_pkt* packet) {
    // The unsigned negation gives the distance to the next multiple of four: 29 bytes need 3, 32
    // need 0.
    const std::uint32_t padding = -packet->length % 4;
    std::fill_n(packet->data + packet->length, padding, 0);
    packet->length += padding;
    const int index = packet->iface->index();
    // Logged before the header goes in front, so that the record starts with the IP header. The
    // padding is logged too.
    rmnet::log_packet(rmnet::Direction::kSent, index, packet->bytes());

    ByteWriter out(packet->data - kHeaderSize, kHeaderSize);
    // The length in the header includes the padding: 29 bytes are announced as 32, of which 3 are
    // padding.
    mux::LinkHeader{static_cast<std::uint8_t>(padding), static_cast<std::uint8_t>(index + 1),
                    static_cast<std::uint16_t>(packet->length)}
        .write(out);
    packet->data -= kHeaderSize;
    packet->total_length = packet->length += kHeaderSize;
}

// Sets the packet's type, and says how long its IP header claims it to be.
std::uint32_t classify(net_pkt* packet) {
    ByteReader in(packet->bytes());
    const unsigned version = in.u8() >> 4;
    in.skip(1);
    const std::uint32_t total_length = in.be16();
    // Offset 2 holds IPv4's total length and offset 4 IPv6's payload length, which leaves out the
    // fixed header of 40 bytes that is added below.
    const std::uint32_t payload_length = in.be16();
    if (version == 4) packet->type = net::kTypeIpv4;
    if (version == 6) packet->type = net::kTypeIpv6;
    return version == 6 ? payload_length + net::Ip6Header::kSize
                        : (version == 4 ? total_length : packet->length);
}

void receive(std::span<const std::uint8_t> frame) {
    // The first test also keeps the subtraction in the second from wrapping.
    if (frame.size() <= kHeaderSize || frame.size() - kHeaderSize > pk_largest_size()) return;
    ByteReader in(frame);
    mux::LinkHeader header;
    header.read(in);
    const std::uint8_t mux_id = header.mux_id;
    if (mux_id < 1 || mux_id > kLastMuxId) return;

    net_pkt* packet = net::make_packet(0, in.rest());
    net_if* iface = net_if_get_by_index(mux_id - 1);
    if (packet == nullptr) {
        ++iface->mib.ifInDiscards;
        return;
    }
    packet->iface = iface;
    // Has to come before `queue_received`, because `classify` sets the type. The smaller length
    // leaves the peer's padding out of the log, and keeps `first` inside the packet when the IP
    // header claims more than has come.
    const std::uint32_t logged = std::min(classify(packet), packet->length);
    rmnet::log_packet(rmnet::Direction::kReceived, mux_id - 1, packet->bytes().first(logged));
    net::queue_received(packet);
}

// The sender's bits in `flags` choose the counter, so they must not change between the two calls
// for one packet.
void count_under_way(const net_pkt* packet, int change) {
    net::packets_under_way += change;
    net::under_way_of[packet->flags >> kPacketSenderShift] += change;
}

int rmnet_transmit(net_pkt* packet) {
    if (packet->data == nullptr) return net::drop(packet, kNoData);
    encapsulate(packet);
    std::uint8_t* headroom = packet->data - kBamDmuxHeadroom;
    ByteWriter(headroom, kBamDmuxHeadroom).le32(kBamDmuxHeadroomMark);
    // Counted before the handover, because `on_transmitted` may take the packet off the count and
    // free it from then on. After a success nothing here touches it again.
    count_under_way(packet, 1);
    const int result = bam_dmux_tx(channel, packet, headroom, packet->length);
    if (result == kBamDmuxOk) return result;
    count_under_way(packet, -1);
    MSG(kMsgHigh, "the modem's data channel refuses a packet of interface %d: %d",
        packet->iface->index(), result);
    ++packet->iface->mib.ifOutDiscards;
    // A full multiplexer is reported as `kNoBuffer`, so that a sender can tell it from other
    // refusals and try again.
    return net::drop(packet, result == kBamDmuxFull ? net::kNoBuffer : result);
}

int loopback_transmit(net_pkt* packet) {
    if (packet->data == nullptr) return net::drop(packet, kNoData);
    encapsulate(packet);
    // `receive` makes a packet of its own from these bytes, and the mux id leads it back to this
    // interface, so the one sent can be dropped right after.
    receive(packet->bytes());
    return net::drop(packet, net::kOk);
}

void on_received(bam_dmux_handle from, void*, void* descriptor, void* data, std::uint32_t length) {
    receive({static_cast<const std::uint8_t*>(data), length});
    // The multiplexer gets its buffer back only after `receive` has copied from it, and also when
    // the frame was dropped.
    bam_dmux_rx_done(from, descriptor, 0, data);
}

void on_transmitted(bam_dmux_handle, void* tag) {
    auto* packet = static_cast<net_pkt*>(tag);
    count_under_way(packet, -1);
    pk_free(packet);
}

}  // namespace

int rmnet::enable_ipv6(net_if& iface) {
    iface.flags |= net::kIfIpv6;
    iface.ipv6.mtu = iface.ipv6.link_mtu = kMtu;
    ip6_inaddr* link_local = ip6_if_addr_create(&iface, net::kLinkLocalSlot, {});
    ip6_inaddr* global = ip6_if_addr_create(&iface, net::kGlobalSlot, {});
    if (link_local == nullptr || global == nullptr) return net::kFailed;
    link_local->flags = net::kAddressUsable | net::kAddressLinkLocal;
    global->flags = net::kAddressUsable | net::kAddressPermanent;
    global->prefix_length = 128;
    return kPrepared;
}

int rmnet_prepare(int index) {
    net_if& iface = *net_if_get_by_index(index);
    std::snprintf(iface.name, sizeof iface.name, "rmnet_data%d", index % net::kMostInterfaces);
    iface.mib.ifType = net::kRmnet;
    iface.mib.ifAdminStatus = iface.mib.ifOperStatus = net::kDown;
    iface.flags = net::kIfNoLinkHeader;
    iface.mtu = rmnet::kMtu;
    iface.packet_send = rmnet_transmit;
    return rmnet::enable_ipv6(iface);
}

int rmnet_loopback_prepare(int index) {
    net_if& iface = *net_if_get_by_index(index);
    std::snprintf(iface.name, sizeof iface.name, "lo");
    iface.mib.ifType = net::kSoftwareLoopback;
    iface.mib.ifAdminStatus = iface.mib.ifOperStatus = net::kUp;
    iface.flags =
        net::kIfBuiltInAddresses | net::kIfIpv6 | net::kIfNoLinkHeader | net::kIfMulticast;
    iface.mtu = rmnet::kMtu;
    iface.packet_send = loopback_transmit;
    // No address records are made here, so there is nothing that could run out of memory.
    return rmnet::kPrepared;
}

int rmnet_bam_open() {
    return bam_dmux_open(kChannel, nullptr, 0, nullptr, on_transmitted, on_received, &channel);
}
