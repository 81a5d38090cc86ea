#include "m2m/m2mb/ati/family/family.h"

#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/ati/family/records.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_ATI, M2MB_ATI_T*, m2mb_ati_release>;
using Transfer = M2MB_ATI_TRANSFER_T;

int init(rm::Call& call, const M2MB_ATI_INIT_T& request) {
    M2MB_ATI_T* ati = nullptr;
    const int result = m2mb_ati_init(&ati, request.instance, Handles::forward, call.client);
    if (result != m2mb::kDone) return result;
    return m2mb::done_if(Handles::adopt(call, request.handle, ati));
}

int deinit(rm::Call& call, const M2MB_ATI_INIT_T& request) {
    return Handles::close(call, request.handle, m2mb_ati_deinit, m2mb::kDone);
}

int send(rm::Call& call, const Transfer& request) {
    return m2mb_ati_send_cmd(Handles::find(call, request.handle), request.buffer, request.length);
}

std::uint32_t receive(rm::Call& call, const Transfer& request) {
    return m2mb_ati_rcv_resp(Handles::find(call, request.handle), request.buffer, request.length);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_ATI_REQ_INIT),
    rm::operation<deinit>(M2MB_ATI_REQ_DEINIT),
    rm::operation<send>(M2MB_ATI_REQ_SEND, rm::reads(&Transfer::buffer, &Transfer::length)),
    rm::operation<receive>(M2MB_ATI_REQ_RECEIVE, rm::writes(&Transfer::buffer, &Transfer::length))
        .answering(rm::Result::kWord),
};
constexpr rm::Family m2mb_ati_dispatcher_req_priv = {
    .id = M2MB_FAMILY_ATI,
    .operations = kOperations,
    .result = rm::Result::kByte,
    .counted_events = 1u << M2MB_ATI_RECEIVED,
};

}  // namespace

void m2mb_ati_register() { rm::serve<m2mb_ati_dispatcher_req_priv>(); }
