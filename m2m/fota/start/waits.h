// The waits of an update, each of five seconds at a time and five times at most.
#pragma once

#include <cstdint>

namespace fota {

void wait_for_parser();  // starts it, when nobody has
void wait_for_parameters();
void announce_new_firmware();
void announce_refusal();  // at once

void sleep_ms(std::uint32_t ms);
[[noreturn]] void wait_for_ever();

}  // namespace fota
