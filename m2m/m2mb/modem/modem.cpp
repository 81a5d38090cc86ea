#include "m2m/m2mb/modem/modem.h"

#include <iterator>

#include "core/memory/heap.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/loc.h"
#include "platform/modem/idl/m2m.h"
#include "platform/modem/idl/nas.h"
#include "platform/modem/idl/pdc.h"
#include "platform/modem/idl/uim.h"
#include "platform/modem/idl/uim_remote.h"
#include "platform/modem/idl/wds.h"
#include "platform/modem/idl/wms.h"

TRACE_SOURCE("m2mb_pcx", TC_PCX);

namespace {

constexpr std::uint32_t kServiceWaitMs = 2000;

struct Kind {
    pcx_service_object service;
    bool is_private = true;
    bool is_shared = true;
    pcx_client_handle shared_client = nullptr;
};
Kind kinds[] = {
    {.service = kWdsService, .is_private = false},
    {.service = kDmsService},
    {.service = kLocService},
    {.service = kWmsService},
    {.service = kNasService, .is_shared = false},
    {.service = kUimRemoteService},
    {.service = kM2mService},
    {.service = kUimService},
    {.service = kDmsService},
    {.service = kDmsService},
    {.service = kPdcService},
};

// The next who asks for it opens another one.
void drop_shared_client(pcx_client_handle client, std::int32_t, void* kind) {
    static_cast<Kind*>(kind)->shared_client = nullptr;
    pcx_client_release(client);
}

constexpr char kSync[] = "m2mb_pcx_send_msg_sync";
constexpr char kAsync[] = "m2mb_pcx_send_msg_async";

void count_request(const char* name, std::uint8_t& in_flight) {
    TRACE(DEBUG, "%s   asynReqInProgress1 = %d ", name, int{in_flight});
    ++in_flight;
}

void trace_sent(const char* name, std::uint8_t in_flight) {
    TRACE(DEBUG, "%s   asynReqInProgress2 = %d ", name, int{in_flight});
}

// Calls `send` and keeps the count.
template <typename Send>
std::int32_t count_in_flight(const char* name, std::uint8_t& in_flight, Send send) {
    count_request(name, in_flight);
    const std::int32_t result = send();
    trace_sent(name, in_flight);
    if (result != kPcxOk) --in_flight;
    return result;
}

}  // namespace

pcx_client_handle m2mb_pcx_client(std::uint32_t kind, pcx_client_ind_cb indication, void* data) {
    if (kind >= std::size(kinds) || !kinds[kind].is_private) return nullptr;
    return m2mb_pcx_init(kinds[kind].service, indication, data);
}

pcx_client_handle m2mb_pcx_shared_client(std::uint32_t kind) {
    if (kind >= std::size(kinds) || !kinds[kind].is_shared) return nullptr;
    pcx_client_handle& shared = kinds[kind].shared_client;
    if (shared != nullptr) return shared;
    const pcx_client_handle client = m2mb_pcx_init(kinds[kind].service, nullptr, nullptr);
    if (shared == nullptr) {
        shared = client;
        pcx_client_register_error_cb(client, drop_shared_client, &kinds[kind]);
    } else if (client != nullptr) {
        m2mb_pcx_deinit(client);  // another task was faster
    }
    return shared;
}

pcx_client_handle m2mb_pcx_init(pcx_service_object service, pcx_client_ind_cb indication,
                                void* data) {
    if (service == nullptr) {
        TRACE(ERROR, "[WDS] m2mb_pcx_init service_obj ERROR \n");
        return nullptr;
    }
    TRACE(DEBUG, "[WDS] m2mb_pcx_init before client init \n");
    pcx_client_handle client = nullptr;
    pcx_client_init_instance(service, kPcxAnyInstance, indication, data, nullptr, kServiceWaitMs,
                             &client);
    return client;
}

int m2mb_pcx_deinit(pcx_client_handle client) {
    const std::int32_t error = pcx_client_release(client);
    if (error == kPcxOk) return 1;
    TRACE(ERROR, "error %d in deinit client\n", int{error});
    return 0;
}

std::int32_t m2mb_pcx_send_msg_async(pcx_client_handle client, std::uint32_t message,
                                     const void* request, std::uint32_t request_size,
                                     void* response, std::uint32_t response_size,
                                     pcx_client_recv_msg_async_cb callback, void* data,
                                     std::uint32_t* transaction, std::uint8_t* in_flight) {
    return count_in_flight(kAsync, *in_flight, [&] {
        return pcx_client_send_msg_async(client, message, request, request_size, response,
                                         response_size, callback, data, transaction);
    });
}

std::int32_t m2mb_pcx_send_msg_sync(pcx_client_handle client, std::uint32_t message,
                                    const void* request, std::uint32_t request_size, void* response,
                                    std::uint32_t response_size, std::uint32_t timeout_ms,
                                    std::uint8_t* in_flight) {
    return count_in_flight(kSync, *in_flight, [&] {
        return pcx_client_send_msg_sync(client, message, request, request_size, response,
                                        response_size, timeout_ms);
    });
}

namespace m2mb {

struct ModemClient::Pending {
    ModemClient* client;
    pcx_client_recv_msg_async_cb answered;
    void* data;
};

bool ModemClient::open_early(M2MB_PCX_KIND kind, pcx_client_ind_cb indication, void* data,
                             Opened opened) {
    if (is_open()) return true;
    if (kind >= std::size(kinds) || !kinds[kind].is_private) return false;
    return client_.open(kinds[kind].service,
                        {.opened = opened, .indication = indication, .data = data}) == kPcxOk;
}

bool ModemClient::open(M2MB_PCX_KIND kind, pcx_client_ind_cb indication, void* data,
                       Opened opened) {
    if (is_open()) return true;
    if (!open_early(kind, indication, data, opened)) return false;
    if (client_.wait_until_up(kServiceWaitMs)) return true;
    TRACE(ERROR, "no service for a client of kind %u", unsigned{kind});
    close();
    return false;
}

void ModemClient::close() { client_.close(); }

void ModemClient::begin_ask() { count_request(kSync, in_flight_); }

std::int32_t ModemClient::end_ask(std::int32_t result) {
    trace_sent(kSync, in_flight_--);
    return result;
}

ModemClient::Pending* ModemClient::begin_send(pcx_client_recv_msg_async_cb answered, void* data) {
    auto* pending = static_cast<Pending*>(heap::malloc(sizeof(Pending)));
    if (pending == nullptr) return nullptr;
    *pending = {this, answered, data};
    count_request(kAsync, in_flight_);
    return pending;
}

std::int32_t ModemClient::end_send(Pending* pending, std::uint8_t count, std::int32_t result) {
    trace_sent(kAsync, count);
    if (result == kPcxOk) return result;
    --pending->client->in_flight_;
    heap::free(pending);
    return result;
}

void ModemClient::on_answer(pcx_client_handle client, std::uint32_t message, void* response,
                            std::uint32_t size, void* pending, std::int32_t error) {
    const Pending request = *heap::Ptr<Pending>(static_cast<Pending*>(pending));
    --request.client->in_flight_;
    request.answered(client, message, response, size, request.data, error);
}

}  // namespace m2mb
