// The clock's items in the modem, read and written as a whole.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/m2mb/nv/nv.h"
#include "m2m/m2mb/os/owned.h"

namespace rtc {

// Operations of several tasks follow one another.
class Items {
  public:
    bool open();
    void close();

    bool read(std::uint32_t item, std::span<std::uint8_t> out);
    bool write(std::uint32_t item, std::span<const std::uint8_t> data);  // zeros follow

  private:
    bool open_client();
    static void ended(M2MB_NV_T* nv, std::uint32_t event, std::uint32_t size, const void* record,
                      void* items);
    std::uint32_t prepare(std::uint32_t item, std::size_t wanted);
    bool wait(int started);
    void give_up();

    M2MB_NV_T* nv_ = nullptr;  // null from a lost answer to the next operation
    M2MB_OS_EV_T* events_ = nullptr;
    M2MB_OS_MTX_T* mutex_ = nullptr;
    m2mb::Ptr<std::uint8_t[]> buffer_;  // the modem's client uses it until `give_up` or the answer
    bool is_done_ = false;              // the last operation has succeeded
};

}  // namespace rtc
