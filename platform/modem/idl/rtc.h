// The real-time clock's alarm, which this firmware offers.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_MESSAGE(rtc_set_alarm_req,
    required(0x01, u32(seconds)))  // from now
// The second word of the result is no error: 1 set, 2 deleted, -1 failed.
PCX_MESSAGE(rtc_third_resp,
    required(0x01, u32(zero)))

PCX_GROUP(rtc_alarm,
    u32(zero),
    u32(zero_too),
    u32(status))  // 3: it has expired
PCX_MESSAGE(rtc_alarm_ind,
    required(0x01, group(alarm, rtc_alarm)))

enum rtc_message_id : std::uint16_t {
    kRtcSetAlarm = 0x20,
    kRtcDeleteAlarm = 0x21,
    kRtcThird = 0x22,
    kRtcAlarmExpired = 2,
};

inline constexpr pcx_idl::Message kRtcMessages[] = {
    pcx_idl::request<kRtcSetAlarm, rtc_set_alarm_req, 4>(),
    pcx_idl::response<kRtcSetAlarm>(),
    pcx_idl::request<kRtcDeleteAlarm>(),
    pcx_idl::response<kRtcDeleteAlarm>(),
    pcx_idl::request<kRtcThird>(),
    pcx_idl::response<kRtcThird, rtc_third_resp, 4>(),
    pcx_idl::indication<kRtcAlarmExpired, rtc_alarm_ind, 12>(),
};

PCX_SERVICE(kRtcService, pcx_rtc_get_service_object, 0xAB, 1, 0, 6, kRtcMessages)
