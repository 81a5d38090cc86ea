// Between the sources of this folder.
#pragma once

#include <cstdint>
#include <span>

#include "core/kernel/dxi/dxi.h"
#include "platform/packets/packets.h"

void pktdemux();  // one pass of `netmain`
extern const kron_dxi_handler dxi_net_dispatch;

namespace net {

inline constexpr std::uint32_t kPoolProfile = 1;
std::span<const pk_class> pool_profile(std::uint32_t number);  // 1 to 3

// ---- The tasks

inline constexpr std::uint32_t kTaskStackBytes = 8192;

int create_tasks();  // those that are not there yet; 0 or -1
void resume_tasks();
void forget_tasks();
void release_netmain();  // the start-up is over

}  // namespace net
