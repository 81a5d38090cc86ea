// Filters for exceptional uplink data. A caller's list is opaque: it counts as one filter, and all
// packets pass.
#include "platform/modem/idl/dfs.h"

#include <map>

#include "platform/modem/data/links.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Counts the lists each client has had accepted and checks requests against that count; no list's
// contents are looked at or stored. An add raises the caller's count, a remove lowers it, and a
// client that goes takes its count along.
class Dfs : public NamedService {
  public:
    Dfs() : NamedService("dfs", kDfsService) {
        on(kDfsBind, [](const dfs_bind_req& in) {
            const bool family = !in.family_present || in.family == 4 || in.family == 6;
            const bool mux = !in.mux_id_present || in.mux_id <= kLinks;
            return family && mux ? kPcxErrorNone : kPcxErrorBadArgument;
        });
        on(kDfsRemoveFilters, [this](Client& client, const dfs_remove_filters_req&) {
            std::uint32_t& lists = lists_[client.number()];
            // The lookup has just made a zero entry for a client without lists; refusing here
            // keeps the unsigned count from wrapping.
            if (lists == 0) return kPcxErrorBadArgument;
            --lists;
            return kPcxErrorNone;
        });
        on(kDfsAddFilters,
           [this](Client& client, const dfs_add_filters_req& in, dfs_add_filters_resp& out) {
               if (in.filters_count == 0) return kPcxErrorBadArgument;
               ++lists_[client.number()];
               out.accepted = 1;
               return kPcxErrorNone;
           });
    }

  private:
    // A later client with the same number starts from zero.
    void client_gone(Client& client) override { lists_.erase(client.number()); }

    std::map<std::uint32_t, std::uint32_t> lists_;  // by client
};

}  // namespace

NamedService& dfs_service() {
    static Dfs& service = *new Dfs;
    return service;
}

}  // namespace modem
