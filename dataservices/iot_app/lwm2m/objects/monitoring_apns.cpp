// The APN names of object 4, and their file.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/monitoring.h"

IOTAPP_LOG_SOURCE("object_connectivity_moni");

using namespace lwm2m_client;
using namespace lwm2m_client::monitoring;

namespace {

constexpr const char* kFile = file_of(kConnectivityMonitoringObject);
constexpr char kCannotOpen[] = "failed to open connectivity monitoring persistence file\n";
constexpr std::size_t kSlotSize = 150;  // one for each id

constexpr struct ApnClass {
    std::uint8_t number;
    const char* usual_name;
    std::uint32_t changed_bit;
} kClasses[kClassIds] = {
    {kPrimaryApnClass, nullptr, 0},
    {kSecondaryApnClass, "VZWINTERNET", LWM2M_CONN_MONI_SCND_APN_CHANGE},
    {6, "VZWCLASS6", LWM2M_CONN_MONI_CLASS6_APN_CHANGE},
    {7, "VZWIOTTS", LWM2M_CONN_MONI_CLASS7_APN_CHANGE},
};

using Name = char[kSlotSize];
Name changed_names[kClassIds];  // for the client's thread

// `kClassIds` for a class that has none.
std::uint16_t id_of(std::uint8_t apn_class) {
    return std::ranges::find(kClasses, apn_class, &ApnClass::number) - kClasses;
}

bool list(Monitor& monitor, const apn_cfg& entry) {
    if (!is_carrier_mode()) return lwm2m_resinst_list_add_str(&monitor.apns, entry.apn) != 0;
    LWM2M_LOG(HIGH, "LWM2M_LOG: apn name %s apn_class %d\n", entry.apn, entry.apn_class);
    const std::uint16_t id = id_of(entry.apn_class);
    return id == kClassIds || lwm2m_resinst_list_set_str(&monitor.apns, id, entry.apn) != 0;
}

void rename_entries(lwm2m_context* context, std::uint16_t id, const char* name) {
    if (context == nullptr) return;
    for (apn_cfg& entry : each(context->carrier_apns)) {
        if (entry.apn_class == kClasses[id].number)
            std::snprintf(entry.apn, sizeof entry.apn, "%s", name);
    }
}

bool store_conn_mon_persistent_info(lwm2m_resinst_str* names) {
    std::uint8_t bytes[kClassIds * kSlotSize];
    ByteWriter out(bytes);
    for (std::uint16_t id = 0; id < kClassIds; ++id) {
        const lwm2m_resinst_str* const apn = lwm2m_resinst_list_find(names, id);
        put_text(out, apn != nullptr ? apn->value : nullptr, kSlotSize);
    }
    if (replace_file(kFile, bytes)) return true;
    LWM2M_LOG(ERROR, "failed to store persistent value of connectivity monitoring instance \n");
    return false;
}

// Cut to fit; false for what is no text.
bool copy_name(const lwm2m_value& value, Name& name) {
    const auto text = text_of(value);
    if (text) name[text->copy(name, kSlotSize - 1)] = '\0';
    return text.has_value();
}

std::uint8_t take_names(Values names, lwm2m_resinst_str** list) {
    for (const lwm2m_value& value : names) {
        Name name;
        if (value.id == kPrimaryApn) return coap::kMethodNotAllowed;
        if (!copy_name(value, name)) return coap::kBadRequest;
        if (!lwm2m_resinst_list_set_str(list, value.id, name)) return coap::kInternalError;
    }
    return coap::kChanged;
}

void announce(const lwm2m_value& value) {
    if (value.id >= kClassIds || !copy_name(value, changed_names[value.id])) return;
    LWM2M_LOG(HIGH, "Class %d APN name is changed\n", kClasses[value.id].number);
    // As after a restart: the next start of the data calls must not bring the old name back.
    rename_entries(context(), value.id, changed_names[value.id]);
    raise(kClasses[value.id].changed_bit);
}

std::uint8_t write_names(Monitor& monitor, Values names, bool replaces) {
    lwm2m_resinst_str* draft = nullptr;
    std::uint8_t result = coap::kChanged;
    for (const lwm2m_resinst_str& kept : each(replaces ? nullptr : monitor.apns)) {
        if (!lwm2m_resinst_list_set_str(&draft, kept.id, kept.value)) result = coap::kInternalError;
    }
    if (result == coap::kChanged) result = take_names(names, &draft);
    if (result == coap::kChanged && !store_conn_mon_persistent_info(draft))
        result = coap::kInternalError;
    if (result == coap::kChanged) {
        std::swap(monitor.apns, draft);
        std::ranges::for_each(names, announce);
    }
    lwm2m_idlist_free(draft);
    return result;
}

}  // namespace

int load_conn_mon_persistent_info(lwm2m_context* context) {
    File file(kFile, kEfsRead);
    if (!file.is_open()) return LWM2M_LOG(ERROR, kCannotOpen), -1;
    Monitor* const monitor = monitor_of(context);
    std::uint8_t bytes[kClassIds * kSlotSize];
    if (!monitor || !context->carrier_apns || file.read(bytes) != File::Read::kWhole) return -1;

    ByteReader in(bytes);
    for (std::uint16_t id = 0; id < kClassIds; ++id) {
        Name name;
        get_text(in, name);
        if (name[0] == '\0') continue;
        if (!lwm2m_resinst_list_set_str(&monitor->apns, id, name)) return -1;
        rename_entries(context, id, name);
    }
    return 0;
}

int conn_m_load_apn_list(lwm2m_context* context) {
    Monitor* const monitor = monitor_of(context);
    if (monitor == nullptr) return -1;
    for (const apn_cfg& entry : each(context->carrier_apns)) {
        if (!list(*monitor, entry)) return -1;
    }
    return 0;
}

int conn_m_update_apn_list(lwm2m_context* context) {
    Monitor* const monitor = monitor_of(context);
    if (monitor == nullptr) return -1;
    if (!is_carrier_mode()) lwm2m_idlist_free(std::exchange(monitor->apns, nullptr));
    for (const apn_cfg& entry : each(context->apns)) {
        if (entry.is_bootstrap) continue;
        if (!list(*monitor, entry)) return -1;
        break;
    }
    if (context->carrier_apns != nullptr) LWM2M_LOG(HIGH, "LWM2M_LOG: carrier_apn Not NULL\n");
    return conn_m_load_apn_list(context);
}

const char* conn_m_changed_apn(std::uint8_t apn_class) {
    const std::uint16_t id = id_of(apn_class);
    return id < kClassIds ? changed_names[id] : nullptr;
}

namespace lwm2m_client::monitoring {

Monitor* monitor_of(const lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG(ERROR, "Passed NULL Arguments\n"), nullptr;
    const auto* const object = lwm2m_idlist_find(context->objects, kConnectivityMonitoringObject);
    return object != nullptr ? object->find<Monitor>(0) : nullptr;
}

bool set_default_apns(Monitor& monitor) {
    for (std::uint16_t id = kPrimaryApn + 1; id < kClassIds; ++id) {
        if (!lwm2m_resinst_list_set_str(&monitor.apns, id, kClasses[id].usual_name)) return false;
    }
    return true;
}

std::uint8_t write_apns(Monitor& monitor, const lwm2m_value& value, std::uint16_t resource_instance,
                        bool replaces) {
    if (resource_instance == kWholeResource) {
        const auto& names = value.value.children;
        if (value.type != LWM2M_TYPE_MULTIPLE_RESOURCE || names.count == 0)
            return coap::kBadRequest;
        return write_names(monitor, {names.array, names.count}, replaces);
    }
    LWM2M_LOG(HIGH, "Write on  %d Resource Instance ID\n", resource_instance);
    if (resource_instance == kPrimaryApn) return coap::kNotFound;
    lwm2m_value single = value;
    single.id = resource_instance;
    return write_names(monitor, {&single, 1}, false);
}

}  // namespace lwm2m_client::monitoring
