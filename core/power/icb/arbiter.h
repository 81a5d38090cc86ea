// What all requests come to: for each master and slave a bandwidth, for each bus a clock rate.
#pragma once

#include "core/debugtools/ulog/ulog.h"
#include "core/power/icb/config.h"
#include "core/power/icb/icbarb.h"
#include "core/power/npa/resource.h"

namespace icb {

extern ULogHandle log;

// What one client asks for on one route, in bytes a second.
struct Need {
    std::uint64_t peak = 0;
    std::uint64_t average = 0;
    std::uint32_t latency = 0;  // ns; 0: any
    bool operator==(const Need&) const = default;
};

// An element of a client's vector.
struct Element {
    icb_route route;
    icb_request request;
};
static_assert(sizeof(Element) == 32);
inline constexpr std::uint32_t kElementWords = sizeof(Element) / sizeof(std::uint32_t);

// Behind `npa_client::plugin_data`.
struct Share {
    const IcbRoute* route;
    Need need;
};
struct ClientData {
    std::uint32_t count;
    int status;         // of the last request
    Element* elements;  // the last request
    Share* shares;      // what it comes to
};

// False when the request is not sound or its numbers do not fit.
bool convert(const icb_request& request, Need& need);

const IcbRoute* find_route(const icb_route& wanted);  // null: there is none

extern const npa_plugin plugin;

}  // namespace icb
