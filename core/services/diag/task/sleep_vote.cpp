#include "core/power/npa/npa.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/task.h"
#include "core/services/msg/msg.h"

namespace {

constexpr char kSupply[] = "/core/cpu/vdd";
constexpr std::uint32_t kClients = 4;
constexpr std::uint32_t kClientsOfOthers = 0xE;  // all but the task itself

kron_mutex_t mutex;
npa_client* client = nullptr;
bool enabled = true;
bool held = false;
std::uint32_t holders = 0;  // a bit each

void supply_exists(void*, std::uint32_t, void*, std::uint32_t) {
    client = npa_create_sync_client(kSupply, "DIAG_NPA_CLIENT", NPA_CLIENT_REQUIRED, 0, nullptr);
}

}  // namespace

void diag::sleep_vote_init() {
    osal_init_mutex(&mutex);
    npa_resource_available_cb(kSupply, supply_exists, nullptr);
}

void diag_sleep_vote(std::uint32_t holder, bool release) {
    if (!enabled || holder >= kClients) return;
    const Lock lock(mutex);
    const std::uint32_t bit = 1U << holder;
    holders = release ? holders & ~bit : holders | bit;
    const bool hold = holders != 0 && diag::host_was_here();
    if (hold == held) return;
    if (client == nullptr) return MSG(kMsgMedium, "no vote on the processor's supply yet");
    held = hold;
    if (hold) {
        npa_issue_scalar_request(client, 1);
    } else {
        npa_cancel_request(client);
    }
}

void diag_sleep_vote_enable(bool enable) { enabled = enable; }

bool diag_traffic_active() { return (holders & kClientsOfOthers) != 0 || event_reporting(); }
