// When a refused registration, a lost update or a failed bootstrap is tried again, and when that
// leads to a bootstrap. A cycle is WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE. A new data call, a restart
// or an SMS may end a pause early.
//
// A refused registration, or one that has failed, is tried again in the next cycle, and within the
// hour by a module that stays awake. Only 4.12 first has the client try version 1.0. Where the
// failure leads to a bootstrap, the factory reset comes at once, but the bootstrap server is not
// asked before that cycle; a module that stays awake waits for an hour at most. With
// PER_REGSTATUS_FEAT and other servers beside it, only a failure after that cycle has begun leads
// there, and then without a wait.
//
// A registration that meets silence, or 5.xx, is repeated. With REG_RETRY_MAXTIMEOUT: after
// REG_RETRY_TIMEOUT, then each time after REG_RETRY_EXPONENT times as long, until a pause has
// reached that maximum; then it has failed. Without: after half a minute to a minute, then each
// time after twice as long, up to `longest_pause`, for ever. Only where a failure leads to a
// bootstrap does this end: before a pause of an hour, or of a shorter cycle. A module that may
// sleep goes on from there, as long as a pause ends within a longer cycle.
//
// A lost update, also one that meets 5.xx, leaves the server registered. It is repeated after half
// a minute to a minute, then each time after twice as long, up to an hour; when the lifetime has
// ended, a registration follows. The same holds for a registration that only tells a new address.
//
// A bootstrap request that meets silence, 4.00 or 4.03, or that nothing follows, is repeated like a
// registration with REG_RETRY_MAXTIMEOUT. Without that, or after any other refusal, it has failed.
//
// A failed bootstrap is tried again after half an hour, then each time after twice as long, up to a
// day, and up to a half more; at the latest in the next cycle, and within the hour by a module that
// stays awake.
//
// Without a data call nothing has failed: the server is asked over the next one. But where each
// call ends soon, a module that may sleep takes a bootstrap for failed, and waits for no cycle.
#pragma once

#include "dataservices/iot_app/lwm2m/engine/context.h"

namespace lwm2m_client {

// When the server's next request is due, as long as nothing else happens. For every status in which
// only time has to pass: the steps wait for it, and power saving may sleep until then.
std::uint32_t due_time(const lwm2m_server& server);
std::uint32_t seconds_until_due(const lwm2m_server& server);
void log_wait(const lwm2m_server& server);

// Without a schedule. Only a module that sleeps between has reason to wait for a cycle, which may
// be a day.
std::uint32_t longest_pause();
// Begins the next wait of the schedule. False when the schedule has ended.
[[nodiscard]] bool schedule_retry(lwm2m_server* server, lwm2m_server_status waiting);
// The next cycle begins after the configured time; without a data call, as soon as there is one.
void fail_server(lwm2m_server* server, lwm2m_server_status failed);

// Whether a failed registration does not lead to a bootstrap yet.
bool has_another_try(const lwm2m_context& context, const lwm2m_server& failed);
// Between the factory reset and the bootstrap. Nobody is asked meanwhile.
std::uint32_t pause_before_bootstrap(const lwm2m_context& context, std::uint32_t now);
// After one that has failed.
void schedule_next_bootstrap(lwm2m_server& server);

// What the lost update has told is still to be told. The pauses grow, also over restarts.
void repeat_update_later(lwm2m_server* server);
// A lost update is repeated before its time. Where that is in vain, the pause begins anew, but does
// not grow.
void repeat_update_at_once(lwm2m_server& server);
// The same for a registration or a bootstrap in vain, but a registration's next pause grows by what
// has passed of this one.
void retry_at_once(lwm2m_server& server);

}  // namespace lwm2m_client
