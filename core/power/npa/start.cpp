#include "core/power/npa/actions.h"
#include "core/power/npa/names.h"
#include "core/power/npa/processing.h"

using namespace npa;

npa::Framework npa::framework;
std::uint32_t npa::logged_elements = 0;

namespace {

constexpr std::uint32_t kLogSize = 0x4000;
constexpr std::uint32_t kLocklessLogSize = 0x400;

constexpr struct {
    core_pool Framework::*pool;
    core_pool_config config;
} kPools[] = {
    {&Framework::resources, {sizeof(npa_resource), 10, 10}},
    {&Framework::internals, {sizeof(npa_internal), 10, 10}},
    {&Framework::clients, {sizeof(npa_client), 20, 10}},
    {&Framework::records, {kRecordSize, 10, 10}},
    {&Framework::links, {sizeof(npa_link), 10, 10}},
    {&Framework::list_nodes, {3 * sizeof(void*), 32, 16}},
};

// ---- Resources that the framework itself has

constexpr char kLocklessName[] = "/core/mutex/lockless_mode";

npa_resource_definition null_resource = {
    .name = "/dev/null", .units = "n/a", .max = kNpaNoLimit, .plugin = &npa_identity_vector_plugin};
npa_node_definition null_node = {.name = "/dev/null",
                                 .driver = npa_take_state,
                                 .resource_count = 1,
                                 .resources = &null_resource};

std::uint32_t coremutex_lockless_mode_toggle(npa_resource* resource, npa_client*,
                                             std::uint32_t state) {
    core_mutex_set_lockless(state != 0);
    log(resource->log, state != 0 ? "coremutex_lockless_mode_toggle: locks disabled"
                                  : "coremutex_lockless_mode_toggle: locks enabled");
    return state;
}

npa_resource_definition lockless_resource = {
    .name = kLocklessName, .units = "toggle", .max = 1, .plugin = &npa_binary_plugin};
npa_node_definition lockless_node = {.name = kLocklessName,
                                     .driver = coremutex_lockless_mode_toggle,
                                     .resource_count = 1,
                                     .resources = &lockless_resource};

npa_resource_definition stm_resource = {.name = "/npa/in_stm",
                                        .units = "toggle",
                                        .max = 1,
                                        .plugin = &npa_binary_plugin,
                                        .attributes = kNpaSingleClient};
npa_node_definition stm_node = {.name = "/npa/in_stm",
                                .driver = npa_take_state,
                                .resource_count = 1,
                                .resources = &stm_resource};
const std::uint32_t* in_stm;

void note_stm_state(void*, std::uint32_t, void*, std::uint32_t) {
    in_stm = &stm_resource.handle->active_state;
}

}  // namespace

void npa::log_vector(ULogHandle to, const std::uint32_t* words, std::uint32_t count) {
    for (std::uint32_t i = 0; i < std::min(count, logged_elements); ++i)
        log(to, "0x%08x ", words[i]);
}

void npa_init() {
    if (framework.log != nullptr) return;
    framework.graph_lock = core_mutex_create(kCoreMutexPlain, 0);
    framework.event_lock = core_mutex_create(kCoreMutexPlain, 0);
    ULogFront_CreateLog(&framework.log, "NPA Log", kLogSize, 0, 0);
    for (const auto& [pool, config] : kPools) core_pool_init(&(framework.*pool), config);
    framework.events = core_object_queue_create(run_action);
    framework.requests = core_object_queue_create(run_posted_request);

    npa_define_node(&null_node, nullptr, nullptr, nullptr);
    npa_define_node(&lockless_node, nullptr, nullptr, nullptr);
    npa_define_node(&stm_node, nullptr, note_stm_state, nullptr);

    // Every sleep goes through that resource: it would push everything else out of the log.
    ULogHandle lockless_log;
    ULogFront_CreateLog(&lockless_log, "NPA Lockless Log", kLocklessLogSize, 0, 0);
    npa_log_by_handle(lockless_log, kLocklessName);
}

void npa_timer_init() {
    log(framework.log, "npa_timer_init");
    npa_define_marker("/init/timer");
}

bool npa_in_stm() { return in_stm != nullptr && *in_stm != 0; }
