// For services whose handle is a client of the modem and a callback, and whose requests return at
// once. The model is m2m/m2mb/psm/psm.cpp.
//
// What arrives for a handle that was closed calls nobody. A callback may close its own handle, so
// nothing of a handle is used after its callback.
#pragma once

#include <cstdint>

#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/os/owned.h"

namespace m2mb {

template <typename Callback>
struct ModemHandle {
    ModemClient client;
    Callback callback;  // may be null
    void* user_data;
};

// `Handle` is derived from a `ModemHandle`.
template <typename Handle>
class ModemHandles {
  public:
    // `indication` gets the handle as its data, and asks `has` first, as `opened` does (see
    // `ModemClient`), so that it does nothing the first time. A service that is still away is met
    // when it comes. Null: no memory.
    Handle* open(M2MB_PCX_KIND kind, pcx_client_ind_cb indication,
                 decltype(Handle::callback) callback, void* user_data,
                 ModemClient::Opened opened = nullptr) {
        Ptr<Handle> handle = make<Handle>();
        if (handle == nullptr) return nullptr;
        handle->callback = callback;
        handle->user_data = user_data;
        if (!handle->client.open(kind, indication, handle.get(), opened) &&
            !handle->client.open_early(kind, indication, handle.get(), opened)) {
            return nullptr;
        }
        if (const ::Lock lock(open_.mutex); open_.add(handle.get())) return handle.release();
        handle->client.close();
        return nullptr;
    }

    // Waits for a callback that runs in another task. False: it is not open.
    bool close(Handle* handle) {
        return close_if(handle, [](const Handle&) { return true; });
    }

    template <typename MayClose>
    bool close_if(Handle* handle, MayClose may_close) {
        if (!use(handle, [&](Handle& open) { return may_close(open) && open_.remove(handle); })) {
            return false;
        }
        handle->client.close();
        std::destroy_at(handle);
        m2mb_os_free(handle);
        return true;
    }

    bool has(const Handle* handle) {
        const ::Lock lock(open_.mutex);
        return open_.has(handle);
    }

    Handle* newest() {  // of the open ones; null: there is none
        const ::Lock lock(open_.mutex);
        return open_.last();
    }

    // Answers what `work(*handle)` does, which must not wait; false when the handle is not open.
    template <typename Work>
    bool use(Handle* handle, Work work) {
        const ::Lock lock(open_.mutex);
        return open_.has(handle) && work(*handle);
    }

    // As `ModemClient::ask`. Nobody who looks at `in_flight` closes the handle meanwhile.
    template <typename... Arguments>
    [[nodiscard]] std::int32_t ask(Handle* handle, std::uint32_t message,
                                   const Arguments&... arguments) {
        const auto begin = [](Handle& open) {
            if (open.client.is_full()) return false;
            open.client.begin_ask();
            return true;
        };
        if (!use(handle, begin)) return kPcxBadHandle;
        return handle->client.finish_ask(message, arguments...);
    }

    // Asks to be told of something. A modem that is not ready for that, or does not answer, is
    // asked again until it agrees, and `look` asks for what has changed meanwhile, as with `watch`.
    // False: it has refused.
    template <typename Request>
    [[nodiscard]] bool subscribe(Handle* handle, std::uint32_t message, const Request& request,
                                 std::uint32_t timeout_ms, void (*look)(void* handle) = nullptr) {
        pcx_result_resp response{};
        const std::int32_t result = ask(handle, message, request, &response, timeout_ms);
        if (result == kPcxBadHandle || response.result != 0) return false;
        if (result == kPcxOk && is_success(response)) return true;
        return use(handle, [&](const Handle& open) {
            look != nullptr ? open.client.watch(message, request, look, handle)
                            : open.client.insist(message, request);
            return true;
        });
    }

    // `answered(handle, message, response)` gets null for a response that was lost. False: the
    // handle is not open, its count of requests is full, there is no memory, or it was not sent.
    template <typename Response, typename Answered, typename... Request>
    [[nodiscard]] bool send(Handle* handle, Answered answered, std::uint32_t message,
                            const Request&... request) {
        return send_within<Response>(kPcxAnswerMs, handle, answered, message, request...);
    }
    template <typename Response, typename Answered, typename... Request>
    [[nodiscard]] bool send_within(std::uint32_t timeout_ms, Handle* handle, Answered answered,
                                   std::uint32_t message, const Request&... request) {
        using Awaited = Pending<Response, Answered>;
        const ::Lock lock(open_.mutex);
        if (!open_.has(handle) || handle->client.is_full()) return false;
        Ptr<Awaited> pending = make<Awaited>();
        if (pending == nullptr) return false;
        *pending = {this, handle, answered, {}};
        if (handle->client.send_within(timeout_ms, on_answer<Awaited>, pending.get(), message,
                                       request..., &pending->response) != kPcxOk) {
            return false;
        }
        pending.release();
        return true;
    }

  private:
    template <typename Response, typename Answered>
    struct Pending {
        ModemHandles* handles;
        Handle* handle;
        Answered answered;
        Response response;
    };

    template <typename Awaited>
    static void on_answer(pcx_client_handle, std::uint32_t message, void* response, std::uint32_t,
                          void* data, std::int32_t) {
        const Ptr<Awaited> pending(static_cast<Awaited*>(data));
        if (!pending->handles->has(pending->handle)) return;
        pending->answered(*pending->handle, message, response);
    }

    HandleList<Handle> open_;
};

}  // namespace m2mb
