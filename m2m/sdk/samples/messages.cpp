// An application that sends and receives short messages. A command answers OK when its request is
// on its way; each event is a line "#SMS: EVENT,FAILED,...".
//
//     AT#SMSSEND="PDU"          sends a message, in hexadecimal     #SMS: 1,0,REFERENCE
//     AT#SMSSTORE=1|2           chooses the SIM's store or the modem's
//     AT#SMSWRITE="PDU"         stores one                          #SMS: 2,0,INDEX
//     AT#SMSLIST=TAG            lists those with the tag            #SMS: 11,0,STORE,"INDEXES"
//     AT#SMSREAD=INDEX                                              #SMS: 5,0,INDEX,TAG,"PDU"
//     AT#SMSTAG=INDEX,TAG                                           #SMS: 7,0
//     AT#SMSSENDSTORED=INDEX                                        #SMS: 3,0,REFERENCE
//     AT#SMSDELETE=INDEX                                            #SMS: 6,0
//
// A message that arrives is "#SMS: 12,0,STORE,INDEX,TRANSACTION,"PDU"". One that is not stored is
// acknowledged, which gives "#SMS: 4,0". A full store is "#SMS: 13,0,STORE".
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

TRACE_SOURCE("messages", TC_M2M_USER);

namespace {

using sample::Line;

M2MB_SMS_T* sms;

template <typename Record>
const Record& as(const void* record) {
    return *static_cast<const Record*>(record);
}

void describe(std::uint32_t event, const void* record, Line& line) {
    if (event == M2MB_SMS_SEND_RESP || event == M2MB_SMS_SEND_FROM_MEM_RESP) {
        line.add(",%u", as<M2MB_SMS_SENT_T>(record).reference);
    } else if (event == M2MB_SMS_WRITE_RESP) {
        line.add(",%u", as<M2MB_SMS_WRITTEN_T>(record).index);
    } else if (event == M2MB_SMS_READ_RESP) {
        const auto& message = as<M2MB_SMS_MESSAGE_T>(record);
        line.add(",%u,%u", message.index, message.tag).add_hex(message.pdu, message.length);
    } else if (event == M2MB_SMS_STORAGE_INDEX_RESP) {
        const auto& list = as<M2MB_SMS_INDEXES_T>(record);
        line.add(",%u", list.storage).add_hex(list.indexes, list.count);
    } else if (event == M2MB_SMS_INCOMING_IND) {
        const auto& message = as<M2MB_SMS_INCOMING_T>(record);
        line.add(",%u,%d,%d", message.storage, message.index, message.transaction)
            .add_hex(message.pdu, message.length);
    } else if (event == M2MB_SMS_MEMORY_FULL_IND) {
        line.add(",%u", as<M2MB_SMS_MEMORY_FULL_T>(record).storage);
    }
}

void on_event(M2MB_SMS_T*, std::uint32_t event, std::uint16_t, const void* record, void*) {
    const bool failed = record == nullptr || as<std::uint8_t>(record) != 0;
    Line line;
    line.add("#SMS: %u,%d", event, failed);
    if (!failed) describe(event, record, line);
    sample::announce(line);

    if (event != M2MB_SMS_INCOMING_IND) return;
    const auto& message = as<M2MB_SMS_INCOMING_T>(record);
    if (message.storage == M2MB_SMS_STORAGE_NONE) m2mb_sms_ack(sms, 1, message.transaction, 0, 0);
}

template <auto kCall>
bool with_pdu(char** parameters, Line&) {
    std::uint8_t pdu[M2MB_SMS_LONGEST_PDU];
    std::uint16_t length;
    return sample::read_hex(parameters[0], pdu, length) && kCall(sms, length, pdu) == m2mb::kDone;
}

template <auto kCall>
bool with_number(char** parameters, Line&) {
    std::uint32_t number;
    return sample::read_number(parameters[0], number) && number <= UINT8_MAX &&
           kCall(sms, number) == m2mb::kDone;
}

bool set_tag(char** parameters, Line&) {
    std::uint32_t index, tag;
    return sample::read_number(parameters[0], index) && sample::read_number(parameters[1], tag) &&
           tag <= UINT8_MAX && m2mb_sms_set_tag(sms, index, tag) == m2mb::kDone;
}

constexpr sample::Command kCommands[] = {
    {"#SMSSEND", 1, with_pdu<m2mb_sms_send>},
    {"#SMSWRITE", 1, with_pdu<m2mb_sms_write>},
    {"#SMSLIST", 1, with_number<m2mb_sms_get_storage_indexes>},
    {"#SMSREAD", 1, with_number<m2mb_sms_read>},
    {"#SMSTAG", 2, set_tag},
    {"#SMSSENDSTORED", 1, with_number<m2mb_sms_send_from_mem>},
    {"#SMSDELETE", 1, with_number<m2mb_sms_delete>},
    {"#SMSSTORE", 1, with_number<m2mb_sms_set_storage>},
};

}  // namespace

void module_main() {
    if (m2mb_sms_init(&sms, on_event, nullptr) != m2mb::kDone ||
        m2mb_sms_enable_ind(sms, M2MB_SMS_INCOMING_IND, 1) != m2mb::kDone ||
        m2mb_sms_enable_ind(sms, M2MB_SMS_MEMORY_FULL_IND, 1) != m2mb::kDone ||
        !sample::offer(kCommands)) {
        TRACE(ERROR, "no short messages");
    }
}
