/*
 * Gives two regulators and the processor's rail their names in the power framework. Each entry of
 * a static table becomes a remote resource whose state travels through the protocol's driver as
 * the entry's `rpm_remote`. The aliases are only asked for here; they come into being once the
 * rail does.
 */
#include "core/power/rpm/board.h"

#include "core/power/npa/remote.h"
#include "core/power/rpm/rpm.h"

namespace {

// Regulators by what they feed. 0: off, 1: active, 2: standby, 3: for the highest load.
constexpr std::uint32_t kMode = rpm_name("mode");
struct Regulator {
    const char* name;
    const char* remote_name;
    rpm_remote remote;
    npa_remote_definition definition = {};
};
Regulator regulators[] = {
    {"/pmic/client/usb_hs1", "ldoa13", {rpm_name("ldoa"), 13, kMode}},
    {"/pmic/client/sd", "ldoa11", {rpm_name("ldoa"), 11, kMode}},
};
constexpr std::uint32_t kHighestMode = 3;

// Other names of the rail that feeds the processor.
constexpr char kProcessorRail[] = "/vdd/cx";
constexpr const char* kRailAliases[] = {"/vdd/apcs", "/vdd/cpu"};

// The definition points back into its own table entry, as the driver reads `data` at each request,
// so entries must neither move nor go away.
void define(Regulator& regulator) {
    regulator.definition = {.local_name = regulator.name,
                            .remote_name = regulator.remote_name,
                            .protocol = kRpmProtocol,
                            .plugin = &npa_max_plugin,
                            .units = "mode",
                            .max = kHighestMode,
                            .data = &regulator.remote};
    npa_remote_define_resource_cb(&regulator.definition, 0, nullptr, nullptr);
}

}  // namespace

void rpm_define_board() {
    for (Regulator& regulator : regulators) define(regulator);
    for (const char* alias : kRailAliases) {
        npa_alias_resource(kProcessorRail, alias, nullptr, nullptr);
    }
}
