// Object 3: the device. Its names come from the modem unless an application has set them; battery,
// memory and time are read when somebody asks.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "core/memory/heap.h"
#include "core/services/time/time.h"
#include "core/storage/efs/efs.h"
#include "core/systemdrivers/pm/battery/battery.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/iot_app/lwm2m/objects/time_zones.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("object_device");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t {
    kReboot = 4,
    kFactoryReset = 5,
    kBatteryLevel = 9,
    kMemoryFree = 10,
    kErrorCode = 11,
    kResetErrorCode = 12,
    kCurrentTime = 13,
    kUtcOffset = 14,
    kTimezone = 15,
    kBindingModes = 16,
    kBatteryStatus = 20,
    kMemoryTotal = 21,
    kExternalLinks = 22,
};
constexpr std::uint16_t kReadable[] = {0,  1,  2,  3,  9,  10, 11, 13, 14,
                                       15, 16, 18, 19, 20, 17, 21, 22};
constexpr std::uint16_t kWritable[] = {kCurrentTime, kUtcOffset, kTimezone};
constexpr std::uint16_t kAll[] = {0,  1,  2,  3,  4,  5,  9,  10, 11, 12,
                                  13, 14, 15, 16, 17, 18, 19, 20, 21, 22};
constexpr std::uint16_t kDiscoveredAlone[] = {0,  1,  2,  3,  4,  5,  9,  10, 11,
                                              12, 13, 14, 15, 16, 20, 21, 22};

enum : std::uint8_t { kBatteryNormal = 0, kBatteryLow = 4, kBatteryNotInstalled = 5 };
enum : std::uint8_t { kNoError = 0, kLowBatteryError = 1, kLowSignalError = 4 };
constexpr int kLowSignalDbm = -80;
constexpr std::uint32_t kKilobyte = 1024;
constexpr char kUnknown[] = " ";

constexpr const char* kNamesFile = file_of(kDeviceObject);
constexpr const char* kDeletedMarker = marker_of(kDeviceObject);
constexpr std::size_t kLongestName = 255;

// In the order of the file.
struct Name {
    std::uint16_t resource;
    const char* label;
    char* (*ask)();
};
constexpr Name kNames[] = {
    {2, "serial_no", get_device_serial_number},
    {0, "manufacturer", get_device_manufacturer},
    {1, "model_no", get_device_model_number},
    {18, "hw_version", get_device_hw_version},
    {19, "sw_version", get_device_sw_version},
    {3, "fw_version", get_device_fw_version},
    {17, "device_type", [] { return lwm2m_strdup("Smart Device"); }},
};

struct Device : lwm2m_instance {
    struct {
        char* text;  // null: unknown
        bool is_overridden;
    } names[std::size(kNames)];
    std::int64_t error_code;  // an application's
    // As last seen, to tell a change.
    std::uint64_t memory_free, memory_total;
    std::uint8_t battery_level;
    lwm2m_resinst_u32* links;  // their ids are their places
};

std::optional<std::size_t> find_name(std::uint32_t resource) {
    for (const Name& name : kNames) {
        if (name.resource == resource) return &name - kNames;
    }
    return std::nullopt;
}

Device* device_of(const lwm2m_object* object, std::uint16_t id = 0) {
    return object != nullptr && id == 0 ? object->find<Device>(id) : nullptr;
}

void forget_names(Device& device) {
    for (auto& name : device.names) lwm2m_free(std::exchange(name, {}).text);
}

void clean(lwm2m_object* object) {
    while (object->instances != nullptr) {
        Device* const device = object->take<Device>(object->instances->id);
        forget_names(*device);
        lwm2m_idlist_free(device->links);
        lwm2m_free(device);
    }
}

// ---- The file of names that applications have set

void store_device_persistent_info(const Device& device) {
    std::uint8_t content[std::size(kNames) * (kTaggedHeaderSize + kLongestName)];
    ByteWriter out(content);
    for (std::size_t i = 0; i < std::size(kNames); ++i) {
        const auto& [text, is_overridden] = device.names[i];
        if (is_overridden)
            write_stringTlv_to_file(&out, kNames[i].resource, text, std::strlen(text));
    }
    if (replace_file(kNamesFile, out.written())) {
        LWM2M_LOG(HIGH, "save device-object persistence file success");
    } else {
        LWM2M_LOG(ERROR, "save device-object persistence file failed");
    }
}

// False for a damaged file.
bool read_names(const File& file, Device& device) {
    std::uint32_t tag;
    std::uint8_t length;
    char* text;
    int got;
    while ((got = read_stringTlv_from_file(file.descriptor(), &tag, &length, &text)) > 0) {
        if (const auto index = find_name(tag)) {
            LWM2M_LOG(HIGH, "load_device_persistent_info %s=%s", kNames[*index].label, text);
            std::swap(device.names[*index].text, text);
            device.names[*index].is_overridden = true;
        }
        lwm2m_free(text);
    }
    return got == 0;
}

void load_device_persistent_info(Device& device) {
    if (const File file(kNamesFile, kEfsRead); !file.is_open()) {
        LWM2M_LOG(HIGH, "failed to open device-object persistence file");
        return;
    } else if (read_names(file, device)) {
        return;
    }
    forget_names(device);
    efs_unlink(kNamesFile);
}

// ---- What is measured

enum class Battery { kUnreadable, kAbsent, kLow, kGood };

Battery measure_battery(Device& device) {
    std::uint8_t level = 0;
    const int result = dxi_pm_battery_level(&level);
    if (result != 0 && result != kDxiPmNoBattery) {
        LWM2M_LOG(ERROR, "battery_level fetch failed : %d err", result);
        return Battery::kUnreadable;
    }
    device.battery_level = result == 0 ? level : 0;
    if (result != 0) return Battery::kAbsent;
    return level < cfg_info.battery_level_threshold ? Battery::kLow : Battery::kGood;
}

void measure_memory(Device& device) {
    memheap_stats_type stats;
    memheap_get_stats(&heap::record(), &stats);
    device.memory_free = stats.free / kKilobyte;
    device.memory_total = stats.total / kKilobyte;
}

struct Zone {
    char offset[16] = " ";
    bool is_daylight_saving = false;
};

Zone ask_zone() {
    constexpr int kNone = -1;
    Zone zone;
    std::uint8_t daylight_saving = 0;
    if (const int minutes = pcx_nas_get_network_time(&daylight_saving); minutes != kNone) {
        std::snprintf(zone.offset, sizeof zone.offset, minutes < 0 ? "-%02d:%02d" : "+%02d:%02d",
                      std::abs(minutes) / 60, std::abs(minutes) % 60);
        zone.is_daylight_saving = daylight_saving != 0;
    }
    LWM2M_LOG(HIGH, "Offset value :%s", zone.offset);
    return zone;
}

struct Errors {
    std::int64_t codes[3] = {kNoError};
    std::size_t count = 0;
};

// At least one, "no error".
std::optional<Errors> find_errors(Device& device) {
    Errors errors;
    if (device.error_code != kNoError) errors.codes[errors.count++] = device.error_code;
    if (nas_get_signal_strength("4G Signal Strength") < kLowSignalDbm) {
        errors.codes[errors.count++] = kLowSignalError;
    }
    const Battery battery = measure_battery(device);
    if (battery == Battery::kUnreadable) return std::nullopt;
    if (battery == Battery::kLow) errors.codes[errors.count++] = kLowBatteryError;
    if (errors.count == 0) errors.count = 1;
    return errors;
}

void fill(Device& device) {
    for (std::size_t i = 0; i < std::size(kNames); ++i) {
        if (!device.names[i].is_overridden) device.names[i].text = kNames[i].ask();
    }
    measure_memory(device);
    measure_battery(device);
}

// ---- Reading

std::uint8_t give_errors(Device& device, std::uint16_t resource_instance, lwm2m_value& value) {
    const auto errors = find_errors(device);
    if (!errors) return coap::kInternalError;
    if (resource_instance != kWholeResource) {
        if (resource_instance >= errors->count) return coap::kNotFound;
        return give_int(errors->codes[resource_instance], value);
    }
    lwm2m_value* const children = value_array_new(errors->count);
    if (children == nullptr) return coap::kInternalError;
    for (std::size_t i = 0; i < errors->count; ++i) {
        children[i].id = i;
        give_int(errors->codes[i], children[i]);
    }
    value_set_instances(children, errors->count, &value);
    return coap::kContent;
}

std::uint8_t give_battery_status(Device& device, lwm2m_value& value) {
    const Battery battery = measure_battery(device);
    if (battery == Battery::kUnreadable) return coap::kInternalError;
    if (battery != Battery::kAbsent) {
        return give_int(battery == Battery::kLow ? kBatteryLow : kBatteryNormal, value);
    }
    LWM2M_LOG(HIGH, "battery not present ");
    return give_int(kBatteryNotInstalled, value);
}

std::uint8_t give_timezone(lwm2m_value& value) {
    const Zone zone = ask_zone();
    const char* const name = find_time_zone(zone.offset, zone.is_daylight_saving);
    return give_text(name != nullptr ? name : kUnknown, value);
}

std::uint8_t give_links(const Device& device, std::uint16_t resource_instance, lwm2m_value& value) {
    const EngineLock lock;
    lwm2m_resinst_u32 none{nullptr, 0, kNoLink};
    const bool shows_none = device.links == nullptr && resource_instance == kWholeResource;
    return give_list(
        shows_none ? &none : device.links, resource_instance, value,
        [](const auto& link, lwm2m_value& to) { return give_link(link.value, to); },
        [](const auto&) { return true; });
}

std::uint8_t prv_set_value(lwm2m_value& value, Device& device, std::uint16_t resource_instance,
                           const lwm2m_server* server) {
    if (const auto index = find_name(value.id)) {
        const char* const text = device.names[*index].text;
        return give_text(text != nullptr ? text : kUnknown, value);
    }
    switch (value.id) {
        case kReboot:
        case kFactoryReset:
        case kResetErrorCode:
            return coap::kMethodNotAllowed;
        case kBatteryLevel:
            if (measure_battery(device) == Battery::kUnreadable) return coap::kInternalError;
            return give_int(device.battery_level, value);
        case kMemoryFree:
        case kMemoryTotal:
            measure_memory(device);
            return give_int(value.id == kMemoryFree ? device.memory_free : device.memory_total,
                            value);
        case kErrorCode:
            return give_errors(device, resource_instance, value);
        case kCurrentTime:
            return give_int(std::int64_t{time_get_secs()} + kUnixTimeOffset, value);
        case kUtcOffset:
            return give_text(ask_zone().offset, value);
        case kTimezone:
            return give_timezone(value);
        case kBindingModes:
            if (server == nullptr) return coap::kInternalError;
            return give_text(server->version == kVersion10 ? "UQS" : "UN", value);
        case kBatteryStatus:
            return give_battery_status(device, value);
        case kExternalLinks:
            return give_links(device, resource_instance, value);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_device_read(std::uint16_t id, int* count, lwm2m_value** values,
                             lwm2m_object* object, std::uint16_t resource_instance,
                             lwm2m_server* server) {
    Device* const device = device_of(object, id);
    if (device == nullptr) return coap::kNotFound;
    return read_each(kReadable, count, values, [&](lwm2m_value& value) {
        return prv_set_value(value, *device, resource_instance, server);
    });
}

std::uint8_t prv_device_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                 lwm2m_object* object, lwm2m_server*) {
    Device* const device = device_of(object, id);
    if (device == nullptr || first_other(Values(*values, *count), kDiscoveredAlone)) {
        return coap::kNotFound;
    }
    return read_each(kAll, count, values, [=](lwm2m_value& value) -> std::uint8_t {
        if (value.id == kExternalLinks) {
            return give_dimension(lwm2m_idlist_count(device->links), value);
        }
        if (value.id != kErrorCode) return coap::kContent;
        const auto errors = find_errors(*device);
        return errors ? give_dimension(errors->count, value) : +coap::kInternalError;
    });
}

// ---- Writing

std::uint8_t set_time(const lwm2m_value& value) {
    std::int64_t unix_time;
    if (!value_get_int(&value, &unix_time)) return coap::kBadRequest;
    if (unix_time < kUnixTimeOffset) {
        LWM2M_LOG(ERROR, "Given time value is less than standard gps to unix offset value");
        return coap::kBadRequest;
    }
    if (unix_time - kUnixTimeOffset > UINT32_MAX) return coap::kBadRequest;
    time_julian_type date;
    time_jul_from_secs(unix_time - kUnixTimeOffset, &date);
    return time_set_julian(&date) ? coap::kChanged : coap::kInternalError;
}

// Only the time can be set. Among several values the others are passed over.
std::uint8_t prv_device_write_resources(Values values) {
    return write_each(values, [=](lwm2m_value value) -> std::uint8_t {
        if (value.id == kCurrentTime) return set_time(value);
        if (values.size() > 1) return coap::kChanged;
        const bool is_unknown = value.id == kErrorCode || first_other({&value, 1}, kAll);
        return is_unknown ? coap::kNotFound : coap::kMethodNotAllowed;
    });
}

std::uint8_t prv_device_write(std::uint16_t id, int count, lwm2m_value* values,
                              lwm2m_object* object, std::uint16_t, std::uint8_t,
                              bool is_bootstrap) {
    if (device_of(object, id) == nullptr) return coap::kNotFound;
    const Values given(values, count);
    if (const auto refused = first_other(given, kWritable); refused && !is_bootstrap) {
        LWM2M_LOG(ERROR, "LWM2M_LOG: failed for resource id %d", *refused);
        LWM2M_LOG(ERROR, "Write operation failed due to write on Readable resource. ");
        return coap::kMethodNotAllowed;
    }
    return prv_device_write_resources(given);
}

bool override_name(Device& device, std::size_t index, const lwm2m_value& value) {
    const auto text = value.type == LWM2M_TYPE_STRING ? text_of(value) : std::nullopt;
    if (!text || text->size() > kLongestName) return false;
    if (take_new_text(*text, device.names[index].text) != coap::kChanged) {
        LWM2M_LOG(ERROR, "Unable to allocate memory");
        return false;
    }
    device.names[index].is_overridden = true;
    store_device_persistent_info(device);
    return true;
}

lwm2m_resinst_u32* find_link(const Device& device, std::uint32_t link) {
    for (lwm2m_resinst_u32& entry : each(device.links)) {
        if (entry.value == link) return &entry;
    }
    return nullptr;
}

bool add_link(Device& device, const lwm2m_value& value) {
    if (value.type != LWM2M_TYPE_OBJECT_LINK) return false;
    const EngineLock lock;
    const std::uint32_t link = value.value.link;
    if (find_link(device, link) != nullptr) return true;
    if (lwm2m_resinst_list_set_u32(&device.links, lwm2m_idlist_count(device.links), link))
        return true;
    LWM2M_LOG(ERROR, "Unable to allocate memory for external device information resource");
    return false;
}

constexpr lwm2m_app_get_callback* prv_device_app_get = get_for_application;

int prv_device_app_set(const lwm2m_data* request, lwm2m_object* object) {
    std::uint16_t id;
    lwm2m_value value;
    Device* const device = value_to_set(request, &id, &value) ? device_of(object, id) : nullptr;
    if (device == nullptr) return 0;
    const auto name = find_name(value.id);
    if (!name && value.id != kExternalLinks) {
        LWM2M_LOG(ERROR, "Write not supported for resource in Device Object");
        return 0;
    }
    if (!(name ? override_name(*device, *name, value) : add_link(*device, value))) return 0;
    report_change(kDeviceObject, id, value.id);
    return 1;
}

template <class Number>
std::uint8_t take_change(const lwm2m_value& value, Number& kept, std::int64_t most,
                         const char* news) {
    Number number;
    if (take_int(value, number, 0, most) != coap::kChanged || number == kept) {
        return coap::kBadRequest;
    }
    kept = number;
    LWM2M_LOG(HIGH, "%s", news);
    return coap::kChanged;
}

// ---- The other operations

std::uint8_t prv_device_execute(std::uint16_t id, std::uint16_t resource, const std::uint8_t*,
                                std::size_t, lwm2m_object* object) {
    Device* const device = device_of(object, id);
    if (device == nullptr) return coap::kNotFound;
    switch (resource) {
        case kReboot:
            LWM2M_LOG(HIGH, "REBOOT");
            raise(LWM2M_REBOOT_IND);
            return coap::kChanged;
        case kFactoryReset:
            raise(LWM2M_FACTORY_RESET_IND);
            LWM2M_LOG(HIGH, "FACTORY RESET");
            return coap::kChanged;
        case kResetErrorCode:
            LWM2M_LOG(HIGH, "RESET ERROR CODE");
            device->error_code = kNoError;
            return coap::kChanged;
    }
    const bool is_known = resource != kErrorCode && std::ranges::count(kAll, resource) != 0;
    return is_known ? coap::kMethodNotAllowed : coap::kNotFound;
}

std::uint8_t prv_device_create(std::uint16_t id, int count, lwm2m_value* values,
                               lwm2m_object* object, bool is_bootstrap) {
    if (object->instances != nullptr) {
        LWM2M_LOG(ERROR, "Device object instance already exist");
        return coap::kBadRequest;
    }
    const Values given(values, count);
    if (const auto missing = first_missing(given, {kErrorCode, kBindingModes});
        missing && !is_bootstrap) {
        LWM2M_LOG(ERROR, "LWM2M_LOG: failed for mandatory resource id %d ", *missing);
        return coap::kBadRequest;
    }
    Device* const device = object->add<Device>(id);
    if (device == nullptr) return coap::kInternalError;
    fill(*device);
    if (prv_device_write_resources(given) != coap::kChanged) {
        clean(object);
        return coap::kBadRequest;
    }
    efs_unlink(kDeletedMarker);
    return coap::kCreated;
}

}  // namespace

lwm2m_object* create_device_object() {
    lwm2m_object* const object = new_object(kDeviceObject);
    if (object == nullptr) return nullptr;
    object->read = prv_device_read;
    object->discover = prv_device_discover;
    object->write = prv_device_write;
    object->execute = prv_device_execute;
    object->create = prv_device_create;
    object->app_get = prv_device_app_get;
    object->app_set = prv_device_app_set;
    object->change = device_change;
    object->clean = clean;
    if (file_exists(kDeletedMarker)) return object;

    Device* const device = object->add<Device>(0);
    if (device == nullptr) {
        free_object(object);
        return nullptr;
    }
    load_device_persistent_info(*device);
    fill(*device);
    return object;
}

void free_object_device(lwm2m_object* object) { free_object(object); }

std::uint8_t device_change(const lwm2m_value* value, lwm2m_object* object) {
    constexpr std::int64_t kFullPercent = 100;
    Device* const device = device_of(object);
    if (device == nullptr || value == nullptr) return coap::kNotFound;
    switch (value->id) {
        case kBatteryLevel:
            return take_change(*value, device->battery_level, kFullPercent,
                               "Battery Value changed");
        case kMemoryFree:
            return take_change(*value, device->memory_free, INT64_MAX,
                               " memory free Value changed");
        case kMemoryTotal:
            return take_change(*value, device->memory_total, INT64_MAX, "Total free Value changed");
        case kErrorCode:
            return take_int(*value, device->error_code, INT64_MIN);
        default:
            return coap::kMethodNotAllowed;
    }
}

void device_remove_ext_link(std::uint16_t object_id, std::uint16_t instance_id) {
    if (object_id == kNoId && instance_id == kNoId) {
        LWM2M_LOG(ERROR, "Invalid input paramters - obj_id[%d], inst_id[%d]", object_id,
                  instance_id);
        return;
    }
    const EngineLock lock;
    Device* const device = device_of(find_object(kDeviceObject));
    if (device == nullptr) {
        LWM2M_LOG(ERROR, "Object information[%d] is not valid!", kDeviceObject);
        return;
    }
    const auto* const link = find_link(*device, std::uint32_t{object_id} << 16 | instance_id);
    if (link == nullptr) return;
    lwm2m_resinst_list_remove(&device->links, link->id);
    std::uint16_t place = 0;
    for (lwm2m_resinst_u32& entry : each(device->links)) entry.id = place++;
}
