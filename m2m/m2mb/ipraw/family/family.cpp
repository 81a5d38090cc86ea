#include "m2m/m2mb/ipraw/family/family.h"

#include "m2m/m2mb/ipraw/family/records.h"
#include "m2m/m2mb/ipraw/ipraw.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_IPRAW, M2MB_IPRAW_T*, m2mb_ipraw_deinit>;
using Get = M2MB_IPRAW_GET_T;
using Transfer = M2MB_IPRAW_TRANSFER_T;

void indicate(std::uint32_t internal, std::uint32_t event, std::uint32_t count, std::uint32_t,
              M2MB_RM_CLIENT_T* client) {
    const std::uint32_t handle =
        m2mb_rm_handle_get(client, M2MB_FAMILY_IPRAW, M2MB_RM_TO_USER, internal);
    M2MB_IPRAW_IND_T payload{{0, 0, handle}, std::uint8_t(event), std::uint16_t(count), client};
    m2mb_rm_ind(M2MB_FAMILY_IPRAW, event, &payload, sizeof payload, nullptr, 0, client);
}

void defer(M2MB_IPRAW_T* raw, std::uint32_t event, std::uint16_t count, void* client) {
    const M2MB_RM_SUPP_MESSAGE_T message{
        rm::to_word(raw), event, count, 0, static_cast<M2MB_RM_CLIENT_T*>(client), indicate};
    m2mb_defer_to_client(&message);
}

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_IPRAW_T* raw = nullptr;
    if (m2mb_ipraw_init(&raw, defer, call.client) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, raw));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_ipraw_deinit, m2mb::kDone);
}

int open(rm::Call& call, const M2MB_IPRAW_OPEN_T& request) {
    return m2mb_ipraw_open(Handles::find(call, request.about.handle), request.ip_type,
                           request.protocol, request.cid);
}

int get(rm::Call& call, const Get& request) {
    return m2mb_ipraw_get(Handles::find(call, request.about.handle), request.ip_type,
                          request.protocol, request.cid);
}

template <auto kCall>
int transfer(rm::Call& call, const Transfer& request) {
    return kCall(Handles::find(call, request.about.handle), request.buffer, request.length);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_IPRAW_INIT),
    rm::operation<deinit>(M2MB_IPRAW_DEINIT),
    rm::operation<open>(M2MB_IPRAW_OPEN),
    rm::operation<get>(M2MB_IPRAW_GET, rm::writes(&Get::ip_type), rm::writes(&Get::protocol),
                       rm::writes(&Get::cid)),
    rm::operation<transfer<m2mb_ipraw_send>>(M2MB_IPRAW_SEND,
                                             rm::reads(&Transfer::buffer, &Transfer::length))
        .answering(rm::Result::kWord),
    rm::operation<transfer<m2mb_ipraw_recv>>(M2MB_IPRAW_RECV,
                                             rm::writes(&Transfer::buffer, &Transfer::length))
        .answering(rm::Result::kWord),
};
constexpr rm::Family m2mb_ipraw_dispatcher_req_priv = {
    .id = M2MB_FAMILY_IPRAW,
    .operations = kOperations,
    .result = rm::Result::kByte,
    .can_miss_events = true,  // the next second brings another
};

}  // namespace

void m2mb_ipraw_register() { rm::serve<m2mb_ipraw_dispatcher_req_priv>(); }
