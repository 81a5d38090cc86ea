// Both services of the GNSS family: it tells the host of each position and each sentence.
//
//     #NAV: 144 bytes, 120 m high
//     #NAV: 71 characters, $GPRMC
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

// Starts positioning with two kinds of report and broadcasts one short line to the host for each
// event. The AT parser travels as the callback's user pointer, so there is no global state.
TRACE_SOURCE("navigator", TC_M2M_USER);

namespace {

void on_event(M2MB_GNSS_T*, std::uint32_t event, std::uint32_t size, const void* data,
              void* parser) {
    char line[64];
    if (event == M2MB_GNSS_SERVICE_POSITION_REPORT) {
        const auto* position = static_cast<const M2MB_GNSS_POSITION_T*>(data);
        // The cast drops the fraction: 120.9 becomes 120.
        module::print(line, sizeof line, "#NAV: %u bytes, %d m high", size,
                      int(position->altitude));
    } else {
        // Any other event is taken for a sentence. The precision stops after six characters,
        // enough for "$GPRMC".
        module::print(line, sizeof line, "#NAV: %u characters, %.6s", size,
                      static_cast<const char*>(data));
    }
    m2mb_atp_unsolicited_broadcast(static_cast<M2MB_ATP_T*>(parser), line, 0);
}

}  // namespace

void module_main() {
    M2MB_ATP_T* parser = nullptr;
    M2MB_GNSS_T* gnss = nullptr;
    // The parser comes first because the callback gets its value, and the start comes last, after
    // both services are enabled.
    if (m2mb_atp_init(&parser, nullptr, nullptr) != m2mb::kDone ||
        !m2mb_gnss_init(&gnss, on_event, parser) ||
        !m2mb_gnss_enable(gnss, M2MB_GNSS_SERVICE_POSITION_REPORT) ||
        !m2mb_gnss_enable(gnss, M2MB_GNSS_SERVICE_NMEA_REPORT) || !m2mb_gnss_start(gnss)) {
        TRACE(ERROR, "no positions");
    }
}
