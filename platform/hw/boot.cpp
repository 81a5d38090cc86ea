// What the boot loader leaves behind.
#include <array>

#include "platform/hw/board.h"
#include "platform/hw/registers.h"
#include "platform/hw/reset.h"

namespace hw {
namespace {

class BootReason : public Device {
  public:
    std::uint32_t read(std::uint32_t) override { return boot_reason(); }
    void write(std::uint32_t, std::uint32_t) override {}
};

template <std::size_t kBytes>
class Words : public Device {
  public:
    explicit Words(std::uint32_t first) : words_{first} {}
    std::uint32_t read(std::uint32_t offset) override { return words_[offset / 4]; }
    void write(std::uint32_t offset, std::uint32_t value) override { words_[offset / 4] = value; }

  private:
    std::array<std::uint32_t, kBytes / 4> words_;
};

}  // namespace

void claim_boot() {
    static BootReason reason;
    static Words<4> modem_started(1);
    static Words<kBootPageSize> page(kBootCookieMagic);
    static Words<4> card_drive(0), card_pull(0);
    claim(kCardPinDrive, 4, card_drive);
    claim(kCardPinPull, 4, card_pull);
    claim(kBootReason, 4, reason);
    claim(kModemStarted, 4, modem_started);
    claim(kBootPage, kBootPageSize, page);
}

}  // namespace hw
