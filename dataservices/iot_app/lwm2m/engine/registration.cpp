// When a server is due for which request. The requests themselves are in messages.cpp.
#include "dataservices/iot_app/lwm2m/engine/registration.h"

#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/messages.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"

IOTAPP_LOG_SOURCE("registration");

using namespace lwm2m_client;

namespace {

constexpr std::uint8_t kNotItsTurn = 1;

std::uint8_t start_one(lwm2m_context* context, lwm2m_server* server, std::uint32_t* timeout_s) {
    const std::uint32_t now = lwm2m_gettime();
    const std::uint16_t id = server->id;
    if (server->status != STATE_DEREGISTERED || is_disabled(*server)) return kNotItsTurn;
    if (!has_come(server->hold_off_end, now, timeout_s)) {
        LWM2M_LOG(HIGH, "Initial hold off time didn't expire for short server id %d Waiting ", id);
        return kNotItsTurn;
    }
    if (!has_address(context, server)) {
        LWM2M_LOG(HIGH, "No IP found yet for short id %d", id);
        return kNotItsTurn;
    }
    LWM2M_LOG(HIGH, "Triggering the connection establishment request for SSID[%d] and server[%p]",
              id, server);
    const std::uint8_t result = send_registration(context, server);
    server = lwm2m_idlist_find(context->servers, id);
    if (result != 0 || server == nullptr) return result;
    server->retry_timeout = 0;
    LWM2M_LOG(HIGH, "Established connection successfully for SSID[%d]", id);
    persist_status(server);
    return 0;
}

// The main loop looks after a primary call. Another one is given up when its retries are used up.
void renew_call(const lwm2m_context& context, lwm2m_server& server) {
    const apn_cfg* const apn = lwm2m_idlist_find(context.apns, server.id);
    if (apn != nullptr && apn->apn_class != kPrimaryApnClass &&
        (apn->ipv4_state == kCallExhausted || apn->ipv6_state == kCallExhausted)) {
        server.changes |= kApnChanged;
    }
}

// One server's part of a step. What waits finds `server_` anew, and it may then be null.
class Turn {
  public:
    Turn(lwm2m_context* context, lwm2m_server* server, std::uint32_t now, std::uint32_t* timeout_s)
        : context_(context), server_(server), id_(server->id), now_(now), timeout_s_(timeout_s) {}

    // False when the client cannot go on.
    bool take() {
        if (server_->linking == Linking::kUnderWay) return true;
        if (server_->linking == Linking::kFailed) {
            server_->linking = Linking::kIdle;
            if (!server_->has_new_call) return outlast_silence(server_), true;
        }
        if (is_profile_due()) {
            server_->refused_apn.due = 0;
            server_->changes |= kApnChanged;
        }
        // Whatever the status: without its call the server would never be reached again.
        while (server_ != nullptr && has(kApnChanged) && !is_waiting_for_reply()) {
            if (!change_apn()) return false;
        }
        if (server_ == nullptr) return true;
        switch (server_->status) {
            case STATE_DEREGISTERED:
            case STATE_REG_FAILED:
                while_unregistered();
                break;
            case STATE_REGISTERED:
                while_registered();
                break;
            case STATE_REG_RETRYING:
                while_retrying();
                break;
            case STATE_REG_CONN_RETRYING:
                while_without_call();
                break;
            default:
                break;
        }
        return true;
    }

  private:
    bool has(std::uint8_t change) const { return (server_->changes & change) != 0; }
    bool is_waiting_for_reply() const {
        return server_->status == STATE_REG_PENDING || server_->status == STATE_DEREG_PENDING ||
               server_->status == STATE_REG_UPDATE_PENDING;
    }
    bool find_again() { return (server_ = lwm2m_idlist_find(context_->servers, id_)) != nullptr; }

    bool has_come(std::uint32_t time) const {
        return lwm2m_client::has_come(time, now_, timeout_s_);
    }
    bool is_due() const { return has_come(due_time(*server_)); }

    // The server is silent over the factory's APN: it may be reached by its own alone.
    bool is_profile_due() const {
        return server_->refused_apn.has_stand_in() && server_->status != STATE_REG_FAILED &&
               has_come(server_->refused_apn.due);
    }

    void mirror(bool is_registered) const {
        if (!is_carrier_mode() || server_->registered_mirror == is_registered) return;
        update_isRegistered_for_server(lwm2m_idlist_find(context_->objects, kServerObject), id_,
                                       is_registered);
        server_->registered_mirror = is_registered;
    }

    bool change_apn() {
        server_->changes &= ~kApnChanged;
        const bool had_apn = lwm2m_idlist_find(context_->apns, id_) != nullptr;
        const bool was_connected = server_->is_connected();
        if (was_connected) dxi_Coap_Close_Connection(server_->session);
        call(steps.stop_data_calls, context_, CallKind::kRegistration, id_, false);
        if (steps.start_data_calls != nullptr &&
            steps.start_data_calls(context_, CallKind::kRegistration, id_) != 0) {
            return false;
        }
        apn_cfg* const apn = lwm2m_idlist_find(context_->apns, id_);
        if (apn != nullptr) apn->profile_changed = was_connected;
        // A server that has deleted its Server instance gets no call, and the module may sleep.
        if (find_again() && apn == nullptr && is_registered(*server_))
            server_->status = STATE_DEREGISTERED;
        // A secondary call's event leads there from the main loop.
        if (server_ != nullptr && had_apn && apn != nullptr && apn->apn_class == kPrimaryApnClass) {
            call(steps.reconnect_server, context_, server_);
            find_again();
        }
        return true;
    }

    // ---- Not registered

    void while_unregistered() {
        LWM2M_LOG(HIGH, "STATE_REG_FAILED/STATE_DEREGISTERED ShortID %d", id_);
        cleanExtObjInfoList(server_);
        if (IsInExtObjCreateWindow()) {
            return LWM2M_LOG(HIGH,
                             "Timer is running to wait ExtObj create, no register action now");
        }
        mirror(false);
        if (server_->is_connected() && server_->linking != Linking::kDone) {
            prv_closeServerSession(server_);
            persist_status(server_);
        }
        if (has(kDisableRequested)) return while_disabled();
        if (context_->state < STATE_REGISTER_REQUIRED) return;
        if (server_->status == STATE_REG_FAILED) return while_failed();
        if (!has_address(context_, server_)) return await_call();
        start_one(context_, server_, timeout_s_);
    }

    void while_disabled() {
        if (!is_due()) return;
        server_->changes &= ~kDisableRequested;
        send_registration(context_, server_);
    }

    void while_failed() {
        if (!is_due()) return;
        server_->status = STATE_DEREGISTERED;
        start_one(context_, server_, timeout_s_);
        if (find_again()) persist_status(server_);
    }

    void while_retrying() {
        LWM2M_LOG(HIGH, "LWM2M_LOG; registration_step() STATE_REG_RETRYING ShortID %d", id_);
        if (!is_due()) return;
        if (!has_address(context_, server_)) return await_call();
        send_registration(context_, server_);
    }

    // ---- Without a data call, which the network may refuse for this server alone

    void await_call() {
        server_->status = STATE_REG_CONN_RETRYING;
        server_->retry_start = now_;
        server_->retry_timeout = longest_pause();
    }

    void while_without_call() {
        if (has_address(context_, server_)) {
            server_->status = STATE_DEREGISTERED;
            server_->retry_timeout = 0;
            start_one(context_, server_, timeout_s_);
        } else if (is_due()) {
            renew_call(*context_, *server_);
            await_call();
        }
    }

    // ---- Registered

    void while_registered() {
        LWM2M_LOG(HIGH, "registration_step() STATE_REGISTERED ShortID %d", id_);
        mirror(true);
        if (server_->is_doubted) doubt_registration(*server_);
        if (has(kUpdateNeeded) && has_come(std::max(server_->update_due, server_->objects_due)))
            return tell_changes();
        if (has(kDisableRequested)) return disable();
        if (!server_->trigger_registration) return keep_alive();
        mirror(false);
        server_->trigger_registration = false;
        LWM2M_LOG(HIGH, "Trigger registration for %d", id_);
        send_registration(context_, server_);
    }

    // False when the server is gone, or no longer registered.
    bool connect() {
        server_ = connect_registered(context_, server_);
        return server_ != nullptr && server_->status == STATE_REGISTERED;
    }

    void tell_changes() {
        if (!server_->is_connected() && !connect()) return;
        if (!server_->is_connected() || !has_address(context_, server_)) return;
        LWM2M_LOG(HIGH, "Sending a registration update for SSID %d", id_);
        std::uint8_t told = server_->changes & (kLifetimeChanged | kBindingChanged);
        if (told == 0) told = server_->changes & kUpdateWithObjects;
        server_->changes &= ~told;
        // An update with parameters has no payload: the objects follow in one of their own.
        if (!has(kUpdateWithObjects)) server_->changes &= ~kUpdateNeeded;
        send_update(context_, server_, told);
    }

    void disable() {
        send_deregistration(context_, server_);
        if (!find_again()) return;
        // A server that cannot be told lets the registration expire.
        if (server_->status == STATE_REGISTERED) server_->status = STATE_DEREGISTERED;
        server_->retry_start = now_;
    }

    void keep_alive() {
        if (!server_->is_connected() && has_come(server_->update_due) && !connect()) return;
        if (server_->linking == Linking::kDone) server_->linking = Linking::kIdle;
        // Nobody knows how old the registration is: its update is due.
        const bool is_age_unknown = lwm2m_gettime() < server_->registration_time;
        if (is_age_unknown)
            server_->registration_time = now_ - std::min(now_, server_->lifetime / 10 * 9);
        if (has_come(registration_end(*server_))) return register_again();
        if (is_due() || is_age_unknown) renew();
    }

    // The lifetime's one update, even if it fails.
    void renew() {
        if (!server_->is_connected() || !has_address(context_, server_))
            return LWM2M_LOG(HIGH, "Not able to fetch IP for SSID : %d", id_);
        LWM2M_LOG(HIGH, "Updating registration");
        server_->update_sent = true;  // first: the reply clears it
        send_update(context_, server_, 0);
    }

    void register_again() {
        if (server_->lifetime == 0 || !has_address(context_, server_)) return;
        LWM2M_LOG(HIGH, "Re-registration flag is true so registration triggered");
        server_->update_sent = false;
        send_registration(context_, server_);
    }

    lwm2m_context* const context_;
    lwm2m_server* server_;
    const std::uint16_t id_;
    const std::uint32_t now_;
    std::uint32_t* const timeout_s_;
};

// Applications bring their objects one by one, also when the module wakes. One update tells of all.
void ask_server(lwm2m_server& server, std::uint8_t changes) {
    constexpr std::uint32_t kPauseSeconds = 2;
    const bool begins_list = (changes & ~server.changes & kUpdateWithObjects) != 0;
    if (begins_list) server.objects_due = later(lwm2m_gettime(), kPauseSeconds);
    want_update(server, changes);
}

std::uint8_t ask_for_update(lwm2m_context* context, std::uint16_t short_id, std::uint8_t changes) {
    if (short_id == 0) {
        // What is on its way to a server may have been written before the change.
        for (lwm2m_server& server : each(context->servers)) {
            if (is_registered(server) || server.status == STATE_REG_PENDING)
                ask_server(server, changes);
        }
        return 0;
    }
    lwm2m_server* const server = lwm2m_idlist_find(context->servers, short_id);
    if (server == nullptr) {
        LWM2M_LOG(ERROR,
                  "Server instance associated with the SSID[%d] not found in the server list",
                  short_id);
        return coap::kNotFound;
    }
    if (!is_registered(*server) && server->status != STATE_REG_PENDING) {
        LWM2M_LOG(ERROR, "Register update request failed due to invalid server id[%d] -> state[%s]",
                  short_id, status_name(server->status));
        return coap::kBadRequest;
    }
    ask_server(*server, changes);
    return 0;
}

}  // namespace

std::uint8_t registration_start(lwm2m_context* context, lwm2m_server* server,
                                std::uint32_t* timeout_s) {
    if (context == nullptr || timeout_s == nullptr)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kInternalError;
    if (server != nullptr) return start_one(context, server, timeout_s);
    std::uint8_t result = kNotItsTurn;
    for_each_server(context->servers,
                    [&](lwm2m_server* one) { result = start_one(context, one, timeout_s); });
    return result;
}

std::uint8_t registration_step(lwm2m_context* context, std::uint32_t now,
                               std::uint32_t* timeout_s) {
    if (context == nullptr || timeout_s == nullptr)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kInternalError;
    bool goes_on = true;
    for_each_server(context->servers, [&](lwm2m_server* server) {
        goes_on = goes_on && Turn(context, server, now, timeout_s).take();
    });
    return goes_on ? 0 : coap::kUnavailable;
}

std::uint8_t registration_update(lwm2m_context* context, std::uint16_t short_id,
                                 bool with_objects) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), coap::kNotFound;
    if (context->servers == nullptr) object_update_lifetime(context);
    if (context->servers == nullptr) {
        LWM2M_LOG(ERROR, "Retrieving the updated server information failed from the server object");
        return coap::kNotFound;
    }
    return ask_for_update(context, short_id,
                          kUpdateNeeded | (with_objects ? kUpdateWithObjects : 0));
}

std::uint8_t lwm2m_update_registration_for_server(lwm2m_context* context, lwm2m_server* server,
                                                  bool with_objects) {
    if (context == nullptr || server == nullptr) {
        LWM2M_LOG(ERROR, "In fun [%s] targetP is NULL", __func__);
        return coap::kNotFound;
    }
    if (server->status != STATE_REGISTERED) return coap::kBadRequest;
    return send_update(context, server, with_objects ? kUpdateWithObjects : 0);
}

void registration_deregister(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    StopExtObjCreateWindow();
    for_each_server(context->servers,
                    [=](lwm2m_server* server) { send_deregistration(context, server); });
}

void lwm2m_deregister(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    for_each_server(context->servers, [=](lwm2m_server* server) {
        const std::uint16_t id = server->id;
        send_deregistration(context, server);
        if (lwm2m_server* still = lwm2m_idlist_find(context->servers, id)) {
            // A server that cannot be told lets the registration expire.
            if (is_registered(*still)) still->status = STATE_DEREGISTERED;
            persist_status(still);
        }
        LWM2M_LOG(HIGH, "Deregistering for server short ID %d", id);
    });
}

lwm2m_server_status get_current_regstatus(const lwm2m_context* context) {
    if (context == nullptr) {
        LWM2M_LOG(ERROR, " Passed  Argument is NULL in function -> get_current_regstatus");
        return STATE_REG_FAILED;
    }
    for (const lwm2m_server& server : each(context->servers)) {
        if (is_registered(server)) return server.status;
    }
    return STATE_REG_FAILED;
}

lwm2m_server_status registration_getStatus(const lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), STATE_DEREGISTERED;
    lwm2m_server_status all = STATE_DEREGISTERED;
    for (const lwm2m_server& server : each(context->servers)) {
        if (is_registered(server)) all = STATE_REGISTERED;
        if (!server.bootstrap_if_registration_fails) continue;
        switch (server.status) {
            case STATE_DEREGISTERED:
            case STATE_DEREG_PENDING:
                all = STATE_DEREGISTERED;
                break;
            case STATE_REG_PENDING:
            case STATE_REG_CONN_RETRYING:
            case STATE_REG_RETRYING:
                all = STATE_REG_PENDING;
                break;
            case STATE_REG_FAILED:
                if (has_another_try(*context, server)) break;
                LWM2M_LOG(ERROR, "Registration failed for server id %d", server.id);
                return STATE_REG_FAILED;
            default:
                break;
        }
    }
    return all;
}

lwm2m_server* lwm2m_client::connect_registered(lwm2m_context* context, lwm2m_server* server) {
    const std::uint16_t id = server->id;
    if (!has_address(context, server)) {
        LWM2M_LOG(HIGH, "No IP address for Server id so not connecting %d", id);
        renew_call(*context, *server);
        if (server->status == STATE_REGISTERED) outlast_silence(server);
        return server;
    }
    server = open_connection(context, server);
    if (server == nullptr) return nullptr;
    LWM2M_LOG(HIGH, "Registration step server session %p",
              reinterpret_cast<void*>(server->session));
    const bool has_failed = !server->is_connected() && server->linking != Linking::kUnderWay;
    if (!server->is_connected()) LWM2M_LOG(ERROR, "Connect for %d Server id failed ", id);
    if (has_failed && server->status == STATE_REGISTERED) outlast_silence(server);
    return server;
}

void lwm2m_client::retry_registration(lwm2m_server* server) {
    if (!schedule_retry(server, STATE_REG_RETRYING)) fail_server(server, STATE_REG_FAILED);
    log_wait(*server);
    persist_status(server);
}
