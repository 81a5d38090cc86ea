#include "dataservices/iot_app/lwm2m/engine/retries.h"

#include <optional>
#include <utility>

#include "core/securemsm/random/random.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"

IOTAPP_LOG_SOURCE("registration");

namespace lwm2m_client {
namespace {

constexpr std::uint32_t kHour = 3600, kDay = 86400;

// By how much the pauses grow.
std::uint32_t growth() {
    const bool is_set = cfg_info.reg_retry_maxtimeout != 0 && cfg_info.reg_retry_exponent != 0;
    return is_set ? cfg_info.reg_retry_exponent : 2;
}

// Twice the last one, which may be 0. The first is drawn from half a minute to a minute, so that a
// fleet which has lost its server together does not come back together.
std::uint32_t next_pause(std::uint32_t last_s) {
    constexpr std::uint32_t kShortestSeconds = 30;
    const std::uint64_t next_s = 2ull * last_s;
    if (next_s < kShortestSeconds)
        return secure_random_range(kShortestSeconds, 2 * kShortestSeconds - 1);
    return std::min<std::uint64_t>(next_s, UINT32_MAX);
}

// None when the next cycle is to bring the next attempt, or a bootstrap.
std::optional<std::uint32_t> next_retry(lwm2m_server& server, lwm2m_server_status waiting) {
    const std::uint32_t last_s = server.retry_timeout;
    if (cfg_info.reg_retry_maxtimeout != 0) {
        if (last_s >= cfg_info.reg_retry_maxtimeout) return {};
        if (last_s != 0)
            return std::min<std::uint64_t>(std::uint64_t{last_s} * growth(), UINT32_MAX);
        return cfg_info.reg_retry_timeout != 0 ? cfg_info.reg_retry_timeout : next_pause(0);
    }
    if (waiting != STATE_REG_RETRYING) return {};
    const std::uint32_t next_s = next_pause(last_s), longest_s = longest_pause();
    if (server.bootstrap_if_registration_fails && next_s >= std::min(longest_s, kHour)) {
        if (longest_s <= kHour) return {};
        // The bootstrap is a long cycle away, and the server may be back before.
        const std::uint32_t now = lwm2m_gettime();
        if (server.next_cycle_time == 0) server.next_cycle_time = later(now, longest_s);
        if (later(now, next_s) >= server.next_cycle_time) return {};
    }
    if (next_s < longest_s) return next_s;
    // The longest pause is drawn anew each time, or modules that have lost their server together
    // would go on to ask together.
    return secure_random_range(longest_s - longest_s / 2, longest_s);
}

}  // namespace

std::uint32_t due_time(const lwm2m_server& server) {
    constexpr std::uint32_t kLeastLeadSeconds = 5;
    switch (server.status) {
        case STATE_DEREGISTERED:  // by its own wish, for a time
            return later(server.retry_start, disable_seconds(server));
        case STATE_REGISTERED: {
            const std::uint32_t end = registration_end(server);
            if (server.update_due > lwm2m_gettime()) return std::min(server.update_due, end);
            // An update that has failed in the last tenth is followed by a new registration.
            if (server.update_sent) return end;
            return end - std::min(end, std::max(server.lifetime / 10, kLeastLeadSeconds));
        }
        case STATE_REG_FAILED:
        case STATE_BS_FAILED:  // only a module that sleeps between has reason to wait for a cycle
            if (context() == nullptr || may_sleep(*context())) return server.next_cycle_time;
            return std::min(server.next_cycle_time, later(server.retry_start, kHour));
        case STATE_BS_HOLD_OFF:
            return server.next_cycle_time;
        default:
            return later(server.retry_start, server.retry_timeout);
    }
}

std::uint32_t seconds_until_due(const lwm2m_server& server) {
    const std::uint32_t now = lwm2m_gettime();
    return std::max(due_time(server), now) - now;
}

void log_wait(const lwm2m_server& server) {
    LWM2M_LOG(HIGH, "SSID[%d] is asked again in %u s", server.id, seconds_until_due(server));
}

std::uint32_t longest_pause() {
    const std::uint32_t cycle_s = cfg_info.wait_time_to_trigger_next_reg_cycle;
    return may_sleep(*context()) ? cycle_s : std::min(cycle_s, kHour);
}

bool schedule_retry(lwm2m_server* server, lwm2m_server_status waiting) {
    const std::optional<std::uint32_t> pause_s = next_retry(*server, waiting);
    if (!pause_s) return false;
    server->status = waiting;
    server->retry_start = lwm2m_gettime();
    server->retry_timeout = *pause_s;
    raise(LWM2M_STEP_IND);  // which lowers its time-out to the end of this wait
    return true;
}

void fail_server(lwm2m_server* server, lwm2m_server_status failed) {
    server->retry_timeout = server->retry_start = 0;
    // Without a data call the server has not failed. It is asked again over the next one.
    if (!has_address(context(), server)) return void(server->status = STATE_DEREGISTERED);
    server->status = failed;
    const std::uint32_t now = lwm2m_gettime();
    // A fleet that was refused together comes back apart.
    server->retry_start = now - std::min(now, secure_random_range(0, kHour / 2));
    const bool is_second = server->next_cycle_time != 0 && failed == STATE_REG_FAILED;
    if (is_second && now < server->next_cycle_time) return;  // it was asked before its time
    // Without another cycle the bootstrap comes at once.
    server->next_cycle_time = is_second && server->bootstrap_if_registration_fails
                                  ? 0
                                  : later(now, cfg_info.wait_time_to_trigger_next_reg_cycle);
}

// The bootstrap costs the other servers their registrations, and this one may only have been away.
// Without the setting a module that sleeps would forget the first try.
bool has_another_try(const lwm2m_context& context, const lwm2m_server& failed) {
    return cfg_info.per_regstatus_feat && lwm2m_server_count(&context) > 1 &&
           failed.next_cycle_time != 0;
}

std::uint32_t pause_before_bootstrap(const lwm2m_context& context, std::uint32_t now) {
    std::uint32_t wait_s = longest_pause();
    for (const lwm2m_server& server : each(context.servers)) {
        if (server.status == STATE_REG_FAILED && server.bootstrap_if_registration_fails)
            lower(&wait_s, server.next_cycle_time - std::min(now, server.next_cycle_time));
    }
    return wait_s;
}

// The next cycle may be a day away, and the server only busy with a whole fleet.
void schedule_next_bootstrap(lwm2m_server& server) {
    server.bootstrap_pause_s = std::clamp(server.bootstrap_pause_s * 2, kHour / 2, kDay);
    const std::uint32_t pause_s =
        secure_random_range(server.bootstrap_pause_s, server.bootstrap_pause_s / 2 * 3);
    lower(&server.next_cycle_time, later(lwm2m_gettime(), pause_s));
}

void repeat_update_later(lwm2m_server* server) {
    server->changes |= kUpdateNeeded | std::exchange(server->changes_on_the_way, 0);
    server->update_pause_s = std::min(next_pause(server->update_pause_s), kHour);
    server->update_due = later(lwm2m_gettime(), server->update_pause_s);
    log_wait(*server);
    persist_status(server);
}

void repeat_update_at_once(lwm2m_server& server) {
    if (server.update_due > lwm2m_gettime()) server.update_pause_s /= 2;
    server.update_due = 0;
}

void retry_at_once(lwm2m_server& server) {
    const std::uint32_t now = lwm2m_gettime();
    const bool has_failed = server.status == STATE_BS_FAILED;
    const bool is_waiting =
        has_failed || server.status == STATE_REG_RETRYING || server.status == STATE_BS_REG_RETRING;
    if (!is_waiting || due_time(server) <= now) return;
    if (has_failed) {
        server.bootstrap_pause_s /= 2;
        server.next_cycle_time = now;
    } else {
        // The next pause is as long as the server has been silent, however soon each call ends, but
        // never longer than without this attempt.
        const std::uint32_t waited_s = now - std::min(now, server.retry_start);
        server.retry_timeout =
            std::min(server.retry_timeout, (server.retry_timeout + waited_s) / growth());
        server.retry_start = now - std::min(now, server.retry_timeout);
    }
}

}  // namespace lwm2m_client
