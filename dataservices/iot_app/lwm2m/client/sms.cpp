// From a wake-up message to its command, and who may give it.
#include "dataservices/iot_app/lwm2m/client/sms.h"

#include <utility>

#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/iot_app/lwm2m/engine/reading.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

constexpr std::uint8_t kPush = 6;
constexpr std::uint8_t kLwm2mApplication = 0x9A;  // x-wap-application:lwm2m.dm
constexpr std::uint16_t kUpdateTrigger = 8;
constexpr lwm2m_uri kFactoryReset = path_of(kDeviceObject, 0, 5);
constexpr char kNotDecoded[] = "Error in SMS payload parsing \n";

// ---- The message

// Empty when it is no push.
std::span<const std::uint8_t> body_of_push(std::span<const std::uint8_t> data) {
    ByteReader in(data);
    in.skip(in.u8());  // the ports
    in.skip(1);        // the transaction
    if (in.u8() != kPush) return LWM2M_LOG(ERROR, " Message is not PUSH type "), data.first(0);
    const auto headers = in.bytes(in.u8());
    if (headers.empty() || headers.back() != kLwm2mApplication)
        LWM2M_LOG(HIGH, "Application id URN is not x-wap-application:lwm2m.dm ");
    const auto body = in.rest();
    if (body.empty()) LWM2M_LOG(ERROR, " Size of CoAP message is not valid or message is NULL ");
    return body;
}

std::optional<SmsCommand> command_of(const coap_message& request) {
    if (request.type != coap::kConfirmable)
        LWM2M_LOG(HIGH, " The message type recieved is NOT CON MSG TYPE \n ");
    if (request.code != coap::kPost)
        return LWM2M_LOG(ERROR, " The passed message is not of POST type\n"), std::nullopt;
    const heap::Ptr<lwm2m_uri> path(uri_decode(nullptr, request.uri_path));
    if (path == nullptr) return {};
    SmsCommand command{*path};
    if (path->resource_id == kUpdateTrigger && request.payload_length != 0) {
        command.length = request.payload_length;
        command.argument.reset(static_cast<std::uint8_t*>(lwm2m_malloc(command.length)));
        if (command.argument == nullptr) return {};
        std::memcpy(command.argument.get(), request.payload, command.length);
    }
    return command;
}

std::optional<SmsCommand> command_in(int length, std::uint8_t* bytes) {
    if (length < 0) return LWM2M_LOG(ERROR, kNotDecoded), std::nullopt;
    const heap::Ptr<std::uint8_t> payload(bytes);
    auto command = lwm2m_handle_sms_wakeup(std::span(bytes, length));
    LWM2M_LOG(HIGH, command ? "Wakeup SMS successfully handled\n" : "Not valid SMS \n");
    return command;
}

std::optional<SmsCommand> decode(const iotapp_sms& sms) {
    std::uint8_t* bytes = nullptr;
    const int length = sms_decode_msg(sms.data, sms.length, &bytes, true);
    return command_in(length, bytes);
}

// The one that was taken last, from the modem's store.
std::optional<SmsCommand> read_stored() {
    std::uint8_t* bytes = nullptr;
    const int length = pcx_wms_raw_read_msg(&bytes);
    return command_in(length, bytes);
}

// ---- Who may

// The one whose Server instance has the path's instance id, if it lets itself be triggered.
lwm2m_server* addressed_server(lwm2m_context* context, const lwm2m_uri& path) {
    const lwm2m_object* const servers = lwm2m_idlist_find(context->objects, kServerObject);
    if (servers == nullptr) return LWM2M_LOG(ERROR, " Server object list is not valid\n"), nullptr;
    const auto* const instance = servers->find<server_instance>(path.instance_id);
    lwm2m_server* const server =
        instance != nullptr ? lwm2m_idlist_find(context->servers, instance->short_id) : nullptr;
    if (server == nullptr) {
        LWM2M_LOG(ERROR, " Server %s associated with the URI instance ID [0x%x] not found",
                  instance == nullptr ? "instance" : "object", path.instance_id);
        return nullptr;
    }
    if (server->version < kVersion11 || instance->trigger) return server;
    LWM2M_LOG(
        ERROR,
        "LWM2M_ERROR: Discarding the SMS message command - trigger set to false for SSID[%d]\n",
        server->id);
    return nullptr;
}

struct Senders {
    explicit Senders(const lwm2m_context* context) {
        const lwm2m_object* const security = lwm2m_idlist_find(context->objects, kSecurityObject);
        for (const security_instance& account : security->all<security_instance>()) {
            std::string_view number = account.sms_number != nullptr ? account.sms_number : "";
            if (number.starts_with('+')) number.remove_prefix(1);
            if (account.is_bootstrap || number.empty() || number != sms_sender()) continue;
            if (count < std::size(short_ids)) short_ids[count++] = account.short_id;
        }
    }

    std::uint16_t short_ids[10];
    std::size_t count = 0;
};

// For a pause of the engine. The agent and customer modules have servers of their own, whose
// messages are theirs.
bool is_from_a_server(const lwm2m_context* context) {
    const EngineLock lock;
    return Senders(context).count != 0;
}

bool may_execute(lwm2m_context* context, acl_instance* rights, std::uint16_t short_id) {
    LWM2M_LOG(HIGH, "Checking ShortId %d\n", short_id);
    lwm2m_server* const server = lwm2m_idlist_find(context->servers, short_id);
    if (server == nullptr) return false;
    const Serving serving(context, server);
    const lwm2m_resinst_u16* const entry = get_acc_cl_resourceinst(context, rights);
    const bool has_own = entry != nullptr && entry->id == short_id;
    return (!has_own && rights->owner == short_id) ||
           (entry && (entry->value & kRightExecute) != 0);
}

bool is_authorised(lwm2m_context* context, const lwm2m_uri& path) {
    const Senders senders(context);
    if (senders.count == 0) return LWM2M_LOG(ERROR, "No server with matching SMS number\n"), false;
    LWM2M_LOG(HIGH, "Server count with matching SMS number %d\n", senders.count);
    acl_instance* const rights = get_acc_cl_objectinst(context, &path);
    if (rights == nullptr || lwm2m_server_count(context) <= 1) {
        LWM2M_LOG(HIGH,
                  "Access Control Object instance for this object instance is not found, or single "
                  "DM server, hence allowing operation with full permission\n");
        return true;
    }
    for (const std::uint16_t short_id : std::span(senders.short_ids, senders.count)) {
        if (may_execute(context, rights, short_id)) return true;
    }
    LWM2M_LOG(ERROR, "Server is not authorized for the operation\n");
    return false;
}

// ---- The command

std::optional<SmsCommand> take_command(const lwm2m_context* context) {
    const EngineUnlock unlocked;
    const iotapp_sms sms = iotapp_pcx_take_sms();
    auto command = sms.held ? decode(sms) : read_stored();
    if (sms.acknowledge == 0) wms_send_mt_ack();
    if (command && is_from_a_server(context)) wms_delete_taken_sms();  // the store is small
    return command;
}

void reset_to_factory() {
    if (!lwm2m_sms_rate_store(SmsOperation::kFactoryReset))
        return LWM2M_LOG(ERROR, "Factory Reset limit exceeded, not executing the operation\n");
    LWM2M_LOG(HIGH, "Factory Reset through SMS\n");
    begin_factory_reset();
}

// The server is there again, and may have been given up for up to a day.
void register_now(lwm2m_server& server) {
    if (server.status == STATE_REG_FAILED) server.next_cycle_time = lwm2m_gettime();
    retry_at_once(server);
}

bool trigger_update(lwm2m_context* context, lwm2m_server* server, const SmsCommand& command) {
    if (!lwm2m_sms_rate_store(SmsOperation::kUpdate))
        return LWM2M_LOG(ERROR, "Reg update limit exceeded, not execting the operation\n"), false;
    lwm2m_object* const servers = lwm2m_idlist_find(context->objects, kServerObject);
    const std::uint8_t other_changes = server->changes;
    servers->execute(command.path.instance_id, kUpdateTrigger, command.argument.get(),
                     command.length, servers);
    register_now(*server);
    // One update is enough: that of this very pass, unless the next step must connect first.
    server->application_update = server->is_connected() && (server->changes & kApnChanged) == 0;
    if (server->application_update) server->changes = other_changes;
    object_UpdateServerList(context, server->id);
    return true;
}

// False ends the pass of the main loop.
bool carry_out(lwm2m_context* context, const SmsCommand& command) {
    const lwm2m_uri& path = command.path;
    LWM2M_LOG(HIGH, " Object id %x \n", path.object_id);
    LWM2M_LOG(HIGH, " Object instance id %x \n", path.instance_id);
    LWM2M_LOG(HIGH, " Resource id %x \n", path.resource_id);
    LWM2M_LOG(HIGH, " SMS Number %s \n", sms_sender());

    lwm2m_server* const server = addressed_server(context, path);
    if (server == nullptr) return true;
    if (!is_authorised(context, path)) return false;
    if (path == kFactoryReset) return reset_to_factory(), false;
    const bool is_trigger = path.object_id == kServerObject && path.resource_id == kUpdateTrigger;
    if (is_trigger && !trigger_update(context, server, command)) return false;

    lwm2m_client_data.is_asleep = false;
    const int result = note_message();
    if (cfg_info.enable_psm) LWM2M_LOG(HIGH, "PSM result  %d", result);
    return true;
}

}  // namespace

std::optional<SmsCommand> lwm2m_handle_sms_wakeup(std::span<const std::uint8_t> data) {
    if (data.empty())
        return LWM2M_LOG(ERROR, "LMW2M_LOG: Passed message is not sms-wakeup \n "), std::nullopt;
    const auto body = body_of_push(data);
    if (body.empty()) return {};
    if (const int version = body[0] >> 6; version != 1)
        return LWM2M_LOG(ERROR, " The message have version of %d \n", version), std::nullopt;
    coap_message request;
    if (const int error = coap_message_parse(&request, body.data(), body.size()))
        return LWM2M_LOG(ERROR, " CoAP error code  %d \n", error), std::nullopt;
    auto command = command_of(request);
    coap_message_release(&request);
    return command;
}

void lwm2m_client::listen_to_sms(bool listens) {
    iotapp_pcx_listeners.sms_arrived = listens ? +[] { raise(LWM2M_SMS_IND); } : nullptr;
    iotapp_pcx_listeners.sms_decode_msg = listens ? sms_decode_msg : nullptr;
    if (listens && iotapp_pcx_has_sms()) raise(LWM2M_SMS_IND);
}

void lwm2m_client::take_unread_sms(lwm2m_context* context) {
    struct Visit {
        lwm2m_context* const context;
        const bool carries_out;
    } visit{context, file_exists(kSmsDeletedFile)};
    const EngineUnlock unlocked;
    const bool has_looked = wms_visit_unread_sms(
        [](void* user) {
            const Visit& it = *static_cast<const Visit*>(user);
            const auto command = read_stored();
            if (!command || !is_from_a_server(it.context)) return;
            wms_delete_taken_sms();
            const EngineLock lock;
            if (it.carries_out) carry_out(it.context, *command);
        },
        &visit);
    if (has_looked && !visit.carries_out && !replace_file(kSmsDeletedFile, {}))
        LWM2M_LOG(ERROR, "Failed to store SMS info\n");
}

bool lwm2m_client::handle_sms(lwm2m_context* context) {
    if (!iotapp_pcx_has_sms()) return take_unread_sms(context), false;
    const std::optional<SmsCommand> command = take_command(context);
    if (!command) return LWM2M_LOG(ERROR, "Invalid SMS payload...!!! \n"), false;
    return carry_out(context, *command);
}
