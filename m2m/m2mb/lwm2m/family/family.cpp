#include "m2m/m2mb/lwm2m/family/family.h"

#include "m2m/lwm2m/api/requests.h"
#include "m2m/m2mb/lwm2m/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_family", TC_LWM2M);

namespace {

using Handles = rm::Handles<M2MB_FAMILY_LWM2M, m2mb_lwm2m_handle*, m2mb_lwm2m_deinit>;

template <typename Record>
const Record& as(const void* record) {
    return *static_cast<const Record*>(record);
}

// The buffer of a read or a get is the module's own.
M2MB_RM_TARGET_T target_of(std::uint32_t event, const void* record) {
    switch (event) {
        case M2MB_LWM2M_WRITE_RES:
            return {offsetof(M2MB_LWM2M_WRITE_RES_T, data),
                    as<M2MB_LWM2M_WRITE_RES_T>(record).length};
        case M2MB_LWM2M_SET_RES:
            return {offsetof(M2MB_LWM2M_SET_RES_T, data), as<M2MB_LWM2M_SET_RES_T>(record).length};
        case M2MB_LWM2M_MON_RES:
            return {offsetof(M2MB_LWM2M_MON_RES_T, list),
                    M2MB_LWM2M_MON_ENTRIES * sizeof(m2mb_lwm2m_uri)};
        case M2MB_LWM2M_INFO_IND:
            return {offsetof(M2MB_LWM2M_INFO_IND_T, payload),
                    as<M2MB_LWM2M_INFO_IND_T>(record).length};
        default:
            return {};
    }
}

void forward(m2mb_lwm2m_handle* handle, std::uint32_t event, std::uint16_t size, const void* record,
             void* client) {
    m2mb_rm_kept_event(M2MB_FAMILY_LWM2M, rm::to_word(handle), event, size, record,
                       target_of(event, record), client);
    if (event == M2MB_LWM2M_MON_RES) m2mb_os_free(as<M2MB_LWM2M_MON_RES_T>(record).list);
}

// The client is there as long as its handle is.
bool may_write(void* client, const void* address, std::size_t size) {
    M2MB_RESPONSE_T unused;
    return rm::Call{static_cast<M2MB_RM_CLIENT_T*>(client), unused}.may_write(address, size);
}

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    m2mb_lwm2m_handle* handle = nullptr;
    const int result = lwm2m::open_for_module(&handle, forward, call.client, may_write);
    if (result != m2mb::kDone) return result;
    return m2mb::done_if(Handles::adopt(call, request.handle, handle));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_lwm2m_deinit, m2mb::kDone);
}

template <auto kCall>
int with_nothing(rm::Call& call, const M2MB_REQUEST_T& request) {
    return kCall(Handles::find(call, request.handle));
}

template <auto kCall, typename Argument>
int with(rm::Call& call, const M2MB_LWM2M_WITH_T<Argument>& request) {
    return kCall(Handles::find(call, request.about.handle), request.argument);
}

template <auto kCall, typename Argument>
int at(rm::Call& call, const M2MB_LWM2M_AT_T<Argument>& request) {
    return kCall(Handles::find(call, request.about.handle), request.uri, request.argument);
}

template <auto kCall>
int with_value(rm::Call& call, const M2MB_LWM2M_VALUE_T& request) {
    return kCall(Handles::find(call, request.about.handle), request.uri, request.data,
                 request.size);
}

// On a copy, or another task of the module could change the address behind its check.
int sts(rm::Call& call, const M2MB_LWM2M_WITH_T<M2MB_LWM2M_STS_REQ_T>& request) {
    m2mb_lwm2m_handle* handle = Handles::find(call, request.about.handle);
    if (request.argument == nullptr) return m2mb_lwm2m_sts(handle, nullptr);
    const M2MB_LWM2M_STS_REQ_T copy = *request.argument;
    const bool has_url =
        copy.type == M2MB_LWM2M_STS_URL || copy.type == M2MB_LWM2M_STS_URL_AND_FLAG;
    if (has_url && copy.url != nullptr && !call.may_read(copy.url, copy.url_size)) {
        return call.refuse();
    }
    return m2mb_lwm2m_sts(handle, &copy);
}

template <auto kCall, typename Argument>
consteval rm::Operation row_with(std::uint16_t subfunction) {
    return rm::operation<with<kCall, Argument>>(subfunction,
                                                rm::reads(&M2MB_LWM2M_WITH_T<Argument>::argument));
}

template <auto kCall, typename Argument>
consteval rm::Operation row_at(std::uint16_t subfunction) {
    using Request = M2MB_LWM2M_AT_T<Argument>;
    return rm::operation<at<kCall, Argument>>(subfunction, rm::reads(&Request::uri),
                                              rm::reads(&Request::argument));
}

using Value = M2MB_LWM2M_VALUE_T;
constexpr auto kData = rm::reads(&Value::data, &Value::size);
constexpr auto kBuffer = rm::writes(&Value::data, &Value::size);

template <auto kCall>
consteval rm::Operation row_with_value(std::uint16_t subfunction, rm::Address<Value> data) {
    return rm::operation<with_value<kCall>>(subfunction, rm::reads(&Value::uri), data)
        .sized(M2MB_LWM2M_VALUE_SIZE);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_LWM2M_REQ_INIT),
    rm::operation<deinit>(M2MB_LWM2M_REQ_DEINIT),
    row_with<m2mb_lwm2m_enable, M2MB_LWM2M_ENABLE_REQ_T>(M2MB_LWM2M_REQ_ENABLE),
    rm::operation<with_nothing<m2mb_lwm2m_disable>>(M2MB_LWM2M_REQ_DISABLE),
    row_with<m2mb_lwm2m_ack, M2MB_LWM2M_ACK_REQ_T>(M2MB_LWM2M_REQ_ACK),
    row_with_value<m2mb_lwm2m_read>(M2MB_LWM2M_REQ_READ, kBuffer),
    row_with_value<m2mb_lwm2m_write>(M2MB_LWM2M_REQ_WRITE, kData),
    row_with<m2mb_lwm2m_exec, m2mb_lwm2m_uri>(M2MB_LWM2M_REQ_EXEC),
    row_with_value<m2mb_lwm2m_set>(M2MB_LWM2M_REQ_SET, kData),
    row_with_value<m2mb_lwm2m_get>(M2MB_LWM2M_REQ_GET, kBuffer),
    rm::operation<with_nothing<m2mb_lwm2m_get_stat>>(M2MB_LWM2M_REQ_GET_STAT),
    rm::operation<sts>(M2MB_LWM2M_REQ_STS,
                       rm::reads(&M2MB_LWM2M_WITH_T<M2MB_LWM2M_STS_REQ_T>::argument)),
    row_at<m2mb_lwm2m_mon, M2MB_LWM2M_MON_REQ_T>(M2MB_LWM2M_REQ_MON),
    row_at<m2mb_lwm2m_newinst, std::uint16_t>(M2MB_LWM2M_REQ_NEWINST),
};

void complain() {
    TRACE(DEBUG,
          "m2mb_lwm2m_dispatcher_req_priv - m2mb_resp == NULL - "
          "M2MB_REQIND_ERROR_INVALID_PARAMETER");
}

constexpr rm::Family m2mb_lwm2m_dispatcher_req_priv = {
    .id = M2MB_FAMILY_LWM2M,
    .operations = kOperations,
    .result = rm::Result::kByte,
    .without_response = complain,
};

}  // namespace

void m2mb_lwm2m_register() { rm::serve<m2mb_lwm2m_dispatcher_req_priv>(); }
