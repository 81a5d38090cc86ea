/*
 * Translates between TCP headers as bytes and the Header and Options structures, in both
 * directions. Incoming, read_header copies the longest possible header out of the packet, checks
 * its length and lets read_options pick out the known options. Outgoing, transmit sizes a packet
 * by Options::size, has write_header fill its front, copies the data behind it and adds the
 * checksum last. The size and the writing of options must agree exactly, since the header length
 * on the wire is taken from the space given to the writer.
 */
#include "dataservices/netservice/tcp/segment.h"

#include <algorithm>

#include "dataservices/netservice/tcp/control.h"

namespace tcp {
namespace {

// The first two are single bytes; each other kind is followed by a length that counts the kind and
// itself too.
enum Kind : std::uint8_t {
    kEnd = 0,
    kNothing = 1,
    kSegmentSize = 2,
    kWindowScale = 3,
    kBlocksPermitted = 4,
    kBlocks = 5,
};
constexpr std::uint32_t kOptionHead = 2;  // its kind and length
constexpr std::uint32_t kBlockSize = 8;
constexpr std::uint8_t kLargestShift = 14;
// The offset of the checksum field: ports, two numbers, header length, flags and window stand
// before it.
constexpr std::uint32_t kChecksumAt = 16;

// An option with a value of the wrong size is passed over.
void read_option(std::uint8_t kind, ByteReader value, Options& options) {
    if (kind == kSegmentSize && value.left() == 2) options.segment_size = value.be16();
    if (kind == kWindowScale && value.left() == 1) {
        options.window_shift = std::min(value.u8(), kLargestShift);
    }
    if (kind == kBlocksPermitted && value.left() == 0) options.permits_blocks = true;
    // Each block is two numbers of four bytes; a value that is no multiple of eight is ignored as
    // a whole.
    if (kind != kBlocks || value.left() % kBlockSize != 0) return;
    while (value.left() != 0 && options.block_count < Options::kMostBlocks) {
        options.blocks[options.block_count++] = {{value.be32()}, {value.be32()}};
    }
}

// False when a length leads nowhere; what stands before it counts.
bool read_options(ByteReader in, Options& options) {
    while (in.left() != 0) {
        const std::uint8_t kind = in.u8();
        if (kind == kEnd) break;
        if (kind == kNothing) continue;
        const std::uint8_t length = in.u8();
        // A shorter length would not even cover the two bytes already read, and the subtraction
        // below would wrap.
        if (length < kOptionHead) return false;
        const auto value = in.bytes(length - kOptionHead);
        if (!in.ok()) return false;
        read_option(kind, ByteReader(value), options);
    }
    return true;
}

// Each is filled up in front to a multiple of four bytes.
void begin_option(ByteWriter& out, Kind kind, std::uint32_t value_size) {
    const std::uint32_t length = kOptionHead + value_size;
    // The unsigned negation gives the gap to the next multiple of four: length 4 needs 0 fillers,
    // 3 needs 1, and both 2 and 10 need 2.
    out.fill(kNothing, -length % 4);
    out.u8(kind);
    out.u8(length);
}

void write_options(ByteWriter& out, const Options& options) {
    if (options.segment_size != 0) {
        begin_option(out, kSegmentSize, 2);
        out.be16(options.segment_size);
    }
    if (options.permits_blocks) begin_option(out, kBlocksPermitted, 0);
    if (options.window_shift) {
        begin_option(out, kWindowScale, 1);
        out.u8(*options.window_shift);
    }
    if (options.block_count != 0) begin_option(out, kBlocks, options.block_count * kBlockSize);
    for (const Range& block : std::span(options.blocks).first(options.block_count)) {
        out.be32(block.start.value);
        out.be32(block.end.value);
    }
}

void write_header(ByteWriter out, const Header& header) {
    const std::uint32_t words = out.left() / 4;
    out.be16(header.source.port);
    out.be16(header.destination.port);
    out.be32(header.seq.value);
    out.be32(header.has(kAck) ? header.ack.value : 0);
    // The length in words stands in the upper four bits: 32 bytes are 8 words, so 0x80.
    out.u8(words << 4);
    out.u8(header.flags);
    out.be16(header.window);
    out.be16(0);
    out.be16(header.urgent);
    write_options(out, header.options);
}

std::nullopt_t damaged(std::uint32_t& counter) {
    ++counter;
    ++mib.tcpInErrs;
    return std::nullopt;
}

}  // namespace

std::uint32_t Options::size() const {
    // Without its blocks each option fills one word once it is padded. Segment size, permission
    // and scale together make 12 bytes; a lone option with two blocks makes 4 + 16 = 20.
    const unsigned words =
        (segment_size != 0) + permits_blocks + window_shift.has_value() + (block_count != 0);
    return 4 * words + kBlockSize * block_count;
}

std::optional<Header> read_header(const sock::Arrival& arrival, std::uint32_t* size) {
    std::uint8_t bytes[kLongestHeader];
    const int held = net_pkt_copy_out(arrival.packet, arrival.offset, bytes, sizeof bytes);
    if (held < int{kHeaderSize}) return damaged(stats.too_short);

    ByteReader in(bytes, held);
    Header header{
        {arrival.source, in.be16()}, {arrival.destination, in.be16()}, {in.be32()}, {in.be32()}};
    *size = (in.u8() >> 4) * 4;
    header.flags = in.u8() & (kFin | kSyn | kRst | kPsh | kAck | kUrg);
    header.window = in.be16();
    in.be16();
    header.urgent = in.be16();
    // The length must cover the fixed header and must not reach past the bytes that were there to
    // copy.
    if (*size < kHeaderSize || *size > std::uint32_t(held)) return damaged(stats.bad_offset);
    // Bad options are counted, but the segment stays valid with the options read before the
    // damage.
    if (!read_options(ByteReader(in.bytes(*size - kHeaderSize)), header.options))
        ++stats.bad_options;
    return header;
}

std::optional<int> transmit(const net_sock* so, const Header& header, const mbuf* data,
                            std::uint32_t offset, std::uint32_t length) {
    const sock::Address& from = header.source.address;
    const sock::Address& to = header.destination.address;
    // Nothing leaves from the address of a data call that has ended: a network drops what comes
    // from another one's, and may end the next call for it.
    if (sock::interface_with(from) == nullptr) return net::kNoRoute;
    const std::uint32_t size = kHeaderSize + header.options.size();
    net_pkt* packet = net::alloc_packet(sock::ip_header_size(to.family), size + length);
    if (packet == nullptr) {
        ++stats.out_of_buffers;
        return std::nullopt;
    }
    write_header(ByteWriter(packet->data, size), header);
    // The packet may consist of several parts. Only the first holds the header, so only there the
    // data begins behind it; offset moves on by what each part took.
    for (const net_pkt* part = packet; part != nullptr; part = part->next_segment) {
        offset += m_copy(data, offset, part->bytes().subspan(part == packet ? size : 0));
    }
    // Last, because the sum covers header and data. write_header left the field zero, as the
    // calculation needs.
    ByteWriter(packet->bytes().subspan(kChecksumAt))
        .be16(sock::checksum(from, to, net::kTcp, packet));

    ++mib.tcpOutSegs;
    if (header.has(kRst)) ++mib.tcpOutRsts;
    sock::attach_options(so, packet);
    return sock::send_ip(net::kTcp, from, to, packet);
}

}  // namespace tcp
