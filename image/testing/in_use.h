// What the firmware in the test's own process has in use, to be compared with what it has later.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "core/kernel/memory/memory.h"
#include "core/kernel/testing.h"
#include "core/memory/dsm/dsm.h"
#include "core/memory/heap.h"
#include "core/securemsm/objects/testing.h"
#include "core/services/timer/timer.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/socket/socket.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/testing.h"
#include "platform/kernel/kernel.h"
#include "platform/packets/packets.h"

extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace testing_image {

inline constexpr char kModuleHeap[] = "module layer's heap, bytes";
inline constexpr char kModulePieces[] = "module layer's heap, pieces";
inline constexpr char kHostsHeap[] = "host's heap, bytes";

using Counts = std::map<std::string, long>;

// A new pool leads to all others.
inline void count_data_items(Counts& all) {
    static std::uint8_t area[256];
    static dsm_pool_mgmt_type newest;
    dsm_init_pool(&newest, area, sizeof area, 0, 0, 0);
    for (const auto* pool = newest.next; pool != nullptr; pool = pool->next) {
        all["data items of " + std::string(pool->file) + ':' + std::to_string(pool->line)] +=
            pool->item_count - pool->free_count;
    }
    dsm_remove_pool(&newest);
}

inline long free_mqtt_clients() {
    std::vector<mqtt_client*> taken;
    for (mqtt_client* one; dxi_Net_MQTT_New(&one) == 0;) taken.push_back(one);
    for (mqtt_client* one : taken) dxi_Net_MQTT_Destroy(one);
    return taken.size();
}

// The sessions of HTTP, TLS and CoAP, and those with the modem's services, are blocks of the heap.
inline Counts in_use() {
    Counts all;
    memheap_stats_type heap;
    memheap_get_stats(&heap::record(), &heap);
    all["heap, bytes"] = heap.used;
    all["heap, blocks"] = heap.used_blocks;
    std::uint32_t free = 0, pieces = 0;
    m2mb_os_getMemInfo(0, &pieces);
    m2mb_os_getMemInfo(1, &free);
    all[kModuleHeap] = M2MB_OS_HEAP_SIZE - free;
    all[kModulePieces] = pieces;
    for (const char* name : {"DEFAULT_PHYSPOOL", "STATIC_POOL", "FOTA_POOL", "VAULTCOM_POOL"}) {
        kron_mem_pool_t pool = nullptr;
        kron_mem_pool_attach(name, &pool);
        all[name] = -long(kron_mem_pool_free(pool));
    }
    for (unsigned i = 0; i < kPacketClasses; ++i) {
        const pk_pool_state pool = pk_pool(i);
        all[std::string("packets ") + pool.name] = pool.count - pool.free;
    }
    count_data_items(all);
    all["timers"] = -long(timer_free_count());
    all["sockets"] = 0;
    for (auto* so = sock::first_socket(); so != nullptr; so = so->next) ++all["sockets"];
    all["MQTT clients"] = -free_mqtt_clients();
    all["events on their way to modules"] = -long(testing_rm::free_places());
    all["secure-world objects"] = testing_objects::entries();
    all["open files"] = -efs_free_descriptors();
    all["threads"] = kernel::thread_count();
    // What lies outside the firmware's heaps: kernel objects, sessions of the kits, the modem.
    all[kHostsHeap] = __sanitizer_get_current_allocated_bytes();
    all["host's files"] = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    return all;
}

// What is there at any time, whatever else is just being served.
inline Counts least_in_use() {
    auto least = in_use();
    for (int second = 0; second < 30; ++second) {
        testing_kernel::sleep_ms(1000);
        for (const auto& [name, count] : in_use()) least[name] = std::min(least[name], count);
    }
    return least;
}

}  // namespace testing_image
