// A thread that turns changes of the hosts' RTS lines into commands.
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "dataservices/tethering/hbx_bridge/internal.h"

namespace hbx {
namespace {

constexpr std::uint16_t kPriority = 50;
constexpr std::uint32_t kStackBytes = 2048;
// Two bits for each bridge: five bridges give (1 << 10) - 1 = 0x3ff.
constexpr std::uint32_t kAllBits = (1U << 2 * kBridges) - 1;

kron_signal_t changes;

// Bridge 1 has bit 4 for on and bit 8 for off.
constexpr std::uint32_t bit_of(std::uint32_t index, bool on) { return (on ? 1U : 2U) << 2 * index; }

// The callback gets only the line's state, so the index is built into the function, one instance
// for each bridge.
template <std::uint32_t Index>
void rts_changed(std::uint32_t on) {
    kron_signal_clear(&changes, bit_of(Index, on == 0));  // the later state counts
    kron_signal_set(&changes, bit_of(Index, on != 0));
}

void serve(void*) {
    for (;;) {
        // Waiting also clears the bits it returns, so a change that comes during the posts is kept
        // for the next turn.
        const std::uint32_t bits = kron_signal_wait(&changes, kAllBits, kSignalClear);
        for (std::uint32_t index = 0; index < kBridges; ++index) {
            if ((bits & bit_of(index, true)) != 0) post(kRtsOn, index);
            if ((bits & bit_of(index, false)) != 0) post(kRtsOff, index);
        }
    }
}

}  // namespace

void start_peripheral_thread() {
    kron_signal_init(&changes);
    kron_thread_attr_t attributes;
    kron_thread_attr_init(&attributes);
    kron_thread_attr_set_name(&attributes, "HBX_BRIDGE_PERIPHERAL_THREAD");
    kron_thread_attr_set_priority(&attributes, kPriority);
    kron_thread_attr_set_stack_size(&attributes, kStackBytes);
    kron_thread_t thread;
    // A failure is only logged: the bridge runs on, but no RTS command is posted.
    if (const int error = kron_thread_create(&thread, &attributes, serve, nullptr)) {
        MSG_ERROR("no peripheral thread, error %d", error);
    }
}

void watch_host_rts(std::uint32_t index) {
    constexpr sio_rts_callback kCallbacks[] = {
        {rts_changed<0>}, {rts_changed<1>}, {rts_changed<2>}};
    // Only bridges 0 to 2 have a callback; for a higher index the line is not watched.
    if (index >= std::size(kCallbacks)) return;
    sio_rts_callback callback = kCallbacks[index];
    sio_ioctl(bridges[index].host.id, kSioRtsNotify, &callback);
}

}  // namespace hbx
