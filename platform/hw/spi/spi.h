// The SPI buses 1 to 24. Where no device model is attached, what goes out comes in again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace hw {

inline constexpr std::uint32_t kSpiBuses = 24;

class SpiDevice {
  public:
    // Both have the same size. `out` may be the memory of `in`.
    virtual void transfer(std::span<const std::uint8_t> out, std::span<std::uint8_t> in) = 0;

  protected:
    ~SpiDevice() = default;
};

void spi_attach(std::uint32_t bus, std::uint32_t chip_select, SpiDevice& device);
void spi_detach(std::uint32_t bus, std::uint32_t chip_select);

// On a bus that exists. Without `out` zeros go out; without `in` nobody looks at what comes.
void spi_transfer(std::uint32_t bus, std::uint32_t chip_select, const std::uint8_t* out,
                  std::uint8_t* in, std::size_t size);

}  // namespace hw
