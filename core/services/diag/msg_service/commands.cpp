#include "core/services/diag/masks/mask_commands.h"
#include "core/services/diag/msg_service/masks.h"
#include "core/services/diag/msg_service/msg_service.h"

namespace {

constexpr mask_set kMasks{
    .range_count = msg_masks::kRanges,
    .range = msg_masks::range,
    .get = msg_masks::get,
    .get_built = msg_masks::get_built,
    .set = msg_masks::set,
    .set_all = msg_masks::set_all,
    .changed = msg_masks::changed,
};

}  // namespace

const mask_set& msg_mask_set() { return kMasks; }

void* msg_config_command(const void* request, std::uint16_t length) {
    return mask_command(kMasks, request, length);
}
void* msg_stream_config_command(const void* request, std::uint16_t length) {
    return mask_stream_command(kMasks, request, length);
}
void* msg_ranges_command(const void* request, std::uint16_t) {
    return mask_ranges_command(kMasks, request);
}
void* msg_built_masks_command(const void* request, std::uint16_t length) {
    return mask_built_command(kMasks, request, length);
}
