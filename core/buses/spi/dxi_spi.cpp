/*
 * Gives out handles for SPI buses and runs transfers on them. A bus must be opened and then
 * powered on before `dxi_SPIM_Full_Duplex` accepts it. The transfers run within the call, one
 * descriptor after the other, while the caller's callback is put off to a DSR, whose `Completion`
 * block frees itself when it runs.
 */
#include "core/buses/spi/dxi_spi.h"

#include <array>
#include <new>

#include "core/buses/dsr/dsr.h"
#include "core/memory/heap.h"
#include "platform/hw/spi/spi.h"

namespace {

constexpr dxi_spim_handle kFirstHandle = 0x5350'0000;

struct Bus {
    bool open;
    // Power calls are counted, so one user's power-off does not end another's.
    std::uint32_t power;  // how many keep it on
};
// Place 0 is never opened, so the bare `kFirstHandle` is refused.
std::array<Bus, hw::kSpiBuses + 1> buses;  // by number, from 1

std::uint32_t number_of(dxi_spim_handle handle) { return handle - kFirstHandle; }

Bus* find(dxi_spim_handle handle) {
    // A handle below `kFirstHandle` wraps to a large unsigned number and fails the range test too.
    const std::uint32_t number = number_of(handle);
    return number < buses.size() && buses[number].open ? &buses[number] : nullptr;
}

struct Completion {
    dsr_t routine;
    dxi_spim_callback done;
    void* context;
};

void complete(void* argument, std::uint32_t) {
    // Takes ownership, so the block is freed on return, after the callback has run.
    const heap::Ptr<Completion> completion(static_cast<Completion*>(argument));
    dsr_destroy(completion->routine);
    completion->done(0, completion->context);
}

// Null when there is no memory.
Completion* make_completion(dxi_spim_callback done, void* context) {
    // Owns the memory until the DSR exists. If creating it fails, the block is freed on return;
    // `release` then leaves it to `complete`.
    heap::Ptr<void> block(heap::malloc(sizeof(Completion)));
    if (block == nullptr) return nullptr;
    auto* completion = new (block.get()) Completion{nullptr, done, context};
    if (dsr_create(&completion->routine, complete, completion, 1, kDsrInterruptLevel) == 0) {
        return nullptr;
    }
    block.release();
    return completion;
}

bool is_sound(const dxi_spim_descriptor& descriptor) {
    return descriptor.length != 0 && (descriptor.send != nullptr || descriptor.receive != nullptr);
}

}  // namespace

int dxi_SPIM_Open(std::uint32_t bus, dxi_spim_handle* out) {
    if (out == nullptr || bus == 0 || bus > hw::kSpiBuses) return -1;
    // Opening an open bus again succeeds and leaves its power count as it was.
    buses[bus].open = true;
    *out = kFirstHandle + bus;
    return 0;
}

int dxi_SPIM_Power_On(dxi_spim_handle handle) {
    Bus* bus = find(handle);
    if (bus == nullptr) return -1;
    ++bus->power;
    return 0;
}

int dxi_SPIM_Power_Off(dxi_spim_handle handle) {
    Bus* bus = find(handle);
    if (bus == nullptr || bus->power == 0) return -1;
    --bus->power;
    return 0;
}

int dxi_SPIM_Full_Duplex(dxi_spim_handle handle, const dxi_spim_config* config,
                         const dxi_spim_descriptor* descriptors, std::uint32_t count,
                         dxi_spim_callback done, void* context) {
    const Bus* bus = find(handle);
    if (bus == nullptr || bus->power == 0 || config == nullptr || config->frequency == 0) return -1;
    if (descriptors == nullptr || count == 0) return -1;
    // All descriptors are checked before the first transfer, so a bad one in the middle cannot
    // leave half the sequence sent.
    for (std::uint32_t i = 0; i < count; ++i) {
        if (!is_sound(descriptors[i])) return -1;
    }
    // Made before the transfers for the same reason: a lack of memory is reported while nothing
    // has been sent yet.
    Completion* completion = done == nullptr ? nullptr : make_completion(done, context);
    if (done != nullptr && completion == nullptr) return -1;

    for (std::uint32_t i = 0; i < count; ++i) {
        const dxi_spim_descriptor& descriptor = descriptors[i];
        hw::spi_transfer(number_of(handle), config->chip_select,
                         static_cast<const std::uint8_t*>(descriptor.send),
                         static_cast<std::uint8_t*>(descriptor.receive), descriptor.length);
    }
    // From here on the block belongs to the DSR, which may already have run and freed it, so it
    // must not be touched again.
    if (completion != nullptr) dsr_enqueue(completion->routine, 0);
    return 0;
}
