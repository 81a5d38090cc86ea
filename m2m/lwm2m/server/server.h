// An agent and its servers: staying registered with each management server (`registration.cpp`,
// with the requests of `requests.cpp`), and getting such servers from the bootstrap server
// (`bootstrap.cpp`) or from the factory (`factory.cpp`).
//
// The core calls the two steps in each of its passes, in the agent's task. Their state is the
// core's: the server records and the bootstrap status.
#pragma once

#include "m2m/lwm2m/core/core.h"

namespace lwm2m {

// Gives the core these steps. Once, before an agent runs.
void register_server_steps();

// Of all servers together; the later ones count before the earlier, but for `kStatusRegistered`,
// which counts before all.
enum RegistrationStatus : int {
    kStatusNoServer = -1,
    kStatusNotRegistered = 2,
    kStatusRegistering = 3,
    kStatusRegistered = 4,
    kStatusFailed = 5,
};

}  // namespace lwm2m

// ---- Registration

int Lwm2m_UpdateRegistrationState(Lwm2mCoreContext* context);  // always 0
// Servers that are suspended, or repeat an update, do not count.
lwm2m::RegistrationStatus Lwm2m_GetRegistrationStatus(const Lwm2mCoreContext* context);
// Whether one is in any other state than `kNotRegistered`. -1: there is no server.
int Lwm2m_IsAnyServerActive(Lwm2mCoreContext* context, bool* is_active);

// ---- Bootstrap

void Lwm2m_BootstrapProcess(Lwm2mCoreContext* context);
bool Lwm2m_BootstrapFromSmartCard();  // never
bool Lwm2m_BootstrapFromFactory(const Lwm2mCoreContext* context);
void Lwm2m_RegisterBootstrapEndpoint(Lwm2mCoreContext* context);  // "/bs"

// Makes the first free Security instance and loads the agent's files. Without any, that account and
// its server get the record's values. Always 0.
int BootstrapInformation_Apply(Lwm2mCoreContext* context,
                               const lwm2m::BootstrapInformation* information, ListHead* failures);
