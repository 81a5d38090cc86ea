// The drivers of the trace blocks. Operations answer 0, or -1 for a name, number or mode that the
// block does not have. Their callers keep out of each other's way.
#pragma once

#include <cstdint>
#include <span>

#include "core/systemdrivers/dal/driver.h"

// ---- The source of software trace. It cannot be attached on a chip where it is fused off.

inline constexpr std::uint32_t kTraceSourceId = 0x200014D;

enum trace_source_item : std::uint32_t {
    kTraceSourceEnabled = 0,
    kTraceSourceHardwareEvents = 2,
    kTraceSourceStampPeriod = 11,
    kTraceSourceStamp = 12,
};

struct TraceSourceInterface {
    DalDeviceInterface common;
    int (*get)(DalDeviceHandle*, trace_source_item item, std::uint32_t* value);
    int (*set)(DalDeviceHandle*, trace_source_item item, std::uint32_t value);
    // The four items in that order, a word each. Also at a fatal error.
    int (*save_registers)(DalDeviceHandle*, std::span<std::uint8_t> to, std::uint32_t* length);
};
extern const DalDriverInfo trace_source_driver;

// ---- Its stimulus ports

inline constexpr std::uint32_t kTracePortsId = 0x200014E;
inline constexpr std::uint32_t kTracePortsVersion = 0x10001;

struct TracePortsInterface {
    DalDeviceInterface common;
    // Tries the next port from `*port` on that nobody has.
    int (*allocate)(DalDeviceHandle*, std::uint8_t* port);
    int (*free)(DalDeviceHandle*, std::uint8_t port);
};
extern const DalDriverInfo trace_ports_driver;

// ---- The funnels

inline constexpr std::uint32_t kTraceFunnelId = 0x200014F;

struct TraceFunnelInterface {
    DalDeviceInterface common;
    int (*set_port)(DalDeviceHandle*, const char* name, bool enable);
};
extern const DalDriverInfo trace_funnel_driver;

// ---- "DALDEVICEID_TMC", the memory controller. No operation takes a lock.

inline constexpr std::uint32_t kTmcThreshold = 2;  // bytes that may wait to be streamed

struct TmcInterface {
    DalDeviceInterface common;
    int (*set_mode)(DalDeviceHandle*, std::uint32_t mode);
    int (*get_mode)(DalDeviceHandle*, std::uint32_t* mode);
    int (*enable)(DalDeviceHandle*, bool on);
    int (*set_buffer)(DalDeviceHandle*, std::span<std::uint8_t> memory);  // written from its begin
    int (*set_parameter)(DalDeviceHandle*, std::uint32_t parameter, std::uint32_t value);
    int (*get_write_offset)(DalDeviceHandle*, std::uint32_t* offset);
    int (*release)(DalDeviceHandle*, std::uint32_t bytes);  // they have been streamed
    int (*flush)(DalDeviceHandle*, std::uint32_t how);
    // A word each: mode, enabled, the RAM buffer's size, write offset and whether it has wrapped,
    // records taken, records lost.
    int (*save_registers)(DalDeviceHandle*, std::span<std::uint8_t> to, std::uint32_t* length);
    // The internal buffer, oldest byte first.
    int (*save_internal)(DalDeviceHandle*, std::span<std::uint8_t> to, std::uint32_t* length);
};
extern const DalDriverInfo tmc_driver;

// ---- "DALDEVICEID_HWEVENT"

inline constexpr int kHweventUnaligned = 2;
inline constexpr int kHweventForeignAddress = 3;

struct HweventInterface {
    DalDeviceInterface common;
    int (*enable)(DalDeviceHandle*);
    int (*apply_boot_configuration)(DalDeviceHandle*);
    int (*set_register)(DalDeviceHandle*, std::uint32_t address, std::uint32_t value);
};
extern const DalDriverInfo hwevent_driver;

// ---- "DALDEVICEID_CTI": cross triggers, which configure the trace sources

enum cti_query : std::uint8_t { kCtiInputs, kCtiOutputs, kCtiChannels };

struct CtiInterface {
    DalDeviceInterface common;
    int (*map)(DalDeviceHandle*, const char* block, bool output, std::uint8_t trigger,
               std::uint8_t channel);
    int (*unmap)(DalDeviceHandle*, const char* block, bool output, std::uint8_t trigger,
                 std::uint8_t channel);
    int (*reset)(DalDeviceHandle*, const char* block);
    // Words with a bit a channel: one for each trigger, or that of the active channels.
    int (*query)(DalDeviceHandle*, const char* block, std::uint8_t what,
                 std::span<std::uint32_t> words, std::uint32_t* count);
    int (*set)(DalDeviceHandle*, const char* block, std::uint8_t channel, bool active);
};
extern const DalDriverInfo cti_driver;

// ---- "DALDEVICEID_TPDA" and "DALDEVICEID_TPDM": aggregators, and the monitors that feed them

struct TpdaInterface {
    DalDeviceInterface common;
    int (*set_port)(DalDeviceHandle*, const char* monitor, bool enable);
    int (*set)(DalDeviceHandle*, const char* aggregator, std::uint8_t setting, std::uint32_t value);
};
extern const DalDriverInfo tpda_driver;

struct TpdmInterface {
    DalDeviceInterface common;
    int (*set_dataset)(DalDeviceHandle*, const char* monitor, std::uint8_t dataset, bool enable);
    int (*get)(DalDeviceHandle*, const char* monitor, std::uint8_t bank, std::uint8_t setting,
               std::uint32_t* value);
    int (*set)(DalDeviceHandle*, const char* monitor, std::uint8_t bank, std::uint8_t setting,
               std::uint32_t value);
};
extern const DalDriverInfo tpdm_driver;
