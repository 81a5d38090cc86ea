#include "dataservices/tethering/hbx_rmnet/endpoints.h"

#include <algorithm>
#include <array>
#include <span>

#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"
#include "platform/modem/idl/idl.h"
#include "platform/modem/idl/wda.h"
#include "platform/modem/idl/wds.h"

namespace hbx_rmnet {
namespace {

using Bytes = std::span<std::uint8_t>;

constexpr std::uint8_t kWds = 1, kWda = 26;
constexpr std::uint8_t kStartEndpoint = 0x12, kThroughputList = 0x10;  // elements of responses
constexpr std::size_t kEndpointSize = 8, kThroughputSize = 16;

constexpr struct {
    std::uint8_t service;
    std::uint16_t message;
    std::uint8_t element;
} kRequests[] = {
    {kWds, kWdsBindMux, 0x10},        {kWda, kWdaSetDataFormat, 0x14},
    {kWda, kWdaGetDataFormat, 0x14},  {kWda, kWdaSetAggregation, 0x11},
    {kWda, kWdaGetAggregation, 0x11},
};

std::array<std::uint8_t, 8192> flat;

// The packet, as a copy in `flat`.
class Message {
  public:
    bool read(const dsm_item_type* packet) {
        ByteWriter out(flat);
        for (; packet != nullptr; packet = packet->pkt_ptr)
            out.bytes(packet->data_ptr, packet->used);
        ByteReader in(out.written());
        in.skip(4);  // mark, length, flags
        service = in.u8();
        in.skip(1);  // client
        kind = in.u8();
        in.skip(2);  // transaction
        id = in.le16();
        elements_ = in.bytes(in.le16());
        MSG(kMsgLow, "size %zu, service %d, message 0x%X", out.size(), service, id);

        ByteReader walk(elements_);
        while (walk.left() != 0 && walk.skip(1)) walk.skip(walk.le16());
        if (out.ok() && in.ok() && walk.ok()) return true;
        MSG_ERROR("Error in decoding PCX message %d", id);
        return false;
    }

    void write_back(dsm_item_type* packet) const {
        ByteReader in(flat);
        for (; packet != nullptr; packet = packet->pkt_ptr) in.copy(packet->data_ptr, packet->used);
    }

    std::optional<Bytes> element(std::uint8_t wanted) const {
        for (ByteReader in(elements_); in.left() != 0;) {
            const std::uint8_t type = in.u8();
            const auto value = in.bytes(in.le16());
            if (type == wanted)
                return Bytes(flat).subspan(value.data() - flat.data(), value.size());
        }
        return {};
    }

    std::uint8_t service = 0, kind = 0;
    std::uint16_t id = 0;

  private:
    std::span<const std::uint8_t> elements_;
};

bool put(Bytes place, const pcx_endpoint& endpoint) {
    ByteWriter out(place);
    out.le32(endpoint.type);
    out.le32(endpoint.interface);
    const bool fits = out.ok() && out.left() == 0;
    if (!fits) MSG_ERROR("Error in encoding response message. ret_val %d", -1);
    return fits;
}

bool put_in_each(Bytes list, const pcx_endpoint& endpoint) {
    if (list.empty() || list.size() != 1 + list[0] * kThroughputSize) return false;
    for (list = list.subspan(1); !list.empty(); list = list.subspan(kThroughputSize)) {
        put(list.first(kEndpointSize), endpoint);
    }
    return true;
}

}  // namespace

bool translate_for_modem(dsm_item_type* packet, Endpoints& endpoints) {
    Message message;
    if (!message.read(packet)) return false;
    const auto* row = std::ranges::find_if(kRequests, [&](const auto& one) {
        return one.service == message.service && one.message == message.id;
    });
    if (row == std::end(kRequests)) return true;
    const bool sets_format = row->service == kWda && row->message == kWdaSetDataFormat;
    const auto place = message.element(row->element);
    if (!place) {
        if (sets_format) {
            MSG(kMsgHigh, "USB EP ID TLV valid set to false for WDA_SET_DATA_FORMAT_MESSAGE");
        }
        return true;
    }
    ByteReader in(*place);
    const pcx_endpoint named = {in.le32(), in.le32()};
    if (!put(*place, endpoints.peripheral)) {
        if (row->service == kWda) MSG_ERROR("Failed to process WDA service msg %d", message.id);
        return false;
    }
    if (sets_format) endpoints.host = named;
    message.write_back(packet);
    return true;
}

bool translate_for_host(dsm_item_type* packet, const Endpoints& endpoints) {
    Message message;
    if (!message.read(packet)) return false;
    const bool starts = message.id == kWdsStart;
    if (message.service != kWds || message.kind != kPcxResponse || !endpoints.host ||
        (!starts && message.id != kWdsGetLastThroughput)) {
        return true;
    }
    const auto place = message.element(starts ? kStartEndpoint : kThroughputList);
    if (!place) {
        if (starts) MSG(kMsgHigh, "USB EP ID will not be set for successful call setup");
        return true;
    }
    if (!(starts ? put(*place, *endpoints.host) : put_in_each(*place, *endpoints.host)))
        return false;
    message.write_back(packet);
    return true;
}

}  // namespace hbx_rmnet
