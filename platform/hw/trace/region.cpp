// A file of its own: only a program that asks for the region carries it.
#include "platform/hw/reset.h"
#include "platform/hw/trace/trace.h"

namespace hw::trace {
namespace {

alignas(8) HW_KEPT std::uint8_t region[kDumpSize + kRamBufferSize];

}  // namespace

std::span<std::uint8_t> kept_region() { return region; }

}  // namespace hw::trace
