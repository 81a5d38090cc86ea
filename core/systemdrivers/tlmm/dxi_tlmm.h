// Pins, for code in the image and, through their library, for customer modules. There are 80.
// Every call answers -1 until the service has started.
#pragma once

#include <cstdint>

enum : std::uint32_t { kTlmmInput, kTlmmOutput };
enum : std::uint32_t { kTlmmNoPull, kTlmmPullDown, kTlmmKeeper, kTlmmPullUp };

struct dxi_TLMM_Config {
    std::uint32_t pin;
    std::uint32_t function = 0;  // 0: a plain input or output
    std::uint32_t direction = kTlmmInput;
    std::uint32_t pull = kTlmmNoPull;
    std::uint32_t drive = 0;  // its strength
};
static_assert(sizeof(dxi_TLMM_Config) == 20);

// These answer 0 or -2. The first two look only at the configuration's pin.
int dxi_TLMM_Get_Gpio_ID(const dxi_TLMM_Config* config, std::uint16_t* id);  // -2 when it is owned
int dxi_TLMM_Release_Gpio_ID(const dxi_TLMM_Config* config, std::uint16_t id);
int dxi_TLMM_Config_Gpio(std::uint16_t id, const dxi_TLMM_Config* config);

// 1 is high, every other value low. 0 or -1.
int dxi_TLMM_Drive_Gpio(std::uint16_t id, std::uint32_t pin, std::uint32_t value);
// The level, 0 or 1, of anybody's pin: the id is not looked at. -2: there is no such pin.
int dxi_TLMM_Read_Gpio(std::uint16_t id, std::uint32_t pin);
