#include "dataservices/location/engine/client.h"

#include "dataservices/location/task/log.h"
#include "platform/modem/idl/loc.h"

IOTAPP_LOG_SOURCE("loc_api_v02_client");

namespace {

using enum LocClientStatus;

constexpr std::uint32_t kServiceWaitMs = 100, kResponseWaitMs = 1000;

LocClientStatus translate(const pcx_result_resp& response) {
    if (response.result == 0) return kSuccess;
    switch (response.error) {
        case kPcxErrorMalformed:
        case kPcxErrorBadArgument:
            return kInvalidParameter;
        case kPcxErrorRefused:
            return kEngineBusy;
        case kPcxErrorNotSupported:
            return kUnsupported;
        default:
            return kInternal;
    }
}

}  // namespace

LocClientStatus LocClient::open(std::uint64_t mask, std::uint32_t instance,
                                const LocClientCallbacks& callbacks, void* cookie) {
    if (callbacks.size != sizeof callbacks || callbacks.event == nullptr) return kInvalidParameter;
    callbacks_ = callbacks;
    cookie_ = cookie;
    const auto on_error = [](pcx_client_handle, std::int32_t, void* data) {
        auto& self = *static_cast<LocClient*>(data);
        if (self.callbacks_.error != nullptr) self.callbacks_.error(self, self.cookie_);
    };
    const bool is_there =
        client_.open(kLocService, kServiceWaitMs, onIndication, this, instance) == kPcxOk &&
        pcx_client_register_error_cb(client_.handle(), on_error, this) == kPcxOk;
    const LocClientStatus status = is_there ? registerEvents(mask) : kInternal;
    if (status != kSuccess) client_.close();
    return status;
}

void LocClient::close() {
    mask_ = 0;
    client_.close();
}

LocClientStatus LocClient::sendRequest(std::uint32_t id, const void* payload) {
    if (!isOpen()) return kInvalidHandle;
    const pcx_idl::Message* request = kLocService->find(kPcxRequest, id);
    if (request == nullptr || (request->size != 0 && payload == nullptr)) return kInvalidParameter;
    pcx_result_resp response{};
    const std::int32_t result = pcx_client_send_msg_sync(
        client_.handle(), id, payload, request->size, &response, sizeof response, kResponseWaitMs);
    const LocClientStatus status = result == kPcxOk        ? translate(response)
                                   : result == kPcxTimeout ? kNoResponse
                                                           : kInternal;
    if (status != kSuccess) LOC_LOG(ERROR, "request %u failed, status %d", id, int(status));
    return status;
}

LocClientStatus LocClient::registerEvents(std::uint64_t mask) {
    loc_register_events_req request{};
    request.mask = mask;
    const LocClientStatus status = sendRequest(kLocRegisterEvents, &request);
    if (status == kSuccess) mask_ = mask;
    return status;
}

void LocClient::onIndication(pcx_client_handle handle, std::uint32_t id, void* buffer,
                             std::uint32_t length, void* data) {
    auto& self = *static_cast<LocClient*>(data);
    const pcx_idl::Message* message = kLocService->find(kPcxIndication, id);
    if (message == nullptr) return LOC_LOG(ERROR, "unknown indication %u", id);
    const loc::Ptr<void> payload(loc_malloc(message->size));
    if (payload == nullptr || pcx_client_message_decode(handle, kPcxIndication, id, buffer, length,
                                                        payload.get(), message->size) != kPcxOk) {
        return LOC_LOG(ERROR, "indication %u dropped", id);
    }
    const bool is_outcome = kLocService->find(kPcxRequest, id) != nullptr;
    const auto callback = is_outcome ? self.callbacks_.response : self.callbacks_.event;
    if (callback != nullptr) callback(self, id, payload.get(), self.cookie_);
}
