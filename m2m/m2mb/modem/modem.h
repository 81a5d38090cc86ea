// How the module layer's families reach the modem's services: clients by kind, and requests that
// count how many of them are in flight.
//
//     static pcx_client_handle client = m2mb_pcx_client(M2MB_PCX_DMS, nullptr, nullptr);
//     std::uint8_t in_flight = 0;
//     dms_model_resp response;
//     if (m2mb_pcx_send_msg_sync(client, 34, nullptr, 0, &response, sizeof response, 1000,
//                                &in_flight) == 0) {
//         ... use the response
//         --in_flight;
//     }
#pragma once

#include <cstdint>

#include "core/mproc/pcx/pcx.h"

enum M2MB_PCX_KIND : std::uint32_t {
    M2MB_PCX_WDS = 0,  // wireless data; shared client only
    M2MB_PCX_DMS = 1,  // device management
    M2MB_PCX_LOC = 2,
    M2MB_PCX_WMS = 3,
    M2MB_PCX_NAS = 4,  // network access; private clients only
    M2MB_PCX_UIM_REMOTE = 5,
    M2MB_PCX_M2M = 6,  // the module maker's AT service
    M2MB_PCX_UIM = 7,
    M2MB_PCX_DMS_8 = 8,
    M2MB_PCX_DMS_9 = 9,
    M2MB_PCX_PDC = 10,  // persistent device configuration
};

// Opening waits for the service, up to two seconds. Null: there is no such client.
pcx_client_handle m2mb_pcx_client(std::uint32_t kind, pcx_client_ind_cb indication, void* data);
// One for everybody, without indications. It ends with its service: ask for it each time.
pcx_client_handle m2mb_pcx_shared_client(std::uint32_t kind);
pcx_client_handle m2mb_pcx_init(pcx_service_object service, pcx_client_ind_cb indication,
                                void* data);
int m2mb_pcx_deinit(pcx_client_handle client);  // 1: released, 0: failed

// As the calls of pcx.h, and with their results. `in_flight` is the caller's: a request that was
// sent counts until the caller, who has used the response, takes it off.
std::int32_t m2mb_pcx_send_msg_async(pcx_client_handle client, std::uint32_t message,
                                     const void* request, std::uint32_t request_size,
                                     void* response, std::uint32_t response_size,
                                     pcx_client_recv_msg_async_cb callback, void* data,
                                     std::uint32_t* transaction, std::uint8_t* in_flight);
std::int32_t m2mb_pcx_send_msg_sync(pcx_client_handle client, std::uint32_t message,
                                    const void* request, std::uint32_t request_size, void* response,
                                    std::uint32_t response_size, std::uint32_t timeout_ms,
                                    std::uint8_t* in_flight);
