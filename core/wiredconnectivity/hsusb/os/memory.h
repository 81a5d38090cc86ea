// Uncached, physically contiguous memory that the controller can reach.
#pragma once

#include <cstdint>
#include <span>

// Zeroed. Both answer 1, or 0 after a log line.
int usb_alloc_memory(std::uint32_t size, void** address, std::uint32_t* physical);
int usb_free_memory(void* address);

std::uint32_t usb_memory_total();  // bytes in use, with their bookkeeping and the logs

// ---- Lists of buffers

struct rb_record {
    rb_record* next;
    void* buffer;
    std::uint32_t physical;
    std::uint32_t size;
    std::uint32_t used;
    void* context;  // its user's
    std::uint32_t is_free;
};
static_assert(sizeof(rb_record) == 28);

void rb_init(rb_record* record, std::uint32_t size);  // free, and without a buffer
// Links `count` records that lie in a row. 0: no memory for their buffers, and none is kept.
int rb_queue_init(rb_record* first, std::uint32_t size, std::uint32_t count, bool allocate);
rb_record* rb_find_buffer(rb_record* first, const void* buffer);  // null: none, as in the next
rb_record* rb_find_free(rb_record* first, std::uint32_t count);
bool rb_all_are_free(const rb_record* first);
void rb_free_buffers(rb_record* first);
