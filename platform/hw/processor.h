// What the clock, the interrupt controller and the kernel share: the mask, the depth of interrupts,
// and the moment at which interrupts are taken. Only `platform/` includes this.
#pragma once

#include <csignal>
#include <cstdint>

namespace hw {

struct Processor {
    // Something may be due: a line, an alarm, a host tick. Looked at by every kernel call.
    volatile std::sig_atomic_t attention = 0;
    bool masked = false;
    std::uint32_t depth = 0;          // handlers under way
    bool serving = false;             // devices and lines are looked at until nothing is due
    void (*interrupted)() = nullptr;  // the kernel's: lets a more urgent thread run
};
extern Processor processor;

// Runs code as an interrupt: the mask is open in it, and restored afterwards.
class InterruptContext {
  public:
    InterruptContext() : masked_(processor.masked) {
        processor.masked = false;
        ++processor.depth;
    }
    ~InterruptContext() {
        --processor.depth;
        processor.masked = masked_;
    }
    InterruptContext(const InterruptContext&) = delete;
    InterruptContext& operator=(const InterruptContext&) = delete;

  private:
    bool masked_;
};

inline bool interrupts_open() { return !processor.masked && processor.depth == 0; }

// Lets the devices work up to now and takes what they raised. Only while interrupts are open.
void take_interrupts();

// No thread is ready: fires the first alarm that waits for that. False when there is none, or when
// something else wants attention first.
bool fire_at_idle();

// Waits until something is due, lets the devices work and takes what they raised, if interrupts are
// open. False when nothing can ever come.
[[nodiscard]] bool wait_for_event();

// The kernel's tick has a line of its own, taken after all others of that moment.
inline constexpr unsigned kTickLine = 1024;

// Between the sources of this folder.
void take_lines();  // runs the handlers of pending lines
bool lines_pending();
bool files_watched();
bool poll_files();                          // true when one was ready and is served
void wait_for_files(std::uint64_t counts);  // real time; `kNever`: for ever. Signals end it too.

}  // namespace hw
