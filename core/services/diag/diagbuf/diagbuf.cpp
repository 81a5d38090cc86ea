// The ring's free space is zero throughout, so where somebody has taken room and not yet written
// its header, the drain finds an item that is still being filled.
#include "core/services/diag/diagbuf/diagbuf.h"

#include <atomic>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint32_t kRingSize = 0x10000;
constexpr std::uint32_t kPositions = 2 * kRingSize;  // a full ring is not an empty one
constexpr std::uint32_t kAlwaysFree = 320;
constexpr std::uint32_t kDrainAt = 8192;  // committed bytes that fill a buffer of the port

enum Status : std::uint8_t {
    kBeingFilled = 0,
    kCommitted = 1,
    kEndOfLap = 2,  // the next item is at the ring's begin
    kHole = 3,
};

struct Header {  // in front of the payload
    std::uint8_t status : 4, version : 2, wrapper : 2;
    std::uint8_t padding : 3, streams : 5;
    std::uint16_t length;  // of the payload
};
static_assert(sizeof(Header) == 4);
constexpr std::uint8_t kTrailer[] = {0xDE, 0xAD};  // behind the payload, before the padding

constexpr std::uint32_t item_size(std::size_t length) {
    return static_cast<std::uint32_t>(length + sizeof(Header) + sizeof kTrailer + 3) & ~3u;
}

constexpr std::uint8_t kLogCommand = 16;
// A wrapped packet has its wrapper in front, then a header that leads back to the item's own.
constexpr std::size_t kBeforeWrapped = 16;
enum Wrapper : std::uint8_t { kPlain = 0, kWithWrapper = 1, kInWrapper = 2 };

alignas(Header) std::uint8_t ring[kRingSize];
std::atomic<std::uint32_t> head = 0;  // where the next item begins
std::atomic<std::uint32_t> tail = 0;  // the oldest item
bool ready = false;
std::atomic<std::uint32_t> committed = 0;  // bytes since the task was last signalled
diagbuf_counts_type counts;

diagbuf_drain_cb callbacks[256];
diagbuf_encoder encoder(kDiagbufRing);
diagbuf_packet encoded;

std::uint32_t distance(std::uint32_t from, std::uint32_t to) { return (to - from) % kPositions; }

Header& header_at(std::uint32_t position) {
    return reinterpret_cast<Header&>(ring[position % kRingSize]);
}
std::uint8_t* payload_of(Header& item) { return reinterpret_cast<std::uint8_t*>(&item + 1); }

struct Place {
    Header& item;
    std::size_t before;  // bytes of the item's payload in front of the caller's
};
Place place_of(const void* payload) {
    auto* bytes = static_cast<std::uint8_t*>(const_cast<void*>(payload));
    auto* item = reinterpret_cast<Header*>(bytes) - 1;
    if (item->wrapper != kInWrapper) return {*item, 0};
    return {reinterpret_cast<Header*>(bytes - kBeforeWrapped)[-1], kBeforeWrapped};
}

void diagbuf_write_trailer(Header& item) {
    std::memcpy(payload_of(item) + item.length, kTrailer, sizeof kTrailer);
}

// The caller has written beyond its payload when the trailer is damaged.
void diagbuf_check_trailer(Header& item, const std::uint8_t* payload) {
    if (item.length <= kDiagbufLongest &&
        std::memcmp(payload_of(item) + item.length, kTrailer, sizeof kTrailer) == 0) {
        return;
    }
    const std::uint32_t log_code = payload[0] == kLogCommand ? payload[6] | payload[7] << 8 : 0;
    ERR_FATAL("diagbuf", __LINE__, payload, payload[0], log_code);
}

void set_length(Header& item, std::size_t length) {
    item.length = static_cast<std::uint16_t>(length);
    item.padding = item_size(length) - sizeof item - length - sizeof kTrailer;
    diagbuf_write_trailer(item);
}

// From here on the drain may take the item.
void hand_over(Header& item, Status status) {
    std::atomic_signal_fence(std::memory_order_release);
    item.status = status;
}

// The rest of a lap belongs to the item that does not fit into it, and both are claimed in one
// step.
Header* diagbuf_alloc_space(std::uint32_t size, std::size_t reserve) {
    for (std::uint32_t at = head;;) {
        const std::uint32_t lap_left = kRingSize - at % kRingSize;
        const std::uint32_t skipped = size > lap_left ? lap_left : 0;
        const std::uint32_t free = kRingSize - distance(tail, at);
        if (skipped + size + reserve + kAlwaysFree > free) return nullptr;
        if (!head.compare_exchange_weak(at, (at + skipped + size) % kPositions)) continue;
        if (skipped != 0) hand_over(header_at(at), kEndOfLap);
        return &header_at(at + skipped);
    }
}

void count(std::uint32_t& counter) {
    if (counter != UINT32_MAX) ++counter;
}

std::uint8_t* allocate(std::size_t length, std::size_t reserve, diagbuf_type type) {
    if (!ready) return nullptr;
    Header* item = nullptr;
    if (length > kDiagbufLongest) {
        MSG(kMsgHigh, "a packet of %u bytes is too long", length);
    } else {
        item = diagbuf_alloc_space(item_size(length), reserve);
    }
    const bool is_log = type == kDiagbufLog;
    if (item == nullptr) {
        count(is_log ? counts.log_failures : counts.msg_failures);
        return nullptr;
    }
    count(is_log ? counts.log_allocations : counts.msg_allocations);
    item->streams = 1;
    set_length(*item, length);
    return payload_of(*item);
}

void release(std::uint32_t size) {
    std::memset(&header_at(tail), 0, size);
    tail = (tail + size) % kPositions;
}

void make_packet(Header& item, diagbuf_packet& packet) {
    const std::uint8_t* payload = payload_of(item);
    packet.clear();
    if (item.wrapper == kWithWrapper) {
        packet.add(payload, kDiagbufWrapper);
        packet.add(payload + kBeforeWrapped, item.length - kBeforeWrapped);
    } else if (const auto callback = callbacks[payload[0]]) {
        callback({payload, item.length}, packet);
    } else {
        packet.add(payload, item.length);
    }
}

// Whether the item has gone into the hardware trace.
bool trace(Header& item) {
    const auto outlet = diagbuf_trace_outlet.load();
    if (outlet == nullptr || (item.streams & 1) == 0) return false;
    diagbuf_packet packet;
    make_packet(item, packet);
    outlet(packet);
    return true;
}

// An item that was committed before the trace was switched on must not hold up the ring.
bool send(Header& item) {
    const diagbuf_port* port = diagbuf_get_port();
    const bool is_half_sent = encoder.busy() && port != nullptr && port->connected();
    if (!is_half_sent && trace(item)) {
        encoder.drop();
        return true;
    }
    if (!encoder.busy()) {
        make_packet(item, encoded);
        encoder.begin(encoded);
    }
    return encoder.encode();
}

enum Result { kEmpty = 0, kMore = 1, kBlocked = 2 };

Result drain(std::uint32_t stop) {
    const std::uint32_t end = head;
    if (distance(tail, end) > kRingSize) ERR_FATAL("diagbuf", __LINE__, tail.load(), end, 0);
    while (tail != end) {
        Header& item = header_at(tail);
        switch (item.status) {
            case kBeingFilled:
                encoder.flush();
                return kBlocked;
            case kEndOfLap:
                release(kRingSize - tail % kRingSize);
                continue;
            case kHole:
                release(sizeof item + item.length);
                continue;
            case kCommitted:
                break;
            default:
                ERR_FATAL("diagbuf", __LINE__, tail.load(), item.status, item.length);
        }
        if (!send(item)) return kBlocked;
        release(item_size(item.length));
        if (diag_signal_waits(stop)) break;
    }
    if (tail != head) return kMore;
    encoder.flush();
    return kEmpty;
}

}  // namespace

std::atomic<void (*)(const diagbuf_packet&)> diagbuf_trace_outlet = nullptr;

void* diagbuf_alloc(std::uint8_t command, std::size_t length, std::size_t reserve,
                    diagbuf_type type) {
    std::uint8_t* payload = allocate(length, reserve, type);
    if (payload != nullptr) payload[0] = command;
    return payload;
}

void* diagbuf_alloc_ext(std::uint8_t command, std::size_t length, std::size_t reserve,
                        diagbuf_type type, std::uint32_t version, std::uint32_t parameter) {
    if (version == 0) return diagbuf_alloc(command, length, reserve, type);
    if (version != 1 || command != kLogCommand) return nullptr;
    std::uint8_t* wrapper = allocate(kBeforeWrapped + length, reserve, type);
    if (wrapper == nullptr) return nullptr;
    ByteWriter out(wrapper, kDiagbufWrapper);
    diagbuf_write_wrapper(out, parameter);
    Header& item = reinterpret_cast<Header*>(wrapper)[-1];
    item.version = 1;
    item.wrapper = kWithWrapper;
    std::uint8_t* payload = wrapper + kBeforeWrapped;
    reinterpret_cast<Header*>(payload)[-1].wrapper = kInWrapper;
    payload[0] = command;
    return payload;
}

void diagbuf_shorten(void* payload, std::size_t length) {
    const Place place = place_of(payload);
    const std::size_t all = length == 0 ? 0 : place.before + length;
    if (all >= place.item.length) return;
    const std::uint32_t before = item_size(place.item.length), after = item_size(all);
    if (after != before) {
        Header& rest =
            reinterpret_cast<Header&>(reinterpret_cast<std::uint8_t*>(&place.item)[after]);
        rest = {};
        rest.length = static_cast<std::uint16_t>(before - after - sizeof rest);
        rest.status = kHole;
    }
    set_length(place.item, all);
}

void diagbuf_commit(void* payload) {
    Header& item = place_of(payload).item;
    const std::uint32_t length = item.length;
    diagbuf_check_trailer(item, static_cast<std::uint8_t*>(payload));
    const bool is_done = length == 0 || trace(item);
    if (is_done) item.length = item_size(length) - sizeof item;
    hand_over(item, is_done ? kHole : kCommitted);

    if (committed.fetch_add(length) + length < kDrainAt) return diag_request_drain_later();
    committed = 0;
    diag_request_drain();
}

void diagbuf_set_stream(void* payload, std::uint8_t streams) {
    place_of(payload).item.streams = streams & 0x1F;
}
std::uint8_t diagbuf_get_stream(const void* payload) { return place_of(payload).item.streams; }

diagbuf_counts_type diagbuf_counts() { return counts; }

void diagbuf_init() { ready = true; }

void diagbuf_register_drain_cb(std::uint8_t command, diagbuf_drain_cb callback) {
    callbacks[command] = callback;
}

int diagbuf_drain(std::uint32_t stop) {
    if (kron_thread_get_id() != diag_thread.id) {
        MSG_ERROR("only the diagnostic task drains the ring");
        return kBlocked;
    }
    const Result result = drain(stop);
    const diagbuf_port* port = diagbuf_get_port();
    const bool has_host = port != nullptr && port->connected();
    if (!has_host && diagbuf_trace_outlet == nullptr) return result;
    if (result == kMore) diag_request_drain();
    if (result == kBlocked) diag_request_drain_later();
    return result;
}
