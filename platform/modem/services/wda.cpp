// The format of the data on the links. Every format is taken: the links carry plain IP packets.
#include "platform/modem/idl/wda.h"

#include <cstring>
#include <map>
#include <utility>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

using Endpoint = std::pair<std::uint32_t, std::uint32_t>;

// The elements of a request and of its response lie in the same order.
wda_data_format_resp answer_to(const wda_set_data_format_req& format) {
    // The copy takes all that the request holds before `reserved` and puts it at the first element
    // of the response that has a counterpart.
    constexpr std::size_t kFrom = offsetof(wda_data_format_resp, qos_format_present);
    constexpr std::size_t kSize = offsetof(wda_set_data_format_req, reserved);
    // Proves only that both runs have the same length. The order of the elements within them rests
    // on the two structures, so a change to one needs the same change in the other.
    static_assert(kFrom + kSize == offsetof(wda_data_format_resp, reserved));
    wda_data_format_resp out{};
    std::memcpy(reinterpret_cast<std::uint8_t*>(&out) + kFrom, &format, kSize);
    return out;
}

// What an endpoint is said to use until a client sets a format for it. The present flags are
// needed, as answer_to copies them along with the values.
wda_set_data_format_req format_at_start() {
    constexpr std::uint32_t kIp = 2, kAggregation = 5;
    wda_set_data_format_req format{};
    format.qos_format_present = format.link_protocol_present = 1;
    format.uplink_aggregation_present = format.downlink_aggregation_present = 1;
    format.link_protocol = kIp;
    format.uplink_aggregation = format.downlink_aggregation = kAggregation;
    return format;
}

// Formats and flow control are kept for each endpoint, not for each client, so what one client
// sets another can read, even after the first has gone.
class Wda : public NamedService {
  public:
    Wda() : NamedService("wda", kWdaService) {
        on(kWdaSetDataFormat, [this](const wda_set_data_format_req& in, wda_data_format_resp& out) {
            // The whole request is kept, with its present flags: a later one replaces it entirely,
            // and elements it leaves out are not merged with the old ones.
            formats_[{in.endpoint.type, in.endpoint.interface}] = in;
            out = answer_to(in);
        });
        on(kWdaGetDataFormat, [this](const wda_get_data_format_req& in, wda_data_format_resp& out) {
            const auto format = formats_.find({in.endpoint.type, in.endpoint.interface});
            // Looks up with find, so that asking about an unknown endpoint does not store a format
            // for it.
            out = answer_to(format == formats_.end() ? format_at_start() : format->second);
            // Must follow the line above, which overwrites the whole response. The endpoint is
            // that of the question, as the default format names none.
            out.endpoint_present = in.endpoint_present;
            out.endpoint = in.endpoint;
        });
        on(kWdaSetAggregation,
           [this](const wda_set_aggregation_req& in, wda_aggregation_resp& out) {
               // A request without flow control leaves the kept value alone; the answer repeats
               // what was asked, not what is kept.
               if (in.flow_control_present) {
                   flow_control_[{in.endpoint.type, in.endpoint.interface}] = in.flow_control;
               }
               out.flow_control_present = in.flow_control_present;
               out.flow_control = in.flow_control;
           });
        on(kWdaGetAggregation,
           [this](const wda_get_aggregation_req& in, wda_aggregation_resp& out) {
               out.flow_control_present = 1;
               // An endpoint that was not set gets an entry of 0 here and reads as such.
               out.flow_control = flow_control_[{in.endpoint.type, in.endpoint.interface}];
           });
    }

  private:
    std::map<Endpoint, wda_set_data_format_req> formats_;
    std::map<Endpoint, std::uint8_t> flow_control_;
};

}  // namespace

NamedService& wda_service() {
    static Wda& service = *new Wda;
    return service;
}

}  // namespace modem
