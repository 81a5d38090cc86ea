// How many SMS have arrived, for the statistics of all agents. Any task may call; none waits.
#pragma once

#include <cstdint>

void lwm2m_sms_count_received();  // for each message; does nothing while the count is stopped
std::uint32_t lwm2m_sms_get_rx_count();
void lwm2m_sms_reset_rx_count();
void lwm2m_sms_set_rx_count_stopped(bool is_stopped);  // it begins stopped
