// What is asked of the modem.
#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

#include "m2m/m2mb/sms/handle.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_sms", TC_SMS);

namespace {

using sms::handles;
using sms::Settings;
using sms::to_modem;

constexpr std::uint8_t kWmsFormat3gpp2 = 0;
constexpr std::uint8_t kLinkHoldS = 5;
constexpr std::uint32_t kNetworkMs = 180'000;  // until it has taken a message

// Nothing: the handle is not open, or has as many requests under way as it can count.
std::optional<Settings> settings_of(M2MB_SMS_T* handle) {
    std::optional<Settings> settings;
    handles.use(handle, [&](const M2MB_SMS_T& sms) {
        if (!sms.client.is_full()) settings = sms.settings;
        return true;
    });
    return settings;
}

template <typename Response, typename Request>
int send(M2MB_SMS_T* handle, std::uint32_t message, const Request& request, sms::Asked asked = {}) {
    const bool is_for_network = message == kWmsRawSend || message == kWmsSendStored;
    const bool is_sent = handles.send_within<Response>(is_for_network ? kNetworkMs : kPcxAnswerMs,
                                                       handle, asked, message, request);
    TRACE(DEBUG, "%s@%d: rc= %d (no error rc is %d), result= %d, error= %#06x", __func__, __LINE__,
          is_sent ? kPcxOk : -1, kPcxOk, 0, 0);
    return m2mb::done_if(is_sent);
}

template <typename Response, typename... Request>
bool ask(M2MB_SMS_T* handle, std::uint32_t message, Response& response, const Request&... request) {
    return handles.ask(handle, message, request..., &response, sms::kAnswerWaitMs) == kPcxOk &&
           response.result == 0;
}

template <typename Message>
[[nodiscard]] bool put_pdu(Message& message, const Settings& settings, std::uint16_t length,
                           const std::uint8_t* pdu) {
    if (pdu == nullptr || length > sizeof message.data) return false;
    message.format = settings.format == M2MB_SMS_FORMAT_3GPP ? kWmsFormat3gpp : kWmsFormat3gpp2;
    message.data_count = length;
    std::copy_n(pdu, length, message.data);
    return true;
}

template <typename Request>
void put_over_ims(Request& request, const Settings& settings) {
    request.over_ims_present = settings.over_ims != 0;
    request.over_ims = settings.over_ims;
}

template <typename Request>
Request in_3gpp_mode() {
    Request request{};
    request.message_mode_present = 1;
    request.message_mode = kWmsMode3gpp;
    return request;
}

void trace_place(const char* request, const Settings& settings, std::uint32_t index) {
    TRACE(DEBUG, "Sending %s async request (storage %d, index %lu)...", request, settings.storage,
          static_cast<unsigned long>(index));
}

}  // namespace

int m2mb_sms_send(M2MB_SMS_T* handle, std::uint16_t length, const std::uint8_t* pdu) {
    const auto settings = settings_of(handle);
    wms_raw_send_req request{};
    if (!settings || !put_pdu(request.message, *settings, length, pdu)) return m2mb::kFailed;
    request.hold_link_s_present = settings->link_hold;
    request.hold_link_s = kLinkHoldS;
    put_over_ims(request, *settings);
    TRACE(
        DEBUG,
        "Sending PCX_WMS_RAW_SEND_REQ_V01 async request (over IMS %d, PDU len %ld, handler %lX)...",
        settings->over_ims, long{length}, reinterpret_cast<unsigned long>(handle));
    return send<wms_raw_send_resp>(handle, kWmsRawSend, request);
}

int m2mb_sms_write(M2MB_SMS_T* handle, std::uint16_t length, const std::uint8_t* pdu) {
    const auto settings = settings_of(handle);
    wms_raw_write_req request{};
    if (!settings || !put_pdu(request.message, *settings, length, pdu)) return m2mb::kFailed;
    request.message.storage = to_modem(settings->storage);
    request.tag_present = 1;
    request.tag = settings->write_tag;
    TRACE(DEBUG, "Sending PCX_WMS_RAW_WRITE_REQ_V01 async request (storage %d, PDU len %d)...",
          settings->storage, length);
    return send<wms_raw_write_resp>(handle, kWmsRawWrite, request);
}

int m2mb_sms_send_from_mem(M2MB_SMS_T* handle, std::uint32_t index) {
    const auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    wms_send_stored_req request{};
    request.place = {to_modem(settings->storage), index, kWmsMode3gpp};
    put_over_ims(request, *settings);
    trace_place("PCX_WMS_SEND_FROM_MEM_STORE_REQ_V01", *settings, index);
    return send<wms_send_stored_resp>(handle, kWmsSendStored, request);
}

int m2mb_sms_ack(M2MB_SMS_T* handle, std::uint8_t success, std::uint32_t transaction,
                 std::uint32_t cause1, std::uint32_t cause2) {
    auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    // The answer takes the way of its message, or the network sends that again.
    handles.use(handle, [&](const M2MB_SMS_T& sms) {
        settings->over_ims |= sms.came_over_ims[transaction % sms.came_over_ims.size()];
        return true;
    });
    wms_acknowledge_req request{};
    request.acknowledgement = {transaction, kWmsMode3gpp, success};
    if (success != 1 && settings->format == M2MB_SMS_FORMAT_3GPP2) {
        request.failure_3gpp2_present = 1;
        request.failure_3gpp2 = {std::uint8_t(cause1), std::uint8_t(cause2)};
    } else if (success != 1) {
        request.failure_3gpp_present = 1;
        request.failure_3gpp = {std::uint8_t(cause1), std::uint8_t(cause2)};
    }
    put_over_ims(request, *settings);
    TRACE(DEBUG, "Sending PCX_WMS_SEND_ACK_REQ_V01 async request (transaction %u, success %d)...",
          unsigned(transaction), success);
    return send<wms_acknowledge_resp>(handle, kWmsAcknowledge, request);
}

int m2mb_sms_read(M2MB_SMS_T* handle, std::uint32_t index) {
    const auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    auto request = in_3gpp_mode<wms_raw_read_req>();
    request.place = {to_modem(settings->storage), index};
    request.over_ims_present = 1;
    trace_place("PCX_WMS_RAW_READ_REQ_V01", *settings, index);
    return send<wms_raw_read_resp>(handle, kWmsRawRead, request, {settings->storage, index});
}

int m2mb_sms_delete(M2MB_SMS_T* handle, std::uint32_t index) {
    const auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    auto request = in_3gpp_mode<wms_delete_req>();
    request.storage = to_modem(settings->storage);
    request.index_present = 1;
    request.index = index;
    trace_place("PCX_WMS_DELETE_REQ_V01", *settings, index);
    return send<pcx_result_resp>(handle, kWmsDelete, request);
}

int m2mb_sms_set_tag(M2MB_SMS_T* handle, std::uint32_t index, std::uint8_t tag) {
    const auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    auto request = in_3gpp_mode<wms_modify_tag_req>();
    request.place = {to_modem(settings->storage), index, tag};
    trace_place("PCX_WMS_MODIFY_TAG_REQ_V01", *settings, index);
    return send<pcx_result_resp>(handle, kWmsModifyTag, request);
}

int m2mb_sms_set_sca(M2MB_SMS_T* handle, const char* address) {
    if (address == nullptr || std::strlen(address) > M2MB_SMS_LONGEST_SCA) return m2mb::kFailed;
    wms_set_centre_req request{};
    std::strcpy(request.digits, address);
    TRACE(DEBUG, "Sending PCX_WMS_SET_SMSC_ADDRESS_REQ_V01 async request (%s)...", address);
    return send<pcx_result_resp>(handle, kWmsSetCentre, request);
}

int m2mb_sms_get_sca(M2MB_SMS_T* handle) {
    TRACE(DEBUG, "Sending PCX_WMS_GET_SMSC_ADDRESS_REQ_V01 async request...");
    return send<wms_get_centre_resp>(handle, kWmsGetCentre, wms_get_centre_req{});
}

int m2mb_sms_get_storage_stat(M2MB_SMS_T* handle) {
    const auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    auto request = in_3gpp_mode<wms_store_size_req>();
    request.storage = to_modem(settings->storage);
    TRACE(DEBUG, "Sending PCX_WMS_GET_STORE_MAX_SIZE_REQ_V01 async request (storage %d)...",
          settings->storage);
    return send<wms_store_size_resp>(handle, kWmsGetStoreSize, request, {settings->storage, 0});
}

int m2mb_sms_get_storage_indexes(M2MB_SMS_T* handle, std::uint8_t tag) {
    const auto settings = settings_of(handle);
    if (!settings) return m2mb::kFailed;
    auto request = in_3gpp_mode<wms_list_messages_req>();
    request.storage = to_modem(settings->storage);
    request.tag_present = 1;
    request.tag = tag;
    TRACE(DEBUG, "Sending PCX_WMS_LIST_MESSAGES_REQ_V01 async request (storage %d, tag %d)...",
          settings->storage, tag);
    return send<wms_list_messages_resp>(handle, kWmsListMessages, request, {settings->storage, 0});
}

int m2mb_sms_set_route(M2MB_SMS_T* handle, std::uint8_t message_class, std::uint8_t storage,
                       std::uint8_t action) {
    wms_set_routes_req request{};
    request.routes_count = 1;
    request.routes[0] = {0, message_class, to_modem(storage), action};
    pcx_result_resp response{};
    return m2mb::done_if(ask(handle, kWmsSetRoutes, response, request));
}

int m2mb_sms_get_route(M2MB_SMS_T* handle, std::uint8_t message_class, std::uint8_t* storage,
                       std::uint8_t* action) {
    wms_get_routes_resp response{};
    if (storage == nullptr || action == nullptr || !ask(handle, kWmsGetRoutes, response)) {
        return m2mb::kFailed;
    }
    const std::span routes(response.routes, response.routes_count);
    const auto route = std::ranges::find(routes, message_class, &wms_route::message_class);
    if (route != routes.end()) {
        *storage = sms::from_modem(route->storage);
        *action = route->action;
    }
    return m2mb::kDone;
}
