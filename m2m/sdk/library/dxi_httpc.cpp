// The HTTP client.
#include "dataservices/netservice/httpc/dxi_httpc.h"

#include "m2m/sdk/library/module.h"

using module::request;

namespace {

// Without a pool, or without room in it, the last state comes without a record.
void dispatch_response(httpc_callback callback, void* argument, int state,
                       const httpc_response* response) {
    const httpc_response none{};
    callback(argument, state, response != nullptr ? response : &none);
}

}  // namespace

int dxi_Net_HTTPc_Start() { return request(kDxiHttpStart); }

int dxi_Net_HTTPc_Stop() { return request(kDxiHttpStop); }

httpc_sess dxi_Net_HTTPc_New_sess(std::uint32_t timeout_ms, ssl_obj_hndl object,
                                  httpc_callback callback, void* argument, std::uint16_t body_size,
                                  std::uint16_t header_size) {
    const int result = request(kDxiHttpNewSession, timeout_ms, object, callback, argument,
                               body_size, header_size, dispatch_response);
    return result != httpc::kFailed ? result : 0;
}

int dxi_Net_HTTPc_Free_sess(httpc_sess session) { return request(kDxiHttpFreeSession, session); }

int dxi_Net_HTTPc_Configure(httpc_sess session, const httpc_config* config) {
    return request(kDxiHttpConfigure, session, config);
}

int dxi_Net_HTTPc_Configure_SSL(httpc_sess session, const ssl_config* config) {
    return request(kDxiHttpConfigureSsl, session, config);
}

int dxi_Net_HTTPc_Connect(httpc_sess session, const char* host, std::uint16_t port) {
    return request(kDxiHttpConnect, session, host, port);
}

int dxi_Net_HTTPc_Proxy_Connect(httpc_sess session, const char* host, std::uint16_t port,
                                std::uint8_t secure) {
    return request(kDxiHttpProxyConnect, session, host, port, secure);
}

int dxi_Net_HTTPc_Disconnect(httpc_sess session) { return request(kDxiHttpDisconnect, session); }

int dxi_Net_HTTPc_Set_Body(httpc_sess session, const void* data, std::uint32_t length) {
    return request(kDxiHttpSetBody, session, data, length);
}

int dxi_Net_HTTPc_Set_Param(httpc_sess session, const char* key, const char* value) {
    return request(kDxiHttpSetParam, session, key, value);
}

int dxi_Net_HTTPc_Add_Header_Field(httpc_sess session, const char* name, const char* value) {
    return request(kDxiHttpAddHeaderField, session, name, value);
}

int dxi_Net_HTTPc_Clear_Header(httpc_sess session) { return request(kDxiHttpClearHeader, session); }

int dxi_Net_HTTPc_Request(httpc_sess session, std::uint8_t command, const char* url) {
    return request(kDxiHttpRequest, session, command, url);
}
