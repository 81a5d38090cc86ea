#include "dataservices/iot_app/lwm2m/engine/context.h"

#include <array>
#include <utility>

#include "dataservices/iot_app/lwm2m/engine/object.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("lwm2m_config");

using namespace lwm2m_client;

lwm2m_client_data_type lwm2m_client_data;
timer_group_type lwm2m_client::timer_group;
StaticMutex lwm2m_client::application_mutex;

namespace {

// Who waits for the lock moves up place by place, and the last place is the lock itself. Tasks that
// want it again at once stand behind the others then, however urgent they are: three of them rest
// with it behind each message to an application, and its calls had to wait until no message is
// left. There is one place more than such tasks.
struct {
    std::array<StaticMutex, 4> places;
    kron_thread_t holder = nullptr;
    std::uint32_t depth = 0;  // how often the holder has taken it
} engine;

bool holds_lock() { return engine.depth != 0 && engine.holder == kron_thread_get_id(); }

void take_lock(std::uint32_t depth) {
    engine.places[0].lock();
    for (std::size_t i = 1; i < engine.places.size(); ++i) {
        engine.places[i].lock();
        engine.places[i - 1].unlock();
    }
    engine.holder = kron_thread_get_id();
    engine.depth = depth;
}

std::uint32_t give_up_lock() {
    const std::uint32_t depth = std::exchange(engine.depth, 0);
    engine.places.back().unlock();
    return depth;
}

lwm2m_server* find_by_session(lwm2m_server* list, coap_session_id session) {
    for (lwm2m_server& server : each(list)) {
        if (utils_sameSession(server.session, session)) return &server;
    }
    return nullptr;
}

bool add_generated_apn(lwm2m_context& context, std::uint16_t short_id, bool is_bootstrap) {
    apn_cfg* const entry = new_carrier_apn(short_id, is_bootstrap);
    if (entry != nullptr) context.carrier_apns = lwm2m_idlist_add(context.carrier_apns, entry);
    return entry != nullptr;
}

bool add_generated_apns(lwm2m_context& context) {
    const bool has_entries = context.carrier_apns != nullptr;
    if (!add_generated_apn(context, bootstrap_short_id(context), true)) return false;
    if (has_entries) return true;
    for (const lwm2m_server& server : each(context.servers)) {
        if (!add_generated_apn(context, server.id, false)) return false;
    }
    return true;
}

}  // namespace

kron_signal_t* lwm2m_client_sig() {
    static kron_signal_t signal;
    static bool is_made = false;
    if (!is_made) {
        const kernel::InterruptLock first_user;
        if (!std::exchange(is_made, true)) kron_signal_init(&signal);
    }
    return &signal;
}

std::uint16_t lwm2m_server_count(const lwm2m_context* context) {
    return context != nullptr ? lwm2m_idlist_count(context->servers) : 0;
}

lwm2m_server* utils_serverBySession(lwm2m_context* context, coap_session_id session) {
    return context != nullptr ? find_by_session(context->servers, session) : nullptr;
}

lwm2m_server* utils_bootstrapServerBySession(lwm2m_context* context, coap_session_id session) {
    return context != nullptr ? find_by_session(context->bootstrap_servers, session) : nullptr;
}

int lwm2m_read_carrier_apn_cfg(lwm2m_context* context) {
    if (context == nullptr) {
        LWM2M_LOG(ERROR, "Invalid input parameters - context[0x%x]", 0);
        return -1;
    }
    lwm2m_idlist_free(std::exchange(context->carrier_apns, read_carrier_file()));
    if (add_generated_apns(*context)) return 0;
    lwm2m_idlist_free(std::exchange(context->carrier_apns, nullptr));
    return -1;
}

std::uint16_t lwm2m_client::bootstrap_short_id(const lwm2m_context& context) {
    constexpr std::uint16_t kWithoutServer = 100;
    return context.bootstrap_servers != nullptr ? context.bootstrap_servers->id : kWithoutServer;
}

lwm2m_server* lwm2m_client::find_server(std::uint16_t short_id) {
    return context() != nullptr ? lwm2m_idlist_find(context()->servers, short_id) : nullptr;
}

EngineLock::EngineLock() {
    if (holds_lock()) {
        ++engine.depth;
    } else {
        take_lock(1);
    }
}

EngineLock::~EngineLock() {
    if (--engine.depth == 0) give_up_lock();
}

EngineUnlock::EngineUnlock() : depth_(holds_lock() ? give_up_lock() : 0) {}

EngineUnlock::~EngineUnlock() {
    if (depth_ != 0) take_lock(depth_);
}
