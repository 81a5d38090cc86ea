#include "m2m/lwm2m/services/received_sms.h"

namespace {

struct {
    std::uint32_t count = 0;
    bool is_stopped = true;
} g;

}  // namespace

void lwm2m_sms_count_received() {
    if (!g.is_stopped) ++g.count;
}

std::uint32_t lwm2m_sms_get_rx_count() { return g.count; }
void lwm2m_sms_reset_rx_count() { g.count = 0; }
void lwm2m_sms_set_rx_count_stopped(bool is_stopped) { g.is_stopped = is_stopped; }
