// The road of a corner from a rail's clients to the power manager.
#include <algorithm>

#include "core/debugtools/err.h"
#include "core/systemdrivers/vcs/rails.h"
#include "core/systemdrivers/vcs/vcs.h"

namespace {

// Works for the rail's resource and for its local floor, since both nodes carry the same record.
VcsRail& rail_of(const npa_resource* resource) {
    return *static_cast<VcsRail*>(resource->node->data);
}

// Expects `microvolts` to belong to the new corner already; `vcs_rail_set` updates it before
// calling.
void note(const VcsRail& rail, std::uint32_t from, std::uint32_t to) {
    if (rail.microvolts != 0) {
        ulog_print(vcs_log, "Rail[%s] Corner[%s -> %s] Voltage[%lu]", rail.config->name,
                   kCornerNames[from], kCornerNames[to], rail.microvolts);
    } else {
        ulog_print(vcs_log, "Rail[%s] Corner[%s -> %s]", rail.config->name, kCornerNames[from],
                   kCornerNames[to]);
    }
}

void forward_one(const VcsRail& rail, npa_client* to, std::uint32_t aggregate,
                 std::uint32_t limit) {
    // The rail has no level below it.
    if (to == nullptr) return;
    // A pinned rail asks for its maximum whatever the votes are.
    const std::uint32_t wanted = rail.pins != 0 ? rail.limits->maximum : std::min(aggregate, limit);
    const std::uint32_t corner = vcs_rail_carry(rail, wanted);
    // `rail.corner` is still the old corner here. Going down need not wait for the power manager,
    // going up must. For a vote of LOW_MIN on a rail at NOMINAL, the minimum makes it LOW; 5 is
    // below 7, so 128 is sent without waiting.
    if (corner < rail.corner) npa_set_request_attribute(to, kNpaFireAndForget);
    npa_issue_scalar_request(to, rail.config->level.is_rpm() ? kCornerRpmLevels[corner] : corner);
}

// A required or suppressible client changes only its own kind of vote, so only that one is sent
// on. Any other type, such as an impulse, sends both.
void forward(const VcsRail& rail, const npa_resource& resource, std::uint32_t client_type) {
    const std::uint32_t limit = std::min<std::uint32_t>(resource.active_max, rail.limits->maximum);
    if (client_type != NPA_CLIENT_SUPPRESSIBLE) {
        forward_one(rail, rail.dependencies[VcsRail::kRequired].handle, resource.required, limit);
    }
    if (client_type != NPA_CLIENT_REQUIRED) {
        forward_one(rail, rail.dependencies[VcsRail::kSuppressible].handle, resource.suppressible,
                    limit);
    }
}

// While the rail is held, the voltage stays as the boot loader has set it.
void set_voltage(VcsRail& rail, std::uint32_t corner) {
    // Rails without a function of their own get their voltage from the power manager.
    if (rail.set_voltage == nullptr || rail.holds != 0) return;
    const int result = rail.set_voltage(rail, corner);
    if (result != 0) ERR_FATAL("VCSNPA.c", __LINE__, rail.config->id, corner, result);
}

}  // namespace

std::uint32_t vcs_rail_carry(const VcsRail& rail, std::uint32_t corner) {
    // Off passes untouched by the minimum, which holds only for a rail that is on.
    if (corner == kCornerOff) return corner;
    corner = std::max(corner, rail.minimum);
    // Without a table the rail has every corner.
    if (rail.limits->voltage_count == 0) return corner;
    while (corner <= rail.limits->maximum && rail.entries[corner] == nullptr) ++corner;
    // The search ran past the maximum without finding a row. With rows for LOW, NOMINAL and TURBO,
    // LOW_PLUS (6) becomes NOMINAL (7).
    if (corner > rail.limits->maximum) ERR_FATAL("VCSNPA.c", __LINE__, rail.config->id, corner, 0);
    return corner;
}

std::uint32_t vcs_rail_set(npa_resource* resource, npa_client* client, std::uint32_t state) {
    VcsRail& rail = rail_of(resource);
    const std::uint32_t before = rail.corner;
    // Such a call changes nothing and reports the corner that the rail already has.
    if (client->type == NPA_CLIENT_RESERVED2) return before;

    const std::uint32_t maximum = rail.limits->maximum;
    const std::uint32_t corner =
        vcs_rail_carry(rail, rail.pins != 0 ? maximum : std::min(state, maximum));
    // Off, and every corner of a rail without a table, has no entry; the voltage then counts as
    // unknown.
    const VcsVoltage* entry = rail.entries[corner];
    rail.microvolts = entry != nullptr ? entry->microvolts : 0;

    // The supply is never lower than what is asked of it.
    if (corner > before) {
        // Going up, the supply below is raised before the rail itself.
        note(rail, before, corner);
        forward(rail, *resource, client->type);
        set_voltage(rail, corner);
    } else if (corner < before) {
        // Going down, the rail lets go first and the supply follows.
        set_voltage(rail, corner);
        forward(rail, *resource, client->type);
        note(rail, before, corner);
    } else if (client->type == NPA_CLIENT_IMPULSE) {
        // No vote has changed, but a released hold may leave the voltage still to be set.
        set_voltage(rail, corner);
    } else {
        // The corner is the same, yet one kind of vote may have changed beneath the other, and the
        // sleep level depends on that.
        forward(rail, *resource, client->type);
    }
    // Stored last, because `forward_one` compares with the old corner. The result can differ from
    // the state asked for.
    return rail.corner = corner;
}

std::uint32_t vcs_floor_set(npa_resource* resource, npa_client* client, std::uint32_t state) {
    VcsRail& rail = rail_of(resource);
    if (client->type == NPA_CLIENT_RESERVED2) {
        // Keeps the minimum from the board's limits as the base for later floors.
        rail.saved_minimum = rail.minimum;
        return state;
    }
    if (state > rail.limits->maximum) {
        ERR_FATAL("VCSNPA.c", __LINE__, rail.config->id, state, rail.limits->maximum);
    }
    // Starts from the saved value, so a floor can also come down again: with LOW (5) saved, a
    // floor of 8 gives 8 and a floor of 0 gives 5.
    rail.minimum = std::max(rail.saved_minimum, state);
    // Runs `vcs_rail_set` again with the new minimum, though no client of the rail has changed its
    // vote.
    npa_issue_impulse_request(rail.impulse);
    return state;
}

std::uint32_t vcs_rail_query(npa_resource* resource, std::uint32_t id, npa_query_result* result) {
    const VcsRail& rail = rail_of(resource);
    const VcsRailLimits& limits = *rail.limits;
    const auto answer = [=](std::uint32_t value) {
        *result = {kNpaQueryState, 0, {value}};
        return kNpaQueryOk;
    };
    if (id == kVcsEntryCount) return answer(limits.voltage_count);
    if (id == kVcsVoltage) return answer(rail.microvolts);
    if (id == kVcsCorner) return answer(rail.corner);

    // Three columns of the voltage table.
    constexpr std::uint32_t kMostEntries = kVcsEntryVoltage - kVcsEntryCorner;
    if (id < kVcsEntryCorner || id >= kVcsEntryWord + kMostEntries) return kNpaQueryUnsupported;
    // Each column spans 32 ids. For 4132 the distance from 4099 is 33: entry 33 % 32 = 1, column
    // 33 / 32 = 1, the voltage of the second row.
    const std::uint32_t entry = (id - kVcsEntryCorner) % kMostEntries;
    // Ids beyond the table's rows lie within a column but have no answer.
    if (entry >= limits.voltage_count) return kNpaQueryUnsupported;
    const VcsVoltage& voltage = limits.voltages[entry];
    const std::uint32_t columns[] = {voltage.corner, voltage.microvolts, voltage.word};
    return answer(columns[(id - kVcsEntryCorner) / kMostEntries]);
}
