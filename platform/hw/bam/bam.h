// The engines that move data between peripherals. An engine has pipes; a pipe is one end of a queue
// in memory, its FIFO. Pipes that name the same FIFO address are the two ends of one queue.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace hw {

struct BamEngine {
    std::uint32_t base;
    unsigned line;  // rising edge: there are events; 0: none
    unsigned pipes;
};
inline constexpr BamEngine kUsbBam{0x01B04000, 175, 16};
inline constexpr BamEngine kTraceBam{0x06064000, 0, 2};

// ---- Registers of an engine. The pipe exists.

const BamEngine* bam_engine(std::uint32_t base);  // null: nothing there

struct BamPipe {
    std::uint32_t fifo = 0;  // address
    std::uint32_t size = 0;
    bool fills = false;  // the peripheral puts data into the FIFO; else it takes data out
    bool enabled = false;
    bool wakes = false;  // an event tells when data comes into the empty FIFO
};
BamPipe& bam_pipe(const BamEngine& engine, unsigned pipe);
bool bam_is_empty(const BamEngine& engine, unsigned pipe);
void bam_flush(const BamEngine& engine, unsigned pipe);  // drops what is in its FIFO

struct BamEvents {
    bool failed = false;
    std::uint32_t woken = 0;  // a bit a pipe
};
BamEvents bam_take_events(const BamEngine& engine);

// ---- The peripherals' side. Both return how many bytes went through: 0 while the pipe is disabled
// or runs the other way.

std::size_t bam_put(const BamEngine& engine, unsigned pipe, std::span<const std::uint8_t> data);
std::size_t bam_get(const BamEngine& engine, unsigned pipe, std::span<std::uint8_t> to);

// For the peripheral that takes data out: called whenever data is offered to an enabled pipe.
void bam_on_offer(void (*offered)());
// For the one that puts data in: called whenever the other asks for some.
void bam_on_demand(void (*asked)());

void bam_fail(const BamEngine& engine);  // for tests: the engine stops with an error

}  // namespace hw
