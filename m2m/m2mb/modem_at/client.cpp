#include "m2m/m2mb/modem_at/client.h"

#include <algorithm>

#include "core/kernel/dxi/waits.h"
#include "core/kernel/threads.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2m_pcx_at_clnt", TC_PCX);

namespace {

constexpr std::uint32_t kFirstWaitMs = 10'000;
constexpr std::uint32_t kRegistered = 1;  // bit of the signal

struct {
    m2mb::StaticMutex opening;
    pcx::LastingClient& client = *new pcx::LastingClient;
    kron_signal_t state;
    bool registered = false;
    std::uint64_t first_wait_ends = 0;
} g;

void set_registered(bool registered) {
    g.registered = registered;
    (registered ? kron_signal_set : kron_signal_clear)(&g.state, kRegistered);
}

// In the thread of the indications, so that the parsers hear of all in order.
void on_gone(pcx_client_handle, std::int32_t error, void*) {
    TRACE(ERROR, "the service has gone [%d]", int{error});
    set_registered(false);
    modem_at::tell_parsers_gone();
}

bool on_registered(void*, const m2m_register_resp& response) {
    if (response.answer.result != 0) return false;
    set_registered(true);
    // Only changes are told, and a modem that has restarted may be at another level.
    g.client.insist<m2m_level_resp>(kM2mLevel, m2m_level_req{}, [](void*, const auto& now) {
        modem_at::tell_level(now.answer);
        return true;
    });
    return true;
}

void enroll(void*) {
    pcx_client_register_error_cb(g.client.handle(), on_gone, nullptr);
    g.client.insist<m2m_register_resp>(kM2mRegister, m2m_register_req{8}, on_registered);
}

}  // namespace

bool m2m_pcx_at_open() {
    const Lock lock(g.opening);
    if (g.client.is_open()) return true;
    kron_signal_init(&g.state);
    g.first_wait_ends = kron_sysclock_get_ticks() + kFirstWaitMs * kKronCountsPerMs;
    const std::int32_t result =
        g.client.open(kM2mService, {.opened = enroll, .indication = modem_at::on_indication});
    if (result != kPcxOk) TRACE(ERROR, "no client [%d]", int{result});
    return result == kPcxOk;
}

bool m2m_pcx_at_clnt() {
    if (g.registered) return true;
    if (!m2m_pcx_at_open()) return false;
    const std::uint64_t now = kron_sysclock_get_ticks();
    return dxi::wait(&g.state, kRegistered, std::max(now, g.first_wait_ends) - now) != 0;
}

bool m2m_pcx_at_is_up() { return g.registered; }

const pcx::LastingClient& modem_at::client() { return g.client; }
