// Object 4, Connectivity Monitoring. Most of its values are asked of the modem at each read.
#include "dataservices/iot_app/lwm2m/objects/monitoring.h"

#include <utility>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/iot_dss/iot_dss.h"
#include "dataservices/netservice/iface/address.h"

IOTAPP_LOG_SOURCE("object_connectivity_moni");

using namespace lwm2m_client;
using namespace lwm2m_client::monitoring;

namespace {

constexpr const char* kDeletedMarker = marker_of(kConnectivityMonitoringObject);

enum Resource : std::uint16_t {
    kBearer = 0,
    kAvailableBearers = 1,
    kSignalStrength = 2,
    kLinkQuality = 3,
    kAddresses = 4,
    kRouters = 5,
    kApn = 7,
    kCellId = 8,
    kSmnc = 9,
    kSmcc = 10,
    kClassApns = kCarrierResource,
};

// ---- What the modem says

// All but the bearer, which has a question of its own. Zero where it says nothing.
void refresh_link(Monitor& monitor) {
    lwm2m_connectivity link{};
    link.network_bearer = monitor.link.network_bearer;
    std::uint32_t missing;
    m2m_get_connectivity_info(&link, &missing);
    monitor.link = link;
}

void refresh_bearer(Monitor& monitor) {
    dsd_get_network_bearer(&monitor.link);
    if (iotapp_pcx_get_service_status() == 1 && iotapp_pcx_network().lte_mode == kBearerNbIot)
        monitor.link.network_bearer = kBearerNbIot;
}

void refresh_available_bearers(Monitor& monitor) {
    constexpr int kGsmMode = 0x04, kUmtsMode = 0x08, kLteMode = 0x10;
    const int modes = iotapp_pcx_get_mode_pref();
    if (modes <= 0) return;
    const std::pair<int, iotapp_bearer> kinds[] = {{kGsmMode, kBearerGsm},
                                                   {kLteMode, iotapp_pcx_network().lte_mode},
                                                   {kUmtsMode, kBearerWcdma}};
    monitor.bearer_count = 0;
    for (const auto& [mode, bearer] : kinds) {
        if ((modes & mode) != 0) monitor.bearers[monitor.bearer_count++] = bearer;
    }
}

// Each APN has three instances of an address resource, in this order.
constexpr struct CallFamily {
    Family family;
    const char* name;
} kFamilies[] = {{kIpv4, "v4"}, {kIpv6, "v6"}, {kNonIp, "Non IP"}};

using AddressField = dss_address netmgr_addr_info::*;

// A call without IP has the empty address. False when the call is not up.
bool find_address(const char* apn, const CallFamily& call, AddressField field,
                  std::span<char> text) {
    std::uint32_t count = 0;
    const heap::Ptr<netmgr_addr_info> found(iot_dss_ip_info_by_apn(apn, &count, call.family));
    if (count == 0 || (found == nullptr && call.family != kNonIp)) {
        LWM2M_LOG(ERROR, "iot_dss_ip_info_by_apn failed for APN %s %s family", apn, call.name);
        return false;
    }
    LWM2M_LOG(HIGH, "No of IP add %d", count);
    text[0] = '\0';
    if (call.family == kNonIp) return true;
    const dss_address& address = (*found).*field;
    return address.valid != 0 &&
           net::inet_ntop(call.family, address.bytes, text.data(), text.size());
}

// TLV has no empty list, so that without any call there is one empty text. False without memory.
bool refresh_addresses(const Monitor& monitor, AddressField field, lwm2m_resinst_str*& list) {
    lwm2m_idlist_free(std::exchange(list, nullptr));
    std::uint16_t id = 0;
    for (const lwm2m_resinst_str& apn : each(monitor.apns)) {
        LWM2M_LOG(HIGH, "fetching IP for APN %s", apn.value);
        for (const CallFamily& call : kFamilies) {
            if (char text[48]; find_address(apn.value, call, field, text)) {
                LWM2M_LOG(HIGH, "Encoded IP  %s ri = %d", text, id);
                if (!lwm2m_resinst_list_set_str(&list, id, text)) return false;
            }
            ++id;
        }
    }
    return list != nullptr || lwm2m_resinst_list_set_str(&list, 0, "");
}

// ---- Reading

bool shows(std::uint16_t resource, const lwm2m_resinst_str& apn) {
    if (!is_carrier_mode()) return resource == kApn;
    return resource == kApn ? apn.id == kPrimaryApn : apn.id != kPrimaryApn && apn.id < kClassIds;
}

std::size_t count_apns(const Monitor& monitor, std::uint16_t resource) {
    std::size_t count = 0;
    for (const lwm2m_resinst_str& apn : each(monitor.apns)) count += shows(resource, apn);
    return count;
}

constexpr std::uint16_t kAlways[] = {kBearer,    kAvailableBearers, kSignalStrength, kLinkQuality,
                                     kAddresses, kRouters,          kCellId,         kSmnc,
                                     kSmcc};

// What a read or discover of the whole instance has.
struct Served {
    explicit Served(const Monitor& monitor) {
        std::ranges::copy(kAlways, ids);
        for (const std::uint16_t resource : {kApn, kClassApns}) {
            if (count_apns(monitor, resource) != 0) ids[count++] = resource;
        }
    }
    Ids all() const { return {ids, count}; }

    std::uint16_t ids[std::size(kAlways) + 2];
    std::size_t count = std::size(kAlways);
};

// None is told as one of the value 0.
std::uint16_t count_bearers(const Monitor& monitor) {
    return std::max<std::uint16_t>(monitor.bearer_count, 1);
}

std::uint8_t give_bearers(Monitor& monitor, std::uint16_t resource_instance, lwm2m_value& value) {
    refresh_available_bearers(monitor);
    lwm2m_resinst_u16 nodes[std::size(Monitor{}.bearers)];
    lwm2m_resinst_u16* list = nullptr;
    for (std::uint16_t id = count_bearers(monitor); id-- != 0; list = &nodes[id]) {
        nodes[id] = {list, id, monitor.bearer_count != 0 ? monitor.bearers[id] : std::uint8_t{0}};
    }
    return give_list(list, resource_instance, value);
}

std::uint8_t give_addresses(Monitor& monitor, std::uint16_t resource_instance, lwm2m_value& value) {
    const bool is_own = value.id == kAddresses;
    lwm2m_resinst_str*& list = is_own ? monitor.addresses : monitor.routers;
    if (!refresh_addresses(
            monitor, is_own ? &netmgr_addr_info::interface : &netmgr_addr_info::gateway, list)) {
        return coap::kInternalError;
    }
    return give_list(list, resource_instance, value);
}

std::uint8_t give_apns(const Monitor& monitor, std::uint16_t resource_instance,
                       lwm2m_value& value) {
    return give_list(
        monitor.apns, resource_instance, value,
        [](const lwm2m_resinst_str& apn, lwm2m_value& to) { return give_text(apn.value, to); },
        [resource = value.id](const lwm2m_resinst_str& apn) { return shows(resource, apn); });
}

std::uint8_t give_single(Monitor& monitor, lwm2m_value& value) {
    const lwm2m_connectivity& link = monitor.link;
    switch (value.id) {
        case kBearer:
            refresh_bearer(monitor);
            return give_int(link.network_bearer, value);
        case kSignalStrength:
            return give_int(link.signal_strength, value);
        case kLinkQuality:
            return give_int(link.link_quality, value);
        case kCellId:
            return give_int(link.cell_id, value);
        case kSmnc:
            return give_int(link.mnc, value);
        case kSmcc:
            return give_int(link.mcc, value);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_conn_m_set_value(lwm2m_value& value, Monitor& monitor,
                                  std::uint16_t resource_instance) {
    switch (value.id) {
        case kAvailableBearers:
            return give_bearers(monitor, resource_instance, value);
        case kAddresses:
        case kRouters:
            return give_addresses(monitor, resource_instance, value);
        case kApn:
        case kClassApns:
            return give_apns(monitor, resource_instance, value);
        default:
            return resource_instance == kWholeResource ? give_single(monitor, value)
                                                       : +coap::kNotFound;
    }
}

std::uint8_t prv_conn_m_read(std::uint16_t id, int* count, lwm2m_value** values,
                             lwm2m_object* object, std::uint16_t resource_instance, lwm2m_server*) {
    auto* const monitor = object->find<Monitor>(id);
    if (monitor == nullptr) return coap::kNotFound;
    constexpr std::uint16_t kOfLink[] = {kSignalStrength, kLinkQuality, kCellId, kSmnc, kSmcc};
    const Values asked(*values, *count);  // none: all of them
    if (asked.empty() || std::ranges::any_of(asked, [&](const lwm2m_value& value) {
            return std::ranges::count(kOfLink, value.id) != 0;
        })) {
        refresh_link(*monitor);
    }
    return read_each(Served(*monitor).all(), count, values, [&](lwm2m_value& value) {
        return prv_conn_m_set_value(value, *monitor, resource_instance);
    });
}

bool prv_conn_m_refresh(Monitor& monitor) {
    refresh_bearer(monitor);
    refresh_available_bearers(monitor);
    return refresh_addresses(monitor, &netmgr_addr_info::interface, monitor.addresses) &&
           refresh_addresses(monitor, &netmgr_addr_info::gateway, monitor.routers);
}

std::uint8_t describe(const Monitor& monitor, lwm2m_value& value) {
    if (first_other({&value, 1}, Served(monitor).all())) return coap::kNotFound;
    switch (value.id) {
        case kAvailableBearers:
            return give_dimension(count_bearers(monitor), value);
        case kAddresses:
            return give_dimension(lwm2m_idlist_count(monitor.addresses), value);
        case kRouters:
            return give_dimension(lwm2m_idlist_count(monitor.routers), value);
        case kApn:
        case kClassApns:
            return give_dimension(count_apns(monitor, value.id), value);
        default:
            return coap::kContent;
    }
}

std::uint8_t prv_discover(std::uint16_t id, int* count, lwm2m_value** values, lwm2m_object* object,
                          lwm2m_server*) {
    auto* const monitor = object->find<Monitor>(id);
    if (monitor == nullptr) return coap::kNotFound;
    if (!prv_conn_m_refresh(*monitor)) return coap::kInternalError;
    return read_each(Served(*monitor).all(), count, values,
                     [&](lwm2m_value& value) { return describe(*monitor, value); });
}

// ---- Writing, which only carrier mode knows

bool prv_conn_m_check_resources(Values values, bool is_bootstrap) {
    constexpr std::uint16_t kWritable[] = {kClassApns};
    return is_bootstrap || !first_other(values, kWritable);
}

std::uint8_t prv_conn_m_write_resources(Monitor& monitor, Values values,
                                        std::uint16_t resource_instance, std::uint8_t method) {
    return write_each(values, [&](const lwm2m_value& value) -> std::uint8_t {
        if (value.id != kClassApns)
            return values.size() == 1 ? coap::kMethodNotAllowed : coap::kChanged;
        return write_apns(monitor, value, resource_instance, method == coap::kPut);
    });
}

std::uint8_t prv_write_conn_m(std::uint16_t id, int count, lwm2m_value* values,
                              lwm2m_object* object, std::uint16_t resource_instance,
                              std::uint8_t method, bool is_bootstrap) {
    auto* const monitor = object->find<Monitor>(id);
    if (monitor == nullptr) return coap::kNotFound;
    if (!prv_conn_m_check_resources(Values(values, count), is_bootstrap)) {
        LWM2M_LOG(ERROR, "LWM2M_LOG :Write operation failed due to write on Readable resource. \n");
        return coap::kMethodNotAllowed;
    }
    return prv_conn_m_write_resources(*monitor, Values(values, count), resource_instance, method);
}

std::uint8_t take_address(const lwm2m_value& value, lwm2m_resinst_str*& list) {
    char text[72];
    if (const std::uint8_t result = take_text(value, text, 0); result != coap::kChanged)
        return result;
    return lwm2m_resinst_list_set_str(&list, 0, text) ? coap::kChanged : coap::kInternalError;
}

std::uint8_t conn_m_change(const lwm2m_value* value, lwm2m_object* object) {
    auto* const monitor = object->find<Monitor>(0);
    if (monitor == nullptr) return coap::kNotFound;
    switch (value->id) {
        case kSignalStrength:
            return take_int(*value, monitor->link.signal_strength, INT32_MIN);
        case kLinkQuality:
            return take_int(*value, monitor->link.link_quality, INT32_MIN);
        case kCellId:
            return take_int(*value, monitor->link.cell_id);
        case kAddresses:
            return take_address(*value, monitor->addresses);
        case kRouters:
            return take_address(*value, monitor->routers);
        default:
            return coap::kMethodNotAllowed;
    }
}

// ---- The instance

void clean(lwm2m_object* object) {
    const heap::Ptr<Monitor> monitor(object->take<Monitor>(0));
    if (monitor == nullptr) return;
    for (auto* list : {monitor->addresses, monitor->routers, monitor->apns})
        lwm2m_idlist_free(list);
}

Monitor* add_instance(lwm2m_object* object) {
    auto* const monitor = object->add<Monitor>(0);
    if (monitor == nullptr) return nullptr;
    refresh_link(*monitor);
    if (!is_carrier_mode() || set_default_apns(*monitor)) return monitor;
    clean(object);
    return nullptr;
}

// The mandatory resources must be named, but their values are the modem's.
std::uint8_t prv_conn_m_create(std::uint16_t id, int count, lwm2m_value* values,
                               lwm2m_object* object, bool is_bootstrap) {
    const Values given(values, count);
    if (object->instances != nullptr)
        return LWM2M_LOG(ERROR, "Connectivity Monitoring object instance exist\n"),
               coap::kBadRequest;
    const auto missing =
        first_missing(given, {kBearer, kAvailableBearers, kSignalStrength, kAddresses});
    if (missing && !is_bootstrap) {
        LWM2M_LOG(ERROR, "LWM2M_LOG: failed for mandatory resource id %d \n", *missing);
        return coap::kBadRequest;
    }
    if (id != 0) return coap::kBadRequest;
    Monitor* const monitor = add_instance(object);
    if (monitor == nullptr) return coap::kInternalError;
    if (context() != nullptr) conn_m_update_apn_list(context());
    if (is_carrier_mode() && prv_conn_m_write_resources(*monitor, given, kWholeResource,
                                                        coap::kPost) != coap::kChanged) {
        LWM2M_LOG(ERROR, "LWM2M_LOG :Creating instance failed \n");
        clean(object);
        return coap::kBadRequest;
    }
    efs_unlink(kDeletedMarker);
    return coap::kCreated;
}

std::uint8_t prv_conn_m_delete(std::uint16_t id, lwm2m_object* object) {
    return delete_and_mark(*object, id, kDeletedMarker);
}

}  // namespace

lwm2m_object* get_object_conn_m() {
    lwm2m_object* const object = new_object(kConnectivityMonitoringObject);
    if (object == nullptr) return nullptr;
    object->read = prv_conn_m_read;
    object->discover = prv_discover;
    if (is_carrier_mode()) object->write = prv_write_conn_m;
    object->create = prv_conn_m_create;
    object->remove = prv_conn_m_delete;
    object->change = conn_m_change;
    object->clean = clean;
    if (file_exists(kDeletedMarker) || add_instance(object) != nullptr) return object;
    free_object(object);
    return nullptr;
}

void conn_m_update_bearer(lwm2m_context* context) {
    if (Monitor* const monitor = monitor_of(context)) refresh_bearer(*monitor);
}
