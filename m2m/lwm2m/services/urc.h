// The calling agent's unsolicited lines to the host, which go out while they are switched on. 0
// means that the line was handed on, whether or not it went out.
#pragma once

int brant_lwm2m_utils_urc(const char* text);  // LWM2M-BRN:"TEXT"
// LWM2M-BRN:"TEXT",SSID=101,"coap://host"
int brant_lwm2m_utils_urc_srv(const char* text, int short_server_id);
