#include "core/debugtrace/dump/dump.h"

#include <utility>

#include "platform/bytes/bytes.h"
#include "platform/hw/trace/trace.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::size_t kTableSize = 0x1000;
constexpr std::size_t kHeadSize = 12;
constexpr std::size_t kRowSize = 12;

bool has_table = false;
std::uint32_t rows = 0;

void write_head() {
    ByteWriter out(hw::trace::kept_region().first(kHeadSize));
    out.text("TRACEMAP");
    out.le32(rows);
}

}  // namespace

void product_dump_init() {
    const kernel::InterruptLock lock;
    if (!std::exchange(has_table, true)) write_head();
}

std::span<std::uint8_t> product_dump_get_info() { return hw::trace::kept_region(); }

bool product_dump_add_region(std::uint32_t id, std::uint32_t offset, std::uint32_t size) {
    const auto region = hw::trace::kept_region();
    const kernel::InterruptLock lock;
    const std::size_t at = kHeadSize + rows * kRowSize;
    if (at + kRowSize > kTableSize || offset > region.size() || size > region.size() - offset) {
        return false;
    }
    ByteWriter out(region.subspan(at, kRowSize));
    out.le32(id);
    out.le32(offset);
    out.le32(size);
    ++rows;
    write_head();
    return true;
}
