// Object 1: the account at each server. A write also changes the engine's record of that server,
// where there is one, and says what is to be done about it.
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("object_server");

using namespace lwm2m_client;

namespace {

enum Resource : std::uint16_t {
    kShortId = 0,
    kLifetime = 1,
    kDefaultPmin = 2,
    kDefaultPmax = 3,
    kDisable = 4,
    kDisableTimeout = 5,
    kStoring = 6,
    kBinding = 7,
    kUpdateTrigger = 8,
    kApnLink = 10,
    kTrigger = 21,
    kPreferredTransport = 22,
};
constexpr std::uint16_t kReadable[] = {0, 1, 2, 3, 5, 6, 7, 10, 21, 22, kCarrierResource};
constexpr std::uint16_t kWritable[] = {1, 2, 3, 5, 6, 7, 10, 21, 22, kCarrierResource};
constexpr std::uint16_t kAll[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 21, 22, kCarrierResource};

constexpr std::size_t kRecordSize = 100;

// One server may have registered, and write at once, long before the others have.
bool has_bootstrapped() {
    return context() != nullptr && context()->state >= STATE_REGISTER_REQUIRED;
}
bool is_version_10(const lwm2m_server& server) { return server.version < kVersion11; }

void make_pending(std::uint16_t short_id) { lwm2m_client_data.pending_short_id = short_id; }
void make_pending(lwm2m_server& server, std::uint8_t changes) {
    want_update(server, changes);
    make_pending(server.id);
}

// To be told to the server. A bootstrap may write over the accounts of several that stay
// registered.
void owe_change(lwm2m_server& server, std::uint8_t change) {
    if (has_bootstrapped()) return make_pending(server, change | kUpdateNeeded);
    server.changes |= change | kUpdateNeeded;
}

void destroy(server_instance* instance) {
    lwm2m_idlist_free(instance->carrier);
    lwm2m_free(instance);
}

void log_lifetime(const server_instance& instance) {
    LWM2M_LOG(HIGH, " Lifetime of SSID: %d is %d", instance.short_id,
              static_cast<int>(instance.lifetime));
}

// ---- The file

void put_record(ByteWriter out, const server_instance& instance, bool in_use) {
    put_text(out, instance.binding, sizeof instance.binding);
    out.fill(0, 3);
    out.le32(instance.lifetime);
    out.le32(instance.default_pmin);
    out.le32(instance.default_pmax);
    out.le32(instance.disable_timeout);
    out.le16(instance.id);
    out.le16(instance.short_id);
    out.u8(instance.stores_notifications);
    out.u8(in_use);
    out.fill(0, 2);
    out.le32(instance.apn_link);
    out.u8(instance.trigger);
    put_text(out, instance.preferred_transport, sizeof instance.preferred_transport);
    out.u8(0);
    put_slots(out, is_carrier_mode() ? instance.carrier : nullptr, kMostCarrierEntries);
}

bool load_record(ByteReader& in, lwm2m_object& object) {
    server_instance stored{};
    get_text(in, stored.binding);
    in.skip(3);
    stored.lifetime = in.le32();
    stored.default_pmin = in.le32();
    stored.default_pmax = in.le32();
    stored.disable_timeout = in.le32();
    stored.id = in.le16();
    stored.short_id = in.le16();
    stored.stores_notifications = in.u8() != 0;
    const bool in_use = in.u8() != 0;
    in.skip(2);
    stored.apn_link = in.le32();
    stored.trigger = in.u8() != 0;
    get_text(in, stored.preferred_transport);
    in.skip(1);
    if (!in_use || !is_new_id(object, stored.id)) return true;

    auto* const instance = object.add<server_instance>(stored.id);
    if (instance == nullptr) return false;
    stored.next = instance->next;
    *instance = stored;
    log_lifetime(*instance);
    return !is_carrier_mode() || get_slots(in, &instance->carrier, kMostCarrierEntries);
}

// ---- Reading

std::uint8_t prv_get_value(lwm2m_value& value, const server_instance& instance,
                           std::uint16_t resource_instance) {
    switch (value.id) {
        case kShortId:
            return give_int(instance.short_id, value);
        case kLifetime:
            log_lifetime(instance);
            return give_int(instance.lifetime, value);
        case kDefaultPmin:
            return give_int(instance.default_pmin, value);
        case kDefaultPmax:
            return give_int(instance.default_pmax, value);
        case kDisable:
        case kUpdateTrigger:
            return coap::kMethodNotAllowed;
        case kDisableTimeout:
            return give_int(instance.disable_timeout, value);
        case kStoring:
            return give_bool(instance.stores_notifications, value);
        case kBinding:
            return give_text(instance.binding, value);
        case kApnLink:
            return give_link(instance.apn_link, value);
        case kTrigger:
            return give_bool(instance.trigger, value);
        case kPreferredTransport:
            return give_text(instance.preferred_transport, value);
        case kCarrierResource:
            return give_carrier_list(instance.carrier, resource_instance, value);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_server_read(std::uint16_t id, int* count, lwm2m_value** values,
                             lwm2m_object* object, std::uint16_t resource_instance, lwm2m_server*) {
    const auto* const instance = object->find<server_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    return read_each(
        with_carrier_list(kReadable, instance->carrier), count, values,
        [&](lwm2m_value& value) { return prv_get_value(value, *instance, resource_instance); });
}

std::uint8_t prv_server_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                 lwm2m_object* object, lwm2m_server*) {
    const auto* const instance = object->find<server_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    const auto describe = [&](lwm2m_value& value) -> std::uint8_t {
        if (first_other({&value, 1}, kAll)) return coap::kNotFound;
        if (value.id != kCarrierResource) return coap::kContent;
        if (!is_carrier_mode()) return coap::kNotFound;
        return give_dimension(lwm2m_idlist_count(instance->carrier), value);
    };
    return read_each(with_carrier_list(kAll, instance->carrier), count, values, describe);
}

// ---- Writing. `server` is null while the engine has no record of it.

std::uint8_t prv_set_int_value(const lwm2m_value& value, std::uint32_t& to) {
    return take_int(value, to, value.id == kLifetime ? 1 : 0);
}

std::uint8_t set_short_id(const lwm2m_value& value, server_instance& instance) {
    const std::uint8_t result = take_int(value, instance.short_id, 1, kNoId - 1);
    if (result != coap::kChanged) {
        std::int64_t given = 0;
        value_get_int(&value, &given);
        LWM2M_LOG(ERROR, " Invalid SSID %d result - %d", static_cast<int>(given), result);
    }
    return result;
}

std::uint8_t set_lifetime(const lwm2m_value& value, server_instance& instance,
                          lwm2m_server* server) {
    const std::uint8_t result = prv_set_int_value(value, instance.lifetime);
    if (result != coap::kChanged) {
        LWM2M_LOG(ERROR, " Couldn't set Lifetime result - %d", result);
        return result;
    }
    if (server == nullptr || server->lifetime == instance.lifetime) {
        if (has_bootstrapped()) make_pending(instance.short_id);
        LWM2M_LOG(HIGH, " Lifetime of SSID: %d is %d is same as previous.", instance.short_id,
                  static_cast<int>(instance.lifetime));
        return result;
    }
    server->lifetime = instance.lifetime;
    owe_change(*server, kLifetimeChanged);
    if (lwm2m_notify_state(LWM2M_EVENT_LIFETIME_CHANGED) != 0) {
        LWM2M_LOG(ERROR, "Indicating the applications of the life time update from server failed.");
    }
    raise(LWM2M_STEP_IND);
    LWM2M_LOG(HIGH, "disable signal set for lifetime");
    return result;
}

std::uint8_t set_period(const lwm2m_value& value, server_instance& instance, lwm2m_server* server) {
    const bool is_minimum = value.id == kDefaultPmin;
    std::uint32_t& period = is_minimum ? instance.default_pmin : instance.default_pmax;
    const std::uint8_t result = prv_set_int_value(value, period);
    if (result != coap::kChanged && is_minimum) {
        LWM2M_LOG(ERROR, " Couldn't set MIN period %d result - %d", static_cast<int>(period),
                  result);
    }
    if (result != coap::kChanged || server == nullptr) return result;
    (is_minimum ? server->default_pmin : server->default_pmax) = period;
    make_pending(server->id);
    raise(LOCATION_PMIN_UPDATED);
    return result;
}

std::uint8_t set_binding(const lwm2m_value& value, server_instance& instance,
                         lwm2m_server* server) {
    char letters[sizeof instance.binding];
    if (take_text(value, letters) != coap::kChanged) {
        LWM2M_LOG(ERROR, " Invalid binding 400 result-");
        return coap::kBadRequest;
    }
    const std::uint8_t binding = utils_bindingToFlags(letters, std::strlen(letters));
    if (server != nullptr) {
        const std::uint8_t foreign =
            is_version_10(*server) ? LWM2M_BINDING_N | LWM2M_BINDING_T : LWM2M_BINDING_Q;
        // A bootstrap has made the account with it, and may write the same again.
        const bool is_foreign = (binding & foreign) != 0 && !context()->is_bootstrapping();
        if (binding == 0 || is_foreign) {
            LWM2M_LOG(ERROR, " Couldn't set server binding 400 result ");
            return coap::kBadRequest;
        }
        if (binding == server->binding) {
            if (has_bootstrapped()) make_pending(server->id);
            LWM2M_LOG(HIGH, " Binding mode of SSID[%d] is %d - same as previous value", server->id,
                      binding);
            return coap::kChanged;
        }
        if (is_version_10(*server)) owe_change(*server, kBindingChanged);
        server->binding = binding;
    }
    std::memcpy(instance.binding, letters, sizeof letters);
    LWM2M_LOG(HIGH, " Binding mode for SSID[%d] is configured successfully to [%d]",
              instance.short_id, binding);
    return coap::kChanged;
}

std::uint8_t set_apn_link(const lwm2m_value& value, server_instance& instance,
                          const lwm2m_server* server) {
    std::uint32_t link;
    if (!value_get_objlink(&value, &link)) {
        LWM2M_LOG(ERROR, "Decoding APN link for SSID[%d] failed", instance.short_id);
        return coap::kBadRequest;
    }
    if (link == 0) link = kNoLink;
    if (server != nullptr && link != kNoLink) {
        if (link >> 16 != kApnProfileObject) {
            LWM2M_LOG(ERROR, " Invalid object ID - %d 400 result ", static_cast<int>(link >> 16));
            return coap::kBadRequest;
        }
        // A bootstrap may write the profile behind the link.
        if (!context()->is_bootstrapping() &&
            object_isInstanceNew(context(), kApnProfileObject, link)) {
            return coap::kBadRequest;
        }
    }
    instance.apn_link = link;
    return coap::kChanged;
}

std::uint8_t set_transport(const lwm2m_value& value, server_instance& instance,
                           lwm2m_server* server) {
    char letter[sizeof instance.preferred_transport];
    if (take_text(value, letter) != coap::kChanged) return coap::kBadRequest;
    const std::uint8_t transport = utils_bindingToFlags(letter, 1);
    if (server != nullptr && (transport == 0 || transport == LWM2M_BINDING_Q))
        return coap::kBadRequest;
    std::memcpy(instance.preferred_transport, letter, sizeof letter);
    LWM2M_LOG(HIGH, "Preferred transport for SSID[%d] configured successfully to [%d]",
              instance.short_id, transport);
    return coap::kChanged;
}

std::uint8_t set_value(const lwm2m_value& value, server_instance& instance, lwm2m_server* server,
                       std::uint16_t resource_instance) {
    std::uint8_t result;
    switch (value.id) {
        case kShortId:
            return set_short_id(value, instance);
        case kLifetime:
            return set_lifetime(value, instance, server);
        case kDefaultPmin:
        case kDefaultPmax:
            return set_period(value, instance, server);
        case kDisable:
        case kUpdateTrigger:
            return coap::kMethodNotAllowed;
        case kDisableTimeout:
            result = prv_set_int_value(value, instance.disable_timeout);
            if (result != coap::kChanged) {
                LWM2M_LOG(ERROR, " Couldn't set server timeout result - %d", result);
            }
            if (server != nullptr) server->disable_timeout = instance.disable_timeout;
            return result;
        case kStoring:
            result = take_bool(value, instance.stores_notifications);
            if (result != coap::kChanged) {
                LWM2M_LOG(ERROR, " Couldn't set server storing id 400 result ");
            }
            if (server != nullptr) server->stores_notifications = instance.stores_notifications;
            return result;
        case kBinding:
            return set_binding(value, instance, server);
        case kApnLink:
            return set_apn_link(value, instance, server);
        case kTrigger:
            return take_bool(value, instance.trigger);
        case kPreferredTransport:
            return set_transport(value, instance, server);
        case kCarrierResource:
            return take_carrier_list(
                value, resource_instance, instance.carrier, [](std::uint16_t number, int index) {
                    LWM2M_LOG(HIGH, "Custom value is %d, iteration %d", number, index);
                });
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_server_write_resources(server_instance& instance, Values values,
                                        std::uint16_t resource_instance) {
    const EngineLock lock;
    lwm2m_server* const server = find_server(instance.short_id);
    const std::uint8_t result = write_each(values, [&](const lwm2m_value& value) {
        return set_value(value, instance, server, resource_instance);
    });
    if (result != coap::kChanged) return result;
    return store_server_persistent_info(&instance, true) == 0 ? result : +coap::kInternalError;
}

bool prv_server_check_write_access(Values values, bool is_bootstrap) {
    const Ids writable = Ids(kWritable).first(std::size(kWritable) - (is_carrier_mode() ? 0 : 1));
    const auto refused = is_bootstrap ? std::nullopt : first_other(values, writable);
    if (refused) LWM2M_LOG(ERROR, "LWM2M_LOG: failed for resource id %d", *refused);
    return !refused;
}

std::uint8_t prv_server_write(std::uint16_t id, int count, lwm2m_value* values,
                              lwm2m_object* object, std::uint16_t resource_instance, std::uint8_t,
                              bool is_bootstrap) {
    auto* const instance = object->find<server_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    if (!prv_server_check_write_access(Values(values, count), is_bootstrap)) {
        LWM2M_LOG(ERROR,
                  "LWM2M_LOG :Write operation failed due to write on non-writable resource. ");
        return coap::kMethodNotAllowed;
    }
    return prv_server_write_resources(*instance, Values(values, count), resource_instance);
}

// ---- The other operations

std::uint8_t prv_server_create(std::uint16_t id, int count, lwm2m_value* values,
                               lwm2m_object* object, bool is_bootstrap) {
    const Values given(values, count);
    const auto missing = first_missing(given, {kShortId, kLifetime, kStoring, kBinding});
    if (missing && !is_bootstrap) {
        LWM2M_LOG(ERROR, "LWM2M_LOG: failed for mandatory resource id %d ", *missing);
        return coap::kBadRequest;
    }
    if (!is_new_id(*object, id) || !fits_file(id, kRecordSize)) return coap::kBadRequest;
    auto* const instance = object->add<server_instance>(id);
    if (instance == nullptr) return coap::kInternalError;
    instance->apn_link = kNoLink;
    instance->trigger = true;
    const std::uint8_t result = prv_server_write_resources(*instance, given, kWholeResource);
    if (result == coap::kChanged) return coap::kCreated;
    destroy(object->take<server_instance>(id));
    return refusal_of_create(result);
}

std::uint8_t prv_server_delete(std::uint16_t id, lwm2m_object* object) {
    auto* const instance = object->find<server_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    if (store_server_persistent_info(instance, false) != 0) return coap::kInternalError;
    destroy(object->take<server_instance>(id));
    return coap::kDeleted;
}

// From version 1.1 on the argument may name the transport for the update.
std::uint8_t trigger_update(server_instance& instance, lwm2m_server& server,
                            std::span<const std::uint8_t> argument) {
    if (!is_registered(server)) return coap::kBadRequest;
    if (!is_version_10(server)) {
        if (argument.size() > 1) return coap::kBadRequest;
        if (!argument.empty()) {
            if (utils_bindingToFlags(argument.data(), 1) == 0) return coap::kBadRequest;
            instance.has_update_transport = true;
            instance.update_transport = argument[0];
        }
        if (hooks.has_profile_changed != nullptr && hooks.has_profile_changed(server.id)) {
            apn_cfg* const apn = lwm2m_idlist_find(context()->apns, server.id);
            if (apn != nullptr) apn->profile_changed = true;
            make_pending(server, kApnChanged);
            return coap::kChanged;
        }
    }
    make_pending(server, kUpdateNeeded);
    instance.has_update_transport = false;
    instance.update_transport = '\0';
    return coap::kChanged;
}

std::uint8_t prv_server_execute(std::uint16_t id, std::uint16_t resource,
                                const std::uint8_t* argument, std::size_t length,
                                lwm2m_object* object) {
    auto* const instance = object->find<server_instance>(id);
    if (instance == nullptr) return coap::kNotFound;
    lwm2m_server* const server = find_server(instance->short_id);
    if (server == nullptr) return coap::kInternalError;
    if (resource > kUpdateTrigger) return coap::kNotFound;
    if (resource == kUpdateTrigger) return trigger_update(*instance, *server, {argument, length});
    if (resource != kDisable) return coap::kMethodNotAllowed;
    make_pending(*server, kDisableRequested);
    return coap::kChanged;
}

}  // namespace

lwm2m_object* create_server_object() {
    lwm2m_object* const object = new_object(kServerObject);
    if (object == nullptr) return nullptr;
    object->read = prv_server_read;
    object->discover = prv_server_discover;
    object->write = prv_server_write;
    object->create = prv_server_create;
    object->remove = prv_server_delete;
    object->execute = prv_server_execute;
    object->clean = clean_server_object;
    object->store = [](lwm2m_instance* instance) {
        return store_server_persistent_info(static_cast<server_instance*>(instance), true);
    };
    return object;
}

int store_server_persistent_info(server_instance* instance, bool in_use) {
    LWM2M_LOG(HIGH, "In store_server_persistent_info");
    if (instance == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    File file(file_of(kServerObject), kEfsWrite | kEfsCreate);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, "failed to open server persistence file");
        return -1;
    }
    std::uint8_t record[kRecordSize];
    put_record(ByteWriter(record), *instance, in_use);
    if (file.write_record(instance->id, record)) return 0;
    LWM2M_LOG(ERROR, "failed to store persistent value of server instance %u", instance->id);
    return -1;
}

int load_server_persistent_info(lwm2m_object* object) {
    if (object == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    File file(file_of(kServerObject), kEfsRead);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, "failed to open server persistence file");
        return -1;
    }
    return load_records<kRecordSize>(file, *object,
                                     [=](ByteReader& in) { return load_record(in, *object); });
}

void clean_server_object(lwm2m_object* object) {
    while (object != nullptr && object->instances != nullptr) {
        destroy(object->take<server_instance>(object->instances->id));
    }
}
