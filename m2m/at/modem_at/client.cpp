#include "m2m/at/modem_at/client.h"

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
    pcx::Client& client = *new pcx::Client;
} g;

// True: the step succeeded.
bool check(const char* step, std::int32_t result) {
    if (result == kPcxOk) return true;
    TRACE(ERROR, "%s failed [%d]", step, int{result});
    return false;
}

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
    const std::int32_t result = g.client.ask(kM2mRegister, request, &response, kTimeoutMs);
    if (result != kPcxOk) return result;
    return response.answer.result == 0 ? kPcxOk : kPcxFailed;
}

void on_gone(pcx_client_handle client, std::int32_t error, void*);

bool connect(pcx_service_object service) {
    pcx_service_info info;
    std::uint32_t entries = 1;
    pcx_client_handle client = nullptr;
    if (!check("service list", pcx_client_get_service_list(service, &info, &entries, nullptr)) ||
        !check("client", pcx_client_init(&info, service, modem_at::on_indication, nullptr, nullptr,
                                         &client))) {
        return false;
    }
    g.client = pcx::Client(client);
    g.registered = check("registration", enroll());
    if (g.registered) {
        pcx_client_register_error_cb(client, on_gone, nullptr);
    } else {
        g.client.close();
    }
    return g.registered;
}

// ---- The service may go, and come again

void on_service(pcx_client_handle notifier, void*, std::uint32_t event) {
    if (event != kPcxServiceUp) return;
    const Lock lock(g.opening);
    if (g.registered || connect(kM2mService)) pcx_client_release(notifier);
}

void on_gone(pcx_client_handle, std::int32_t error, void*) {
    check("service", error);
    g.registered = false;
    g.client.close();
    modem_at::tell_parsers_gone();
    pcx_client_handle notifier = nullptr;
    if (check("notifier", pcx_client_notifier_init(kM2mService, nullptr, &notifier))) {
        pcx_client_register_notify_cb(notifier, on_service, nullptr);
    }
}

}  // namespace

bool m2m_pcx_at_clnt() {
    const Lock lock(g.opening);
    if (g.registered) return true;
    return wait_for(kM2mService) && connect(kM2mService);
}

bool m2m_pcx_at_is_up() { return g.registered; }

const pcx::Client& modem_at::client() { return g.client; }
