// Lends its threads and some memory to a test, which makes requests in its name.
#include "core/kernel/module/testing_guest.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"
#include "platform/kernel/kernel.h"

namespace {

// Static, like the flags and regions below, so the addresses handed over stay valid while the
// module is loaded.
guest::Memory memory;
kernel::EventFlags flags;
module::Region<32768> region;
module::Region<1000> small_region;

// Passes its five arguments on and adds Which, so the receiver can tell routine<0> from
// routine<1>.
template <std::uint32_t Which>
void routine(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d, std::uint32_t e) {
    module::request(guest::kCalled, a, b, c, d, e, Which);
}

void delete_flags() { kernel::flags_delete(&flags); }
int offer_region(std::uint32_t handle, std::uint32_t type, bool is_small) {
    return is_small ? small_region.offer(handle, type) : region.offer(handle, type);
}
// Reports on the large region, whichever one was offered.
std::uint32_t free_in_region() { return region.free_bytes(); }

}  // namespace

void module_main() {
    kernel::flags_create(&flags, "guest", sizeof flags);
    memory.routine = reinterpret_cast<std::uint32_t>(routine<0>);
    memory.other_routine = reinterpret_cast<std::uint32_t>(routine<1>);
    memory.flags = reinterpret_cast<std::uint32_t>(&flags);
    memory.delete_flags = reinterpret_cast<std::uint32_t>(delete_flags);
    memory.offer_region = reinterpret_cast<std::uint32_t>(offer_region);
    memory.free_in_region = reinterpret_cast<std::uint32_t>(free_in_region);
    // All fields are filled before the first hand-over. The loop hands the memory over again
    // whenever the request returns, so the main thread never ends.
    for (;;) module::request(guest::kHandOver, reinterpret_cast<std::uint32_t>(&memory), 0);
}
