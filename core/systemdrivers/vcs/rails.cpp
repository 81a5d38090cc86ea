/*
 * Turns a row of board data into power resources. `vcs_rail_prepare` comes first: it picks the
 * limits, checks them and sets the record's starting values. `vcs_rail_define` then registers
 * definitions that lie in that same record and point to it. When the rail exists, `rail_created`
 * makes the clients that the other functions need, and the two release functions later lift the
 * hold and the temperature floor of the start.
 */
#include "core/systemdrivers/vcs/rails.h"

#include "core/debugtools/err.h"

namespace {

constexpr char kUnits[] = "VReg Corner";

// Called when the floor exists too.
void hold_floor(void* context, std::uint32_t, void*, std::uint32_t) {
    VcsRail& rail = *static_cast<VcsRail*>(context);
    const VcsRemote& floor = rail.config->floor;
    const std::uint32_t corner = rail.limits->thermal;
    rail.thermal =
        npa_create_sync_client(floor.name, "VCS Thermal Init", NPA_CLIENT_REQUIRED, 0, nullptr);
    // A floor at the power manager takes its levels, a local one takes corners: NOMINAL is sent as
    // 256 or as 7.
    npa_issue_scalar_request(rail.thermal, floor.is_rpm() ? kCornerRpmLevels[corner] : corner);
}

void rail_created(void* context, std::uint32_t, void*, std::uint32_t) {
    VcsRail& rail = *static_cast<VcsRail*>(context);
    const char* name = rail.config->name;
    // Carries no vote of its own; it makes the driver function run again after a limit or a hold
    // has changed.
    rail.impulse = npa_create_sync_client(name, name, NPA_CLIENT_IMPULSE, 0, nullptr);
    // Suppressible, so the driver's own vote does not count while the processor sleeps.
    rail.own = npa_create_sync_client(name, "VCS", NPA_CLIENT_SUPPRESSIBLE, 0, nullptr);
    // The floor may be created later than the rail, so the request waits until the resource is
    // there.
    if (rail.limits->thermal != 0) {
        npa_resource_available_cb(rail.config->floor.name, hold_floor, &rail);
    }
}

// The definition keeps a pointer to the board's remote, which must therefore outlive the resource.
void define_remote(npa_remote_definition& definition, const VcsRemote& remote) {
    definition = {.local_name = remote.name,
                  .remote_name = remote.name,
                  .protocol = kRpmProtocol,
                  .plugin = &npa_max_plugin,
                  .units = "level",
                  .data = const_cast<rpm_remote*>(&remote.remote)};
    npa_remote_define_resource_cb(&definition, 0, nullptr, nullptr);
}

void define_local_floor(VcsRail& rail) {
    rail.floor = {.name = rail.config->floor.name,
                  .units = kUnits,
                  .max = kCornerTurbo,
                  .plugin = &npa_max_plugin,
                  .attributes = kNpaImpulseForces};
    // Through this dependency the floor comes into being only after the rail, though it is defined
    // first. `vcs_floor_set` acts on the rail and needs it there.
    rail.floor_dependency = {.name = rail.config->name};
    rail.floor_node = {.name = rail.config->floor.name,
                       .driver = vcs_floor_set,
                       .data = &rail,
                       .dependency_count = 1,
                       .dependencies = &rail.floor_dependency,
                       .resource_count = 1,
                       .resources = &rail.floor};
    npa_define_node(&rail.floor_node, nullptr, nullptr, nullptr);
}

// The first row that fits wins, so a row for special chips must stand before a general one.
const VcsRailLimits* limits_for(const VcsRailConfig& config, const ChipVersion& chip) {
    for (std::uint32_t i = 0; i < config.limits_count; ++i) {
        if (chip_fits(config.limits[i].chips, chip)) return &config.limits[i];
    }
    return nullptr;
}

}  // namespace

int vcs_rail_prepare(VcsRail& rail, const VcsRailConfig& config, const ChipVersion& chip) {
    const VcsRailLimits* limits = limits_for(config, chip);
    if (limits == nullptr) return -1;
    // Both serve as bounds or indexes later: `thermal` picks from the table of levels, and
    // `maximum` ends the search through `entries`.
    if (limits->thermal >= kCornerCount || limits->maximum >= kCornerCount) {
        ERR_FATAL("VCSRails.c", __LINE__, config.id, limits->thermal, limits->maximum);
    }
    rail.config = &config;
    rail.limits = limits;
    rail.corner = limits->initial;
    rail.minimum = rail.saved_minimum = limits->minimum;
    // Spreads the table out by corner: rows for LOW, NOMINAL and TURBO fill entries 5, 7 and 9 and
    // leave the rest null. If the initial corner has no row, the voltage stays 0, unknown.
    for (std::uint32_t i = 0; i < limits->voltage_count; ++i) {
        const VcsVoltage& voltage = limits->voltages[i];
        if (voltage.corner >= kCornerCount) {
            ERR_FATAL("VCSRails.c", __LINE__, config.id, i, voltage.corner);
        }
        rail.entries[voltage.corner] = &voltage;
        if (voltage.corner == rail.corner) rail.microvolts = voltage.microvolts;
    }
    // A rail that is not released by CPR starts with 0x14 and keeps 0x04 after the release, so its
    // hold never ends. One that is starts with 0x10 and reaches 0.
    rail.holds = VcsRail::kUntilCpr | (config.released_by_cpr ? 0 : VcsRail::kForGood);
    rail.pins = config.scales ? 0 : VcsRail::kNoScaling;
    return 0;
}

void vcs_rail_define(VcsRail& rail) {
    const VcsRailConfig& config = *rail.config;
    if (config.level.is_rpm()) define_remote(rail.remote_level, config.level);
    if (config.floor.is_rpm()) {
        define_remote(rail.remote_floor, config.floor);
    } else {
        define_local_floor(rail);
    }

    rail.resource = {.name = config.name,
                     .units = kUnits,
                     .max = kCornerTurbo,
                     .plugin = &npa_max_plugin,
                     .attributes = kNpaImpulseForces,
                     .query = vcs_rail_query};
    // Two clients of the same level, so that required and suppressible votes travel apart and the
    // power manager can drop the latter during sleep.
    rail.dependencies[VcsRail::kRequired] = {config.level.name, NPA_CLIENT_REQUIRED};
    rail.dependencies[VcsRail::kSuppressible] = {config.level.name, NPA_CLIENT_SUPPRESSIBLE};
    // Without a level name there is nothing below the rail; the dependencies are left out and no
    // vote is forwarded.
    rail.node = {
        .name = config.name,
        .driver = vcs_rail_set,
        .data = &rail,
        .dependency_count = config.level.name != nullptr ? VcsRail::kDependencies : 0,
        .dependencies = rail.dependencies,
        .resource_count = 1,
        .resources = &rail.resource,
    };
    // The resource starts at the boot loader's corner, so the first request is compared with what
    // the rail really has.
    const std::uint32_t initial = rail.corner;
    npa_define_node(&rail.node, &initial, rail_created, &rail);
}

void vcs_rail_release_hold(VcsRail& rail) {
    rail.holds &= ~VcsRail::kUntilCpr;
    // Nothing to do while another hold remains. If the rail has not been created yet, there is no
    // impulse client to use.
    if (rail.holds != 0 || rail.impulse == nullptr) return;
    // The impulse reaches the driver only if the state is not the one that the clients ask for.
    npa_assign_resource_state(rail.resource.handle, kCornerOff);
    // With the holds gone, this run applies the corner that was tracked during the start but not
    // yet set as a voltage.
    npa_issue_impulse_request(rail.impulse);
}

// Only a rail with a thermal corner has this client. Once its vote is gone, the remaining votes
// decide the floor.
void vcs_rail_release_floor(VcsRail& rail) {
    if (rail.thermal != nullptr) npa_complete_request(rail.thermal);
}
