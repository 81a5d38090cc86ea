// The nodes, their common window and the vote.
#include "dataservices/iot_app/lwm2m/engine/psm.h"

#include <utility>

#include "dataservices/iot_app/psm/client/dxi_psm.h"

IOTAPP_LOG_SOURCE("lwm2m_psm");

using namespace lwm2m_client;

namespace {

constexpr int kNoWindow = -1, kNoContext = -2, kNoMemory = -3, kNoNode = -7;

lwm2m_psm_context* psm_of(const lwm2m_context* context) {
    return context != nullptr ? context->psm : nullptr;
}

const lwm2m_server* server_of(const lwm2m_context* context, const lwm2m_psm_key& key) {
    return key.type == LWM2M_PSM_SERVER ? find_record(context, key.short_id) : nullptr;
}

lwm2m_server_status status_of(const lwm2m_context* context, const lwm2m_psm_key& key) {
    const lwm2m_server* const server = server_of(context, key);
    return server != nullptr ? server->status : STATE_DEREGISTERED;
}

// The window stays computed: no new vote follows until something changes.
int withdraw_vote(lwm2m_psm_context& psm) {
    if (!psm.has_voted) return LWM2M_LOG(HIGH, " LWM2M client didn't vote for PSM."), 0;
    if (const int error = dxi_PSM_Client_Cancel_Power_Save(lwm2m_client_data.power_saving_id)) {
        LWM2M_LOG(ERROR, " LWM2M PSM cancel vote returned with error %d .", error);
        return error;
    }
    LWM2M_LOG(HIGH, " LWM2M vote for PSM cancelled successfully.");
    psm.has_voted = false;
    return 0;
}

void compute_all(lwm2m_context* context) {
    for (lwm2m_psm_node& node : each(context->psm->nodes)) {
        if (!node.is_removed) lwm2m_psm_compute(context, &node);
    }
}

int follow(lwm2m_context* context, const lwm2m_psm_key& key) {
    const lwm2m_psm_node* const node = lwm2m_psm_find_node(context, key);
    if (node == nullptr || node->is_removed) return lwm2m_psm_node_add(context, key);
    const bool is_same = status_of(context, key) == node->status &&
                         window_of(context, key).value_or(node->window) == node->window;
    return lwm2m_psm_node_update(context, key, is_same ? LWM2M_PSM_REFRESH : LWM2M_PSM_CHANGED);
}

void follow_all(lwm2m_context* context) {
    for (lwm2m_server* const list : {context->bootstrap_servers, context->servers}) {
        for (const lwm2m_server& server : each(list)) vote_for_server(context, server.id);
    }
    for (const lwm2m_observed& observed : each(context->observed)) {
        for (const lwm2m_watcher& watcher : each(observed.watchers))
            vote_for_watcher(context, observed.path, watcher);
    }
}

// ---- The common window

void remove_marked(lwm2m_psm_context& psm) {
    for (lwm2m_psm_node** link = &psm.nodes; *link != nullptr;) {
        if ((*link)->is_removed) {
            lwm2m_free(std::exchange(*link, (*link)->next));
        } else {
            link = &(*link)->next;
        }
    }
}

// From now; none when it has begun.
std::optional<psm_wake_interval> interval_of(const lwm2m_psm_window& window, std::uint32_t now) {
    const std::uint32_t start = later(window.reference, window.start);
    const std::uint32_t end = later(window.reference, window.end);
    if (start < now || end < start) return {};
    LWM2M_LOG(HIGH, " PSM enter wakeup start time %lu end time %lu ", 0ul + start - now,
              0ul + end - now);
    return psm_wake_interval{psm_in(start - now), psm_in(end - now), window.needs_modem};
}

// Until the bootstrap is over only its server counts: the others are not served.
bool is_passed_over(const lwm2m_context& context, const lwm2m_psm_node& node) {
    return context.state < STATE_REGISTER_REQUIRED &&
           lwm2m_idlist_find(context.bootstrap_servers, node.key.short_id) == nullptr;
}

struct Census {
    explicit Census(const lwm2m_context& context) {
        for (const lwm2m_psm_node& node : each(context.psm->nodes)) {
            if (!is_passed_over(context, node)) ++total, active += node.is_active;
        }
    }

    int total = 0, active = 0;
};

bool collect_intervals(const lwm2m_context& context, psm_wake_interval* out) {
    const std::uint32_t now = lwm2m_gettime();
    for (lwm2m_psm_node& node : each(context.psm->nodes)) {
        if (!node.is_active || is_passed_over(context, node)) continue;
        const auto interval = interval_of(node.window, now);
        if (!interval) {
            node.is_active = false;
            LWM2M_LOG(HIGH, " PSM node made inactive active count %p ", &node);
            return false;
        }
        *out++ = *interval;
    }
    return true;
}

// A failed bootstrap waits for the next cycle, unless the module starts before for somebody else.
std::uint32_t turn_of(const lwm2m_context& context) {
    const lwm2m_server* const server = context.bootstrap_servers;
    const std::uint32_t start = context.psm->start;
    const bool has_failed = server != nullptr && server->status == STATE_BS_FAILED;
    return has_failed ? std::min(start, server->bootstrap_pause_s) : start;
}

// The module wakes early by the time that the client takes to start.
int adopt(const lwm2m_context& context, const psm_wake_interval& common) {
    lwm2m_psm_context& psm = *context.psm;
    const std::uint32_t start = common.start.seconds, end = common.end.seconds;
    LWM2M_LOG(HIGH, " PSM dxi wakeup start time %lu end time %lu ", 0ul + start, 0ul + end);
    if (start <= cfg_info.boot_up_sleep_time || end < start) {
        LWM2M_LOG(HIGH, " PSM vote cancelled due to wrong interval ");
        return kNoWindow;
    }
    psm.start = start - cfg_info.boot_up_sleep_time;
    psm.end = end - cfg_info.boot_up_sleep_time;
    psm.turn = turn_of(context);
    psm.needs_modem = common.needs_modem;
    lwm2m_client_data.away_since = 0;
    return 0;
}

// The main loop has yet to hear of it, and waits for the next one. Until then a server seems to be
// refused its call, for a whole cycle.
bool has_lost_call(const lwm2m_context& context) {
    const auto is_lost = [](CallState it) { return it == kCallDisconnected || it == kCallFailed; };
    for (const apn_cfg& entry : each(context.apns)) {
        if (is_lost(entry.ipv4_state) || is_lost(entry.ipv6_state)) return true;
    }
    return false;
}

// Whether the common window is to be computed now.
bool is_outdated(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    lwm2m_psm_context& psm = *context->psm;
    if (!psm.is_computed) return true;
    if (psm.has_voted) {
        const std::uint32_t expiry = later(psm.vote_time, psm.start + cfg_info.boot_up_sleep_time);
        if (has_come(expiry, now, timeout_s)) {
            LWM2M_LOG(HIGH, " PSM unvote due to PSM time expiry.");
            psm.has_voted = false;
            psm.vote_time = 0;
            compute_all(context);
            return true;
        }
    }
    if (!lwm2m_psm_nodes_changed(context)) return false;
    // No node is active while the old vote is in force.
    if (psm.has_voted && withdraw_vote(psm) == 0) compute_all(context);
    return true;
}

}  // namespace

int lwm2m_psm_init(lwm2m_context* context) {
    if (context == nullptr) return kNoContext;
    if (context->psm != nullptr) return 0;
    context->psm = static_cast<lwm2m_psm_context*>(lwm2m_calloc(1, sizeof(lwm2m_psm_context)));
    return context->psm != nullptr ? 0 : kNoMemory;
}

void lwm2m_psm_deinit(lwm2m_context* context) {
    if (psm_of(context) == nullptr) return;
    for (lwm2m_psm_node& node : each(context->psm->nodes)) node.is_removed = true;
    remove_marked(*context->psm);
    lwm2m_free(std::exchange(context->psm, nullptr));
}

lwm2m_psm_node* lwm2m_psm_find_node(lwm2m_context* context, const lwm2m_psm_key& key) {
    if (psm_of(context) == nullptr) return nullptr;
    for (lwm2m_psm_node& node : each(context->psm->nodes)) {
        if (node.key == key)
            return LWM2M_LOG(HIGH, " PSM Found node with ssid %d", key.short_id), &node;
    }
    return nullptr;
}

int lwm2m_psm_node_add(lwm2m_context* context, const lwm2m_psm_key& key) {
    if (psm_of(context) == nullptr) return kNoContext;
    if (lwm2m_psm_node* const known = lwm2m_psm_find_node(context, key)) {
        known->is_removed = false;
        return lwm2m_psm_node_update(context, key, LWM2M_PSM_CHANGED);
    }
    auto* const node = static_cast<lwm2m_psm_node*>(lwm2m_calloc(1, sizeof(lwm2m_psm_node)));
    if (node == nullptr) return kNoMemory;
    node->key = key;
    node->has_changed = true;
    lwm2m_psm_node** end = &context->psm->nodes;
    while (*end != nullptr) end = &(*end)->next;
    *end = node;
    lwm2m_psm_compute(context, node);
    return 0;
}

int lwm2m_psm_node_update(lwm2m_context* context, const lwm2m_psm_key& key, lwm2m_psm_mode mode) {
    lwm2m_psm_context* const psm = psm_of(context);
    if (psm == nullptr) return kNoContext;
    if (mode == LWM2M_PSM_ALL_CHANGED) {
        withdraw_vote(*psm);
        for (lwm2m_psm_node& node : each(psm->nodes)) node.has_changed = true;
        compute_all(context);
        return psm->nodes != nullptr ? 0 : kNoWindow;
    }
    lwm2m_psm_node* const node = lwm2m_psm_find_node(context, key);
    if (node == nullptr) return kNoNode;
    if (mode == LWM2M_PSM_CHANGED) {
        withdraw_vote(*psm);
        node->has_changed = true;
    }
    lwm2m_psm_compute(context, node);
    return 0;
}

int lwm2m_psm_node_remove(lwm2m_context* context, const lwm2m_psm_key& key) {
    if (psm_of(context) == nullptr) return kNoContext;
    lwm2m_psm_node* const node = lwm2m_psm_find_node(context, key);
    if (node == nullptr) return kNoNode;
    node->is_removed = true;
    return 0;
}

bool lwm2m_psm_nodes_changed(const lwm2m_context* context) {
    if (psm_of(context) == nullptr) return true;
    for (const lwm2m_psm_node& node : each(context->psm->nodes)) {
        if (node.has_changed || node.is_removed) return true;
    }
    return false;
}

void lwm2m_psm_compute(lwm2m_context* context, lwm2m_psm_node* node) {
    LWM2M_LOG(HIGH, " Node ssid %d node type %d node %p.", node->key.short_id, node->key.type,
              node);
    LWM2M_LOG(HIGH, " curr time %lu active time %lu timeout %lu.", 0ul + lwm2m_gettime(),
              0ul + lwm2m_client_data.last_activity, 0ul + cfg_info.ack_timeout);
    node->status = status_of(context, node->key);
    const auto window = window_of(context, node->key);
    if (!window) return;
    node->window = *window;
    node->is_active = window->is_valid && !context->psm->has_voted;
}

void lwm2m_psm_expiry(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    lwm2m_psm_context* const psm = psm_of(context);
    if (psm == nullptr) return LWM2M_LOG(ERROR, " PSM context is not defined.");
    if (has_lost_call(*context)) return;
    note_network(context);
    if (!lwm2m_client_data.has_power_saving) return LWM2M_LOG(HIGH, " PSM is not enabled.");

    follow_all(context);
    const bool computes = is_outdated(context, now, timeout_s);
    if (computes) {
        LWM2M_LOG(HIGH, " Going to PSM compute state.");
        psm->is_computed = lwm2m_psm_update(context) == 0;
    }
    const std::uint32_t quiet_s = now - lwm2m_client_data.last_activity;
    if (quiet_s < cfg_info.ack_timeout) lower(timeout_s, cfg_info.ack_timeout - quiet_s);
    if (computes && psm->is_computed) lwm2m_psm_vote(context);
}

int lwm2m_psm_update(lwm2m_context* context) {
    lwm2m_psm_context* const psm = psm_of(context);
    if (psm == nullptr) return kNoContext;
    remove_marked(*psm);
    const Census nodes(*context);
    LWM2M_LOG(HIGH, " PSM total active count %d ", nodes.total);
    LWM2M_LOG(HIGH, " PSM active count %d ", nodes.active);
    if (nodes.active == 0 || nodes.active != nodes.total) return kNoWindow;

    const heap::Ptr<psm_wake_interval> intervals(
        static_cast<psm_wake_interval*>(lwm2m_calloc(nodes.active, sizeof(psm_wake_interval))));
    if (intervals == nullptr) return kNoMemory;
    if (!collect_intervals(*context, intervals.get())) return kNoWindow;
    psm_wake_interval_set set{nodes.active, intervals.get()};
    psm_wake_interval common{};
    if (const int error =
            dxi_PSM_Client_Get_Optimal_Interval(lwm2m_client_data.power_saving_id, &set, &common)) {
        LWM2M_LOG(ERROR, " Optimal interval calculation failed with error %d ", error);
        return kNoWindow;
    }
    return adopt(*context, common);
}

int lwm2m_psm_vote(lwm2m_context* context) {
    lwm2m_psm_context* const psm = psm_of(context);
    if (psm == nullptr) return kNoContext;
    if (const int error = psm->has_voted ? withdraw_vote(*psm) : 0)
        return LWM2M_LOG(ERROR, " LWM2M cancel vote failed."), error;
    LWM2M_LOG(HIGH, " PSM total active count %d ", Census(*context).total);

    psm_vote_window window{0, psm_in(psm->start), psm_in(psm->end), psm->needs_modem};
    if (const int error =
            dxi_PSM_Client_Enter_Psm_With_Range(lwm2m_client_data.power_saving_id, &window))
        return LWM2M_LOG(ERROR, " LWM2M PSM vote returned with error %d .", error), error;
    LWM2M_LOG(HIGH, " LWM2M voted for PSM successfully.");
    psm->has_voted = true;
    psm->vote_time = lwm2m_gettime();
    for (lwm2m_psm_node& node : each(psm->nodes)) {
        if (std::exchange(node.has_changed, false)) node.is_active = false;
    }
    return 0;
}

int lwm2m_psm_cancel_vote(lwm2m_context* context) {
    lwm2m_psm_context* const psm = psm_of(context);
    if (psm == nullptr) return kNoContext;
    const bool had_voted = psm->has_voted;
    const int result = withdraw_vote(*psm);
    if (had_voted && result == 0) psm->is_computed = false;
    return result;
}

void lwm2m_psm_handle_event(lwm2m_context* context, psm_status status, psm_reason reason) {
    // Mostly before there is a context.
    if (status == kPsmEnabled) lwm2m_client_data.has_power_saving = true;
    if (status == kPsmDisabled || (status == kPsmReject && reason == kPsmNotEnabled))
        lwm2m_client_data.has_power_saving = false;

    lwm2m_psm_context* const psm = psm_of(context);
    if (psm == nullptr) return;
    if (status != kPsmNone && status != kPsmHealthCheck) {
        LWM2M_LOG(HIGH, " PSM STATUS:    %d", status);
        LWM2M_LOG(HIGH, " REJECT REASON: %d", reason);
    }
    switch (status) {
        case kPsmReject:
            // The daemon has an older vote, which the next step replaces. What the modem rejects
            // stays in force: the daemon asks it again.
            if (reason == kPsmIncorrectUsage) lwm2m_psm_cancel_vote(context);
            break;
        case kPsmOutOfService:
        case kPsmLimitedService:
            lwm2m_client_data.without_network_since = 1;  // the modem has searched long enough
            rest_without_network(context);
            break;
        case kPsmHealthCheck:
            rest_without_network(context);
            break;
        case kPsmEntered:
            if (psm->has_voted) store_next_turn(*psm);
            break;
        case kPsmNotReady:  // also behind the last one, when somebody has changed his mind
            if (lwm2m_client_data.next_turn == 0) forget_next_turn();
            break;
        case kPsmEnabled:
        case kPsmDisabled:
            psm->has_voted = psm->is_computed = false;  // the service has dropped all votes
            break;
        default:
            break;
    }
}

namespace lwm2m_client {

int vote_for_server(lwm2m_context* context, std::uint16_t short_id) {
    if (psm_of(context) == nullptr) return kNoContext;
    const lwm2m_psm_key key{LWM2M_PSM_SERVER, short_id};
    // A bootstrap server that has done its work would keep the client awake for ever.
    const lwm2m_server* const bootstrap = lwm2m_idlist_find(context->bootstrap_servers, short_id);
    if (bootstrap != nullptr && bootstrap->is_bootstrapped && !context->is_bootstrapping())
        return lwm2m_psm_node_remove(context, key);
    return follow(context, key);
}

void vote_for_watcher(lwm2m_context* context, const lwm2m_uri& path, const lwm2m_watcher& watcher) {
    if (psm_of(context) == nullptr) return;
    const lwm2m_psm_key key{LWM2M_PSM_OBSERVATION, watcher.server->id, path};
    const bool counts = watcher.is_served() && !watcher.is_unreadable;
    counts ? follow(context, key) : lwm2m_psm_node_remove(context, key);
}

int vote_for_all(lwm2m_context* context) {
    return lwm2m_psm_node_update(context, {}, LWM2M_PSM_ALL_CHANGED);
}

}  // namespace lwm2m_client
