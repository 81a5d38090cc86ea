// Clocks that the power manager owns: votes on these resources are handed on to it.
#include "core/power/npa/remote.h"
#include "core/kernel/rcinit/rcecb.h"
#include "core/power/rpm/rpm.h"
#include "core/systemdrivers/clock/image.h"

namespace {

constexpr char kScaling[] = "/clk/dcvs.ena";
constexpr std::uint32_t kRate = rpm_name("khz");
constexpr std::uint32_t kEnable = rpm_name("Enab");

struct RemoteClock {
    const char* name;
    const char* units;
    rpm_remote remote;
    std::uint32_t max = kNpaNoLimit;
    npa_remote_definition definition = {};
};
RemoteClock clocks[] = {
    {"/clk/dbgss", "STATE", {rpm_name("clk0"), 1, kEnable}},
    {"/clk/vlac", "KHz", {rpm_name("vlac"), 0, kRate}},
    {"/clk/bimc", "KHz", {rpm_name("clk2"), 0, kRate}},
    {"/clk/pcnoc", "KHz", {rpm_name("clk1"), 0, kRate}},
    {kScaling, "Enable", {rpm_name("clk0"), 2, kEnable}},
    {"/clkregim/apps/xo/cxo", "Enable/Disable", {rpm_name("clk0"), 0, kEnable}, 1},
};

npa_client* scaling;

void allow_scaling(void*, std::uint32_t, void*, std::uint32_t) {
    scaling = npa_create_sync_client(kScaling, "/clock", NPA_CLIENT_REQUIRED, 0, nullptr);
    npa_issue_scalar_request(scaling, 1);
}

}  // namespace

void clock_remote_define() {
    for (RemoteClock& clock : clocks) {
        clock.definition = {.local_name = clock.name,
                            .remote_name = clock.name,
                            .protocol = kRpmProtocol,
                            .plugin = &npa_max_plugin,
                            .units = clock.units,
                            .max = clock.max,
                            .data = &clock.remote};
        npa_remote_define_resource_cb(&clock.definition, 0, nullptr, nullptr);
    }
    const bool registered = rcecb_register(
        "initgroups", [](void*) { npa_resource_available_cb(kScaling, allow_scaling, nullptr); },
        nullptr);
    if (!registered) ERR_FATAL("ClockApps.c", __LINE__, 0, 0, 0);
}

void clock_allow_scaling(bool allowed) {
    if (scaling != nullptr) npa_issue_scalar_request(scaling, allowed);
}
