// The chip's temperature sensors for customer modules: five of them, in whole degrees Celsius from
// -40 to 125.
#pragma once

#include <cstdint>

enum : std::uint8_t { kTsensLower, kTsensUpper };
inline constexpr std::int32_t kTsensNoThreshold = 0x7FFFFFFF;

// Comes once, when the temperature is at or beyond the threshold; that is then no longer set.
using dxi_TSENS_Callback = void (*)(void* data, std::uint32_t sensor, std::uint32_t kind,
                                    std::int32_t degrees, std::uint32_t handle);

// In the library of customer modules. 0; -1 for memory or a function that is not the module's; -2
// for a handle that it was not given or a wrong value; -3 for a ninth handle; -8 for a sensor that
// does not exist.
int dxi_TSENS_Open(std::uint32_t* handle);
int dxi_TSENS_Close(std::uint32_t handle);
int dxi_TSENS_Is_Enabled(std::uint32_t handle, std::uint32_t sensor);
int dxi_TSENS_Has_Reading(std::uint32_t handle, std::uint32_t sensor);
int dxi_TSENS_Get_Temp(std::uint32_t handle, std::uint32_t sensor, std::int32_t* degrees);

// Two modules at a time can have thresholds, each with the first handle that it opens; the other
// handles get -8. Nothing is called before the thresholds of that sensor are enabled.
int dxi_TSENS_Set_Threshold(std::uint32_t handle, std::uint32_t sensor, std::uint8_t kind,
                            std::int32_t degrees, dxi_TSENS_Callback callback, void* data);
int dxi_TSENS_Enable_Thresholds(std::uint32_t handle, std::uint32_t sensor);
