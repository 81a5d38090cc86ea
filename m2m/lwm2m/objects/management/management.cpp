#include "m2m/lwm2m/objects/management/management.h"

#include <cstdio>
#include <utility>

#include "m2m/lwm2m/objects/management/settings.h"
#include "m2m/lwm2m/services/services.h"

TRACE_SOURCE("brant_service_mgmt_object", TC_LWM2M);

using namespace lwm2m::objects;

namespace lwm2m::management {
namespace {

enum : int { kEnable = 0, kStatus = 1, kPeriod = 2, kCritical = 3 };

constexpr std::int32_t kFirstPeriodSeconds = 1800;

constexpr Resource kResources[] = {
    {kEnable, "Service Enable", kBoolean, kServices, kServices, kReadWrite},
    {kStatus, "Service Status", kBoolean, kServices, kServices, kRead},
    {kPeriod, "External Observations Period", kInteger, 1, 1, kReadWrite},
    {kCritical, "Critical Observations", kString, kCriticalObservations, kCriticalObservations,
     kReadWrite},
};

int invalid() {
    AGENT_TRACE(ERROR, "invalid param");
    return kBadRequest;
}

// ---- Services

bool is_service(int id) { return id >= 0 && id < kServices; }

std::optional<bool> is_enabled(const Call& call) {
    const int service = call.resource_instance;
    bool is_on = call.data<Settings>().is_on[service];
    if (service != kContextByUser || brant_lwm2m_appconfig_get_pdp_by_user(&is_on) == 0)
        return is_on;
    AGENT_TRACE(ERROR, "Could not read resource instance %d/%d/%d/%d", call.object, call.instance,
                call.resource, service);
    return std::nullopt;
}

bool switch_service(int service, bool on) {
    if (service == kPositioning) {
        if ((on ? brant_lwm2m_utils_gnss_start() : brant_lwm2m_utils_gnss_stop()) == 0) return true;
        AGENT_TRACE(ERROR, on ? "unable to start gnss service" : "unable to stop gnss service");
    } else if (service == kUnsolicitedLines) {
        if (brant_lwm2m_urc_set_forced(on) == 0) return true;
        AGENT_TRACE(ERROR, "error managing service %d", service);
    } else {
        if (brant_lwm2m_appconfig_set_pdp_by_user(on) == 0) return true;
        AGENT_TRACE(ERROR, "unable to manage %d service", service);
    }
    return false;
}

int read_service(Call& call) {
    const int service = call.resource_instance;
    if (!is_service(service)) {
        AGENT_TRACE(ERROR, "the service %d is not managed", service);
        return kInternalError;
    }
    if (call.resource == kStatus) {
        return call.serve(std::int32_t{call.data<Settings>().is_on[service]});
    }
    const auto is_on = is_enabled(call);
    return is_on ? call.serve(*is_on) : kInternalError;
}

int write_service(Call& call) {
    if (call.value.size() > kWriteLimit) {
        AGENT_TRACE(ERROR, "invalid input length: (%d)", static_cast<int>(call.value.size()));
        return kInternalError;
    }
    const std::int64_t value = call.number().value_or(-1);
    if (!brant_lwm2m_utils_is_boolean(value)) {
        AGENT_TRACE(ERROR, "input data in invalid format: (%d)", static_cast<int>(value));
        return kBadRequest;
    }
    const int service = call.resource_instance;
    if (!is_service(service)) {
        AGENT_TRACE(ERROR, "service not managed (%d)", service);
        return kBadRequest;
    }
    bool is_bootstrapping = false;
    TarnStaticClient_IsBootstrapping(call.client, &is_bootstrapping);
    if (service == kUnsolicitedLines && is_bootstrapping) {
        AGENT_TRACE(ERROR, "Writing URC activation is not allowed during bootstrap");
        return kBadRequest;
    }
    const bool on = value != 0;
    if (is_enabled(call) == on) return kChanged;
    if (!switch_service(service, on)) return kInternalError;
    call.data<Settings>().is_on[service] = on;
    TarnStaticClient_MarkChangedIfListed(call.client, kObject, call.instance, kStatus);
    return kChanged;
}

// ---- Observations

int write_period(Call& call) {
    const std::int64_t seconds = call.number().value_or(0);
    if (seconds < kPollSeconds || !std::in_range<std::int32_t>(seconds)) return invalid();
    Config* config = brant_lwm2m_appconfig_get_config();
    if (config == nullptr) return kInternalError;
    config->external_observations_period = static_cast<std::uint32_t>(seconds);
    return kChanged;
}

// Null when there is no such entry.
Critical* critical_of(const Call& call) {
    const int index = call.resource_instance;
    if (index < 0 || index >= kCriticalObservations) return nullptr;
    return &call.data<Settings>().critical[index];
}

int read_critical(Call& call) {
    const Critical* entry = critical_of(call);
    if (entry == nullptr) return kInternalError;
    if (entry->is_used()) {
        std::snprintf(call.scratch.text, kTextSize, "/%d/%d/%d", entry->object, entry->instance,
                      entry->resource);
    }
    return call.serve(call.scratch.text);
}

std::optional<Critical> parse_critical(const char* text) {
    if (text[0] == '\0') return Critical{};
    unsigned object = 0, instance = 0, resource = 0;
    char further = 0;  // a sixth digit would name another resource
    if (std::sscanf(text, "/%5u/%5u/%5u%c", &object, &instance, &resource, &further) < 3 ||
        (further >= '0' && further <= '9') || object == 0 || object >= kNoId || instance >= kNoId ||
        resource >= kNoId) {
        return std::nullopt;
    }
    return Critical{static_cast<std::uint16_t>(object), static_cast<std::uint16_t>(instance),
                    static_cast<std::uint16_t>(resource)};
}

int write_critical(Call& call) {
    if (call.value.size() > kWriteLimit) return kInternalError;
    Critical* entry = critical_of(call);
    const auto path = parse_critical(call.text());
    if (entry == nullptr || !path) return invalid();
    *entry = *path;
    return kChanged;
}

// ---- The handler

// The services outlive an instance, so a new one begins with what is in force.
void set_up(const Instance& instance, Origin) {
    bool* is_on = instance.data<Settings>().is_on;
    is_on[kPositioning] = getTaskLwm2mHandle(nullptr, kGnssSlot) != nullptr;
    is_on[kUnsolicitedLines] = brant_lwm2m_urc_get_forced();
    brant_lwm2m_appconfig_get_pdp_by_user(&is_on[kContextByUser]);
}

void write_defaults(const Instance& at) {
    for (int index = 0; index < kCriticalObservations; ++index) {
        TarnStaticClient_WriteValue(at.client, kObject, at.instance, kCritical, index, "", 0);
    }
    TarnStaticClient_WriteValue(at.client, kObject, at.instance, kPeriod, 0, &kFirstPeriodSeconds,
                                sizeof kFirstPeriodSeconds);
}

int read(Call& call) {
    if (call.resource == kEnable || call.resource == kStatus) return read_service(call);
    if (call.resource == kCritical) return read_critical(call);
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (call.resource != kPeriod || config == nullptr) return kInternalError;
    return call.serve(static_cast<std::int32_t>(config->external_observations_period));
}

int write(Call& call) {
    switch (call.resource) {
        case kEnable:
            return write_service(call);
        case kPeriod:
            return write_period(call);
        case kCritical:
            return write_critical(call);
    }
    return kInternalError;
}

constexpr Object kManagement{
    .id = kObject,
    .name = "Brant Services Management",
    .minimum = 1,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_ServiceMgmtObject_Handler,
    .trace_source = "brant_service_mgmt_object",
    .delete_trace = "Delete Instance %d Required.",
    .is_permanent = true,
    .new_data = make_data<Settings>,
    .set_up = set_up,
    .finish = write_defaults,
    .read = read,
    .write = write,
    .value_limit = SIZE_MAX,
};

}  // namespace
}  // namespace lwm2m::management

using lwm2m::management::kManagement;

void Brant_ServiceMgmtObject_Define(TarnStaticClient* client) { define<kManagement>(client); }
void Brant_ServiceMgmtObject_Start(TarnStaticClient* client) {
    make_instance(client, kManagement, 0);
}
LWM2M_OBJECT_HANDLER(Brant_ServiceMgmtObject_Handler, kManagement)
