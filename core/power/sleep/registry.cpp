/*
 * Keeps two linked lists, one of low-power resources and one of what a core chooses its modes
 * from, and tells which resources are enabled. A driver's call looks up the board's resource and
 * registers it through a query to "/sleep/lpr". Later requests of that client reach the node's
 * driver function, which stores them as the mask of allowed modes. Board properties can switch off
 * a resource or a single mode at registration. The state of "/sleep/lpr" is a count of enabled
 * resources, although the requests are masks.
 */
#include "core/power/sleep/registry.h"

#include <cstdio>

#include "core/debugtools/err.h"
#include "core/power/npa/query.h"
#include "core/power/sleep/board.h"
#include "core/power/sleep/logs.h"
#include "core/power/sleep/sleep.h"
#include "core/systemdrivers/properties/properties.h"

using namespace sleeping;

namespace {

sleep_registry registry;

// `mode` may be null.
bool disabled_by_board(const char* lpr, const char* mode) {
    char name[64];
    // The shorter format ignores the surplus argument: "cxo" without a mode gives "cxo.disable",
    // "cpu_vdd" with "pc" gives "cpu_vdd.pc.disable". At most 63 characters are kept.
    std::snprintf(name, sizeof name, mode != nullptr ? "%s.%s.disable" : "%s.disable", lpr, mode);
    DalPropHandle device;
    // Without a property handle nothing is switched off.
    return DalSys_GetPropertyHandleByName("sleep", &device) == kDalOk &&
           dal_property_number(device, name, 0) != 0;
}

void apply_board_switches(sleep_lpr& lpr) {
    lpr.disabled = disabled_by_board(lpr.name, nullptr);
    if (lpr.disabled) {
        ulog_print(logs.warnings,
                   "WARNING (message: \"Disabled in the global config\") (LPR Name: \"%s\")",
                   lpr.name);
    }
    for (sleep_lprm& mode : lpr.modes) {
        mode.disabled = disabled_by_board(lpr.name, mode.name);
        if (!mode.disabled) continue;
        ulog_print(logs.warnings,
                   "WARNING (message: \"Disabled in the global config\") (LPRM Name: \"%s.%s\")",
                   lpr.name, mode.name);
    }
}

// ---- The resource

// A request of the client that an entry was registered with.
std::uint32_t allow_modes(npa_resource*, npa_client* client, std::uint32_t) {
    // `plugin_data` stays null until `sleep_register_lpr` sets it, so an earlier request changes
    // no mask here.
    if (client->type != NPA_CLIENT_RESERVED2 && client->plugin_data != nullptr) {
        static_cast<sleep_lpr*>(client->plugin_data)->allowed = client->next().value;
    }
    return enabled_resources();
}

std::uint32_t query(npa_resource* resource, std::uint32_t id, npa_query_result* result) {
    switch (id) {
        case kSleepRegistry:
            *result = {kNpaQueryPointer, 0, {.pointer = &registry}};
            return kNpaQueryOk;
        case kSleepRegister: {
            // Held while the list changes; `sleep_lpr_register` itself takes no lock.
            CoreLock lock(resource->node_lock);
            sleep_lpr_register(static_cast<sleep_lpr*>(result->pointer));
            return kNpaQueryOk;
        }
        default:
            return kNpaQueryUnsupported;
    }
}

npa_resource_definition resource = {.name = "/sleep/lpr",
                                    .units = "modes",
                                    .max = kNpaNoLimit,
                                    .plugin = &npa_identity_vector_plugin,
                                    .attributes = kNpaAlwaysCallDriver,
                                    .query = query};
npa_node_definition node = {
    .name = "/node/sleep/lpr", .driver = allow_modes, .resource_count = 1, .resources = &resource};

}  // namespace

void sleeping::start_registry() { npa_define_node(&node, nullptr, nullptr, nullptr); }

std::uint32_t sleeping::enabled_resources() {
    std::uint32_t count = 0;
    for (const sleep_lpr* lpr = registry.resources; lpr != nullptr; lpr = lpr->next) {
        // The condition adds 0 or 1, however many bits the mask has: masks 1, 6 and 0 count as 2.
        count += lpr->allowed != 0 && !lpr->disabled;
    }
    return count;
}

// Puts the newest resource at the head of the list. A null pointer or a second registration ends
// in ERR_FATAL.
void sleep_lpr_register(sleep_lpr* lpr) {
    if (lpr == nullptr) {
        ulog_print(logs.errors, "ERROR (message: \"NULL Lpr\")");
        ERR_FATAL("sleep_lpr", __LINE__, 0, 0, 0);
    }
    if (lpr->registered) {
        ulog_print(logs.errors,
                   "ERROR (message: \"Sleep LPR is already registered\") (LPR Name: \"%s\")",
                   lpr->name);
        ERR_FATAL("sleep_lpr", __LINE__, lpr, 0, 0);
    }
    // No mask means the first core alone. This precedes the loop, whose popcount is therefore at
    // least 1; a mask of 0x0f gives 4.
    if (lpr->cores == 0) lpr->cores = 1;
    ulog_print(logs.info, "Registering LPR (Name: \"%s\") (Shared Cores Mask: 0x%08x)", lpr->name,
               lpr->cores);
    for (sleep_lprm& mode : lpr->modes) {
        mode.lpr = lpr;
        mode.cores_awake = __builtin_popcount(lpr->cores);
    }
    // Reads the switches before `init`, which runs for a disabled resource too.
    apply_board_switches(*lpr);
    if (lpr->init != nullptr) {
        ulog_print(logs.info, "Initializing Resource (Name: \"%s\")", lpr->name);
        lpr->init();
    }
    lpr->registered = true;
    lpr->next = registry.resources;
    registry.resources = lpr;
}

void sleep_synthesized_register(sleep_synthesized_lpr* lpr) {
    if (lpr == nullptr) {
        ulog_print(logs.errors, "ERROR (message: \"NULL Pre-Synthesized Lpr\")");
        ERR_FATAL("sleep_lpr", __LINE__, 0, 0, 0);
    }
    ulog_print(logs.info, "Registering pre-synthesized LPR (Name: \"%s\") (Sharing Cores: 0x%08x)",
               lpr->name, lpr->cores);
    // 1 or 4 passes; 0 and 3 are fatal.
    if (__builtin_popcount(lpr->cores) != 1) ERR_FATAL("sleep_lpr", __LINE__, lpr->cores, 0, 0);
    lpr->next = registry.synthesized;
    registry.synthesized = lpr;
}

void sleep_register_lpr(npa_client* client, const char* name) {
    sleep_lpr* lpr = board_lpr(name);
    if (lpr == nullptr) {
        ulog_print(logs.warnings, "WARNING (message: \"Sleep LPR not found\") (LPR Name: \"%s\")",
                   name);
        return;
    }
    npa_query_result result{kNpaQueryPointer, 0, {.pointer = lpr}};
    // Goes through the query instead of a direct call, so that the list changes under the node's
    // lock.
    npa_query_resource(client->resource, kSleepRegister, &result);
    // Takes over a request issued before the registration. Later ones come through `allow_modes`,
    // once `plugin_data` is set.
    lpr->allowed = client->current().value;
    client->plugin_data = lpr;
}
