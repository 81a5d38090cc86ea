// The vote while there is no network that the client may use.
#include <utility>

#include "dataservices/iot_app/lwm2m/engine/psm.h"

IOTAPP_LOG_SOURCE("lwm2m_psm");

using namespace lwm2m_client;

namespace {

// The window for want of a network begins between the first and the last, and another start serves
// the client from the second on.
constexpr std::uint32_t kShortestRestSeconds = 900, kUsualRestSeconds = 3600,
                        kLongestRestSeconds = 86'400;
// Many a module takes half a minute to find its network, at each start. One that takes longer finds
// it at the client's next turn. A host has the longer time at once: its starts come before that.
constexpr std::uint32_t kShortestPatienceSeconds = 60, kNextPatienceSeconds = 120;

std::uint32_t end_of_vote(const lwm2m_psm_context& psm) { return later(psm.vote_time, psm.start); }

// Until the last moment for an update; `UINT32_MAX` without one.
std::uint32_t time_to_update(const lwm2m_context& context, std::uint32_t now) {
    std::uint32_t least = UINT32_MAX;
    for (const lwm2m_server& server : each(context.servers)) {
        const std::uint32_t end = registration_end(server),
                            last = end - std::min(end, cfg_info.transport_guard);
        if (is_registered(server) && last > now) least = std::min(least, last - now);
    }
    return least;
}

// Servers that are content to hear of the client once a month need no start each hour. Without
// `PER_REGSTATUS_FEAT` a start forgets what they observe.
std::uint32_t longest_rest(const lwm2m_context& context) {
    constexpr std::uint32_t kStartsBetweenTwoNews = 24;
    if (context.servers == nullptr || !cfg_info.per_regstatus_feat) return kUsualRestSeconds;
    std::uint32_t quiet_s = UINT32_MAX;
    for (const lwm2m_server& server : each(context.servers)) lower(&quiet_s, server.lifetime);
    for (const lwm2m_observed& observed : each(context.observed)) {
        for (const lwm2m_watcher& watcher : each(observed.watchers)) {
            const Periods periods = periods_of(observed, watcher);
            if (observed.path.has(LWM2M_URI_RESOURCE)) {
                lower(&quiet_s, periods.pmin);
            } else if (periods.most() != 0) {  // no change of a part is told
                lower(&quiet_s, periods.most());
            }
        }
    }
    return std::clamp(quiet_s / kStartsBetweenTwoNews, kUsualRestSeconds, kLongestRestSeconds);
}

}  // namespace

namespace lwm2m_client {

void rest_without_network(lwm2m_context* context) {
    lwm2m_psm_context& psm = *context->psm;
    auto& client = lwm2m_client_data;
    const std::uint32_t now = lwm2m_gettime();
    const std::uint32_t left_s = client.is_roaming ? UINT32_MAX : time_to_update(*context, now);
    // Before its turn it waits only for a host, or where a rest would cost a registration.
    const bool is_patient = !client.is_roaming && (now >= client.next_turn ||
                                                   left_s < kShortestRestSeconds || psm.has_host);
    const std::uint32_t least_s =
        client.away_since == 0 && !psm.has_host ? kShortestPatienceSeconds : kNextPatienceSeconds;
    const std::uint32_t patience_s = is_patient ? std::max(cfg_info.ack_timeout, least_s) : 0;
    if (client.without_network_since == 0 || !client.has_power_saving ||
        now < later(client.without_network_since, patience_s) ||
        (psm.has_voted && now < end_of_vote(psm))) {
        return;
    }
    LWM2M_LOG(HIGH, "There is no network that the client may use");
    if (now >= client.next_turn && client.away_since == 0) client.away_since = now;
    const std::uint32_t away_s = client.away_since != 0 ? now - client.away_since : 0;
    if (now < client.next_turn) {
        // Started for others, who may always be done before there is a network.
        psm.start = psm.turn = client.next_turn - now;
    } else {
        psm.start =
            std::clamp(std::min(left_s, away_s) / 2, kShortestRestSeconds, longest_rest(*context));
        // Others that start each hour count it from start to start.
        psm.turn = std::min(psm.start, kUsualRestSeconds);
        psm.turn -= std::min(psm.turn, patience_s);
    }
    // A turn that is not for want of a network is kept to the second.
    const std::uint32_t last_s = client.away_since != 0 ? away_s + kUsualRestSeconds : 0;
    psm.end = std::max(std::min(left_s, last_s), psm.start);
    psm.needs_modem = true;
    lwm2m_psm_vote(context);
}

// For as long as a host may. Who asks again each second would else keep the module on for ever.
bool may_await_network() {
    const std::uint32_t since = lwm2m_client_data.without_network_since;
    const std::uint32_t patience_s = std::max(cfg_info.ack_timeout, kNextPatienceSeconds);
    return since == 0 || lwm2m_gettime() < later(since, patience_s);
}

void note_network(lwm2m_context* context) {
    if (std::exchange(lwm2m_client_data.without_network_since, 0) != 0) vote_for_all(context);
}

WithoutNetwork::WithoutNetwork(std::uint32_t since) {
    if (lwm2m_client_data.without_network_since == 0)
        lwm2m_client_data.without_network_since = since;
}

WithoutNetwork::~WithoutNetwork() { note_network(context()); }

}  // namespace lwm2m_client
