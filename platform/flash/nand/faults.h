// For tests: what goes wrong with the flash. Power cuts are in platform/flash/power_cut.h, bad
// blocks are marked with `Partition::set_good`.
#pragma once

namespace nand {

// The numbers count down over all partitions: 1 is the next one, 0 is none.
struct Faults {
    unsigned program = 0;  // a page that cannot be programmed; half of it is
    unsigned erase = 0;    // a block that cannot be erased; it keeps what it holds
    bool reads = false;    // every read has errors that could be corrected
};
inline Faults faults;

}  // namespace nand
