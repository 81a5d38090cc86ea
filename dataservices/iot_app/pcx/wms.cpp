// Short messages, for the LwM2M client's binding.
#include "platform/modem/idl/wms.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "dataservices/iot_app/pcx/shared.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_wms");

using namespace iotapp;

namespace {

constexpr std::uint8_t kNoAcknowledgementDue = 1;
constexpr std::size_t kLongestCentreRead = 20;

struct Arrival {
    iotapp_sms passed{false, kNoAcknowledgementDue, 0, 0, 0, {}};
    std::optional<wms_place> stored;
    bool is_over_ims = false;

    bool is_in(const wms_place& place) const {
        return stored && stored->storage == place.storage && stored->index == place.index;
    }
};
Arrival waiting[8];  // in the order in which they came
std::size_t waiting_count;
bool has_missed_some;  // they lie unread in the stores, as far as the modem keeps them
Arrival taken;

// The coding refuses a message that is too long; this finds its length all the same.
void log_if_too_long(ByteReader in) {
    constexpr std::uint8_t kPassedTag = 0x11;
    constexpr std::size_t kBeforeData = 7;
    while (in.left() != 0 && in.ok()) {
        const std::uint8_t tag = in.u8();
        const std::size_t size = in.bytes(in.le16()).size();
        if (tag != kPassedTag || size <= kBeforeData + sizeof(iotapp_sms::data)) continue;
        IOTAPP_LOG(ERROR, " trans_msg_ind.data_len cannot be > 255 : Current value is %d\n",
                   static_cast<int>(size - kBeforeData));
    }
}

// The host or the agent has deleted what was there, maybe long before the client has time for it.
void forget_earlier_in(const wms_place& place) {
    for (Arrival& earlier : std::span(waiting, waiting_count)) {
        if (earlier.is_in(place)) earlier.stored.reset();
    }
}

void tell_arrival() {
    if (iotapp_pcx_listeners.sms_arrived != nullptr) iotapp_pcx_listeners.sms_arrived();
}

void read_at_once(const wms_place& place);

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void*) {
    if (message != kWmsEventReport) return;
    const auto in = decode<wms_event_report_ind>(client, message, buffer, length);
    if (in == nullptr) return log_if_too_long({buffer, length});
    if (!in->stored_present && !in->passed_present) return;
    if (in->stored_present) forget_earlier_in(in->stored);
    if (waiting_count == std::size(waiting)) {
        has_missed_some = true;
        return IOTAPP_LOG(ERROR, "too many short messages wait, one is dropped\n");
    }
    Arrival& arrival = waiting[waiting_count++] = {};
    if (in->stored_present) arrival.stored = in->stored;
    arrival.is_over_ims = in->over_ims_present && in->over_ims != 0;
    if (in->passed_present) {
        const wms_passed_message& sms = in->passed;
        arrival.passed = {true,
                          sms.acknowledge,
                          sms.transaction,
                          sms.format,
                          static_cast<std::uint8_t>(sms.data_count),
                          {}};
        std::copy_n(sms.data, sms.data_count, arrival.passed.data);
    } else {
        return read_at_once(in->stored);
    }
    tell_arrival();
}

bool reports_wanted;
constexpr wms_event_report_req kReports = [] {
    wms_event_report_req request{};
    request.incoming_present = request.incoming = 1;
    return request;
}();

void ask_for_reports(void*);
constinit Service wms("WMS", kIotappLogName, on_indication, ask_for_reports);

struct Reading {
    wms_place place;
    wms_raw_read_resp answer;
};

wms_raw_read_req request_for(const wms_place& place) {
    wms_raw_read_req request{};
    request.place = place;
    request.message_mode_present = 1;
    request.message_mode = kWmsMode3gpp;
    return request;
}

// What could not be read is read once more when its turn comes.
void on_read(pcx_client_handle, std::uint32_t, void* response, std::uint32_t, void* data,
             std::int32_t) {
    const heap::Ptr<Reading> reading(static_cast<Reading*>(data));
    const wms_stored_message& sms = reading->answer.message;
    const std::size_t centre = sms.data_count != 0 ? 1 + sms.data[0] : 0;
    const bool has_come =
        response != nullptr && reading->answer.result == 0 && centre <= sms.data_count;
    for (Arrival& arrival : std::span(waiting, waiting_count)) {
        if (!has_come || !arrival.is_in(reading->place)) continue;
        arrival.passed.held = true;
        arrival.passed.format = sms.format;
        arrival.passed.length = sms.data_count - centre;
        std::copy_n(sms.data + centre, arrival.passed.length, arrival.passed.data);
    }
    tell_arrival();
}

// Others of the same server, such as the agent, delete it when they have read it.
void read_at_once(const wms_place& place) {
    heap::Ptr<Reading> reading(static_cast<Reading*>(heap::calloc(1, sizeof(Reading))));
    if (reading == nullptr) return tell_arrival();
    reading->place = place;
    if (wms.send(kWmsRawRead, request_for(place), &reading->answer, on_read, reading.get()) !=
        kPcxOk) {
        return tell_arrival();
    }
    reading.release();
}

bool look_for_messages(void*, const pcx_result_resp&) {
    has_missed_some = true;
    tell_arrival();
    return true;
}

void ask_for_reports(void*) {
    if (reports_wanted) wms.insist(kWmsEventReport, kReports, look_for_messages);
}

}  // namespace

int iotapp_pcx_wms_init() { return wms.acquire(kWmsService); }

void iotapp_pcx_wms_release() { wms.close(); }

bool iotapp_pcx_has_sms() { return waiting_count != 0; }

iotapp_sms iotapp_pcx_take_sms() {
    if (waiting_count == 0) return Arrival{}.passed;
    taken = waiting[0];
    std::copy(waiting + 1, waiting + waiting_count--, waiting);
    if (waiting_count != 0 || has_missed_some) tell_arrival();
    return taken.passed;
}

int wms_set_mt_report() {
    reports_wanted = true;
    const int outcome = wms.ask(kWmsEventReport, kReports).outcome();
    if (outcome != 0) ask_for_reports(nullptr);
    return outcome;
}

int wms_send_mt_ack() {
    constexpr std::uint8_t k3gppProtocol = 1;
    if (wms.handle() == nullptr) {
        IOTAPP_LOG(ERROR, "WMS Handle is not valid.\n");
        return -1;
    }
    wms_acknowledge_req request{};
    request.acknowledgement = {taken.passed.transaction, k3gppProtocol, 1};
    request.over_ims_present = request.over_ims = taken.is_over_ims;
    if (!wms.ask<wms_acknowledge_resp>(kWmsAcknowledge, request)) return -1;
    IOTAPP_LOG(HIGH, "LWM2M_LOG: WMS mt_message ack sent.\n");
    return 0;
}

int wms_delete_taken_sms() {
    if (!taken.stored) return 0;
    wms_delete_req request{};
    request.storage = taken.stored->storage;
    request.index_present = request.message_mode_present = 1;
    request.index = taken.stored->index;
    request.message_mode = kWmsMode3gpp;
    return wms.change(kWmsDelete, request).outcome();
}

bool wms_visit_unread_sms(void (*visit)(void* user), void* user) {
    bool has_looked = false;
    has_missed_some = false;
    for (const std::uint32_t storage : {kWmsSim, kWmsNonVolatile}) {
        wms_list_messages_req request{};
        request.storage = storage;
        request.tag_present = request.message_mode_present = 1;
        request.tag = kWmsNotRead;
        request.message_mode = kWmsMode3gpp;
        const auto answer = wms.ask<wms_list_messages_resp>(kWmsListMessages, request);
        if (!answer) {
            has_missed_some = true;  // the next message brings another look
            continue;
        }
        has_looked = true;
        for (const auto& message : std::span(answer->messages, answer->messages_count)) {
            const wms_place place{storage, message.index};
            const auto tells_of_it = [&](const Arrival& arrival) { return arrival.is_in(place); };
            if (std::any_of(waiting, waiting + waiting_count, tells_of_it)) continue;
            taken = {};
            taken.stored = place;
            visit(user);
        }
    }
    return has_looked;
}

int pcx_wms_raw_read_msg(std::uint8_t** payload) {
    if (!taken.stored) return -1;
    const auto answer = wms.ask<wms_raw_read_resp>(kWmsRawRead, request_for(*taken.stored));
    const auto decode_sms = iotapp_pcx_listeners.sms_decode_msg;
    if (!answer && answer.error() != kPcxErrorNoSuchMessage) has_missed_some = true;
    if (!answer || decode_sms == nullptr) return -1;
    // What is stored begins with the service centre's address, whatever is held meanwhile.
    std::uint8_t* decoded = nullptr;
    const int length =
        decode_sms(answer->message.data, answer->message.data_count, &decoded, false);
    if (payload != nullptr) *payload = std::exchange(decoded, nullptr);
    heap::free(decoded);
    return length;
}

int wms_set_smsc_address(const char* text) {
    if (text == nullptr) {
        IOTAPP_LOG(ERROR, "No data available to request for setting the smsc address.");
        return -1;
    }
    wms_set_centre_req request{};
    if (std::uint8_t present; !put_text(present, request.digits, text)) {
        IOTAPP_LOG(ERROR, "Too large SMSC address.");
        return -1;
    }
    return wms.change(kWmsSetCentre, request).outcome();
}

char* wms_get_smsc_address() {
    const auto answer = wms.ask<wms_get_centre_resp>(kWmsGetCentre, wms_get_centre_req{});
    if (!answer) return nullptr;
    return new_text(std::string_view(answer->centre.digits).substr(0, kLongestCentreRead));
}
