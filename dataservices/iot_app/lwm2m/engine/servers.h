// The server records: their lists, their sessions and their status on flash; and what the
// conversations with them have in common.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "dataservices/iot_app/lwm2m/engine/context.h"
#include "dataservices/iot_app/lwm2m/engine/retries.h"

// ---- The lists

// Drops the tagged records and makes those that are missing. -1 only without a context.
int prv_refreshServerList(lwm2m_context* context);
// Frees a record that is in no list, with its observations.
void prv_deleteServer(lwm2m_server* server, lwm2m_context* context);
// What the server owned goes to the one with the most rights, or is deleted. One that `has_moved`
// to another account of its number keeps its rights, but for those to others' accounts. A bootstrap
// server has none, and its number may be that of the entry for all the others.
void update_acl_for_removed_server(lwm2m_context* context, std::uint16_t short_id,
                                   bool has_moved = false);

// ---- Sessions

// Open requests are dropped: a server that waited for a reply is as if it had not asked, and an
// update is sent again.
void prv_closeServerSession(lwm2m_server* server);
void lwm2m_close_servers_context(lwm2m_context* context);  // and deletes all observations
// De-registers and closes all. 0, or 4.00 when there is a bootstrap server to turn to.
std::uint8_t clear_servers_registration(lwm2m_context* context);

inline constexpr std::size_t kLwm2mAddressTextSize = 48;

// 0 and the module's own address on the server's data call, which is empty without IP; the record
// learns the family. 4.00 while the call is not up.
std::uint8_t lwm2m_server_connect_info(apn_cfg* apns, lwm2m_server* server, char* address);

// ---- The status over a restart

void lwm2m_carrier_update_regstatus(const lwm2m_server* server);
// 0, or -1; the servers before the fault are restored.
int lwm2m_carrier_read_regstatus(lwm2m_context* context);

namespace lwm2m_client {

inline constexpr char kVersionFile[] = "/datatx/lwm2m/version_pr";
inline constexpr char kStatusFile[] = "/datatx/lwm2m/m2m_regstatus";
inline constexpr char kSimFile[] = "/datatx/lwm2m/m2m_sim";  // the ICCID that they belong to

// Names a server across a wait, and in the user data of a request.
class ServerKey {
  public:
    ServerKey(const lwm2m_context* context, const lwm2m_server* server);
    explicit ServerKey(const void* user_data)
        : word_(reinterpret_cast<std::uintptr_t>(user_data)) {}

    void* user_data() const { return reinterpret_cast<void*>(word_); }
    lwm2m_server* find(const lwm2m_context* context) const;  // null when either is gone

  private:
    std::uintptr_t word_;
};

// `visit(server)` may wait, and the list may change meanwhile.
template <class Visit>
void for_each_server(lwm2m_server* const& list, Visit visit) {
    for (lwm2m_server* server = list; server != nullptr;) {
        const std::uint16_t id = server->id;
        visit(server);
        for (server = list; server != nullptr && server->id <= id;) server = server->next;
    }
}

// Of a server of either kind, or null. The bootstrap server comes first: another may have its id.
lwm2m_server* find_record(const lwm2m_context* context, std::uint16_t short_id);
void free_server(lwm2m_server* server);  // once its session is closed
inline bool is_registered(const lwm2m_server& server) {
    return server.status == STATE_REGISTERED || server.status == STATE_REG_UPDATE_PENDING;
}
// Whether the server may have a registration: one that is on its way may only tell a new address.
inline bool may_know_client(const lwm2m_server& server) {
    return is_registered(server) ||
           (server.status == STATE_REG_PENDING && server.knows_old_address);
}
// By its own wish, for a time.
inline bool is_disabled(const lwm2m_server& server) {
    return server.status == STATE_DEREGISTERED && (server.changes & kDisableRequested) != 0;
}
inline std::uint32_t disable_seconds(const lwm2m_server& server) {
    constexpr std::uint32_t kUsualSeconds = 86400;
    return server.disable_timeout != 0 ? server.disable_timeout : kUsualSeconds;
}

// The last update was in vain, or a restart owes one.
inline bool owes_update(const lwm2m_server& server) { return server.update_pause_s != 0; }
// It has answered the last update with 5.xx: the connection to a silent one is closed.
inline bool is_too_busy(const lwm2m_server& server) {
    return server.is_connected() && owes_update(server);
}
// An update is wanted, and at once: the next step sends it.
inline void want_update(lwm2m_server& server, std::uint8_t changes) {
    server.changes |= changes;
    repeat_update_at_once(server);
    raise(LWM2M_STEP_IND);
}
// An application's message was in vain, a value waits for a silent server, or an application wakes
// the client while the server is too busy: an update asks whether it knows the client. That may go
// on, so there is one in ten minutes, and the next one waits.
void doubt_registration(lwm2m_server& server);
// No notification reaches it until its lost update is repeated.
inline bool is_out_of_reach(const lwm2m_server& server) {
    return (!server.is_connected() || server.updated_for_notifications) &&
           server.update_due > lwm2m_gettime();
}

// Nobody has answered over this one of a dual call's families: the other one has its turn.
inline void change_family(lwm2m_server& server) { server.ipv6_failed = server.ip_family == kIpv6; }

const char* status_name(std::uint8_t status);
bool has_address(lwm2m_context* context, lwm2m_server* server);  // its data call is up

void persist_status(lwm2m_server* server);  // what outlasts a restart, or the module's sleep
// The server's window for power saving may have changed.
void vote(lwm2m_context* context, const lwm2m_server* server);
inline void note_activity() { lwm2m_client_data.last_activity = lwm2m_gettime(); }
// The same for a message, which also withdraws the vote for power saving: `vote_for_all`'s answer.
int note_message();

// For a log line that shows an address as a number.
inline unsigned word(const void* address) { return reinterpret_cast<std::uintptr_t>(address); }

// ---- Times

constexpr std::uint32_t later(std::uint32_t time, std::uint32_t seconds) {
    return time + std::min(seconds, UINT32_MAX - time);
}
inline void lower(std::uint32_t* timeout_s, std::uint32_t seconds) {
    *timeout_s = std::min(*timeout_s, seconds);
}
// Until it has, the step's time-out is lowered to it.
inline bool has_come(std::uint32_t time, std::uint32_t now, std::uint32_t* timeout_s) {
    if (now < time) lower(timeout_s, time - now);
    return now >= time;
}

inline std::uint32_t registration_end(const lwm2m_server& server) {
    return later(server.registration_time, server.lifetime);
}

// ---- Requests

inline constexpr std::uint16_t kLargestBlock = 512;
inline constexpr std::uint16_t kLongestWhole = 1024;  // goes out without blocks

struct FreeMessage {
    void operator()(coap_message* message) const { coap_message_free(message); }
};
using Message = std::unique_ptr<coap_message, FreeMessage>;

// Gives the lock up. The record anew, whether it is connected or not; null when it is gone. When
// the connection is under way, a step is raised at its end.
[[nodiscard]] lwm2m_server* open_connection(lwm2m_context* context, lwm2m_server* server);
// Whether a message has to wait until a handshake in another thread has ended, which raises a step.
// It is begun here when it is due after a long silence.
[[nodiscard]] bool awaits_handshake(lwm2m_context* context, lwm2m_server* server);

// Leaves the block of a response that is asked for; null: none was, and a long response begins with
// its first. False, and nothing, when there is no such block.
bool cut_block(const coap_block* asked, coap_message& response);

// A confirmable request; null on failure.
Message new_request(const lwm2m_server* server, coap::Code method);
// The server is `pending` from now on, or as before when the request could not be sent. Sending may
// take a handshake, so the stepping thread gives the lock up: find the server again afterwards.
[[nodiscard]] bool send_request(lwm2m_context* context, lwm2m_server* server, Message request,
                                lwm2m_server_status pending, coap_transaction_callback on_reply);

// For the body of such a callback: holds the engine's lock, and frees both messages.
class Reply {
  public:
    Reply(coap_session_id session, coap_transaction_info* info, coap_message* answer);

    // Null when the server, or that session of it, is gone.
    lwm2m_server* server() const { return server_; }
    const coap_message* answer() const { return answer_.get(); }  // null: none came
    bool is_invalid() const;  // one came, and its code is unknown or does not suit its type

  private:
    const EngineLock lock_;
    const Message request_, answer_;
    lwm2m_server* server_ = nullptr;
};

bool is_valid_message(const coap_message& message);

}  // namespace lwm2m_client
