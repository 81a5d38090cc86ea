// The modem as a client of a service that the firmware offers.
//
//     modem::Caller files(kFsService);
//     fs_command_req command{.command = "soft-reset profile_00"};
//     files.request<pcx_result_resp>(kFsCommand, command, [](const auto* answer) {
//         log_line("reset %s", answer != nullptr && answer->result == 0 ? "done" : "failed");
//     });
//
// `answered` runs once, in interrupt context, with null when there is no answer: the firmware does
// not offer the service, takes it back, or answers with what does not fit the description.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <vector>

#include "platform/modem/idl/service.h"
#include "platform/modem/node/node.h"

namespace modem {

class Caller : private Port {
  public:
    explicit Caller(pcx_service_object service, std::uint32_t instance = 0)
        : service_(service), server_{pcx_idl_service_id(service), instance} {}

    bool offered() const { return find_server(server_).has_value(); }

    template <class Response, class Request>
    void request(std::uint16_t message, const Request& in,
                 std::function<void(const Response*)> answered) {
        send(message, &in, sizeof in, decoder(message, std::move(answered)));
    }
    template <class Response>
    void request(std::uint16_t message, std::function<void(const Response*)> answered) {
        send(message, nullptr, 0, decoder(message, std::move(answered)));
    }
    // Elements as they are given; `answered` gets those of the response, or nothing.
    using RawAnswer = std::function<void(const std::span<const std::uint8_t>* elements)>;
    void request_raw(std::uint16_t message, std::span<const std::uint8_t> elements,
                     RawAnswer answered);

    // Elements of an indication.
    std::function<void(std::uint16_t message, std::span<const std::uint8_t> elements)> indicated;

  private:
    struct Open {
        std::uint16_t message;
        ipc::Address server;
        RawAnswer answered;
    };

    template <class Response>
    RawAnswer decoder(std::uint16_t message, std::function<void(const Response*)> answered) {
        return [this, message,
                answered = std::move(answered)](const std::span<const std::uint8_t>* elements) {
            Response response;
            const bool fits =
                elements != nullptr &&
                pcx_idl_message_decode(service_, kPcxResponse, message, elements->data(),
                                       elements->size(), &response, sizeof response) == kPcxOk;
            answered(fits ? &response : nullptr);
        };
    }

    void send(std::uint16_t message, const void* structure, std::uint32_t size, RawAnswer answered);
    void received(ipc::Address from, std::span<const std::uint8_t> message) override;
    void closed(ipc::Address address) override { lose(address); }
    void server_down(ipc::Server, ipc::Address address) override { lose(address); }
    void lose(ipc::Address address);

    const pcx_service_object service_;
    const ipc::Server server_;
    std::map<std::uint16_t, Open> open_;  // by transaction
    std::uint16_t last_transaction_ = 0;
};

}  // namespace modem
