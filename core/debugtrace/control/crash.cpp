// What a fatal error saves in front of the RAM buffer. Each area has a header of four words: a
// version, a mark once it is saved, and the offset and the length of its data.
#include <utility>

#include "core/debugtools/err.h"
#include "core/debugtrace/control/devices.h"
#include "core/debugtrace/dump/dump.h"
#include "platform/bytes/bytes.h"

namespace {

using dbgss::devices;

constexpr std::uint32_t kSavedMark = 0x42445953;
constexpr std::uint32_t kFlushAndStop = 2;

struct Area {
    std::uint32_t header, data, size;
};
constexpr Area kControllerRegisters{0x1000, 0x2000, 0x1000};
constexpr Area kInternalBuffer{0x3000, 0x4000, 0x1000};
constexpr Area kSourceRegisters{0x5000, 0x6000, 0xC000};

constexpr struct {
    std::uint32_t id, offset, size;
} kRegions[] = {{256, 0x1000, 0x3000}, {257, 0x4000, 4096}, {240, 0x5000, 20'480}};

void write_header(const Area& area, std::uint32_t mark, std::uint32_t length) {
    ByteWriter out(product_dump_get_info().subspan(area.header));
    for (const std::uint32_t word : {1u, mark, area.data, length}) out.le32(word);
}

template <typename Operation>
void save(const Area& area, DalDeviceHandle* device, Operation operation) {
    const auto to = product_dump_get_info().subspan(area.data, area.size);
    std::uint32_t length = 0;
    if (device == nullptr || dal_call(device, operation, to, &length) != kDalOk) return;
    write_header(area, kSavedMark, length);
}

void save_at_crash() {
    static bool is_saved = false;
    std::uint32_t mode;
    if (devices.tmc == nullptr || dal_call(devices.tmc, &TmcInterface::get_mode, &mode) != kDalOk) {
        return;
    }
    if (mode > kDbgssSinkRam || std::exchange(is_saved, true)) return;
    dal_call(devices.tmc, &TmcInterface::flush, kFlushAndStop);
    save(kControllerRegisters, devices.tmc, &TmcInterface::save_registers);
    save(kSourceRegisters, devices.source, &TraceSourceInterface::save_registers);
    if (mode == kDbgssSinkInternal)
        save(kInternalBuffer, devices.tmc, &TmcInterface::save_internal);
    // What is written after this would not fit the saved registers.
    dal_call(devices.tmc, &TmcInterface::enable, false);
}

}  // namespace

void dbgss_dump_init() {
    static bool is_prepared = false;
    if (std::exchange(is_prepared, true)) return;
    product_dump_init();
    for (const Area& area : {kControllerRegisters, kInternalBuffer, kSourceRegisters}) {
        write_header(area, 0, area.size);
    }
    for (const auto& [id, offset, size] : kRegions) product_dump_add_region(id, offset, size);
    err_crash_cb_register(save_at_crash);
}
