// The answers and notifications of applications, and what becomes of them.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>
#include <tuple>

#include "core/kernel/dxi/waits.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/service/registry.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

constexpr std::uint8_t kShortIdSize = 2;
// Of one module's handle. A module that begins tells all its observers at once, and over a slow
// network each acknowledgement takes seconds. The answers to requests still find room.
constexpr std::uint32_t kMostOnTheWay = kMostWatchers + 64;
constexpr int kIsConnecting = 1;  // no `lwm2m_result`: the message has to wait

// A confirmable message on its way. Its transaction knows only the id: a session that is destroyed
// calls nobody, so these are kept where they can be found and freed.
struct Sent {
    Sent* next;
    std::uint16_t id;
    lwm2m_handle handle;
    coap_session_id session;
    std::uint16_t short_id;
    lwm2m_app_data data;  // without the payload
};
Sent* on_the_way;

// Over DTLS, a server that has restarted is silent.
void note_unanswered(coap_session_id session) {
    lwm2m_server* const server = utils_serverBySession(context(), session);
    if (server != nullptr && coap_may_be_forgotten(session)) doubt_registration(*server);
}

heap::Ptr<Sent> take_sent(std::uint16_t id) {
    Sent* sent;
    on_the_way = lwm2m_idlist_remove(on_the_way, id, &sent);
    return heap::Ptr<Sent>(sent);
}

lwm2m_server* server_of(coap_session_id session) {
    lwm2m_server* const server = utils_serverBySession(context(), session);
    return server != nullptr ? server : utils_bootstrapServerBySession(context(), session);
}

std::uint32_t count_sent(lwm2m_handle handle) {
    std::uint32_t count = 0;
    for (const Sent& sent : each(on_the_way)) count += sent.handle == handle;
    return count;
}

lwm2m_info news_of(const Sent& sent, lwm2m_message_type type) {
    lwm2m_info news;
    std::memset(&news, 0, sizeof news);  // a module sees the gaps too
    news.msg_type = type;
    news.obj_mask = sent.data.obj_mask;
    news.object_id = sent.data.object_id;
    news.instance_id = sent.data.instance_id;
    news.resource_id = sent.data.resource_id;
    news.resource_instance_id = sent.data.resource_instance_id;
    return news;
}

// A later notification of the same path to the same observer. That brings the newest value, or its
// own loss is told. An application answers each loss with one more message, so those in vain would
// multiply.
bool has_successor(const Sent& lost) {
    const auto id_of = [](const Sent& it) {
        return std::span(it.data.msg_id).first(it.data.msg_id_len);
    };
    const auto subject_of = [](const Sent& it) {
        return std::tuple(it.data.msg_type, it.data.obj_mask, it.data.object_id,
                          it.data.instance_id, it.data.resource_id, it.data.resource_instance_id);
    };
    if (lost.data.msg_type != LWM2M_APP_NOTIFICATION) return false;
    for (const Sent& other : each(on_the_way)) {
        const bool is_later = static_cast<std::int16_t>(other.id - lost.id) > 0;
        if (is_later && subject_of(other) == subject_of(lost) &&
            std::ranges::equal(id_of(other), id_of(lost))) {
            return true;
        }
    }
    return false;
}

void tell_loss(const Sent& sent) {
    SERVICE_LOG(HIGH,
                " Maximum retry failure for application response/notification meesage to the "
                "server[%d]",
                sent.short_id);
    if (has_successor(sent)) return;
    lwm2m_info news = news_of(sent, LWM2M_MSG_EVENT);
    news.event = LWM2M_EVENT_MESSAGE_LOST;
    lwm2m_app_notify_all(&news);
}

void tell_acknowledgement(const Sent& sent, const coap_message& answer) {
    lwm2m_info news = news_of(sent, LWM2M_MSG_ACKNOWLEDGEMENT);
    ByteWriter id(news.msg_id);
    id.text(answer.token.view());
    id.le16(sent.short_id);
    news.msg_id_len = id.size();
    news.coap_message_id = answer.id;
    SERVICE_LOG(HIGH, " ACK message with mid[%d]\n", answer.id);
    SERVICE_LOG(HIGH, " Object information[%d/%d/%d/%d] - mask[0x%x]\n", news.object_id,
                news.instance_id, news.resource_id, news.resource_instance_id, news.obj_mask);
    lwm2m_app_notify_all(&news);
}

void lwm2m_application_response_handler(coap_session_id session, coap_transaction_info* info,
                                        coap_message* answer) {
    const Message own_answer(answer), own_message(info != nullptr ? info->message : nullptr);
    if (info == nullptr)
        return SERVICE_LOG(ERROR, "Invalid input parameters - transaction[0x%x]\n", 0);
    const Locks locks;
    const heap::Ptr<Sent> sent = take_sent(to_word(info->user_data));
    if (!is_initialised()) return;

    if (answer != nullptr && !is_valid_message(*answer)) {
        SERVICE_LOG(ERROR, "LWM2M: lwm2m_application_response_handler Received Corrupt Packet\n");
    } else if (sent == nullptr) {
        SERVICE_LOG(ERROR, "Server information invalid in the coap_msg[0x%x], transaction[0x%x]\n",
                    to_word(answer), to_word(info));
    } else if (answer == nullptr || (answer->type == coap::kReset && !note_reset(session))) {
        note_unanswered(sent->session);
        tell_loss(*sent);
    } else if (answer->type == coap::kReset) {
        SERVICE_LOG(HIGH,
                    " Reset message received from the server - handled in "
                    "lwm2m_client_application_notification");
    } else if (answer->type == coap::kAcknowledgement) {
        SERVICE_LOG(HIGH,
                    " ACK message received from the server for coap_msg[0x%x], transaction[0x%x]\n",
                    to_word(answer), to_word(info));
        tell_acknowledgement(*sent, *answer);
    } else {
        SERVICE_LOG(HIGH, " Scenario not supported - coap_msg[0x%x/0x%x], transaction[0x%x]\n",
                    answer->type, answer->code, to_word(info));
    }
}

// ---- Sending

struct Outgoing {
    coap_session_id session = 0;
    Message message;
    std::optional<std::uint16_t> sent_id;
};

// Text and opaque carry one value. Of a whole instance or object `dxi_Net_LWM2M_Encode_Data` has
// made TLV, whatever it was asked for.
std::uint16_t format_of(const lwm2m_app_data& data) {
    const bool is_for_one =
        data.content_format == LWM2M_CONTENT_TEXT || data.content_format == LWM2M_CONTENT_OPAQUE;
    const bool is_resource = (data.obj_mask & LWM2M_URI_RESOURCE) != 0;
    return is_for_one && !is_resource ? +LWM2M_CONTENT_TLV : data.content_format;
}

bool fill(coap_session_id session, coap_message* message, const lwm2m_app_data& data) {
    if (data.msg_type == LWM2M_APP_NOTIFICATION) coap_set_observe(message, data.observe_number);
    coap_set_token(message, data.msg_id, data.msg_id_len - kShortIdSize);
    if (data.msg_type == LWM2M_APP_CREATED) {
        char location[13];
        std::snprintf(location, sizeof location, "/%d/%d", data.object_id, data.instance_id);
        if (coap_set_location_path(message, location) == 0) return false;
    }
    if (data.code != coap::kContent) return true;
    coap_set_content_format(message, format_of(data));
    return data.payload_length == 0 ||
           dxi_Coap_Set_Payload(session, message, data.payload, data.payload_length) == coap::kOk;
}

int remember(const lwm2m_app_ctx& application, const lwm2m_app_data& data, std::uint16_t short_id,
             Outgoing& out) {
    static std::uint16_t last_id;
    const bool has_room = application.module == 0 || count_sent(application.handle) < kMostOnTheWay;
    auto* const sent = has_room ? static_cast<Sent*>(lwm2m_malloc(sizeof(Sent))) : nullptr;
    if (sent == nullptr) {
        return REFUSE(LWM2M_NO_MEMORY,
                      "Failed to allocate memory for the user data for handle[0x%x]",
                      application.handle);
    }
    *sent = {nullptr, ++last_id, application.handle, out.session, short_id, data};
    sent->data.payload = nullptr;
    on_the_way = lwm2m_idlist_add(on_the_way, sent);
    out.sent_id = sent->id;
    return LWM2M_OK;
}

// A server's rights may have changed since it has begun to observe.
bool may_read(lwm2m_server& server, const lwm2m_app_data& data) {
    const lwm2m_uri path{data.obj_mask, data.object_id, data.instance_id, data.resource_id,
                         data.resource_instance_id};
    // The application may be answering within another server's request.
    lwm2m_server* const served = std::exchange(context()->current_server, &server);
    const std::uint8_t refusal =
        validate_ex_object_permissions(context(), &path, LWM2M_MSG_OBSERVE);
    context()->current_server = served;
    return refusal == 0;
}

// A server that does not know the client's new address takes a notification for a stranger's, and
// ends the observation.
bool has_to_hear_update(lwm2m_server& server) {
    note_silence(server);
    if (!server.knows_old_address || !may_know_client(server) || !server.is_connected() ||
        !has_address(context(), &server)) {
        return false;
    }
    const bool hears_anyway = server.status != STATE_REGISTERED || server.trigger_registration ||
                              (server.changes & kUpdateNeeded) != 0;
    if (!hears_anyway) want_update(server, kUpdateNeeded);
    return true;
}

// What waits for a server keeps its application from the others. One that is there ends a handshake
// in half a minute, also over a slow network. A silent one is given two minutes.
int wait_for_handshake(const lwm2m_server& server) {
    constexpr std::uint32_t kPatienceSeconds = 30;
    if (lwm2m_gettime() - server.linking_since < kPatienceSeconds) return kIsConnecting;
    return REFUSE(LWM2M_FAILED, "Server[0x%x] does not answer the handshake\n", server.id);
}

int prepare(const lwm2m_app_ctx& application, const lwm2m_app_data& data, Outgoing& out) {
    if (!lwm2m_client_data.applications.is_device_active) {
        return REFUSE(LWM2M_WRONG_STATE,
                      "Device state needs to be active prior to sending the message to server\n");
    }
    const std::uint16_t short_id =
        ByteReader(std::span(data.msg_id).subspan(data.msg_id_len - kShortIdSize)).le16();
    lwm2m_server* server = find_server(short_id);
    if (server == nullptr) server = lwm2m_idlist_find(context()->bootstrap_servers, short_id);
    if (server == nullptr) {
        return REFUSE(LWM2M_UNKNOWN,
                      "Server[0x%x] invalid - failed to send LWM2M message status[0x%x] for handle "
                      "[0x%x]",
                      short_id, data.code, application.handle);
    }
    if (data.msg_type == LWM2M_APP_NOTIFICATION && !may_read(*server, data)) {
        return REFUSE(LWM2M_FAILED, "Server[0x%x] has no right to read /%d/%d\n", short_id,
                      data.object_id, data.instance_id);
    }
    if (is_registered(*server) && server->linking == Linking::kUnderWay)
        return wait_for_handshake(*server);
    // The server may be back long before its lost update is repeated.
    const bool is_unheard = !server->is_connected() || server->knows_old_address;
    if (is_unheard && server->update_due > lwm2m_gettime() && !may_sleep(*context()))
        doubt_registration(*server);
    if (data.msg_type == LWM2M_APP_NOTIFICATION && has_to_hear_update(*server)) {
        // While the client waits for a network, or roams, it sends none.
        if (!owes_update(*server) && lwm2m_client_data.without_network_since == 0)
            return kIsConnecting;
        return REFUSE(LWM2M_FAILED, "Server[0x%x] has not answered its last update\n", short_id);
    }
    if (is_registered(*server) && awaits_handshake(context(), server)) return kIsConnecting;
    // One server may lack its connection for a day. A lack of memory would be everybody's.
    if (!server->is_connected())
        return REFUSE(LWM2M_FAILED, "Server[0x%x] has no connection\n", short_id);
    out.session = server->session;
    coap_message* message = nullptr;
    const coap::Type type = data.is_confirmable ? coap::kConfirmable : coap::kNonConfirmable;
    const int made = dxi_Coap_Init_Message(out.session, &message, type, data.code);
    out.message.reset(message);
    if (made != coap::kOk || !fill(out.session, message, data)) {
        return REFUSE(LWM2M_NO_MEMORY,
                      "Creating LWM2M message/status[0x%x/0x%x] to server[0x%x] failed for handle "
                      "[0x%x]",
                      data.msg_type, data.code, short_id, application.handle);
    }
    note_answer(data, message->id);
    return data.is_confirmable ? remember(application, data, short_id, out) : LWM2M_OK;
}

// False when the caller is to end.
bool wait_a_little() {
    constexpr std::uint32_t kPauseMs = 100;
    const EngineUnlock unlocked;
    return dxi::pause_ms(kPauseMs);
}

// Without the locks: it may take a handshake.
coap::Result transmit(Outgoing& out, lwm2m_app_data& data) {
    coap_send_parameters parameters{};
    if (out.sent_id) {
        parameters.callback = lwm2m_application_response_handler;
        parameters.user_data = reinterpret_cast<void*>(std::uintptr_t{*out.sent_id});
    } else if (data.msg_type == LWM2M_APP_NOTIFICATION) {
        parameters.message_id = &data.coap_message_id;
    }
    const int result = dxi_Coap_Send_Message(out.session, out.message.get(), &parameters);
    if (result == coap::kOk && out.sent_id) (void)out.message.release();  // to its transaction
    return coap::Result{result};
}

int conclude(lwm2m_handle handle, const Outgoing& out, coap::Result result) {
    const Locks locks;
    if (result == coap::kOk) {
        note_message();
        if (!out.sent_id) note_unanswered(out.session);
        SERVICE_LOG(HIGH, "Last active time - %u\n", lwm2m_client_data.last_activity);
        return LWM2M_OK;
    }
    if (out.sent_id) take_sent(*out.sent_id);
    const bool is_connection_lost = result != coap::kInvalid && result != coap::kNoMemory;
    lwm2m_server* const server = context() != nullptr ? server_of(out.session) : nullptr;
    if (is_connection_lost && server != nullptr) {
        prv_closeServerSession(server);
        raise(LWM2M_STEP_IND);
    }
    return REFUSE(LWM2M_FAILED, "Failed to send the LWM2M message for handle [0x%x]", handle);
}

bool is_sound(const lwm2m_app_data& data) {
    const bool has_payload = data.code == coap::kContent && data.payload_length != 0;
    if (data.code == coap::kEmpty && !data.is_confirmable) return false;  // CoAP has no such one
    return data.obj_mask != 0 && data.msg_id_len >= kShortIdSize &&
           data.msg_id_len <= sizeof data.msg_id &&
           (!has_payload ||
            (data.payload != nullptr && data.payload_length <= kLwm2mLongestPayload));
}

}  // namespace

// A silent server may have left hundreds, and each callback takes a while, in which nobody is
// served: so one at a time, and the others in the client's next steps.
void lwm2m_service::report_lost_message() {
    const Sent* sent = on_the_way;
    while (sent != nullptr && server_of(sent->session) != nullptr) sent = sent->next;
    if (sent == nullptr) return;
    tell_loss(*take_sent(sent->id));
    raise(LWM2M_STEP_IND);
}

void lwm2m_service::forget_messages() { lwm2m_idlist_free(std::exchange(on_the_way, nullptr)); }

int dxi_Net_LWM2M_Send_Message(lwm2m_handle handle, lwm2m_app_data* data) {
    if (!is_initialised()) return LWM2M_WRONG_STATE;
    if (handle == 0 || data == nullptr || !is_sound(*data)) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid input parameters - handle [0x%x], lwm2m_app_data[0x%x]\n", handle,
                      to_word(data));
    }
    if (is_client_object(data->object_id) || data->msg_type < LWM2M_APP_RESPONSE ||
        data->msg_type > LWM2M_APP_CREATED) {
        return REFUSE(
            LWM2M_UNSUPPORTED,
            "Sending message[%d] for standard object ID[%d] not supported for handle [0x%x]",
            data->msg_type, data->object_id, handle);
    }
    data->coap_message_id = 0;
    Outgoing out;
    int refusal;
    do {
        refusal = with_application(
            handle, [&](lwm2m_app_ctx& application) { return prepare(application, *data, out); });
    } while (refusal == kIsConnecting && wait_a_little());
    if (refusal == kIsConnecting) return LWM2M_FAILED;
    return refusal != 0 ? refusal : conclude(handle, out, transmit(out, *data));
}
