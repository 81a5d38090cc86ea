#include "dataservices/location/orbd/sntp.h"

#include <algorithm>
#include <array>

#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("OrbdTimeRequest");

namespace geon_orbd {
namespace {

constexpr std::uint16_t kPort = 123;
constexpr int kWaitMs = 30'000;
constexpr std::size_t kPacketBytes = 48, kOriginateOffset = 24, kTransmitOffset = 40;
constexpr std::uint8_t kVersion = 4, kClientMode = 3, kServerMode = 4;
constexpr std::uint8_t kNotSynchronized = 3, kRefusalStratum = 0;
constexpr std::uint32_t kSecondsFrom1900 = 2'208'988'800;

using Timestamp = std::array<std::uint8_t, 8>;

Timestamp make_timestamp(std::uint64_t unixMs) {
    Timestamp bytes;
    ByteWriter out(bytes);
    out.be32(static_cast<std::uint32_t>(unixMs / 1000 + kSecondsFrom1900));
    out.be32(static_cast<std::uint32_t>(((unixMs % 1000 << 32) + 500) / 1000));
    return bytes;
}

// The difference wraps as the server's seconds do in 2036.
std::int64_t read_timestamp(ByteReader& in) {
    const std::uint32_t seconds = in.be32() - kSecondsFrom1900;
    return seconds * 1000ll + (in.be32() * 1000ll >> 32);
}

bool send_query(int s, const Timestamp& now) {
    std::uint8_t packet[kPacketBytes] = {kVersion << 3 | kClientMode};
    std::ranges::copy(now, packet + kTransmitOffset);
    return dxi_send(s, packet, sizeof packet, 0) == sizeof packet;
}

// An answer is whole and repeats the time in the query. Anything else is passed over.
std::span<const std::uint8_t> await_answer(int s, const Timestamp& mark,
                                           std::span<std::uint8_t> buffer) {
    const std::uint64_t end = LocOSIface::uptimeMs() + kWaitMs;
    for (std::uint64_t now; (now = LocOSIface::uptimeMs()) < end;) {
        dxi_fdset readable;
        dxi_fd_zero(&readable);
        dxi_fd_set(s, &readable);
        if (dxi_select(&readable, nullptr, nullptr, end - now) <= 0) break;
        const int count = dxi_recv(s, buffer.data(), buffer.size(), sock::kDoNotWait);
        if (count < 0) break;  // the server refuses, or the call has gone
        const std::span<const std::uint8_t> answer = buffer.first(count);
        if (answer.size() >= kPacketBytes &&
            std::ranges::equal(answer.subspan(kOriginateOffset, mark.size()), mark)) {
            return answer;
        }
        LOC_LOG(ERROR, "%d bytes are no answer to the query", count);
    }
    return {};
}

// On a connected socket, so nobody but the server is heard.
std::optional<KnownTime> exchange(int s) {
    const std::uint64_t sent = LocOSIface::unixTimeMs(), sent_uptime = LocOSIface::uptimeMs();
    const Timestamp mark = make_timestamp(sent);
    if (!send_query(s, mark)) return std::nullopt;
    std::uint8_t buffer[128];
    const auto answer = await_answer(s, mark, buffer);
    // By the uptime: the network may set the time of day meanwhile.
    const std::uint64_t now = LocOSIface::uptimeMs();
    const std::int64_t round_trip = now - sent_uptime, arrived = sent + round_trip;
    if (answer.empty()) {
        LOC_LOG(ERROR, "the time server has not answered");
        return std::nullopt;
    }
    if (answer[0] >> 6 == kNotSynchronized || answer[1] == kRefusalStratum) {
        LOC_LOG(ERROR, "the time server does not know the time, or refuses");
        return std::nullopt;
    }
    if (const int version = answer[0] >> 3 & 7, mode = answer[0] & 7;
        version != kVersion || mode != kServerMode) {
        LOC_LOG(HIGH, "the time server answers with version %d, mode %d", version, mode);
    }
    ByteReader in(answer.subspan(kOriginateOffset));
    const std::int64_t originate = read_timestamp(in), received = read_timestamp(in),
                       transmitted = read_timestamp(in);
    const std::int64_t offset = ((received - originate) + (transmitted - arrived)) / 2;
    const std::int64_t uncertainty = (round_trip - (transmitted - received)) / 2;
    return KnownTime{
        static_cast<std::uint64_t>(arrived + offset), now,
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(uncertainty, 0, UINT32_MAX))};
}

}  // namespace

std::optional<KnownTime> OrbdTimeRequest::query(const char* server, LocNetIface& net) {
    LOC_LOG(MEDIUM, "Resolving hostname for SNTP server %s.", server);
    sock::Endpoint peer{.address = {}, .port = kPort};
    if (net.LocNetIface_gethostbyname(server, &peer.address) != 0) {
        LOC_LOG(ERROR, "DNS resolution on %s failed..", server);
        return std::nullopt;
    }
    client::Stream stream;
    const bool is_open = net.open(stream, sock::kDatagram) && stream.connect(peer) == 0;
    const auto time = is_open ? exchange(stream.socket) : std::nullopt;
    stream.close();
    if (!time) sock::note_silence(peer.address);
    return time;
}

}  // namespace geon_orbd
