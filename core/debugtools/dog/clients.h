// The watchdog's clients, between the calls that they make and the task that supervises them.
#pragma once

// Once a second: takes one from every countdown. One that ends is fatal.
void dog_count_down();
