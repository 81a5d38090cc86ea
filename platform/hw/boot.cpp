// What the boot loader leaves behind.
#include "platform/hw/board.h"
#include "platform/hw/reset.h"
#include "platform/hw/words.h"

namespace hw {
namespace {

// Asks boot_reason() at each read instead of keeping a word, so the register follows it; writes
// are dropped.
class BootReason : public Device {
  public:
    std::uint32_t read(std::uint32_t) override { return boot_reason(); }
    void write(std::uint32_t, std::uint32_t) override {}
};

}  // namespace

void claim_boot() {
    // Static, so that the device outlives this call.
    static BootReason reason;
    claim(kBootReason, 4, reason);
    claim_words(kModemStarted, 4, 1);
    claim_words(kBootPage, kBootPageSize, kBootCookieMagic);
    claim_words(kCardPinDrive, 4);
    claim_words(kCardPinPull, 4);
}

}  // namespace hw
