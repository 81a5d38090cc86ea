// Asks "/clk/cpu" for every level and measures what comes of it.
#include "core/power/npa/query.h"
#include "core/systemdrivers/clock/image.h"

namespace {

void try_level(ULogHandle log, npa_client* client, const ClockMuxConfigType& level) {
    npa_issue_scalar_request(client, clock_khz(level));
    npa_query_result state{};
    npa_query_by_client(client, kNpaActiveState, &state);
    ulog_print(log, "CPU resource state frequency   : %d Hz", state.value * 1000);

    std::uint32_t measured;
    {
        ClockLock lock;
        measured = hal_measure(*clock_image.clock->hal);
    }
    if (measured == 0) {
        ulog_print(log, "Clock_CalcClockFrequency failed for CPU clock");
        return;
    }
    if (hal_is_frequency(measured, state.value * 1000)) {
        ulog_print(log, "CPU clock set frequency: SUCCESS");
    } else {
        ulog_print(log, "CPU calculated frequency       : %d Hz", measured);
    }
}

}  // namespace

void clock_cpu_self_test() {
    ULogHandle& log = clock_image.test_log;
    ULogFront_CreateLog(&log, "Clock NPA BIST Log", clock_image.test_log_bytes, 0, 0);
    ulog_header(log, "Content-Type: text/tagged-log-1.0;");
    npa_client* client =
        npa_create_sync_client("/clk/cpu", "CPU_BIST", NPA_CLIENT_SUPPRESSIBLE, 0, nullptr);
    clock_allow_scaling(false);
    for (std::uint32_t index = clock_image.lowest; index <= clock_image.highest; ++index) {
        try_level(log, client, clock_image.level(index));
    }
    clock_allow_scaling(true);
    npa_destroy_client(client);
}
