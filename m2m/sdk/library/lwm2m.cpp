#include "m2m/m2mb/lwm2m/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct m2mb_lwm2m_handle : module::Listening<M2MB_LWM2M_CALLBACK> {};

namespace {

using Handle = m2mb_lwm2m_handle;

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request, std::uint16_t size = sizeof(Request)) {
    return module::ask(M2MB_FAMILY_LWM2M, subfunction, request, 0, size).byte;
}

// The response's byte cannot tell -1 from 255.
template <typename Request>
int ask_for_resource(std::uint32_t subfunction, const Request& request,
                     std::uint16_t size = sizeof(Request)) {
    const int result = ask(subfunction, request, size);
    return result == m2mb::kInvalid && request.about.handle != 0 ? M2MB_LWM2M_BAD_ARGUMENT : result;
}

int ask_with_value(std::uint32_t subfunction, Handle* handle, const m2mb_lwm2m_uri* uri,
                   const void* data, std::uint16_t size) {
    return ask_for_resource(subfunction,
                            M2MB_LWM2M_VALUE_T{about(handle), uri, const_cast<void*>(data), size},
                            M2MB_LWM2M_VALUE_SIZE);
}

template <typename Argument>
M2MB_LWM2M_WITH_T<Argument> with(Handle* handle, const Argument* argument) {
    return {about(handle), argument};
}

template <typename Argument>
M2MB_LWM2M_AT_T<Argument> at(Handle* handle, const m2mb_lwm2m_uri* uri, const Argument* argument) {
    return {about(handle), uri, argument};
}

void on_event(std::uint32_t word, const M2MB_RM_IND_T& event) {
    auto* handle = reinterpret_cast<Handle*>(word);
    handle->callback(handle, event.event, event.data_size, event.data, handle->user_data);
}

}  // namespace

int m2mb_lwm2m_init(Handle** out, M2MB_LWM2M_CALLBACK callback, void* user_data) {
    if (out == nullptr || callback == nullptr) return m2mb::kInvalid;
    return module::open_listening(out, callback, user_data, on_event, [](M2MB_REQUEST_T request) {
        return ask(M2MB_LWM2M_REQ_INIT, request);
    });
}
int m2mb_lwm2m_deinit(Handle* handle) {
    return module::close_listening(handle, ask(M2MB_LWM2M_REQ_DEINIT, about(handle)));
}

int m2mb_lwm2m_enable(Handle* handle, const M2MB_LWM2M_ENABLE_REQ_T* request) {
    return ask(M2MB_LWM2M_REQ_ENABLE, with(handle, request));
}
int m2mb_lwm2m_disable(Handle* handle) { return ask(M2MB_LWM2M_REQ_DISABLE, about(handle)); }
int m2mb_lwm2m_ack(Handle* handle, const M2MB_LWM2M_ACK_REQ_T* request) {
    return ask(M2MB_LWM2M_REQ_ACK, with(handle, request));
}
int m2mb_lwm2m_get_stat(Handle* handle) { return ask(M2MB_LWM2M_REQ_GET_STAT, about(handle)); }

int m2mb_lwm2m_read(Handle* handle, const m2mb_lwm2m_uri* uri, void* buffer, std::uint16_t size) {
    return ask_with_value(M2MB_LWM2M_REQ_READ, handle, uri, buffer, size);
}
int m2mb_lwm2m_write(Handle* handle, const m2mb_lwm2m_uri* uri, const void* data,
                     std::uint16_t size) {
    return ask_with_value(M2MB_LWM2M_REQ_WRITE, handle, uri, data, size);
}
int m2mb_lwm2m_exec(Handle* handle, const m2mb_lwm2m_uri* uri) {
    return ask_for_resource(M2MB_LWM2M_REQ_EXEC, with(handle, uri));
}
int m2mb_lwm2m_set(Handle* handle, const m2mb_lwm2m_uri* uri, const void* data,
                   std::uint16_t size) {
    return ask_with_value(M2MB_LWM2M_REQ_SET, handle, uri, data, size);
}
int m2mb_lwm2m_get(Handle* handle, const m2mb_lwm2m_uri* uri, void* buffer, std::uint16_t size) {
    return ask_with_value(M2MB_LWM2M_REQ_GET, handle, uri, buffer, size);
}
int m2mb_lwm2m_mon(Handle* handle, const m2mb_lwm2m_uri* uri, const M2MB_LWM2M_MON_REQ_T* request) {
    return ask_for_resource(M2MB_LWM2M_REQ_MON, at(handle, uri, request));
}
int m2mb_lwm2m_newinst(Handle* handle, const m2mb_lwm2m_uri* uri, const std::uint16_t* agent) {
    return ask_for_resource(M2MB_LWM2M_REQ_NEWINST, at(handle, uri, agent));
}
int m2mb_lwm2m_sts(Handle* handle, const M2MB_LWM2M_STS_REQ_T* request) {
    return ask_for_resource(M2MB_LWM2M_REQ_STS, with(handle, request));
}
