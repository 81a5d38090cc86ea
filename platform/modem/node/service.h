// A service that the modem offers. Its messages are described once, for both sides, in
// `platform/modem/idl`; how to write a description stands in `idl/service.h`.
//
//     class DeviceManagement : public modem::Service {
//       public:
//         DeviceManagement() : Service(kDmsService) {
//             on(kDmsGetModel, [](dms_model_resp& out) { put_text(out.model, "one"); });
//             on(kDmsSetOperatingMode, [this](const dms_set_operating_mode_req& in) {
//                 if (in.mode > kDmsPersistentLowPower) return kPcxErrorBadArgument;
//                 indicate(kDmsEventReport, dms_event_report_ind{1, in.mode});
//                 return kPcxErrorNone;
//             });
//             on(kDmsEventReport, [](modem::Client& client, const dms_event_report_req& in) {
//                 client.want(kDmsEventReport, in.operating_mode != 0);
//             });
//         }
//         ...
//     };
//     DeviceManagement service;
//     service.up();
//
// A request that is not described, or has no handler, is answered with error 94; one that does not
// fit its description with error 1.
//
// A response leaves before anything that its handler caused, also in other services. A service's
// next message leaves when no thread of the firmware is ready, or one kernel tick after the last:
// a client that keeps only its latest indication has had its turn by then. Everything runs in
// interrupt context, as the work of another processor: a handler never waits.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <type_traits>
#include <vector>

#include "platform/modem/idl/service.h"
#include "platform/modem/node/node.h"
#include "platform/modem/node/timer.h"

namespace modem {

using Bytes = std::vector<std::uint8_t>;

// Who sends requests to a service. As a rule a client of the firmware, which the service makes
// itself; another way in (a USB host's control channel) derives its own and hands it to `attach`.
class Client {
  public:
    virtual ~Client() = default;

    // Which indications `Service::indicate` sends to it: none at first.
    void want(std::uint16_t indication, bool wanted = true);
    bool wants(std::uint16_t indication) const { return wanted_.contains(indication); }

    // Its number never comes again: what a service keeps for a client is best kept under it.
    std::uint32_t number() const { return number_; }

  protected:
    // A whole message to this client: header and elements.
    virtual void deliver(std::span<const std::uint8_t> message) = 0;

  private:
    friend class Service;

    std::uint32_t number_ = 0;
    std::set<std::uint16_t> wanted_;
};

// What a test or a script does to the next answer to a message.
struct Mishap {
    enum Kind { kLost, kRefused, kLate } kind;
    std::uint32_t value = 0;  // kRefused: the error; kLate: milliseconds
};

class Service {
  public:
    // Of messages that wait to leave. Beyond that the oldest indication is lost.
    static constexpr std::size_t kMostWaiting = 1024;

    explicit Service(pcx_service_object object, std::uint32_t instance = 0);
    virtual ~Service();
    Service(const Service&) = delete;
    Service& operator=(const Service&) = delete;

    std::uint32_t id() const { return server_.service; }
    std::uint32_t instance() const { return server_.instance; }

    // Announced to, or withdrawn from, the firmware. Going down forgets the clients.
    void up();
    void down();
    bool is_up() const;

    void next_answer(std::uint16_t message, Mishap mishap) { mishaps_[message] = mishap; }
    // An indication to every client, its elements as they are given.
    void indicate_raw(std::uint16_t message, std::span<const std::uint8_t> elements);

    // ---- Clients that do not come through the message router. The caller keeps `client` until
    // `detach`.
    void attach(Client& client);
    void detach(Client& client);
    void request(Client& client, std::span<const std::uint8_t> message);

  protected:
    // `handler` takes any of these, in any order: `Client&`, the request's structure as a constant
    // reference, the response's structure as a reference (clear, result 0). It returns nothing, or
    // a `pcx_service_error`: other than 0 makes the response a failure with this error, in which
    // only the optional elements are sent. A type that is not the described one ends the program
    // when the service is made.
    template <class Handler>
    void on(std::uint16_t message, Handler handler) {
        bind(message, std::function{std::move(handler)});
    }

    // To every client that wants `message`.
    template <class Structure>
    void indicate(std::uint16_t message, const Structure& indication) {
        check(kPcxIndication, message, pcx_idl::kFields<Structure>);
        const Bytes bytes = encode({.kind = kPcxIndication, .message = message}, &indication);
        for (auto& [number, client] : clients_) {
            if (client->wants(message)) post(number, bytes);
        }
    }
    // To this one, whether it wants it or not.
    template <class Structure>
    void indicate(const Client& client, std::uint16_t message, const Structure& indication) {
        check(kPcxIndication, message, pcx_idl::kFields<Structure>);
        post(client.number(), encode({.kind = kPcxIndication, .message = message}, &indication));
    }

    // Takes back the answer to a request, with all that it caused; nothing when it has left.
    std::optional<Bytes> take_back(const Client& client, std::uint16_t message,
                                   std::uint16_t transaction);

    const std::map<std::uint32_t, Client*>& clients() const { return clients_; }  // by number
    // The client has gone, or the service goes down.
    virtual void client_gone(Client&) {}

  private:
    class Entrance;  // the service's port at the message router

    struct Outgoing {
        Service* service;
        std::uint32_t client;
        Bytes message;
        std::uint64_t due;             // not before
        std::vector<Outgoing> caused;  // leave after this one
    };
    using Answer = std::function<pcx_service_error(Client&, const void* request, void* response)>;

    template <class Result, class... Arguments>
    void bind(std::uint16_t message, std::function<Result(Arguments...)> handler) {
        (check_argument<Arguments>(message), ...);
        answers_[message] = [handler = std::move(handler)](Client& client, const void* request,
                                                           void* response) {
            if constexpr (std::is_void_v<Result>) {
                handler(argument<Arguments>(client, request, response)...);
                return kPcxErrorNone;
            } else {
                return handler(argument<Arguments>(client, request, response)...);
            }
        };
    }

    template <class Argument>
    static Argument argument(Client& client, const void* request, void* response) {
        using Structure = std::remove_reference_t<Argument>;
        if constexpr (std::is_same_v<Argument, Client&>) {
            return client;
        } else if constexpr (std::is_const_v<Structure>) {
            return *static_cast<Structure*>(request);
        } else {
            return *static_cast<Structure*>(response);
        }
    }

    template <class Argument>
    void check_argument(std::uint16_t message) const {
        using Structure = std::remove_reference_t<Argument>;
        static_assert(std::is_lvalue_reference_v<Argument>, "take the structures by reference");
        if constexpr (!std::is_same_v<Argument, Client&>) {
            check(std::is_const_v<Structure> ? kPcxRequest : kPcxResponse, message,
                  pcx_idl::kFields<std::remove_const_t<Structure>>);
        }
    }

    void check(pcx_message_kind kind, std::uint16_t message,
               std::span<const pcx_idl::Field> fields) const;
    Bytes encode(pcx_header header, const void* structure) const;
    Bytes answer(Client& client, const pcx_header& header, bool whole, ByteReader& elements);
    static Bytes refusal(const pcx_header& request, std::uint32_t error);

    void post(std::uint32_t client, Bytes message);
    void queue(Outgoing outgoing);
    bool make_room();
    void send_due();

    static std::vector<Outgoing>* caused_;  // while a handler runs: what waits for its response

    const pcx_service_object object_;
    const ipc::Server server_;
    std::map<std::uint16_t, Answer> answers_;
    std::map<std::uint16_t, Mishap> mishaps_;
    std::map<std::uint32_t, Client*> clients_;
    std::deque<Outgoing> outgoing_;
    bool overflows_ = false;
    Timer gap_;        // behind the last message
    Timer departure_;  // of an answer that is late
    std::unique_ptr<Entrance> entrance_;
};

// Null when the modem has no such service; it need not be up.
Service* find_service(std::uint32_t id, std::uint32_t instance = 0);

}  // namespace modem
