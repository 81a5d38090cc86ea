/*
 * Holds copies of received frames on the heap until their receivers give them back. One block
 * carries both a list node and the bytes behind it, and the node's address is the descriptor that
 * the receiver returns. keep() does not check the limit itself, so its caller asks has_room()
 * first.
 */
#include "core/mproc/bam_dmux/received.h"

#include <cstring>
#include <new>

#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

namespace received {
namespace {

constexpr unsigned kMostOut = 64;

struct Descriptor {
    Descriptor* next;  // the frame follows
};

// Touched with interrupts masked.
Descriptor* out;
unsigned out_count;

// Compares addresses without following the given pointer, so an unknown descriptor, or one given
// back already, yields false and is not freed.
bool unlink(const void* descriptor) {
    kernel::InterruptLock masked;
    // Walks the links rather than the nodes, so the first node needs no case of its own.
    for (Descriptor** link = &out; *link != nullptr; link = &(*link)->next) {
        if (*link != descriptor) continue;
        *link = (*link)->next;
        --out_count;
        return true;
    }
    return false;
}

}  // namespace

bool has_room() { return out_count < kMostOut; }

Buffer keep(std::span<const std::uint8_t> frame) {
    void* block = heap::malloc(sizeof(Descriptor) + frame.size());
    if (block == nullptr) return {};
    auto* descriptor = new (block) Descriptor{};
    auto* data = reinterpret_cast<std::uint8_t*>(descriptor + 1);
    std::memcpy(data, frame.data(), frame.size());

    // Allocating and copying are done by now, which keeps the masked stretch down to the linking.
    kernel::InterruptLock masked;
    descriptor->next = out;
    out = descriptor;
    ++out_count;
    return {descriptor, data, static_cast<std::uint32_t>(frame.size())};
}

bool give_back(void* descriptor) {
    if (!unlink(descriptor)) return false;
    heap::free(descriptor);
    return true;
}

}  // namespace received
