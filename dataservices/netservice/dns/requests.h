// The DNS requests of customer modules. Their arguments are those of the calls in dxi_dns.h.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"

enum : std::uint32_t {
    kDxiDnsIsStarted = dxi::kDnsIds.first,
    kDxiDnsCommand,
    kDxiDnsResolve,
    kDxiDnsResolveOnInterface,
    kDxiDnsServerList,
    kDxiDnsAddServer,
    kDxiDnsAddServerOnInterface,
    kDxiDnsDeleteServer,
    kDxiDnsDeleteServerOnInterface,
    kDxiGetHostByName,
    kDxiGetHostByName2,
    kDxiDnsServerIndex,
    kDxiDnsSetTimeout,
};
static_assert(kDxiDnsSetTimeout == 66259);
