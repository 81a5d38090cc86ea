// The APN Connection Profile object (11): an instance stands for one data context. Its name is the
// agent's; all else is the modem's.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

namespace lwm2m {

inline constexpr int kApnProfileObject = 11;
inline constexpr int kMostApnProfiles = 20;

}  // namespace lwm2m

// Its first instances are the contexts that have a profile.
void Brant_ApnConnProfileObject_Define(TarnStaticClient* client);
void Brant_ApnConnProfileObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ApnConnProfileObject_Handler;

// Both answer 0 or `lwm2m::client::kRefused`. An agent without the object has no instances.
// `capacity` is `kMostApnProfiles` at least.
int Brant_ApnConnProfileObject_GetInstances(TarnStaticClient* client, int* out, int capacity,
                                            int* count);
// Calls the handler, which clears the client's scratch record.
int Brant_ApnConnProfileObject_GetEnableStatus(TarnStaticClient* client, int instance, bool* out);
