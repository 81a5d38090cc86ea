// Numbers that keep devices from all asking the same server at the same time. They are no secret.
#pragma once

#include "dataservices/location/store/store.h"

namespace geon_orbd {

class Jitter {
  public:
    std::uint32_t below(std::uint32_t limit) {
        state_ = state_ * 1664525 + 1013904223;
        return (state_ >> 16) % limit;
    }

  private:
    std::uint32_t state_ = loc_get_pcid() + LocOSIface::timeOfDayMs();
};

}  // namespace geon_orbd
