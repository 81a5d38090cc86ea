/*
 * Creates the sleep logs and starts the parts that write to them: demands, registry, solver, board
 * and idle handling.
 */
#include "core/kernel/start.h"
#include "core/power/sleep/board.h"
#include "core/power/sleep/demands.h"
#include "core/power/sleep/idle.h"
#include "core/power/sleep/logs.h"
#include "core/power/sleep/sleep.h"
#include "core/power/sleep/solver.h"
#include "core/services/timer/timer.h"

using namespace sleeping;

Logs sleeping::logs;

void sleep_init() {
    ULogFront_CreateLog(&logs.info, "Sleep Info", 0x4000, 0, 0);
    ULogFront_CreateLog(&logs.warnings, "Sleep Warnings", 0x800, 0, 0);
    ULogFront_CreateLog(&logs.errors, "Sleep Errors", 0x400, 0, 0);
    ULogFront_CreateLog(&logs.statistics, "Sleep Statistics", 0x1000, 0, 0);
    timer_group_set_deferrable(&timer_default_group, true);
    start_demands();
    start_registry();
    start_idle_plugin();
    set_solver(lookup_table);
    start_board();
    start_idle();
    // Comes last, so that the kernel cannot call `idle` before the solver and the board's modes
    // are in place.
    kron_idle_hook(idle);
}
