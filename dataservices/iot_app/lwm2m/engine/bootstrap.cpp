// Asking for a bootstrap: the hold-off, the request, its reply and the retries.
#include "dataservices/iot_app/lwm2m/engine/bootstrap.h"

#include <cstdio>

#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"

IOTAPP_LOG_SOURCE("bootstrap");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kQuerySize = 200;

void fail(lwm2m_context* context, lwm2m_server* server) {
    fail_server(server, STATE_BS_FAILED);
    // Without a data call the request has not failed, and goes out over the next one, without
    // another hold-off. But where each call ends soon, a module that may sleep counts it as failed:
    // it would never sleep otherwise.
    if (server->status == STATE_DEREGISTERED) {
        const bool is_vain = may_sleep(*context) && is_network_unsteady();
        server->status = is_vain ? STATE_BS_FAILED : STATE_BS_HOLD_OFF;
        if (is_vain) server->next_cycle_time = UINT32_MAX;
    }
    if (server->status == STATE_BS_FAILED) schedule_next_bootstrap(*server);
    log_wait(*server);
}

void retry(lwm2m_context* context, lwm2m_server* server) {
    prv_closeServerSession(server);  // it may have restarted, or moved
    if (schedule_retry(server, STATE_BS_REG_RETRING)) {
        LWM2M_LOG(HIGH, " BOOTSTRAP retry timeout gRegRetrytimeoutExponent %d ",
                  server->retry_timeout);
    } else {
        LWM2M_LOG(ERROR,
                  " BootStrap Connection retry count exceded, state changing to STATE_BS_FAILED");
        fail(context, server);
    }
    persist_status(server);
}

void judge_reply(lwm2m_context* context, lwm2m_server* server, const coap_message* answer) {
    const bool may_pass =
        answer == nullptr || answer->code == coap::kForbidden || answer->code == coap::kBadRequest;
    if (may_pass && server->retry_timeout < cfg_info.reg_retry_maxtimeout) {
        LWM2M_LOG(ERROR, answer != nullptr
                             ? " Received 403 forbidden reponse for Bootstrap request "
                             : " Received NUll reponse for Bootstrap request ");
        LWM2M_LOG(HIGH, " BOOTSTRAP RETRY SET : BootstrapReply");
        return retry(context, server);
    }
    if (answer == nullptr || answer->type == coap::kReset) {
        LWM2M_LOG(ERROR, " Bootstrap failed ");
        return fail(context, server);
    }
    server->acknowledgement_time = lwm2m_gettime();
    if (answer->code != coap::kChanged) return fail(context, server);
    LWM2M_LOG(HIGH, "Received ACK/2.04, Bootstrap pending, waiting for DEL/PUT from BS server...");
    server->status = STATE_BS_PENDING;
}

void on_reply(coap_session_id session, coap_transaction_info* info, coap_message* answer) {
    const Reply reply(session, info, answer);
    lwm2m_server* const server = reply.server();
    if (server == nullptr) return;
    if (reply.is_invalid()) {
        LWM2M_LOG(ERROR, " Bootstrap reply:  recevied invalid packet");
        fail(context(), server);
    } else {
        LWM2M_LOG(HIGH, " Bootstrap reply recevied from Server");
        if (server->status == STATE_BS_INITIATED) judge_reply(context(), server, reply.answer());
    }
    persist_status(server);
}

Message make_request(const lwm2m_server* server, const char* query) {
    Message request = new_request(server, coap::kPost);
    if (!request) return LWM2M_LOG(ERROR, "dxi_Coap_Init_Message Error"), nullptr;
    if (coap_set_uri_path(request.get(), "/bs") == 0 ||
        coap_set_uri_query(request.get(), query) == 0)
        return LWM2M_LOG(ERROR, "dxi_Coap_Set_Header failed Error"), nullptr;
    return request;
}

void send(lwm2m_context* context, lwm2m_server* server, Message request) {
    const ServerKey key(context, server);
    note_message();
    lwm2m_client_data.is_asleep = false;
    LWM2M_LOG(HIGH, " Sending Bootstrap request");
    server->retry_start = lwm2m_gettime();  // first: the reply may set it too
    const bool is_sent =
        send_request(context, server, std::move(request), STATE_BS_INITIATED, on_reply);
    server = key.find(context);
    if (server == nullptr) return;
    if (!is_sent) {
        LWM2M_LOG(ERROR, "Sending Bootstrap request got failed");
        return retry(context, server);
    }
    LWM2M_LOG(HIGH, " Sending Bootstrap request  got success");
    persist_status(server);
}

// The record may be gone afterwards.
void prv_requestBootstrap(lwm2m_context* context, lwm2m_server* server) {
    const char* const name = context->bootstrap_endpoint_name;
    if (name == nullptr) return LWM2M_LOG(ERROR, " Bootstrap EP name is NULL");
    char query[kQuerySize];
    if (std::snprintf(query, sizeof query, "?ep=%s", name) >= static_cast<int>(sizeof query))
        return fail(context, server);

    if (!server->is_connected()) {
        LWM2M_LOG(HIGH, " Creating the new session with server for bootstrap server ");
        server = open_connection(context, server);
        if (server == nullptr) return;
    }
    if (!server->is_connected()) {
        LWM2M_LOG(ERROR, " Connecting bootstrap server failed");
        return retry(context, server);
    }
    LWM2M_LOG(HIGH, "Bootstrap server connection opened");
    if (Message request = make_request(server, query)) send(context, server, std::move(request));
}

// ---- One server's part of a step

struct Turn {
    bool has_come(std::uint32_t time) const { return lwm2m_client::has_come(time, now, timeout_s); }

    lwm2m_context* const context;
    lwm2m_server* const server;
    const std::uint32_t now;
    std::uint32_t* const timeout_s;
};

std::uint32_t exchange_lifetime_s(const lwm2m_server* server) {
    std::uint32_t seconds = 0;
    dxi_Coap_Get_Exchange_Lifetime(server->session, &seconds);
    return seconds;
}

void hold_off(const Turn& turn) {
    const auto seconds =
        std::max<std::uint32_t>(turn.server->lifetime, cfg_info.max_bootstrap_wait_time);
    turn.server->next_cycle_time = later(turn.now, seconds);
    turn.server->status = STATE_BS_HOLD_OFF;
    lower(turn.timeout_s, seconds);
}

void while_holding_off(const Turn& turn) {
    if (!turn.has_come(due_time(*turn.server))) return;
    {
        const Lock lock(application_mutex);
        lwm2m_client_data.applications.has_begun_bootstrap = true;
        lwm2m_client_data.applications.engine_state = STATE_BOOTSTRAPPING;
    }
    lwm2m_notify_state(LWM2M_EVENT_BOOTSTRAP_STARTS);
    prv_requestBootstrap(turn.context, turn.server);
}

void while_initiated(const Turn& turn) {
    const std::uint32_t seconds = exchange_lifetime_s(turn.server);
    LWM2M_LOG(HIGH, "STATE BS INITIATED Exchange Lifetime : %d", seconds);
    if (turn.has_come(later(turn.server->retry_start, seconds))) retry(turn.context, turn.server);
}

void while_pending(const Turn& turn) {
    const std::uint32_t seconds = exchange_lifetime_s(turn.server);
    const std::uint32_t last_heard = turn.server->acknowledgement_time;
    LWM2M_LOG(HIGH, "STATE_BS_PENDING Exchange Lifetime : %d", seconds);
    if (last_heard != 0 && turn.has_come(later(last_heard, seconds)))
        retry(turn.context, turn.server);
}

void while_failed(const Turn& turn) {
    lwm2m_server* const server = turn.server;
    prv_closeServerSession(server);
    if (server->next_cycle_time == 0 || !turn.has_come(due_time(*server))) return;
    // The server has changed its own account, maybe in vain: a restart takes the factory's.
    if (file_exists(kUnfinishedFile)) return raise(LWM2M_RESTART_IND);
    server->status = STATE_DEREGISTERED;
    server->next_cycle_time = 0;  // first: an attempt that fails at once sets the next
    prv_requestBootstrap(turn.context, server);
}

void while_retrying(const Turn& turn) {
    if (!turn.has_come(due_time(*turn.server))) return;
    LWM2M_LOG(HIGH, " STATE_BS_REG_RETRING :: prv_requestBootstrap  ");
    prv_requestBootstrap(turn.context, turn.server);
}

void take(const Turn& turn) {
    switch (turn.server->status) {
        case STATE_DEREGISTERED:
            return hold_off(turn);
        case STATE_BS_HOLD_OFF:
            return while_holding_off(turn);
        case STATE_BS_INITIATED:
            return while_initiated(turn);
        case STATE_BS_PENDING:
            return while_pending(turn);
        case STATE_BS_FAILED:
            return while_failed(turn);
        case STATE_BS_REG_RETRING:
            return while_retrying(turn);
        default:
            return;
    }
}

}  // namespace

void bootstrap_start(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    for (lwm2m_server& server : each(context->bootstrap_servers)) {
        server.status = STATE_DEREGISTERED;
        if (!server.is_connected()) continue;
        LWM2M_LOG(HIGH, " Bootstrap server consists already session  ");
        prv_closeServerSession(&server);
    }
}

void bootstrap_step(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    if (context == nullptr || timeout_s == nullptr)
        return LWM2M_LOG(ERROR, "  Passed  Argument for bootstrap_step is NULL");
    if (context->bootstrap_servers == nullptr)
        return LWM2M_LOG(ERROR, "[BOOTSTRAP] In bootstrap_step , bootstrap server list is  NULL");
    for_each_server(context->bootstrap_servers, [=](lwm2m_server* server) {
        take({context, server, now, timeout_s});
    });
}

lwm2m_server_status bootstrap_getStatus(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), STATE_BS_FAILED;
    lwm2m_server_status all = STATE_BS_FAILED;
    for (const lwm2m_server& server : each(context->bootstrap_servers)) {
        LWM2M_LOG(HIGH, "[BOOTSTRAP] Bootstrap Server id %d status: %s", server.id,
                  status_name(server.status));
        switch (server.status) {
            case STATE_DEREGISTERED:
            case STATE_BS_HOLD_OFF:
            case STATE_BS_INITIATED:
            case STATE_BS_PENDING:
            case STATE_BS_CONN_RETRYING:
            case STATE_BS_REG_RETRING:
                all = STATE_BS_PENDING;
                break;
            case STATE_BS_FINISHED:
                if (all == STATE_BS_FAILED) all = STATE_BS_FINISHED;
                break;
            default:
                break;
        }
    }
    return all;
}
