// Who is notified in this step, and how. A watcher counts as told when its notification has left,
// or is held back for it; one that is lost makes it due again.
#include <bit>
#include <cmath>
#include <utility>

#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/lwm2m/engine/held.h"
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/messages.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"

IOTAPP_LOG_SOURCE("observe");

using namespace lwm2m_client;

namespace {

constexpr double kLeastChange = 1e-5;
// Of a capability: the object says whether they are reported.
constexpr std::uint16_t kAttachedResource = 3, kEnabledResource = 4;
// Some servers answer updates, and never acknowledge a notification.
constexpr std::uint8_t kMostLosses = 3;

// Sending gives the engine's lock up, so it waits until the lists have been walked.
class Outbox {
  public:
    explicit Outbox(lwm2m_context* context) : context_(context) {}
    Outbox(const Outbox&) = delete;

    // A new notification of that watcher, for the caller to fill; null when it cannot go out now.
    coap_message* add(const lwm2m_watcher& watcher) {
        lwm2m_server* const server = watcher.server;
        if (!server->is_connected() || !has_address(context_, server)) return nullptr;
        if (awaits_handshake(context_, server)) return nullptr;
        Message message = new_response(*server, coap::kContent, watcher.token);
        if (!message) return LWM2M_LOG(ERROR, " dxi_coap_create_message failed"), nullptr;
        const bool may_be_lost = is_repeated(watcher) && !coap_may_be_forgotten(server->session);
        if (!may_be_lost && watcher.lost_count < kMostLosses) message->type = coap::kConfirmable;
        auto* const entry = static_cast<Entry*>(lwm2m_malloc(sizeof(Entry)));
        if (entry == nullptr) return LWM2M_LOG(ERROR, "Malloc failed"), nullptr;
        *entry = {nullptr, server->session, message.release()};
        *std::exchange(end_, &entry->next) = entry;
        return entry->message;
    }

    void send() {
        if (first_ == nullptr) return;
        bool is_sent = false;
        while (first_ != nullptr) {
            const heap::Ptr<Entry> entry(std::exchange(first_, first_->next));
            is_sent |= send_response(context_, entry->session, Message(entry->message));
        }
        is_sent ? note_message() : vote_for_all(context_);
        LWM2M_LOG(HIGH, "Last active time - %u", lwm2m_client_data.last_activity);
    }

  private:
    struct Entry {
        Entry* next;
        coap_session_id session;
        coap_message* message;
    };

    // Within a day, by the longest period: what is lost then does little harm.
    bool is_repeated(const lwm2m_watcher& watcher) const {
        constexpr std::uint32_t kDay = 86400;
        for (const lwm2m_observed& observed : each(context_->observed)) {
            if (find_watcher(&observed, watcher.server) != &watcher) continue;
            const std::uint32_t most = periods_of(observed, watcher).most();
            return most != 0 && most <= kDay;
        }
        return false;
    }

    lwm2m_context* const context_;
    Entry* first_ = nullptr;
    Entry** end_ = &first_;
};

void start_period(lwm2m_watcher& watcher) {
    watcher.last_time = lwm2m_gettime();
    watcher.has_changed = false;
    watcher.pmin_wait_count = 0;
}

void note_departure(lwm2m_watcher& watcher, const coap_message& message) {
    watcher.underway = {watcher.server->session, message.type == coap::kConfirmable,
                        watcher.last_time, watcher.sent_value};
    watcher.last_message_id = message.id;
}

// The server knows what it knew before, or the lost value if that has come all the same. So it is
// told again, also when the value is as before.
void take_back(lwm2m_watcher& watcher) {
    const auto lost = std::exchange(watcher.underway, {});
    watcher.last_value = watcher.sent_value = lost.sent_value;
    watcher.last_time = lost.last_time;
    watcher.pmin_wait_count = 0;
    watcher.has_changed = true;
    watcher.is_compared = false;
}

// Where the last notification is by now.
void follow_departure(lwm2m_watcher& watcher) {
    if (watcher.underway.session == 0 || watcher.awaits_acknowledgement()) return;
    if (watcher.underway.session != watcher.server->session) {
        take_back(watcher);  // it may have gone with its connection
    } else if (watcher.lost_count < kMostLosses) {
        watcher.underway = {};
    }
}

void remember(lwm2m_watcher& watcher, const Reading& reading) {
    watcher.last_value =
        number_in(reading.path, reading.count, reading.values).value_or(watcher.last_value);
    start_period(watcher);
}

// False when it must wait on.
bool release(lwm2m_pending_notify& held, Outbox& outbox) {
    lwm2m_watcher& watcher = *held.watcher;
    const lwm2m_server& server = *watcher.server;
    if (is_disabled(server))
        return LWM2M_LOG(HIGH, "server: %d is in disable timeout", server.id), false;
    // One after the other, and none before the server has been heard.
    if (watcher.awaits_acknowledgement() || server.updated_for_notifications) return false;
    LWM2M_LOG(HIGH, "Sending pending notify for watcherP: %p to server : %d", &watcher, server.id);
    const bool may_hear = server.status == STATE_REGISTERED && !server.knows_old_address;
    coap_message* const message = may_hear ? outbox.add(watcher) : nullptr;
    if (message == nullptr) return false;
    coap_set_observe(message, held.number);
    coap_set_content_format(message, held.format);
    coap_set_payload(message, std::exchange(held.payload, nullptr), held.length);
    note_departure(watcher, *message);
    if (watcher.stored_count == 1) watcher.sent_value = watcher.last_value;
    // A change since then is still to be told.
    watcher.last_time = lwm2m_gettime();
    watcher.pmin_wait_count = 0;
    return true;
}

void release_held(lwm2m_context* context, Outbox& outbox) {
    for (lwm2m_pending_notify** link = &context->pending_notifications; *link != nullptr;) {
        if (release(**link, outbox)) {
            remove_held(link);
        } else {
            link = &(*link)->next;
        }
    }
}

// The answer that begins its observation comes before any notification.
bool awaits_position(lwm2m_uri path) {
    const auto begins = [](void* item, void* wanted) -> int {
        const auto& read = *static_cast<const LocationRead*>(item);
        return read.is_observation && read.path == *static_cast<const lwm2m_uri*>(wanted);
    };
    return q_linear_search(&location_reads, begins, &path) != nullptr;
}

bool is_muted(lwm2m_context* context, const lwm2m_uri& path) {
    if (path.object_id == kLocationObject) return awaits_position(path);
    if (path.object_id != kCapabilityObject || !path.has(LWM2M_URI_RESOURCE)) return false;
    if (path.resource_id != kAttachedResource && path.resource_id != kEnabledResource) return false;
    lwm2m_object* const object = lwm2m_idlist_find(context->objects, kCapabilityObject);
    bool is_enabled = false;
    return object != nullptr && object->notify_check != nullptr &&
           object->notify_check(path.instance_id, object, &is_enabled) == coap::kChanged &&
           !is_enabled;
}

// A number as it was last notified, and as it is.
struct Movement {
    bool crosses_below(double line) const { return (from < line) != (to < line); }
    bool crosses_above(double line) const { return (from > line) != (to > line); }

    double from, to;
};

// One active watcher's part of a step.
class Look {
  public:
    Look(lwm2m_context* context, const lwm2m_observed& observed, lwm2m_watcher& watcher,
         std::uint32_t now)
        : context_(context),
          watcher_(watcher),
          server_(*watcher.server),
          serving_(context, &server_),
          reading_(observed.path),
          periods_(periods_of(observed, watcher)),
          now_(now) {}

    // False when the path cannot be read for anybody.
    bool take(Outbox& outbox, std::uint32_t* timeout_s) {
        watcher_.is_unreadable = false;
        // Nobody knows how long ago the server was told: the value is due, if it is by time.
        if (watcher_.last_time > now_) watcher_.last_time = now_ - std::min(now_, periods_.most());
        const bool is_resource = reading_.path.has(LWM2M_URI_RESOURCE);
        if (is_resource && !fetch()) return watcher_.is_unreadable;
        follow_departure(watcher_);
        compare();
        LWM2M_LOG(HIGH, "Max period is %d", periods_.most());

        if (watcher_.awaits_acknowledgement()) {
            LWM2M_LOG(HIGH, "The last notification is still on its way");
        } else if (is_due_by_change() || is_due_by_time()) {
            watcher_.pmin_wait_count = 0;  // there is something to tell
            if (!is_resource && !fetch()) return watcher_.is_unreadable;
            if (reading_.serialize(watcher_.format) == coap::kContent) notify(outbox);
        } else {
            count_periods();
        }

        // Behind the minimum period, the value is looked at as often as the client steps at all.
        LWM2M_LOG(HIGH, "Min period is %d", periods_.pmin);
        const std::uint32_t rest_s = periods_.pmin - std::min(elapsed(), periods_.pmin);
        if (rest_s < *timeout_s) LWM2M_LOG(HIGH, "Updating timeout to : %d", rest_s);
        lower(timeout_s, rest_s);
        return true;
    }

  private:
    std::uint32_t elapsed() const { return now_ - std::min(watcher_.last_time, now_); }

    bool fetch() {
        const std::uint8_t result = reading_.fetch(context_, &server_);
        watcher_.is_unreadable = result == coap::kUnauthorized;
        return result == coap::kContent;
    }

    void compare() {
        if (!number_in(reading_.path, reading_.count, reading_.values)) return;
        LWM2M_LOG(HIGH, "storeValue is true");
        is_in_doubt_ = watcher_.has_changed && !watcher_.is_compared;
        if (is_in_doubt_) return;
        watcher_.is_compared = true;
        const lwm2m_value& read = *reading_.values;
        const bool is_integer = read.type == LWM2M_TYPE_INTEGER;
        if (is_integer) {
            const auto last = static_cast<std::int64_t>(watcher_.last_value);
            movement_ = {static_cast<double>(last), static_cast<double>(read.value.integer)};
            watcher_.has_changed = last != read.value.integer;
        } else {
            movement_ = {std::bit_cast<double>(watcher_.last_value), read.value.number};
            watcher_.has_changed = std::abs(movement_->to - movement_->from) >= kLeastChange;
        }
        LWM2M_LOG(HIGH, "%s value %s", is_integer ? "integer" : "float",
                  watcher_.has_changed ? "changed" : "did not change");
    }

    bool because(const char* reason) const {
        LWM2M_LOG(HIGH, "Notify %s for watcher :%p", reason, &watcher_);
        return true;
    }

    bool meets_conditions() const {
        const lwm2m_attributes* const wanted = watcher_.attributes;
        if (wanted == nullptr || wanted->set == 0 || is_in_doubt_)
            return because("with no conditions");
        if (!wanted->has(LWM2M_ATTRIBUTE_GT | LWM2M_ATTRIBUTE_LT | LWM2M_ATTRIBUTE_ST)) return true;
        if (!movement_) return false;
        if (wanted->has(LWM2M_ATTRIBUTE_LT) && movement_->crosses_below(wanted->less_than))
            return because("on lower treshold crossing");
        if (wanted->has(LWM2M_ATTRIBUTE_GT) && movement_->crosses_above(wanted->greater_than))
            return because("on lower upper crossing");
        return wanted->has(LWM2M_ATTRIBUTE_ST) &&
               std::abs(movement_->to - movement_->from) >= wanted->step &&
               because("on step condition");
    }

    bool is_due_by_change() const {
        if (!watcher_.has_changed || (periods_.most() != 0 && periods_.most() == periods_.pmin))
            return false;
        return meets_conditions() && elapsed() >= periods_.pmin && because("on minimal period");
    }

    bool is_due_by_time() const {
        const std::uint32_t most = periods_.most();
        if (most == 0) return false;
        const std::uint32_t early = early_seconds(*context_, reading_.path, most);
        return elapsed() >= std::max(most - early, periods_.pmin) && because("on maximal period");
    }

    void count_periods() {
        if (elapsed() == 0) return;
        const std::uint32_t periods = periods_.pmin != 0 ? elapsed() / periods_.pmin : 0;
        watcher_.pmin_wait_count = std::min<std::uint32_t>(periods, UINT8_MAX);
        LWM2M_LOG(HIGH, "pmin_wait_count is %d", watcher_.pmin_wait_count);
    }

    // In any other status of its server, the watcher stays due.
    void notify(Outbox& outbox) {
        if (is_disabled(server_)) return hold_while_disabled();
        // What is held would be lost with the power, and another try would only take as long.
        if (may_sleep(*context_) && is_out_of_reach(server_)) return;
        if (lwm2m_client_data.is_asleep || server_.updated_for_notifications)
            return hold_until_updated();
        if (server_.status != STATE_REGISTERED) return;
        note_silence(server_);
        if (server_.knows_old_address) return hold_until_updated();
        coap_message* const message = outbox.add(watcher_);
        if (message == nullptr) return;
        LWM2M_LOG(HIGH, "Sending notify on watcher: %p to %d server", &watcher_, server_.id);
        note_notification(watcher_, reading_, *message);
        reading_.put_into(*message);
    }

    void hold_while_disabled() {
        if (!server_.stores_notifications)
            return LWM2M_LOG(HIGH, "Skip sending observe operation as device is disabled");
        LWM2M_LOG(HIGH, "Adding notifications into pending list for disable timeout");
        if (hold(context_, watcher_, reading_)) remember(watcher_, reading_);
    }

    // The update's reply wakes the client.
    void hold_until_updated() {
        LWM2M_LOG(HIGH,
                  "Adding notifications of watcher %p into pending list for sleep state and send "
                  "Reg update",
                  &watcher_);
        if (hold(context_, watcher_, reading_)) remember(watcher_, reading_);
        if (std::exchange(server_.updated_for_notifications, true)) {
            // The server may be back long before its lost update is repeated.
            if (is_out_of_reach(server_)) doubt_registration(server_);
            return;
        }
        LWM2M_LOG(HIGH, "Sending Reg update");
        registration_update(context_, server_.id, false);
    }

    lwm2m_context* const context_;
    lwm2m_watcher& watcher_;
    lwm2m_server& server_;
    const Serving serving_;
    Reading reading_;
    const Periods periods_;
    const std::uint32_t now_;
    std::optional<Movement> movement_;
    bool is_in_doubt_ = false;  // it is not known which number the server has
};

// False when nobody can be told of the path now.
bool look_at(lwm2m_context* context, const lwm2m_observed& observed, std::uint32_t now,
             Outbox& outbox, std::uint32_t* timeout_s) {
    if (is_muted(context, observed.path)) return false;
    for (lwm2m_watcher& watcher : each(observed.watchers)) {
        if (!watcher.is_served()) continue;
        if (!Look(context, observed, watcher, now).take(outbox, timeout_s)) return false;
    }
    return true;
}

// Asks by an update. Until the server answers that, its notifications are held.
void ask_whether_there(lwm2m_server& server) {
    if (!is_registered(server) || std::exchange(server.updated_for_notifications, true)) return;
    LWM2M_LOG(HIGH, "Sending Reg update");
    want_update(server, kUpdateNeeded);
}

// Of a confirmable notification.
void on_answer(coap_session_id session, coap_transaction_info* info, coap_message* answer) {
    const EngineLock lock;
    const Message notification(info->message), received(answer);
    if (context() == nullptr) return;
    const bool is_reset = answer != nullptr && answer->type == coap::kReset;
    if (is_reset && note_reset(session))
        return observe_cancel(context(), info->message_id, session, nullptr);
    for (const lwm2m_observed& observed : each(context()->observed)) {
        for (lwm2m_watcher& watcher : each(observed.watchers)) {
            if (watcher.underway.session != session || watcher.last_message_id != info->message_id)
                continue;
            if (answer != nullptr && !is_reset) {
                watcher.underway = {};
                watcher.lost_count = 0;
            } else {
                ++watcher.lost_count;
                take_back(watcher);
                ask_whether_there(*watcher.server);
            }
            raise(LWM2M_STEP_IND);
            return vote_for_watcher(context(), observed.path, watcher);
        }
    }
}

}  // namespace

void observe_step(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    if (context == nullptr || timeout_s == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    LWM2M_LOG(HIGH, "observe_step: time %u, timeout %u, sleep state %d", now, *timeout_s,
              lwm2m_client_data.is_asleep);
    if (context->observed == nullptr) return;

    Outbox outbox(context);
    if (!lwm2m_client_data.is_asleep) release_held(context, outbox);
    for (lwm2m_observed& observed : each(context->observed)) {
        if (look_at(context, observed, now, outbox, timeout_s)) continue;
        for (lwm2m_watcher& watcher : each(observed.watchers)) watcher.is_unreadable = true;
    }
    // First: after a power cut no Observe number may come a second time.
    persist_observations(context);
    outbox.send();
}

namespace lwm2m_client {

void note_notification(lwm2m_watcher& watcher, const Reading& reading, coap_message& message) {
    coap_set_observe(&message, watcher.counter++);
    note_departure(watcher, message);
    remember(watcher, reading);
    watcher.sent_value = watcher.last_value;
    watcher.is_unreadable = false;  // as it was while a position was awaited
}

void note_silence(lwm2m_server& server) {
    if (!is_registered(server) || !server.is_connected() || server.ip_family == kNonIp) return;
    server.knows_old_address |=
        coap_may_have_moved(server.session, cfg_info.ack_timeout) ||
        (cfg_info.reg_update_on_reconnect && coap_needs_handshake(server.session));
}

bool note_reset(coap_session_id session) {
    lwm2m_server* const server = utils_serverBySession(context(), session);
    if (server == nullptr) return true;
    // A busy server has learned no new port from the last update.
    server->knows_old_address |= is_too_busy(*server);
    return !server->knows_old_address;
}

void repeat_unconfirmed(lwm2m_context* context, const lwm2m_server& server) {
    for (const lwm2m_observed& observed : each(context->observed)) {
        lwm2m_watcher* const watcher = find_watcher(&observed, &server);
        if (watcher == nullptr || watcher->lost_count < kMostLosses) continue;
        watcher->lost_count = kMostLosses - 1;
        if (watcher->underway.session == 0) continue;
        take_back(*watcher);
        raise(LWM2M_STEP_IND);
        vote_for_watcher(context, observed.path, *watcher);
    }
}

Message new_response(const lwm2m_server& server, std::uint8_t code, const coap::Tag& token) {
    coap_message* message = nullptr;
    if (dxi_Coap_Init_Message(server.session, &message, coap::kNonConfirmable, code) != coap::kOk)
        return nullptr;
    coap_set_token(message, token.bytes, token.length);
    return Message(message);
}

bool send_response(lwm2m_context* context, coap_session_id session, Message response) {
    cut_block(nullptr, *response);
    // The server fetches the other blocks, which must not be those of an earlier content.
    if (response->has(coap::kBlock2)) coap_forget_wholes(session);
    const bool is_confirmable = response->type == coap::kConfirmable;
    coap_send_parameters parameters{};
    if (is_confirmable) parameters.callback = on_answer;
    int result;
    {
        const EngineUnlock unlocked;  // after a long silence it takes a handshake
        result = dxi_Coap_Send_Message(session, response.get(), &parameters);
    }
    if (result == coap::kOk) {
        if (is_confirmable) response.release();  // the answer's callback frees it
        return true;
    }
    lwm2m_server* const server = utils_serverBySession(context, session);
    if (server == nullptr) return false;
    // Another handshake at once would only take as long.
    result == coap::kResumptionFailed ? outlast_silence(server) : prv_closeServerSession(server);
    return false;
}

}  // namespace lwm2m_client
