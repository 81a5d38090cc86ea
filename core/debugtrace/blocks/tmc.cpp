// The trace memory controller.
#include <algorithm>

#include "core/debugtrace/blocks/blocks.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/trace/trace.h"
#include "platform/kernel/kernel.h"

namespace {

using hw::trace::controller;

int set_mode(DalDeviceHandle*, std::uint32_t mode) {
    if (mode > hw::trace::kStreaming && mode != hw::trace::kCardPins) return kDalFailure;
    controller.mode = static_cast<hw::trace::Mode>(mode);
    return kDalOk;
}

int get_mode(DalDeviceHandle*, std::uint32_t* mode) {
    *mode = controller.mode;
    return kDalOk;
}

int flush(DalDeviceHandle*, std::uint32_t) {
    const kernel::InterruptLock lock;
    hw::trace::flush();
    return kDalOk;
}

int enable(DalDeviceHandle* tmc, bool on) {
    controller.enabled = on;
    return flush(tmc, 0);
}

int set_buffer(DalDeviceHandle*, std::span<std::uint8_t> memory) {
    const kernel::InterruptLock lock;
    controller.ram = {memory};
    controller.unread = 0;
    return kDalOk;
}

int set_parameter(DalDeviceHandle*, std::uint32_t parameter, std::uint32_t value) {
    if (parameter != kTmcThreshold) return kDalFailure;
    controller.threshold = value;
    return kDalOk;
}

int get_write_offset(DalDeviceHandle*, std::uint32_t* offset) {
    *offset = controller.ram.write_at;
    return kDalOk;
}

int release(DalDeviceHandle*, std::uint32_t bytes) {
    const kernel::InterruptLock lock;
    controller.unread -= std::min(bytes, controller.unread);
    return kDalOk;
}

int save_registers(DalDeviceHandle*, std::span<std::uint8_t> to, std::uint32_t* length) {
    ByteWriter out(to);
    out.le32(controller.mode);
    out.le32(controller.enabled);
    out.le32(controller.ram.memory.size());
    out.le32(controller.ram.write_at);
    out.le32(controller.ram.has_wrapped);
    out.le32(controller.records);
    out.le32(controller.lost);
    *length = out.size();
    return out.ok() ? kDalOk : kDalFailure;
}

int save_internal(DalDeviceHandle*, std::span<std::uint8_t> to, std::uint32_t* length) {
    const kernel::InterruptLock lock;
    const hw::trace::Ring& ring = controller.internal;
    ByteWriter out(to);
    if (ring.has_wrapped) out.bytes(ring.memory.subspan(ring.write_at));
    out.bytes(ring.memory.first(ring.write_at));
    *length = out.size();
    return out.ok() ? kDalOk : kDalFailure;
}

DalDriverContext<1> driver;
extern const TmcInterface kInterface;

constexpr TmcInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>},
    .set_mode = set_mode,
    .get_mode = get_mode,
    .enable = enable,
    .set_buffer = set_buffer,
    .set_parameter = set_parameter,
    .get_write_offset = get_write_offset,
    .release = release,
    .flush = flush,
    .save_registers = save_registers,
    .save_internal = save_internal,
};

}  // namespace

const DalDriverInfo tmc_driver = {kInterface.common.attach, 0, nullptr};
