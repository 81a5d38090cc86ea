// Whether the modem changes its firmware by itself, to suit the operator of the SIM.
#pragma once

#include <cstdint>

struct M2MB_ATP_T;
struct M2MB_AUTOFWSWITCH_T;

// No event is sent.
using M2MB_AUTOFWSWITCH_CALLBACK = void (*)(M2MB_AUTOFWSWITCH_T* handle, std::uint32_t event,
                                            std::uint32_t unused, std::uint32_t length,
                                            std::uint8_t cid);

// 1 or 0; -1 for a null `out`. Waits up to ten seconds for the modem's service.
int m2mb_autofwswitch_init(M2MB_AUTOFWSWITCH_T** out, M2MB_AUTOFWSWITCH_CALLBACK callback,
                           void* user_data);
int m2mb_autofwswitch_deinit(M2MB_AUTOFWSWITCH_T* handle);
int m2mb_autofwswitch_set(M2MB_AUTOFWSWITCH_T* handle, std::uint32_t value);  // 1: the modem has it

// The group of #AUTOFWSWITCH. 0: the command has no way to the modem, or is not there.
int app_init_AUTOFWSWITCH(M2MB_ATP_T* parser);
