// What the parser asks the modem each time it matters. An answer that does not come in time counts
// as none.
#pragma once

#include <cstdint>

// The +CMEE setting, 0 to 2; while the modem does not answer, the last one. -1: it has never told.
std::int32_t m2mb_extatp_get_CMEE();

namespace atp {

void prepare_questions();  // before the first one

struct SimState {
    bool present = true;
    bool needs_pin = false;
};
// The first card's. Without an answer: a card that needs no PIN, so that commands are not refused
// because the modem is slow. False: the service is not there.
bool read_sim_state(SimState* out);

}  // namespace atp
