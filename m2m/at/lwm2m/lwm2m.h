// The host's commands for the LwM2M agent. Each asks the agent once or twice and waits for it.
//
//     lwm2m.cpp       the group, and the lines that nobody asked for
//     link.cpp        one request and its answer
//     session.cpp     #LWM2MENA, #LWM2MACK, #LWM2MSTAT, #LWM2MSTS, #LWM2MMON, #LWM2MNEWINST
//     resources.cpp   #LWM2MR, #LWM2MW, #LWM2ME, #LWM2MSET, #LWM2MGET
//     modem.cpp       the two commands that the modem parses and hands over
#pragma once

#include "m2m/m2mb/atp/atp.h"

void app_init_atlwm2m(M2MB_ATP_T* parser);  // once, at start

enum atlwm2m_indication : int {
    ATLWM2M_RING = 1,  // #LWM2MRING: "TEXT"
    ATLWM2M_END = 2,   // #LWM2MEND: TEXT
    ATLWM2M_INFO = 4,  // #LWM2MINFO: "GEN",TEXT
};
// To every instance. 1, or 0 when the parser refuses it; -1 for a text that is null or has 64
// characters and more; 255 for another code.
int atlwm2m_send_broadcast_ind(int code, const char* text);
