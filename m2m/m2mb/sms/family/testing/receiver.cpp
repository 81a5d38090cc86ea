// Acknowledges each message, and tells the benchmark of each acknowledgement.
#include "m2m/m2mb/sms/sms.h"
#include "m2m/sdk/library/module.h"

namespace {

constexpr std::uint32_t kAcknowledged = 0x20000;

void on_event(M2MB_SMS_T* sms, std::uint32_t event, std::uint16_t, const void* record, void*) {
    if (event == M2MB_SMS_INCOMING_IND) {
        m2mb_sms_ack(sms, 1, static_cast<const M2MB_SMS_INCOMING_T*>(record)->transaction, 0, 0);
    } else if (event == M2MB_SMS_ACK_RESP) {
        module::kernel_call(kAcknowledged, 0, 0, 0);
    }
}

}  // namespace

void module_main() {
    M2MB_SMS_T* sms = nullptr;
    m2mb_sms_init(&sms, on_event, nullptr);
    m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1);
}
