// For a loop over flash contents, which may last: now and then it lets the tasks below it run, the
// watchdog's users among them.
#pragma once

#include <cstdint>

namespace fota {

class Breaks {
  public:
    Breaks();
    // After each piece. False: the caller is a module's task that is to end, so its check gives up.
    bool go_on(std::uint32_t bytes);

  private:
    std::uint32_t bytes_ = 0;  // since the last break, here and below
    std::uint32_t start_ticks_;
};

}  // namespace fota
