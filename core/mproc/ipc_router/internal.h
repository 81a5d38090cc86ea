// State that the router's files share.
#pragma once

#include <array>

#include "core/kernel/mutexes.h"
#include "core/mproc/ipc_router/router.h"

namespace ipc {

kron_mutex_t& router_mutex();  // guards ports, inboxes and the list of servers

// Who serves what, on all nodes. Guarded by the router's mutex.
class ServerList {
  public:
    bool add(
        const ServerRecord& server);  // false when there is no room, or its port serves already
    bool remove(Address address, Server* out);  // false when it serves nothing
    std::uint32_t find(std::uint32_t service, std::uint32_t instance,
                       std::span<ServerRecord> out) const;

  private:
    std::array<ServerRecord, 128> servers_;
    std::uint32_t count_ = 0;
};

}  // namespace ipc
