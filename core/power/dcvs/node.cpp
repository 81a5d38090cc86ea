// "/core/cpu" and the bus behind it.
#include <algorithm>

#include "core/debugtools/err.h"
#include "core/debugtrace/writers/writers.h"
#include "core/power/dcvs/classic.h"
#include "core/power/dcvs/dcvs.h"
#include "core/power/dcvs/monitor.h"
#include "core/power/icb/icbarb.h"
#include "core/power/npa/events.h"
#include "core/systemdrivers/chip/chip_info.h"

namespace dcvs {
namespace {

constexpr char kCpu[] = "/core/cpu";
constexpr char kBus[] = "/core/cpu/bus";
constexpr char kStartMarker[] = "/init/dcvs/startup";
constexpr std::uint32_t kChipWithOneSpeed = 322;
constexpr std::uint32_t kItsMips = 800;

// The algorithm runs inside the plugin, under the resource's lock. What is not a vote gets there as
// the request of a client of one of these types.
constexpr std::uint32_t kStart = NPA_CLIENT_CUSTOM1;
constexpr std::uint32_t kSampleDue = NPA_CLIENT_CUSTOM2;
constexpr std::uint32_t kClockChanged = NPA_CLIENT_CUSTOM3;

struct {
    Parameters parameters;
    Classic classic;
    ULogHandle history;
    bool has_one_speed, running;
    std::uint32_t floor;
    npa_client *startup, *sample_due, *clock_changed, *bus;
} g;

std::uint32_t highest_mips() { return levels().back().mips; }

void tell(npa_client* client) { npa_issue_scalar_request_unconditional(client, 0); }

// ---- The plugin

struct Isochronous {
    std::uint32_t clients, mips;
};

Isochronous isochronous_votes(npa_resource* resource, npa_client* voter) {
    Isochronous votes{};
    for (npa_client* each = resource->clients; each != nullptr; each = each->following) {
        const std::uint32_t mips = (each == voter ? each->next() : each->current()).value;
        if (each->type != NPA_CLIENT_ISOCHRONOUS || mips == 0) continue;
        votes = {votes.clients + 1, std::max(votes.mips, mips)};
    }
    return votes;
}

std::uint32_t follow_load(npa_resource* resource, npa_client* client) {
    const bool is_impulse = client->type == NPA_CLIENT_IMPULSE;
    if (client->type == kStart) {
        g.classic.start(g.parameters, g.history, [](std::uint32_t) { tell(g.sample_due); });
    } else if (client->type == kSampleDue) {
        g.classic.sample();
    } else if (is_impulse) {
        g.classic.jump_to_highest();
    } else {
        g.classic.something_changed();
    }
    const Isochronous isochronous = isochronous_votes(resource, client);
    const std::uint32_t mips = isochronous.clients != 0 ? isochronous.mips : g.classic.mips();
    ulog_print(g.history,
               "CLASSIC(mips: %d) (activeFloor: %d) (activeImpulse: %d) (activeIsochronous: %d) ",
               mips, g.floor, int{is_impulse}, isochronous.clients);
    return mips;
}

std::uint32_t update(npa_resource* resource, npa_client* client) {
    if (client->type == NPA_CLIENT_REQUIRED) {
        g.floor += std::min(client->next().value, highest_mips()) -
                   std::min(client->current().value, highest_mips());
    }
    if (client->type == kStart) g.running = true;
    if (g.has_one_speed) return kItsMips;
    if (!g.running || g.parameters.algorithm == Algorithm::kDisabled) return highest_mips();
    const bool is_fixed = g.parameters.algorithm == Algorithm::kFixed;
    return std::max(is_fixed ? g.parameters.fixed_mips : follow_load(resource, client), g.floor);
}

constexpr npa_plugin kPlugin = {update, NPA_CLIENT_RESERVED2 | NPA_CLIENT_REQUIRED |
                                            NPA_CLIENT_ISOCHRONOUS | NPA_CLIENT_IMPULSE | kStart |
                                            kSampleDue | kClockChanged};

// ---- The nodes. Neither clock is needed while the processor sleeps.

std::uint32_t set_bus(npa_resource*, npa_client* client, std::uint32_t megabytes) {
    static constexpr icb_route kProcessorToMemory = {0, 0};
    if (client->type == NPA_CLIENT_RESERVED2) {
        g.bus = icbarb_create_suppressible_client("/node/core/cpu/bus", &kProcessorToMemory, 1);
        if (g.bus == nullptr) ERR_FATAL("dcvs.c", __LINE__, 0, 0, 0);
    }
    icb_request request{};
    request.type = kIcbBandwidth;
    request.bandwidth.peak = std::uint64_t{megabytes} * 1'000'000;
    icbarb_issue_request(g.bus, &request, 1);
    return megabytes;
}

npa_node_dependency arbiter = {"/icb/arbiter"};
npa_resource_definition bus = {
    .name = kBus, .units = "MB/s", .max = kNpaNoLimit, .plugin = &npa_max_plugin};
npa_node_definition bus_node = {.name = "/node/core/cpu/bus",
                                .driver = set_bus,
                                .dependency_count = 1,
                                .dependencies = &arbiter,
                                .resource_count = 1,
                                .resources = &bus};

npa_node_dependency below[] = {{kClock, NPA_CLIENT_SUPPRESSIBLE}, {kBus, NPA_CLIENT_SUPPRESSIBLE}};

std::uint32_t set_cpu(npa_resource*, npa_client*, std::uint32_t mips) {
    const auto enough = std::ranges::lower_bound(levels(), mips, {}, &Level::mips);
    const Level& level = enough != levels().end() ? *enough : levels().back();
    tracer_swevent_data(kTracerCpuLevel, {level.khz, level.bus});
    npa_issue_scalar_request(below[0].handle, level.khz);
    npa_issue_scalar_request(below[1].handle, level.bus);
    return level.mips;
}

npa_resource_definition cpu = {.name = kCpu, .units = "MIPS", .plugin = &kPlugin};
npa_node_definition cpu_node = {.name = "/node/core/cpu",
                                .driver = set_cpu,
                                .dependency_count = std::size(below),
                                .dependencies = below,
                                .resource_count = 1,
                                .resources = &cpu};

// ---- The start

npa_client* make_client(const char* name, std::uint32_t type) {
    npa_client* client = npa_create_sync_client(kCpu, name, type, 0, nullptr);
    if (client == nullptr) ERR_FATAL("dcvs.c", __LINE__, type, 0, 0);
    return client;
}

ULogHandle open_history(std::uint32_t bytes) {
    return open_log("CPUDyn0",
                    "Content-Type: text/tagged-log-1.0; title=CPU Dynamics running history", bytes);
}

void start(void*, std::uint32_t, void*, std::uint32_t) {
    open_history(g.parameters.log_bytes);
    npa_complete_request(g.startup);
    tell(make_client("DCVS_Start", kStart));
    start_monitor(g.parameters);
}

void log_mips(void*, std::uint32_t, void* change, std::uint32_t) {
    ulog_print(g.history, "MIPS changed to %d", static_cast<npa_event_state*>(change)->state);
}

void clock_changed(void*, std::uint32_t, void*, std::uint32_t) {
    if (g.running) tell(g.clock_changed);
}

void node_created(void*, std::uint32_t, void*, std::uint32_t) {
    g.history = open_history(0);  // its size is in a file
    g.startup = make_client("DCVS_Startup_Client", NPA_CLIENT_REQUIRED);
    g.sample_due = make_client("DCVS_Sample", kSampleDue);
    g.clock_changed = make_client("DCVS_Clock_Change", kClockChanged);
    npa_create_event(kCpu, "CPU_Dynamics_Mips_Changed", NPA_TRIGGER_CHANGE_EVENT, log_mips,
                     nullptr);
    npa_create_event(kClock, "Clock_Change_Event", NPA_TRIGGER_CHANGE_EVENT, clock_changed,
                     nullptr);
    if (!g.has_one_speed) npa_issue_scalar_request(g.startup, highest_mips());
    npa_resource_available_cb(kStartMarker, start, nullptr);
}

void define_cpu(void*, std::uint32_t, void*, std::uint32_t) {
    std::uint32_t chip;
    g.has_one_speed = chip_info_read(&ChipInfoInterface::id, &chip) && chip == kChipWithOneSpeed;
    cpu.max = highest_mips();
    npa_define_node(&cpu_node, nullptr, node_created, nullptr);
}

}  // namespace
}  // namespace dcvs

void core_cpu_init() {
    npa_define_node(&dcvs::bus_node, nullptr, nullptr, nullptr);
    npa_resource_available_cb(dcvs::kClock, dcvs::define_cpu, nullptr);
}

void dcvs_init() {
    dcvs::g.parameters = dcvs::load_parameters();
    npa_define_marker(dcvs::kStartMarker);
}
