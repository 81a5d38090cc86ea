// Data of calls without IP.
#include "platform/modem/idl/nipd.h"

#include <algorithm>
#include <map>
#include <memory>

#include "platform/modem/data/links.h"
#include "platform/modem/data/plain.h"
#include "platform/modem/services/calls.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

constexpr std::uint32_t kLongestData = 1358;

class Nipd : public NamedService {
  public:
    Nipd() : NamedService("nipd", kNipdService) {
        on(kNipdRegisterIndications, [](Client& client, const nipd_indication_register_req& in) {
            client.want(kNipdDownlink, in.downlink_data != 0);
        });
        on(kNipdBind, [this](Client& client, const nipd_bind_req& in) {
            if (!in.mux_id_present || in.mux_id == 0 || in.mux_id > kLinks) {
                return kPcxErrorBadArgument;
            }
            bindings_[client.number()] = in;
            return kPcxErrorNone;
        });
        on(kNipdGetBinding, [this](Client& client, nipd_get_binding_resp& out) {
            const auto binding = bindings_.find(client.number());
            if (binding == bindings_.end()) return;
            out.endpoint_present = binding->second.endpoint_present;
            out.endpoint = binding->second.endpoint;
            out.mux_id_present = 1;
            out.mux_id = binding->second.mux_id;
        });
        on(kNipdGetCapability, [](nipd_capability_resp& out) {
            out.interconnect_size_present = 1;
            out.interconnect_size = kLongestData;
        });
        on(kNipdUplink,
           [this](Client& client, const nipd_uplink_req& in) { return send(client, in); });
        on_link_data(
            [this](unsigned link, std::span<const std::uint8_t> data) { receive(link, data); });
        setting("nonip", [](Words& words) -> Action {
            return [port = words.number(0, 0xFFFF)] {
                plain_peer_port(static_cast<std::uint16_t>(port));
            };
        });
    }

  private:
    pcx_service_error send(const Client& client, const nipd_uplink_req& in) {
        if (in.data_count == 0 || in.data_count > kLongestData) return kPcxErrorBadArgument;
        const auto binding = bindings_.find(client.number());
        if (binding == bindings_.end()) return kPcxErrorCallRefused;
        const unsigned link = binding->second.mux_id - 1u;
        const Call* up = find_call(
            [=](const Call& call) { return call.link == link && call.family == kWdsNonIp; });
        if (up == nullptr) return kPcxErrorCallRefused;
        return link_send_data(link, {in.data, in.data_count}) ? kPcxErrorNone
                                                              : kPcxErrorFlowSuspended;
    }

    void receive(unsigned link, std::span<const std::uint8_t> data) {
        const auto downlink = std::make_unique<nipd_downlink_ind>();
        if (data.size() > sizeof downlink->data) return;
        downlink->data_count = static_cast<std::uint32_t>(data.size());
        std::ranges::copy(data, downlink->data);
        for (const auto& [number, client] : clients()) {
            const auto binding = bindings_.find(number);
            if (binding == bindings_.end() || binding->second.mux_id != link + 1) continue;
            if (client->wants(kNipdDownlink)) indicate(*client, kNipdDownlink, *downlink);
        }
    }

    void client_gone(Client& client) override { bindings_.erase(client.number()); }

    std::map<std::uint32_t, nipd_bind_req> bindings_;  // by client
};

}  // namespace

NamedService& nipd_service() {
    static Nipd& service = *new Nipd;
    return service;
}

}  // namespace modem
