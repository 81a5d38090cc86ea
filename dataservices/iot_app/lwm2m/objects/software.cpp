// Object 9. The client checks each step against the package's state; an application carries it out
// and reports the next state.
#include <algorithm>
#include <utility>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/iot_app/lwm2m/objects/secrets.h"
#include "platform/tls/certificates.h"

IOTAPP_LOG_SOURCE("object_software_mgnt");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t {
    kName = 0,
    kVersion = 1,
    kPackage = 2,
    kPackageUri = 3,
    kInstall = 4,
    kUninstall = 6,
    kState = 7,
    kResult = 9,
    kActivate = 10,
    kDeactivate = 11,
    kActive = 12,
    kUserName = 14,
    kPassword = 15,
    kStatusReason = 16,
};
constexpr std::uint16_t kAll[] = {0, 1, 2, 3, 4, 6, 7, 9, 10, 11, 12, 14, 15, 16};
constexpr std::uint16_t kReadable[] = {0, 1, 7, 9, 12, 16};
constexpr std::uint16_t kWritable[] = {2, 3, 8, 13, 14, 15};

enum State : std::uint8_t { kInitial, kDownloading, kDownloaded, kDelivered, kInstalled };
constexpr std::int16_t kResultNone = 0, kResultDownloading = 1, kHighestResult = 200;
constexpr std::size_t kTextSize = 255, kRecordSize = 1284, kInUseOffset = 1282;

struct Software : lwm2m_instance {
    char name[kTextSize];
    char version[kTextSize];
    char uri[kTextSize + 1];
    std::uint8_t state;
    std::int16_t result;
    bool is_active;
    char user_name[kTextSize];
    char password[kTextSize];
    SecretField<kTextSize> password_field;
    char status_reason[kTextSize];
    Transfer transfer;
    bool is_fetching;  // its application, by the URI: until it reports, no package is taken
};

bool is_known(std::uint16_t resource) { return std::ranges::count(kAll, resource) != 0; }

void drop(lwm2m_object& object, std::uint16_t id) {
    auto* const software = object.take<Software>(id);
    tls::wipe(software, sizeof *software);
    lwm2m_free(software);
}

// ---- The file

void put_record(ByteWriter out, const Software& software, bool in_use) {
    out.le16(software.id);
    put_text(out, software.name, kTextSize);
    put_text(out, software.version, kTextSize);
    out.u8(software.state);
    out.u8(0);
    out.le16(software.result);
    out.u8(software.is_active);
    put_text(out, software.user_name, kTextSize);
    out.bytes(software.password_field.bytes);
    put_text(out, software.status_reason, kTextSize);
    out.u8(in_use);
    out.u8(0);
}

bool load_record(ByteReader& in, lwm2m_object& object) {
    const bool in_use = ByteReader(in).rest()[kInUseOffset] != 0;
    const std::uint16_t id = in.le16();
    if (!in_use || !is_new_id(object, id)) return true;
    auto* const software = object.add<Software>(id);
    if (software == nullptr) return false;
    get_text(in, software->name);
    get_text(in, software->version);
    software->state = in.u8();
    in.skip(1);
    software->result = in.le16();
    software->is_active = in.u8() != 0;
    get_text(in, software->user_name);
    in.copy(software->password_field.bytes, kTextSize);
    get_text(in, software->status_reason);
    software->password_field.load(kSoftwareSecretPrefix, id, software->password);
    return true;
}

int store_software_mgnt_persistent_info(Software& software, bool in_use) {
    File file(file_of(kSoftwareObject), kEfsReadWrite | kEfsCreate);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR,
                  "soft_mgnt_debug : store_software_mgnt_persistent_info : failed to open software "
                  "management persistence file\n");
        return -1;
    }
    const bool has_password = software.password_field.update(kSoftwareSecretPrefix, software.id,
                                                             software.password, in_use);
    std::uint8_t record[kRecordSize];
    put_record(ByteWriter(record), software, in_use);
    const auto place = find_place<kRecordSize>(file, software.id);
    if (place && file.write_record(*place, record) && has_password) return 0;
    LWM2M_LOG(ERROR,
              "soft_mgnt_debug : store_software_mgnt_persistent_info : failed to store persistent "
              "value of software management instance\n");
    return -1;
}

// ---- Reading

std::uint8_t prv_set_value(lwm2m_value& value, const Software& software) {
    switch (value.id) {
        case kName:
            return give_text(software.name, value);
        case kVersion:
            return give_text(software.version, value);
        case kState:
            return give_int(software.state, value);
        case kResult:
            return give_int(software.result, value);
        case kActive:
            return give_bool(software.is_active, value);
        case kStatusReason:
            return give_text(software.status_reason, value);
        default:
            return is_known(value.id) ? coap::kMethodNotAllowed : coap::kNotFound;
    }
}

std::uint8_t prv_softwaremgnt_read(std::uint16_t id, int* count, lwm2m_value** values,
                                   lwm2m_object* object, std::uint16_t, lwm2m_server*) {
    const auto* const software = object->find<Software>(id);
    if (software == nullptr) return coap::kNotFound;
    return read_each(kReadable, count, values,
                     [=](lwm2m_value& value) { return prv_set_value(value, *software); });
}

std::uint8_t prv_softwaremgnt_discover(std::uint16_t, int* count, lwm2m_value** values,
                                       lwm2m_object*, lwm2m_server*) {
    return read_each(kAll, count, values, [](lwm2m_value& value) -> std::uint8_t {
        return is_known(value.id) ? coap::kContent : coap::kNotFound;
    });
}

// ---- Writing

std::uint8_t wrong_state(const Software& software) {
    LWM2M_LOG(ERROR, "Wrong state [%d]\n", software.state);
    return coap::kBadRequest;
}

std::uint8_t write_package(lwm2m_object& object, Software* software, lwm2m_value value,
                           bool is_last) {
    if (software->state > kDownloading || software->is_fetching) return wrong_state(*software);
    if (!value.has_buffer()) return coap::kBadRequest;
    if (software->transfer.check(value) != coap::kChanged) return coap::kIncomplete;
    const std::uint16_t id = software->id;
    value.type = LWM2M_TYPE_OPAQUE;
    if (!hand_to_observers(kSoftwareObject, id, value)) return coap::kUnavailable;
    if ((software = object.find<Software>(id)) == nullptr) return coap::kNotFound;
    software->transfer.note(value);
    software->state = is_last ? kDownloaded : kDownloading;
    software->result = is_last ? kResultNone : kResultDownloading;
    if (!is_last) return coap::kChanged;

    LWM2M_LOG(HIGH, "last chunk received for package\n");
    lwm2m_value state = empty_value(kState);
    value_set_int(kDownloaded, &state);
    hand_to_observers(kSoftwareObject, id, state);
    return coap::kChanged;
}

// The application may report at once.
std::uint8_t write_uri(lwm2m_object& object, Software& software, const lwm2m_value& value) {
    if (software.state != kInitial) return wrong_state(software);
    if (!value.has_buffer()) return coap::kBadRequest;
    const std::uint16_t id = software.id;
    const bool was_fetching = std::exchange(software.is_fetching, true);
    const bool is_taken = hand_to_observers(kSoftwareObject, id, value);
    auto* const left = object.find<Software>(id);
    if (left != nullptr) {
        if (is_taken) return take_cut_text(value, left->uri);
        left->is_fetching = was_fetching;
    }
    return is_taken ? coap::kChanged : coap::kUnavailable;
}

std::uint8_t write_credential(Software& software, const lwm2m_value& value) {
    if (!value.has_buffer() || value.value.buffer.length > kTextSize) return coap::kBadRequest;
    if (value.id == kPassword) software.password_field.is_up_to_date = false;
    return take_cut_text(value, value.id == kPassword ? software.password : software.user_name);
}

std::uint8_t prv_softwaremgnt_write(std::uint16_t id, int count, lwm2m_value* values,
                                    lwm2m_object* object, std::uint16_t, std::uint8_t method,
                                    bool is_bootstrap) {
    if (object->find(id) == nullptr) return coap::kNotFound;
    const Values given(values, count);
    if (!begin_package_write(given, kWritable, is_bootstrap)) return coap::kMethodNotAllowed;
    const bool is_last = method == coap::kPut && lwm2m_client_data.is_last_block;
    const std::uint8_t result = write_each(given, [&](const lwm2m_value& value) -> std::uint8_t {
        auto* const software = object->find<Software>(id);
        if (software == nullptr) return coap::kNotFound;
        if (value.id == kPackage) return write_package(*object, software, value, is_last);
        if (value.id == kPackageUri) return write_uri(*object, *software, value);
        if (value.id == kUserName || value.id == kPassword)
            return write_credential(*software, value);
        return is_known(value.id) && count == 1 ? coap::kMethodNotAllowed : coap::kNotFound;
    });
    auto* const software = object->find<Software>(id);
    if (result != coap::kChanged || software == nullptr) return result;
    if (store_software_mgnt_persistent_info(*software, true) == 0) return result;
    software->password_field.load(kSoftwareSecretPrefix, id, software->password);
    return coap::kInternalError;
}

// ---- The other operations

bool may_begin(std::uint16_t command, const Software& software) {
    switch (command) {
        case kInstall:
            return software.state == kDelivered;
        case kUninstall:
            return software.state == kDelivered || software.state == kInstalled;
        case kActivate:
            return software.state == kInstalled && !software.is_active;
        case kDeactivate:
            return software.is_active;
        default:
            return false;
    }
}

std::uint8_t prv_softwaremgnt_execute(std::uint16_t id, std::uint16_t resource, const std::uint8_t*,
                                      std::size_t, lwm2m_object* object) {
    const auto* const software = object->find<Software>(id);
    if (software == nullptr || !is_known(resource)) return coap::kNotFound;
    if (!may_begin(resource, *software)) return coap::kMethodNotAllowed;
    return hand_to_observers(kSoftwareObject, id, empty_value(resource)) ? coap::kChanged
                                                                         : coap::kUnavailable;
}

// 4.04 for what is no part of the package's progress.
std::uint8_t take_progress(const lwm2m_value& value, Software& software) {
    switch (value.id) {
        case kState:
            return take_int(value, software.state, 0, kInstalled);
        case kResult:
            return take_int(value, software.result, 0, kHighestResult);
        case kActive:
            return take_bool(value, software.is_active);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_write_smresources(Software& software, Values values) {
    return write_each(values, [&](const lwm2m_value& value) {
        LWM2M_LOG(HIGH, "IN swmgnt dataArray -----> %p\n ", static_cast<const void*>(&value));
        if (value.id == kName) return take_cut_text(value, software.name);
        if (value.id == kVersion) return take_cut_text(value, software.version);
        const std::uint8_t result = take_progress(value, software);
        return result == coap::kNotFound ? std::uint8_t{coap::kChanged} : result;
    });
}

std::uint8_t prv_softwaremgnt_create(std::uint16_t id, int count, lwm2m_value* values,
                                     lwm2m_object* object, bool is_bootstrap) {
    const Values given(values, count);
    if (!is_bootstrap && !has_mandatory(given, {kName, kVersion, kState, kResult, kActive}))
        return coap::kBadRequest;
    if (!is_new_id(*object, id)) return coap::kBadRequest;
    auto* const software = object->add<Software>(id);
    if (software == nullptr)
        return LWM2M_LOG(ERROR, "memory allocation failed \n"), coap::kInternalError;
    if (prv_write_smresources(*software, given) != coap::kChanged) {
        drop(*object, id);
        return coap::kBadRequest;
    }
    if (store_software_mgnt_persistent_info(*software, true) == 0) return coap::kCreated;
    drop(*object, id);
    return coap::kInternalError;
}

std::uint8_t prv_softwaremgnt_delete(std::uint16_t id, lwm2m_object* object) {
    auto* const software = object->find<Software>(id);
    if (software == nullptr) return coap::kNotFound;
    if (store_software_mgnt_persistent_info(*software, false) != 0) return coap::kInternalError;
    delete_secret(kSoftwareSecretPrefix, id);
    drop(*object, id);
    return coap::kDeleted;
}

int prv_softwaremgnt_set(const lwm2m_data* request, lwm2m_object* object) {
    std::uint16_t id;
    lwm2m_value value;
    if (!value_to_set(request, &id, &value)) return LWM2M_LOG_NULL_ARGUMENT(), 0;
    auto* const software = object->find<Software>(id);
    if (software == nullptr) return 0;
    const std::uint8_t result = take_progress(value, *software);
    if (result == coap::kNotFound)
        LWM2M_LOG(ERROR, "SOFTWARE MNGT IN default case set call back \n ");
    if (result != coap::kChanged) return 0;

    if (value.id == kState && (software->state == kInitial || software->state == kDelivered))
        software->is_fetching = false;
    if (value.id == kActive)
        LWM2M_LOG(HIGH, "LWM2M_INFO : ACTIVATION STATE GOT SET %d\n", software->is_active);
    report_change(kSoftwareObject, id, value.id);
    store_software_mgnt_persistent_info(*software, true);
    return 1;
}

}  // namespace

lwm2m_object* get_object_softwaremgnt() {
    lwm2m_object* const object = new_object(kSoftwareObject);
    if (object == nullptr) return nullptr;
    object->read = prv_softwaremgnt_read;
    object->discover = prv_softwaremgnt_discover;
    object->write = prv_softwaremgnt_write;
    object->execute = prv_softwaremgnt_execute;
    object->create = prv_softwaremgnt_create;
    object->remove = prv_softwaremgnt_delete;
    object->app_set = prv_softwaremgnt_set;
    object->app_get = get_for_application;
    object->clean = [](lwm2m_object* self) {
        while (self->instances != nullptr) drop(*self, self->instances->id);
    };
    return object;
}

int load_software_mgnt_persistent_info(lwm2m_object* object) {
    if (object == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), -1;
    File file(file_of(kSoftwareObject), kEfsRead);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, " soft_mgnt_debug : load_software_mgnt_persistent_info : EFAILURE == fd");
        return -1;
    }
    const int result = load_records<kRecordSize>(
        file, *object, [=](ByteReader& in) { return load_record(in, *object); });
    LWM2M_LOG(
        HIGH,
        " soft_mgnt_debug : load_software_mgnt_persistent_info : EFAILURE == ret || 0 == ret");
    return result;
}

void free_object_softwaremgnt(lwm2m_object* object) { free_object(object); }
