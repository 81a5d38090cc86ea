// The Server object: one record for each management server, which also holds the state of the
// registration with it. A bootstrap frees the records; keep the short server id across a wait.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/core/security.h"

enum class Lwm2mRegistrationState : std::uint8_t {
    kNotRegistered = 0,
    kRegister = 1,
    kRegistering = 2,
    kRegistered = 3,
    kDeregister = 4,
    kDeregistering = 5,
    kRegisterFailed = 6,
    kRegisterFailedRetry = 7,
    kUpdatingRegistration = 8,
    kUpdateRetry = 9,
    kSuspend = 10,
    kSuspending = 11,
    kSuspended = 12,
};

namespace lwm2m {

namespace server {
enum Resource : int {
    kShortServerId = 0,
    kLifetime = 1,
    kDefaultMinPeriod = 2,
    kDefaultMaxPeriod = 3,
    kDisable = 4,
    kDisableTimeout = 5,
    kNotificationStoring = 6,
    kBinding = 7,
    kUpdateTrigger = 8,
};
}  // namespace server

// Bits: what an update has to carry.
inline constexpr int kUpdateLifetime = 1;
inline constexpr int kUpdateBinding = 2;
inline constexpr int kUpdateObjects = 4;
inline constexpr int kUpdateNumber = 8;
inline constexpr int kUpdateAddress = 16;  // which the update itself tells

inline constexpr std::int32_t kOneDaySeconds = 86400;

// Times are those of `Lwm2mCore_GetTickCountMs`, periods are seconds.
struct Server : ListHead {
    int instance = 0;

    char location[128] = "";
    Lwm2mRegistrationState state = Lwm2mRegistrationState::kNotRegistered;
    std::uint64_t last_attempt_ms = 0;  // behind an answer somewhat earlier, by a draw
    std::uint64_t last_registration_ms = 0;
    std::uint64_t last_wake_up_ms = 0;
    std::int32_t attempts = 0;
    std::int32_t retry_wait_ms = 0;
    bool has_refused = false;         // the last request; otherwise it was silent
    std::int32_t update_wait_ms = 0;  // between repetitions of one that nobody answers
    bool is_back = false;             // has asked something since it answers no updates
    bool is_update_required = false;  // until the next one leaves
    int update_content = 0;           // what the server has not heard yet; until it has answered
    char number[50] = "";             // the subscriber's, as the server was told last
    // The next update begins with a handshake, and notifications wait for its answer.
    bool is_session_doubtful = false;
    bool is_event_announced = false;

    std::int32_t lifetime_lower_bound = 0;
    std::int32_t lifetime = kOneDaySeconds;
    std::int32_t short_server_id = 0;
    std::int32_t default_min_period = 0;
    std::int32_t default_max_period = kOneDaySeconds;  // -1: none
    std::int32_t disable_timeout = kOneDaySeconds;
    std::uint8_t notification_storing = 1;
    char binding[7] = "U";
    std::int32_t vzw_hold_off = 0;
    std::uint8_t vzw_is_registered = 0;

    bool has_server() const { return short_server_id != kNoServer; }
    bool is_registered() const {
        return state == Lwm2mRegistrationState::kRegistered ||
               state == Lwm2mRegistrationState::kUpdatingRegistration;
    }
    // Also while updates stay without an answer.
    bool has_registration() const {
        return is_registered() || state == Lwm2mRegistrationState::kUpdateRetry;
    }
    // Negative: the server may have forgotten the registration.
    std::int64_t lifetime_left_ms(std::uint64_t now_ms) const {
        return std::int64_t{lifetime} * 1000 -
               static_cast<std::int64_t>(now_ms - last_registration_ms);
    }
    bool is_disabled() const {
        return state >= Lwm2mRegistrationState::kSuspend &&
               state <= Lwm2mRegistrationState::kSuspended;
    }
};

}  // namespace lwm2m

void Lwm2mServer_Define(Lwm2mCoreContext* context);
// Only the record; `Lwm2mCore_CreateObjectInstance` makes the instance with it. Null when there is
// one already, or no memory.
lwm2m::Server* Lwm2mServer_AddServerObject(Lwm2mCoreContext* context, int instance);
void Lwm2mServer_ObjectDeleteHandler(Lwm2mCoreContext* context);  // deletes all instances
int Lwm2mCore_GetServerCount(const Lwm2mCoreContext* context);    // of those that `has_server`

// ---- By short server id. Behind each stands its answer without such a server.

lwm2m::Server* Lwm2mServer_Find(const Lwm2mCoreContext* context, int short_server_id);      // null
int Lwm2mServer_GetDefaultMinPeriod(const Lwm2mCoreContext* context, int short_server_id);  // 0
int Lwm2mServer_GetDefaultMaxPeriod(const Lwm2mCoreContext* context, int short_server_id);  // 60
int Lwm2mServer_GetLifetime(const Lwm2mCoreContext* context, int short_server_id);          // -1
int Lwm2mServer_GetBinding(const Lwm2mCoreContext* context, int short_server_id, char* out,
                           std::size_t size);  // -1; else the length
// False.
bool Lwm2mServer_GetNotificationStoring(const Lwm2mCoreContext* context, int short_server_id);
bool Lwm2mServer_IsRegistered(const Lwm2mCoreContext* context, int short_server_id);
bool Lwm2mServer_IsNotRegistered(const Lwm2mCoreContext* context, int short_server_id);
bool Lwm2mServer_IsDisabled(const Lwm2mCoreContext* context, int short_server_id);
// A server that may have lost its session gets an update before anything else, over a new one.
void Lwm2mServer_CheckSession(Lwm2mCoreContext* context, int short_server_id);
// The agent has a new data call. A server that has left its registration without an answer is asked
// again at once. After a new address the others get an update, as above: also behind a request that
// is on its way, whose answer may have come to the old one.
void Lwm2mServer_NoteNewCall(Lwm2mCoreContext* context, bool has_new_address);
// A server that asks something is there again: an update that it has left without an answer is
// repeated soon, but only once, as one that goes on asking may still answer none.
void Lwm2mServer_NoteRequest(Lwm2mCoreContext* context, int short_server_id);

// ---- By instance: null or -1 when there is none

lwm2m::Server* Lwm2mServer_FindInstance(const Lwm2mCoreContext* context, int instance);
int Lwm2mServer_GetShortServerId(const Lwm2mCoreContext* context, int instance);
// Its attempts count from 0 again.
int Lwm2mServer_SetRegistrationState(Lwm2mCoreContext* context, int instance,
                                     Lwm2mRegistrationState state);
// When an SMS woke the agent for it. One that had been given up is registered with at once. Answers
// the short server id.
int Lwm2mServer_SetWakeUpTime(Lwm2mCoreContext* context, int instance, std::uint64_t time_ms);

// ---- For the next pass of the registration

// Of one server, or of all with `kNoServer`; only where the agent is registered.
void Lwm2mServer_RequestUpdate(Lwm2mCoreContext* context, int short_server_id, int content);
// Of all, once the client is bootstrapped and has loaded what it was given.
void Lwm2m_SetUpdateRegistration(Lwm2mCoreContext* context);
void Lwm2mCore_UpdateAllServers(Lwm2mCoreContext* context, Lwm2mRegistrationState state);
void Lwm2mCore_DeregisterAllServers(Lwm2mCoreContext* context);
