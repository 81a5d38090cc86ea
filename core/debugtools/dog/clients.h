// The watchdog's clients, between the calls that they make and the task that supervises them.
#pragma once

#include <cstdint>

// Takes the seconds that have passed from every countdown. One that ends is fatal, but not in the
// same call that took more than one: after a sleep its owner has yet to run.
void dog_count_down(std::int32_t seconds);
