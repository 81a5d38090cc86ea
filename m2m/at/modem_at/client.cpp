#include "m2m/at/modem_at/client.h"

#include <utility>

#include "m2m/at/modem_at/modem_at.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2m_pcx_at_clnt", TC_PCX);

namespace {

constexpr std::uint32_t kServiceWaitMs = 10'000;
constexpr std::uint32_t kTimeoutMs = 1000;

struct {
    m2mb::StaticMutex opening;
    bool registered = false;
    pcx_client_handle client = nullptr;
} g;

// True: the step succeeded.
bool check(const char* step, std::int32_t result) {
    if (result == kPcxOk) return true;
    TRACE(ERROR, "%s failed [%d]", step, int{result});
    return false;
}

pcx_service_object service_object() { return pcx_m2m_at_get_service_object(1, 0, 6); }

bool wait_for(pcx_service_object service) {
    pcx_os_params params{};
    pcx_client_handle notifier = nullptr;
    if (!check("notifier", pcx_client_notifier_init(service, &params, &notifier))) {
        return false;
    }
    const std::int32_t result = pcx_os_signal_wait(&params, kServiceWaitMs);
    pcx_client_release(notifier);
    return check("waiting for the service", result);
}

std::int32_t enroll() {
    const m2m_register_req request{8};
    m2m_register_resp response;
    const std::int32_t result = modem_at::send(modem_at::kRegister, &request, sizeof request,
                                               &response, sizeof response, kTimeoutMs);
    if (result != kPcxOk) return result;
    return response.answer.result == 0 ? kPcxOk : kPcxFailed;
}

void on_gone(pcx_client_handle client, std::int32_t error, void*);

bool connect(pcx_service_object service) {
    pcx_service_info info;
    std::uint32_t entries = 1;
    if (!check("service list", pcx_client_get_service_list(service, &info, &entries, nullptr)) ||
        !check("client", pcx_client_init(&info, service, modem_at::on_indication, nullptr, nullptr,
                                         &g.client))) {
        return false;
    }
    g.registered = check("registration", enroll());
    if (g.registered) {
        pcx_client_register_error_cb(g.client, on_gone, nullptr);
    } else {
        pcx_client_release(std::exchange(g.client, nullptr));
    }
    return g.registered;
}

// ---- The service may go, and come again

void on_service(pcx_client_handle notifier, void*, std::uint32_t event) {
    if (event != kPcxServiceUp) return;
    const Lock lock(g.opening);
    if (g.registered || connect(service_object())) pcx_client_release(notifier);
}

void on_gone(pcx_client_handle client, std::int32_t error, void*) {
    check("service", error);
    g.registered = false;
    g.client = nullptr;
    pcx_client_release(client);
    modem_at::tell_parsers_gone();
    pcx_client_handle notifier = nullptr;
    if (check("notifier", pcx_client_notifier_init(service_object(), nullptr, &notifier))) {
        pcx_client_register_notify_cb(notifier, on_service, nullptr);
    }
}

}  // namespace

bool m2m_pcx_at_clnt() {
    const Lock lock(g.opening);
    if (g.registered) return true;
    const pcx_service_object service = service_object();
    return wait_for(service) && connect(service);
}

bool m2m_pcx_at_is_up() { return g.registered; }

namespace modem_at {

std::int32_t send(std::uint32_t message, const void* request, std::uint32_t request_size,
                  void* response, std::uint32_t response_size, std::uint32_t timeout_ms) {
    return pcx_client_send_msg_sync(g.client, message, request, request_size, response,
                                    response_size, timeout_ms);
}

}  // namespace modem_at
