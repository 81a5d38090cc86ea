// Services that this processor offers.
//
// The framework only queues what clients send and raises the block's signal; everything else
// happens in the thread that calls `pcx_csi_handle_event`, callbacks included.
#pragma once

#include <cstdint>

#include "core/mproc/pcx/os_params.h"
#include "platform/modem/idl/idl.h"

using pcx_service_handle = struct pcx_service*;
using pcx_connection = struct pcx_service_client*;  // what the framework calls a client
using pcx_request_handle = struct pcx_request*;

// Before a client's first request. `out` gets what the service calls the client from now on. Other
// than 0 refuses it.
using pcx_csi_connect = std::int32_t (*)(pcx_connection client, void* cookie, void** out);
using pcx_csi_disconnect = void (*)(void* connection, void* cookie);
// `request` is the decoded structure, null when the message has none, and valid during the call. 0:
// the request is answered, or will be; any other result gives it up without an answer.
using pcx_csi_process_request = std::int32_t (*)(void* connection, pcx_request_handle handle,
                                                 std::uint32_t message, void* request,
                                                 std::uint32_t size, void* cookie);

struct pcx_csi_options {
    std::uint32_t instance;
};

// `options` may be null: instance 0. The block stays with the service.
std::int32_t pcx_csi_register_with_options(pcx_service_object service, pcx_csi_connect connect,
                                           pcx_csi_disconnect disconnect,
                                           pcx_csi_process_request process, void* cookie,
                                           pcx_os_params* params, const pcx_csi_options* options,
                                           pcx_service_handle* out);

// Works off what is pending. The caller clears its signal bit before.
std::int32_t pcx_csi_handle_event(pcx_service_handle service, pcx_os_params* params);

// A request is answered once; its handle ends with the answer or with its client.
std::int32_t pcx_csi_send_resp(pcx_request_handle request, std::uint32_t message,
                               const void* response, std::uint32_t size);
std::int32_t pcx_csi_send_ind(pcx_connection client, std::uint32_t message, const void* indication,
                              std::uint32_t size);

// ---- What the start-up row `pcx_fw_service` starts

// Services of upper layers hand in their start function, also before the row runs.
void pcx_fw_add_service(void (*start)());
int pcx_fw_service();
