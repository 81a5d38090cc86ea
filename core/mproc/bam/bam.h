// The engines that move data between the chip's peripherals without the processor.
//
// A pipe of an engine is one end of a queue in memory, its data FIFO. Two pipes whose
// configurations name the same FIFO are connected: what the peripheral at one end puts in, the one
// at the other end gets, while both pipes are enabled.
#pragma once

#include <cstdint>

using bam_handle = struct bam_device*;
using bam_pipe_handle = struct bam_pipe*;

struct bam_device_config {
    std::uint32_t physical_base = 0;  // names the engine
    std::uint32_t virtual_base = 0;   // filled by `bam_init` when 0
    std::uint32_t interrupt = 0;      // 0: none, so no events either
    std::uint32_t threshold = 0;
    std::uint32_t options = 0;
    std::uint32_t reserved[2] = {};
};
static_assert(sizeof(bam_device_config) == 28);

enum bam_event : std::uint32_t {
    kBamPipeWakeUp = 4,  // data has come into a pipe that was empty
    kBamError = 7,       // the engine has stopped
};

// Both are called in interrupt context.
using bam_notify_callback = void (*)(std::uint32_t event);
using bam_pipe_callback = void (*)(void* context, std::uint32_t event);

struct bam_pipe_config {
    std::uint32_t options = 0;
    std::uint8_t direction = 0;  // kBamPipeOut or kBamPipeIn
    std::uint8_t mode = 0;  // 0: the other end is a pipe of another engine; there is no other mode
    std::uint16_t peer_pipe = 0;
    std::uint32_t descriptor_fifo = 0;
    std::uint32_t descriptor_fifo_size = 0;
    std::uint32_t threshold = 0;
    std::uint32_t peer_base = 0;  // physical base of the engine at the other end
    std::uint32_t data_fifo = 0;
    std::uint32_t data_fifo_size = 0;
    bam_pipe_callback callback = nullptr;  // gets the pipe's events, or null
    void* context = nullptr;
    std::uint32_t reserved[2] = {};
};
static_assert(sizeof(bam_pipe_config) == 48);

inline constexpr std::uint8_t kBamPipeOut = 0;  // the peripheral takes data out of the FIFO
inline constexpr std::uint8_t kBamPipeIn = 1;   // the peripheral puts data into it

struct bam_info {
    std::uint32_t pipes;
};

// Null when there is no such engine or it has been initialised already. `notify` (or null) gets the
// engine's own events.
bam_handle bam_init(bam_device_config* config, bam_notify_callback notify);

// The rest answers 0 on success, else -1.

int bam_get_info(bam_handle bam, bam_info* info);
// Disables all pipes and empties them. They keep their configuration and can be enabled again.
int bam_reset(bam_handle bam);
// Ends the engine and all its pipes. Callers pass 1.
int bam_deinit(bam_handle bam, std::uint32_t disable);

// Null when there is no such pipe, it is in use, or the configuration has no data FIFO. `result`
// (or null) gets 0 or -1.
bam_pipe_handle bam_pipe_init(bam_handle bam, std::uint32_t pipe, const bam_pipe_config* config,
                              int* result);
int bam_pipe_deinit(bam_pipe_handle pipe);
int bam_pipe_enable(bam_pipe_handle pipe);
int bam_pipe_disable(bam_pipe_handle pipe);
// Turns event `kBamPipeWakeUp` on (with the options below, there are no others) or off.
int bam_pipe_setirqmode(bam_pipe_handle pipe, std::uint32_t on, std::uint32_t options);
inline constexpr std::uint32_t kBamWakeUpOptions = 0x04000004;

int bam_pipe_isempty(bam_pipe_handle pipe);  // 1 when empty or no pipe, else 0

int bam_drv_init();  // start-up row `bam_drv`
