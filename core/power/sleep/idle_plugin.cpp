// Looking for a mode is not worth it while the system starts, and when everybody must be served
// sooner than any mode allows.
#include "core/kernel/rcinit/rcecb.h"
#include "core/power/npa/resource.h"
#include "core/power/sleep/board.h"
#include "core/power/sleep/demands.h"
#include "core/systemdrivers/properties/properties.h"

using namespace sleeping;

namespace {

constexpr std::uint32_t kOverheadClient = NPA_CLIENT_CUSTOM3;  // requests counts of 19.2 MHz
constexpr std::uint32_t kHoldOffClient = NPA_CLIENT_CUSTOM4;   // 1: no mode may be entered

std::uint32_t overhead;
std::uint32_t held_off;

IdlePlugin wanted() {
    // With an overhead of 1,200 counts, a latency of 2 ticks (1,172 counts) leaves only the plain
    // wait, while 3 ticks (1,758 counts) let the solver look for a mode.
    return held_off != 0 || latency_budget() < overhead ? kIdleSwfiOnly : kIdleDefault;
}

// The requested number does not become the state: the type of the client tells which of the two
// inputs it sets, and the state follows from both together with the latency budget. Requests of
// the reserved type pass their state through unchanged.
std::uint32_t set_plugin(npa_resource*, npa_client* client, std::uint32_t state) {
    if (client->type == NPA_CLIENT_RESERVED2) return state;
    if (client->type == kOverheadClient) overhead = client->next().value;
    if (client->type == kHoldOffClient) held_off = client->next().value;
    return wanted();
}

// A request that equals the present state can still change an input, so the driver has to be
// called for it too.
npa_resource_definition plugin = {.name = "/sleep/idle/plugin",
                                  .units = "plugin",
                                  .max = kNpaNoLimit,
                                  .plugin = &npa_identity_vector_plugin,
                                  .attributes = kNpaAlwaysCallDriver | kNpaSingleClient};
npa_node_definition node = {.name = "/node/sleep/idle/plugin",
                            .driver = set_plugin,
                            .resource_count = 1,
                            .resources = &plugin};

npa_client* create(const char* name, std::uint32_t type) {
    return npa_create_sync_client(plugin.name, name, type, 0, nullptr);
}

void release_hold_off(void* client) {
    DalPropHandle device;
    // If the device is not found or `enable` is 0, the hold-off stays and the idle thread goes on
    // with plain waits.
    const bool enabled = DalSys_GetPropertyHandleByName("sleep", &device) == kDalOk &&
                         dal_property_number(device, "enable", 0) != 0;
    if (enabled) npa_issue_scalar_request(static_cast<npa_client*>(client), 0);
}

}  // namespace

IdlePlugin sleeping::idle_plugin() { return static_cast<IdlePlugin>(plugin.handle->active_state); }

std::uint32_t sleeping::idle_plugin_latency() {
    return idle_plugin() == kIdleDefault ? kNoRestriction : 1;
}

void sleeping::choose_idle_plugin() {
    // The latency resource may change before this node is defined. Nothing is lost then, since the
    // requests at the start work out the state from the latency of that time.
    if (plugin.handle != nullptr) npa_assign_resource_state(plugin.handle, wanted());
}

void sleeping::start_idle_plugin() {
    npa_define_node(&node, nullptr, nullptr, nullptr);
    npa_client* hold_off = create("SleepRcinitHoldoff", kHoldOffClient);
    // The hold-off comes before the overhead, so that setting the latter cannot open the way to
    // the modes while the system starts.
    npa_issue_scalar_request(hold_off, 1);
    rcecb_register("initgroups", release_hold_off, hold_off);
    npa_issue_scalar_request(create("SleepOsLatencyClient", kOverheadClient), kIdleOverhead);
}
