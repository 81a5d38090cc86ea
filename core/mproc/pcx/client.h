// A client of a service, for callers that need not make the steps of pcx.h one by one. Sizes follow
// from the structures, and the client is released with its owner.
//
//     pcx::Client dms;
//     if (dms.open(kDmsService, 10'000) != kPcxOk) return false;
//     dms_model_resp model;
//     return dms.ask(kDmsGetModel, &model, 1'000) == kPcxOk && model.result == 0;
//
// Calls answer a `pcx_result`, and behave as those of pcx.h that they make. A client that lasts as
// long as the firmware is made with `new`: nothing can be released once the kernel has stopped.
#pragma once

#include <cstdint>
#include <utility>

#include "core/mproc/pcx/pcx.h"

namespace pcx {

template <typename T>
concept Structure = requires {
    T::pcx_fields();
};

class Client {
  public:
    Client() = default;
    explicit Client(pcx_client_handle handle) : handle_(handle) {}  // takes it over
    Client(Client&& other) : handle_(other.give_up()) {}
    Client& operator=(Client other) {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Client() { close(); }

    // Waits that long for the service. A client that was open is closed first.
    [[nodiscard]] std::int32_t open(pcx_service_object service, std::uint32_t timeout_ms,
                                    pcx_client_ind_cb indication = nullptr, void* data = nullptr,
                                    std::uint32_t instance = kPcxAnyInstance) {
        close();
        return pcx_client_init_instance(service, instance, indication, data, nullptr, timeout_ms,
                                        &handle_);
    }
    void close() {
        if (is_open()) pcx_client_release(give_up());
    }

    bool is_open() const { return handle_ != nullptr; }
    pcx_client_handle handle() const { return handle_; }
    pcx_client_handle give_up() { return std::exchange(handle_, nullptr); }

    template <Structure Request, Structure Response>
    [[nodiscard]] std::int32_t ask(std::uint32_t message, const Request& request,
                                   Response* response, std::uint32_t timeout_ms) const {
        return pcx_client_send_msg_sync(handle_, message, &request, sizeof request, response,
                                        sizeof *response, timeout_ms);
    }
    template <Structure Response>
    [[nodiscard]] std::int32_t ask(std::uint32_t message, Response* response,
                                   std::uint32_t timeout_ms) const {
        return pcx_client_send_msg_sync(handle_, message, nullptr, 0, response, sizeof *response,
                                        timeout_ms);
    }

    // Returns at once. `response` belongs to the framework until `answered` runs.
    template <Structure Request, Structure Response>
    [[nodiscard]] std::int32_t send(std::uint32_t message, const Request& request,
                                    Response* response, pcx_client_recv_msg_async_cb answered,
                                    void* data, std::uint32_t* transaction = nullptr,
                                    std::uint32_t timeout_ms = kPcxAnswerMs) const {
        return pcx_client_send_msg_async(handle_, message, &request, sizeof request, response,
                                         sizeof *response, answered, data, transaction, timeout_ms);
    }
    template <Structure Response>
    [[nodiscard]] std::int32_t send(std::uint32_t message, Response* response,
                                    pcx_client_recv_msg_async_cb answered, void* data,
                                    std::uint32_t* transaction = nullptr,
                                    std::uint32_t timeout_ms = kPcxAnswerMs) const {
        return pcx_client_send_msg_async(handle_, message, nullptr, 0, response, sizeof *response,
                                         answered, data, transaction, timeout_ms);
    }

  private:
    pcx_client_handle handle_ = nullptr;
};

// What a `pcx_client_ind_cb` was given.
template <Structure Indication>
[[nodiscard]] std::int32_t decode(pcx_client_handle client, std::uint32_t message,
                                  const void* buffer, std::uint32_t length, Indication* out) {
    return pcx_client_message_decode(client, kPcxIndication, message, buffer, length, out,
                                     sizeof *out);
}

}  // namespace pcx
