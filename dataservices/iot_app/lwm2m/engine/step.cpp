#include "dataservices/iot_app/lwm2m/engine/step.h"

#include <cstdio>
#include <cstring>
#include <optional>

#include "core/kernel/threads.h"
#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/bootstrap.h"
#include "dataservices/iot_app/lwm2m/engine/discover.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("step");

using namespace lwm2m_client;

namespace {

enum EndpointKind : std::uint8_t { kImeiAndMsisdn = 7, kImeiAndImsi = 8, kBareImeiAndImsi = 9 };
constexpr std::size_t kEndpointNameSize = 46;
constexpr std::size_t kLongestMsisdn = 15, kNationalDigits = 10;
constexpr int kVainTurns = 3;  // an answer may be lost

struct {
    kron_thread_t thread;
    bool has_names;
    int vain_turns;
} g;

void replace(char*& owned, char* text) { lwm2m_free(std::exchange(owned, text)); }

void close_all(lwm2m_server*& list) {
    while (lwm2m_server* server = list) {
        list = server->next;
        prv_closeServerSession(server);
        free_server(server);
    }
}

std::uint8_t announce_objects(lwm2m_context* context) {
    return context->state == STATE_READY ? registration_update(context, 0, true) : 0;
}

// There may be no bootstrap server.
bool needs_bootstrap(const lwm2m_context& context) {
    for (const lwm2m_server& server : each(context.bootstrap_servers)) {
        if (!server.is_bootstrapped) return true;
    }
    return false;
}

// ---- Who the client is

// Twice, as an answer may be lost.
heap::Ptr<char> ask(char* (*question)()) {
    heap::Ptr<char> answer(question());
    if (!answer) answer.reset(question());
    return answer;
}

char* read_msisdn() {
    const heap::Ptr<char> number = ask(get_msisdn_frm_uim);
    if (!number) return nullptr;
    const std::size_t length = std::strlen(number.get());
    char* kept = number.get();
    if (!cfg_info.use_10_digit_msisdn) {
        kept[std::min(length, kLongestMsisdn)] = '\0';
    } else if (length > kNationalDigits) {
        kept += length - kNationalDigits;
    }
    LWM2M_LOG(HIGH, "MSISDN: %s", kept);
    return lwm2m_strdup(kept);
}

// A name that cannot be made leaves the old one.
bool make_names(lwm2m_context* context) {
    const auto make = [=](char*& name, std::uint8_t kind, const char* purpose) {
        char* const made = lwm2m_build_endpoint_name(context, kind);
        if (made == nullptr) {
            LWM2M_LOG(ERROR, "LWM2M_LOG: Populating %s EP name failed", purpose);
            return false;
        }
        replace(name, made);
        return true;
    };
    replace(context->msisdn, read_msisdn());
    if (!make(context->endpoint_name, cfg_info.reg_ep_name, "Reg")) return false;
    // Many SIMs have no number, and only a bootstrap asks for one.
    const bool is_bootstrap_over = context->servers != nullptr && !needs_bootstrap(*context);
    if (!make(context->bootstrap_endpoint_name, cfg_info.bootstrap_ep_name, "Bootstrap") &&
        !is_bootstrap_over) {
        return false;
    }
    LWM2M_LOG(HIGH, "LWM2M_LOG: endpointName: %s, bootstrap_name: %s", context->endpoint_name,
              context->bootstrap_endpoint_name != nullptr ? context->bootstrap_endpoint_name : "");
    return true;
}

// False when the new one does not give the names yet.
bool leave_old_sim(lwm2m_context* context) {
    LWM2M_LOG(HIGH, "The SIM is another one");
    if (!make_names(context)) return false;
    for (lwm2m_server& server : each(context->servers)) {
        // A registration on its way has the old number.
        if (!is_registered(server) && server.status != STATE_REG_PENDING) continue;
        server.status = STATE_DEREGISTERED;
        persist_status(&server);
    }
    return true;
}

// Whether a name that is missing may still come.
bool is_modem_late() {
    return heap::Ptr<char>(get_device_serial_number()) == nullptr || uim_get_sim_state() <= 0;
}

// ---- The states

// How a state leaves the machine: with the next state's turn, with the rest of the step, or with
// the end of the step and a result.
struct Next {
    bool again = false;
    std::optional<std::uint8_t> result = {};
};
constexpr Next kAgain{.again = true}, kDone{}, kLater{.result = 0},
    kGiveUp{.result = coap::kUnavailable};

void share_state(lwm2m_client_state state) {
    const Lock lock(application_mutex);
    lwm2m_client_data.applications.engine_state = state;
}

void stop_calls(lwm2m_context* context, CallKind kind, bool keeps_shared = false) {
    call(steps.stop_data_calls, context, kind, std::nullopt, keeps_shared);
}

bool start_calls(lwm2m_context* context, CallKind kind) {
    return steps.start_data_calls == nullptr ||
           steps.start_data_calls(context, kind, std::nullopt) == 0;
}

// For a server that was registered before the restart. It still is when it cannot be reached now.
void resume(lwm2m_context* context, lwm2m_server* server, std::uint32_t now) {
    if ((server->changes & kApnChanged) != 0) return;  // it gets another call first
    if (server->status == STATE_REGISTERED && !server->is_connected() && now >= server->update_due)
        connect_registered(context, server);
}

Next turn_to_servers(lwm2m_context* context, std::uint32_t now) {
    lwm2m_object* const instances = lwm2m_idlist_find(context->objects, kServerObject);
    if (instances == nullptr) LWM2M_LOG(ERROR, "No server object found");
    set_state(context, STATE_REGISTER_REQUIRED);
    stop_calls(context, CallKind::kBootstrap, true);
    if (!start_calls(context, CallKind::kRegistration)) return kGiveUp;

    for_each_server(context->servers, [&](lwm2m_server* server) {
        if (is_carrier_mode() && instances != nullptr) {
            const std::uint32_t hold_off_s =
                get_serverobj_hold_off_time(instances, server->security_instance_id);
            server->hold_off_end = later(now, hold_off_s);
            LWM2M_LOG(HIGH, "Intial delay time %u for short server id %d", hold_off_s, server->id);
        }
        resume(context, server, now);
    });
    return kAgain;
}

Next turn_to_bootstrap(lwm2m_context* context, bool stops_own_call) {
    set_state(context, STATE_BOOTSTRAP_REQUIRED);
    stop_calls(context, CallKind::kRegistration);
    if (stops_own_call) stop_calls(context, CallKind::kBootstrap);
    return start_calls(context, CallKind::kBootstrap) ? kAgain : kGiveUp;
}

Next when_initial(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    if (prv_refreshServerList(context) != 0) return kGiveUp;
    const bool bootstraps = needs_bootstrap(*context);
    LWM2M_LOG(HIGH, bootstraps ? "LWm2M_LOG: [BOOT STRAP] Bootstrap procedure required "
                    : context->bootstrap_servers != nullptr
                        ? "Bootstrap procedure already completed  "
                        : "As Bootstrap server list is NULL , so going with normal servers ");
    g.has_names = g.has_names || make_names(context);
    if (!g.has_names) return is_modem_late() || ++g.vain_turns < kVainTurns ? kLater : kGiveUp;
    take_sim(context);

    if (bootstraps) {
        const bool is_due = has_come(context->bootstrap_wait_until, now, timeout_s);
        return is_due ? turn_to_bootstrap(context, false) : kDone;
    }
    LWM2M_LOG(HIGH, "BS completed, Registration starts ");
    if (context->servers != nullptr) return turn_to_servers(context, now);
    LWM2M_LOG(HIGH, "ServerList is NULL ");
    return turn_to_bootstrap(context, true);
}

Next when_bootstrap_required(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    if (context->bootstrap_servers == nullptr) {
        LWM2M_LOG(ERROR, "STATE_BOOTSTRAP_REQUIRED returning 503");
        // A wrong bootstrap's accounts lead to nobody: the next start takes the factory's.
        if (context->servers == nullptr && !replace_file(kUnfinishedFile, {}))
            LWM2M_LOG(ERROR, "The accounts cannot be given up");
        return kGiveUp;
    }
    share_state(STATE_BOOTSTRAP_REQUIRED);
    lwm2m_notify_state(LWM2M_EVENT_BOOTSTRAP_REQUIRED);
    bootstrap_start(context);
    set_state(context, STATE_BOOTSTRAPPING);
    bootstrap_step(context, now, timeout_s);
    return kDone;
}

// The answer to the finish may be lost. Its server then asks again, and gets it by the same
// session.
void close_finished_bootstrap(lwm2m_context* context, std::uint32_t now) {
    constexpr std::uint32_t kLastRepetitionSeconds = 60;
    if (context->is_bootstrapping()) return;
    for (lwm2m_server& server : each(context->bootstrap_servers)) {
        const std::uint32_t end = later(server.acknowledgement_time, kLastRepetitionSeconds);
        if (!server.is_connected() || now < end) continue;
        LWM2M_LOG(HIGH, "Closing BS session  ");
        prv_closeServerSession(&server);
    }
}

Next when_bootstrapping(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s) {
    if (bootstrap_getStatus(context) != STATE_BS_FINISHED) {
        LWM2M_LOG(HIGH, "default case, bootstrapping");
        bootstrap_step(context, now, timeout_s);
        return kDone;
    }
    set_state(context, STATE_INITIAL);
    lwm2m_notify_state(LWM2M_EVENT_BOOTSTRAP_COMPLETED);
    return kAgain;
}

Next when_register_required(lwm2m_context* context, std::uint32_t, std::uint32_t* timeout_s) {
    share_state(STATE_REGISTER_REQUIRED);
    if (IsInExtObjCreateWindow()) {
        LWM2M_LOG(HIGH, "Timer is running to wait ExtObj create, no register action now");
        return kDone;
    }
    if (const unsigned result = registration_start(context, nullptr, timeout_s)) {
        LWM2M_LOG(HIGH, "Response %u.%02u recieved for initial registration req ", result >> 5,
                  result & 0x1F);
        LWM2M_LOG(HIGH, "Received the error for registration - re-trying ");
    }
    set_state(context, STATE_REGISTERING);
    return kDone;
}

void store_bootstrap_wait(std::uint32_t until) {
    File file(kBootstrapWaitFile, kEfsWrite | kEfsCreate);
    if (!file.is_open()) return LWM2M_LOG(ERROR, "failed to open bs status reg file ");
    std::uint8_t bytes[sizeof until];
    ByteWriter(bytes).le32(until);
    if (!file.write(bytes)) LWM2M_LOG(ERROR, "failed to store persistent value of bs status file");
}

Next bootstrap_again(const lwm2m_context& context, std::uint32_t now) {
    const std::uint32_t wait_s = pause_before_bootstrap(context, now);
    raise(LWM2M_FACTORY_RESET_IND);
    LWM2M_LOG(HIGH, "Rebootstrapping after %u sec", wait_s);
    lwm2m_notify_state(LWM2M_EVENT_REGISTRATION_FAILED);
    {
        const Lock lock(application_mutex);
        lwm2m_client_data.applications.has_begun_bootstrap = false;
    }
    lwm2m_notify_state(LWM2M_EVENT_REBOOTSTRAP);
    store_bootstrap_wait(later(now, wait_s));
    return kLater;
}

Next when_registering(lwm2m_context* context, std::uint32_t now, std::uint32_t*) {
    const lwm2m_server_status status = registration_getStatus(context);
    if (status == STATE_REG_FAILED) return bootstrap_again(*context, now);
    if (status != STATE_REGISTERED) return kDone;
    set_state(context, STATE_READY);
    share_state(STATE_READY);
    lwm2m_notify_state(LWM2M_EVENT_REGISTERED);
    return kDone;
}

Next when_ready(lwm2m_context* context, std::uint32_t now, std::uint32_t*) {
    if (registration_getStatus(context) == STATE_REG_FAILED) return bootstrap_again(*context, now);
    return kDone;
}

// In the order of `lwm2m_client_state`.
constexpr struct {
    const char* name;
    Next (*turn)(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);
} kStates[] = {
    {"STATE_INITIAL", when_initial},
    {"STATE_BOOTSTRAP_REQUIRED", when_bootstrap_required},
    {"STATE_BOOTSTRAPPING", when_bootstrapping},
    {"STATE_REGISTER_REQUIRED", when_register_required},
    {"STATE_REGISTERING", when_registering},
    {"STATE_READY", when_ready},
};

}  // namespace

lwm2m_context* lwm2m_init(void* user_data) {
    if (user_data == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), nullptr;
    auto* const context = static_cast<lwm2m_context*>(lwm2m_calloc(1, sizeof(lwm2m_context)));
    if (context == nullptr) return nullptr;
    context->user_data = user_data;
    g.thread = kron_thread_get_id();
    value_link_serializer = [](lwm2m_uri* path, int count, const lwm2m_value* records,
                               std::uint8_t** out) {
        return discover_serialize(lwm2m_client::context(), path, count, records, out);
    };
    LWM2M_LOG(HIGH, "lwm2m_init successful");
    return context;
}

std::uint8_t lwm2m_configure(lwm2m_context* context, const char* alternate_path,
                             std::uint16_t count, lwm2m_object* const* objects) {
    if (context == nullptr || objects == nullptr)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    const std::span given(objects, count);
    const auto has = [&](std::uint16_t id) {
        return std::ranges::count(given, id, &lwm2m_object::id) != 0;
    };
    if (context->objects != nullptr || !has(kSecurityObject) || !has(kServerObject) ||
        !has(kDeviceObject)) {
        return coap::kBadRequest;
    }
    if (alternate_path != nullptr && std::strcmp(alternate_path, "/") != 0) {
        if (!utils_checkAltPath(alternate_path)) return coap::kBadRequest;
        context->alternate_path = lwm2m_strdup(alternate_path);
        if (context->alternate_path == nullptr) return coap::kInternalError;
    }
    for (lwm2m_object* object : given) {
        if (object->id == kLocationObject && !cfg_info.enable_location) continue;
        context->objects = lwm2m_idlist_add(context->objects, object);
    }
    refresh_acl_shortcuts(context, lwm2m_idlist_find(context->objects, kAccessControlObject));
    return 0;
}

std::uint8_t lwm2m_add_object(lwm2m_context* context, lwm2m_object* object) {
    if (context == nullptr || object == nullptr)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    if (lwm2m_idlist_find(context->objects, object->id) != nullptr) return coap::kNotAcceptable;
    context->objects = lwm2m_idlist_add(context->objects, object);
    return announce_objects(context);
}

std::uint8_t lwm2m_remove_object(lwm2m_context* context, std::uint16_t object_id) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    lwm2m_object* removed = nullptr;
    context->objects = lwm2m_idlist_remove(context->objects, object_id, &removed);
    return removed != nullptr ? announce_objects(context) : +coap::kNotFound;
}

void lwm2m_close(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    // First: callbacks that take no lock find their way through this pointer.
    if (lwm2m_client_data.context == context) lwm2m_client_data.context = nullptr;
    free_observations(context);
    close_all(context->servers);
    close_all(context->bootstrap_servers);
    for (char* text : {context->endpoint_name, context->bootstrap_endpoint_name, context->msisdn,
                       context->alternate_path}) {
        lwm2m_free(text);
    }
    lwm2m_free(context);
    g.thread = nullptr;
    forget_names();
}

std::uint8_t lwm2m_step(lwm2m_context* context, std::uint32_t* timeout_s) {
    if (context == nullptr || timeout_s == nullptr)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    const std::uint32_t now = lwm2m_gettime();
    close_finished_bootstrap(context, now);
    for (Next next = kAgain; next.again;) {
        next = kStates[context->state].turn(context, now, timeout_s);
        if (next.result) return *next.result;
    }
    if (IsInExtObjCreateWindow()) {
        LWM2M_LOG(HIGH, "Timer is running to wait ExtObj create. Return.");
        return 0;
    }
    if (const std::uint8_t result = registration_step(context, now, timeout_s)) return result;
    const std::uint32_t afterwards = lwm2m_gettime();
    observe_step(context, afterwards, timeout_s);
    call(hooks.on_step);
    if (cfg_info.enable_psm) lwm2m_psm_expiry(context, afterwards, timeout_s);
    LWM2M_LOG(HIGH, "Exiting lwm2m_step with timeoutP: %d", *timeout_s);
    return 0;
}

char* lwm2m_build_endpoint_name(lwm2m_context* context, std::uint8_t kind) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), nullptr;
    const heap::Ptr<char> imei = ask(get_device_serial_number);
    if (!imei) return LWM2M_LOG(ERROR, "Fetching IMEI failed, hence quit the application"), nullptr;

    char name[kEndpointNameSize];
    if (kind == kImeiAndMsisdn) {
        if (context->msisdn == nullptr)
            return LWM2M_LOG(ERROR, "Fetching MSISDN failed, hence quit the application"), nullptr;
        std::snprintf(name, sizeof name, "urn:imei-msisdn:%s-%s", imei.get(), context->msisdn);
    } else if (kind == kImeiAndImsi || kind == kBareImeiAndImsi) {
        const heap::Ptr<char> imsi = ask(get_imsi_frm_physical_slot);
        if (!imsi)
            return LWM2M_LOG(ERROR, "Fetching IMSI failed, hence quit the application"), nullptr;
        std::snprintf(name, sizeof name, kind == kImeiAndImsi ? "urn:imei-imsi:%s-%s" : "%s;%s",
                      imei.get(), imsi.get());
    } else {
        std::snprintf(name, sizeof name, "urn:imei:%s", imei.get());
    }
    return lwm2m_strdup(name);
}

namespace lwm2m_client {

void forget_names() {
    LWM2M_LOG(HIGH, "Resetting flags");
    g.has_names = false;
    g.vain_turns = 0;
}

void take_sim(lwm2m_context* context) {
    const heap::Ptr<char> iccid = ask(get_iccid_frm_physical_slot);
    if (!iccid) return;
    char stored[32] = "";
    {
        File file(kSimFile, kEfsRead);
        if (file.is_open()) file.read({reinterpret_cast<std::uint8_t*>(stored), sizeof stored - 1});
    }
    const std::string_view now = iccid.get();
    if (now == stored || (stored[0] != '\0' && !leave_old_sim(context))) return;
    // Last: after a power cut in between, the next start finds the change again.
    if (!replace_file(kSimFile, {reinterpret_cast<const std::uint8_t*>(now.data()), now.size()}))
        LWM2M_LOG(ERROR, "Storing the ICCID failed");
}

const char* state_name(std::uint8_t state) {
    return state < std::size(kStates) ? kStates[state].name : "Unknown";
}

void set_state(lwm2m_context* context, lwm2m_client_state state) {
    context->state = state;
    LWM2M_LOG(HIGH, "State: %s", state_name(state));
    lwm2m_record_state("State: %s", state_name(state));
}

bool is_stepping_thread() { return kron_thread_get_id() == g.thread; }

}  // namespace lwm2m_client
