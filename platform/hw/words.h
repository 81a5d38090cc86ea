// Registers that only keep what is written there.
#pragma once

#include <cstdint>
#include <map>

#include "platform/hw/registers.h"

namespace hw {

class Words : public Device {
  public:
    // `first` is the value at offset 0 alone; other registers start at 0.
    explicit Words(std::uint32_t first = 0) : words_{{0, first}} {}
    // Reading an offset that was never written adds it to the map with the value 0.
    std::uint32_t read(std::uint32_t offset) override { return words_[offset]; }
    void write(std::uint32_t offset, std::uint32_t value) override { words_[offset] = value; }

  private:
    std::map<std::uint32_t, std::uint32_t> words_;
};

inline void claim_words(std::uint32_t address, std::uint32_t size, std::uint32_t first = 0) {
    // Not deleted here: the device has to live as long as its claim.
    claim(address, size, *new Words(first));
}

}  // namespace hw
