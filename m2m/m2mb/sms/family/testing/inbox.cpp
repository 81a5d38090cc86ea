// Prints the messages that arrive, by their last bytes, and acknowledges them. The text of a
// message is an order: "s" sleeps before it looks at the PDU; "q" asks the modem to send something
// and tries to deinit; "p" has the firmware check pointers. A lost answer is followed by a deinit.
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("inbox", TC_M2M_USER);

namespace {

constexpr std::uint8_t kPdu[] = {0x00, 0x01, 0x00, 0x03, 0x81, 0x21, 0xF3, 0x00, 0x00, 0x01, 0x78};

const M2MB_SMS_INCOMING_T* last;

void check_pointers(M2MB_SMS_T* sms) {
    auto* code = reinterpret_cast<std::uint8_t*>(module_main);
    std::uint8_t tag = 9, storage = 9, action = 9;
    const int set = m2mb_sms_conf(sms, 3, M2MB_SMS_SET_WRITE_TAG, 2);
    const int got = m2mb_sms_conf(sms, 3, M2MB_SMS_GET_WRITE_TAG, &tag);
    const int routed =
        m2mb_sms_set_route(sms, 1, 1, 2) + m2mb_sms_get_route(sms, 1, &storage, &action);
    TRACE(LOG, "own %d %d %d, route %d %d %d; foreign %d %d %d", set, got, tag, routed, storage,
          action, m2mb_sms_conf(sms, 3, M2MB_SMS_GET_WRITE_TAG, code),
          m2mb_sms_get_route(sms, 1, &storage, code),
          m2mb_sms_send(sms, 10, reinterpret_cast<const std::uint8_t*>(16)));
}

void on_message(M2MB_SMS_T* sms, const M2MB_SMS_INCOMING_T& message) {
    last = &message;
    const char order = static_cast<char>(message.pdu[message.length - 1]);
    if (order == 'p') return check_pointers(sms);
    if (order == 'q') {
        const int sent = m2mb_sms_send(sms, sizeof kPdu, kPdu);
        return void(TRACE(LOG, "sent %d, deinit %d", sent, m2mb_sms_deinit(sms)));
    }
    if (order == 's') m2mb_os_taskSleep(m2mb_os_ms2ticks(1000));
    TRACE(LOG, "message %c", message.pdu[message.length - 1]);
    m2mb_sms_ack(sms, 1, message.transaction, 0, 0);
}

void on_event(M2MB_SMS_T* sms, std::uint32_t event, std::uint16_t, const void* record, void*) {
    if (event == M2MB_SMS_INCOMING_IND) {
        on_message(sms, *static_cast<const M2MB_SMS_INCOMING_T*>(record));
    } else if (event == M2MB_SMS_ACK_RESP) {
        TRACE(LOG, "acknowledged, last %c", last->pdu[last->length - 1]);
    } else if (event == M2MB_SMS_NO_RESP) {
        m2mb_os_taskSleep(1);
        TRACE(LOG, "lost, deinit %d", m2mb_sms_deinit(sms));
    }
}

}  // namespace

void module_main() {
    M2MB_SMS_T* sms = nullptr;
    m2mb_sms_init(&sms, on_event, nullptr);
    m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1);
}
