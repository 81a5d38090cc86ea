// What a vending machine keeps of its trays. Its customer module has them in files of this form.
#pragma once

#include <cstdint>

namespace testing_image {

// So many has the host, and as many the customer module: the agent lets them have 80.
inline constexpr int kTrays = 40;
// The first values are the machine's own, and the others are ordered by servers. The resource
// behind them is executed.
inline constexpr int kItems = 5, kFirstOrdered = 3;

struct Tray {
    std::int32_t values[kItems] = {};
    std::int32_t dispensed = 0;  // how often
};

// The objects that the host and the customer module serve, by the agent and by the platform's
// client.
inline constexpr int kHostsByAgent = 10500, kModulesByAgent = 10501, kHostsByClient = 10502,
                     kModulesByClient = 10503;

}  // namespace testing_image
