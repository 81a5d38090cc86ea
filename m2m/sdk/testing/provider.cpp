// Provides the GPIO family in the firmware's place: each request answers its handle doubled, and
// reports an event for whoever has asked.
#include "m2m/m2mb/rm/records.h"
#include "m2m/sdk/library/module.h"

namespace {

std::uint32_t serve(std::uint32_t zero, M2MB_RM_RECEIVER_T* receiver, m2mb_data* record);

M2MB_RM_RECEIVER_T::Ends ends{nullptr, serve};
M2MB_RM_RECEIVER_T receiver{1, M2MB_DELIVERY_CALL, 2, &ends, 0, nullptr};
std::uint32_t client = 1;

int send(std::uint32_t target, std::uint16_t family, std::uint16_t subfunction, void* request,
         void* response) {
    m2mb_data record{sizeof record, 0, client,  target,   0, family,
                     subfunction,   0, request, response, 0};
    return static_cast<int>(module::kernel_call(M2MB_REQUEST_ID, M2MB_REQUEST,
                                                reinterpret_cast<std::uint32_t>(&receiver),
                                                reinterpret_cast<std::uint32_t>(&record)));
}

std::uint32_t serve(std::uint32_t, M2MB_RM_RECEIVER_T*, m2mb_data* record) {
    auto& response = *static_cast<M2MB_RESPONSE_T*>(record->response);
    if (record->family == M2MB_FAMILY_RM) {
        response.word = 4711;  // the asker's id here
        return 0;
    }
    const std::uint32_t handle = static_cast<M2MB_REQUEST_T*>(record->request)->handle;
    response.word = 2 * handle;
    M2MB_RM_IND_T event{sizeof event, 0, handle, 9, 0, nullptr, 0};
    return static_cast<std::uint32_t>(send(record->client, M2MB_FAMILY_GPIO, 9, &event, nullptr));
}

}  // namespace

void module_main() {
    std::uint16_t size = sizeof size;
    M2MB_RESPONSE_T response{};
    response.size = sizeof response;
    send(3, M2MB_FAMILY_RM, M2MB_RM_REGISTER, &size, &response);
    client = response.word;
    M2MB_RM_PROVIDE_T wanted{sizeof wanted, M2MB_FAMILY_GPIO};
    send(0, M2MB_FAMILY_RM, M2MB_RM_PROVIDE, &wanted, &response);
    send(0, M2MB_FAMILY_GPIO, 0, nullptr, nullptr);  // tells where its requests go
}
