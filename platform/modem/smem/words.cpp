#include "platform/modem/smem/words.h"

#include <array>
#include <cstring>

#include "platform/hw/clock.h"
#include "platform/hw/registers.h"
#include "platform/modem/smem/items.h"

namespace smem {
namespace {

struct Word {
    char name[16];  // empty: free
    std::uint32_t value;
};
using Words = std::array<Word, 16>;

}  // namespace

std::uint32_t* word(Owner owner, const char* name) {
    const std::uint32_t number = owner == Owner::kFirmware ? kFirmwareWords : kModemWords;
    auto* words = static_cast<Words*>(item(number, sizeof(Words)));
    if (words == nullptr || std::strlen(name) >= sizeof(Word::name)) return nullptr;
    for (Word& known : *words) {
        if (known.name[0] == '\0') std::strcpy(known.name, name);
        if (std::strncmp(known.name, name, sizeof known.name) == 0) return &known.value;
    }
    return nullptr;
}

}  // namespace smem

namespace modem {
namespace {

std::uint64_t time_to_get_ready = 0;

bool firmware_says(const char* name, std::uint32_t bits) {
    const std::uint32_t* word = smem::word(smem::Owner::kFirmware, name);
    return word != nullptr && (*word & bits) != 0;
}
void say(const char* name, std::uint32_t bits) {
    std::uint32_t* word = smem::word(smem::Owner::kModem, name);
    if (word != nullptr) *word |= bits;
}

hw::Alarm ready{.fire = [](void*) { say(smem::kModemState, smem::kModemReady); }};

void answer(void*) {
    if (firmware_says(smem::kStartState, smem::kStarted)) say(smem::kStartState, smem::kStarted);
    if (!firmware_says(smem::kFirmwareState, smem::kFirmwareFailed)) return;
    if (time_to_get_ready == 0) {
        ready.fire(nullptr);
    } else if (time_to_get_ready != hw::kNever) {
        hw::alarm_set(ready, hw::clock_now() + time_to_get_ready);
    }
}

hw::Alarm interrupt{.fire = answer};

class Interrupt : public hw::Device {
  public:
    std::uint32_t read(std::uint32_t) override { return 0; }
    void write(std::uint32_t, std::uint32_t value) override {
        if ((value & 2) != 0) words_changed();
    }
};

}  // namespace

void words_changed() { hw::alarm_set(interrupt, hw::clock_now()); }

void claim_interrupt() {
    static Interrupt line;
    hw::claim(kInterrupt, 4, line);
}

void ready_after(std::uint64_t counts) { time_to_get_ready = counts; }

}  // namespace modem
