/*
 * A queue of packets that counts its bytes and calls back when the count crosses a mark. Enqueuing
 * measures a packet, and accept either links it and adds its length to `current` or discards it at
 * the byte limit; dequeuing measures it again and subtracts. Both then go through count_changed,
 * which compares the old count with the new one. This runs under the queue's lock, and so do the
 * callbacks. A queue has to pass dsm_queue_init first, and it owns its packets from enqueue to
 * dequeue.
 */
#include "core/memory/dsm/watermark.h"

#include <algorithm>

#include "core/debugtools/err.h"
#include "core/memory/dsm/internal.h"
#include "core/services/msg/msg.h"

namespace {

using dsm::LockGuard;

constexpr std::uint32_t kCookie = 0x0FF51DE5;
constexpr std::uint32_t kNoLimit = 0xFFFFFFFF;
constexpr std::uint16_t kMsgSubsystem = 5000;  // data services

void call(dsm_watermark_callback callback, dsm_watermark_type* queue, void* argument) {
    if (callback != nullptr) callback(queue, argument);
}

// Callbacks fire on the crossing and not while the count stays beyond a mark: with high at 1000,
// going from 900 to 1100 calls high_water, and going on to 1300 does not. It looks at bytes, so a
// packet without any does not make an empty queue non-empty here, though each_enqueue still runs.
void count_changed(dsm_watermark_type* queue, std::uint32_t before, bool enqueued) {
    if (before == 0 && queue->current != 0)
        call(queue->non_empty, queue, queue->non_empty_argument);
    if (before <= queue->high && queue->current > queue->high) {
        call(queue->high_water, queue, queue->high_water_argument);
    }
    if (enqueued) call(queue->each_enqueue, queue, queue->each_enqueue_argument);
    // Strictly below: with low at 300, a drop to 300 is silent and a drop from 300 to 200 calls. A
    // mark of 0 is never crossed.
    if (before >= queue->low && queue->current < queue->low) {
        call(queue->low_water, queue, queue->low_water_argument);
    }
    if (before != 0 && queue->current == 0)
        call(queue->gone_empty, queue, queue->gone_empty_argument);
    queue->highest = std::max(queue->highest, queue->current);
}

void require(const dsm_watermark_type* queue) {
    if (queue == nullptr || queue->queue == nullptr) ERR_FATAL("dsm_queue", __LINE__, queue, 0, 0);
}

// Just logs; the caller carries on with the queue.
void report_cookie(const dsm_watermark_type* queue, const char* file, std::uint32_t line) {
    if (queue->cookie == kCookie) return;
    MSG_TEXT(kMsgError, "queue %p was not initialised, %s:%u", static_cast<const void*>(queue),
             file, unsigned(line));
}

// A link.next that is set means the packet is still on a queue. Linking it again would corrupt
// both chains, so this is fatal, as is a missing packet.
dsm_item_type* free_item_at(dsm_item_type** item) {
    if (item == nullptr || *item == nullptr || (*item)->link.next != nullptr) {
        ERR_FATAL("dsm_queue", __LINE__, item, item == nullptr ? nullptr : *item, 0);
    }
    return *item;
}

void discard(dsm_watermark_type* queue, dsm_item_type* packet) {
    if (queue->discard != nullptr) queue->discard(queue, packet);
}

void report_discard(const dsm_watermark_type* queue, const dsm_item_type* packet,
                    std::uint32_t discards, std::uint32_t limit) {
    MSG(kMsgHigh, "packet %p discarded by queue %p, %u so far, limit %u",
        static_cast<const void*>(packet), static_cast<const void*>(queue), unsigned(discards),
        unsigned(limit));
}

// Takes a void pointer to serve the queue search as well. The first item speaks for the whole
// packet.
bool is_urgent(const void* packet) {
    return static_cast<const dsm_item_type*>(packet)->priority == kDsmHighPriority;
}

void report_long_packet(const dsm_watermark_type* queue, const dsm_item_type* packet) {
    report_discard(queue, packet, queue->byte_limit_discards, queue->do_not_exceed);
}

void report_long_item(const dsm_watermark_type* queue, const dsm_item_type* item) {
    MSG_ERROR("item %p discarded by queue %p, %u bytes", static_cast<const void*>(item),
              static_cast<const void*>(queue), unsigned(item->used));
}

void append(q_type* queue, dsm_item_type* packet) { q_put(queue, &packet->link); }

// An urgent packet goes behind the urgent ones and before all others.
void put(q_type* queue, dsm_item_type* packet) {
    // With urgent A and B before normal C, a new urgent packet lands between B and C. If the
    // search finds no normal packet, the end of the queue is the right place too.
    if (is_urgent(packet)) {
        const q_compare is_normal = [](void* item, void*) -> int { return !is_urgent(item); };
        if (void* normal = q_linear_search(queue, is_normal, nullptr)) {
            return q_insert(queue, &packet->link, static_cast<q_link_type*>(normal));
        }
    }
    append(queue, packet);
}

// What differs between the two ways in: dsm_enqueue sorts by priority and reports packets,
// dsm_simple_enqueue_isr appends and reports items.
struct Way {
    void (*enqueue)(q_type* packets, dsm_item_type* packet);
    void (*report)(const dsm_watermark_type* queue, const dsm_item_type* packet);  // a discard
};

// With the queue locked. A packet that would pass the do-not-exceed count is freed.
void accept(dsm_watermark_type* queue, dsm_item_type* packet, std::uint32_t length, const Way& way,
            const char* file, std::uint32_t line) {
    // Summed in 64 bits, as a 32-bit sum could wrap and slip under the limit. Reaching the limit
    // exactly is allowed: with 900 of 1000 bytes queued, 100 more fit and 101 do not.
    if (std::uint64_t{queue->current} + length > queue->do_not_exceed) {
        ++queue->byte_limit_discards;
        queue->byte_limit_discarded_bytes += length;
        // The callback and the report both take the packet, so they come before it is freed.
        discard(queue, packet);
        way.report(queue, packet);
        dsm_free_packet(&packet, file, line);
        return;
    }
    queue->total[0] += length;
    // Carries into the upper word: a sum smaller than what was added has wrapped, as when
    // 0xFFFFFFF0 plus 0x20 gives 0x10.
    if (queue->total[0] < length) ++queue->total[1];
    dsm_item_touch(packet, file, line);
    // Linked before the count changes, so the callbacks find the packet already on the queue.
    way.enqueue(queue->queue, packet);
    const std::uint32_t before = queue->current;
    queue->current += length;
    count_changed(queue, before, true);
}

}  // namespace

void dsm_queue_init(dsm_watermark_type* queue, std::uint32_t do_not_exceed, q_type* packets) {
    if (queue == nullptr || packets == nullptr) ERR_FATAL("dsm_queue", __LINE__, queue, packets, 0);
    // A queue that was set up before keeps its mutex instead of leaking it. The cookie is read
    // before anything is written, so fresh memory must be zeroed. Packets still queued are not
    // freed here, so empty the queue before calling this again.
    kron_mutex_t* lock = queue->cookie == kCookie ? queue->lock : nullptr;
    if (lock == nullptr) dsmi_lock_create(&lock);
    *queue = {};
    *packets = {};
    queue->do_not_exceed = do_not_exceed;
    queue->packet_limit = kNoLimit;
    queue->queue = q_init(packets);
    queue->lock_created = 1;
    queue->lock = lock;
    queue->cookie = kCookie;
}

void dsm_queue_destroy(dsm_watermark_type* queue, const char* file, std::uint32_t line) {
    require(queue);
    {
        // Packets are freed without count_changed, so no callbacks run. The inner scope releases
        // the lock before the mutex is destroyed.
        const LockGuard lock(queue->lock);
        while (auto* packet = static_cast<dsm_item_type*>(q_get(queue->queue))) {
            dsm_free_packet(&packet, file, line);
        }
    }
    q_destroy(queue->queue);
    dsmi_lock_destroy(&queue->lock);
    *queue = {};
}

// Takes over the packet and nulls the caller's pointer, whether the packet is then queued or
// discarded. Callers must not expect it back on failure.
void dsm_enqueue(dsm_watermark_type* queue, dsm_item_type** packet_at, const char* file,
                 std::uint32_t line) {
    require(queue);
    dsm_item_type* packet = free_item_at(packet_at);
    // A byte limit of 0 could accept no data, so it is treated as a setup error.
    if (queue->do_not_exceed == 0) ERR_FATAL("dsm_queue", __LINE__, queue, packet, 0);
    report_cookie(queue, file, line);
    dsmi_verify_pool(packet->pool);
    *packet_at = nullptr;

    // Walks the whole chain, which is done before locking because the packet is on no queue yet.
    const std::uint32_t length = dsm_length_packet(packet);
    {
        const LockGuard lock(queue->lock);
        if (static_cast<std::uint32_t>(q_cnt(queue->queue)) <= queue->packet_limit) {
            accept(queue, packet, length, {put, report_long_packet}, file, line);
            return;
        }
        discard(queue, packet);
    }
    ++queue->packet_limit_discards;
    queue->packet_limit_discarded_bytes += length;
    report_discard(queue, packet, queue->packet_limit_discards, queue->packet_limit);
    dsm_free_packet(&packet, file, line);
}

// Takes a single item, so its `used` is the whole length and no chain is walked. Priority and the
// packet limit play no part here. A byte limit of 0 is not fatal either: any item with bytes is
// discarded.
void dsm_simple_enqueue_isr(dsm_watermark_type* queue, dsm_item_type** item_at, const char* file,
                            std::uint32_t line) {
    require(queue);
    dsm_item_type* item = free_item_at(item_at);
    if (item->pkt_ptr != nullptr) ERR_FATAL("dsm_queue", __LINE__, queue, item, item->pkt_ptr);
    *item_at = nullptr;
    const LockGuard lock(queue->lock);
    accept(queue, item, item->used, {append, report_long_item}, file, line);
}

dsm_item_type* dsm_dequeue(dsm_watermark_type* queue, const char* file, std::uint32_t line) {
    require(queue);
    report_cookie(queue, file, line);
    const LockGuard lock(queue->lock);
    auto* packet = static_cast<dsm_item_type*>(q_get(queue->queue));
    if (packet == nullptr) {
        // No packets but bytes still counted means that the books are wrong, which is fatal.
        if (queue->current != 0) ERR_FATAL("dsm_queue", __LINE__, queue, queue->current, 0);
        return nullptr;
    }
    dsm_item_touch(packet, file, line);
    const std::uint32_t before = queue->current;
    // Measured afresh, so a packet must not change its length while it is queued, or the count
    // drifts from what was added.
    queue->current -= dsm_length_packet(packet);
    count_changed(queue, before, false);
    return packet;
}

// Goes through dsm_dequeue, so low_water and gone_empty fire as usual. The lock is released
// between packets, and those enqueued meanwhile are freed as well.
void dsm_empty_queue(dsm_watermark_type* queue, const char* file, std::uint32_t line) {
    while (dsm_item_type* packet = dsm_dequeue(queue, file, line)) {
        dsm_free_packet(&packet, file, line);
    }
}

// Counts packets and not bytes, so a queued packet of length 0 makes this false while
// dsm_queue_cnt returns 0. It takes no lock, and the answer may be outdated on return.
int dsm_is_wm_empty(const dsm_watermark_type* queue) {
    require(queue);
    return q_cnt(queue->queue) == 0;
}

std::uint32_t dsm_queue_cnt(dsm_watermark_type* queue) {
    require(queue);
    const LockGuard lock(queue->lock);
    return queue->current;
}

void dsm_set_low_wm(dsm_watermark_type* queue, std::uint32_t mark) {
    require(queue);
    const LockGuard lock(queue->lock);
    // Moving the mark can cross the count as well: with 500 bytes queued, raising low from 300 to
    // 600 calls back, and raising it on to 700 does not. The callback still sees the old mark.
    if (queue->current >= queue->low && queue->current < mark) {
        call(queue->low_water, queue, queue->low_water_argument);
    }
    queue->low = mark;
}

void dsm_set_hi_wm(dsm_watermark_type* queue, std::uint32_t mark) {
    require(queue);
    const LockGuard lock(queue->lock);
    // The mirror case: with 500 bytes queued, lowering high from 1000 to 400 calls back.
    if (queue->high >= queue->current && mark < queue->current) {
        call(queue->high_water, queue, queue->high_water_argument);
    }
    queue->high = mark;
}

// Packets already queued stay even if they exceed the new limit; it applies to the next enqueue.
// The discard counters restart, so they refer to the present limit.
void dsm_set_dne(dsm_watermark_type* queue, std::uint32_t bytes) {
    require(queue);
    const LockGuard lock(queue->lock);
    queue->do_not_exceed = bytes;
    queue->byte_limit_discards = queue->byte_limit_discarded_bytes = 0;
}

void dsm_set_dne_q_cnt(dsm_watermark_type* queue, std::uint32_t packets) {
    require(queue);
    const LockGuard lock(queue->lock);
    queue->packet_limit = packets;
    queue->packet_limit_discards = queue->packet_limit_discarded_bytes = 0;
}
