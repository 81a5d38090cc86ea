// When the client must be awake again for one server, or for one observation.
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/location/lwm2m/lwm2m.h"

IOTAPP_LOG_SOURCE("lwm2m_psm");

using namespace lwm2m_client;

namespace {

constexpr lwm2m_psm_window kNoWindow{};
constexpr std::uint32_t kAbsolute = 0;  // as a reference
constexpr lwm2m_psm_window kNever{true, kAbsolute, UINT32_MAX, UINT32_MAX, false};
constexpr std::int64_t kFixLeadSeconds = 65;

std::int64_t percent(std::int64_t seconds, std::uint8_t share) { return seconds * share / 100; }

// How early the end of a longest period may be told. A position is fetched for that very moment.
std::uint32_t leeway(const lwm2m_uri& path, std::uint32_t pmax) {
    return path.object_id == kLocationObject ? 0 : percent(pmax, cfg_info.pmax_delta);
}

lwm2m_psm_window between(std::uint32_t reference, std::int64_t start, std::int64_t end,
                         bool needs_modem = true) {
    // What has an unknown age is still to be sent.
    if (start < 0 || end < 0 || reference == kUnknownTime) {
        LWM2M_LOG(HIGH, " PSM node made inactive due to invalid timeout");
        return kNoWindow;
    }
    const auto cut = [](std::int64_t seconds) {
        return static_cast<std::uint32_t>(std::min<std::int64_t>(seconds, UINT32_MAX));
    };
    return {true, reference, cut(start), cut(end), needs_modem};
}

lwm2m_psm_window at(std::uint32_t time) { return {true, kAbsolute, time, time, true}; }

// A server may still be talking to us, or wait for a position. None talks first after a start.
// Where each data call ends soon, one has always just heard the new address: it has less time then.
bool is_busy() {
    constexpr std::uint32_t kQuietInShortCallSeconds = 15;
    std::uint32_t quiet_s = cfg_info.ack_timeout;
    if (is_network_unsteady()) lower(&quiet_s, kQuietInShortCallSeconds);
    const std::uint32_t last = lwm2m_client_data.last_message;
    const bool is_talking = last != 0 && lwm2m_gettime() - last < quiet_s;
    return is_talking || q_cnt(&location_reads) != 0;
}

// Somewhere between the moment at which the update is due, and the guard.
lwm2m_psm_window before_update(const lwm2m_server& server) {
    const std::int64_t lifetime = server.lifetime, last = lifetime - cfg_info.transport_guard;
    if (last < 0) return kNoWindow;
    const std::int64_t due = due_time(server) - server.registration_time, end = std::max(last, due);
    const std::int64_t start = lifetime - percent(lifetime, cfg_info.lifetime_delta);
    return between(server.registration_time, std::clamp(start, due, end), end);
}

lwm2m_psm_window while_registered(const lwm2m_server& server) {
    if (is_busy()) return kNoWindow;
    // After the power is back, an update or a new registration tells it all.
    if (server.update_due > lwm2m_gettime()) return at(due_time(server));
    // What else waits to be sent would be lost with the power.
    if (server.changes != 0 || server.updated_for_notifications) return kNoWindow;
    return server.update_sent ? at(due_time(server)) : before_update(server);
}

std::optional<lwm2m_psm_window> of_server(const lwm2m_context& context,
                                          const lwm2m_server& server) {
    switch (server.status) {
        case STATE_DEREGISTERED:
            if (is_disabled(server)) return at(due_time(server));
            if (lwm2m_idlist_find(context.bootstrap_servers, server.id) == nullptr) return {};
            if (lwm2m_gettime() >= context.bootstrap_wait_until) return kNoWindow;
            return at(context.bootstrap_wait_until);
        case STATE_REG_PENDING:
        case STATE_REG_UPDATE_PENDING:
        case STATE_DEREG_PENDING:
        case STATE_BS_HOLD_OFF:
        case STATE_BS_INITIATED:
        case STATE_BS_PENDING:
            return kNoWindow;
        case STATE_REGISTERED:
            return while_registered(server);
        case STATE_REG_FAILED:
        case STATE_REG_RETRYING:
        case STATE_REG_CONN_RETRYING:
        case STATE_BS_FAILED:
        case STATE_BS_REG_RETRING:
            return at(due_time(server));
        default:
            return {};
    }
}

// When `observe_step` next has something to tell, or a value to look at. The two must stay in step:
// client/windows_test.cpp compares them.
lwm2m_psm_window of_watcher(const lwm2m_observed& observed, const lwm2m_watcher& watcher) {
    const bool is_location = observed.path.object_id == kLocationObject;
    if (!watcher.is_active || is_busy() || watcher.awaits_acknowledgement()) return kNoWindow;
    if (is_location && m2m_location_tracking_session() != 0) return kNoWindow;

    const Periods periods = periods_of(observed, watcher);
    const std::int64_t pmin = periods.pmin, pmax = periods.most();
    const std::int64_t lead = is_location ? kFixLeadSeconds : 0;
    const auto before_pmax = [&] {
        const std::int64_t start = std::max(pmax - leeway(observed.path, pmax), pmin);
        return between(watcher.last_time, start - lead, pmax - lead);
    };
    if (!observed.path.has(LWM2M_URI_RESOURCE)) {
        if (pmax == 0) return kNever;  // no change of a part is told
        return pmax > lead ? before_pmax() : kNoWindow;
    }

    if (cfg_info.awake_after_pmin && watcher.pmin_wait_count != 0) return kNoWindow;
    const bool is_count_full = watcher.pmin_wait_count == UINT8_MAX && pmin != 0;
    const std::int64_t looked =
        is_count_full ? (lwm2m_gettime() - watcher.last_time) / pmin : watcher.pmin_wait_count;
    const std::int64_t next_look = (looked + 1) * pmin;
    const std::int64_t due = pmax - leeway(observed.path, pmax);
    // Without any period a change is to be told at once, which the module cannot do asleep.
    if (pmax != 0 ? due <= next_look : pmin == 0) return before_pmax();
    // Only to look at the value, the modem need not wake. It must when the value is due by time.
    // What is to be told waits less long for a start of the others than what is only looked at.
    constexpr std::uint8_t kLongestDelayPercent = 20;
    const std::uint8_t most = watcher.has_changed ? kLongestDelayPercent : 100;
    const std::int64_t margin = percent(pmin, std::min(cfg_info.pmin_delta, most));
    const std::int64_t end = pmax != 0 ? std::min(next_look + margin, due) : next_look + margin;
    return between(watcher.last_time, next_look - lead, end - lead, watcher.has_changed);
}

}  // namespace

std::optional<lwm2m_psm_window> lwm2m_client::window_of(lwm2m_context* context,
                                                        const lwm2m_psm_key& key) {
    const lwm2m_server* const server = key.type == LWM2M_PSM_SERVER
                                           ? find_record(context, key.short_id)
                                           : lwm2m_idlist_find(context->servers, key.short_id);
    if (server == nullptr)
        return LWM2M_LOG(ERROR, " No node found for passed argument."), std::nullopt;
    if (key.type == LWM2M_PSM_SERVER) return of_server(*context, *server);

    const lwm2m_observed* const observed = observe_findByUri(context, &key.path);
    const lwm2m_watcher* const watcher = find_watcher(observed, server);
    if (watcher == nullptr) return LWM2M_LOG(ERROR, " Watcher not found."), std::nullopt;
    // What cannot be told waits with its server: if it was stored, the power would take it.
    const bool is_waiting = is_out_of_reach(*server) || !is_registered(*server);
    return is_waiting ? of_server(*context, *server) : of_watcher(*observed, *watcher);
}

std::uint32_t lwm2m_client::early_seconds(const lwm2m_context& context, const lwm2m_uri& path,
                                          std::uint32_t pmax) {
    // Told more often than that, the client is never quiet, and no time is saved.
    return may_sleep(context) && pmax > cfg_info.ack_timeout ? leeway(path, pmax) : 0;
}
