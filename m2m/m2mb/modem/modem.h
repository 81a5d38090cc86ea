// How the module layer's families reach the modem's services: clients by kind, and requests that
// count how many of them are in flight.
//
//     m2mb::ModemClient dms;
//     dms_model_resp response;
//     if (dms.open(M2MB_PCX_DMS) && dms.ask(kDmsGetModel, &response, 1000) == kPcxOk) ...
#pragma once

#include <cstdint>

#include "core/mproc/pcx/lasting.h"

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

namespace m2mb {

// Two errors come without a result.
template <typename Response>
bool is_success(const Response& response) {
    return response.result == 0 && response.error != kPcxErrorNotAllowedNow &&
           response.error != kPcxErrorNotReady;
}

// A `pcx::LastingClient` with this layer's kinds and log lines, which counts the requests that are
// under way.
class ModemClient {
  public:
    using Opened = void (*)(void* data);

    ModemClient() = default;
    ~ModemClient() { close(); }
    ModemClient(const ModemClient&) = delete;
    ModemClient& operator=(const ModemClient&) = delete;

    // Waits for the service, up to two seconds; false: it is not open. One that is open stays as it
    // is. `opened` gets the data now and after each restart of the service, which has forgotten
    // what it was asked for. It runs as in `pcx::LastingOwner`, and may `insist`.
    [[nodiscard]] bool open(M2MB_PCX_KIND kind, pcx_client_ind_cb indication = nullptr,
                            void* data = nullptr, Opened opened = nullptr);
    // The same without waiting: requests fail until the service is there.
    [[nodiscard]] bool open_early(M2MB_PCX_KIND kind, pcx_client_ind_cb indication = nullptr,
                                  void* data = nullptr, Opened opened = nullptr);
    void close();  // requests that are under way are lost: their callbacks run here

    bool is_open() const { return client_.is_open(); }
    pcx_client_handle handle() const { return client_.handle(); }
    // A request counts until `ask` returns, or until its callback begins.
    std::uint8_t in_flight() const { return in_flight_; }
    bool is_full() const { return in_flight_ == UINT8_MAX; }  // one more could not be counted

    // (message, request if there is one, response, time-out in ms)
    template <typename... Arguments>
    [[nodiscard]] std::int32_t ask(std::uint32_t message, const Arguments&... arguments) {
        begin_ask();
        return finish_ask(message, arguments...);
    }
    // The same in two steps: from the first on the request counts.
    void begin_ask();
    template <typename... Arguments>
    [[nodiscard]] std::int32_t finish_ask(std::uint32_t message, const Arguments&... arguments) {
        return end_ask(client_.ask(message, arguments...));
    }

    // (callback, its data, message, request if there is one, response)
    template <typename... Arguments>
    [[nodiscard]] std::int32_t send(pcx_client_recv_msg_async_cb answered, void* data,
                                    std::uint32_t message, const Arguments&... arguments) {
        return send_within(kPcxAnswerMs, answered, data, message, arguments...);
    }
    template <typename... Arguments>
    [[nodiscard]] std::int32_t send_within(std::uint32_t timeout_ms,
                                           pcx_client_recv_msg_async_cb answered, void* data,
                                           std::uint32_t message, const Arguments&... arguments) {
        Pending* pending = begin_send(answered, data);
        if (pending == nullptr) return kPcxNoMemory;
        const std::uint8_t count = in_flight_;  // the callback may have ended this client by then
        return end_send(
            pending, count,
            client_.send(message, arguments..., on_answer, pending, nullptr, timeout_ms));
    }

    // These three as in `pcx::LastingClient`; such requests are not counted.
    template <typename Response = pcx_result_resp, typename... Arguments>
    void insist(const Arguments&... arguments) const {
        client_.insist<Response>(arguments...);
    }
    template <typename Request>
    void watch(std::uint32_t message, const Request& request, void (*look)(void* data),
               void* data) const {
        client_.watch(message, request, look, data);
    }
    void forget(std::uint32_t message, std::uint32_t key = 0) const {
        client_.forget(message, key);
    }

  private:
    struct Pending;

    std::int32_t end_ask(std::int32_t result);
    Pending* begin_send(pcx_client_recv_msg_async_cb answered, void* data);
    static std::int32_t end_send(Pending* pending, std::uint8_t count, std::int32_t result);
    static void on_answer(pcx_client_handle client, std::uint32_t message, void* response,
                          std::uint32_t size, void* pending, std::int32_t error);

    pcx::LastingClient client_;
    std::uint8_t in_flight_ = 0;
};

}  // namespace m2mb
