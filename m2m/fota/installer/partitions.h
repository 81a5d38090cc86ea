// The update pass: which part of a delta is for which partition.
#pragma once

#include "m2m/fota/installer/device.h"

namespace installer {

// The delta at `delta_base` has passed the information pass.
[[nodiscard]] bool kv_update_partitions(const kv_device_data& data);

}  // namespace installer
