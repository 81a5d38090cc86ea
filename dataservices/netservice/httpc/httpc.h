// The HTTP client. Its users find the calls in dxi_httpc.h, which also says what these do.
//
// The way through this folder: requests.cpp checks what a module asks; sessions.cpp keeps the
// client and its sessions; connect.cpp connects them; request.cpp prepares and sends. The task of
// responses.cpp reads what comes back, parser.cpp cuts it into pieces, and these go to the
// callback.
#pragma once

#include "core/kernel/dxi/dxi.h"
#include "dataservices/netservice/client/client.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"

int httpc_init();  // for `net::hooks`
int httpc_start();
int httpc_stop();

// `module` is the one whose pool gets the responses; 0 for the firmware.
httpc_sess httpc_new_sess(std::uint32_t timeout_ms, ssl_obj_hndl object, httpc_callback callback,
                          void* argument, std::uint16_t body_size, std::uint16_t header_size,
                          std::uint32_t module = 0);
int httpc_free_sess(httpc_sess handle);
int httpc_configure(httpc_sess handle, const httpc_config& config, client::Source source);
int httpc_configure_ssl(httpc_sess handle, const ssl_config& config, client::Source source);

int httpc_connect(httpc_sess handle, const char* host, std::uint16_t port);
int httpc_connect_address(httpc_sess handle, const char* host, std::uint16_t port,
                          const sock::Address& address);
int httpc_proxy_connect(httpc_sess handle, const char* host, std::uint16_t port, bool secure);
int httpc_disconnect(httpc_sess handle);

int httpc_set_body(httpc_sess handle, const void* data, std::uint32_t length);
int httpc_set_param(httpc_sess handle, const char* key, const char* value);
int httpc_add_header_field(httpc_sess handle, const char* name, const char* value);
int httpc_clear_header(httpc_sess handle);
int httpc_request(httpc_sess handle, std::uint8_t command, const char* url);

extern const kron_dxi_handler httpc_dxi_dispatch;
