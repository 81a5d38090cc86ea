// What the six clients have in common. Their state is changed without a lock, between two waits.
#pragma once

#include <new>
#include <string_view>
#include <type_traits>

#include "core/memory/heap.h"
#include "core/mproc/pcx/lasting.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/iot_app/pcx/clients.h"

namespace iotapp {

// Questions are also asked for a server, while all other users of its client wait.
inline constexpr std::uint32_t kQuestionMs = 2000, kChangeMs = 10'000;

extern iotapp_network network;

struct NoRequest {};

// A response in the heap: some are larger than the caller's stack.
template <class Response>
class Answer {
  public:
    explicit operator bool() const { return status == kPcxOk && response->result == 0; }
    const Response* operator->() const { return response.get(); }
    const Response& operator*() const { return *response; }
    // 0, the modem's error, or -1 when it has not answered.
    int error() const {
        return *this ? 0 : status == kPcxOk ? static_cast<int>(response->error) : -1;
    }
    int outcome() const { return *this ? 0 : -1; }

    heap::Ptr<Response> response{static_cast<Response*>(heap::calloc(1, sizeof(Response)))};
    std::int32_t status = kPcxNoMemory;
};

// One client, open while it has users.
class Service {
  public:
    // `opened` runs each time that the modem's service has come, and may only `insist`: see
    // `pcx::LastingOwner`.
    constexpr Service(const char* name, const char* source, pcx_client_ind_cb indication,
                      void (*opened)(void*) = nullptr)
        : name_(name), source_(source), indication_(indication), opened_(opened) {}
    ~Service() {}  // leaves the client alone: the kernel has stopped by then

    // The first user waits for the service, up to ten seconds. -1: it is not there yet.
    int acquire(pcx_service_object service, const char* caller = __builtin_FUNCTION());
    void release();
    void close();  // whoever uses it
    // Its users hear when it is back.
    bool is_away() const { return client_.is_open() && !client_.is_up(); }
    pcx_client_handle handle() const { return client_.is_up() ? client_.handle() : nullptr; }

    template <class Response = pcx_result_resp, class Request = NoRequest>
    Answer<Response> ask(std::uint32_t message, const Request& request = {},
                         const char* caller = __builtin_FUNCTION()) const {
        return ask_within<Response>(kQuestionMs, message, request, caller);
    }
    // For what the modem may take longer to do.
    template <class Response = pcx_result_resp, class Request>
    Answer<Response> change(std::uint32_t message, const Request& request,
                            const char* caller = __builtin_FUNCTION()) const {
        return ask_within<Response>(kChangeMs, message, request, caller);
    }
    template <class... Arguments>  // as `pcx::Client::send`
    [[nodiscard]] std::int32_t send(std::uint32_t message, const Arguments&... arguments) const {
        return client_.send(message, arguments...);
    }
    template <class Response = pcx_result_resp, class... Arguments>
    void insist(const Arguments&... arguments) const {
        client_.insist<Response>(arguments...);
    }
    template <class Request>
    void watch(std::uint32_t message, const Request& request, void (*look)(void*)) const {
        client_.watch(message, request, look);
    }

  private:
    template <class Response, class Request>
    Answer<Response> ask_within(std::uint32_t timeout_ms, std::uint32_t message,
                                const Request& request, const char* caller) const {
        Answer<Response> answer;
        timeout_ms = iotapp_modem_wait_ms(timeout_ms);
        if (answer.response == nullptr) {
            log_no_memory();
            return answer;
        }
        if constexpr (std::is_same_v<Request, NoRequest>) {
            answer.status = client_.ask(message, answer.response.get(), timeout_ms);
        } else {
            answer.status = client_.ask(message, request, answer.response.get(), timeout_ms);
        }
        if (answer.status != kPcxOk) log_not_sent(answer.status, caller);
        return answer;
    }
    void log_no_memory() const;
    void log_not_sent(std::int32_t status, const char* caller) const;

    const char* const name_;
    const char* const source_;  // of its log lines
    const pcx_client_ind_cb indication_;
    void (*const opened_)(void*);
    union {
        pcx::LastingClient client_{};
    };
    unsigned users_ = 0;
};

// Null when it cannot be decoded.
template <class Indication>
heap::Ptr<Indication> decode(pcx_client_handle client, std::uint32_t message, const void* buffer,
                             std::uint32_t length) {
    heap::Ptr<Indication> decoded(static_cast<Indication*>(heap::malloc(sizeof(Indication))));
    if (decoded && pcx::decode(client, message, buffer, length, decoded.get()) != kPcxOk) {
        decoded.reset();
    }
    return decoded;
}

char* new_text(std::string_view text);  // null without memory

// Sets an optional text of a request; false when it is null or too long.
template <std::size_t Size>
bool put_text(std::uint8_t& present, char (&to)[Size], const char* text) {
    if (text == nullptr || std::string_view(text).size() >= Size) return false;
    to[std::string_view(text).copy(to, Size)] = '\0';
    present = 1;
    return true;
}

inline bool is(const char* name, std::string_view wanted) {
    return name != nullptr && name == wanted;
}

// ---- To the listeners

[[gnu::format(printf, 2, 3)]] void notify_text(device_info_id id, const char* format, ...);
void notify_boolean(device_info_id id, bool value);
void notify_service(bool has_service);

}  // namespace iotapp
