// What a dynamic instance holds for one resource; an entry of `ManagedInstance::values`.
#pragma once

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/client/managed.h"

namespace lwm2m {

inline constexpr int kMostValueSlots = 10;

struct DynamicValues : ListHead, ResourceDescription {
    Buffer slots[kMostValueSlots];  // `maximum_instances` are in use
};

}  // namespace lwm2m
