// The lock of the shared area: a word in it, and on most chips a hardware mutex around that.
#pragma once

#include <cstdint>

class SharedLock {
  public:
    // Finds out which of the two this chip has.
    void choose(std::uint32_t* word);

    bool take();  // false after about 500 microseconds
    void release();

  private:
    bool take_word();

    std::uint32_t* word_ = nullptr;
    std::uint32_t mutex_ = 0;  // register of the hardware mutex, 0 without one
};
