/*
 * Keeps the state of the interrupt lines and, in `due`, a bit for each line whose handler should
 * run. Devices raise and lower lines, firmware connects and switches them, and each such change
 * ends in `settle`, which brings the bit up to date and may ask for attention. `take_lines` then
 * calls the handlers in interrupt context, lowest number first.
 */
#include "platform/hw/interrupts.h"

#include <array>
#include <bit>

#include "platform/hw/processor.h"

namespace hw {
namespace {

struct Line {
    void (*handler)(void* context) = nullptr;
    void* context = nullptr;
    Trigger trigger = Trigger::kHighLevel;
    bool enabled = false;
    bool raised = false;  // as the device holds it
    bool edge = false;    // raised since it was last handled
};

constexpr unsigned kLines = kInterruptLines + 1;  // the kernel's tick is the last one
constexpr unsigned kWordBits = 32;
// Rounded up: 1025 lines need 33 words.
constexpr unsigned kWords = (kLines + kWordBits - 1) / kWordBits;
static_assert(kTickLine == kInterruptLines);

std::array<Line, kLines> lines;
std::array<std::uint32_t, kWords> due;  // enabled and pending, a bit a line

bool pending(const Line& line) {
    return line.trigger == Trigger::kHighLevel ? line.raised : line.edge;
}

// After every change of a line.
void settle(unsigned number) {
    const Line& line = lines[number];
    const std::uint32_t bit = 1u << number % kWordBits;
    if (line.enabled && pending(line)) {
        due[number / kWordBits] |= bit;
        // A line that a handler raises needs no attention: `take_lines` starts over from the first
        // word after each handler.
        if (!processor.serving) processor.attention = 1;
    } else {
        due[number / kWordBits] &= ~bit;
    }
}

template <class Change>
bool change(unsigned number, Change apply) {
    // A line without a handler cannot be changed, so none is enabled before it is registered.
    if (number >= kLines || lines[number].handler == nullptr) return false;
    apply(lines[number]);
    settle(number);
    return true;
}

void handle(unsigned number) {
    Line& line = lines[number];
    // Forgotten before the handler runs, so that an edge during the handler counts as a new one. A
    // level stays due while its device holds it.
    line.edge = false;
    settle(number);
    const InterruptContext context;
    line.handler(line.context);
}

}  // namespace

bool interrupt_register(unsigned number, void (*handler)(void* context), void* context,
                        Trigger trigger) {
    if (number >= kLines || handler == nullptr || lines[number].handler != nullptr) return false;
    Line& line = lines[number];
    line.handler = handler;
    line.context = context;
    line.trigger = trigger;
    line.enabled = true;
    // An edge from before the registration was kept, and makes the line due at once.
    settle(number);
    return true;
}

// `raised` is left alone, as it is the device's: the next handler finds a level that is still up.
bool interrupt_deregister(unsigned number) {
    return change(number, [](Line& line) {
        line.handler = nullptr;
        line.enabled = false;
        line.edge = false;
    });
}

bool interrupt_enable(unsigned number) {
    return change(number, [](Line& line) { line.enabled = true; });
}

// Edges are still noted while the line is disabled, and become due when it is enabled.
bool interrupt_disable(unsigned number) {
    return change(number, [](Line& line) { line.enabled = false; });
}

bool interrupt_clear(unsigned number) {
    return change(number, [](Line& line) { line.edge = false; });
}

bool interrupt_set_trigger(unsigned number, Trigger trigger) {
    return change(number, [=](Line& line) { line.trigger = trigger; });
}

// Also true for a disabled line, which `interrupts_pending` does not count.
bool interrupt_pending(unsigned number) { return number < kLines && pending(lines[number]); }

unsigned interrupts_pending() {
    unsigned count = 0;
    for (const std::uint32_t word : due) count += std::popcount(word);
    return count;
}

void interrupt_raise(unsigned number) {
    if (number >= kLines) return;
    lines[number].raised = true;
    // Noted for level lines and for lines already up as well, so a later change to an edge trigger
    // finds it.
    lines[number].edge = true;
    settle(number);
}

void interrupt_lower(unsigned number) {
    if (number >= kLines) return;
    lines[number].raised = false;
    settle(number);
}

bool lines_pending() {
    for (const std::uint32_t word : due) {
        if (word != 0) return true;
    }
    return false;
}

void take_lines() {
    // A level that its device keeps up is taken once a turn, so that threads get on.
    std::array<std::uint32_t, kWords> held{};
    for (unsigned word = 0; word < kWords;) {
        const std::uint32_t next = due[word] & ~held[word];
        if (next == 0) {
            ++word;
            continue;
        }
        const unsigned number = word * kWordBits + std::countr_zero(next);
        if (lines[number].trigger == Trigger::kHighLevel) held[word] |= next & -next;
        handle(number);
        word = 0;  // the handler may have raised a more urgent line
    }
}

}  // namespace hw
