// The client of a service for as long as its owner wants one. It opens when the service is there,
// however late, and again after each restart. What the service must know is said once, and repeated
// until it has agreed.
//
//     pcx::LastingClient& nas = *new pcx::LastingClient;  // see client.h
//
//     void look(void*) {
//         nas.insist<nas_system_info_resp>(kNasGetSystemInfo, [](void*, const auto& now) {
//             take(now);
//             return true;
//         });
//     }
//     void renew(void*) {  // the service is new: it knows nothing
//         nas.watch(kNasRegisterIndications, nas_indication_register_req{1, 1}, look);
//     }
//     nas.open(kNasService, {.opened = renew, .indication = on_indication});
//
// The handle stays the same, so that others may ask and send meanwhile: they get `kPcxNoServer`
// while the service is away.
#pragma once

#include <type_traits>

#include "core/mproc/pcx/client.h"
#include "platform/modem/idl/service.h"

namespace pcx {

// All may be null. `opened` and `gone` run in turn, in one thread for all lasting clients, without
// locks of the framework. They may take short locks of their owner, but never wait for a service:
// that would delay everybody's renewal. Each may close the client.
struct LastingOwner {
    void (*opened)(void* data) = nullptr;
    void (*gone)(void* data) = nullptr;
    pcx_client_ind_cb indication = nullptr;
    void* data = nullptr;
    std::uint32_t instance = kPcxAnyInstance;
};

// A request that is repeated, as the framework keeps it.
struct Insistence {
    std::uint32_t message, key;
    const void* request;
    std::uint32_t request_size, response_size;
    // In the thread of the callbacks, with the decoded response. False: ask again.
    bool (*take)(void (*answered)(), void* data, const void* response);
    void (*answered)();
    bool lasts = false;    // it is repeated after each restart, too
    bool is_told = false;  // to the service that is there now
};

// Whether asking again may help: the service is busy or not ready, say.
bool is_refused_for_now(std::uint32_t result, std::uint32_t error);

class LastingClient : private Client {
  public:
    // Returns at once; `opened` follows when the service is there. A client that is open is closed
    // first. Fails only without memory or service object.
    [[nodiscard]] std::int32_t open(pcx_service_object service, const LastingOwner& owner);
    // Nothing of the owner runs after this, and requests under way are lost: their callbacks run
    // here. Waits for a callback that runs in another thread, so the caller holds no lock that the
    // callbacks take. May be called at every moment, also from a callback.
    using Client::close;

    bool is_up() const;  // the service is there
    // False: not in time, or closed meanwhile.
    bool wait_until_up(std::uint32_t timeout_ms) const;

    using Client::ask;
    using Client::handle;
    using Client::is_open;  // wanted, that is: between `open` and `close`
    using Client::send;

    // Asks as soon as the service is there, and again after a pause that grows to 30 s when it does
    // not answer or is not ready. It ends when the service agrees or refuses for good, with the
    // next `insist` of the same message and key, or with `forget`.
    //
    // `answered` gets the owner's data and that last response in the thread of the callbacks; when
    // it answers false, the service is asked again.
    template <Structure Response>
    using Answered = bool (*)(void* data, const Response& response);

    template <Structure Response = pcx_result_resp, Structure Request>
    void insist(std::uint32_t message, const Request& request,
                std::type_identity_t<Answered<Response>> answered = nullptr,
                std::uint32_t key = 0) const {
        keep({message, key, &request, sizeof request, sizeof(Response), take<Response>,
              reinterpret_cast<void (*)()>(answered)});
    }
    template <Structure Response>
    void insist(std::uint32_t message, Answered<Response> answered, std::uint32_t key = 0) const {
        keep({message, key, nullptr, 0, sizeof(Response), take<Response>,
              reinterpret_cast<void (*)()>(answered)});
    }
    // Insists on being told of changes. Those from before are in no report, so `look`, which gets
    // the owner's data, asks for them: now, as the service may refuse the reports for long, and
    // again when it has agreed.
    template <Structure Request>
    void watch(std::uint32_t message, const Request& request, void (*look)(void* data),
               void* data = nullptr) const {
        keep({message, 0, &request, sizeof request, sizeof(pcx_result_resp), take_agreement,
              reinterpret_cast<void (*)()>(look)});
        look(data);
    }
    // Insists after each restart of the service, and also now unless it `is_told`.
    template <Structure Request>
    void remember(std::uint32_t message, const Request& request, std::uint32_t key,
                  bool is_told) const {
        keep({message, key, &request, sizeof request, sizeof(pcx_result_resp),
              take<pcx_result_resp>, nullptr, true, is_told});
    }
    void forget(std::uint32_t message, std::uint32_t key = 0) const;
    bool insists(std::uint32_t message, std::uint32_t key = 0) const;  // it has not ended yet

  private:
    template <Structure Response>
    static bool take(void (*answered)(), void* data, const void* response) {
        const auto& typed = *static_cast<const Response*>(response);
        if constexpr (requires { typed.result, typed.error; }) {
            if (is_refused_for_now(typed.result, typed.error)) return false;
        }
        return answered == nullptr || reinterpret_cast<Answered<Response>>(answered)(data, typed);
    }
    static bool take_agreement(void (*look)(), void* data, const void* response) {
        if (!take<pcx_result_resp>(nullptr, data, response)) return false;
        reinterpret_cast<void (*)(void*)>(look)(data);
        return true;
    }
    void keep(const Insistence& insistence) const;
};

}  // namespace pcx
