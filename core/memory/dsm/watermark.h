// Queues of packets that count bytes and call back at their marks.
#pragma once

#include <cstdint>

#include "core/memory/dsm/dsm.h"

struct dsm_watermark_type;

// Callbacks run with the queue locked: they must not wait for another user of the queue.
using dsm_watermark_callback = void (*)(dsm_watermark_type* queue, void* argument);
using dsm_discard_callback = void (*)(dsm_watermark_type* queue, dsm_item_type* packet);

struct dsm_watermark_type {  // zeroed by its owner before `dsm_queue_init`
    std::uint32_t low;
    std::uint32_t high;
    std::uint32_t do_not_exceed;
    std::uint32_t packet_limit;  // one more is accepted
    std::uint32_t current;       // bytes
    std::uint32_t highest;
    std::uint32_t total[2];  // bytes ever accepted, low word first
    std::uint32_t byte_limit_discards;
    std::uint32_t packet_limit_discards;
    std::uint32_t byte_limit_discarded_bytes;
    std::uint32_t packet_limit_discarded_bytes;
    // Set by the owner after `dsm_queue_init`; null ones are skipped.
    dsm_watermark_callback each_enqueue;
    void* each_enqueue_argument;
    dsm_watermark_callback low_water;
    void* low_water_argument;
    dsm_watermark_callback gone_empty;
    void* gone_empty_argument;
    dsm_watermark_callback non_empty;
    void* non_empty_argument;
    dsm_watermark_callback high_water;
    void* high_water_argument;
    dsm_discard_callback discard;
    q_type* queue;
    std::uint8_t lock_created;
    kron_mutex_t* lock;
    std::uint32_t cookie;
    std::uint32_t reserved[3];
};
static_assert(sizeof(dsm_watermark_type) == 120);

// `packets` holds the packets and belongs to the queue from now on.
void dsm_queue_init(dsm_watermark_type* queue, std::uint32_t do_not_exceed, q_type* packets);
void dsm_queue_destroy(dsm_watermark_type* queue, DSM_CALLER);  // frees the packets, no callbacks

// Takes the packet and clears `*packet`: one that would pass a limit is freed, not queued.
void dsm_enqueue(dsm_watermark_type* queue, dsm_item_type** packet, DSM_CALLER);
// For a packet of one item, without packet limit and priority.
void dsm_simple_enqueue_isr(dsm_watermark_type* queue, dsm_item_type** item, DSM_CALLER);
dsm_item_type* dsm_dequeue(dsm_watermark_type* queue, DSM_CALLER);  // null when empty
void dsm_empty_queue(dsm_watermark_type* queue, DSM_CALLER);

int dsm_is_wm_empty(const dsm_watermark_type* queue);
std::uint32_t dsm_queue_cnt(dsm_watermark_type* queue);  // bytes

// A new mark that puts the present count on its other side calls back at once.
void dsm_set_low_wm(dsm_watermark_type* queue, std::uint32_t mark);
void dsm_set_hi_wm(dsm_watermark_type* queue, std::uint32_t mark);
void dsm_set_dne(dsm_watermark_type* queue, std::uint32_t bytes);
void dsm_set_dne_q_cnt(dsm_watermark_type* queue, std::uint32_t packets);
