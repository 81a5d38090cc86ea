/*
 * Keeps the context's list of observations, finds out whether the values under them differ from
 * what was read before, and sends notifications when the periods, the server and the session allow
 * it. A mark reads a path, compares its fingerprint with the stored one and sets `is_changed`;
 * `Lwm2m_ObserverProcess`, which must be called again and again, turns that into a call of the
 * observation's callback. A loss or a reset is matched by the message ID that
 * `Lwm2m_SetObserveMid` has stored, and changes the `Delivery` part, which the next pass reads.
 * Marks from other tasks are noted first and carried out at the start of a pass.
 */
#include "m2m/lwm2m/core/observe.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/kept.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/hooks.h"
#include "m2m/lwm2m/core/observation.h"
#include "m2m/lwm2m/core/security.h"
#include "m2m/lwm2m/core/servers.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_observers", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kNoObservationList = 3;
// Counted from a failed reading for a notification, so that the values are not asked for again in
// each pass.
constexpr int kPauseMs = 30'000;
// For a server that answers updates, and may never acknowledge a notification.
constexpr int kTrialPauseMs = 600'000;
// Of lost repetitions in a row. The loss that reaches this number sets no further trial.
constexpr std::uint8_t kMostRepetitions = 3;
constexpr int kShortestNatMs = 30'000;  // of silence, after which one may forget a connection

// Several loops free the entry they stand on, so the range must know the next one before the body
// runs.
Entries<Observation> all(const Lwm2mCoreContext* context) {
    return entries<Observation>(context->observations);
}

// The token is no part of the key: a peer that observes the same path with another token gets the
// same record.
Observation* find(const Lwm2mCoreContext* context, const Address& peer, const Path& path) {
    return find_entry<Observation>(context->observations, [&](const Observation& observation) {
        return observation.peer == peer && observation.path == path;
    });
}

// Looked up by address each time, as the observation stores no server number.
// `Lwm2m_MoveObservers` therefore has to follow a change of address.
int server_of(Lwm2mCoreContext* context, const Observation& observation) {
    return Lwm2mSecurity_GetShortServerIdByAddress(context, &observation.peer, kPreferRegistered);
}

void forget_values(Observation* observation, const Path& path) {
    for (CachedValue& cached : entries<CachedValue>(observation->cached)) {
        if (!path.covers(cached.path)) continue;
        ListHead_Remove(&cached);
        heap::free(&cached);
    }
}

void forget_marks(Observation* observation) {
    for (MarkedScope& scope : entries<MarkedScope>(observation->marked)) {
        ListHead_Remove(&scope);
        heap::free(&scope);
    }
}

// Null: no memory.
MarkedScope* scope_of(Observation* observation, const Path& path) {
    // Each marked path has a fingerprint of its own. With one for the whole observation of /3/0,
    // marks of /3/0/9 and /3/0/10 in turn would differ from each other every time, though no value
    // had changed.
    MarkedScope* scope = find_entry<MarkedScope>(
        observation->marked, [&](const MarkedScope& one) { return one.path == path; });
    if (scope != nullptr) return scope;
    // The new record's fingerprint is empty, so the first mark of a path finds a difference.
    scope = keep_record<MarkedScope>();
    if (scope == nullptr) return nullptr;
    scope->path = path;
    ListHead_AddTail(scope, &observation->marked);
    return scope;
}

// The observation owns `callback_context`. The same block may be handed in again, and freeing it
// then would leave the new pointer dangling.
void set_callback(Observation* observation, NotifyCallback callback, void* callback_context) {
    void* old = std::exchange(observation->callback_context, callback_context);
    if (old != nullptr && old != callback_context) m2mb_os_free(old);
    observation->callback = callback;
}

// Frees the lists and the callback's block before the record that leads to them. The caller must
// not touch the observation afterwards.
void remove(Observation* observation) {
    ListHead_Remove(observation);
    forget_values(observation, observation->path);
    forget_marks(observation);
    set_callback(observation, nullptr, nullptr);
    heap::free(observation);
}

// From here on steps and limits are measured from the numbers last read, also for those that had
// been held back.
void note_told(Observation* observation) {
    for (CachedValue& cached : entries<CachedValue>(observation->cached)) {
        cached.told = cached.latest;
    }
}

// ---- Marks

void mark(Lwm2mCoreContext* context, Observation* observation, const Path& changed,
          bool is_activation) {
    const auto [object, instance, resource] = changed;
    const int server = server_of(context, *observation);
    char fingerprint[kSha256TextSize] = "";
    // Besides the fingerprint, `compute_fingerprint` refreshes the cached numbers and
    // `is_below_minimum`, so it has to run before that flag is looked at.
    MarkedScope* scope = scope_of(observation, changed);
    if (scope == nullptr ||
        compute_fingerprint(context, observation, server, changed, fingerprint) != 0) {
        // The stored fingerprint and a pending change stay as they are, so a later mark that can
        // read still finds the difference.
        AGENT_TRACE(ERROR, "Lwm2m_MarkObserversChanged error.");
        return;
    }
    if (std::strcmp(fingerprint, scope->fingerprint) != 0) {
        // The attributes' limits hold back a single resource only. For a mark of an instance or an
        // object, a different fingerprint is enough.
        if (changed.depth() == 3 && observation->is_below_minimum) {
            AGENT_TRACE(DEBUG,
                        "Value of /%d/%d/%d changed for server %d, but ignore notify until minimum "
                        "requirements are reached.",
                        object, instance, resource, server);
        } else {
            observation->is_changed = true;
        }
    }
    // A change that was held back is not stored, so that small ones add up. With a step of 10 and
    // 40 told, 45 is passed over and the fingerprint remains that of 40; 52 is then weighed
    // against 40 and not against 45.
    if (!observation->is_changed) return;
    std::strcpy(scope->fingerprint, fingerprint);
    // The answer to the Observe request carries these values itself, so they count as told and
    // nothing is left pending.
    if (is_activation) {
        observation->is_changed = false;
        note_told(observation);
        AGENT_TRACE(DEBUG,
                    "Removing notification request since it is happening during the Observation "
                    "activation");
        return;
    }
    AGENT_TRACE(DEBUG,
                "All attributes checked out for server %d, Will notify change to /%d/%d/%d when "
                "possible.",
                server, object, instance, resource);
}

// No kernel call in here, so no other task gets in between.
void note(NotedChanges* noted, const Path& path) {
    Path* end = noted->paths + noted->count;
    // One note is enough, since the value is read only when the note is carried out. This is
    // tested before the room, so a repeated path loses nothing in a full table.
    if (std::find(noted->paths, end, path) != end) return;
    if (noted->count == NotedChanges::kRoom) {
        noted->has_lost_some = true;
        return;
    }
    noted->paths[noted->count++] = path;
}

// The table is taken and emptied before the reading, so marks that arrive meanwhile go into an
// empty one and wait for the next pass.
void carry_out_noted(Lwm2mCoreContext* context) {
    const NotedChanges noted = std::exchange(context->noted, {});
    for (const Path& path : std::span(noted.paths, noted.count)) {
        Lwm2m_MarkObserversChanged(context, path.object, path.instance, path.resource, false);
    }
    // Which paths found no room is unknown, so each observation is read again at its own path.
    if (noted.has_lost_some) Lwm2mCore_MarkAllChanged(context, nullptr);
}

// ---- The pass

struct Periods {
    std::int64_t minimum, maximum;
};

// Each period comes from the path or the nearest level above that sets it, else from the server's
// default. The type is signed, as `announce` subtracts the lead and may get below 0.
Periods periods_of(const Lwm2mCoreContext* context, int server, const Path& path) {
    const auto [value, is_set] = Lwm2mAttributes_Collect(context->attributes, server, path, true);
    return {is_set[kMinPeriod] ? static_cast<int>(value[kMinPeriod])
                               : Lwm2mServer_GetDefaultMinPeriod(context, server),
            is_set[kMaxPeriod] ? static_cast<int>(value[kMaxPeriod])
                               : Lwm2mServer_GetDefaultMaxPeriod(context, server)};
}

// Tells the host ahead of time, so that it can acknowledge.
void announce(Observation* observation, const Periods& periods, std::int64_t elapsed) {
    int lead = 0;
    if (observation->is_announced ||
        session().brant_lwm2m_sm_get_param(kSessionLeadSeconds, &lead) != 0) {
        return;
    }
    // With a minimum of 10 s and a lead of 5 s, a pending change is announced once `elapsed` is 6.
    // A maximum of 0 or less means that there is none.
    if ((observation->is_changed && elapsed > periods.minimum - lead) ||
        (periods.maximum > 0 && elapsed > periods.maximum - lead)) {
        // If the session could not be told, the flag stays false and the next pass tries again.
        observation->is_announced = tell_session(kNotifyInd);
    }
}

// The last one is still on its way, or waits for its server to come back. Then this one leaves with
// the newest values.
bool is_held_back(Lwm2mCoreContext* context, const Observation& observation, std::uint64_t now_ms) {
    // The message ID is -1 until one has been set, and the transport is not asked about that.
    return observation.loss == Loss::kUntilAnswer || now_ms < observation.pause_end_ms ||
           !Lwm2m_MayNotify(context, observation.peer) ||
           (observation.message_id > 0 && transport().coap_IsNotifying(observation.message_id));
}

void note_sent(Observation* observation, const Notification& sent, std::uint64_t now_ms) {
    // The time since the previous notification or the Observe, taken while the new time replaces
    // it.
    const std::uint64_t silence_ms = now_ms - std::exchange(observation->last_notified_ms, now_ms);
    note_told(observation);
    observation->is_changed = observation->is_announced = false;
    observation->pause_end_ms = 0;
    observation->sequence = sent.sequence;
    observation->is_awaited = sent.is_confirmable;
    // Must come before the next statement, which reads the result. `loss` is used up here, so a
    // repetition that gets lost can be told from a first loss.
    observation->is_repetition = std::exchange(observation->loss, Loss::kNone) == Loss::kToRepeat;
    observation->is_from_new_port =
        !observation->is_repetition && sent.peer.secure == 0 && silence_ms >= kShortestNatMs;
    if (sent.is_confirmable) {
        observation->next_trial_ms = 0;
    } else if (observation->next_trial_ms == 0) {
        // Only the first unconfirmed one sets the time. Were it moved by each, a value that
        // changes often would put off the trial for ever.
        observation->next_trial_ms = now_ms + kTrialPauseMs;
    }
}

void notify_if_due(Lwm2mCoreContext* context, Observation* observation, std::uint64_t now_ms) {
    // The observation's end is told anew when its message is lost.
    if (observation->is_end && observation->loss == Loss::kNone &&
        !transport().coap_IsNotifying(observation->message_id)) {
        // The closing message is no longer on its way and was not reported lost, so the record is
        // finished. It is freed here, hence the return.
        return remove(observation);
    }
    const int server = server_of(context, *observation);
    const Periods periods = periods_of(context, server, observation->path);
    // Whole seconds, rounded down. As the periods are compared with `>`, a minimum of 10 lets a
    // notification out at 11 s.
    const auto elapsed = static_cast<std::int64_t>((now_ms - observation->last_notified_ms) / 1000);
    const bool is_trial = observation->next_trial_ms != 0 && now_ms >= observation->next_trial_ms;
    // Without this a trial would not leave while the values stand still. It still waits for the
    // minimum period.
    if (is_trial) observation->is_changed = true;
    announce(observation, periods, elapsed);

    // A repetition does not wait for the minimum period: by then a NAT may have closed again what
    // the update has opened.
    const bool is_repetition = observation->loss == Loss::kToRepeat;
    const bool is_due = is_repetition || (observation->is_changed && elapsed > periods.minimum) ||
                        (periods.maximum > 0 && elapsed > periods.maximum);
    // Nothing is cleared on this way out, so the next pass judges the same change again.
    if (!is_due || is_held_back(context, *observation, now_ms)) return;
    if (!session().brant_lwm2m_sm_can_transmit()) {
        // The announcement may have come in an earlier session, which has ended since.
        if (!observation->is_asked_for) observation->is_asked_for = tell_session(kNotifyInd);
        return;
    }
    // A loss would have cleared `is_awaited`, and a message still on its way would have been held
    // back above. What remains is an acknowledgement.
    if (observation->is_awaited) observation->lost_repetitions = 0;  // it has been acknowledged
    // The number is stored by `note_sent` alone, so an attempt that fails does not use it up.
    // After lost repetitions, ordinary changes go unconfirmed, while repetitions and trials still
    // ask for an acknowledgement.
    const Notification notification{
        .peer = observation->peer,
        .path = observation->path,
        .content_format = observation->content_format,
        .token = {observation->token, observation->token_length},
        .sequence = observation->sequence + 1,
        .is_confirmable = observation->lost_repetitions == 0 || is_repetition || is_trial,
    };
    // The callback must not remove this observation, as its result is written there right after.
    const NotifyResult result =
        observation->callback(context, notification, observation->callback_context);
    // Also takes the mark off again: if a lost end is repeated and the values fit by then, the
    // observation goes on.
    observation->is_end = result == NotifyResult::kSentEnd;
    if (observation->is_end || result == NotifyResult::kSent) {
        note_sent(observation, notification, now_ms);
    }
    if (result == NotifyResult::kNotRead) observation->pause_end_ms = now_ms + kPauseMs;
}

}  // namespace

int Lwm2m_AddObserver(Lwm2mCoreContext* context, const Address& peer,
                      std::span<const std::uint8_t> token, const Path& path, int content_format,
                      NotifyCallback callback, void* callback_context) {
    // A longer token would not fit into the record's array. On failure, here or for lack of
    // memory, `callback_context` has not been taken over and is still the caller's.
    if (context == nullptr || callback == nullptr || token.size() > kTokenLimit) return kFailed;
    Observation* observation = find(context, peer, path);
    // A server that asks again, as for a lost answer, passes over numbers that it has had.
    const bool goes_on =
        observation != nullptr &&
        std::ranges::equal(token, std::span(observation->token, observation->token_length));
    if (observation == nullptr) {
        observation = keep_record<Observation>();
        if (observation == nullptr) {
            AGENT_TRACE(ERROR, "Error allocating memory\n");
            return kFailed;
        }
        observation->peer = peer;
        observation->path = path;
        ListHead_AddTail(observation, &context->observations);
    }
    // The answer to the Observe counts as the first notification, so both periods begin now.
    observation->last_notified_ms = Lwm2mCore_GetTickCountMs();
    set_callback(observation, callback, callback_context);
    observation->content_format = content_format;
    std::ranges::copy(token, observation->token);
    observation->token_length = token.size();
    // With the same token, 4 is followed by 5; with another, the count begins at 1. The comparison
    // had to be made before the token was overwritten.
    observation->sequence = goes_on ? observation->sequence + 1 : 1;
    // Resets the base part alone; token, sequence and time stay. The message ID becomes -1, so a
    // late report about an earlier notification no longer finds this observation.
    static_cast<Delivery&>(*observation) = {};
    forget_values(observation, path);
    forget_marks(observation);
    // Only this one: what other peers are still to be told of the same path stays pending.
    mark(context, observation, path, true);
    // Answered even if `mark` could not read. The fingerprint is then missing, and the next mark
    // that succeeds counts as a change.
    return observation->sequence;
}

int Lwm2m_CancelObserve(Lwm2mCoreContext* context, const Address& peer, const Path& path) {
    Observation* observation = context != nullptr ? find(context, peer, path) : nullptr;
    if (observation == nullptr) {
        AGENT_TRACE(LOG, "Cancel Observe /%d/%d/%d. Not Found.", path.object, path.instance,
                    path.resource);
        return kFailed;
    }
    remove(observation);
    return 0;
}

int Lwm2m_SetObserveMid(Lwm2mCoreContext* context, const Address& peer, const Path& path,
                        int message_id) {
    Observation* observation = context != nullptr ? find(context, peer, path) : nullptr;
    if (observation == nullptr) {
        AGENT_TRACE(ERROR, "Error setting MID %d for Observe /%d/%d/%d. Not Found.", message_id,
                    path.object, path.instance, path.resource);
        return kFailed;
    }
    observation->message_id = message_id;
    return 0;
}

int Lwm2m_ResetObserveByMid(Lwm2mCoreContext* context, const Address& peer, int message_id) {
    if (context == nullptr) return kFailed;
    for (Observation& observation : all(context)) {
        if (observation.peer != peer || observation.message_id != message_id) continue;
        // The server may have forgotten the whole registration, or not know our address any more.
        Lwm2mServer_RequestUpdate(context, server_of(context, observation), 0);
        // Asked for after the update, since `server_of` needs the observation that may be removed
        // here.
        if (observation.is_from_new_port) {
            observation.is_awaited = false;
            observation.loss = Loss::kUntilAnswer;
            observation.message_id = -1;  // on a slow network copies of it are reset, too
        } else {
            remove(&observation);
        }
        return 0;
    }
    AGENT_TRACE(LOG, "Error resetting Observe by MID %d. Not Found.", message_id);
    return kFailed;
}

bool Lwm2m_MayNotify(Lwm2mCoreContext* context, const Address& peer) {
    // Without a context there is no record of a server that could hold anything back.
    if (context == nullptr) return true;
    const int server = Lwm2mSecurity_GetShortServerIdByAddress(context, &peer, kPreferRegistered);
    const Server* record = Lwm2mServer_Find(context, server);
    return record != nullptr && record->has_registration() && !record->is_session_doubtful;
}

void Lwm2m_LoseNotification(Lwm2mCoreContext* context, int message_id) {
    if (context == nullptr) return;
    for (Observation& observation : all(context)) {
        if (observation.message_id != message_id) continue;
        const int server = server_of(context, observation);
        if (Lwm2mServer_Find(context, server) == nullptr) return;
        observation.is_awaited = false;
        // A first loss, or one while the server is in doubt, waits for the server's answer. A lost
        // repetition does not, since the server has just answered and still did not acknowledge.
        if (!observation.is_repetition || !Lwm2m_MayNotify(context, observation.peer)) {
            observation.loss = Loss::kUntilAnswer;
            Lwm2mServer_CheckSession(context, server);
        } else if (++observation.lost_repetitions < kMostRepetitions) {
            // The first and second lost repetition in a row set a trial ten minutes ahead; the
            // third does not, and then `Lwm2m_TellLostAgain` takes over.
            observation.next_trial_ms = Lwm2mCore_GetTickCountMs() + kTrialPauseMs;
        }
    }
}

void Lwm2m_TellLostAgain(Lwm2mCoreContext* context, int short_server_id) {
    if (context == nullptr) return;
    Server* record = Lwm2mServer_Find(context, short_server_id);
    // The answer may have come to an address that the agent has left since.
    if (record != nullptr) {
        // Doubt remains while an update with the new address is still to be sent.
        record->is_session_doubtful = (record->update_content & kUpdateAddress) != 0;
    }
    for (Observation& observation : all(context)) {
        const bool is_given_up = observation.lost_repetitions >= kMostRepetitions;
        if ((observation.loss != Loss::kUntilAnswer && !is_given_up) ||
            server_of(context, observation) != short_server_id) {
            continue;
        }
        // From 3 to 2, so the loss of this repetition makes it 3 again: one attempt for each
        // answer, and no trial in between.
        if (is_given_up) --observation.lost_repetitions;  // once more with each update
        observation.loss = Loss::kToRepeat;
        observation.is_changed = true;
    }
}

// `context` must not be null here.
void Lwm2m_MoveObservers(Lwm2mCoreContext* context, const Address& from, const Address& to) {
    for (Observation& observation : all(context)) {
        if (observation.peer == from) observation.peer = to;
    }
}

void Lwm2m_RemoveObserversOfPath(Lwm2mCoreContext* context, const Path& path) {
    if (context == nullptr) return;
    for (Observation& observation : all(context)) {
        // An observation above the path lives on, but forgets the numbers below it, so that a new
        // instance with the same ID is not measured against the old one's. Its fingerprints stay,
        // and show the removal as a change.
        path.covers(observation.path) ? remove(&observation) : forget_values(&observation, path);
    }
}

void Lwm2m_RemoveAllObservers(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    for (Observation& observation : all(context)) remove(&observation);
}

int Lwm2m_MarkObserversChanged(Lwm2mCoreContext* context, int object, int instance, int resource,
                               bool is_activation) {
    if (context == nullptr) return kNoObservationList;
    const Path changed{object, instance, resource};
    for (Observation& observation : all(context)) {
        // A mark reaches observations of the same path or above: one of /3/0/9 reaches /3/0, but
        // one of /3 does not reach /3/0/9.
        if (!observation.path.covers(changed)) continue;
        // No notification could show it.
        if (resource >= 0 && definition_is_readable(context->definitions, object, resource) != 1) {
            // Readability depends on the marked resource and not on the observation, so the others
            // need not be looked at.
            break;
        }
        mark(context, &observation, changed, is_activation);
    }
    return 0;
}

void Lwm2mCore_MarkAllChanged(Lwm2mCoreContext* context,
                              bool (*is_skipped)(Lwm2mCoreContext* context, int object)) {
    if (context == nullptr) return;
    for (Observation& observation : all(context)) {
        if (is_skipped != nullptr && is_skipped(context, observation.path.object)) continue;
        mark(context, &observation, observation.path, false);
    }
}

void Lwm2m_WeighHeldBack(Lwm2mCoreContext* context, const Path& path) {
    for (Observation& observation : all(context)) {
        for (const CachedValue& cached : entries<CachedValue>(observation.cached)) {
            // With 60 told and 90 held back, a new limit of 80 lies between the two, and this mark
            // lets the 90 out. Numbers already told are left alone.
            if (cached.latest == cached.told || !path.covers(cached.path)) continue;
            mark(context, &observation, cached.path, false);
        }
    }
}

void Lwm2mCore_MarkChanged(Lwm2mCoreContext* context, const Path& path) {
    // Spares the reading or the note when nobody observes the path. It is also the test for a null
    // context, which the next line relies on.
    if (!Lwm2mCore_IsObserved(context, path)) return;
    if (m2mb_os_taskSelf() != context->task) return note(&context->noted, path);
    Lwm2m_MarkObserversChanged(context, path.object, path.instance, path.resource, false);
}

bool Lwm2mCore_IsObserved(const Lwm2mCoreContext* context, const Path& path) {
    return context != nullptr &&
           find_entry<Observation>(context->observations, [&](const Observation& observation) {
               return observation.path.covers(path);
           }) != nullptr;
}

void Lwm2m_ObserverProcess(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    // Done without a network, too, so that the table of notes is emptied and the changes are
    // pending when it returns.
    carry_out_noted(context);
    if (!brant_lwm2m_get_network_ready()) return;
    const std::uint64_t now_ms = Lwm2mCore_GetTickCountMs();
    for (Observation& observation : all(context)) notify_if_due(context, &observation, now_ms);
}
