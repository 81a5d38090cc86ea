/*
 * Writes debug messages as records of varying length into a ring in kept RAM.
 * f3_trace_set_control() installs f3_trace_save() as the message outlet; each call filters by
 * site, builds its record on the stack, reserves a place and copies it there. No lock is taken:
 * reserve() gives concurrent callers different places by an atomic exchange.
 */
#include "core/services/diag/f3_trace/f3_trace.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>

#include "core/debugtools/image_version.h"
#include "core/services/msg/msg.h"
#include "core/services/time/time.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/reset.h"

namespace {

constexpr std::uint32_t kMagic = 0xA55A6BB6;
constexpr std::uint32_t kRingSize = sizeof(f3_trace_memory::ring);
constexpr std::uint32_t kMostKinds = 3;
constexpr std::size_t kLongestRecord = 10 + 6 + 4 * kMsgArguments;

// A dump of the kept RAM has it.
HW_KEPT f3_trace_memory trace;

std::atomic<std::uint32_t> next = 0;  // where the next record begins
std::atomic<bool> wrapped = false;
std::atomic<bool> initialised = false;

std::atomic<std::uint8_t> control = 0;
std::atomic<std::uint8_t> detail = 0;

// With kF3TraceOnlySent a non-null `time` alone decides and the level is ignored. Otherwise the
// site's mask must share a bit with the upper five of `detail`.
bool is_wanted(const msg_hash_rec& site, const std::uint64_t* time) {
    if ((control & kF3TraceOnlySent) != 0) return time != nullptr;
    return (site.ss_mask & detail >> 3) != 0;
}

// How many bytes less than four are enough for each.
unsigned spared_bytes(std::span<const std::uint32_t> words) {
    // The widest word sets the size for all: 0x12 and 0x1234 combine to 0x1236, below 1 << 16, so
    // two bytes of each are spared. An empty span gives 3.
    std::uint32_t all = 0;
    for (const std::uint32_t word : words) all |= word;
    return all < 1 << 8 ? 3 : all < 1 << 16 ? 2 : all < 1 << 24 ? 1 : 0;
}

// If another context moves `next` first, the exchange fails and loads the new value into `at`, and
// the end is computed again. Ten bytes from 65530 leave `next` at 4.
std::uint32_t reserve(std::uint32_t length) {
    std::uint32_t at = next, end;
    do {
        end = at + length;
    } while (!next.compare_exchange_weak(at, end % kRingSize));
    if (end >= kRingSize) wrapped = true;
    return at;
}

void store(std::span<const std::uint8_t> record) {
    const std::uint32_t at = reserve(static_cast<std::uint32_t>(record.size()));
    // A record across the end is split: from 65530, six of ten bytes go there and four to the
    // start. Otherwise the second copy is empty.
    const std::size_t first = std::min<std::size_t>(record.size(), kRingSize - at);
    std::memcpy(&trace.ring[at], record.data(), first);
    std::memcpy(&trace.ring[0], record.data() + first, record.size() - first);
}

}  // namespace

const f3_trace_memory* const f3_trace_header = &trace;

int f3_trace_init() {
    if (initialised.exchange(true)) return 0;
    next = 0;
    wrapped = false;
    // Clears the fields in front of the ring; the ring's old content stays.
    std::memset(&trace, 0, offsetof(f3_trace_memory, ring));
    trace.self = &trace;
    std::snprintf(trace.image, sizeof trace.image, "%s", kImageVersion);
    return 1;
}

void f3_trace_save(const void* site, const std::uint32_t* words, std::uint32_t count,
                   const std::uint64_t* time, std::uint32_t kind) {
    if (site == nullptr || kind >= kMostKinds || (control & kF3TraceOn) == 0) return;
    if (!is_wanted(*static_cast<const msg_hash_rec*>(site), time)) return;
    if (!initialised) f3_trace_init();

    const bool has_arguments = (detail & kF3TraceArguments) != 0;
    const bool has_time = (detail & kF3TraceTime) != 0;
    const std::span arguments(words, has_arguments ? std::min(count, kMsgArguments) : 0);
    const unsigned spared = spared_bytes(arguments);

    std::array<std::uint8_t, kLongestRecord> record;
    ByteWriter out(record);
    out.le32(kMagic);
    // Two arguments with two bytes spared, a time and kind 0 give 1 | 2 | 8 | 0x200 | 0x2000 =
    // 0x220B.
    out.le16(static_cast<std::uint16_t>(has_arguments | has_time << 1 | spared << 2 | kind << 4 |
                                        arguments.size() << 8 | 1 << 13));
    out.le32(err_word(site));
    if (has_time) {
        const std::uint64_t stamp = time != nullptr ? *time : time_get_ts();
        out.le32(static_cast<std::uint32_t>(stamp));
        out.le16(static_cast<std::uint16_t>(stamp >> 32));
    }
    for (const std::uint32_t argument : arguments) out.bytes(&argument, 4 - spared);
    store(out.written());
}

void f3_trace_set_control(std::uint8_t new_control, std::uint8_t new_detail) {
    // Stored before the outlet is installed, as f3_trace_save() returns at once unless it finds
    // kF3TraceOn here.
    control = new_control;
    detail = new_detail;
    msg::outlets.trace = (new_control & kF3TraceOn) != 0 ? f3_trace_save : nullptr;
}
