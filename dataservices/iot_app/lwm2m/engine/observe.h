// What servers observe, and under which conditions they hear of it.
//
// observe.cpp keeps the list and serves the requests; notify.cpp decides in every step who is due,
// and holds notifications back while they cannot be sent; observe_file.cpp keeps the list over a
// restart.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/applications.h"
#include "dataservices/iot_app/lwm2m/engine/reading.h"

// One for each server that observes a path, or has written attributes to it.
struct lwm2m_watcher {
    // An observe that was refused for its format leaves a watcher that can be told nothing.
    bool is_served() const { return is_active && format != LWM2M_CONTENT_UNSUPPORTED; }

    lwm2m_watcher* next;
    bool is_active;  // a cancel leaves the watcher and its attributes
    bool has_changed;
    bool is_unreadable;  // its path cannot be read now, so it does not keep the client awake
    lwm2m_server* server;
    lwm2m_attributes* attributes;  // owned; may be null
    coap::Tag token;
    std::uint16_t format;
    std::uint32_t last_time;  // of the last notification, or of the request
    std::uint32_t counter;    // the next Observe number
    std::uint16_t last_message_id;
    std::uint64_t last_value;      // the bits of an integer or a double
    std::uint64_t sent_value;      // the same, without what is held back
    std::uint8_t pmin_wait_count;  // whole minimum periods without a notification
    std::uint8_t stored_count;     // of its notifications that are held back
    bool is_compared;  // a number that the server knows: each step finds out whether it has changed
    std::uint8_t lost_count;  // in a row, although the server has answered updates meanwhile

    // A notification that may still be lost, and what then comes back. A confirmable one is on its
    // way until it is acknowledged, any other until the next step, or until the next update when
    // its server seems to acknowledge none.
    struct {
        coap_session_id session;  // 0: there is none
        bool is_confirmable;
        std::uint32_t last_time;
        std::uint64_t sent_value;
    } underway;
    bool awaits_acknowledgement() const {
        return underway.is_confirmable && underway.session == server->session;
    }
};

struct lwm2m_observed {
    lwm2m_observed* next;
    lwm2m_uri path;
    lwm2m_watcher* watchers;
    lwm2m_observed* enclosing[2];  // its instance and its object, where they are in the list
};

// A notification that is held back. It gets its message id when it is sent: the session may be
// another one by then.
struct lwm2m_pending_notify {
    lwm2m_pending_notify* next;
    lwm2m_watcher* watcher;
    std::uint32_t number;
    std::uint16_t format;
    std::uint16_t length;
    std::uint8_t* payload;
};

// ---- Requests

// Begins or ends an observation, after the path has been read.
std::uint8_t observe_handleRequest(lwm2m_context* context, const lwm2m_uri* path,
                                   lwm2m_server* server, int count, const lwm2m_value* values,
                                   const coap_message* request, coap_message* response);
// Ends that session's observation of the path; without a path, the one that has sent that message.
void observe_cancel(lwm2m_context* context, std::uint16_t message_id, coap_session_id session,
                    const lwm2m_uri* path);
std::uint8_t observe_setParameters(lwm2m_context* context, const lwm2m_uri* path,
                                   lwm2m_server* server, const lwm2m_attributes* attributes);

// ---- The list

lwm2m_observed* observe_findByUri(lwm2m_context* context, const lwm2m_uri* path);
// Made, inactive, when there is none; null without memory.
lwm2m_watcher* prv_getWatcher(lwm2m_context* context, const lwm2m_uri* path, lwm2m_server* server);
// The server's watcher of the nearest enclosing path which has the attribute, or null.
const lwm2m_watcher* prv_findInheritedWatcher(const lwm2m_observed* observed,
                                              const lwm2m_server* server, lwm2m_attribute which);

void observe_delete(lwm2m_context* context, const lwm2m_uri* path);  // of an instance or object
void remove_observed_for_server(lwm2m_context* context, lwm2m_server* server);

// Only who observes that very resource hears of it. Numbers are compared at each step anyway.
void lwm2m_resource_value_changed(lwm2m_context* context, const lwm2m_uri* path);

// Sends what is due, and gives the engine's lock up for that.
void observe_step(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);

// 0 or -1. What has not changed since the last time is not written again.
int observe_store_persistent(lwm2m_context* context);
int observe_restore_persistent(lwm2m_context* context);  // needs the server records

namespace lwm2m_client {

inline constexpr char kObservationFile[] = "/datatx/lwm2m/observation_pr";
inline constexpr char kPositionFile[] = "/datatx/lwm2m/position_pr";

lwm2m_watcher* find_watcher(const lwm2m_observed* observed, const lwm2m_server* server);

// Its own, else the inherited ones, else the server's.
struct Periods {
    std::uint32_t most() const { return pmax >= pmin ? pmax : 0; }  // 0: there is no maximum

    std::uint32_t pmin, pmax;
};
Periods periods_of(const lwm2m_observed& observed, const lwm2m_watcher& watcher);

// The server is about to get these values in this message, which gets the next Observe number. When
// it is lost, the watcher is due again.
void note_notification(lwm2m_watcher& watcher, const Reading& reading, coap_message& message);

// A server that was quiet for as long as a client without others stays awake may know an old
// address: a NAT may have given the client another port meanwhile.
void note_silence(lwm2m_server& server);

// That session's server has reset a notification. False: it may only not know from where the client
// speaks, and goes on observing. Then it hears an update before the next notification.
bool note_reset(coap_session_id session);

// The server seemed to acknowledge nothing, and perhaps could not for a while: the last value is
// told once more, and confirmable.
void repeat_unconfirmed(lwm2m_context* context, const lwm2m_server& server);

// A response that is not confirmable and answers no message; null on failure.
Message new_response(const lwm2m_server& server, std::uint8_t code, const coap::Tag& token);
// Gives the engine's lock up. A long one begins with its first block. A failure costs the
// connection.
bool send_response(lwm2m_context* context, coap_session_id session, Message response);

void persist_observations(lwm2m_context* context);  // if the configuration says so
void delete_all_observations(lwm2m_context* context);
void free_observations(lwm2m_context* context);  // in memory only

}  // namespace lwm2m_client
