// For which customer module a thread works: that keeps to what modules may take of the heap and of
// the files, wherever its request is carried out.
#pragma once

#include <cstdint>

// The calling thread's own module, or the one that it serves. 0: the firmware.
std::uint32_t kron_served_module();

// While it lives, the calling thread of the firmware serves that module. One thread at a time.
class kron_serving {
  public:
    explicit kron_serving(std::uint32_t module);
    ~kron_serving();
    kron_serving(const kron_serving&) = delete;
};
