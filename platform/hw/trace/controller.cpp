// From the stimulus ports to where the controller's mode leads.
#include <algorithm>
#include <cstring>

#include "platform/hw/bam/bam.h"
#include "platform/hw/clock.h"
#include "platform/hw/trace/records.h"
#include "platform/hw/trace/trace.h"

namespace hw::trace {
namespace {

std::uint8_t internal_memory[kInternalSize];
Alarm pipe_alarm;

// Copies in runs that end at the ring's edge: 5 bytes at position 8 of 10 go as 2 and 3, leaving
// write_at at 3. The ring must have memory, because with none the loop would make no progress;
// keep() checks that.
void put(Ring& ring, std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        const std::size_t count = std::min(bytes.size(), ring.memory.size() - ring.write_at);
        std::memcpy(&ring.memory[ring.write_at], bytes.data(), count);
        bytes = bytes.subspan(count);
        ring.write_at += count;
        if (ring.write_at != ring.memory.size()) continue;
        ring.write_at = 0;
        ring.has_wrapped = true;
    }
}

// The flush comes in an interrupt: for a new record, and when the pipe's other end asks for more.
void request_flush() {
    // An alarm already set will flush this record too, so a burst of records needs only one.
    if (controller.unread == 0 || pipe_alarm.due != kNever) return;
    bam_on_demand(request_flush);
    pipe_alarm.fire = [](void*) { flush(); };
    alarm_set(pipe_alarm, clock_now());
}

// Takes space for a whole record or none. As unread bytes can't exceed the ring, new records don't
// overwrite what hasn't been fetched. With a limit of 4096 and 4090 unread, a record of 14 bytes
// is refused.
bool reserve(std::size_t size) {
    const std::size_t limit = std::min(controller.threshold, controller.ram.memory.size());
    if (controller.unread + size > limit) return false;
    controller.unread += size;
    return true;
}

// False means that the record is lost. The two pin modes store nothing and still count it as kept;
// the modes without reserve() let the ring overwrite its oldest bytes.
bool keep(std::span<const std::uint8_t> head, Pieces payload, std::size_t size) {
    const Mode mode = controller.mode;
    if (mode == kPins || mode == kCardPins) return true;
    Ring& ring = mode == kInternal ? controller.internal : controller.ram;
    if (ring.memory.empty()) return false;
    if ((mode == kUsbPipe || mode == kStreaming) && !reserve(size)) return false;
    put(ring, head);
    for (const auto piece : payload) put(ring, piece);
    if (mode == kUsbPipe) request_flush();
    return true;
}

}  // namespace

Source source;
std::uint8_t failing_ports = 0;
std::uint8_t taken_ports = 0;
constinit Controller controller{.internal = {internal_memory}, .ram = {}};

bool write(const Head& head, Pieces payload) {
    // With the source or controller off, a record isn't counted as lost either.
    if (!source.enabled || !controller.enabled) return false;
    std::size_t length = 0;
    for (const auto piece : payload) length += piece.size();

    // Six bytes of head, and eight more for the time if there is one.
    std::uint8_t bytes[14];
    ByteWriter out(bytes);
    out.u8((head.is_event ? kEventRecord : kDataRecord) | (head.has_time ? kWithTime : 0));
    out.u8(head.port);
    out.u8(head.number);
    out.u8(head.option);
    out.le16(static_cast<std::uint16_t>(length));
    if (head.has_time) out.le64(clock_now());

    // The length is checked first, since the head holds only 16 bits of it. A payload of 65'536
    // bytes would be announced as 0.
    const bool kept = length <= UINT16_MAX && keep(out.written(), payload, out.size() + length);
    ++(kept ? controller.records : controller.lost);
    return kept;
}

void flush() {
    if (controller.mode != kUsbPipe || !controller.enabled) return;
    const Ring& ring = controller.ram;
    while (controller.unread != 0) {
        const std::size_t size = ring.memory.size();
        // The oldest unread byte. Adding the size first keeps the unsigned difference from
        // wrapping: at position 20 of 100 with 50 unread it is 70, so the first run has 30 bytes
        // and the second starts at 0 with 20.
        const std::size_t from = (ring.write_at + size - controller.unread) % size;
        const auto run = ring.memory.subspan(from, std::min(controller.unread, size - from));
        const std::size_t taken = bam_put(kTraceBam, 0, run);
        controller.unread -= taken;
        // The pipe took less than offered. The rest stays unread until the next flush, which
        // request_flush() sets up when the other end asks for more.
        if (taken != run.size()) return;
    }
}

}  // namespace hw::trace
