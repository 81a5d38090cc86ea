// Who keeps the module awake, and until when: the client's vote for power saving.
//
// Each server and each observation is a node with a window, in which the client must be awake
// again; when all have one, the client votes for what the earliest have in common. One without a
// window keeps the module awake: as long as messages come and go, and for `ACK_TIMEOUT` after the
// last, while something waits to be sent, and during a bootstrap. psm_windows.cpp computes a
// window, psm.cpp keeps the nodes and the vote, and next_turn.cpp keeps what was voted for while
// the module is off. Each step brings all nodes up to date, and each message withdraws the vote.
//
// While the client waits for a network that it may use, nothing of that can be done, and
// no_network.cpp votes. The client then stays awake for `ACK_TIMEOUT`, but a minute at least, and
// two after a rest in vain or when a host waits. Then it votes for a window in which the others
// choose the moment. That begins within the hour, or within a day where nobody expects news soon.
// It is the longer the longer the network is away, but ends in time for the next update. Another
// start is the client's turn after an hour. Before, it waits only for a host or to keep a
// registration, and votes from that turn on. It never waits when the module roams.
//
// The calls answer 0; -1; -2 without a PSM context; -3 without memory; -7 for an unknown node.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/psm/psm.h"

enum lwm2m_psm_node_type : std::uint8_t { LWM2M_PSM_SERVER = 1, LWM2M_PSM_OBSERVATION = 2 };

enum lwm2m_psm_mode : std::uint8_t {
    LWM2M_PSM_REFRESH = 1,      // time has passed; a vote stays
    LWM2M_PSM_CHANGED = 2,      // the vote is cancelled
    LWM2M_PSM_ALL_CHANGED = 4,  // likewise; the key does not count
};

struct lwm2m_psm_key {
    bool operator==(const lwm2m_psm_key&) const = default;

    lwm2m_psm_node_type type;
    std::uint16_t short_id;
    lwm2m_uri path = {};  // of an observation
};

struct lwm2m_psm_window {
    bool operator==(const lwm2m_psm_window&) const = default;

    bool is_valid = false;
    std::uint32_t reference = 0;  // `start` and `end` count from this time
    std::uint32_t start = 0, end = 0;
    bool needs_modem = false;
};

struct lwm2m_psm_node {
    lwm2m_psm_node* next;
    lwm2m_psm_key key;
    lwm2m_psm_window window;
    bool is_active;              // the window is valid, and no vote is in force
    bool has_changed;            // since the last vote
    bool is_removed;             // it goes when the common window is computed next
    lwm2m_server_status status;  // of its server, when the window was computed
};

struct lwm2m_psm_context {
    bool has_voted;
    std::uint32_t vote_time;
    bool is_computed;  // the next four; they count from the vote
    std::uint32_t start, end;
    std::uint32_t turn;  // the client has something to do at a start from then on
    bool needs_modem;
    lwm2m_psm_node* nodes;
    bool has_host;  // which brings objects, and has no vote
};

int lwm2m_psm_init(lwm2m_context* context);
void lwm2m_psm_deinit(lwm2m_context* context);

lwm2m_psm_node* lwm2m_psm_find_node(lwm2m_context* context, const lwm2m_psm_key& key);
int lwm2m_psm_node_add(lwm2m_context* context, const lwm2m_psm_key& key);  // or changes it
int lwm2m_psm_node_update(lwm2m_context* context, const lwm2m_psm_key& key, lwm2m_psm_mode mode);
int lwm2m_psm_node_remove(lwm2m_context* context, const lwm2m_psm_key& key);  // at the next step
bool lwm2m_psm_nodes_changed(const lwm2m_context* context);
void lwm2m_psm_compute(lwm2m_context* context, lwm2m_psm_node* node);

// The step: computes the common window when it is due, and votes for it.
void lwm2m_psm_expiry(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);
int lwm2m_psm_update(lwm2m_context* context);  // -1: there is no common window
// These two may also answer the service's error. After a cancel the next step may vote again.
int lwm2m_psm_vote(lwm2m_context* context);
int lwm2m_psm_cancel_vote(lwm2m_context* context);

void lwm2m_psm_handle_event(lwm2m_context* context, psm_status status, psm_reason reason);

namespace lwm2m_client {

inline bool may_sleep(const lwm2m_context& context) {
    return context.psm != nullptr && lwm2m_client_data.has_power_saving;
}

// When the vote that was in force at the power-off ends. 0 when that has passed, or nobody knows:
// then the client has something to do. Else the others sleep no longer than that vote allows, also
// before the client has joined. 0 also after a start by the key where each connection begins with
// an update: the key may be a contact, and the update its only message.
std::uint32_t read_next_turn();
// Otherwise somebody has pressed the key, or reset the module, and wants to see another try.
bool has_clock_started_module();
void store_next_turn(const lwm2m_psm_context& psm);  // when the module goes off
void forget_next_turn();                             // from now on only a new vote tells it

// For some minutes the network has ended each data call soon.
inline bool is_network_unsteady() { return lwm2m_gettime() < lwm2m_client_data.unsteady_until; }

// Votes when the client has waited long enough for a network.
void rest_without_network(lwm2m_context* context);
// Whether an application that asks for something still keeps the module on.
bool may_await_network();
// The client goes on: what it has voted for want of one does not hold any more.
void note_network(lwm2m_context* context);

// For the scope of a wait. It has begun before where a network has come that did not last.
class WithoutNetwork {
  public:
    explicit WithoutNetwork(std::uint32_t since = lwm2m_gettime());
    ~WithoutNetwork();
    WithoutNetwork(const WithoutNetwork&) = delete;
    WithoutNetwork& operator=(const WithoutNetwork&) = delete;
};

// What it would be without a vote; none where the server's status says nothing about it.
std::optional<lwm2m_psm_window> window_of(lwm2m_context* context, const lwm2m_psm_key& key);

// How long before the end of its longest period that path may be notified: its window has begun,
// and the module, which may have been woken for it, sleeps again when it is told.
std::uint32_t early_seconds(const lwm2m_context& context, const lwm2m_uri& path,
                            std::uint32_t pmax);

// These bring a node up to date: it is added or removed as needed, and a vote is cancelled only if
// the window has changed. They are for what comes, goes or changes between two steps, without a
// message.
int vote_for_server(lwm2m_context* context, std::uint16_t short_id);
void vote_for_watcher(lwm2m_context* context, const lwm2m_uri& path, const lwm2m_watcher& watcher);
int vote_for_all(lwm2m_context* context);  // after traffic: this one always cancels

}  // namespace lwm2m_client
