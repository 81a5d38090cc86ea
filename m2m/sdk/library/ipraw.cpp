#include "m2m/m2mb/ipraw/ipraw.h"

#include "m2m/m2mb/ipraw/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_IPRAW_T : module::Listening<M2MB_IPRAW_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_IPRAW, subfunction, request, 0).byte;
}

int transfer(std::uint32_t subfunction, M2MB_IPRAW_T* handle, void* buffer, std::uint32_t length) {
    const M2MB_IPRAW_TRANSFER_T request{about(handle), buffer, length};
    return module::ask(M2MB_FAMILY_IPRAW, subfunction, request, -1).result;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* raw = reinterpret_cast<M2MB_IPRAW_T*>(handle);
    const auto& own = reinterpret_cast<const M2MB_IPRAW_IND_T&>(event);
    if (raw->callback != nullptr) raw->callback(raw, own.event, own.count, raw->user_data);
}

}  // namespace

int m2mb_ipraw_init(M2MB_IPRAW_T** out, M2MB_IPRAW_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [](M2MB_REQUEST_T request) {
        return ask(M2MB_IPRAW_INIT, request);
    });
}
int m2mb_ipraw_deinit(M2MB_IPRAW_T* handle) {
    return module::close_listening(handle, ask(M2MB_IPRAW_DEINIT, about(handle)));
}

int m2mb_ipraw_open(M2MB_IPRAW_T* handle, std::uint8_t ip_type, std::uint16_t protocol,
                    std::uint8_t cid) {
    return ask(M2MB_IPRAW_OPEN, M2MB_IPRAW_OPEN_T{about(handle), ip_type, {}, protocol, cid});
}
int m2mb_ipraw_get(M2MB_IPRAW_T* handle, std::uint8_t* ip_type, std::uint16_t* protocol,
                   std::uint8_t* cid) {
    return ask(M2MB_IPRAW_GET, M2MB_IPRAW_GET_T{about(handle), ip_type, protocol, cid});
}

int m2mb_ipraw_send(M2MB_IPRAW_T* handle, const void* packet, std::uint32_t length) {
    return transfer(M2MB_IPRAW_SEND, handle, const_cast<void*>(packet), length);
}
int m2mb_ipraw_recv(M2MB_IPRAW_T* handle, void* buffer, std::uint32_t length) {
    return transfer(M2MB_IPRAW_RECV, handle, buffer, length);
}
