/*
 * Holds the current bus mode and tells subscribers when it changes. Two fixed tables of ten slots
 * hold the subscribers, one for those told of changes on any core and one for those bound to a
 * core. Registering swaps an empty slot for a filled one and unregistering does the reverse, both
 * through the same helper.
 */
#include <algorithm>
#include <array>
#include <utility>

#include "core/wiredconnectivity/hsusb/bus/state.h"

namespace {

struct Subscriber {
    hsu_bus_mode_callback callback = nullptr;
    void* argument = nullptr;
    std::uint32_t core = 0;
    bool operator==(const Subscriber&) const = default;
};
using Subscribers = std::array<Subscriber, 10>;

Subscribers of_all_cores;
Subscribers of_one_core;
hsu_bus_mode current = hsu_bus_mode::kDisconnected;

// Changes the first match only and returns 0 if there is none, which on registering means a full
// table. Registering twice takes two slots and brings two calls.
int replace(Subscribers& table, const Subscriber& old, const Subscriber& fresh) {
    Subscriber* place = std::ranges::find(table, old);
    if (place == table.end()) return 0;
    *place = fresh;
    return 1;
}

}  // namespace

int hsu_bus_mode_register_cb(hsu_bus_mode_callback callback, void* argument) {
    return replace(of_all_cores, {}, {callback, argument});
}

void hsu_bus_mode_unregister_cb(hsu_bus_mode_callback callback, void* argument) {
    replace(of_all_cores, {callback, argument}, {});
}

int hsu_bus_mode_register_core_cb(std::uint32_t core, hsu_bus_mode_callback callback,
                                  void* argument) {
    return replace(of_one_core, {}, {callback, argument, core});
}

void hsu_bus_mode_unregister_core_cb(std::uint32_t core, hsu_bus_mode_callback callback,
                                     void* argument) {
    replace(of_one_core, {callback, argument, core}, {});
}

hsu_bus_mode hsu_bus_mode_get(std::uint32_t core) {
    hsu::require_core(core);
    return current;
}

void hsu_bus_mode_changed(std::uint32_t core, hsu_bus_mode mode) {
    hsu::require_core(core);
    // The new mode is stored before the callbacks run, so hsu_bus_mode_get already returns it
    // inside them. An unchanged mode is not announced.
    if (std::exchange(current, mode) == mode) return;
    for (const Subscriber& one : of_all_cores) {
        if (one.callback != nullptr) one.callback(mode, one.argument);
    }
    for (const Subscriber& one : of_one_core) {
        if (one.callback != nullptr && one.core == core) one.callback(mode, one.argument);
    }
}
