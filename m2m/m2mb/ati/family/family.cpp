#include "m2m/m2mb/ati/family/family.h"

#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/ati/family/records.h"
#include "m2m/m2mb/rm/rm.h"

namespace {

M2MB_ATI_T* to_ati(std::uint32_t internal) { return reinterpret_cast<M2MB_ATI_T*>(internal); }

void on_event(M2MB_ATI_T* handle, std::uint32_t event, std::uint16_t size, void* data,
              void* client) {
    m2mb_rm_event(M2MB_FAMILY_ATI, reinterpret_cast<std::uint32_t>(handle), event, size, data,
                  client);
}

int init(const M2MB_ATI_INIT_T& request, M2MB_RM_CLIENT_T* client) {
    M2MB_ATI_T* ati = nullptr;
    const int result = m2mb_ati_init(&ati, request.instance, on_event, client);
    if (result != 1) return result;
    const auto internal = reinterpret_cast<std::uint32_t>(ati);
    // Another task of the module may have closed one at this address and not yet forgotten it.
    m2mb_rm_handle_remove(client, M2MB_FAMILY_ATI, M2MB_RM_BY_INTERNAL, internal);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_ATI, internal, request.handle) == 1) return 1;
    m2mb_ati_deinit(ati);
    return 0;
}

std::int32_t m2mb_ati_dispatcher_req_priv(std::uint32_t subfunction, void* request, void* response,
                                          M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_ATI_REQ_RECEIVE) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    auto& answer = *static_cast<M2MB_RESPONSE_T*>(response);
    const auto& transfer = *static_cast<const M2MB_ATI_TRANSFER_T*>(request);
    M2MB_ATI_T* ati =
        to_ati(m2mb_rm_handle_get(client, M2MB_FAMILY_ATI, M2MB_RM_TO_INTERNAL, transfer.handle));
    switch (subfunction) {
        case M2MB_ATI_REQ_INIT:
            answer.byte = static_cast<std::int8_t>(
                init(*static_cast<const M2MB_ATI_INIT_T*>(request), client));
            return M2MB_RESULT_SUCCESS;
        case M2MB_ATI_REQ_DEINIT:
            answer.byte = static_cast<std::int8_t>(m2mb_ati_deinit(ati));
            if (answer.byte == 1) {
                m2mb_rm_handle_remove(client, M2MB_FAMILY_ATI, M2MB_RM_BY_USER, transfer.handle);
            }
            return M2MB_RESULT_SUCCESS;
        case M2MB_ATI_REQ_SEND:
            answer.byte =
                static_cast<std::int8_t>(m2mb_ati_send_cmd(ati, transfer.buffer, transfer.length));
            return M2MB_RESULT_SUCCESS;
        default:
            answer.word = m2mb_ati_rcv_resp(ati, transfer.buffer, transfer.length);
            return M2MB_RESULT_SUCCESS;
    }
}

constexpr M2MB_RM_LENGTH_T kLength = m2mb_rm_size_in(offsetof(M2MB_ATI_TRANSFER_T, length));
constexpr std::uint16_t kSizes[] = {16, 16, 16, 16};
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_ATI_REQ_SEND, offsetof(M2MB_ATI_TRANSFER_T, buffer), M2MB_RM_READ, kLength},
    {M2MB_ATI_REQ_RECEIVE, offsetof(M2MB_ATI_TRANSFER_T, buffer), M2MB_RM_WRITE, kLength},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = m2mb_ati_dispatcher_req_priv,
    .release = [](std::uint32_t ati) { m2mb_ati_deinit(to_ati(ati)); },
};

}  // namespace

void m2mb_ati_register() { m2mb_rm_register_family(M2MB_FAMILY_ATI, kFamily); }
