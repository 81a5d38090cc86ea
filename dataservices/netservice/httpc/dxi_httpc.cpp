/*
 * Forwards the firmware's calls to the client's functions and keeps no state of its own. Hosts,
 * URLs, configurations, keys, names and values are checked for null first and answered with
 * `kFailed`, before the session's handle is looked at. The functions behind can therefore take
 * configurations by reference. Other checks, such as those of handles and lengths, are left to
 * them.
 */
#include "dataservices/netservice/httpc/httpc.h"

using client::Source;
using httpc::kFailed;

int dxi_Net_HTTPc_Start() { return httpc_start(); }

int dxi_Net_HTTPc_Stop() { return httpc_stop(); }

// Passes no module, so the default 0 applies and the responses go to the firmware's callback
// directly.
httpc_sess dxi_Net_HTTPc_New_sess(std::uint32_t timeout_ms, ssl_obj_hndl object,
                                  httpc_callback callback, void* argument, std::uint16_t body_size,
                                  std::uint16_t header_size) {
    return httpc_new_sess(timeout_ms, object, callback, argument, body_size, header_size);
}

int dxi_Net_HTTPc_Free_sess(httpc_sess session) { return httpc_free_sess(session); }

// The source tells the client that the configuration comes from the firmware.
int dxi_Net_HTTPc_Configure(httpc_sess session, const httpc_config* config) {
    return config ? httpc_configure(session, *config, Source::kFirmware) : kFailed;
}

int dxi_Net_HTTPc_Configure_SSL(httpc_sess session, const ssl_config* config) {
    return config ? httpc_configure_ssl(session, *config, Source::kFirmware) : kFailed;
}

int dxi_Net_HTTPc_Connect(httpc_sess session, const char* host, std::uint16_t port) {
    return host ? httpc_connect(session, host, port) : kFailed;
}

int dxi_Net_HTTPc_Connect_Address(httpc_sess session, const char* host, std::uint16_t port,
                                  const sock::Address& address) {
    return host ? httpc_connect_address(session, host, port, address) : kFailed;
}

int dxi_Net_HTTPc_Proxy_Connect(httpc_sess session, const char* host, std::uint16_t port,
                                std::uint8_t secure) {
    // Any value but 0 asks for a secure proxy.
    return host ? httpc_proxy_connect(session, host, port, secure != 0) : kFailed;
}

int dxi_Net_HTTPc_Disconnect(httpc_sess session) { return httpc_disconnect(session); }

int dxi_Net_HTTPc_Set_Body(httpc_sess session, const void* data, std::uint32_t length) {
    // A null pointer is accepted with length 0, as an empty body has no data to point to.
    return data || length == 0 ? httpc_set_body(session, data, length) : kFailed;
}

int dxi_Net_HTTPc_Set_Param(httpc_sess session, const char* key, const char* value) {
    return key && value ? httpc_set_param(session, key, value) : kFailed;
}

int dxi_Net_HTTPc_Add_Header_Field(httpc_sess session, const char* name, const char* value) {
    return name && value ? httpc_add_header_field(session, name, value) : kFailed;
}

int dxi_Net_HTTPc_Clear_Header(httpc_sess session) { return httpc_clear_header(session); }

int dxi_Net_HTTPc_Request(httpc_sess session, std::uint8_t command, const char* url) {
    return url ? httpc_request(session, command, url) : kFailed;
}
