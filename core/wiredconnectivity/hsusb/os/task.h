// The adaptation task: runs what interrupts and the device core must not, and brings received data
// to the ports' users.
#pragma once

#include <cstdint>

#include "core/memory/dsm/dsm.h"

void hsu_al_task();  // start-up row

// From any thread or interrupt. False, and counted: 191 commands wait already.
bool hsu_al_task_enqueue_cmd(void (*function)(void* argument), void* argument,
                             bool under_giant_lock = true);
std::uint32_t hsu_al_task_refused_commands();

void hsu_al_task_request_remote_wakeup();

namespace hsu {

// In the order in which they are served.
enum class Inbox { kNetworkControl, kNetworkData, kSerial, kAcm };

// Both run without the giant lock. A chain that `is_taken` refuses stays first in its inbox, and
// holds back those behind it, until the next post.
struct Delivery {
    void (*deliver)(dsm_item_type* chain) = nullptr;  // null: chains are freed
    bool (*is_taken)(const dsm_item_type* chain) = nullptr;
};
void set_delivery(Inbox inbox, const Delivery& delivery);

void post(Inbox inbox, dsm_item_type* chain);  // null only has the task look again

}  // namespace hsu
