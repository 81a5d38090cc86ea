// Clients of services on this processor and others: requests, responses and indications. A service
// is found and its messages are coded through its object (`platform/modem/idl`).
//
// client.h is the short way to ask a service; these are its steps.
//
// All calls answer a `pcx_result`. Callbacks run one after another in a thread of the framework and
// may call anything here, also wait for a response or release their client.
#pragma once

#include <cstdint>

#include "core/mproc/pcx/os_params.h"
#include "platform/modem/idl/idl.h"

int pcx_fw_init();  // start-up row `pcx_fw`

using pcx_client_handle = struct pcx_client*;

inline constexpr std::uint32_t kPcxAnyInstance = 0xFFFF;

struct pcx_service_info {
    std::uint32_t service, instance;
    std::uint32_t node, port;
    std::uint32_t reserved;
};
static_assert(sizeof(pcx_service_info) == 20);

enum pcx_service_event : std::uint32_t { kPcxServiceUp = 0, kPcxServiceDown = 1 };

// `buffer` holds the encoded elements and is valid during the call.
using pcx_client_ind_cb = void (*)(pcx_client_handle client, std::uint32_t message, void* buffer,
                                   std::uint32_t length, void* data);
// The caller owns `response` again. It is null when the answer is lost; `error` tells why.
using pcx_client_recv_msg_async_cb = void (*)(pcx_client_handle client, std::uint32_t message,
                                              void* response, std::uint32_t size, void* data,
                                              std::int32_t error);
using pcx_client_error_cb = void (*)(pcx_client_handle client, std::int32_t error, void* data);
using pcx_client_notify_cb = void (*)(pcx_client_handle notifier, void* data, std::uint32_t event);

// ---- Finding a service

// As many records as `entries` says; it gets how many were filled, `services` how many there are.
// Both may be null when only the number is wanted.
std::int32_t pcx_client_get_service_list(pcx_service_object service, pcx_service_info* list,
                                         std::uint32_t* entries, std::uint32_t* services);
std::int32_t pcx_client_get_any_service(pcx_service_object service, std::uint32_t instance,
                                        pcx_service_info* out);  // -2: there is none

// The block's signal is raised when a server of the service comes, at once when one is there. The
// block stays with the notifier until `pcx_client_release`.
std::int32_t pcx_client_notifier_init(pcx_service_object service, pcx_os_params* params,
                                      pcx_client_handle* out);
// When a server is there already, `callback` runs in the calling thread before this returns.
std::int32_t pcx_client_register_notify_cb(pcx_client_handle notifier,
                                           pcx_client_notify_cb callback, void* data);

// ---- Clients

// `params` may be null and is not kept; nor is `info`.
std::int32_t pcx_client_init(const pcx_service_info* info, pcx_service_object service,
                             pcx_client_ind_cb indication, void* data, pcx_os_params* params,
                             pcx_client_handle* out);
// Waits until the service is there, at most that long (-3).
std::int32_t pcx_client_init_instance(pcx_service_object service, std::uint32_t instance,
                                      pcx_client_ind_cb indication, void* data,
                                      pcx_os_params* params, std::uint32_t timeout_ms,
                                      pcx_client_handle* out);
// Also a notifier. Waits for a callback of the client that runs, except when called from it; after
// that none runs any more. Open requests are lost: their callbacks run here.
std::int32_t pcx_client_release(pcx_client_handle client);

// `callback` runs once, when the server goes; in the calling thread when it has gone already. The
// client is of no more use then: open another one.
std::int32_t pcx_client_register_error_cb(pcx_client_handle client, pcx_client_error_cb callback,
                                          void* data);

// ---- Messages. Sizes are those of the message's structures. 0 and 0xFFFFFFFF ms wait for ever.

std::int32_t pcx_client_send_msg_sync(pcx_client_handle client, std::uint32_t message,
                                      const void* request, std::uint32_t request_size,
                                      void* response, std::uint32_t response_size,
                                      std::uint32_t timeout_ms);
inline constexpr std::uint32_t kPcxAnswerMs = 30'000;
// `response` belongs to the framework until `callback`. `transaction` may be null. An answer that
// comes later than the time-out reaches nobody: what takes long by nature needs a longer one.
std::int32_t pcx_client_send_msg_async(pcx_client_handle client, std::uint32_t message,
                                       const void* request, std::uint32_t request_size,
                                       void* response, std::uint32_t response_size,
                                       pcx_client_recv_msg_async_cb callback, void* data,
                                       std::uint32_t* transaction,
                                       std::uint32_t timeout_ms = kPcxAnswerMs);
std::int32_t pcx_client_message_decode(pcx_client_handle client, std::uint32_t kind,
                                       std::uint32_t message, const void* buffer,
                                       std::uint32_t length, void* structure, std::uint32_t size);
