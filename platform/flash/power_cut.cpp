/*
 * Holds the countdowns and watchers with which a test places a power cut, a full disk or a look at
 * the disk. The state is global to the process, and the code that writes asks here before it does.
 */
#include "platform/flash/power_cut.h"

#include <unistd.h>

#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace flash {
namespace {

unsigned writes_left;  // 0: the power stays
TornWrite how_torn;
unsigned growths_left;  // 0: the disk does not fill up
void (*write_watcher)(std::size_t size) = [](std::size_t) {};
void (*flush_watcher)(int file) = [](int) {};

}  // namespace

void cut_power_at(unsigned count, TornWrite torn) {
    writes_left = count;
    how_torn = torn;
}

void watch_writes(void (*about_to_write)(std::size_t size)) { write_watcher = about_to_write; }

void fill_disk_at(unsigned count) { growths_left = count; }
bool disk_fills_up() { return growths_left != 0 && --growths_left == 0; }

std::size_t power_lasts(std::size_t size) {
    write_watcher(size);
    // The watcher has run by now, so it sees the cut write as well. A size of 1 halves to 0, so
    // what has no halves is not done at all.
    if (writes_left == 0 || --writes_left != 0) return size;
    return how_torn == TornWrite::kNothing ? 0 : size / 2;
}

bool tears_unreadably() { return how_torn == TornWrite::kUnreadable; }

void power_lost() {
    log_line("the power is cut");
    ::_exit(hw::kResetStatus);  // nobody puts anything in order
}

void watch_flushes(void (*flushed)(int file)) { flush_watcher = flushed; }
void report_flush(int file) { flush_watcher(file); }

}  // namespace flash
