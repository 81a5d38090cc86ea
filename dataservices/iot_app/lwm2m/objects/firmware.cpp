// Object 5. An application takes the package, installs it and reports the state.
#include <algorithm>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"

IOTAPP_LOG_SOURCE("object_firmware");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t {
    kPackage = 0,
    kPackageUri = 1,
    kUpdate = 2,
    kState = 3,
    kResult = 5,
    kName = 6,
    kVersion = 7,
    kProtocols = 8,
    kDeliveryMethod = 9,
};
constexpr std::uint16_t kAll[] = {0, 1, 2, 3, 5, 6, 7, 8, 9};
constexpr std::uint16_t kReadable[] = {1, 3, 5, 6, 7, 8, 9};
constexpr std::uint16_t kPlain[] = {1, 3, 5, 6, 7, 9};
constexpr std::uint16_t kWritable[] = {kPackage, kPackageUri};

enum State : std::uint8_t { kIdle, kDownloading, kDownloaded, kUpdating };
constexpr std::uint8_t kHighestResult = 9, kHighestLocalResult = 8, kHighestDeliveryMethod = 2;
constexpr std::uint16_t kProtocolCount = 4;  // CoAP, CoAPS, HTTP, HTTPS
constexpr std::size_t kTextSize = 128, kLongestFile = 512;

constexpr const char* kDeletedMarker = marker_of(kFirmwareObject);

struct Report {
    char uri[kTextSize];
    std::uint8_t state;
    std::uint8_t result;
    char name[kTextSize];
    char version[kTextSize];
    lwm2m_resinst_u16* protocols;
    std::uint8_t delivery_method;
};

struct Firmware : lwm2m_instance, Report {
    Transfer transfer;
};

bool is_known(std::uint16_t resource) { return std::ranges::count(kAll, resource) != 0; }

void reset(Firmware& firmware) {
    lwm2m_idlist_free(firmware.protocols);
    static_cast<Report&>(firmware) = {};
}

void drop(lwm2m_object* object) {
    Firmware* const firmware = object->take<Firmware>(0);
    if (firmware != nullptr) reset(*firmware);
    lwm2m_free(firmware);
}

bool fw_protocol_set(Firmware& firmware, std::uint16_t protocol, bool is_present) {
    std::uint16_t next_id = 0;
    for (const lwm2m_resinst_u16& entry : each(firmware.protocols)) {
        next_id = entry.id + 1;
        if (entry.value != protocol) continue;
        if (is_present) return true;
        LWM2M_LOG(HIGH, "FOTA removing instance %d value %d", entry.id, protocol);
        return lwm2m_resinst_list_remove(&firmware.protocols, entry.id);
    }
    if (!is_present) return true;
    LWM2M_LOG(HIGH, "FOTA adding resource instance %d protocol %d", next_id, protocol);
    return lwm2m_resinst_list_set_u16(&firmware.protocols, next_id, protocol);
}

// ---- The file

void put_protocols(ByteWriter& file, lwm2m_resinst_u16* protocols) {
    std::uint8_t bytes[kProtocolCount * sizeof(std::uint32_t)];
    ByteWriter out(bytes);
    for (; protocols != nullptr && out.left() != 0; protocols = protocols->next)
        out.le32(protocols->value);
    if (protocols != nullptr) LWM2M_LOG(ERROR, "too much protocol in list ");
    if (out.size() != 0) write_stringTlv_to_file(&file, kProtocols, bytes, out.size());
}

void store_firmware_persistent_info(const Firmware& firmware) {
    std::uint8_t bytes[kLongestFile];
    ByteWriter file(bytes);
    write_stringTlv_to_file(&file, kName, firmware.name, std::strlen(firmware.name));
    write_stringTlv_to_file(&file, kPackageUri, firmware.uri, std::strlen(firmware.uri));
    write_stringTlv_to_file(&file, kVersion, firmware.version, std::strlen(firmware.version));
    write_stringTlv_to_file(&file, kState, &firmware.state, 1);
    write_stringTlv_to_file(&file, kResult, &firmware.result, 1);
    write_stringTlv_to_file(&file, kDeliveryMethod, &firmware.delivery_method, 1);
    put_protocols(file, firmware.protocols);
    if (replace_file(file_of(kFirmwareObject), std::span(bytes, file.size())))
        return LWM2M_LOG(HIGH, "save firmware-object persistence file success");
    efs_unlink(file_of(kFirmwareObject));
    LWM2M_LOG(ERROR, "save firmware-object persistence file failed");
}

bool load_item(Firmware& firmware, std::uint32_t tag, const char* value, std::uint8_t length) {
    ByteReader in(std::span(reinterpret_cast<const std::uint8_t*>(value), length));
    const auto text = [&](const char* name, std::span<char> to) {
        LWM2M_LOG(HIGH, " %s=%s", name, value);
        to[std::string_view(value).copy(to.data(), to.size() - 1)] = '\0';
        return true;
    };
    const auto byte = [&](const char* name, std::uint8_t& to, std::uint8_t most) {
        to = in.u8();
        LWM2M_LOG(HIGH, " %s=%d", name, to);
        return in.ok() && to <= most;
    };
    switch (tag) {
        case kName:
            return text("package_name", firmware.name);
        case kPackageUri:
            return text("uri", firmware.uri);
        case kVersion:
            return text("package_version", firmware.version);
        case kState:
            return byte("state", firmware.state, kUpdating);
        case kResult:
            return byte("result", firmware.result, kHighestResult);
        case kDeliveryMethod:
            return byte("delivery_method", firmware.delivery_method, kHighestDeliveryMethod);
        case kProtocols:
            while (in.left() != 0) {
                const std::uint32_t protocol = in.le32();
                if (!in.ok() || protocol >= kProtocolCount) return false;
                LWM2M_LOG(HIGH, " update_protocol=%d", protocol);
                if (!fw_protocol_set(firmware, protocol, true)) return false;
            }
            return true;
        default:
            LWM2M_LOG(HIGH, " unexpected resourceid=%d", tag);
            return true;
    }
}

bool load_items(Firmware& firmware) {
    const File file(file_of(kFirmwareObject), kEfsRead);
    if (!file.is_open())
        return LWM2M_LOG(HIGH, "failed to open firmware-object persistence file"), true;
    for (;;) {
        std::uint32_t tag;
        std::uint8_t length;
        char* value;
        const int got = read_stringTlv_from_file(file.descriptor(), &tag, &length, &value);
        if (got != 1) return got == 0;
        const bool is_sound = load_item(firmware, tag, value, length);
        lwm2m_free(value);
        if (!is_sound) return false;
    }
}

void load_firmware_persistent_info(Firmware& firmware) {
    LWM2M_LOG(HIGH, "load_firmware_persistent_info:");
    if (load_items(firmware)) return;
    reset(firmware);
    efs_unlink(file_of(kFirmwareObject));
}

// ---- Reading

std::uint8_t prv_set_value(lwm2m_value& value, const Firmware& firmware) {
    switch (value.id) {
        case kPackageUri:
            return give_text(firmware.uri, value);
        case kState:
            return give_int(firmware.state, value);
        case kResult:
            return give_int(firmware.result, value);
        case kName:
            return give_text(firmware.name, value);
        case kVersion:
            return give_text(firmware.version, value);
        case kDeliveryMethod:
            return give_int(firmware.delivery_method, value);
    }
    if (is_known(value.id)) return coap::kMethodNotAllowed;
    LWM2M_LOG(HIGH, "In default case of prv set for read on resource %d", value.id);
    return coap::kNotFound;
}

std::uint8_t give_protocols(const Firmware& firmware, std::uint16_t resource_instance,
                            lwm2m_value& value) {
    const bool is_whole = resource_instance == kWholeResource;
    if (!is_whole) LWM2M_LOG(HIGH, "fota read request with valid resource instance received");
    const std::uint8_t result = give_list(firmware.protocols, resource_instance, value);
    if (result != coap::kNotFound) return result;
    LWM2M_LOG(ERROR, is_whole ? " FOTA no resource instance"
                              : "fota read failed for support protocol valid resource instance "
                                "sendin not found");
    return result;
}

std::uint8_t prv_firmware_read(std::uint16_t id, int* count, lwm2m_value** values,
                               lwm2m_object* object, std::uint16_t resource_instance,
                               lwm2m_server*) {
    const auto* const firmware = object->find<Firmware>(id);
    if (firmware == nullptr) return coap::kNotFound;
    const Ids all = firmware->protocols != nullptr ? Ids(kReadable) : Ids(kPlain);
    return read_each(all, count, values, [=](lwm2m_value& value) {
        return value.id == kProtocols ? give_protocols(*firmware, resource_instance, value)
                                      : prv_set_value(value, *firmware);
    });
}

// Applications do not see the protocols.
int prv_firmware_app_get(std::uint8_t flags, std::uint32_t ids, lwm2m_data* result,
                         lwm2m_object* object) {
    lwm2m_object plain = *object;
    plain.read = [](std::uint16_t id, int* count, lwm2m_value** values, lwm2m_object* self,
                    std::uint16_t, lwm2m_server*) -> std::uint8_t {
        const auto* const firmware = self->find<Firmware>(id);
        if (firmware == nullptr) return coap::kNotFound;
        return read_each(kPlain, count, values,
                         [=](lwm2m_value& value) { return prv_set_value(value, *firmware); });
    };
    return get_for_application(flags, ids, result, &plain);
}

std::uint8_t prv_firmware_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                   lwm2m_object* object, lwm2m_server*) {
    const auto* const firmware = object->find<Firmware>(id);
    if (firmware == nullptr) return coap::kNotFound;
    return read_each(kAll, count, values, [=](lwm2m_value& value) -> std::uint8_t {
        if (value.id == kProtocols)
            return give_dimension(lwm2m_idlist_count(firmware->protocols), value);
        return is_known(value.id) ? coap::kContent : coap::kNotFound;
    });
}

// ---- What a server asks for

// A block that is not the last has no code of its own: the transfer's handling answers it.
std::uint8_t write_package(lwm2m_object& object, const lwm2m_value& value) {
    Firmware* firmware = object.find<Firmware>(0);
    // An empty package is none: with it a server begins anew.
    const bool is_reset = value.value.buffer.length == 0 && value.block1_number == 0;
    if (firmware->state > (is_reset ? kDownloaded : kDownloading)) return coap::kMethodNotAllowed;
    if (firmware->transfer.check(value) != coap::kChanged) return coap::kIncomplete;
    if (!hand_to_observers(kFirmwareObject, 0, value)) return coap::kUnavailable;
    firmware = object.find<Firmware>(0);
    if (firmware == nullptr) return coap::kNotFound;
    firmware->transfer.note(value);
    if (is_reset) return firmware->state = kIdle, coap::kChanged;
    firmware->state = lwm2m_client_data.is_last_block ? kDownloaded : kDownloading;
    return lwm2m_client_data.is_last_block ? coap::kChanged : coap::kEmpty;
}

std::uint8_t write_uri(lwm2m_object& object, const lwm2m_value& value) {
    Firmware* firmware = object.find<Firmware>(0);
    if (firmware->state != kIdle) return coap::kMethodNotAllowed;
    if (!hand_to_observers(kFirmwareObject, 0, value)) return coap::kUnavailable;
    firmware = object.find<Firmware>(0);
    if (firmware != nullptr && value.value.buffer.length != 0) take_cut_text(value, firmware->uri);
    return coap::kChanged;
}

std::uint8_t prv_firmware_write_resources(lwm2m_object& object, Values values, bool creates) {
    return write_each(values, [&](const lwm2m_value& value) -> std::uint8_t {
        if (value.id > kPackageUri || object.instances == nullptr) return coap::kNotFound;
        if (!value.has_buffer()) return coap::kBadRequest;
        // A create must name both; an empty one begins no download.
        if (creates && value.value.buffer.length == 0) return coap::kChanged;
        return value.id == kPackageUri ? write_uri(object, value) : write_package(object, value);
    });
}

std::uint8_t prv_firmware_write(std::uint16_t id, int count, lwm2m_value* values,
                                lwm2m_object* object, std::uint16_t, std::uint8_t,
                                bool is_bootstrap) {
    if (object->find(id) == nullptr) return coap::kNotFound;
    const Values given(values, count);
    if (!begin_package_write(given, kWritable, is_bootstrap)) return coap::kMethodNotAllowed;
    return prv_firmware_write_resources(*object, given, false);
}

std::uint8_t prv_firmware_execute(std::uint16_t id, std::uint16_t resource, const std::uint8_t*,
                                  std::size_t, lwm2m_object* object) {
    const auto* const firmware = object->find<Firmware>(id);
    if (firmware == nullptr || !is_known(resource)) return coap::kNotFound;
    if (resource != kUpdate || firmware->state != kDownloaded) return coap::kMethodNotAllowed;
    return hand_to_observers(kFirmwareObject, id, empty_value(kUpdate)) ? coap::kChanged
                                                                        : coap::kUnavailable;
}

std::uint8_t prv_firmware_create(std::uint16_t id, int count, lwm2m_value* values,
                                 lwm2m_object* object, bool is_bootstrap) {
    if (object->instances != nullptr)
        return LWM2M_LOG(ERROR, "Firmware object instance exist"), coap::kBadRequest;
    const Values given(values, count);
    if (!is_bootstrap &&
        !has_mandatory(given, {kState, kResult, kDeliveryMethod, kPackage, kPackageUri})) {
        return coap::kBadRequest;
    }
    if (id != 0) return coap::kBadRequest;
    if (object->add<Firmware>(0) == nullptr) return coap::kInternalError;
    lwm2m_client_data.is_last_block = true;
    if (prv_firmware_write_resources(*object, given, true) != coap::kChanged) {
        drop(object);
        return coap::kBadRequest;
    }
    efs_unlink(file_of(kFirmwareObject));  // it tells of the deleted instance
    efs_unlink(kDeletedMarker);
    return coap::kCreated;
}

std::uint8_t prv_firmware_delete(std::uint16_t id, lwm2m_object* object) {
    return delete_and_mark(*object, id, kDeletedMarker);
}

// ---- What the device reports

std::uint8_t take_protocols(const lwm2m_value& value, Firmware& firmware) {
    std::uint8_t bits;
    if (take_int(value, bits, 0, (1 << kProtocolCount) - 1) != coap::kChanged)
        return coap::kBadRequest;
    for (std::uint16_t protocol = 0; protocol < kProtocolCount; ++protocol) {
        if (!fw_protocol_set(firmware, protocol, bits >> protocol & 1)) return coap::kInternalError;
    }
    return coap::kChanged;
}

std::uint8_t take_report(const lwm2m_value& value, Firmware& firmware) {
    if (value.id == kPackageUri) return take_cut_text(value, firmware.uri);
    if (value.type == LWM2M_TYPE_STRING && (value.id == kName || value.id == kVersion))
        return take_cut_text(value, value.id == kName ? firmware.name : firmware.version);
    if (value.type != LWM2M_TYPE_INTEGER) return coap::kBadRequest;
    switch (value.id) {
        case kState:
            return take_int(value, firmware.state, 0, kUpdating);
        case kResult:
            return take_int(value, firmware.result, 0, kHighestResult);
        case kDeliveryMethod:
            return take_int(value, firmware.delivery_method, 0, kHighestDeliveryMethod);
        case kProtocols:
            return take_protocols(value, firmware);
        default:
            return coap::kMethodNotAllowed;
    }
}

int prv_firmware_app_set(const lwm2m_data* request, lwm2m_object* object) {
    std::uint16_t id;
    lwm2m_value value;
    if (!value_to_set(request, &id, &value))
        return LWM2M_LOG(ERROR, "LWM2m_LOG : passed arguments are NULL"), 0;
    auto* const firmware = object->find<Firmware>(id);
    if (firmware == nullptr || take_report(value, *firmware) != coap::kChanged) return 0;
    if (value.id != kProtocols) report_change(kFirmwareObject, id, value.id);
    store_firmware_persistent_info(*firmware);
    return 1;
}

std::uint8_t firmware_change(const lwm2m_value* value, lwm2m_object* object) {
    auto* const firmware = object->find<Firmware>(0);
    if (firmware == nullptr) return coap::kNotFound;
    if (value->id == kState) return take_int(*value, firmware->state, 0, kUpdating);
    if (value->id == kResult) return take_int(*value, firmware->result, 0, kHighestLocalResult);
    return coap::kMethodNotAllowed;
}

}  // namespace

lwm2m_object* create_firmware_object() {
    lwm2m_object* const object = new_object(kFirmwareObject);
    if (object == nullptr) return nullptr;
    object->read = prv_firmware_read;
    object->discover = prv_firmware_discover;
    object->write = prv_firmware_write;
    object->execute = prv_firmware_execute;
    object->create = prv_firmware_create;
    object->remove = prv_firmware_delete;
    object->app_set = prv_firmware_app_set;
    object->app_get = prv_firmware_app_get;
    object->change = firmware_change;
    object->clean = drop;
    if (file_exists(kDeletedMarker)) return object;

    auto* const firmware = object->add<Firmware>(0);
    if (firmware == nullptr) return free_object_firmware(object), nullptr;
    load_firmware_persistent_info(*firmware);
    return object;
}

void free_object_firmware(lwm2m_object* object) { free_object(object); }
