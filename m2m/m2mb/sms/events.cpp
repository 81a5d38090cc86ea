// What the modem answers and reports, made into events.
#include <algorithm>
#include <cstring>
#include <span>

#include "m2m/m2mb/sms/handle.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_sms", TC_SMS);

namespace {

using sms::Asked;
using sms::from_modem;
using sms::Records;

// The handle outlasts its callback: deinit is refused meanwhile, and a release waits for it.
void tell(M2MB_SMS_T& sms, M2MB_SMS_EVENT event, std::uint16_t size, const void* record) {
    sms.telling = event;
    sms.callback(&sms, event, size, record, sms.user_data);
    sms.telling = sms::kNoEvent;
}

// ---- Responses. What a refusal does not bring stays as it was.

void take_reference(M2MB_SMS_SENT_T& out, std::uint16_t reference) {
    if (!out.failed) out.reference = reference;
}

void take(Records& all, const Asked&, const wms_raw_send_resp& in) {
    take_reference(all.sent, in.reference);
}

void take(Records& all, const Asked&, const wms_send_stored_resp& in) {
    take_reference(all.sent_from_store, in.reference);
}

void take(Records& all, const Asked&, const wms_raw_write_resp& in) {
    if (!all.written.failed) all.written.index = in.index;
}

void take(Records& all, const Asked&, const wms_acknowledge_resp& in) {
    constexpr std::uint8_t kNoCause = 3;
    const std::uint8_t cause = in.failure_cause_present ? in.failure_cause + 1 : kNoCause;
    all.acknowledged.cause = all.acknowledged.failed ? cause : 0;
}

void take(Records& all, const Asked& asked, const wms_raw_read_resp& in) {
    if (all.read.failed) return;
    *std::copy_n(in.message.data, in.message.data_count, all.read_pdu) = 0;
    all.read.index = asked.index;
    all.read.tag = in.message.tag;
    all.read.length = in.message.data_count;
    all.read.pdu = all.read_pdu;
}

void take(Records& all, const Asked&, const wms_get_centre_resp& in) {
    constexpr int kNoDigits = 5;
    if (all.centre.failed) return;
    std::ranges::copy(in.centre.type, all.centre.type);
    std::ranges::copy(in.centre.digits, all.centre_digits);
    const std::size_t count = std::strlen(all.centre_digits);
    all.centre.size = count != 0 ? count + 1 : 0;
    all.centre.digits = count != 0 ? all.centre_digits : nullptr;
    if (count != 0) return;
    TRACE(ERROR, "%s@%d: error, SMSC get operation has been failed, M2MB_OS_RESULT_E res = %d.",
          __func__, __LINE__, kNoDigits);
}

void take(Records& all, const Asked& asked, const wms_store_size_resp& in) {
    all.places.storage = asked.storage;
    if (all.places.failed) return;
    all.places.used = in.free_places_present ? in.places - in.free_places : 0;
    all.places.places = in.places;
}

void take(Records& all, const Asked& asked, const wms_list_messages_resp& in) {
    all.list.storage = asked.storage;
    if (all.list.failed) return;
    std::ranges::transform(std::span(in.messages, in.messages_count), all.list_indexes,
                           [](const wms_listed_message& one) { return std::uint8_t(one.index); });
    all.list.count = in.messages_count;
    all.list.indexes = all.list_indexes;
}

template <M2MB_SMS_EVENT kEvent, typename Response, auto kRecord>
void answer(M2MB_SMS_T& sms, const Asked& asked, const void* response) {
    const auto& in = *static_cast<const Response*>(response);
    TRACE(DEBUG, "%s@%d: rc = %d (no error = %d), result = %d (SUCCESS = %d), error = %#06x",
          __func__, __LINE__, kPcxOk, kPcxOk, int(in.result), 0, unsigned(in.error));
    auto& record = sms.records.*kRecord;
    record.failed = in.result != 0;
    if constexpr (std::is_same_v<Response, pcx_result_resp>) {
        record.is_done = !record.failed;
    } else {
        take(sms.records, asked, in);
    }
    tell(sms, kEvent, sizeof record, &record);
}

constexpr struct Answer {
    std::uint32_t message;
    void (*run)(M2MB_SMS_T& sms, const Asked& asked, const void* response);
} kAnswers[] = {
    {kWmsRawSend, answer<M2MB_SMS_SEND_RESP, wms_raw_send_resp, &Records::sent>},
    {kWmsRawWrite, answer<M2MB_SMS_WRITE_RESP, wms_raw_write_resp, &Records::written>},
    {kWmsSendStored,
     answer<M2MB_SMS_SEND_FROM_MEM_RESP, wms_send_stored_resp, &Records::sent_from_store>},
    {kWmsAcknowledge, answer<M2MB_SMS_ACK_RESP, wms_acknowledge_resp, &Records::acknowledged>},
    {kWmsRawRead, answer<M2MB_SMS_READ_RESP, wms_raw_read_resp, &Records::read>},
    {kWmsDelete, answer<M2MB_SMS_DELETE_RESP, pcx_result_resp, &Records::deleted>},
    {kWmsModifyTag, answer<M2MB_SMS_SET_TAG_RESP, pcx_result_resp, &Records::tagged>},
    {kWmsSetCentre, answer<M2MB_SMS_SET_SCA_RESP, pcx_result_resp, &Records::centre_set>},
    {kWmsGetCentre, answer<M2MB_SMS_GET_SCA_RESP, wms_get_centre_resp, &Records::centre>},
    {kWmsGetStoreSize, answer<M2MB_SMS_STORAGE_STAT_RESP, wms_store_size_resp, &Records::places>},
    {kWmsListMessages, answer<M2MB_SMS_STORAGE_INDEX_RESP, wms_list_messages_resp, &Records::list>},
};

void m2mb_sms_async_resp(M2MB_SMS_T& sms, const Asked& asked, std::uint32_t message,
                         const void* response) {
    TRACE(DEBUG, "%s@%d: msg_id %#06x, error %d, handle %lX.", __func__, __LINE__,
          unsigned(message), response == nullptr, reinterpret_cast<unsigned long>(&sms));
    if (response == nullptr) return tell(sms, M2MB_SMS_NO_RESP, 0, nullptr);
    const Answer* known = std::ranges::find(kAnswers, message, &Answer::message);
    if (known != std::end(kAnswers)) return known->run(sms, asked, response);
    TRACE(ERROR, "%s@%d: default switch case! Unhandled msg_id = %#06x.", __func__, __LINE__,
          unsigned(message));
}

// ---- Indications

void trace_report(const wms_event_report_ind& in) {
    TRACE(DEBUG, "mtm %d, trmtm %d, mm %d, etwsm %d, etwsp %d, smsc %d, ims %d, cci %d",
          in.stored_present, in.passed_present, in.message_mode_present, in.etws_present,
          in.etws_network_present, in.centre_present, in.over_ims_present, in.call_control_present);
    TRACE(DEBUG, "%s",
          in.stored_present ? "Incoming message stored" : "Incoming message not stored");
    if (!in.passed_present) return;
    if (in.passed.data_count == 0) return void(TRACE(ERROR, "Invalid PDU size"));
    TRACE(DEBUG, "PDU size %d, send ack %d", int(in.passed.data_count), in.passed.acknowledge);
}

void on_report(M2MB_SMS_T& sms, const wms_event_report_ind& in) {
    trace_report(in);
    const bool is_over_ims = in.over_ims_present && in.over_ims != 0;
    if (in.passed_present) {
        sms.came_over_ims[in.passed.transaction % sms.came_over_ims.size()] = is_over_ims;
    }
    if (!sms.wants_incoming || !(in.stored_present || in.passed_present)) return;
    M2MB_SMS_INCOMING_T& out = sms.records.incoming;
    out = {};
    out.is_3gpp2 = in.message_mode_present && in.message_mode != kWmsMode3gpp;
    out.is_over_ims = is_over_ims;
    out.storage = from_modem(in.stored_present ? in.stored.storage : kWmsNoStorage);
    out.index = in.stored_present ? std::int32_t(in.stored.index) : -1;
    out.transaction = in.passed_present ? std::int32_t(in.passed.transaction) : -1;
    if (in.passed_present && in.passed.data_count != 0) {
        std::copy_n(in.passed.data, in.passed.data_count, sms.records.incoming_pdu + 1);
        out.length = 1 + in.passed.data_count;
        out.pdu = sms.records.incoming_pdu;
    }
    tell(sms, M2MB_SMS_INCOMING_IND, sizeof out, &out);
}

void on_memory_full(M2MB_SMS_T& sms, const wms_memory_full_ind& in) {
    TRACE(DEBUG, "M2MB PCX_WMS_MEMORY_FULL_IND_V01");
    if (!sms.wants_memory_full) return;
    M2MB_SMS_MEMORY_FULL_T& out = sms.records.memory_full;
    out.storage = from_modem(in.storage);
    tell(sms, M2MB_SMS_MEMORY_FULL_IND, sizeof out, &out);
}

template <typename Indication>
void decode_for(void (*use)(M2MB_SMS_T&, const Indication&), M2MB_SMS_T& sms,
                pcx_client_handle client, std::uint32_t message, const void* buffer,
                std::uint32_t length) {
    Indication indication{};
    const std::int32_t error = pcx::decode(client, message, buffer, length, &indication);
    if (error == kPcxOk) return use(sms, indication);
    TRACE(ERROR, "Decoding of %d failed: %d", int(message), int{error});
}

}  // namespace

void Asked::operator()(M2MB_SMS_T& handle, std::uint32_t message, const void* response) const {
    m2mb_sms_async_resp(handle, *this, message, response);
}

void m2mb_sms_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* handle) {
    TRACE(DEBUG, "Entering ril_pcx_wms_callback: msg ID = %#06x.", unsigned(message));
    auto* sms = static_cast<M2MB_SMS_T*>(handle);
    if (!sms::handles.has(sms)) return void(TRACE(ERROR, "ind_cb_data is NULL, returning."));
    switch (message) {
        case kWmsEventReport:
            return decode_for(on_report, *sms, client, message, buffer, length);
        case kWmsMemoryFull:
            return decode_for(on_memory_full, *sms, client, message, buffer, length);
        default:
            TRACE(DEBUG, "%s@%d: switch default case, msg_id = %d.", __func__, __LINE__,
                  int(message));
    }
}
