#include "dataservices/iot_app/lwm2m/engine/messages.h"

#include <array>
#include <cstdio>

#include "core/memory/heap.h"
#include "core/securemsm/random/random.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("registration");

namespace lwm2m_client {
namespace {

constexpr std::size_t kQuerySize = 200, kUpdateQuerySize = 30;
constexpr std::uint8_t kParameterChanges = kLifetimeChanged | kBindingChanged;

// ---- Queries

template <std::size_t kSize>
class Query {
  public:
    Query() = default;
    Query(const Query&) = delete;

    void add(std::string_view name, std::string_view value) {
        out_.text(is_empty() ? "?" : "&");
        out_.text(name);
        out_.text("=");
        out_.text(value);
    }
    void add(std::string_view name, std::uint32_t value) {
        char digits[11];
        utils_decimalText(digits, value);
        add(name, digits);
    }
    void add_binding(std::uint8_t binding) {
        char letters[4] = "";
        ByteWriter out(letters, sizeof letters);
        if ((binding & LWM2M_BINDING_U) != 0) out.text("U");
        if ((binding & LWM2M_BINDING_Q) != 0) out.text("Q");
        if ((binding & LWM2M_BINDING_S) != 0) out.text("S");
        add("b", letters);
    }

    bool fits() const { return out_.ok(); }
    bool is_empty() const { return out_.size() == 0; }
    const char* text() const { return text_; }

  private:
    char text_[kSize] = "";
    ByteWriter out_{text_, kSize - 1};
};

void describe(const lwm2m_context& context, const lwm2m_server& server, Query<kQuerySize>& query) {
    query.add("ep", context.endpoint_name != nullptr ? context.endpoint_name : "");
    query.add("lwm2m", server.version == kVersion11 ? "1.1" : "1.0");
    if (context.msisdn != nullptr) query.add("sms", context.msisdn);
    if (server.version == kVersion10) {
        query.add_binding(server.binding);
    } else {
        query.add("b", "UN");
    }
    if (server.version >= kVersion11) query.add("q", "true");
    if (server.lifetime != 0) query.add("lt", server.lifetime);
}

void describe_changes(const lwm2m_server& server, std::uint8_t changes,
                      Query<kUpdateQuerySize>& query) {
    LWM2M_LOG(HIGH, "Set Flag %d", changes);
    if ((changes & kLifetimeChanged) != 0) {
        LWM2M_LOG(HIGH, "Include Life Time");
        query.add("lt", server.lifetime);
    }
    if ((changes & kBindingChanged) != 0 && server.version == kVersion10) {
        LWM2M_LOG(HIGH, "Include Binding mode");
        query.add_binding(server.binding);
    }
}

// ---- Requests

// Each step logs its failure, and a draft that has failed gives no message.
class Draft {
  public:
    Draft(const lwm2m_server* server, coap::Code method, const char* failure)
        : session_(server->session), message_(new_request(server, method)) {
        check(message_ != nullptr, failure);
    }

    void path(const char* text) {
        set(coap::Header::kUriPath, text != nullptr ? text : "",
            "Setting the URI path in the CoAP header failed");
    }
    void query(const char* text) {
        set(coap::Header::kUriQuery, text, "Setting the URI query in the CoAP header failed");
    }
    void format(std::uint16_t number) {
        set(coap::Header::kContentFormat, &number,
            "Setting the content type in the CoAP header failed");
    }
    void payload(const char* text, int length, const char* failure) {
        if (message_)
            check(dxi_Coap_Set_Payload(session_, message_.get(), text, length) == 0, failure);
    }

    Message take() { return std::move(message_); }

  private:
    void set(coap::Header kind, const void* value, const char* failure) {
        if (message_)
            check(dxi_Coap_Set_Header(session_, message_.get(), kind, value, 0) == 0, failure);
    }
    void check(bool has_worked, const char* failure) {
        if (has_worked) return;
        LWM2M_LOG(ERROR, "%s", failure);
        message_.reset();
    }

    const coap_session_id session_;
    Message message_;
};

constexpr char kNoMessage[] = "CoAP message initialization failed";

// A request that cannot be sent costs the connection; the next one makes a new one.
bool send(lwm2m_context* context, lwm2m_server* server, Message request,
          lwm2m_server_status pending, coap_transaction_callback on_reply) {
    const ServerKey key(context, server);
    note_message();
    const bool is_sent = send_request(context, server, std::move(request), pending, on_reply);
    server = key.find(context);
    if (!is_sent && server != nullptr) prv_closeServerSession(server);
    return is_sent;
}

// ---- Replies

// By a server that is silent, or cannot serve anybody now.
bool is_unheard(const Reply& reply) {
    return reply.answer() == nullptr || reply.answer()->code >= coap::kInternalError;
}

void fail(lwm2m_server* server) {
    fail_server(server, STATE_REG_FAILED);
    LWM2M_LOG(HIGH, "Next registration cycle will start after %d sec", seconds_until_due(*server));
}

// Version 1.0 knows no APN links.
void drop_apn_link(const lwm2m_server* server) {
    lwm2m_object* const servers = find_object(kServerObject);
    if (servers == nullptr) return LWM2M_LOG(ERROR, "Server object is not found in the device");
    server_instance* const instance = find_server_instance(servers, server->id);
    if (instance == nullptr) {
        return LWM2M_LOG(ERROR,
                         "Server instance associated with the SSID[%d] is not found on the device",
                         server->id);
    }
    instance->apn_link = kNoLink;
}

// A fleet that has got its power or its network back together would go on to update together. So a
// module that stays awake takes its registration for a little older than it is, by a draw.
std::uint32_t extra_age(const lwm2m_server& server) {
    return may_sleep(*context()) ? 0 : secure_random_range(0, server.lifetime / 20);
}

// The server knows the client now: where it is, and all that it was told. It may have taken longer
// than the client stays awake, and will talk to it now.
void note_registered(lwm2m_server* server) {
    lwm2m_client_data.is_asleep = false;
    server->status = STATE_REGISTERED;
    const std::uint32_t now = lwm2m_gettime();
    server->registration_time = now - std::min(now, extra_age(*server));
    server->update_sent = server->updated_for_notifications = false;
    server->knows_old_address = server->is_doubted = false;
    server->update_due = server->update_pause_s = server->next_cycle_time = 0;
    server->changes_on_the_way = 0;
    server->refused_apn = {};  // it is reached without
}

void accept(lwm2m_server* server, const coap_message& answer) {
    LWM2M_LOG(HIGH, "Registration successful for SSID[%d] with version[%f]", server->id,
              server->version);
    lwm2m_store_version(server->id, server->version);
    if (server->version == kVersion10) drop_apn_link(server);
    lwm2m_free(server->location);
    server->location =
        answer.location_path != nullptr ? coap_path_text(answer.location_path) : nullptr;
    note_registered(server);
    ++server->registrations;
    server->retry_timeout = 0;
    raise(LWM2M_STEP_IND);
}

void fall_back(lwm2m_server* server) {
    LWM2M_LOG(ERROR, "Received error 4.12 (pre-condition failure) for SSID[%d] with version[%f]",
              server->id, server->version);
    if (server->version != kVersion11) return fail(server);
    server->version = kVersion10;
    server->status = STATE_REG_RETRYING;
    server->retry_start = lwm2m_gettime();
    server->retry_timeout = 0;  // that of an attempt without a reply would put this one off
    raise(LWM2M_STEP_IND);
}

void judge_registration(const Reply& reply) {
    lwm2m_server* const server = reply.server();
    if (reply.is_invalid()) {
        LWM2M_LOG(ERROR, " Registration Reply:  recevied invalid packet");
        return fail(server);
    }
    if (is_unheard(reply)) return outlast_silence(server);
    switch (reply.answer()->code) {
        case coap::kCreated:
            return accept(server, *reply.answer());
        case coap::kPreconditionFailed:
            return fall_back(server);
        default:
            return fail(server);
    }
}

void on_registration_reply(coap_session_id session, coap_transaction_info* info,
                           coap_message* answer) {
    const Reply reply(session, info, answer);
    lwm2m_server* const server = reply.server();
    if (server == nullptr) return;
    if (server->status == STATE_REG_PENDING) {
        judge_registration(reply);
        persist_status(server);
    }
    const bool is_registered = answer != nullptr && server->status == STATE_REGISTERED;
    storeRegisteredExtObj(server, is_registered);
    if (is_registered) extObjRegUpdateCheck(server);
    note_message();
    if (is_registered) lwm2m_notify_state(LWM2M_EVENT_AWAKE);
}

void accept_update(lwm2m_server* server) {
    const bool was_awaited = server->updated_for_notifications,
               knew_old_address = server->knows_old_address;
    note_registered(server);
    server->application_update = false;
    // A registration was to tell it from where the client now speaks.
    if (knew_old_address) server->trigger_registration = false;
    LWM2M_LOG(HIGH, "Registration update successful for SSID[%d]", server->id);
    if (was_awaited) {
        raise(LWM2M_STEP_IND);
    } else {
        repeat_unconfirmed(context(), *server);
    }
    storeRegisteredExtObj(server, true);
    lwm2m_notify_state(LWM2M_EVENT_AWAKE);
    lwm2m_notify_state(LWM2M_EVENT_UPDATED);
    extObjRegUpdateCheck(server);
}

void fail_update(const Reply& reply) {
    lwm2m_server* const server = reply.server();
    server->status = STATE_REGISTERED;
    if (reply.answer() == nullptr) {
        LWM2M_LOG(ERROR, "Received Null response for registration update");
        // A server that has restarted knows no DTLS session, and one that has moved is not there.
        prv_closeServerSession(server);
    } else if (reply.is_invalid()) {
        LWM2M_LOG(ERROR, " Registration Update Reply:  recevied invalid packet");
    } else if (reply.answer()->code == coap::kNotFound) {
        LWM2M_LOG(ERROR, "Received the 404 NOT FOUND response code for registration update");
        server->status = STATE_DEREGISTERED;
    }
    // Held notifications wait for the repetition too.
    if (is_unheard(reply)) {
        repeat_update_later(server);
    } else {
        // The server has heard the client, and gets no other update for which a notification could
        // wait.
        server->updated_for_notifications = lwm2m_client_data.is_asleep = false;
        server->update_pause_s = 0;
        server->knows_old_address = false;
        if (is_registered(*server)) lwm2m_notify_state(LWM2M_EVENT_AWAKE);
    }
    LWM2M_LOG(ERROR, "Registration update failed for SSID[%d]", server->id);
    storeRegisteredExtObj(server, false);
}

void on_update_reply(coap_session_id session, coap_transaction_info* info, coap_message* answer) {
    const Reply reply(session, info, answer);
    lwm2m_server* const server = reply.server();
    if (server == nullptr || server->status != STATE_REG_UPDATE_PENDING) return;
    if (answer != nullptr && !reply.is_invalid() && answer->code == coap::kChanged) {
        accept_update(server);
    } else {
        fail_update(reply);
    }
    persist_status(server);
    note_message();
    call(hooks.on_update_answered);
}

void on_deregistration_reply(coap_session_id session, coap_transaction_info* info,
                             coap_message* answer) {
    const Reply reply(session, info, answer);
    lwm2m_server* const server = reply.server();
    if (server == nullptr) return;
    if (server->status == STATE_DEREG_PENDING) {
        server->status = STATE_DEREGISTERED;
        LWM2M_LOG(HIGH, "Deregistration successful for server id: %d", server->id);
    }
    note_message();
}

// ---- Updates

Message update_with_parameters(const lwm2m_server* server, std::uint8_t changes) {
    Query<kUpdateQuerySize> query;
    describe_changes(*server, changes, query);
    if (!query.fits()) return nullptr;
    Draft draft(server, coap::kPost, "dxi_Coap_Init_Message failed");
    draft.path(server->location);
    if (!query.is_empty()) draft.query(query.text());
    LWM2M_LOG(HIGH, "Registration Updating for server id: %d", server->id);
    return draft.take();
}

Message plain_update(lwm2m_context* context, lwm2m_server* server, bool with_objects) {
    char links[kLwm2mLinkListSize];
    const int length =
        with_objects ? object_getRegisterPayload(context, server, links, sizeof links) : 0;
    if (with_objects && length == 0) return nullptr;
    Draft draft(server, coap::kPost, kNoMessage);
    draft.path(server->location);
    if (with_objects) {
        draft.payload(links, length,
                      "Setting the registration update payload in the CoAP message failed");
    }
    return draft.take();
}

}  // namespace

void outlast_silence(lwm2m_server* server) {
    prv_closeServerSession(server);  // the server may have restarted, or moved
    const bool is_over = server->lifetime != 0 && lwm2m_gettime() >= registration_end(*server);
    if (!is_registered(*server) || is_over) return retry_registration(server);
    server->trigger_registration = false;
    repeat_update_later(server);
}

std::uint8_t send_registration(lwm2m_context* context, lwm2m_server* server) {
    if (context == nullptr || server == nullptr) {
        LWM2M_LOG(ERROR, "Invalid input params - contextP[0x%x], server[0x%x]", word(context),
                  word(server));
        return coap::kInternalError;
    }
    if (!server->is_connected()) {
        server = open_connection(context, server);
        if (server == nullptr) return coap::kUnavailable;
        LWM2M_LOG(HIGH, "PRV REGISTER server session[0x%x]", server->session);
    }
    if (awaits_handshake(context, server)) {
        server->trigger_registration = server->status == STATE_REGISTERED;
        return coap::kUnavailable;
    }
    if (!server->is_connected()) {
        outlast_silence(server);
        return coap::kUnavailable;
    }

    // Only now: much may change while it is being connected.
    char links[kLwm2mLinkListSize];
    const int length = object_getRegisterPayload(context, server, links, sizeof links);
    Query<kQuerySize> query;
    describe(*context, *server, query);
    if (length == 0 || !query.fits()) return coap::kInternalError;
    Draft draft(server, coap::kPost, kNoMessage);
    draft.path("/rd");
    draft.query(query.text());
    draft.format(LWM2M_CONTENT_LINK);
    draft.payload(links, length,
                  "Setting the registration request payload in the CoAP message failed");
    Message request = draft.take();
    if (!request) return coap::kInternalError;
    lwm2m_client_data.is_asleep = false;
    // A registration tells all that an update would.
    server->changes_on_the_way = server->changes & (kUpdateWithObjects | kParameterChanges);
    server->changes &= ~(kUpdateNeeded | server->changes_on_the_way);
    server->trigger_registration = false;
    server->linking = Linking::kIdle;
    return send(context, server, std::move(request), STATE_REG_PENDING, on_registration_reply)
               ? 0
               : coap::kInternalError;
}

std::uint8_t send_update(lwm2m_context* context, lwm2m_server* server, std::uint8_t changes) {
    if (awaits_handshake(context, server)) {
        // Until then a notification would come from a port that the server does not know.
        server->knows_old_address |= is_registered(*server) && cfg_info.reg_update_on_reconnect;
        want_update(*server, kUpdateNeeded | changes);
        return coap::kUnavailable;
    }
    Message request = (changes & kParameterChanges) != 0
                          ? update_with_parameters(server, changes)
                          : plain_update(context, server, (changes & kUpdateWithObjects) != 0);
    server->changes_on_the_way = changes;
    if (!request) return repeat_update_later(server), coap::kInternalError;
    const ServerKey key(context, server);
    if (send(context, server, std::move(request), STATE_REG_UPDATE_PENDING, on_update_reply))
        return 0;
    server = key.find(context);
    if (server != nullptr && server->status == STATE_REGISTERED) repeat_update_later(server);
    return 0;
}

void send_deregistration(lwm2m_context* context, lwm2m_server* server) {
    const bool may_be_registered = is_registered(*server) || server->status >= STATE_BS_HOLD_OFF;
    if (!may_be_registered || server->location == nullptr) return;
    Draft draft(server, coap::kDelete, kNoMessage);
    draft.path(server->location);
    Message request = draft.take();
    if (!request) return;

    const std::uint16_t id = server->id;
    note_message();
    if (!send_request(context, server, std::move(request), STATE_DEREG_PENDING,
                      on_deregistration_reply)) {
        LWM2M_LOG(ERROR, "Sending the de-registration failed");
    }
    LWM2M_LOG(HIGH, "Deregistration for server id: %d", id);
}

}  // namespace lwm2m_client
