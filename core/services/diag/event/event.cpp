/*
 * Queues reported events in a byte ring and packs them for the host. event_report_payload_ext()
 * filters, stamps and appends them; event_drain() takes them out once the gather timer has run or
 * 128 are waiting. The first event after a quiet time only wakes the task, which starts the timer;
 * its callback sets `is_due` and asks for another drain.
 */
#include "core/services/diag/event/event.h"

#include <array>
#include <atomic>

#include "core/services/diag/diagbuf/encoder.h"
#include "core/services/diag/event/masks.h"
#include "core/services/diag/osal/osal.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/time/time.h"
#include "platform/bytes/bytes.h"
#include "platform/bytes/ring.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint8_t kCommand = 96;

constexpr unsigned kMostInPacket = 50;
constexpr std::size_t kPacketIsFull = 512;
constexpr std::uint32_t kSendAtOnce = 128;
constexpr std::uint32_t kGatherMs = 1000;

// The id's word on the wire.
constexpr unsigned kLengthPlace = 13;  // 0 to 2 bytes of payload; 3: a length byte comes first
constexpr std::uint16_t kShortTime = 0x8000;

struct Event {  // in the queue, followed by its payload
    std::uint64_t time;
    std::uint32_t parameter;
    std::uint16_t id;
    std::uint8_t version;
    std::uint8_t length;

    // One wrapper in front of the packet speaks for all its events, so they must agree in both.
    bool fits_behind(const Event& first) const {
        return version == first.version && parameter == first.parameter;
    }
};
static_assert(sizeof(Event) == 16);

constexpr std::size_t kLongestOnWire = 2 + 8 + 1 + 255;

// Events are added with interrupts masked, and taken by the diagnostic task.
ByteRing<8192> queue;
std::atomic<std::uint32_t> queued = 0;

timer_type gather_timer;
std::atomic<bool> is_gathering = false;
std::atomic<bool> is_due = false;

diagbuf_encoder encoder(kDiagbufEvents);
diagbuf_packet packet;
std::array<std::uint8_t, kDiagbufWrapper + 3> head;  // command and length behind the wrapper
// A packet takes no more events once it has 512 bytes, so the last one may begin at 511 and add
// 266: 777 bytes at most.
std::array<std::uint8_t, kPacketIsFull + kLongestOnWire> body;

bool peek(Event& event) {
    return queue.peek({reinterpret_cast<std::uint8_t*>(&event), sizeof event}) != 0;
}

// Event 0x126 with three bytes and a short time has the word 0x126 | 3 << 13 | 0x8000 = 0xE126. A
// short time is bits 8 to 23, used when everything above bit 15 equals the previous event's time:
// after 0x120000, 0x123456 goes out as 0x1234.
void take(const Event& event, std::uint64_t time_before, ByteWriter& out) {
    const bool is_short = event.time >> 16 == time_before >> 16;
    const unsigned length_code = event.length < 3 ? event.length : 3;
    out.le16(event.id | length_code << kLengthPlace | (is_short ? kShortTime : 0));
    if (is_short) {
        out.le16(static_cast<std::uint16_t>(event.time >> 8));
    } else {
        out.le64(event.time);
    }
    if (length_code == 3) out.u8(event.length);
    std::array<std::uint8_t, 255> payload;
    queue.peek({payload.data(), event.length}, sizeof event);
    out.bytes(payload.data(), event.length);
    queue.drop(sizeof event + event.length);
    --queued;
}

// Needs at least one queued event. An event with another version or parameter ends the packet and
// opens the next one.
void make_packet() {
    Event first, event;
    peek(first);
    std::uint64_t time_before = ~first.time;  // the first one has its whole time
    ByteWriter events(body);
    for (unsigned i = 0; i < kMostInPacket && events.size() < kPacketIsFull; ++i) {
        if (!peek(event) || !event.fits_behind(first)) break;
        take(event, time_before, events);
        time_before = event.time;
    }

    ByteWriter out(head);
    if (first.version == 1) diagbuf_write_wrapper(out, first.parameter);
    out.u8(kCommand);
    out.le16(static_cast<std::uint16_t>(events.size()));
    packet.clear();
    packet.add(head.data(), out.size());
    packet.add(body.data(), events.size());
}

}  // namespace

std::atomic<event_outlet> event_trace_outlet = nullptr;

int event_report_payload_ext(std::uint16_t id, std::uint8_t length, const void* payload,
                             std::uint32_t version, const std::uint32_t* parameter) {
    if (version > 1 || (version == 1 && parameter == nullptr)) return 0;
    if (!event_masks::is_wanted(id)) return 0;
    // Without a payload the length is ignored and the event goes out bare.
    if (payload == nullptr) length = 0;
    if (const event_outlet outlet = event_trace_outlet) {
        outlet(id, {static_cast<const std::uint8_t*>(payload), length},
               version == 1 ? parameter : nullptr);
        return 1;
    }
    const Event event{.time = time_get_ts(),
                      .parameter = version == 1 ? *parameter : 0,
                      .id = id,
                      .version = static_cast<std::uint8_t>(version),
                      .length = length};
    {
        const kernel::InterruptLock lock;
        // Asks for header and payload together, since half an event would shift everything read
        // after it.
        if (queue.room() < sizeof event + length) return 0;
        queue.write({reinterpret_cast<const std::uint8_t*>(&event), sizeof event});
        queue.write({static_cast<const std::uint8_t*>(payload), length});
        ++queued;
    }
    // The task starts the timer: an interrupt could not.
    if ((!is_gathering && !is_due) || queued == kSendAtOnce) diag_request_drain();
    return 1;
}

void event_init() {
    osal_def_timer_cb(
        &gather_timer,
        [](std::uint32_t) {
            is_gathering = false;
            is_due = true;
            diag_request_drain();
        },
        0);
}

int event_drain() {
    // `head` and `body` belong to the packet under way until it has gone out; make_packet() would
    // overwrite them.
    if (!encoder.encode()) return 2;
    if (queued >= kSendAtOnce) is_due = true;
    if (is_due) {
        while (queued != 0) {
            make_packet();
            encoder.begin(packet);
            // `is_due` stays set, so the next drain goes on with the remaining events.
            if (!encoder.encode()) return 2;
        }
        encoder.flush();
        is_due = false;
    }
    // One timer serves the whole batch. If 128 events were sent early, a timer already running
    // goes on, so the next batch may leave in less than a second.
    if (queued != 0 && !is_gathering.exchange(true)) osal_set_timer(&gather_timer, kGatherMs);
    return 0;
}
