// Object 10, Cellular Network Connectivity: settings of the modem.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/memory/heap.h"
#include "core/services/timetick/units.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/apn.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("object_cell_nw_connectivity");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kRecordSize = 44;

enum Resource : std::uint16_t {
    kCentre = 0,
    kRadioPause = 1,
    kVendorLink = 3,
    kPsmTimer = 4,
    kActiveTimer = 5,
    kRateControl = 6,  // not served
    kEdrx = 9,
    kActiveProfiles = 11,
};
constexpr std::uint16_t kAll[] = {kCentre,      kRadioPause, kVendorLink,    kPsmTimer,
                                  kActiveTimer, kEdrx,       kActiveProfiles};

struct Cellular : lwm2m_instance {
    char centre[22];
    std::uint32_t radio_pause_minutes;
    std::uint32_t vendor_link;
    std::uint32_t psm_timer_s, active_timer_s;
    std::uint8_t edrx;
    lwm2m_resinst_u32* active_profiles;
};

// The pause outlives the instance and the client, or nothing would bring the module back: from its
// end on the timer asks for an attach again and again, until the modem has accepted one.
struct {
    std::uint32_t pauses;
    bool is_off;
    timer_type timer;
} radio;
constexpr std::uint32_t kAttachRetrySeconds = 5;

struct PowerTimer {
    std::uint32_t Cellular::*kept;
    std::uint32_t least_s, most_s;
    const char* name;
};
constexpr PowerTimer kPeriodic{&Cellular::psm_timer_s, 600, 85708800, "PSM"};
constexpr PowerTimer kActive{&Cellular::active_timer_s, 2, 1860, "Active"};

const PowerTimer& timer_of(const lwm2m_value& value) {
    return value.id == kPsmTimer ? kPeriodic : kActive;
}

Cellular* instance_of(const lwm2m_object* object) {
    return object != nullptr ? static_cast<Cellular*>(object->instances) : nullptr;
}

// ---- The instance and its file

Cellular* add_instance(lwm2m_object* object, std::uint16_t id) {
    auto* const cellular = object->add<Cellular>(id);
    if (cellular == nullptr) return nullptr;
    cellular->vendor_link = kNoLink;
    return cellular;
}

void clean(lwm2m_object* object) {
    Cellular* const cellular = instance_of(object);
    if (cellular == nullptr) return;
    object->instances = nullptr;
    cell_nw_attach();
    lwm2m_idlist_free(cellular->active_profiles);
    lwm2m_free(cellular);
}

int store_cell_nw_conn_persistent_info(const Cellular& cellular, bool is_valid) {
    std::uint8_t record[kRecordSize] = {};
    ByteWriter out(record);
    put_text(out, cellular.centre, sizeof cellular.centre);
    out.fill(0, 2);
    for (const std::uint32_t word : {cellular.radio_pause_minutes, cellular.vendor_link,
                                     cellular.psm_timer_s, cellular.active_timer_s}) {
        out.le32(word);
    }
    out.u8(cellular.edrx);
    out.u8(is_valid);
    File file(file_of(kCellularObject), kEfsWrite | kEfsCreate);
    if (!file.is_open())
        return LWM2M_LOG(ERROR, "failed to open cell nw conn persistence file\n"), -1;
    if (file.write(record)) return 0;
    LWM2M_LOG(ERROR, "failed to store persistent value of cell nw conn instance\n");
    return -1;
}

// ---- Reading

bool add_profile(Cellular& cellular, std::uint32_t link) {
    for (const lwm2m_resinst_u32& known : each(cellular.active_profiles)) {
        if (known.value == link) return true;
    }
    lwm2m_resinst_u32** const list = &cellular.active_profiles;
    return lwm2m_resinst_list_set_u32(list, lwm2m_idlist_new_id(*list), link) != 0;
}

bool list_active_profiles(Cellular& cellular) {
    lwm2m_idlist_free(std::exchange(cellular.active_profiles, nullptr));
    if (const lwm2m_object* const profiles = find_object(kApnProfileObject)) {
        for (const apn::Profile& profile : profiles->all<apn::Profile>()) {
            if (profile.is_enabled && !add_profile(cellular, kApnProfileObject << 16 | profile.id))
                return false;
        }
    }
    return cellular.active_profiles != nullptr || add_profile(cellular, kNoLink);
}

std::uint8_t give_profiles(Cellular& cellular, std::uint16_t resource_instance,
                           lwm2m_value& value) {
    if (!list_active_profiles(cellular)) return coap::kInternalError;
    return give_list(
        cellular.active_profiles, resource_instance, value,
        [](const lwm2m_resinst_u32& link, lwm2m_value& to) { return give_link(link.value, to); },
        [](const lwm2m_resinst_u32&) { return true; });
}

std::uint8_t give_centre(Cellular& cellular, lwm2m_value& value) {
    const heap::Ptr<char> centre(wms_get_smsc_address());
    if (centre == nullptr) return coap::kInternalError;
    std::snprintf(cellular.centre, sizeof cellular.centre, "%s", centre.get());
    return give_text(cellular.centre, value);
}

std::uint8_t give_timer(lwm2m_value& value) {
    const heap::Ptr<dms_get_psm_config_resp> config(get_psm_params());
    if (config == nullptr) return coap::kInternalError;
    return give_int(value.id == kPsmTimer ? config->periodic_timer_s : config->active_timer_s,
                    value);
}

std::uint8_t prv_cell_nw_set_value(lwm2m_value& value, Cellular& cellular,
                                   std::uint16_t resource_instance) {
    LWM2M_LOG(HIGH, "cell nw conn READ ON  Resource ID %d \n", value.id);
    switch (value.id) {
        case kCentre:
            return give_centre(cellular, value);
        case kRadioPause:
            return give_int(cellular.radio_pause_minutes, value);
        case kVendorLink:
            return give_link(cellular.vendor_link, value);
        case kPsmTimer:
        case kActiveTimer:
            return give_timer(value);
        case kEdrx:
            if (nas_get_edrx_params(&cellular.edrx) != 0) return coap::kInternalError;
            return give_bytes(&cellular.edrx, sizeof cellular.edrx, value);
        case kActiveProfiles:
            return give_profiles(cellular, resource_instance, value);
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_cell_nw_read(std::uint16_t id, int* count, lwm2m_value** values,
                              lwm2m_object* object, std::uint16_t resource_instance,
                              lwm2m_server*) {
    auto* const cellular = object->find<Cellular>(id);
    if (cellular == nullptr) return coap::kNotFound;
    return read_each(kAll, count, values, [=](lwm2m_value& value) {
        return prv_cell_nw_set_value(value, *cellular, resource_instance);
    });
}

std::uint8_t prv_cell_nw_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                  lwm2m_object* object, lwm2m_server*) {
    auto* const cellular = object->find<Cellular>(id);
    if (cellular == nullptr) return coap::kNotFound;
    return read_each(kAll, count, values, [=](lwm2m_value& value) -> std::uint8_t {
        if (first_other({&value, 1}, kAll)) return coap::kNotFound;
        if (value.id != kActiveProfiles) return coap::kContent;
        if (!list_active_profiles(*cellular)) return coap::kInternalError;
        return give_dimension(lwm2m_idlist_count(cellular->active_profiles), value);
    });
}

// ---- Writing. What the modem refuses is not kept.

std::uint8_t take_centre(const lwm2m_value& value, Cellular& cellular) {
    char centre[sizeof cellular.centre];
    if (take_text(value, centre, 0) != coap::kChanged || wms_set_smsc_address(centre) != 0)
        return coap::kBadRequest;
    std::memcpy(cellular.centre, centre, sizeof centre);
    return coap::kChanged;
}

std::uint8_t take_timer(const lwm2m_value& value, Cellular& cellular) {
    const PowerTimer& timer = timer_of(value);
    std::uint32_t seconds = 0;
    if (take_int(value, seconds, timer.least_s, timer.most_s) != coap::kChanged)
        return coap::kBadRequest;
    dms_set_psm_config_req request{};
    request.enabled_present = request.enabled = 1;
    (value.id == kPsmTimer ? request.periodic_timer_s_present : request.active_timer_s_present) = 1;
    (value.id == kPsmTimer ? request.periodic_timer_s : request.active_timer_s) = seconds;
    if (set_psm_params(&request) != 0) return coap::kBadRequest;
    cellular.*timer.kept = seconds;
    return coap::kChanged;
}

std::uint8_t take_edrx(const lwm2m_value& value, Cellular& cellular) {
    const auto& given = value.value.buffer;
    if (!value.has_buffer() || given.length != 1 || nas_set_edrx_params(given.bytes[0]) != 0)
        return coap::kBadRequest;
    cellular.edrx = given.bytes[0];
    return coap::kChanged;
}

std::uint8_t take_profiles(const lwm2m_value& value, Cellular& cellular) {
    const bool is_list = value.type == LWM2M_TYPE_MULTIPLE_RESOURCE;
    const auto& children = value.value.children;
    for (const lwm2m_value& one :
         std::span(is_list ? children.array : &value, is_list ? children.count : 1)) {
        std::uint32_t link;
        if (!value_get_objlink(&one, &link)) return coap::kBadRequest;
        if (!add_profile(cellular, link)) return coap::kInternalError;
    }
    return coap::kChanged;
}

std::uint8_t take(const lwm2m_value& value, Cellular& cellular, std::uint8_t method) {
    switch (value.id) {
        case kCentre:
            return take_centre(value, cellular);
        case kRadioPause: {
            const std::uint8_t result =
                take_int(value, cellular.radio_pause_minutes, 0, UINT16_MAX);
            if (result == coap::kChanged) raise(LWM2M_DETACH_IND);
            return result;
        }
        case kVendorLink: {
            std::uint32_t link;
            if (method != coap::kPut || !value_get_objlink(&value, &link)) return coap::kBadRequest;
            cellular.vendor_link = link;
            return coap::kChanged;
        }
        case kPsmTimer:
        case kActiveTimer:
            return take_timer(value, cellular);
        case kEdrx:
            return take_edrx(value, cellular);
        case kActiveProfiles:
            return take_profiles(value, cellular);
        default:
            return coap::kNotFound;
    }
}

bool prv_cell_nw_check_resources(Values values, bool is_bootstrap) {
    const auto refused = std::ranges::find_if(values, [](const lwm2m_value& value) {
        return value.id == kVendorLink || value.id == kRateControl || value.id >= kActiveProfiles;
    });
    if (is_bootstrap || refused == values.end()) return true;
    LWM2M_LOG(ERROR, "failed for resource id %d\n", refused->id);
    return false;
}

std::uint8_t prv_cell_nw_write_resources(Cellular& cellular, Values values, std::uint8_t method) {
    const std::uint8_t result =
        write_each(values, [&](const lwm2m_value& value) { return take(value, cellular, method); });
    if (result != coap::kChanged) return result;
    return store_cell_nw_conn_persistent_info(cellular, true) == 0 ? result : +coap::kInternalError;
}

std::uint8_t prv_cell_nw_write(std::uint16_t id, int count, lwm2m_value* values,
                               lwm2m_object* object, std::uint16_t, std::uint8_t method,
                               bool is_bootstrap) {
    auto* const cellular = object->find<Cellular>(id);
    if (cellular == nullptr) return coap::kNotFound;
    if (!prv_cell_nw_check_resources(Values(values, count), is_bootstrap)) {
        LWM2M_LOG(ERROR, "Write operation failed due to write on Readable resource. \n");
        return coap::kMethodNotAllowed;
    }
    return prv_cell_nw_write_resources(*cellular, Values(values, count), method);
}

std::uint8_t prv_cell_nw_execute(std::uint16_t id, std::uint16_t resource, const std::uint8_t*,
                                 std::size_t, lwm2m_object* object) {
    const bool is_there = object->find(id) != nullptr && resource <= kActiveProfiles;
    return is_there ? coap::kMethodNotAllowed : coap::kNotFound;
}

std::uint8_t prv_cell_nw_create(std::uint16_t id, int count, lwm2m_value* values,
                                lwm2m_object* object, bool) {
    if (object->instances != nullptr)
        return LWM2M_LOG(ERROR, "Cell N/W Conn object instance exist\n"), coap::kBadRequest;
    Cellular* const cellular = add_instance(object, id);
    if (cellular == nullptr) return coap::kInternalError;
    const std::uint8_t result =
        prv_cell_nw_write_resources(*cellular, Values(values, count), coap::kPost);
    if (result == coap::kChanged) return coap::kCreated;
    LWM2M_LOG(ERROR, "Creating instance failed \n");
    clean(object);
    return refusal_of_create(result);
}

std::uint8_t prv_cell_nw_delete(std::uint16_t id, lwm2m_object* object) {
    const auto* const cellular = object->find<Cellular>(id);
    if (cellular == nullptr) return coap::kNotFound;
    if (store_cell_nw_conn_persistent_info(*cellular, false) != 0) return coap::kInternalError;
    clean(object);
    return coap::kDeleted;
}

std::uint8_t cell_nw_change(const lwm2m_value* value, lwm2m_object* object) {
    Cellular* const cellular = instance_of(object);
    if (cellular == nullptr) return coap::kNotFound;
    if (value->id != kPsmTimer && value->id != kActiveTimer) return coap::kMethodNotAllowed;
    const PowerTimer& timer = timer_of(*value);
    std::uint32_t seconds = 0;
    if (take_int(*value, seconds, timer.least_s, timer.most_s) != coap::kChanged ||
        std::exchange(cellular->*timer.kept, seconds) == seconds) {
        return coap::kBadRequest;
    }
    LWM2M_LOG(HIGH, "%s timer changed\n", timer.name);
    return coap::kChanged;
}

int prv_cell_nw_set(const lwm2m_data* request, lwm2m_object* object) {
    std::uint16_t id;
    lwm2m_value value;
    if (!value_to_set(request, &id, &value) || object == nullptr)
        return LWM2M_LOG(ERROR, "null args passed\n"), 0;
    if (prv_cell_nw_write(id, 1, &value, object, kWholeResource, coap::kPut, false) !=
        coap::kChanged)
        return 0;
    LWM2M_LOG(HIGH, "Set successful\n");
    report_change(kCellularObject, id, value.id);
    return 1;
}

}  // namespace

lwm2m_object* get_object_cell_nw_conn() {
    register_psm_cfg_change();
    lwm2m_object* const object = new_object(kCellularObject);
    if (object == nullptr) return nullptr;
    object->read = prv_cell_nw_read;
    object->discover = prv_cell_nw_discover;
    object->write = prv_cell_nw_write;
    object->execute = prv_cell_nw_execute;
    object->create = prv_cell_nw_create;
    object->remove = prv_cell_nw_delete;
    object->change = cell_nw_change;
    object->app_set = prv_cell_nw_set;
    object->app_get = get_for_application;
    object->clean = clean;
    if (file_exists(file_of(kCellularObject)) || add_instance(object, 0) != nullptr) return object;
    free_object(object);
    return nullptr;
}

int load_cell_nw_conn_persistent_info(lwm2m_object* object) {
    File file(file_of(kCellularObject), kEfsRead);
    if (!file.is_open())
        return LWM2M_LOG(ERROR, "failed to open cell nw conn persistent storage"), -1;
    std::uint8_t record[kRecordSize];
    // A record that was cut short says nothing, and not that the instance was deleted.
    const bool is_whole = file.read(record) == File::Read::kWhole;
    Cellular* const cellular = object->instances == nullptr ? add_instance(object, 0) : nullptr;
    if (cellular == nullptr || !is_whole) return -1;

    ByteReader in(record);
    get_text(in, cellular->centre);
    in.skip(2);
    for (std::uint32_t* word : {&cellular->radio_pause_minutes, &cellular->vendor_link,
                                &cellular->psm_timer_s, &cellular->active_timer_s}) {
        *word = in.le32();
    }
    cellular->edrx = in.u8();
    if (in.u8() != 0) return 0;
    clean(object);
    return -1;
}

void cell_nw_detach(lwm2m_object* object) {
    Cellular* const cellular = instance_of(object);
    if (cellular == nullptr) return;
    const std::uint32_t minutes = cellular->radio_pause_minutes;
    LWM2M_LOG(HIGH, "Detaching for %d minute \n", minutes);
    if (radio.pauses++ == 0) {
        timer_def_osal(&radio.timer, &timer_group, kTimerNotifySignal, lwm2m_client_sig(),
                       LWM2M_ATTACH_IND);
    }
    radio.is_off = true;
    const bool has_timer =
        minutes != 0 && timer_try_set_64(&radio.timer, minutes * std::uint64_t{60},
                                         kAttachRetrySeconds, units::kSeconds) == kTimerOk;
    pcx_nas_set_sys_sel_pref(kInfoDetach, 0, nullptr);
    if (!has_timer) raise(LWM2M_ATTACH_IND);
}

bool cell_nw_attach() {
    if (!radio.is_off) return true;
    const std::uint32_t pause = radio.pauses;
    const bool is_accepted = pcx_nas_set_sys_sel_pref(kInfoAttach, 0, nullptr) == 0;
    if (pause != radio.pauses) return false;  // another one has begun meanwhile
    timer_clr_64(&radio.timer, units::kSeconds);
    if (is_accepted) {
        radio.is_off = false;
    } else if (timer_try_set_64(&radio.timer, kAttachRetrySeconds, kAttachRetrySeconds,
                                units::kSeconds) != kTimerOk) {
        raise(LWM2M_ATTACH_IND);
    }
    return is_accepted;
}
