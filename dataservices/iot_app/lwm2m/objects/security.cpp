// Object 0: how the client reaches each server. Keys never go into its file.
#include <algorithm>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "platform/tls/certificates.h"

IOTAPP_LOG_SOURCE("object_security");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t {
    kUri,
    kIsBootstrap,
    kMode,
    kIdentity,
    kServerPublicKey,
    kSecretKey,
    kSmsMode,
    kSmsKeyParameters,
    kSmsSecretKeys,
    kSmsNumber,
    kShortId,
    kHoldOffTime,
};
constexpr std::uint16_t kReadable[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, kCarrierResource};

constexpr std::uint16_t kCarrierHoldOffSeconds = 10;

constexpr char kMagic[] = "M2M_Pr_SObj_V12";
constexpr std::size_t kRecordSize = 386, kUriField = 128, kNumberField = 32;

// ---- Keys

void release(Bytes& key) {
    if (key.data != nullptr) tls::wipe(key.data, key.length);
    lwm2m_free(key.data);
    key = {};
}

std::uint8_t take_key(const lwm2m_value& value, Bytes& key) {
    const auto& given = value.value.buffer;
    if (!value.has_buffer() || given.length > UINT16_MAX) return coap::kBadRequest;
    auto* const copy = static_cast<std::uint8_t*>(lwm2m_calloc(given.length + 1, 1));
    if (copy == nullptr) return coap::kInternalError;
    std::copy_n(given.bytes, given.length, copy);
    release(key);
    key = {copy, static_cast<std::uint16_t>(given.length)};
    return coap::kChanged;
}

// A server may renew a key, or the identity or certificate that it belongs to, and leave the other.
// Where the factory brings the key, its file has the identity too, and this may be any text.
bool has_own_keys(const security_instance& instance) {
    const Bytes& identity = instance.identity;
    if (instance.secret_key.length != 0) return true;
    if (identity.length == 0) return false;
    return instance.mode == coap::kCertificate
               ? !tls::read_certificates({identity.data, identity.length}).empty()
               : instance.origin == kFromNetwork;
}

bool needs_hand_over(const security_instance& instance) {
    constexpr std::uint8_t kForBootstrapServer = 1, kForOtherServers = 2;
    if (instance.mode != coap::kPreSharedKey && instance.mode != coap::kCertificate) return false;
    const bool has_root_ca =
        (cfg_info.lwm2m_rootca_support_mode &
         (instance.is_bootstrap ? kForBootstrapServer : kForOtherServers)) != 0;
    return instance.credential_name[0] == '\0' ||
           (instance.server_certificate_name[0] == '\0' && !has_root_ca) ||
           has_own_keys(instance) || instance.server_public_key.length != 0;
}

// False when a key is not stored. One that the factory has still to bring is no failure.
bool hand_over(security_instance& instance) {
    if (context() == nullptr || hooks.store_credentials == nullptr) return true;
    const bool has_keys = has_own_keys(instance);
    if (!has_keys) release(instance.identity);
    if (hooks.store_credentials(&instance, instance.short_id) != 0) {
        LWM2M_LOG(ERROR, "lwm2m_ssl_security_store failed ");
        return !has_keys;
    }
    if (instance.origin != kFromNetwork) {
        // A factory reset keeps what only the factory has, as the key of a renewed certificate.
        const bool is_whole = instance.identity.length != 0 && instance.secret_key.length != 0;
        instance.origin = is_whole ? kFromNetwork : kPreloaded;
        LWM2M_LOG(HIGH, is_whole ? "cert stored from network(client initiated bootstrap)"
                                 : "cert stored from local preloaded");
    }
    if (has_keys) {
        LWM2M_LOG(
            HIGH,
            "Freeing client security credentials after succesfully stored in secure location");
        release(instance.identity);
        release(instance.secret_key);
    }
    if (instance.server_public_key.length != 0) {
        LWM2M_LOG(
            HIGH,
            "Freeing server security credentials after succesfully stored in secure location");
        release(instance.server_public_key);
    }
    return true;
}

void destroy(security_instance* instance) {
    release(instance->identity);
    release(instance->server_public_key);
    release(instance->secret_key);
    lwm2m_free(instance->uri);
    lwm2m_free(instance->sms_number);
    lwm2m_idlist_free(instance->carrier);
    lwm2m_free(instance);
}

// ---- The file

std::size_t length_of(const char* text) { return text != nullptr ? std::strlen(text) : 0; }

void put_record(ByteWriter out, const security_instance& instance, bool in_use) {
    put_text(out, kMagic, sizeof kMagic);
    put_text(out, instance.credential_name, sizeof instance.credential_name);
    put_text(out, instance.server_certificate_name, sizeof instance.server_certificate_name);
    put_text(out, instance.uri, kUriField);
    out.le16(instance.id);
    out.le16(instance.short_id);
    out.fill(0, 6);
    out.le16(std::min<std::size_t>(length_of(instance.uri), UINT16_MAX));
    out.u8(instance.is_bootstrap);
    out.u8(in_use);
    out.u8(instance.mode);
    out.u8(0);
    out.le16(instance.hold_off_time);
    put_text(out, instance.sms_number, kNumberField);
    out.u8(std::min<std::size_t>(length_of(instance.sms_number), UINT8_MAX));
    out.u8(0);
    put_slots(out, cfg_info.per_bootstrap_feat ? instance.carrier : nullptr, kMostCarrierEntries);
    out.u8(instance.origin);
    out.u8(0);
}

// Somebody has put a byte there, so that the next start takes the factory's accounts.
bool is_order_to_forget(const File& file) {
    efs_stat_buf status;
    return file.is_open() && efs_fstat(file.descriptor(), &status) == 0 && status.size != 0 &&
           status.size < kRecordSize;
}

bool store_record(const security_instance& instance, bool in_use) {
    LWM2M_LOG(HIGH, "Certificate/psk file name:%s Server_cert Name:%s", instance.credential_name,
              instance.server_certificate_name);
    std::uint8_t record[kRecordSize];
    put_record(ByteWriter(record), instance, in_use);
    File file(file_of(kSecurityObject), kEfsWrite | kEfsCreate);
    if (is_order_to_forget(file)) return true;
    if (file.is_open() && file.write_record(instance.id, record)) return true;
    LWM2M_LOG(ERROR, "failed to store persistent value of security instance %u", instance.id);
    return false;
}

bool keep_text(std::string_view text, char*& to) {
    return text.empty() || take_new_text(text, to) == coap::kChanged;
}

bool load_record(ByteReader& in, lwm2m_object& object, bool* is_foreign) {
    const bool has_magic = std::memcmp(in.bytes(sizeof kMagic).data(), kMagic, sizeof kMagic) == 0;
    security_instance stored{};
    get_text(in, stored.credential_name);
    get_text(in, stored.server_certificate_name);
    std::string_view uri = get_text(in, kUriField);
    stored.id = in.le16();
    stored.short_id = in.le16();
    in.skip(6);
    uri = uri.substr(0, in.le16());
    stored.is_bootstrap = in.u8() != 0;
    if (const bool in_use = in.u8() != 0; !in_use) return true;
    *is_foreign = !has_magic;
    if (*is_foreign) return false;
    if (!is_new_id(object, stored.id)) return true;
    stored.mode = in.u8();
    in.skip(1);
    stored.hold_off_time = in.le16();
    std::string_view number = get_text(in, kNumberField);
    number = number.substr(0, in.u8());
    in.skip(1);

    auto* const instance = object.add<security_instance>(stored.id);
    if (instance == nullptr) return false;
    stored.next = instance->next;
    *instance = stored;
    if (!get_slots(in, &instance->carrier, kMostCarrierEntries)) return false;
    if (!cfg_info.per_bootstrap_feat) lwm2m_idlist_free(std::exchange(instance->carrier, nullptr));
    instance->origin = static_cast<CredentialOrigin>(in.u8());
    return keep_text(uri, instance->uri) && keep_text(number, instance->sms_number);
}

// ---- Resources

std::uint8_t give_key(const Bytes& key, lwm2m_value& value) {
    return give_bytes(key.data, key.length, value);
}

std::uint8_t prv_get_value(lwm2m_value& value, const security_instance& instance,
                           std::uint16_t resource_instance) {
    switch (value.id) {
        case kUri:
            return give_text(instance.uri, value);
        case kIsBootstrap:
            return give_bool(instance.is_bootstrap, value);
        case kMode:
            return give_int(instance.mode, value);
        case kIdentity:
            return give_key(instance.identity, value);
        case kServerPublicKey:
            return give_key(instance.server_public_key, value);
        case kSecretKey:
            return give_key(instance.secret_key, value);
        case kSmsMode:
        case kSmsNumber:
            return give_int(0, value);
        case kSmsKeyParameters:
        case kSmsSecretKeys:
            return give_key({}, value);
        case kShortId:
            return give_int(instance.short_id, value);
        case kHoldOffTime:
            return give_int(instance.hold_off_time, value);
        case kCarrierResource:
            return give_carrier_list(instance.carrier, resource_instance, value);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t take_owned_text(const lwm2m_value& value, char*& to) {
    const auto text = text_of(value);
    return text ? take_new_text(*text, to) : +coap::kBadRequest;
}

// At another address nobody knows the registration, or its location is another device's. Nor has
// that server observed anything, or written attributes.
std::uint8_t set_uri(const lwm2m_value& value, security_instance& instance) {
    const auto uri = text_of(value);
    if (!uri) return coap::kBadRequest;
    lwm2m_server* const server = find_server(instance.short_id);
    if (server != nullptr && instance.uri != nullptr && *uri != instance.uri) {
        server->status = STATE_DEREGISTERED;
        persist_status(server);
        remove_observed_for_server(context(), server);
    }
    return take_new_text(*uri, instance.uri);
}

std::uint8_t set_value(const lwm2m_value& value, security_instance& instance,
                       std::uint16_t resource_instance) {
    static constexpr char kWriter[] = "prv_security_write";
    std::uint8_t result;
    switch (value.id) {
        case kUri:
            return set_uri(value, instance);
        case kIsBootstrap:
            result = take_bool(value, instance.is_bootstrap);
            if (instance.is_bootstrap) {
                set_entry(&instance.carrier, kSecurityHoldOffEntry, kCarrierHoldOffSeconds,
                          kMostCarrierEntries);
            }
            return result;
        case kMode:
            return take_int(value, instance.mode, 0, coap::kNoSecurity);
        case kIdentity:
            return take_key(value, instance.identity);
        case kServerPublicKey:
            return take_key(value, instance.server_public_key);
        case kSecretKey:
            return take_key(value, instance.secret_key);
        case kSmsMode:
        case kSmsKeyParameters:
        case kSmsSecretKeys:
            return coap::kChanged;
        case kSmsNumber:
            result = take_owned_text(value, instance.sms_number);
            if (length_of(instance.sms_number) != 0) {
                LWM2M_LOG(HIGH, "SMS Number : %s", instance.sms_number);
            }
            return result;
        case kShortId:
            result = take_int(value, instance.short_id);
            LWM2M_LOG(HIGH, "fun [%s]  short server id is %d", kWriter, instance.short_id);
            return result;
        case kHoldOffTime:
            return take_int(value, instance.hold_off_time, 0, UINT16_MAX);
        case kCarrierResource:
            if (is_carrier_mode()) {
                LWM2M_LOG(HIGH, "fun [%s]  Passed  Argument is %d", kWriter, resource_instance);
            }
            return take_carrier_list(
                value, resource_instance, instance.carrier, [](std::uint16_t number, int) {
                    LWM2M_LOG(HIGH, "fun [%s]  Passed  Argument value is %d", kWriter, number);
                });
        default:
            return coap::kNotFound;
    }
}

// ---- Operations

std::uint8_t prv_security_read(std::uint16_t id, int* count, lwm2m_value** values,
                               lwm2m_object* object, std::uint16_t resource_instance,
                               lwm2m_server*) {
    const auto* const instance = object->find<security_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    return read_each(
        with_carrier_list(kReadable, instance->carrier), count, values,
        [&](lwm2m_value& value) { return prv_get_value(value, *instance, resource_instance); });
}

std::uint8_t prv_security_write(std::uint16_t id, int count, lwm2m_value* values,
                                lwm2m_object* object, std::uint16_t resource_instance, std::uint8_t,
                                bool is_bootstrap) {
    if (values == nullptr || object == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return coap::kInternalError;
    }
    auto* const instance = object->find<security_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    std::uint16_t failed_id = 0;
    const std::uint8_t result = write_each(
        Values(values, count),
        [&](const lwm2m_value& value) { return set_value(value, *instance, resource_instance); },
        &failed_id);
    if (result != coap::kChanged) {
        LWM2M_LOG(ERROR, "failed to write on resource id %d", failed_id);
        return result;
    }
    // A bootstrap may write keys before what they belong to: its end hands them over.
    const bool is_stored = is_bootstrap ? store_record(*instance, true)
                                        : store_security_persistent_info(instance, true) == 0;
    return is_stored ? result : +coap::kInternalError;
}

std::uint8_t prv_security_delete(std::uint16_t id, lwm2m_object* object) {
    auto* const instance = object->find<security_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    if (store_security_persistent_info(instance, false) != 0) return coap::kInternalError;
    destroy(object->take<security_instance>(id));
    return coap::kDeleted;
}

std::uint8_t prv_security_create(std::uint16_t id, int count, lwm2m_value* values,
                                 lwm2m_object* object, bool is_bootstrap) {
    if (!is_new_id(*object, id) || !fits_file(id, kRecordSize)) return coap::kBadRequest;
    if (object->add<security_instance>(id) == nullptr) return coap::kInternalError;
    const std::uint8_t result =
        prv_security_write(id, count, values, object, kWholeResource, coap::kPut, is_bootstrap);
    if (result == coap::kChanged) return coap::kCreated;
    LWM2M_LOG(ERROR, "failed to create security  instance for id %d  so deleting instance ", id);
    destroy(object->take<security_instance>(id));
    return refusal_of_create(result);
}

}  // namespace

lwm2m_object* create_security_object() {
    lwm2m_object* const object = new_object(kSecurityObject);
    if (object == nullptr) return nullptr;
    object->read = prv_security_read;
    object->write = prv_security_write;
    object->create = prv_security_create;
    object->remove = prv_security_delete;
    object->clean = clean_security_object;
    object->store = [](lwm2m_instance* instance) {
        return store_security_persistent_info(static_cast<security_instance*>(instance), true);
    };
    return object;
}

int store_security_persistent_info(security_instance* instance, bool in_use) {
    LWM2M_LOG(HIGH, "In store_security_persistent_info");
    if (instance == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    const bool has_keys = !in_use || !needs_hand_over(*instance) || hand_over(*instance);
    return store_record(*instance, in_use) && has_keys ? 0 : -1;
}

int load_security_persistent_info(lwm2m_object* object) {
    if (object == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    bool is_foreign = false;
    int result = -1;
    if (File file(file_of(kSecurityObject), kEfsRead); file.is_open()) {
        result = load_records<kRecordSize>(
            file, *object, [&](ByteReader& in) { return load_record(in, *object, &is_foreign); });
    } else {
        LWM2M_LOG(ERROR, "failed to open security persistence file ");
    }
    if (is_foreign) {
        LWM2M_LOG(ERROR, "Security persistence doesn't match. So resetting persistence files");
        lwm2m_remove_persistence_files();
        lwm2m_delete_object_secrets();
    }
    return result;
}

void clean_security_object(lwm2m_object* object) {
    while (object != nullptr && object->instances != nullptr) {
        destroy(object->take<security_instance>(object->instances->id));
    }
}

bool update_security_credential(const lwm2m_context* context) {
    LWM2M_LOG(HIGH, "update_security_credential ");
    if (context == nullptr) {
        LWM2M_LOG(ERROR, "LWM2M Context is null");
        return false;
    }
    const lwm2m_object* const object = lwm2m_idlist_find(context->objects, kSecurityObject);
    if (object == nullptr) {
        LWM2M_LOG(ERROR, "NO Sec object found from the context");
        return false;
    }
    bool are_stored = true;
    for (security_instance& instance : object->all<security_instance>()) {
        are_stored &= store_security_persistent_info(&instance, true) == 0;
    }
    return are_stored;
}
