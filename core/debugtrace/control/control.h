// The control of the trace hardware: where the trace goes, and which sources feed it. For threads.
// The first call attaches the devices and votes their clock, for good.
//
//     control.cpp   the start, the devices, the sources
//     sinks.cpp     the modes of the memory controller
//     stream.cpp    the USB port of two of them
//     crash.cpp     what a fatal error saves
//     commands.cpp  the diagnostic commands, which docs/trace.md lists
#pragma once

#include <cstdint>
#include <span>

enum dbgss_result : std::uint8_t {
    kDbgssDone = 0,
    kDbgssFailed = 1,
    kDbgssNoDevice = 2,  // or not started yet
    kDbgssUnsupported = 3,
    kDbgssForeignAddress = 4,
    kDbgssFusedOff = 5,  // also a register's address that is not aligned
    kDbgssRefused = 6,
    kDbgssNoSuch = 255,  // block, setting or pin
};

enum dbgss_sink : std::uint8_t {
    kDbgssSinkInternal = 0,
    kDbgssSinkRam = 1,
    kDbgssSinkFifo = 2,
    kDbgssSinkUsb = 3,
    kDbgssSinkUsbStreaming = 4,
    kDbgssSinkCardPins = 6,
    kDbgssSinkUsbStreaming2 = 8,
    kDbgssNoSink = 255,
};
inline bool dbgss_sink_is_usb_mode(std::uint8_t mode) {
    return mode == kDbgssSinkUsbStreaming || mode == kDbgssSinkUsbStreaming2;
}

void dbgss_control_init();  // start-up row `dbgss_control`
void dbgss_dump_init();     // row `dbgss_err`; only the first call does anything

// When it fails, the sink before goes on.
dbgss_result dbgss_control_set_sink(std::uint8_t mode);
dbgss_result dbgss_control_get_sink(std::uint8_t* mode);

dbgss_result dbgss_control_set_source(bool on);
dbgss_result dbgss_control_get_source_state(std::uint8_t* on);
dbgss_result dbgss_control_set_hw_events(bool on);
dbgss_result dbgss_control_get_hw_event_state(std::uint8_t* on);
dbgss_result dbgss_hwevent_set_reg(std::uint32_t address, std::uint32_t value);
dbgss_result dbgss_control_set_timestamp_freq(std::uint32_t value);
dbgss_result dbgss_control_set_timestamp(std::uint32_t value);
dbgss_result dbgss_control_set_trace_gpio(std::uint32_t index);

dbgss_result dbgss_control_set_etm(bool on);  // this processor's own trace
bool dbgss_control_get_etm();
dbgss_result dbgss_control_set_funnel_port(const char* name, bool on);

// Cross triggers, as core/debugtrace/blocks has them.
dbgss_result dbgss_control_cti_map(const char* block, bool map, bool output, std::uint8_t trigger,
                                   std::uint8_t channel);
dbgss_result dbgss_control_cti_reset(const char* block);
dbgss_result dbgss_control_cti_query(const char* block, std::uint8_t what,
                                     std::span<std::uint32_t> words, std::uint32_t* count);
