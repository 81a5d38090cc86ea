// Short messages that wake the client: a push that carries a CoAP request. Anybody can send one.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"

// From an SMS-DELIVER, which may have the service centre's address before it. The length of the new
// payload, or -1. 8-bit data comes with its header; a 7-bit text is read as hexadecimal digits.
int sms_decode_msg(const std::uint8_t* data, std::uint32_t length, std::uint8_t** payload,
                   bool starts_with_tpdu);

namespace lwm2m_client {

inline constexpr char kSmsRateFile[] = "/datatx/lwm2m/sms_rate";
// Once there is this file, a stored SMS that is unread has not been carried out yet. Older firmware
// left all of them unread.
inline constexpr char kSmsDeletedFile[] = "/datatx/lwm2m/sms_deleted";

const char* sms_sender();  // the digits of the last message that was decoded

enum class SmsOperation : std::uint8_t { kFactoryReset = 0, kUpdate = 1 };

struct SmsCommand {
    lwm2m_uri path;
    heap::Ptr<std::uint8_t> argument = {};  // only that of an update trigger
    std::size_t length = 0;
};

void listen_to_sms(bool listens);  // so that `LWM2M_SMS_IND` is raised
// What has come while nobody listened, such as without power.
void take_unread_sms(lwm2m_context* context);
// After `LWM2M_SMS_IND`. False ends the pass of the main loop.
bool handle_sms(lwm2m_context* context);

}  // namespace lwm2m_client

std::optional<lwm2m_client::SmsCommand> lwm2m_handle_sms_wakeup(std::span<const std::uint8_t> data);
// Whether one more is allowed in this hour; it is counted then.
bool lwm2m_sms_rate_store(lwm2m_client::SmsOperation operation);
