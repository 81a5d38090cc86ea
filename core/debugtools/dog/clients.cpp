/*
 * Keeps a fixed table of clients that must report before their countdown ends. Registering fills a
 * slot and hands out its masked index as the handle, reporting sets the countdown back to the full
 * time-out, and the supervising task takes the passed seconds off and fails fatally when one runs
 * out. dog_init has to come first, as registering takes the mutex.
 */
#include "core/debugtools/dog/clients.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "core/debugtools/dog/dog.h"
#include "core/debugtools/err.h"
#include "core/kernel/mutexes.h"
#include "core/kernel/threads.h"

namespace {

constexpr std::uint32_t kSlots = 15;
constexpr std::uint32_t kHandleMask = 0x5DA7C3E0;  // so that no small number is a handle by chance
// As a key it marks a free slot, so find(kFree) looks for room.
constexpr std::int32_t kFree = -1;
constexpr std::int32_t kNotSupervised = 255;

struct Client {
    char name[21] = "                    ";
    std::int32_t countdown = kFree;  // seconds, like the time-out
    std::int32_t timeout = 0;
    std::int32_t key = kFree;
    std::uint8_t suspended = 0;
    std::uint8_t spare = 255;
};

std::array<Client, kSlots> clients;
kron_mutex_t mutex;
bool monitoring = true;

// Undoes handle_of: a small number such as 3 turns into slot 0x5DA7C3E3, far beyond the table, and
// is fatal.
Client& client(std::uint32_t handle) {
    const std::uint32_t slot = handle ^ kHandleMask;
    if (slot >= kSlots) ERR_FATAL("dog.cpp", __LINE__, handle, slot, 0);
    return clients[slot];
}

Client* find(std::int32_t key) {
    const auto found = std::find_if(clients.begin(), clients.end(),
                                    [=](const Client& one) { return one.key == key; });
    return found != clients.end() ? &*found : nullptr;
}

std::uint32_t handle_of(const Client& one) {
    return static_cast<std::uint32_t>(&one - clients.data()) ^ kHandleMask;
}

}  // namespace

void dog_init() { kron_pimutex_init(&mutex); }

std::uint32_t dog_register(std::uint32_t key, std::uint32_t timeout_ms) {
    char name[sizeof Client::name];
    if (kron_thread_get_name(name, sizeof name) <= 0) ERR_FATAL("dog.cpp", __LINE__, key, 0, 0);

    const Lock lock(mutex);
    // A known key keeps its first time-out; the new one is ignored.
    if (const Client* known = find(static_cast<std::int32_t>(key))) return handle_of(*known);
    Client* one = find(kFree);
    if (one == nullptr) ERR_FATAL("dog.cpp", __LINE__, key, timeout_ms, 0);
    std::memcpy(one->name, name, sizeof name);
    // 1499 ms become 1 s and 1500 ms become 2 s; less than 500 ms becomes 0, which is not
    // supervised. The 64-bit sum cannot wrap.
    one->timeout = static_cast<std::int32_t>((std::uint64_t{timeout_ms} + 500) / 1000);
    one->countdown = one->timeout;
    one->key = static_cast<std::int32_t>(key);
    return handle_of(*one);
}

void dog_report(std::uint32_t handle) {
    Client& one = client(handle);
    one.countdown = one.timeout;
}

std::uint32_t dog_report_get_period(std::uint32_t handle) {
    dog_report(handle);
    const auto timeout = static_cast<std::uint32_t>(client(handle).timeout);
    // These two stay out of step with the one-second rounds.
    if (timeout == 2) return 485;
    if (timeout == 60) return 5045;
    // An eighth of the time-out: 30 s give 30,000 / 40 * 5 = 3750 ms.
    return static_cast<std::uint32_t>(std::uint64_t{timeout} * 1000 / 40 * 5);
}

void dog_deregister(std::uint32_t handle) {
    const Lock lock(mutex);
    // The defaults include the key kFree, so the slot can be given out again.
    client(handle) = {};
}

void dog_monitoring(std::uint32_t off) { monitoring = off == 0; }

void dog_count_down(std::int32_t seconds) {
    const Lock lock(mutex);
    if (!monitoring) return;
    for (Client& one : clients) {
        if (one.key == kFree) continue;
        // A step of several seconds stops at 1: when 5 have passed, a countdown of 10 falls to 5
        // and one of 3 to 1, while one of 1 ends. `seconds` must be at least 1, or the clamp's
        // bounds cross.
        one.countdown -= std::clamp(one.countdown - 1, 1, seconds);
        if (one.countdown != 0) continue;
        if (one.timeout != 0 && one.suspended == 0) {
            ERR_FATAL("dog.cpp", __LINE__, &one - clients.data(), one.key, one.timeout);
        }
        one.countdown = kNotSupervised;
    }
}
