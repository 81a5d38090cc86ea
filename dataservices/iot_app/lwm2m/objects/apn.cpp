// Object 11: the APNs that servers may be reached over.
#include "dataservices/iot_app/lwm2m/objects/apn.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/secrets.h"
#include "dataservices/iot_app/pcx/clients.h"
#include "platform/tls/certificates.h"

// Serves reads, discovery, writes, creates and deletes of APN profiles, keeps them in a file of
// fixed-size records, and fills in the parameters for a data connection. A write takes one path:
// the values go into the `Profile`, a check refuses to cut the client off, the modem's change is
// scheduled, and the record is stored. Creates and the application's writes take that path too.
// The bits in `written` tell written values from defaults, and `is_apn_written` decides whether a
// change goes to the modem. A new resource has to be added to the id tables, to `set_value`, to
// the reader and, if it must survive a restart, to both record functions.
IOTAPP_LOG_SOURCE("object_apn_connection");

using namespace lwm2m_client;
using namespace lwm2m_client::apn;

namespace {

enum Resource : std::uint16_t {
    kName = 0,
    kApn = 1,
    kAutoSelect = 2,
    kEnabled = 3,
    kAuthentication = 4,
    kUserName = 5,
    kSecret = 6,
    kSchedule = 7,
    kValidity = 8,
    kFirstFact = 9,
    kBytesSent = 13,
    kBytesReceived = 14,
    kFirstAddressList = 15,
    kQci = 21,
    kVendorLink = 22,
    kPacketsSent = 23,
    kPdnType = 24,
    kRateControl = 25,
};
// The lists 9 to 12 and 15 to 20 are missing here because `prv_apn_conn_read` adds them once they
// have entries.
constexpr std::uint16_t kAlwaysRead[] = {3, 13, 23, 14, 22, 0, 1, 2, 4, 5, 6, 7, 24};
// What a server may write outside bootstrap. The vendor link, 22, is left out although `set_value`
// takes it, so it can come in by a bootstrap write or from the application.
constexpr std::uint16_t kWritable[] = {0, 1, 2, 3, 4, 5, 6, 7, 24};
// Discovery answers for all of these, including 8, 21 and 25, which a read refuses.
constexpr std::uint16_t kAll[] = {0,  1,  2,  3,  4,  5,  6,  7,  9,  10, 11, 12, 13,
                                  14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25};

constexpr std::uint8_t kHighestChoice = 3;  // of authentication and PDN type
constexpr std::uint8_t kNoAuthentication = 3;
// The reserved bytes are written as zeros and skipped on loading. They hold the later fields at
// their offsets, so taking them away would misread records that are already stored.
constexpr std::size_t kRecordSize = 722, kReservedField = 128;

// The unary plus turns the enumerator into an int, so that two different enum types are not added.
// The range is 9 to 12.
bool is_fact(std::uint16_t id) { return id >= kFirstFact && id < kFirstFact + +kFacts; }
bool is_address_list(std::uint16_t id) {
    return id >= kFirstAddressList && id < kFirstAddressList + +kAddressLists;
}

// Of a multiple resource.
std::size_t dimension_of(const Profile& profile, std::uint16_t id) {
    // An address list holds one entry per IP version, so its size is simply the length of the
    // list.
    if (is_address_list(id)) return lwm2m_idlist_count(profile.addresses[id - kFirstAddressList]);
    std::size_t count = 0;
    // Attempts lack the facts that have not happened to them. With three attempts of which one was
    // rejected with a cause, resource 11 has one entry while resource 9 has three.
    for (const Attempt& attempt : each(profile.attempts)) count += attempt.has[id - kFirstFact];
    return count;
}

// Sets no bit in `written` and leaves `is_apn_written` alone, so these values can be read by a
// server but are neither sent to the modem nor handed out by `fill_parameters`.
void apn_conn_set_defaults(Profile& profile) {
    std::strcpy(profile.name, "DRVK_PROFILE");
    std::strcpy(profile.apn, "internet.15.234");
    std::strcpy(profile.user_name, "admin");
    std::strcpy(profile.secret, cfg_info.apn_secret);
    std::strcpy(profile.schedule, "10,60,600,3600,86400");
    profile.is_enabled = true;
    profile.authentication = kNoAuthentication;
    profile.pdn_type = kPdnIpv4;
    profile.vendor_link = kNoLink;
}

// Both creating and loading start from the defaults, so whatever a request or a record does not
// supply still has a usable value. Null means that there was no memory.
Profile* add_profile(lwm2m_object& object, std::uint16_t id) {
    Profile* const profile = object.add<Profile>(id);
    if (profile != nullptr) apn_conn_set_defaults(*profile);
    return profile;
}

// The profile must already be out of its object, as `take` leaves it. It owns its attempts and
// address lists, so they go first, and the secret is wiped before the memory is given back.
void destroy(Profile* profile) {
    lwm2m_idlist_free(profile->attempts);
    for (lwm2m_resinst_str* list : profile->addresses) lwm2m_idlist_free(list);
    tls::wipe(profile->secret, sizeof profile->secret);
    lwm2m_free(profile);
}

// ---- The file

void put_record(ByteWriter out, const Profile& profile, bool in_use) {
    out.le16(profile.id);
    out.u8(profile.written);
    put_text(out, profile.name, sizeof profile.name);
    out.u8(profile.is_apn_written);
    put_text(out, profile.apn, sizeof profile.apn);
    out.u8(profile.authentication);
    put_text(out, profile.user_name, sizeof profile.user_name);
    out.bytes(profile.secret_field.bytes);
    put_text(out, profile.schedule, sizeof profile.schedule);
    out.fill(0, kReservedField);
    out.u8(profile.pdn_type);
    out.u8(profile.is_enabled);
    out.u8(in_use);
}

// False means that memory ran out. A record that is skipped counts as a success, so that loading
// can go on with the next.
bool load_record(ByteReader& in, lwm2m_object& object) {
    // The mark is the record's last byte. It is read through a copy of the reader, which leaves
    // `in` at the first byte for the fields below.
    const bool in_use = ByteReader(in).rest().back() != 0;
    const std::uint16_t id = in.le16();
    // A deleted profile leaves its record behind with the mark at 0. If two records carry one id,
    // the first one loaded wins.
    if (!in_use || !is_new_id(object, id)) return true;
    Profile* const profile = add_profile(object, id);
    if (profile == nullptr) return false;

    profile->written = in.u8();
    get_text(in, profile->name);
    profile->is_apn_written = in.u8() != 0;
    get_text(in, profile->apn);
    // A value above 3 is dropped and the default stays. For the PDN type below this also keeps the
    // later table lookup in `fill_parameters` within its four entries.
    if (const std::uint8_t type = in.u8(); type <= kHighestChoice) profile->authentication = type;
    get_text(in, profile->user_name);
    in.copy(profile->secret_field.bytes, sizeof profile->secret_field.bytes);
    get_text(in, profile->schedule);
    in.skip(kReservedField);
    if (const std::uint8_t type = in.u8(); type <= kHighestChoice) profile->pdn_type = type;
    profile->is_enabled = in.u8() != 0;
    // Needs the bytes copied above, so it cannot move before them.
    profile->secret_field.load(kApnSecretPrefix, id, profile->secret);
    return true;
}

// Writes the whole record, whichever value changed. Deleting calls it with `in_use` false, which
// keeps the record's place but makes `load_record` pass over it.
int store_apn_conn_persistent_info(Profile& profile, bool in_use) {
    File file(file_of(kApnProfileObject), kEfsReadWrite | kEfsCreate);
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, " failed to open apn conn persistence file");
        return -1;
    }
    // Comes before `put_record`, which copies the bytes that this call may renew. A failure here
    // does not stop the record from being written, but it still turns the result into -1.
    const bool has_secret =
        profile.secret_field.update(kApnSecretPrefix, profile.id, profile.secret, in_use);
    std::uint8_t record[kRecordSize];
    put_record(ByteWriter(record), profile, in_use);
    const auto place = find_place<kRecordSize>(file, profile.id);
    // The conditions run from left to right: without a place in the file nothing is written, and 0
    // is returned when place, record and secret have all succeeded.
    if (place && file.write_record(*place, record) && has_secret) return 0;
    LWM2M_LOG(ERROR, " failed to store persistent value of apn conn instance");
    return -1;
}

// ---- Reading

std::uint8_t give_facts(const Profile& profile, std::uint16_t resource_instance,
                        lwm2m_value& value) {
    // The facts are stored in the order of their resources, so id 11 gives 11 - 9 = 2, the reject
    // cause.
    const int fact = value.id - kFirstFact;
    return give_list(
        profile.attempts, resource_instance, value,
        [=](const Attempt& attempt, lwm2m_value& to) { return give_int(attempt.facts[fact], to); },
        [=](const Attempt& attempt) { return attempt.has[fact]; });
}

// The counters are fetched at the moment of the read. If the calls cannot tell them, the last
// known total is given instead of an error.
std::uint8_t give_total(Profile& profile, std::uint64_t Profile::*total, lwm2m_value& value) {
    refresh_totals(profile);
    return give_int(profile.*total, value);
}

std::uint8_t prv_apn_conn_get_value(lwm2m_value& value, Profile& profile,
                                    std::uint16_t resource_instance) {
    if (is_fact(value.id)) return give_facts(profile, resource_instance, value);
    if (is_address_list(value.id)) {
        return give_list(profile.addresses[value.id - kFirstAddressList], resource_instance, value);
    }
    switch (value.id) {
        case kName:
            return give_text(profile.name, value);
        case kApn:
            return give_text(profile.apn, value);
        case kAutoSelect:
            return give_bool(profile.auto_select, value);
        case kEnabled:
            // Without a written APN the profile has nothing of its own in the modem to compare
            // with, so the stored flag is given as it is.
            if (profile.is_apn_written) refresh_enable_status(profile);
            return give_bool(profile.is_enabled, value);
        case kAuthentication:
            return give_int(profile.authentication, value);
        case kUserName:
            return give_text(profile.user_name, value);
        case kSecret:
            return give_text(profile.secret, value);
        case kSchedule:
            return give_text(profile.schedule, value);
        case kBytesSent:
            return give_total(profile, &Profile::bytes_sent, value);
        case kBytesReceived:
            return give_total(profile, &Profile::bytes_received, value);
        case kPacketsSent:
            return give_total(profile, &Profile::packets_sent, value);
        case kVendorLink:
            return give_link(profile.vendor_link, value);
        case kPdnType:
            return give_int(profile.pdn_type, value);
        // These exist but cannot be read, which a server should be able to tell from an unknown
        // id.
        case kValidity:
        case kQci:
        case kRateControl:
            return coap::kMethodNotAllowed;
        default:
            return coap::kNotFound;
    }
}

std::uint8_t prv_apn_conn_read(std::uint16_t id, int* count, lwm2m_value** values,
                               lwm2m_object* object, std::uint16_t resource_instance,
                               lwm2m_server*) {
    // An empty list is left out of a read of the whole instance rather than answered with an
    // error.
    constexpr std::uint16_t kReadUnlessEmpty[] = {9, 12, 10, 11, 15, 16, 17, 18, 19, 20};
    Profile* const profile = object->find<Profile>(id);
    if (profile == nullptr) return coap::kNotFound;

    // Sized for all 25 ids, while at most 13 + 10 = 23 are put in. Anyone who extends the two
    // tables must keep that sum within the array.
    std::uint16_t readable[std::size(kAll)];
    std::uint16_t* end = std::ranges::copy(kAlwaysRead, readable).out;
    for (const std::uint16_t list : kReadUnlessEmpty) {
        if (dimension_of(*profile, list) != 0) *end++ = list;
    }
    return read_each(Ids(readable, end), count, values, [&](lwm2m_value& value) {
        LWM2M_LOG(HIGH, "APN Connection profile READ ON  Resource ID %d ", value.id);
        return prv_apn_conn_get_value(value, *profile, resource_instance);
    });
}

std::uint8_t prv_apn_conn_discover(std::uint16_t id, int* count, lwm2m_value** values,
                                   lwm2m_object* object, lwm2m_server*) {
    const Profile* const profile = object->find<Profile>(id);
    if (profile == nullptr) return coap::kNotFound;
    return read_each(kAll, count, values, [=](lwm2m_value& value) -> std::uint8_t {
        // A server can ask for a single id here, so each one is checked against the table first.
        // Only the multiple resources then get a dimension; for the others their existence is the
        // whole answer.
        if (first_other({&value, 1}, kAll)) return coap::kNotFound;
        if (!is_fact(value.id) && !is_address_list(value.id)) return coap::kContent;
        return give_dimension(dimension_of(*profile, value.id), value);
    });
}

// ---- Writing

// Some servers send the digit's character.
std::uint8_t take_choice(const lwm2m_value& value, std::uint8_t& to) {
    if (take_int(value, to, '0', '0' + kHighestChoice) != coap::kChanged) {
        return take_int(value, to, 0, kHighestChoice);
    }
    to -= '0';
    return coap::kChanged;
}

// Changes one field in memory; storing and the modem are left to `prv_apn_conn_write_resources`.
// `method` matters to the vendor link alone.
std::uint8_t set_value(const lwm2m_value& value, Profile& profile, std::uint8_t method) {
    // Marks a resource as written once its value has been accepted. A refused value must not set
    // the bit, or `fill_parameters` would hand out a default as if it had been chosen.
    const auto noted = [&](ApnWritten resource, std::uint8_t result) {
        if (result != coap::kChanged) return result;
        profile.written |= resource;
        if (resource == kApnName) profile.is_apn_written = true;
        // Tells the next `update` that the stored form of the secret no longer matches.
        if (resource == kApnSecret) profile.secret_field.is_up_to_date = false;
        return result;
    };
    switch (std::uint32_t link; value.id) {
        case kName:
            return noted(kApnProfileName, take_text(value, profile.name));
        case kApn:
            return noted(kApnName, take_text(value, profile.apn, 0));
        case kAutoSelect:
            return noted(kApnAutoSelect, take_bool(value, profile.auto_select));
        case kEnabled:
            // Sets no bit, because `fill_parameters` does not hand out the enabled flag.
            // `write_in_use` notices a change by comparing the flag before and after.
            return take_bool(value, profile.is_enabled);
        case kAuthentication:
            return noted(kApnAuthentication, take_choice(value, profile.authentication));
        case kUserName:
            return noted(kApnUserName, take_text(value, profile.user_name));
        case kSecret:
            return noted(kApnSecret, take_text(value, profile.secret));
        case kSchedule:
            return noted(kApnSchedule, take_text(value, profile.schedule));
        case kPdnType:
            return noted(kApnPdnType, take_choice(value, profile.pdn_type));
        case kVendorLink:
            // Creating passes `kPost`, so a create request that contains the link is refused.
            if (method != coap::kPut || !value_get_objlink(&value, &link)) return coap::kBadRequest;
            profile.vendor_link = link;
            return coap::kChanged;
        default:
            return coap::kNotFound;
    }
}

// The modem switches an APN off for all. Without the factory's nobody could switch it on again.
bool cuts_client_off(const Profile& profile) {
    if (profile.is_enabled || !profile.is_apn_written || context() == nullptr) return false;
    constexpr int kUsualContext = 1;  // has the APN where the factory's files name none
    const auto is_same = [&](const char* apn) {
        // An entry without a name cannot be compared. It stands for the usual context, so the
        // question becomes whether the modem has this profile's APN there.
        return apn[0] != '\0' ? strcasecmp(apn, profile.apn) == 0
                              : iotapp_pcx_wds_get_profile_id(profile.apn) == kUsualContext;
    };
    for (const apn_cfg& entry : each(context()->carrier_apns)) {
        if (is_same(entry.apn)) return true;
    }
    // The configured APN counts as well, even if no carrier entry names it.
    return is_same(cfg_info.apn);
}

// The order matters: the check on switching off comes before anything reaches the modem, and the
// record is written after the modem could be asked. A failure at any step leaves the steps after
// it undone.
std::uint8_t prv_apn_conn_write_resources(Profile& profile, Values values, std::uint8_t method) {
    const std::uint8_t result = write_each(
        values, [&](const lwm2m_value& value) { return set_value(value, profile, method); });
    if (result != coap::kChanged) return result;
    if (cuts_client_off(profile)) {
        // Puts the flag back on, so that neither a later read nor a later change of the modem sees
        // the refused value.
        profile.is_enabled = true;
        return coap::kBadRequest;
    }
    if (profile.is_apn_written && !schedule_modem_change(profile)) return coap::kBadRequest;
    if (store_apn_conn_persistent_info(profile, true) == 0) return result;
    // The new secret was not stored, so the one that can still be loaded is put back. Scheduling
    // again then replaces the change that was scheduled above with the new secret.
    profile.secret_field.load(kApnSecretPrefix, profile.id, profile.secret);
    if (profile.is_apn_written) (void)schedule_modem_change(profile);
    return coap::kInternalError;
}

// The servers that use a profile must connect anew when it is switched on or off.
std::uint8_t write_in_use(Profile& profile, Values values, std::uint8_t method) {
    const bool was_enabled = profile.is_enabled;
    const std::uint8_t result = prv_apn_conn_write_resources(profile, values, method);
    // Compares the flag itself and not the result, so a write that failed after changing it still
    // reaches the servers.
    if (profile.is_enabled == was_enabled || context() == nullptr) return result;
    for (const apn_cfg& entry : each(context()->apns)) {
        // Several servers may link to one profile, and each of them is marked. An entry whose
        // server is not found is passed over.
        lwm2m_server* const server = entry.apn_link == profile.id ? find_server(entry.id) : nullptr;
        if (server != nullptr) server->changes |= kApnChanged;
    }
    return result;
}

// Bootstrap skips the table, but `set_value` still refuses the ids it does not know.
bool prv_apn_conn_check_write_access(Values values, bool is_bootstrap) {
    const auto refused = is_bootstrap ? std::nullopt : first_other(values, kWritable);
    if (refused) LWM2M_LOG(ERROR, " failed for resource id %d", *refused);
    return !refused;
}

std::uint8_t prv_apn_conn_write(std::uint16_t id, int count, lwm2m_value* values,
                                lwm2m_object* object, std::uint16_t, std::uint8_t method,
                                bool is_bootstrap) {
    Profile* const profile = object->find<Profile>(id);
    if (profile == nullptr) return coap::kNotFound;
    // All ids are checked before the first value is set, so a request with one forbidden resource
    // changes nothing.
    if (!prv_apn_conn_check_write_access(Values(values, count), is_bootstrap)) {
        LWM2M_LOG(ERROR, "Write operation failed due to write on Readable resource. ");
        return coap::kMethodNotAllowed;
    }
    return write_in_use(*profile, Values(values, count), method);
}

constexpr lwm2m_app_get_callback* prv_apn_conn_app_get = get_for_application;

// Returns 1 if the value was set and 0 otherwise. It does not go through the check of writable
// ids, and as a `kPut` it may set the vendor link.
int prv_apn_conn_app_set(const lwm2m_data* request, lwm2m_object* object) {
    std::uint16_t id;
    lwm2m_value value;
    Profile* const profile =
        value_to_set(request, &id, &value) ? object->find<Profile>(id) : nullptr;
    if (profile == nullptr || write_in_use(*profile, {&value, 1}, coap::kPut) != coap::kChanged) {
        return 0;
    }
    LWM2M_LOG(HIGH, "Set successful");
    // Comes after the write has succeeded, so that observers are not told of a value that was
    // refused.
    report_change(kApnProfileObject, id, value.id);
    return 1;
}

// ---- The other operations

std::uint8_t prv_apn_conn_execute(std::uint16_t id, std::uint16_t resource, const std::uint8_t*,
                                  std::size_t, lwm2m_object* object) {
    // No resource of this object can be executed. The answer just tells an existing target from an
    // unknown instance or an id above 25.
    const bool exists = object->find(id) != nullptr && resource <= kRateControl;
    return exists ? coap::kMethodNotAllowed : coap::kNotFound;
}

std::uint8_t prv_apn_conn_create(std::uint16_t id, int count, lwm2m_value* values,
                                 lwm2m_object* object, bool is_bootstrap) {
    const Values given(values, count);
    // Bootstrap may leave out mandatory resources, which then keep their defaults.
    if (const auto missing = first_missing(given, {kName, kAuthentication});
        missing && !is_bootstrap) {
        LWM2M_LOG(ERROR, "LWM2M_LOG: failed for mandatory resource id %d ", *missing);
        return coap::kBadRequest;
    }
    if (!is_new_id(*object, id)) return coap::kBadRequest;
    Profile* const profile = add_profile(*object, id);
    if (profile == nullptr) return coap::kInternalError;
    const std::uint8_t result = prv_apn_conn_write_resources(*profile, given, coap::kPost);
    if (result == coap::kChanged) return coap::kCreated;
    // Undoes what the failed write may have left behind. The cancelling reads the profile, so it
    // has to come before `destroy`; the secret may already have been stored and is deleted by its
    // id.
    cancel_modem_change(*profile);
    destroy(object->take<Profile>(id));
    delete_secret(kApnSecretPrefix, id);
    return refusal_of_create(result);
}

std::uint8_t prv_apn_conn_delete(std::uint16_t id, lwm2m_object* object) {
    Profile* const profile = object->find<Profile>(id);
    if (profile == nullptr) return coap::kNotFound;
    // The file comes first. If the record cannot be marked as unused, the instance stays, since it
    // would otherwise return with the next loading.
    if (store_apn_conn_persistent_info(*profile, false) != 0) return coap::kInternalError;
    delete_secret(kApnSecretPrefix, id);
    cancel_modem_change(*profile);
    destroy(object->take<Profile>(id));
    return coap::kDeleted;
}

// ---- For the choice of a transport

enum : int { kNoMemory = -1, kBadLink = -2, kNoProfile = -7 };

bool read_schedule(const char* text, apn_profile_params& out) {
    // The commas plus one are an upper bound, as empty parts are skipped. "10,,60" gets three
    // places and fills two, and an empty text gets one place and a count of 0.
    const std::size_t most = std::ranges::count(std::string_view(text), ',') + 1;
    out.retry_list = static_cast<std::uint32_t*>(lwm2m_calloc(most, sizeof *out.retry_list));
    if (out.retry_list == nullptr) return false;
    while (*(text += std::strspn(text, ",")) != '\0') {
        // Negative numbers become 0, and so does text that is no number. The count must start at
        // 0, which the clearing in `apn_conn_profile_action` provides.
        out.retry_list[out.retry_count++] = std::max(std::strtol(text, nullptr, 10), 0L);
        text += std::strcspn(text, ",");
    }
    return true;
}

// Hands out the written resources and leaves the rest zero, so the receiver can see from
// `out.written` where its own values apply. The retry list is allocated and goes out with `out`.
int fill_parameters(const Profile& profile, apn_profile_params& out) {
    constexpr Family kFamilies[] = {kNonIp, kIpv4, kIpv6, kDualIp};  // by `PdnType`
    const auto has = [&](ApnWritten resource) { return (profile.written & resource) != 0; };
    out.written = profile.written;
    if (has(kApnName)) std::strcpy(out.apn, profile.apn);
    if (has(kApnAuthentication)) out.authentication = modem_authentication(profile);
    if (has(kApnUserName)) std::strcpy(out.user_name, profile.user_name);
    if (has(kApnSecret)) std::strcpy(out.secret, profile.secret);
    if (has(kApnPdnType)) out.family = kFamilies[profile.pdn_type];
    return !has(kApnSchedule) || read_schedule(profile.schedule, out) ? 0 : kNoMemory;
}

}  // namespace

// The object starts without instances; `load_apn_conn_persistent_info` adds the stored ones. Null
// if there is no memory for it.
lwm2m_object* create_apn_conn_object() {
    lwm2m_object* const object = new_object(kApnProfileObject);
    if (object == nullptr) return nullptr;
    object->read = prv_apn_conn_read;
    object->discover = prv_apn_conn_discover;
    object->write = prv_apn_conn_write;
    object->execute = prv_apn_conn_execute;
    object->create = prv_apn_conn_create;
    object->remove = prv_apn_conn_delete;
    object->app_get = prv_apn_conn_app_get;
    object->app_set = prv_apn_conn_app_set;
    object->clean = clean_apn_conn_object;
    return object;
}

int load_apn_conn_persistent_info(lwm2m_object* object) {
    if (object == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    File file(file_of(kApnProfileObject), kEfsRead);
    // Reading does not create the file, so this is also the result until a first profile has been
    // stored.
    if (!file.is_open()) {
        LWM2M_LOG(ERROR, " failed to open apn conn persistent storage");
        return -1;
    }
    return load_records<kRecordSize>(file, *object,
                                     [=](ByteReader& in) { return load_record(in, *object); });
}

void clean_apn_conn_object(lwm2m_object* object) {
    // Takes the first instance each time, because `take` unlinks it and the list's head moves on.
    // A null object is accepted.
    while (object != nullptr && object->instances != nullptr) {
        destroy(object->take<Profile>(object->instances->id));
    }
}

void apn::take_dialled_type(Profile& profile, std::uint8_t family) {
    const bool has_ip = family != kNonIp;
    if (!profile.is_apn_written || (profile.written & kApnPdnType) != 0) return;
    // Compares just IP with non-IP: an IPv6 call leaves an IPv4 profile as it is. A non-IP call
    // turns the default IPv4 into non-IP, and a later IP call turns it back to IPv4.
    if (has_ip == (profile.pdn_type != kPdnNonIp)) return;
    profile.pdn_type = has_ip ? kPdnIpv4 : kPdnNonIp;
    // The bit in `written` stays clear, so the type can still follow a later call and a server's
    // own choice still takes precedence.
    if (schedule_modem_change(profile)) (void)store_apn_conn_persistent_info(profile, true);
}

int apn_conn_profile_action(std::uint32_t link, apn_profile_params* out) {
    if (out == nullptr) return kBadLink;
    *out = {};
    // A link has the object's id in its upper 16 bits and the instance's in the lower. 0x000B0002
    // is object 11, instance 2.
    if (link >> 16 != kApnProfileObject) return kBadLink;
    if (context() == nullptr) {
        LWM2M_LOG(ERROR, "LwM2M context is NULL.");
        return kBadLink;
    }
    const lwm2m_object* const object = find_object(kApnProfileObject);
    if (object == nullptr) {
        LWM2M_LOG(ERROR, "DXI_Object 11 not found.");
        return kNoProfile;
    }
    const std::uint16_t id = link;
    const Profile* const profile = object->find<Profile>(id);
    if (profile == nullptr) {
        LWM2M_LOG(ERROR, "DXI_Instance id %d not found ", id);
        return kNoProfile;
    }
    // A profile that holds defaults alone is reported like a missing one, and the caller falls
    // back on its configured values.
    if (!profile->is_apn_written) {
        LWM2M_LOG(HIGH, "DXI_No APN name configured. Use pre configured values.");
        return kNoProfile;
    }
    return fill_parameters(*profile, *out);
}
