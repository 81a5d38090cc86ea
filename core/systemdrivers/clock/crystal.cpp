// "/xo/cxo": whether the crystal has to run on while the processor sleeps.
#include "core/power/npa/query.h"
#include "core/power/rpm/rpm.h"
#include "core/power/sleep/sleep.h"
#include "core/systemdrivers/clock/image.h"

namespace {

constexpr char kName[] = "/xo/cxo";
constexpr char kSleepName[] = "/sleep/lpr";

kvp_buffer* requests[2];  // by state
npa_client* sleep;

void prepare_requests() {
    constexpr std::uint32_t kEnable = rpm_name("Enab");
    for (std::uint32_t state : {0u, 1u}) {
        requests[state] = kvp_create(16);
        if (requests[state] == nullptr ||
            !kvp_put(requests[state], kEnable, sizeof state, &state)) {
            ERR_FATAL("ClockApps.c", __LINE__, state, 0, 0);
        }
    }
}

std::uint32_t apply(std::uint32_t state) {
    rpm_post_request(kRpmSleepSet, rpm_name("clk0"), 0, requests[state]);
    if (sleep == nullptr) return state;
    if (state != 0) {
        npa_complete_request(sleep);
    } else {
        npa_issue_scalar_request(sleep, 1);
    }
    return state;
}

std::uint32_t set(npa_resource*, npa_client*, std::uint32_t state) { return apply(state); }

npa_resource_definition resource = {
    .name = kName, .units = "on/off", .max = 1, .plugin = &npa_max_plugin};
npa_node_dependency power_manager = {.name = "/init/rpm"};
npa_node_definition node = {.name = "/node/xo/cxo",
                            .driver = set,
                            .dependency_count = 1,
                            .dependencies = &power_manager,
                            .resource_count = 1,
                            .resources = &resource};

void sleep_available(void*, std::uint32_t, void*, std::uint32_t) {
    sleep = npa_create_sync_client(kSleepName, "/clock", NPA_CLIENT_REQUIRED, 0, nullptr);
    sleep_register_lpr(sleep, "cxo");
    npa_resource_lock(resource.handle);
    apply(resource.handle->active_state);
    npa_resource_unlock(resource.handle);
}

// The source "xo" is switched through the resource from now on.
void created(void*, std::uint32_t, void*, std::uint32_t) {
    {
        ClockLock lock;
        ClockSourceNode& crystal = clock_driver_context.sources[clock_driver_context.crystal];
        crystal.client = npa_create_sync_client(kName, "/clock", NPA_CLIENT_REQUIRED, 0, nullptr);
        npa_issue_scalar_request(crystal.client, crystal.references.required != 0);
    }
    npa_resource_available_cb(kSleepName, sleep_available, nullptr);
}

}  // namespace

void clock_crystal_define() {
    prepare_requests();
    npa_define_node(&node, nullptr, created, nullptr);
}
