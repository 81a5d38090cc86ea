/*
 * Keeps the queues between peripherals in three maps: the pipes, the bytes waiting at each FIFO
 * address, and the events of each engine. bam_put appends through one pipe and bam_get takes from
 * the front through another; they meet only because both name the same address. A put into an
 * empty queue also marks the readers that asked for it, and bam_take_events hands out those marks
 * and clears them.
 */
#include "platform/hw/bam/bam.h"

#include <algorithm>
#include <deque>
#include <map>
#include <utility>

#include "platform/hw/interrupts.h"

namespace hw {
namespace {

constexpr const BamEngine* kEngines[] = {&kUsbBam, &kTraceBam};

std::map<std::pair<std::uint32_t, unsigned>, BamPipe> pipes;  // by engine and number
std::map<std::uint32_t, std::deque<std::uint8_t>> fifos;      // by address
std::map<std::uint32_t, BamEvents> events;                    // by engine
void (*on_offer)() = nullptr;
void (*on_demand)() = nullptr;

void tell(const BamEngine& engine) {
    if (engine.line != 0) interrupt_raise(engine.line);
}

void wake_reader(std::uint32_t fifo) {
    for (const auto& [place, pipe] : pipes) {
        if (pipe.fifo != fifo || pipe.fills || !pipe.enabled || !pipe.wakes) continue;
        // The bit is the pipe's number, so pipe 3 sets 0x8 and numbers must stay below 32.
        events[place.first].woken |= 1u << place.second;
        tell(*bam_engine(place.first));
    }
}

}  // namespace

const BamEngine* bam_engine(std::uint32_t base) {
    const auto found =
        std::ranges::find(kEngines, base, [](const BamEngine* engine) { return engine->base; });
    return found == std::end(kEngines) ? nullptr : *found;
}

// The first use of a number creates a disabled pipe of size 0.
BamPipe& bam_pipe(const BamEngine& engine, unsigned pipe) { return pipes[{engine.base, pipe}]; }

bool bam_is_empty(const BamEngine& engine, unsigned pipe) {
    return fifos[bam_pipe(engine, pipe).fifo].empty();
}

void bam_flush(const BamEngine& engine, unsigned pipe) {
    fifos[bam_pipe(engine, pipe).fifo].clear();
}

BamEvents bam_take_events(const BamEngine& engine) {
    return std::exchange(events[engine.base], {});
}

std::size_t bam_put(const BamEngine& engine, unsigned pipe, std::span<const std::uint8_t> data) {
    const BamPipe& end = bam_pipe(engine, pipe);
    if (!end.enabled || !end.fills) return 0;
    auto& fifo = fifos[end.fifo];
    // The inner limit keeps the subtraction from wrapping when the size was set below what already
    // waits: size 16 with 20 bytes queued gives 16 - 16 = 0.
    const std::size_t room = end.size - std::min<std::size_t>(end.size, fifo.size());
    const std::size_t count = std::min(data.size(), room);
    // Must be worked out before the insert, which ends the emptiness.
    const bool wakes = fifo.empty() && count != 0;
    fifo.insert(fifo.end(), data.begin(), data.begin() + count);
    if (wakes) wake_reader(end.fifo);
    if (on_offer != nullptr) on_offer();
    return count;
}

std::size_t bam_get(const BamEngine& engine, unsigned pipe, std::span<std::uint8_t> to) {
    const BamPipe& end = bam_pipe(engine, pipe);
    if (!end.enabled || end.fills) return 0;
    auto& fifo = fifos[end.fifo];
    const std::size_t count = std::min(to.size(), fifo.size());
    std::copy_n(fifo.begin(), count, to.begin());
    fifo.erase(fifo.begin(), fifo.begin() + count);
    // Comes after the erase, so that the producer finds room; what it adds waits for the next
    // call.
    if (on_demand != nullptr) on_demand();
    return count;
}

void bam_on_offer(void (*offered)()) { on_offer = offered; }
void bam_on_demand(void (*asked)()) { on_demand = asked; }

void bam_fail(const BamEngine& engine) {
    events[engine.base].failed = true;
    tell(engine);
}

}  // namespace hw
