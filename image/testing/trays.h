// What a vending machine keeps of its trays. Its customer module has them in files of this form.
#pragma once

#include <cstdint>

namespace testing_image {

// So many has the host, and as many the customer module: the agent lets them have 80. Servers
// create and delete others, with numbers up to the second one.
inline constexpr int kTrays = 40, kMostTrays = 60;
// The first values are the machine's own, and the others are ordered by servers. The resource
// behind them is executed.
inline constexpr int kItems = 5, kFirstOrdered = 3;

struct Tray {
    bool is_there() const { return dispensed >= 0; }

    std::int32_t values[kItems] = {};
    std::int32_t dispensed = 0;  // how often; -1: there is no such tray
};
inline constexpr Tray kNoTray{{}, -1};

// The objects that the host and the customer module serve, by the agent and by the platform's
// client.
inline constexpr int kHostsByAgent = 10500, kModulesByAgent = 10501, kHostsByClient = 10502,
                     kModulesByClient = 10503;

}  // namespace testing_image
