/*
 * Answers for the chip's constant identity word and for the mutexes between processors. A write to
 * a mutex that is held changes nothing, so a processor has to read back to learn whether it got
 * it.
 */
#include "platform/hw/board.h"

#include <array>

#include "platform/hw/registers.h"

namespace hw {
namespace {

class Identity : public Device {
  public:
    std::uint32_t read(std::uint32_t) override { return kIdentityValue; }
    void write(std::uint32_t, std::uint32_t) override {}
};

// Taken by the first who writes his number, and free again when 0 is written.
class Mutexes : public Device {
  public:
    std::uint32_t read(std::uint32_t offset) override { return owner(offset); }
    void write(std::uint32_t offset, std::uint32_t value) override {
        if (owner(offset) == 0 || value == 0) owner(offset) = value;
    }

  private:
    // A mutex fills its whole stride: offsets 0x3000 and 0x3004 both belong to mutex 3.
    std::uint32_t& owner(std::uint32_t offset) { return owners_[offset / kMutexStride]; }
    std::array<std::uint32_t, kMutexCount> owners_{};
};

}  // namespace

void claim_chip() {
    static Identity identity;
    static Mutexes mutexes;
    claim(kIdentity, 4, identity);
    claim(kMutexes, kMutexCount * kMutexStride, mutexes);
}

}  // namespace hw
