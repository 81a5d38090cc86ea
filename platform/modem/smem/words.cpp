#include "platform/modem/smem/words.h"

#include <array>
#include <cstring>

#include "platform/hw/clock.h"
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

// What the modem says once the firmware has said something.
struct Answer {
    const char* asked;
    std::uint32_t asked_bits;
    const char* answered;
    std::uint32_t answered_bits;
};
constexpr Answer kAnswers[] = {
    {smem::kFirmwareState, smem::kFirmwareFailed, smem::kModemState, smem::kModemReady},
    {smem::kStartState, smem::kStarted, smem::kStartState, smem::kStarted},
};

void answer(void*) {
    for (const Answer& row : kAnswers) {
        const std::uint32_t* asked = smem::word(smem::Owner::kFirmware, row.asked);
        std::uint32_t* answered = smem::word(smem::Owner::kModem, row.answered);
        if (asked == nullptr || answered == nullptr) continue;
        if ((*asked & row.asked_bits) != 0) *answered |= row.answered_bits;
    }
}

hw::Alarm interrupt{.fire = answer};

}  // namespace

void words_changed() { hw::alarm_set(interrupt, hw::clock_now()); }

}  // namespace modem
