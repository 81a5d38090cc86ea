#include <algorithm>

#include "core/mproc/ipc_router/internal.h"

namespace ipc {

bool ServerList::add(const ServerRecord& server) {
    const auto known = std::span(servers_).first(count_);
    if (count_ == servers_.size() ||
        std::ranges::count(known, server.address, &ServerRecord::address) != 0) {
        return false;
    }
    servers_[count_++] = server;
    return true;
}

bool ServerList::remove(Address address, Server* out) {
    const auto end = servers_.begin() + count_;
    const auto found = std::find_if(servers_.begin(), end,
                                    [&](const ServerRecord& s) { return s.address == address; });
    if (found == end) return false;
    *out = found->server;
    std::copy(found + 1, end, found);
    --count_;
    return true;
}

std::uint32_t ServerList::find(std::uint32_t service, std::uint32_t instance,
                               std::span<ServerRecord> out) const {
    std::uint32_t found = 0;
    for (const ServerRecord& candidate : std::span(servers_).first(count_)) {
        const Server& server = candidate.server;
        if (server.service != service) continue;
        if (instance != kAnyInstance && instance != server.instance) continue;
        if (found < out.size()) out[found] = candidate;
        ++found;
    }
    return found;
}

}  // namespace ipc
