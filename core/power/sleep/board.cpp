// No mode of this board takes the supply of the buses; one that does ends with `icbarb_restore()`.
#include "core/power/sleep/board.h"

#include <algorithm>
#include <cstring>

#include "core/debugtools/dog/dog.h"
#include "core/debugtools/err.h"
#include "core/power/coreutils/time_stamp.h"
#include "core/power/npa/resource.h"
#include "core/power/sleep/sleep.h"
#include "core/power/sleep/solver.h"
#include "core/services/timer/timer.h"
#include "core/services/timetick/system_timer.h"
#include "core/systemdrivers/chip/interrupt_controller.h"

using namespace sleeping;

namespace {

constexpr std::uint32_t kUs = 19;  // counts
constexpr std::uint32_t kMs = 19'200;
constexpr std::uint32_t kFastKHz = 800'000;

// ---- The resources

DalDeviceHandle* interrupts;
std::uint32_t timer_interrupt;

void find_timer_interrupt() {
    DalDeviceHandle* timer;
    int result = DalSys_DeviceAttach(kInterruptControllerId, &interrupts);
    if (result == kDalOk) result = DalSys_DeviceAttachByName("SystemTimer", &timer);
    if (result == kDalOk) {
        result = dal_call(timer, &SystemTimerInterface::get_interrupt, &timer_interrupt);
        DalSys_DeviceDetach(timer);
    }
    if (result != kDalOk) ERR_FATAL("sleep_board", __LINE__, result, 0, 0);
}

// Only what the processor must wake for has an interrupt from here on.
void hold_timer(std::uint64_t wakeup) {
    timer_sleep_defer_begin();
    const std::uint64_t now = core_time_stamp();
    wakeup = std::min(wakeup, kTimerNever);
    timer_set_match_after_64(wakeup > now ? wakeup - now : 0);
}

// The interrupt came early, for us. If a timer is due, it comes again.
void release_timer() {
    dal_call(interrupts, &InterruptControllerInterface::clear, timer_interrupt);
    timer_sleep_defer_end();
}

constexpr sleep_latency::Step kCollapse[] = {{0, 400 * kUs}, {kFastKHz, 200 * kUs}};
constexpr sleep_latency::Step kRestart[] = {{0, 600 * kUs}, {kFastKHz, 300 * kUs}};

sleep_lprm processor_modes[] = {{.name = "pc",
                                 .enter = hold_timer,
                                 .exit = release_timer,
                                 .enter_latency = {.steps = kCollapse},
                                 .exit_latency = {.steps = kRestart},
                                 .backoff = 50 * kUs,
                                 .attributes = kSleepModeOfOneCore | kSleepModeCollapses}};
// The power manager does these for us, by the requests for the time of sleep.
sleep_lprm crystal_modes[] = {{.name = "shutdown", .exit_latency = {.fixed = 1500 * kUs}}};
sleep_lprm logic_modes[] = {{.name = "min",
                             .enter = [](std::uint64_t) { dog_set_sleep_state(1); },
                             .exit = [] { dog_set_sleep_state(0); },
                             .enter_latency = {.fixed = 120 * kUs},
                             .exit_latency = {.fixed = 620 * kUs}}};
sleep_lprm manager_modes[] = {
    {.name = "sync", .enter_latency = {.fixed = 100 * kUs}, .exit_latency = {.fixed = 100 * kUs}}};

sleep_lpr resources[] = {
    {.name = "cpu_vdd", .modes = processor_modes, .init = find_timer_interrupt},
    {.name = "cxo", .modes = crystal_modes},
    {.name = "vdd_dig", .modes = logic_modes},
    {.name = "rpm", .modes = manager_modes},
};

// ---- Their combinations

sleep_lprm* const collapse[] = {&processor_modes[0]};
sleep_lprm* const low_voltage[] = {&logic_modes[0], &manager_modes[0], &processor_modes[0]};
sleep_lprm* const everything[] = {&crystal_modes[0], &logic_modes[0], &manager_modes[0],
                                  &processor_modes[0]};
SynthesizedMode combinations[] = {
    {"cpu_vdd.pc", collapse},
    {"vdd_dig.min + rpm.sync + cpu_vdd.pc", low_voltage},
    {"cxo.shutdown + vdd_dig.min + rpm.sync + cpu_vdd.pc", everything},
};
sleep_synthesized_lpr core_modes = {"core0", combinations, 1};

// A slow processor takes longer to save itself, so short sleeps pay less. A long one needs a mode
// that stops the watchdog, as nobody wakes up to pet it.
constexpr Candidates kSlow[] = {
    {10 * kMs, {&combinations[0]}},
    {40 * kMs, {&combinations[1], &combinations[0]}},
    {kNever, {&combinations[2], &combinations[1]}},
};
constexpr Candidates kFast[] = {
    {5 * kMs, {&combinations[0]}},
    {20 * kMs, {&combinations[1], &combinations[0]}},
    {kNever, {&combinations[2], &combinations[1]}},
};
constexpr ModeTable kTables[] = {{0, kSlow}, {kFastKHz, kFast}};

// ---- "/core/cpu/vdd": while somebody votes 1, the processor keeps its supply

npa_node_dependency modes = {"/sleep/lpr", NPA_CLIENT_REQUIRED};

std::uint32_t keep_supply(npa_resource*, npa_client* client, std::uint32_t keep) {
    if (client->type == NPA_CLIENT_RESERVED2) sleep_register_lpr(modes.handle, "cpu_vdd");
    npa_issue_scalar_request(modes.handle, keep == 0);
    return keep;
}

npa_resource_definition supply = {
    .name = "/core/cpu/vdd", .units = "on/off", .max = 1, .plugin = &npa_max_plugin};
npa_node_definition supply_node = {.name = "/node/core/cpu/vdd",
                                   .driver = keep_supply,
                                   .dependency_count = 1,
                                   .dependencies = &modes,
                                   .resource_count = 1,
                                   .resources = &supply};

}  // namespace

sleep_lpr* sleeping::board_lpr(const char* name) {
    const auto found =
        std::find_if(std::begin(resources), std::end(resources),
                     [=](const sleep_lpr& lpr) { return std::strcmp(lpr.name, name) == 0; });
    return found != std::end(resources) ? found : nullptr;
}

void sleeping::start_board() {
    sleep_synthesized_register(&core_modes);
    set_mode_tables(kTables, core_modes);
    // Nobody else speaks for these.
    for (const char* name : {"vdd_dig", "rpm"}) {
        npa_client* client =
            npa_create_sync_client("/sleep/lpr", name, NPA_CLIENT_REQUIRED, 0, nullptr);
        sleep_register_lpr(client, name);
        npa_issue_scalar_request(client, 1);
    }
    npa_define_node(&supply_node, nullptr, nullptr, nullptr);
}
