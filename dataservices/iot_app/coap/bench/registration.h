// The message of both halves of the benchmark.
#pragma once

#include <string>
#include <string_view>

namespace registration {

inline constexpr std::string_view kQueries[] = {"ep=urn:imei:490154203237518", "lt=86400", "b=UQ",
                                                "lwm2m=1.0", "sms=15550001111"};
inline constexpr std::string_view kLinks =
    "</>;rt=\"oma.lwm2m\";ct=11542,</1/0>,</2/0>,</3/0>,</4/0>,</5/0>,</6/0>,</7/0>,</10>,</11/0>";
static_assert(kLinks.size() == 90);

std::string bytes();

}  // namespace registration
