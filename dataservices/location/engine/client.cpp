#include "dataservices/location/engine/client.h"

#include <algorithm>
#include <optional>
#include <span>

#include "dataservices/location/task/log.h"
#include "platform/modem/idl/loc.h"

IOTAPP_LOG_SOURCE("loc_api_v02_client");

namespace {

using enum LocClientStatus;

constexpr std::uint32_t kServiceWaitMs = 100, kResponseWaitMs = 1000;

struct Size {
    std::uint16_t id, bytes;
};

constexpr Size kRequests[] = {
    {32, 4},   {33, 16},   {34, 72}, {35, 1},  {41, 0},  {42, 0},    {43, 0},  {44, 0}, {45, 16},
    {46, 568}, {47, 1},    {48, 0},  {49, 0},  {50, 8},  {51, 4},    {54, 72}, {55, 8}, {56, 4},
    {57, 24},  {60, 16},   {61, 40}, {63, 16}, {64, 20}, {65, 12},   {66, 4},  {67, 8}, {68, 4},
    {69, 40},  {70, 516},  {71, 28}, {74, 1},  {76, 4},  {78, 1044}, {79, 8},  {80, 1}, {81, 4},
    {85, 4},   {86, 1080}, {94, 4},  {97, 4},  {98, 0},
};
constexpr Size kEvents[] = {
    {0x24, 2448}, {0x60, 4298}, {0x25, 780}, {0x26, 784},  {0x27, 4}, {0x28, 8},
    {0x34, 4},    {0x35, 104},  {0x3E, 28},  {0x48, 2104}, {0x4B, 4}, {0x54, 624},
};
constexpr Size kResponses[] = {
    {41, 524},  {42, 64},  {43, 792}, {44, 24},  {45, 4},  {46, 4},    {47, 4}, {48, 8},
    {49, 16},   {50, 12},  {51, 12},  {54, 20},  {55, 20}, {56, 2232}, {57, 4}, {60, 12},
    {61, 12},   {62, 28},  {63, 504}, {64, 16},  {65, 8},  {66, 160},  {67, 4}, {68, 4},
    {69, 4},    {70, 4},   {71, 8},   {74, 8},   {76, 20}, {78, 24},   {79, 4}, {80, 108},
    {81, 1576}, {85, 256}, {86, 268}, {94, 896}, {97, 28}, {98, 16},
};

std::optional<std::uint32_t> size_in(std::span<const Size> table, std::uint32_t id) {
    const auto row = std::ranges::find(table, id, &Size::id);
    return row != table.end() ? std::optional(row->bytes) : std::nullopt;
}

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

LocClientStatus LocClient::close() {
    if (!isOpen()) return kInvalidHandle;
    mask_ = 0;
    return pcx_client_release(client_.give_up()) == kPcxOk ? kSuccess : kInternal;
}

LocClientStatus LocClient::sendRequest(std::uint32_t id, const void* payload) {
    if (!isOpen()) return kInvalidHandle;
    const auto size = size_in(kRequests, id);
    if (!size || (*size != 0 && payload == nullptr)) return kInvalidParameter;
    pcx_result_resp response{};
    const std::int32_t result =
        pcx_client_send_msg_sync(client_.handle(), id, *size != 0 ? payload : nullptr, *size,
                                 &response, sizeof response, kResponseWaitMs);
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
    const auto of_event = size_in(kEvents, id);
    const std::uint32_t size = of_event ? *of_event : loc_response_size(id);
    if (size == 0) return LOC_LOG(ERROR, "unknown indication %u", id);
    const loc::Ptr<void> payload(loc_malloc(size));
    if (payload == nullptr || pcx_client_message_decode(handle, kPcxIndication, id, buffer, length,
                                                        payload.get(), size) != kPcxOk) {
        return LOC_LOG(ERROR, "indication %u dropped", id);
    }
    const auto callback = of_event ? self.callbacks_.event : self.callbacks_.response;
    if (callback != nullptr) callback(self, id, payload.get(), self.cookie_);
}

std::uint32_t loc_response_size(std::uint32_t id) { return size_in(kResponses, id).value_or(0); }
