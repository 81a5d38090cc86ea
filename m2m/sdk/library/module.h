// What a customer's module begins with. Its program is `module_main`, which runs after the
// initialisers of static objects; when it returns, the module's other tasks and callbacks go on.
//
// It may call what the headers of `m2m/m2mb` declare for os, fs, atp, ati, trace, uart, rtc, power,
// backup and appmng, except what starts or joins these parts in the firmware: that does not link.
// The network's calls are those of dataservices/netservice/start/dxi_net.h, and of region.h here.
// Objects of the secure world are reached by the calls of core/securemsm/trix/requests.h.
// Of the C library there are the functions of memory.cpp; format.h makes texts.
#pragma once

#include <cstdint>

extern "C" void module_main();

namespace module {

// The kernel call: see platform/modules/services.h.
std::uint32_t kernel_call(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2);

// A numbered request of the platform, with two words and up to ten further ones.
template <typename... Words>
std::int32_t request(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, Words... words) {
    static_assert(sizeof...(words) <= 10);
    constexpr std::uint32_t kNoWords = 0x4E415247;
    const std::uint32_t further[10] = {static_cast<std::uint32_t>(words)...};
    const std::uint32_t p2 =
        sizeof...(words) != 0 ? reinterpret_cast<std::uint32_t>(further) : kNoWords;
    return static_cast<std::int32_t>(kernel_call(id, p0, p1, p2));
}

// For requests that take a callback and its dispatcher.
void dispatch(std::uint32_t function, std::uint32_t a, std::uint32_t b, std::uint32_t c,
              std::uint32_t d, std::uint32_t e);

}  // namespace module
