/*
 * Drives item pools, packets chained from items, and watermark queues through their interface, and
 * compares exact counts, bytes and callback orders. The base fixture builds a private pool of
 * three 128-byte items over its own storage, so three takes drain it and `free_count` shows what
 * has not come back. The system pools are global instead, and the queue tests take their items
 * from the small one. Callbacks are plain function pointers, so what they record lies in static or
 * namespace variables. A derived fixture adds a queue whose callbacks spell out their order as
 * text.
 */
#include "core/memory/dsm/dsm.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "core/memory/dsm/watermark.h"
#include "core/memory/heap.h"
#include "platform/testing/fatal.h"

namespace {

constexpr std::uint32_t kStride = 128 + 8 + 56;

class Dsm : public testing::Test {
  protected:
    // Three items of 128 bytes, and what shows them.
    Dsm() {
        dsm_init();
        dsm_init_pool(&pool, area, sizeof area, 128, 0, 0);
    }

    // Starting from a null pointer makes the push build a new packet, with as many items as the
    // bytes need: 200 bytes take one item of 128 and one of 72.
    dsm_item_type* packet(const std::string& bytes) {
        dsm_item_type* result = nullptr;
        EXPECT_EQ(dsm_pushdown_tail(&result, bytes.data(), bytes.size(), &pool), bytes.size());
        return result;
    }
    // Reads without consuming. The pointer comes by value, so the caller's own stays as it was
    // whatever the extraction does to its argument.
    static std::string text(dsm_item_type* packet) {
        std::string result(dsm_length_packet(packet), '?');
        std::uint32_t offset = 0, count = result.size();
        dsm_seek_extract(&packet, &offset, result.data(), &count);
        EXPECT_EQ(count, result.size());
        return result;
    }

    // This is 12 + 3 * 196 = 600 bytes, enough for the three items that the counts in the tests
    // rest on.
    alignas(64) std::uint8_t area[12 + 3 * (kStride + 4)];
    dsm_pool_mgmt_type pool{};
};

// The period of 26 does not divide the item size of 128, so bytes taken from the wrong item are
// noticed: position 0 holds 'a', position 128 holds 'y'.
std::string letters(std::size_t count) {
    std::string result;
    for (std::size_t i = 0; i < count; ++i) result += static_cast<char>('a' + i % 26);
    return result;
}

// ---- Pools

TEST_F(Dsm, AnAreaHoldsWhatFits) {
    EXPECT_EQ(pool.item_count, 3);
    EXPECT_EQ(pool.pad, 8);
    // The data area follows the item's header directly, so it is the pad that brings it to a
    // multiple of 32.
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(pool.first + 1) % 32, 0u);

    // Item sizes are rounded up to a multiple of 32, 100 becoming 128, and stop at 65504. Pads end
    // 8 above such a multiple: 0 gives 8, and 9 gives 40. The first two rows differ by one byte:
    // 404 bytes hold two items, 403 only one.
    const struct {
        std::uint32_t bytes, item_size, pad, items, got_size, got_pad;
    } cases[] = {
        {12 + 2 * (kStride + 4), 100, 0, 2, 128, 8},
        {12 + 2 * (kStride + 4) - 1, 100, 0, 1, 128, 8},
        {5, 100, 0, 0, 128, 8},  // the first item would lie outside
        {sizeof area, 0, 9, 5, 0, 40},
        {sizeof area, 65504, 0, 0, 65504, 8},
        {sizeof area, 0xFFFFFFFF, 0xFFFFFFFF, 0, 65504, 65512},
    };
    for (const auto& test : cases) {
        alignas(64) std::uint8_t other_area[sizeof area];
        dsm_pool_mgmt_type other{};
        EXPECT_EQ(dsm_init_pool(&other, other_area, test.bytes, test.item_size, test.pad, 0),
                  test.items);
        EXPECT_EQ(other.item_size, test.got_size);
        EXPECT_EQ(other.pad, test.got_pad);
        // Removal succeeds because no item is out, and it clears the cookie.
        dsm_remove_pool(&other);
        EXPECT_EQ(other.cookie, 0u);
    }
}

TEST_F(Dsm, TheSystemPoolsHaveTheirItemsAndLevels) {
    EXPECT_EQ(dsm_small_pool.item_count, 128);
    EXPECT_EQ(dsm_large_pool.item_count, 100);
    EXPECT_EQ(dsm_duplicate_pool.item_count, 100);
    EXPECT_EQ(dsm_get_mem_event_level(&dsm_small_pool, 11), 20);
    EXPECT_EQ(dsm_get_mem_event_level(&dsm_duplicate_pool, 10), 50);
    dsm_init();  // changes nothing
    EXPECT_EQ(dsm_small_pool.free_count, 128);
}

// Producers on the small pool are throttled and resumed by these.
TEST_F(Dsm, TheSystemPoolsReportAtTheirLevels) {
    // Static, because a lambda that captures nothing can still reach it and only such a lambda
    // converts to the callback type.
    static std::string crossed;
    const dsm_level_callback note = [](dsm_pool_mgmt_type* at, std::int8_t id, std::uint32_t up) {
        crossed += std::to_string(at->free_count) + (up ? "+" : "-") + std::to_string(id) + " ";
    };
    for (const std::uint32_t id : {0, 1, 2, 8, 11}) {
        dsm_reg_mem_event_cb(&dsm_small_pool, id, 0, note);
        dsm_reg_mem_event_cb(&dsm_small_pool, id, 1, note);
    }
    std::vector<dsm_item_type*> taken;
    while (dsm_small_pool.free_count != 0) taken.push_back(dsm_new_buffer(&dsm_small_pool));
    // A level falls when fewer items are free than it asks for, so level 11, set at 20, reports at
    // 19. It rises as soon as the count is back at 20. Levels 2 and 8 share 10 free items, so one
    // take reports both, and they come back in the opposite order.
    EXPECT_EQ(crossed, "19-11 9-8 9-2 5-1 2-0 ");
    crossed.clear();
    for (dsm_item_type* item : taken) dsm_free_buffer(item);
    EXPECT_EQ(crossed, "3+0 6+1 10+2 10+8 20+11 ");
}

TEST_F(Dsm, AnEmptyPoolServesAgainAfterAFree) {
    dsm_item_type* items[3];
    for (dsm_item_type*& item : items) item = dsm_new_buffer(&pool);
    EXPECT_EQ(dsm_new_buffer(&pool), nullptr);
    // The result is the next item of the packet, and a lone item has none.
    EXPECT_EQ(dsm_free_buffer(items[1]), nullptr);
    // Free items form a stack, so the one freed last is handed out first.
    EXPECT_EQ(dsm_new_buffer(&pool), items[1]);

    dsm_pool_stats_type stats;
    dsm_pool_get_stats(&pool, &stats);
    EXPECT_EQ(stats.free_count, 0);
    EXPECT_EQ(stats.lowest_free, 0);
    // The count began at 3, before anything was taken. Reading the statistics starts a new period
    // at the present count of 0.
    EXPECT_EQ(stats.highest_free, 3);
    dsm_free_buffer(items[0]);
    dsm_pool_get_stats(&pool, &stats);
    EXPECT_EQ(stats.lowest_free, 0);
    // Only the one item freed since the last reading counts, so the earlier 3 is gone.
    EXPECT_EQ(stats.highest_free, 1);
    // Two items are still out, and a pool must have all of them back before it is removed.
    EXPECT_FATAL(dsm_remove_pool(&pool), "dsm_pool:");
}

// Shared by the level test and the queue tests; the Watermark fixture clears it before each of its
// tests.
std::string events;

TEST_F(Dsm, LevelsCallBackWhenTheyAreCrossed) {
    const dsm_level_callback note = [](dsm_pool_mgmt_type*, std::int8_t id, std::uint32_t rising) {
        events += (rising ? '+' : '-') + std::to_string(id);
    };
    // Registered out of order on purpose: the pool sorts them by free items into 4, 15, 14,
    // whatever their ids.
    dsm_reg_mem_event_level(&pool, 14, 3);
    dsm_reg_mem_event_level(&pool, 4, 1);
    dsm_reg_mem_event_level(&pool, 15, 2);
    for (const std::uint32_t id : {4, 14, 15}) {
        dsm_reg_mem_event_cb(&pool, id, 0, note);
        dsm_reg_mem_event_cb(&pool, id, 1, note);
    }
    dsm_item_type* items[3];
    for (dsm_item_type*& item : items) {
        item = dsm_new_buffer(&pool);
        events += '.';
    }
    for (dsm_item_type* item : items) {
        dsm_free_buffer(item);
        events += '.';
    }
    // Each take leaves 2, 1 and 0 free and falls below the levels at 3, 2 and 1 in turn; the frees
    // climb back through the same ones. The dots show that each call comes from within its take or
    // free.
    EXPECT_EQ(events, "-14.-15.-4.+4.+15.+14.");

    // Level 14 now asks for 9 of 3 items. The levels at 1 and 2 remain reached, and the second of
    // them has index 1.
    dsm_reg_mem_event_level(&pool, 14, 9);  // moves out of reach
    EXPECT_EQ(pool.level, 1);
    // Id 5 is within range but has no level, id 25 is out of range, and the direction may only be
    // 0 or 1.
    EXPECT_FATAL(dsm_get_mem_event_level(&pool, 5), "dsm_pool:");
    EXPECT_FATAL(dsm_reg_mem_event_level(&pool, 25, 1), "dsm_pool:");
    EXPECT_FATAL(dsm_reg_mem_event_cb(&pool, 4, 2, note), "dsm_pool:");
}

TEST_F(Dsm, TheFreeCallbackSeesEachItem) {
    static int freed;
    dsm_pool_set_free_cb(
        &pool, [](void* count, dsm_item_type*) { ++*static_cast<int*>(count); }, &freed);
    // The 130 bytes fill one item and put 2 bytes in another, so the callback runs per item, not
    // per packet.
    dsm_item_type* two_items = packet(letters(130));
    dsm_free_packet(&two_items);
    EXPECT_EQ(two_items, nullptr);
    EXPECT_EQ(freed, 2);
}

struct Misuse {
    const char* what;
    void (*act)(dsm_item_type* item);
};
// Lets the test framework print the text in place of the raw bytes of the parameter.
std::ostream& operator<<(std::ostream& out, const Misuse& misuse) { return out << misuse.what; }
class DsmMisuse : public Dsm, public testing::WithParamInterface<Misuse> {};
// Every misuse gets a fresh, valid item, so what is reported comes from the act itself.
TEST_P(DsmMisuse, IsFatal) { EXPECT_FATAL(GetParam().act(dsm_new_buffer(&pool)), "dsm"); }
INSTANTIATE_TEST_SUITE_P(
    , DsmMisuse,
    testing::Values(Misuse{"freed twice",
                           [](dsm_item_type* item) {
                               dsm_free_buffer(item);
                               // The first free left the reference count at 0, and there is
                               // nothing more to drop.
                               dsm_free_buffer(item);
                           }},
                    Misuse{"written past the end",
                           [](dsm_item_type* item) {
                               // Index 128 is the first byte behind the data, where the trailer
                               // cookie begins.
                               reinterpret_cast<std::uint8_t*>(item + 1)[128] = 0;
                               dsm_free_buffer(item);
                           }},
                    Misuse{"more used than there is",
                           [](dsm_item_type* item) {
                               item->used = 129;
                               dsm_free_buffer(item);
                           }},
                    Misuse{"data outside the item",
                           [](dsm_item_type* item) {
                               // One byte before the data area, where the item's header ends.
                               --item->data_ptr;
                               dsm_free_buffer(item);
                           }},
                    Misuse{"no item", [](dsm_item_type* item) {
                               // A pointer into the middle of an item, so its cookie is not found
                               // where it is looked for.
                               dsm_free_buffer(reinterpret_cast<dsm_item_type*>(&item->size));
                           }}));

TEST_F(Dsm, TheDataServicePoolsStandInForEachOther) {
    std::vector<dsm_item_type*> taken;
    const auto empty = [&](dsm_pool_mgmt_type& emptied) {
        while (emptied.free_count != 0) taken.push_back(dsm_new_buffer(&emptied));
    };
    // Gives null for a failed take, so that it can be compared like a pool.
    const auto from = [](dsm_item_type* item) { return item == nullptr ? nullptr : item->pool; };
    // The size decides between the two system pools, not the pool that was named: up to 512 bytes
    // come from the small one, 513 from the large one. Another pool is used as given.
    EXPECT_EQ(from(dsm_new_buffer_any(&dsm_large_pool, 512, false)), &dsm_small_pool);
    EXPECT_EQ(from(dsm_new_buffer_any(&dsm_small_pool, 513, false)), &dsm_large_pool);
    EXPECT_EQ(from(dsm_new_buffer_any(&pool, 513, false)), &pool);
    // One large item is out, so 99 are free, which is above the limit of 98. This take leaves
    // exactly 98, and the next two requests find the large pool closed to them.
    EXPECT_EQ(from(dsm_ds_new_buffer_flow(&dsm_large_pool, false, 98, nullptr, 0)),
              &dsm_large_pool);
    EXPECT_EQ(from(dsm_ds_new_buffer_flow(&dsm_large_pool, true, 98)), &dsm_small_pool);
    // Without leave to fall back, a pool at its limit gives nothing, though the small one still
    // has items.
    EXPECT_EQ(from(dsm_ds_new_buffer_flow(&dsm_large_pool, false, 98)), nullptr);
    empty(dsm_large_pool);
    EXPECT_EQ(from(dsm_new_buffer_any(&dsm_large_pool, 513, false)), nullptr);
    // Only the flag lets a request too big for a small item have one.
    EXPECT_EQ(from(dsm_new_buffer_any(&dsm_large_pool, 513, true)), &dsm_small_pool);
    empty(dsm_small_pool);
    // The first item recorded came from the large pool, which now has one free while the small one
    // has none.
    dsm_free_buffer(taken[0]);
    // In this direction no leave is needed, since a large item holds a small request.
    EXPECT_EQ(from(dsm_new_buffer_any(&dsm_small_pool, 1, false)), &dsm_large_pool);
}

// ---- Packets

TEST_F(Dsm, BytesGoInAndOutAtBothEnds) {
    // Reserving 10 of 128 bytes leaves 118 behind the data pointer; the front pushes use up the
    // 10.
    dsm_item_type* item = dsm_new_buffer_reserved(&pool, 10);
    EXPECT_EQ(item->size, 118);
    EXPECT_EQ(dsm_pushdown_tail(&item, "payload", 7, &pool), 7u);
    EXPECT_EQ(dsm_pushdown(&item, "header", 6, &pool), 6u);
    EXPECT_EQ(item->pkt_ptr, nullptr);
    item->priority = 5;
    // After the 6 bytes of "header" only 4 are left in front, so "outer" needs another item. The
    // priority must move along to it, as the first item speaks for the packet.
    EXPECT_EQ(dsm_pushdown(&item, "outer", 5, &pool), 5u);  // has no room left in front
    EXPECT_NE(item->pkt_ptr, nullptr);
    EXPECT_EQ(item->priority, 5);
    EXPECT_EQ(text(item), "outerheaderpayload");

    char out[9] = {};
    EXPECT_EQ(dsm_pullup(&item, out, 8), 8);
    EXPECT_STREQ(out, "outerhea");
    // Taking 8 bytes empties the item with "outer", which is freed, and the packet starts at the
    // next one.
    EXPECT_EQ(item->pkt_ptr, nullptr);
    // A null destination drops the bytes. Of 100 asked for, the 10 that are left are counted, and
    // the emptied packet becomes a null pointer.
    EXPECT_EQ(dsm_pullup_ext(&item, nullptr, 100), 10u);
    EXPECT_EQ(item, nullptr);
    EXPECT_EQ(pool.free_count, 3);
    EXPECT_EQ(dsm_pullup_ext(&item, nullptr, 100), 0u);
}

TEST_F(Dsm, APackedPrependLeavesRoomInFront) {
    dsm_item_type* item = packet("payload");
    const std::string long_header = letters(130);
    // The 130 bytes are laid out from the back: 128 fill one item and the first 2 sit at the end
    // of the other, leaving 126 free before them.
    EXPECT_EQ(dsm_pushdown_packed(&item, long_header.data(), 130, &pool), 130u);
    EXPECT_EQ(pool.free_count, 0);
    EXPECT_EQ(item->used, 2);
    // The pool is empty, so this works only because the 4 bytes fit into that room.
    EXPECT_EQ(dsm_pushdown_packed(&item, "more", 4, &pool), 4u);
    EXPECT_EQ(text(item), "more" + long_header + "payload");
}

TEST_F(Dsm, WhatDoesNotFitInFrontChangesNothing) {
    dsm_item_type* item = packet("payload");
    const std::string header = letters(300);
    // 300 bytes need three items and two are free. Pushing in front is all or nothing.
    EXPECT_EQ(dsm_pushdown(&item, header.data(), 300, &pool), 0u);
    EXPECT_EQ(dsm_pushdown_packed(&item, header.data(), 300, &pool), 0u);
    EXPECT_EQ(text(item), "payload");
    EXPECT_EQ(pool.free_count, 2);
    // Pushing at the tail keeps what fits instead: 384 bytes in three items, less the 7 already
    // there.
    EXPECT_EQ(dsm_pushdown_tail(&item, header.data(), 600, &pool), 3 * 128u - 7);
    // The packet is full, so another byte needs a new item, and the duplicate pool supplies none
    // that can hold it.
    EXPECT_EQ(dsm_pushdown_tail(&item, nullptr, 1, &dsm_duplicate_pool), 0u);
}

TEST_F(Dsm, NumbersAreBigEndianAndNeverHalf) {
    dsm_item_type* item = packet(std::string("\x80\x01\x02\x03\x04\x05\x06\xFF\x01", 9));
    EXPECT_EQ(dsm_pull8(&item), 0x80);
    EXPECT_EQ(dsm_pull16(&item), 0x0102);
    EXPECT_EQ(dsm_pull32(&item), 0x03040506u);
    // A byte of 255 stays apart from the -1 of a failed pull.
    EXPECT_EQ(dsm_pull8(&item), 0xFF);
    // One byte is left, too few for a number. The failed pull drops it with the packet, which is
    // why the next pull fails as well.
    EXPECT_EQ(dsm_pull16(&item), -1);
    EXPECT_EQ(dsm_pull8(&item), -1);
    // Failure gives 0 here, which a stored 0 would give too.
    EXPECT_EQ(dsm_pull32(&item), 0u);
    EXPECT_EQ(pool.free_count, 3);
}

TEST_F(Dsm, PeeksWithoutTaking) {
    dsm_item_type* item = packet(letters(200));
    std::uint8_t byte = 0;
    // Position 129 is the second byte of the second item; position 200 is just past the end.
    EXPECT_EQ(dsm_peek_byte(item, 129, &byte), 1);
    EXPECT_EQ(byte, letters(200)[129]);
    EXPECT_EQ(dsm_peek_byte(item, 200, &byte), 0);
    // Both values go in and come out: from 120 only 80 of the 100 bytes exist, so the count
    // shrinks to 80 and the offset moves to 200.
    std::uint32_t offset = 120, count = 100;
    char out[100];
    dsm_seek_extract(&item, &offset, out, &count);
    EXPECT_EQ(count, 80u);
    EXPECT_EQ(offset, 200u);
    EXPECT_EQ(std::string(out, count), letters(200).substr(120));
}

// The bytes stay as long as anybody shows them.
TEST_F(Dsm, ADuplicateOutlivesItsSource) {
    dsm_item_type* source = packet(letters(200));
    dsm_item_type *copy, *copy_of_copy;
    // Bytes 100 to 149 cross the item boundary at 128, so the copy has two items, showing 28 and
    // 22 bytes.
    EXPECT_EQ(dsm_dup_packet(&copy, source, 100, 50), 50u);
    // Offsets count from the copy's own start, and only 40 of its 50 bytes lie behind 10.
    EXPECT_EQ(dsm_dup_packet(&copy_of_copy, copy, 10, 1000), 40u);
    EXPECT_EQ(dsm_dup_packet(&copy->pkt_ptr->pkt_ptr, source, 200, 1), 0u);
    // Room behind the source's bytes belongs to all: new ones go elsewhere.
    dsm_pushdown_tail(&source, "tail", 4, &pool);
    EXPECT_EQ(text(source), letters(200) + "tail");

    dsm_free_packet(&source);
    dsm_free_packet(&copy);
    // Only the item with "tail" is back. The two with the letters are still shown by the copy of
    // the copy.
    EXPECT_EQ(pool.free_count, 1);
    EXPECT_EQ(text(copy_of_copy), letters(200).substr(110, 40));
    dsm_free_packet(&copy_of_copy);
    EXPECT_EQ(pool.free_count, 3);
    EXPECT_EQ(dsm_duplicate_pool.free_count, 100);
}

TEST_F(Dsm, APacketIsSplitAnywhere) {
    // The offsets cover both ends, the item boundary at 128 with its neighbours, and a place
    // beyond the packet.
    for (const std::uint32_t offset : {0, 1, 127, 128, 129, 199, 200, 300}) {
        dsm_item_type* item = packet(letters(200));
        dsm_item_type* rest = nullptr;
        ASSERT_TRUE(dsm_split_packet(&item, &rest, offset, &dsm_duplicate_pool)) << offset;
        EXPECT_EQ(text(item), letters(200).substr(0, offset));
        EXPECT_EQ(text(rest), offset < 200 ? letters(200).substr(offset) : "");
        dsm_free_packet(&item);
        dsm_free_packet(&rest);
        // Stops at the first leak, as the next offset needs the items back.
        ASSERT_EQ(pool.free_count, 3);
        ASSERT_EQ(dsm_duplicate_pool.free_count, 100);
    }
    dsm_item_type* full = packet(letters(384));
    dsm_item_type* rest = nullptr;
    // The 384 bytes hold all three items. Offset 5 cuts through the first one, which takes a
    // further item, and the packet must survive the refusal.
    EXPECT_FALSE(dsm_split_packet(&full, &rest, 5, &pool));
    EXPECT_EQ(text(full), letters(384));
}

// ---- Watermark queues

class Watermark : public Dsm {
  protected:
    // Initialising clears the callbacks, so they are set after it.
    Watermark() {
        dsm_queue_init(&queue, 100, &packets);
        events.clear();
        queue.non_empty = [](dsm_watermark_type*, void*) { events += "non-empty "; };
        queue.high_water = [](dsm_watermark_type*, void*) { events += "high "; };
        queue.each_enqueue = [](dsm_watermark_type*, void* name) {
            events += static_cast<const char*>(name);
        };
        queue.each_enqueue_argument = const_cast<char*>("each ");
        queue.low_water = [](dsm_watermark_type*, void*) { events += "low "; };
        queue.gone_empty = [](dsm_watermark_type*, void*) { events += "empty "; };
        queue.discard = [](dsm_watermark_type*, dsm_item_type*) { events += "discard "; };
        queue.high = 100;
    }
    void put(const std::string& bytes, std::uint8_t priority = 0) {
        dsm_item_type* item = nullptr;
        dsm_pushdown_tail(&item, bytes.data(), bytes.size(), &dsm_small_pool);
        item->priority = priority;
        dsm_enqueue(&queue, &item);
        // The queue takes over the packet and clears the pointer even when it discards it.
        EXPECT_EQ(item, nullptr);
    }
    std::string get() {
        dsm_item_type* item = dsm_dequeue(&queue);
        std::string result = text(item);
        dsm_free_packet(&item);
        return result;
    }

    dsm_watermark_type queue{};
    q_type packets{};
};

TEST_F(Watermark, MarksCallBackInOrder) {
    dsm_set_low_wm(&queue, 10);
    dsm_set_hi_wm(&queue, 50);
    events.clear();
    EXPECT_EQ(dsm_dequeue(&queue), nullptr);
    put(letters(60));
    // The dequeue from the empty queue is covered too: it returned null and added no event. The 60
    // bytes pass the mark of 50 before the call for each packet is made.
    EXPECT_EQ(events, "non-empty high each ");
    events.clear();
    get();
    EXPECT_EQ(events, "low empty ");
    EXPECT_EQ(dsm_is_wm_empty(&queue), 1);
    EXPECT_EQ(queue.highest, 60u);
}

TEST_F(Watermark, ANewMarkCallsBackWhenTheCountIsOnItsOtherSide) {
    put(letters(30));
    events.clear();
    // A count equal to a mark is on neither side of it, so 30 bytes report nothing for marks of
    // 30.
    dsm_set_hi_wm(&queue, 30);
    dsm_set_low_wm(&queue, 30);
    EXPECT_EQ(events, "");
    dsm_set_hi_wm(&queue, 29);
    // The count was already above 29, so lowering the mark further does not report again; the low
    // mark behaves likewise.
    dsm_set_hi_wm(&queue, 28);
    dsm_set_low_wm(&queue, 31);
    dsm_set_low_wm(&queue, 32);
    EXPECT_EQ(events, "high low ");
}

TEST_F(Watermark, APacketThatWouldPassALimitIsFreed) {
    put(letters(60));
    // 60 + 41 = 101 bytes would pass the limit of 100, while 60 + 40 below meets it exactly and is
    // queued.
    put(letters(41));
    EXPECT_EQ(queue.byte_limit_discards, 1u);
    EXPECT_EQ(queue.byte_limit_discarded_bytes, 41u);
    put(letters(40));
    EXPECT_EQ(dsm_queue_cnt(&queue), 100u);
    EXPECT_EQ(queue.total[0], 100u);
    dsm_empty_queue(&queue);

    dsm_set_dne_q_cnt(&queue, 2);
    for (int i = 0; i < 4; ++i) put("x");
    // With the limit at 2, three packets are queued and the fourth is refused.
    EXPECT_EQ(q_cnt(&packets), 3);
    EXPECT_EQ(queue.packet_limit_discards, 1u);
    EXPECT_EQ(queue.packet_limit_discarded_bytes, 1u);
    EXPECT_EQ(dsm_small_pool.free_count, 125);
    dsm_queue_destroy(&queue);
    EXPECT_EQ(dsm_small_pool.free_count, 128);
    EXPECT_EQ(queue.cookie, 0u);
}

TEST_F(Watermark, UrgentPacketsPassTheOthersInTheirOrder) {
    for (const char* name : {"1", "2", "3"}) put(name);
    for (const char* name : {"a", "b"}) put(name, kDsmHighPriority);
    std::string order;
    while (dsm_is_wm_empty(&queue) == 0) order += get();
    // Urgent packets go before the ordinary ones but behind earlier urgent ones, so "a" stays
    // ahead of "b".
    EXPECT_EQ(order, "ab123");
}

TEST_F(Watermark, MisuseIsFatal) {
    dsm_item_type* two_items = packet(letters(130));
    // This call takes single items only, so the chain is cut in two before the next try.
    EXPECT_FATAL(dsm_simple_enqueue_isr(&queue, &two_items), "dsm_queue:");
    dsm_item_type* single = two_items->pkt_ptr;
    two_items->pkt_ptr = nullptr;
    dsm_simple_enqueue_isr(&queue, &single);
    EXPECT_EQ(single, nullptr);
    // Looks at the first packet without removing it, to offer the queue an item it already holds.
    dsm_item_type* queued = static_cast<dsm_item_type*>(q_check(&packets));
    EXPECT_FATAL(dsm_enqueue(&queue, &queued), "dsm_queue:");
    EXPECT_FATAL(dsm_enqueue(&queue, &single), "dsm_queue:");
    // Goes round the queue, whose byte count still says 2 while its list is empty. The dequeue
    // must not take this for an ordinary empty queue.
    q_get(&packets);
    EXPECT_FATAL(dsm_dequeue(&queue), "dsm_queue:");
    dsm_set_dne(&queue, 0);
    EXPECT_FATAL(dsm_enqueue(&queue, &two_items), "dsm_queue:");
}

TEST_F(Watermark, ASecondInitialisationKeepsTheLock) {
    put("x");
    kron_mutex_t* lock = queue.lock;
    // Counts and callbacks start afresh, but the lock made the first time is used again.
    dsm_queue_init(&queue, 50, &packets);
    EXPECT_EQ(queue.lock, lock);
    EXPECT_EQ(queue.current, 0u);
    EXPECT_EQ(queue.each_enqueue, nullptr);
}

}  // namespace
