/*
 * Holds one bit for each of 4096 event ids and lets the host's commands change them. The mask
 * commands work through kMasks, a set of functions over these bits, while command 96 sets or
 * clears them all directly. Reporters ask is_wanted() before queueing, so a change affects later
 * reports and leaves queued events alone.
 */
#include "core/services/diag/event/masks.h"

#include <bitset>

#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/masks/mask_commands.h"
#include "core/services/diag/signals/diag_signals.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint16_t kIds = 4096;
std::bitset<kIds> wanted;

bool get(std::uint16_t id, std::uint32_t* mask) {
    *mask = event_masks::is_wanted(id);
    return id < kIds;
}
// Tells which ids exist, whatever the host has chosen.
bool get_built(std::uint16_t id, std::uint32_t* mask) {
    *mask = id < kIds;
    return id < kIds;
}
bool set(std::uint16_t id, std::uint32_t mask) {
    if (id >= kIds) return false;
    wanted[id] = mask != 0;
    return true;
}
void set_all(std::uint32_t mask) { mask != 0 ? wanted.set() : wanted.reset(); }
void changed() { diag_masks_changed(kDiagEventMasks); }

constexpr mask_set kMasks{
    .range_count = 1,
    .range =
        [](std::size_t) {
            return mask_range{0, kIds - 1};
        },
    .get = get,
    .get_built = get_built,
    .set = set,
    .set_all = set_all,
    .changed = changed,
};

}  // namespace

// The range comes first, since indexing a bitset beyond its size is undefined.
bool event_masks::is_wanted(std::uint16_t id) { return id < kIds && wanted[id]; }

const mask_set& event_mask_set() { return kMasks; }
bool event_reporting() { return wanted.any(); }

void* event_report_command(const void* request, std::uint16_t length) {
    ByteReader in(request, length);
    const std::uint8_t command = in.u8();
    const std::uint8_t on = in.u8();
    // One check covers both reads, so a request of one byte fails before any mask changes.
    if (!in.ok()) return diagpkt_err_rsp(kDiagBadLength, request, length);
    if (on > 1) return diagpkt_err_rsp(kDiagBadParameters, request, length);
    // Done before the answer is allocated, so the masks hold even when that returns null.
    set_all(on);
    changed();
    void* report = diagpkt_alloc(command, 3);
    // The two bytes left at zero are the length of a report without events.
    if (report != nullptr) ByteWriter(report, 3).bytes(std::array<std::uint8_t, 3>{command});
    return report;
}
void* event_mask_command(const void* request, std::uint16_t length) {
    return mask_command(kMasks, request, length);
}
void* event_stream_mask_command(const void* request, std::uint16_t length) {
    return mask_stream_command(kMasks, request, length);
}
