// The charger's registers. The caller holds the battery's mutex; results are `pm_utils_result`.
#pragma once

#include <cstdint>

int pm_utils_i2c_open();
int pm_utils_i2c_close();
int pm_utils_i2c_read_reg(std::uint8_t number, std::uint8_t* value);
int pm_utils_i2c_write_reg(std::uint8_t number, std::uint8_t value);
