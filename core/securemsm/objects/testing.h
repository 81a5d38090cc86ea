// For tests that must leave the table as they found it.
#pragma once

#include "core/securemsm/objects/objects.h"

namespace testing_objects {

inline int entries() {
    int count = 0;
    for (std::uint32_t slot = 0; slot < kDrvObjSlots; ++slot) {
        trix_object object{};
        count += drv_obj_recover(kDrvObjFirstId + slot, &object) == 0;
        trix_release(object);
    }
    return count;
}

}  // namespace testing_objects
