// What the parts of the control share.
#pragma once

#include "core/debugtrace/blocks/blocks.h"
#include "core/debugtrace/control/control.h"
#include "core/kernel/static_mutex.h"

dbgss_result dbgss_control_open_devices();  // with the mutex held

namespace dbgss {

struct Devices {
    DalDeviceHandle *tmc, *funnel, *source, *hwevent, *cti, *tpda, *tpdm;
};
extern Devices devices;
extern StaticMutex mutex;

// Runs `operation` with the mutex held and the devices attached.
template <typename Operation>
dbgss_result with_devices(Operation operation) {
    const Lock lock(mutex);
    const dbgss_result opened = dbgss_control_open_devices();
    return opened != kDbgssDone ? opened : operation();
}

// One operation of a device, whose failure is `refusal`.
template <typename Operation, typename... Arguments>
dbgss_result call(dbgss_result refusal, DalDeviceHandle* Devices::*device, Operation operation,
                  Arguments... arguments) {
    return with_devices([&] {
        return dal_call(devices.*device, operation, arguments...) == kDalOk ? kDbgssDone : refusal;
    });
}

inline constexpr std::uint32_t kDumpBytes = 0x16000;  // of the region, before the RAM buffer
std::span<std::uint8_t> ram_buffer();

void commands_register();

// ---- The USB port. With the mutex held; the first two are false when there is no such port.

bool open_usb_pipe();
bool open_usb_stream();
void close_usb();

}  // namespace dbgss
