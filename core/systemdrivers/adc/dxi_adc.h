// The ADC for customer modules. Its inputs, and the unit of their physical value:
//
//     "VBATT"                    millivolts; the only one that has microvolts, too
//     "BATT_ID"                  ohms
//     "PA_THERM", "PA_THERM1"    thousandths of a degree Celsius
//     "XO_THERM"                 millionths
#pragma once

#include <cstdint>

struct AdcInputProperties {
    std::uint32_t device;
    std::uint32_t channel;
};
static_assert(sizeof(AdcInputProperties) == 8);

inline constexpr std::uint32_t kAdcValid = 1;
struct AdcResult {
    std::uint32_t status;
    std::int32_t physical;
    std::uint32_t microvolts;
};
static_assert(sizeof(AdcResult) == 12);

inline constexpr int kDxiAdcNoSuchInput = -190017;

// In the library of customer modules. 0; -1 for memory that is not the module's; -2 for a null
// pointer or a handle that it was not given; -3 for a ninth handle.
int dxi_ADC_Open(std::uint32_t* handle);
int dxi_ADC_Close(std::uint32_t handle);
// The length may count the name's end or not.
int dxi_ADC_Get_Input_Properties(std::uint32_t handle, const char* name, std::uint32_t length,
                                 AdcInputProperties* properties);
int dxi_ADC_Read_Channel(std::uint32_t handle, const AdcInputProperties* properties,
                         AdcResult* result);
