// A message for each range of ids.
#include "core/services/diag/event/event.h"
#include "core/services/diag/forward/parts.h"
#include "core/services/diag/log/log.h"
#include "core/services/diag/masks/mask_commands.h"
#include "core/services/diag/msg_service/msg_service.h"
#include "core/services/diag/signals/diag_signals.h"
#include "platform/bytes/bytes.h"

namespace {

using Write = void (*)(ByteWriter& out, const mask_set& masks, mask_range range);

std::uint32_t mask_of(const mask_set& masks, std::uint32_t id) {
    std::uint32_t mask = 0;
    masks.get(static_cast<std::uint16_t>(id), &mask);
    return mask;
}

void write_words(ByteWriter& out, const mask_set& masks, mask_range range) {
    for (std::uint32_t id = range.first; id <= range.last; ++id) out.le32(mask_of(masks, id));
}

void write_bits(ByteWriter& out, const mask_set& masks, mask_range range) {
    for (std::uint32_t id = range.first; id <= range.last; id += 8) {
        std::uint8_t byte = 0;
        for (unsigned bit = 0; bit < 8; ++bit) byte |= (mask_of(masks, id + bit) != 0) << bit;
        out.u8(byte);
    }
}

bool send(diag_link_message id, std::uint8_t preset, const mask_set& masks, Write write) {
    for (std::size_t i = 0; i < masks.range_count; ++i) {
        const mask_range range = masks.range(i);
        std::uint8_t data[1024];
        ByteWriter out(data);
        out.u8(preset);
        out.le16(range.first);
        out.le16(range.last);
        write(out, masks, range);
        if (!diagcomm_ctrl_send_mult_pkt(id, out.written(), false)) return false;
    }
    return true;
}

}  // namespace

bool diagcomm_ctrl_send_masks_of(std::uint8_t kind, std::uint8_t preset) {
    if (kind == kDiagMsgMasks) return send(kDiagLinkMsgMasks, preset, msg_mask_set(), write_words);
    if (kind == kDiagLogMasks) return send(kDiagLinkLogMasks, preset, log_mask_set(), write_bits);
    return send(kDiagLinkEventMasks, preset, event_mask_set(), write_bits);
}
