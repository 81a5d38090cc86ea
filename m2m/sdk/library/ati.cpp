#include "m2m/m2mb/ati/ati.h"

#include "m2m/m2mb/ati/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/client.h"

struct M2MB_ATI_T {
    module::Listener listener;
    M2MB_ATI_CALLBACK callback;
    void* user_data;
};

namespace {

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* ati = reinterpret_cast<M2MB_ATI_T*>(handle);
    ati->callback(ati, event.event, event.data_size, event.data, ati->user_data);
}

template <typename Request>
M2MB_RESPONSE_T ask(std::uint32_t subfunction, const Request& request, std::uint32_t if_refused) {
    return module::ask(M2MB_FAMILY_ATI, subfunction, request, if_refused);
}

M2MB_ATI_TRANSFER_T transfer(const M2MB_ATI_T* handle, const void* buffer, std::uint32_t length) {
    return {0, 0, reinterpret_cast<std::uint32_t>(handle), const_cast<void*>(buffer), length};
}

}  // namespace

int m2mb_ati_init(M2MB_ATI_T** out, std::int32_t instance, M2MB_ATI_CALLBACK callback,
                  void* user_data) {
    if (out == nullptr || callback == nullptr) return m2mb::kInvalid;
    auto* ati = static_cast<M2MB_ATI_T*>(m2mb_os_calloc(sizeof(M2MB_ATI_T)));
    if (ati == nullptr) return m2mb::kFailed;
    const auto handle = reinterpret_cast<std::uint32_t>(ati);
    ati->callback = callback;
    ati->user_data = user_data;
    ati->listener = {on_event, handle, nullptr};
    module::listen(ati->listener);
    *out = ati;
    const int result = ask(M2MB_ATI_REQ_INIT,
                           M2MB_ATI_INIT_T{0, static_cast<std::int16_t>(instance), handle, {}}, 0)
                           .byte;
    if (result == m2mb::kDone) return m2mb::kDone;
    *out = nullptr;
    module::ignore(ati->listener);
    m2mb_os_free(ati);
    return result;
}

int m2mb_ati_deinit(M2MB_ATI_T* handle) {
    if (handle == nullptr) return m2mb::kInvalid;
    const int result = ask(M2MB_ATI_REQ_DEINIT, transfer(handle, nullptr, 0), 0).byte;
    if (result != m2mb::kDone) return result;
    module::ignore(handle->listener);
    m2mb_os_free(handle);
    return m2mb::kDone;
}

int m2mb_ati_send_cmd(M2MB_ATI_T* handle, const void* data, std::uint32_t length) {
    return ask(M2MB_ATI_REQ_SEND, transfer(handle, data, length), 0).byte;
}

std::uint32_t m2mb_ati_rcv_resp(M2MB_ATI_T* handle, void* buffer, std::uint32_t length) {
    return ask(M2MB_ATI_REQ_RECEIVE, transfer(handle, buffer, length), 0).word;
}
