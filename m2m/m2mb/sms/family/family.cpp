#include "m2m/m2mb/sms/family/family.h"

#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/sms/family/records.h"
#include "m2m/m2mb/sms/sms.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_SMS, M2MB_SMS_T*, m2mb_sms_release>;

M2MB_RM_TARGET_T target_of(std::uint32_t event, const void* record) {
    switch (event) {
        case M2MB_SMS_READ_RESP:
            return {offsetof(M2MB_SMS_MESSAGE_T, pdu),
                    static_cast<const M2MB_SMS_MESSAGE_T*>(record)->length};
        case M2MB_SMS_GET_SCA_RESP:
            return {offsetof(M2MB_SMS_SCA_T, digits),
                    static_cast<const M2MB_SMS_SCA_T*>(record)->size};
        case M2MB_SMS_STORAGE_INDEX_RESP:
            return {offsetof(M2MB_SMS_INDEXES_T, indexes),
                    static_cast<const M2MB_SMS_INDEXES_T*>(record)->count};
        case M2MB_SMS_INCOMING_IND:
            return {offsetof(M2MB_SMS_INCOMING_T, pdu),
                    static_cast<const M2MB_SMS_INCOMING_T*>(record)->length};
        default:
            return {};
    }
}

void forward(M2MB_SMS_T* sms, std::uint32_t event, std::uint16_t size, const void* record,
             void* client) {
    m2mb_rm_kept_event(M2MB_FAMILY_SMS, rm::to_word(sms), event, size, record,
                       target_of(event, record), client);
}

template <typename Request>
M2MB_SMS_T* find(const rm::Call& call, const Request& request) {
    return Handles::find(call, request.about.handle);
}

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_SMS_T* sms = nullptr;
    if (m2mb_sms_init(&sms, forward, call.client) != m2mb::kDone) return m2mb::kFailed;
    return m2mb::done_if(Handles::adopt(call, request.handle, sms));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_sms_deinit, m2mb::kDone);
}

constexpr std::uint32_t kConfArguments = 3;

int conf_set(rm::Call& call, const M2MB_SMS_CONF_SET_T& request) {
    const std::uint32_t which = request.action / 2;
    if (request.action % 2 != 0 || which >= M2MB_SMS_SETTINGS) return m2mb::kFailed;
    return m2mb_sms_conf(find(call, request), kConfArguments, request.action,
                         request.values[which]);
}

int conf_get(rm::Call& call, const M2MB_SMS_CONF_GET_T& request) {
    const std::uint32_t action = request.settings[0].action;
    if (action % 2 == 0 || action / 2 >= M2MB_SMS_SETTINGS) return m2mb::kFailed;
    std::uint8_t* out = request.settings[action / 2].out;
    if (out != nullptr && !call.may_write(out, sizeof *out)) return call.refuse();
    return m2mb_sms_conf(find(call, request), kConfArguments, action, out);
}

int enable_ind(rm::Call& call, const M2MB_SMS_ENABLE_T& request) {
    return m2mb_sms_enable_ind(find(call, request), request.event, request.enable);
}

template <auto kCall>
int with_nothing(rm::Call& call, const M2MB_REQUEST_T& request) {
    return kCall(Handles::find(call, request.handle));
}

template <auto kCall>
int with_pdu(rm::Call& call, const M2MB_SMS_PDU_T& request) {
    return kCall(find(call, request), request.length, request.pdu);
}

template <auto kCall>
int with_index(rm::Call& call, const M2MB_SMS_PLACE_T& request) {
    return kCall(find(call, request), request.index);
}

template <auto kCall>
int with_choice(rm::Call& call, const M2MB_SMS_CHOICE_T& request) {
    return kCall(find(call, request), request.value);
}

int ack(rm::Call& call, const M2MB_SMS_ACK_T& request) {
    return m2mb_sms_ack(find(call, request), request.success, request.transaction, request.cause1,
                        request.cause2);
}

int set_tag(rm::Call& call, const M2MB_SMS_SET_TAG_T& request) {
    return m2mb_sms_set_tag(find(call, request), request.index, request.tag);
}

int set_sca(rm::Call& call, const M2MB_SMS_SET_SCA_T& request) {
    return m2mb_sms_set_sca(find(call, request), request.address);
}

int set_route(rm::Call& call, const M2MB_SMS_SET_ROUTE_T& request) {
    return m2mb_sms_set_route(find(call, request), request.message_class, request.storage,
                              request.action);
}

int get_route(rm::Call& call, const M2MB_SMS_GET_ROUTE_T& request) {
    return m2mb_sms_get_route(find(call, request), request.message_class, request.storage,
                              request.action);
}

constexpr auto kPdu = rm::reads(&M2MB_SMS_PDU_T::pdu, &M2MB_SMS_PDU_T::length);

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_SMS_REQ_INIT),
    rm::operation<deinit>(M2MB_SMS_REQ_DEINIT),
    rm::operation<conf_set>(M2MB_SMS_REQ_CONF_SET),
    rm::operation<conf_get>(M2MB_SMS_REQ_CONF_GET),
    rm::operation<enable_ind>(M2MB_SMS_REQ_ENABLE_IND),
    rm::operation<with_pdu<m2mb_sms_send>>(M2MB_SMS_REQ_SEND, kPdu),
    rm::operation<with_pdu<m2mb_sms_write>>(M2MB_SMS_REQ_WRITE, kPdu),
    rm::operation<with_index<m2mb_sms_send_from_mem>>(M2MB_SMS_REQ_SEND_FROM_MEM),
    rm::operation<ack>(M2MB_SMS_REQ_ACK),
    rm::operation<with_index<m2mb_sms_read>>(M2MB_SMS_REQ_READ),
    rm::operation<with_index<m2mb_sms_delete>>(M2MB_SMS_REQ_DELETE),
    rm::operation<set_tag>(M2MB_SMS_REQ_SET_TAG),
    rm::operation<set_sca>(M2MB_SMS_REQ_SET_SCA, rm::text(&M2MB_SMS_SET_SCA_T::address)),
    rm::operation<with_nothing<m2mb_sms_get_sca>>(M2MB_SMS_REQ_GET_SCA),
    rm::operation<set_route>(M2MB_SMS_REQ_SET_ROUTE),
    rm::operation<get_route>(M2MB_SMS_REQ_GET_ROUTE, rm::writes(&M2MB_SMS_GET_ROUTE_T::storage),
                             rm::writes(&M2MB_SMS_GET_ROUTE_T::action)),
    rm::operation<with_choice<m2mb_sms_set_storage>>(M2MB_SMS_REQ_SET_STORAGE),
    rm::operation<with_nothing<m2mb_sms_get_storage_stat>>(M2MB_SMS_REQ_STORAGE_STAT),
    rm::operation<with_choice<m2mb_sms_get_storage_indexes>>(M2MB_SMS_REQ_STORAGE_INDEXES),
};
constexpr rm::Family m2mb_sms_dispatcher_req_priv = {
    .id = M2MB_FAMILY_SMS,
    .operations = kOperations,
    .result = rm::Result::kByte,
};

}  // namespace

void m2mb_sms_register() { rm::serve<m2mb_sms_dispatcher_req_priv>(); }
