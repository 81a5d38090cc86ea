// Which APN, credentials and transport a server is reached by: from the carrier's entry and, since
// version 1.1, from the APN profile that its Server instance links.
#include <cstdio>
#include <cstring>
#include <memory>
#include <utility>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/connections/calls.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "dataservices/iot_app/pcx/clients.h"

// Builds the list in context->apns, whose entries hold the APN, credentials, retry list and
// transport family for a server's data calls. While bootstrapping, the list is a single bootstrap
// entry; afterwards make_entries goes through the Server instances and fills an entry from the
// linked profile or from the carrier's entry, with transport_select weighing bindings against what
// the APN carries. transport_detect_profile_change later compares an entry with what its instance
// and profile say now. transport_check_factory_apn must run before the full rebuild: it leaves a
// matching server's id in shared_apn_server_id, and the rebuild hands that server the bootstrap
// calls.
IOTAPP_LOG_SOURCE("transport_selection");

using namespace lwm2m_client;

namespace {

// Bindings, transports and what an APN can carry are all counted in these.
constexpr std::uint8_t U = LWM2M_BINDING_U, N = LWM2M_BINDING_N, UN = U | N;

// Used when no update trigger has settled the mode. With both bindings the preference decides and
// its absence means U. With N alone a preference for U still wins, but with U alone a preference
// for N changes nothing.
constexpr struct {
    std::uint8_t bindings, preferred, mode;
} kByPreference[] = {
    {UN, 0, U}, {UN, U, U}, {UN, N, N}, {N, 0, N}, {N, N, N},
    {N, U, U},  {U, 0, U},  {U, U, U},  {U, N, U},
};
// Looked up first, and only with a trigger. A request for U is met whatever the bindings are, a
// request for N only where the bindings include N. For N with U alone there is no row, so
// kByPreference decides.
constexpr struct {
    std::uint8_t asked_for, bindings, mode;
} kByUpdate[] = {{U, UN, U}, {U, N, U}, {U, U, U}, {N, UN, N}, {N, N, N}};
// The last word belongs to what the APN carries: the result equals pdn_type in all rows but the
// last, where a server bound to U alone stays on U even over an APN for N. There is no row for UN
// or 0, which leave the mode as it was.
constexpr struct {
    std::uint8_t bindings, mode, pdn_type, result;
} kByPdnType[] = {
    {UN, U, U, U}, {UN, U, N, N}, {UN, N, U, U}, {UN, N, N, N}, {N, N, U, U},
    {N, N, N, N},  {N, U, U, U},  {N, U, N, N},  {U, U, U, U},  {U, U, N, U},
};

// Asked anew at each call, so the answer may change while an entry lives. Entries therefore keep
// the value they were made under, and transport_detect_profile_change compares the two.
std::uint8_t service_type() { return iotapp_pcx_network().lte_mode; }
bool is_nb_iot() { return service_type() == kBearerNbIot; }

// What a Server instance wishes for.
struct Wishes {
    // The members are initialised in the order of their declaration, and asked_for reads
    // has_trigger, so has_trigger has to stay declared before it.
    explicit Wishes(const server_instance& instance)
        : bindings(flags(instance.binding, std::strlen(instance.binding))),
          preferred(flags(instance.preferred_transport, std::strlen(instance.preferred_transport))),
          has_trigger(instance.has_update_transport),
          asked_for(has_trigger ? flags(&instance.update_transport, 1) : 0) {
        // An instance with no usable binding counts as bound to U. Without this no row of the
        // tables would match and select() would give 0 on NB-IoT.
        if (bindings == 0) bindings = U;
    }
    // The mask drops any binding other than U and N, since the tables compare whole values and a
    // further bit would match no row. The count is passed along because update_transport is a
    // single character with no terminator.
    static std::uint8_t flags(const char* letters, std::size_t count) {
        return count != 0 ? utils_bindingToFlags(letters, count) & UN : 0;
    }
    // The argument takes the same U and N bits as the bindings, or 0 when it is not known what the
    // APN carries.
    std::uint8_t select(std::uint8_t carried) const {
        return transport_select(bindings, preferred, carried, has_trigger, asked_for);
    }

    std::uint8_t bindings, preferred;
    bool has_trigger;
    std::uint8_t asked_for;
};

// Empty when there is none.
struct Profile : apn_profile_params {
    // A missing link and a failed read both end in an all-zero profile. Its written mask is then
    // 0, so has() is false for each part and callers need no separate error path.
    explicit Profile(std::uint32_t link) : apn_profile_params{} {
        if (link != kNoLink && apn_conn_profile_action(link, this) != 0)
            static_cast<apn_profile_params&>(*this) = {};
    }
    // The object owns retry_list, so a copy would free the same list twice.
    Profile(const Profile&) = delete;
    // Runs on every way out of the functions that hold a profile, so the secret is overwritten
    // however they return. Whoever needs the retry list or the password afterwards must have
    // copied it by then.
    ~Profile() {
        lwm2m_free(retry_list);
        std::ranges::fill(secret, '\0');
    }
    bool has(ApnWritten part) const { return (written & part) != 0; }
};

// Keeps the low 16 bits of a link: 0x000B0002 becomes 2. Entries store this form, so a raw
// apn_link must not be compared with theirs.
std::int32_t link_of(const server_instance& instance) {
    return instance.apn_link == kNoLink ? kFactoryApnLink : instance.apn_link & 0xFFFF;
}

// After a refusal the profile is passed over until refused_apn.due; from that second on it is
// tried again. Until then the callers fall back on the carrier's entry.
bool uses_profile(const server_instance& instance, const lwm2m_server& server) {
    return instance.apn_link != kNoLink && server.version != kVersion10 &&
           lwm2m_gettime() >= server.refused_apn.due;
}

// ---- Entries

struct FreeApn {
    // Entries go back through free_apn and not a plain free, as they hold a retry list of their
    // own and perhaps calls.
    void operator()(apn_cfg* entry) const { free_apn(entry); }
};
using Entry = std::unique_ptr<apn_cfg, FreeApn>;

// Null without memory. The zeroed fields matter: the fill functions leave some untouched, such as
// non_ip_allowed for a version 1.0 server, and count on them being false.
Entry new_entry() { return Entry(static_cast<apn_cfg*>(lwm2m_calloc(1, sizeof(apn_cfg)))); }

// A bootstrap entry is skipped even if it has the same id, so that a server never takes the
// bootstrap APN's settings for its own.
const apn_cfg* listed_carrier_entry(const lwm2m_context* context, std::uint16_t short_id) {
    for (const apn_cfg& entry : each(context->carrier_apns)) {
        if (entry.id == short_id && !entry.is_bootstrap) return &entry;
    }
    return nullptr;
}

// The listed one, else one from the configuration; false without memory.
class CarrierEntry {
  public:
    // entry_ is initialised from made_, so made_ must stay declared first. An entry built here is
    // freed with this object, while a listed one still belongs to the context; either way callers
    // copy what they want to keep.
    CarrierEntry(const apn_cfg* listed, std::uint16_t short_id, bool is_bootstrap)
        : made_(listed == nullptr ? new_carrier_apn(short_id, is_bootstrap) : nullptr),
          entry_(listed != nullptr ? listed : made_.get()) {}
    CarrierEntry(const lwm2m_context* context, std::uint16_t short_id)
        : CarrierEntry(listed_carrier_entry(context, short_id), short_id, false) {}

    explicit operator bool() const { return entry_ != nullptr; }
    const apn_cfg& operator*() const { return *entry_; }

  private:
    const heap::Ptr<apn_cfg> made_;
    const apn_cfg* const entry_;
};

// Gives the entry its own copy, so that both sides can be freed separately. Without memory the
// count becomes 0 and the result is false; an empty list is a success. The old pointer is
// overwritten, not freed, so the entry must not yet own a list.
bool copy_retries(apn_cfg& entry, const std::uint32_t* list, std::uint32_t count) {
    entry.retry_list = static_cast<std::uint32_t*>(lwm2m_calloc(count, sizeof *list));
    entry.retry_count = entry.retry_list != nullptr ? count : 0;
    std::copy_n(list, entry.retry_count, entry.retry_list);
    return entry.retry_count == count;
}

// Leaves out non_ip_allowed and the retry list, which the two fill functions settle differently.
// The carrier's name is in place afterwards, and a profile may still replace it.
void copy_basics(apn_cfg& entry, const apn_cfg& carrier) {
    std::strcpy(entry.apn, carrier.apn);
    entry.apn_class = carrier.apn_class;
    entry.bootstrap_if_registration_fails = carrier.bootstrap_if_registration_fails;
    entry.ip_family = carrier.ip_family;
    entry.ip_allowed = carrier.ip_allowed;
}

// Folds the two flags and the family into one value that can be held against a profile's PDN type.
// An entry for IPv4 and Non-IP gives kIpAndNonIp, which no longer tells the family.
std::uint8_t pdn_type_of(const apn_cfg& entry) {
    if (!entry.non_ip_allowed) return entry.ip_family;
    return entry.ip_allowed ? kIpAndNonIp : kNonIp;
}

std::uint8_t carried_by(const apn_cfg& entry) {
    return !entry.non_ip_allowed ? U : entry.ip_allowed ? UN : N;
}

// Needs ip_family and both PDN flags set beforehand. A mode of U becomes the entry's IP family, so
// transport_family tells both the transport and the address family.
void choose_transport(apn_cfg& entry, const server_instance& instance) {
    const std::uint8_t mode = Wishes(instance).select(carried_by(entry));
    entry.transport_family = mode == U ? entry.ip_family : +kNonIp;
    LWM2M_LOG(HIGH, "Transport binding (0x%x) is selected for SSID[%d]", mode, entry.id);
}

bool fill_from_factory(apn_cfg& entry, const lwm2m_context* context,
                       const server_instance& instance, const lwm2m_server& server) {
    const CarrierEntry found(context, entry.id);
    if (!found) return false;
    const apn_cfg& carrier = *found;
    copy_basics(entry, carrier);
    entry.apn_link = kFactoryApnLink;
    entry.transport_family = entry.ip_family;
    if (server.version > kVersion10) {
        entry.non_ip_allowed = carrier.non_ip_allowed;
        const bool needs_ip = server.refused_apn.has_stand_in() && server.refused_apn.needs_ip;
        if (is_nb_iot() && !needs_ip) choose_transport(entry, instance);
    }
    return copy_retries(entry, carrier.retry_list, carrier.retry_count);
}

// A written PDN type allows IP or Non-IP, not both. Without one, Non-IP is allowed beside whatever
// the carrier allows; under another APN name the carrier's family says nothing, so IPv4 is allowed
// too. Such an APN counts as UN, and the instance's wishes alone decide.
void take_pdn_type(apn_cfg& entry, const Profile& profile, bool is_other_apn) {
    if (profile.has(kApnPdnType)) {
        entry.non_ip_allowed = profile.family == kNonIp;
        entry.ip_allowed = !entry.non_ip_allowed;
        if (entry.ip_allowed) entry.ip_family = profile.family;
        return;
    }
    entry.non_ip_allowed = true;
    if (is_other_apn) {
        entry.ip_family = kIpv4;
        entry.ip_allowed = true;
    }
}

bool fill_from_profile(apn_cfg& entry, const lwm2m_context* context,
                       const server_instance& instance, apn_cfg* others) {
    // A server that a bootstrap has just given is not listed, and a profile need not name an APN.
    const CarrierEntry carrier(context, entry.id);
    if (!carrier) return false;
    copy_basics(entry, *carrier);
    // Read after copy_basics, so that the carrier's values stay wherever the profile has written
    // nothing.
    const Profile profile(instance.apn_link);
    entry.apn_link = link_of(instance);
    // The result of copy_retries is not needed here: a failed copy leaves retry_count at 0, which
    // the check at the end turns down.
    if (profile.retry_count != 0) {
        copy_retries(entry, profile.retry_list, profile.retry_count);
    } else {
        copy_retries(entry, (*carrier).retry_list, (*carrier).retry_count);
    }
    // Must be worked out before the name is copied below, after which the two would be equal.
    // take_pdn_type needs the answer as well.
    const bool is_other_apn = profile.has(kApnName) && std::strcmp(profile.apn, entry.apn) != 0;
    if (is_other_apn) {
        entry.apn_class = kSecondaryApnClass;
        std::strcpy(entry.apn, profile.apn);
    }
    // Remembers which parts came from the profile, so that differs() can tell a part written later
    // from one that was already in use.
    entry.given = profile.written;
    entry.authentication = profile.authentication;
    std::strcpy(entry.user_name, profile.user_name);
    std::strcpy(entry.password, profile.secret);
    // The order matters: choose_transport reads the flags and the family that this call settles.
    take_pdn_type(entry, profile, is_other_apn);
    choose_transport(entry, instance);

    // The list given as others holds the entries made so far in the same pass, so of two servers
    // with the same Non-IP APN the one whose instance comes first keeps it.
    if (entry.transport_family == kNonIp && find_duplicate_apn(others, &entry) != nullptr) {
        LWM2M_LOG(ERROR,
                  "LWM2M_ERROR : Invalid configuration - duplicates for Non-IP APN found "
                  "(skipping)\n");
        return false;
    }
    // Stricter than fill_from_factory, which accepts a carrier entry with an empty retry list.
    if (entry.retry_count != 0 && entry.ip_family != 0 && entry.transport_family != 0) return true;
    LWM2M_LOG(ERROR,
              "LWM2M_ERROR : Invalid configuration - Mandatory config items missing (skipping)\n");
    return false;
}

apn_cfg* select_for_bootstrap(lwm2m_context* context) {
    const apn_cfg* listed = context->carrier_apns;
    while (listed != nullptr && !listed->is_bootstrap) listed = listed->next;
    // A carrier list without a bootstrap entry means there is none to use. Only when there is no
    // list at all is one built from the configuration.
    if (listed == nullptr && context->carrier_apns != nullptr) return nullptr;
    const CarrierEntry found(listed, bootstrap_short_id(*context), true);
    Entry entry = new_entry();
    if (!found || !entry) return nullptr;
    *entry = *found;
    // The whole-struct copy also took the listed entry's next pointer, which would tie the
    // carrier's list to the active one.
    entry->next = nullptr;
    entry->id = bootstrap_short_id(*context);  // the listed one may be a former account's
    // Until this call the entry points at the carrier's own retry list. The call replaces that
    // pointer even when it fails, so dropping the entry on the way out leaves the carrier's list
    // alone.
    if (!copy_retries(*entry, (*found).retry_list, (*found).retry_count)) return nullptr;
    entry->service_type = service_type();
    // Non-IP is a last resort for bootstrapping: it takes NB-IoT and an APN that allows nothing
    // else. One that allows both uses its IP family.
    const bool is_without_ip = is_nb_iot() && entry->non_ip_allowed && !entry->ip_allowed;
    entry->transport_family = is_without_ip ? +kNonIp : entry->ip_family;
    LWM2M_LOG(HIGH,
              "Selected transport mode for bootstrapping[0x%x] with current service type[0x%x]",
              entry->transport_family, service_type());
    // Left until nothing can fail any more, so that a null result leaves the active list as it
    // was.
    free_active_apns(context);
    return context->apns = entry.release();
}

// The bootstrap server's calls, on their way to the server that shares its APN.
struct Inheritance {
    // Holds the calls while the old list is freed and the new one is made. Calls that no entry has
    // taken over are ended by the destructor, so they can't outlive the rebuild unowned.
    Inheritance() = default;
    Inheritance(const Inheritance&) = delete;
    ~Inheritance() {
        end_call(ipv4);
        end_call(ipv6);
    }

    // Takes the calls out of the first bootstrap entry and leaves null there, so the old entry no
    // longer holds them when the list is freed.
    void take_from(apn_cfg* list) {
        for (apn_cfg& entry : each(list)) {
            if (!entry.is_bootstrap) continue;
            ipv4 = std::exchange(entry.ipv4_call, nullptr);
            ipv6 = std::exchange(entry.ipv6_call, nullptr);
            return;
        }
    }
    // The calls go into the retiring fields, apart from the entry's own. Both members are null
    // afterwards, so the destructor has nothing left to end.
    void leave_to(apn_cfg& entry) {
        entry.retiring_ipv4_call = std::exchange(ipv4, nullptr);
        entry.retiring_ipv6_call = std::exchange(ipv6, nullptr);
    }

    iot_dss_call *ipv4 = nullptr, *ipv6 = nullptr;
};

lwm2m_object* server_instances(const lwm2m_context* context) {
    lwm2m_object* const instances = lwm2m_idlist_find(context->objects, kServerObject);
    if (instances == nullptr)
        LWM2M_LOG(ERROR,
                  "Server instance list not found resulting in failure to bring-up data calls");
    return instances;
}

// A server whose entry can't be filled is left out and the others go on. Running out of memory for
// an entry frees what was made and gives null, which looks the same to the caller as no entries at
// all.
apn_cfg* make_entries(lwm2m_context* context, OnlyServer only, Inheritance& inheritance) {
    const lwm2m_object* const instances = server_instances(context);
    if (instances == nullptr) return nullptr;
    apn_cfg* made = nullptr;
    for (const server_instance& instance : instances->all<server_instance>()) {
        const std::uint16_t id = instance.short_id;
        const lwm2m_server* const server = lwm2m_idlist_find(context->servers, id);
        // An empty only lets every id pass. The last test keeps ids unique: if two instances name
        // server 5, the second is skipped once the first has its entry.
        if (only.value_or(id) != id || server == nullptr || lwm2m_idlist_find(made, id)) continue;
        Entry entry = new_entry();
        if (!entry) {
            while (made != nullptr) free_apn(std::exchange(made, made->next));
            return nullptr;
        }
        // The fill functions look up the carrier's entry by this id, so it has to be set first.
        entry->id = id;
        entry->service_type = service_type();
        if (context->shared_apn_server_id == id) {
            inheritance.leave_to(*entry);
            // Cleared once used, so that a later rebuild doesn't look for bootstrap calls again.
            context->shared_apn_server_id = 0;
        }
        if (uses_profile(instance, *server)
                ? fill_from_profile(*entry, context, instance, made)
                : fill_from_factory(*entry, context, instance, *server)) {
            // In a refused profile's place. The others don't wait for it.
            if (server->refused_apn.has_stand_in()) entry->apn_class = kSecondaryApnClass;
            made = lwm2m_idlist_add(made, entry.release());
        }
    }
    return made;
}

// ---- Changes

// Logs the conclusion.
template <class... Arguments>
bool concluded(bool has_changed, const char* format, Arguments... arguments) {
    LWM2M_LOG(HIGH, format, arguments..., "");
    return has_changed;
}
template <class... Arguments>
bool changed(const char* format, Arguments... arguments) {
    return concluded(true, format, arguments...);
}

// Compares only parts that the profile has written now. A name, authentication type, user name or
// password that the entry was not given counts as a change even if the value is the same; one it
// was given counts only if the value differs. An empty profile therefore never differs.
bool differs(const apn_cfg& entry, const Profile& profile) {
    const auto is_new = [&](ApnWritten part) {
        return profile.has(part) && (entry.given & part) == 0;
    };
    if (is_new(kApnName)) {
        return changed(
            "APN name (%s) in Object-11 differs from factory config (%s) - profile changed",
            profile.apn, entry.apn);
    }
    if (profile.has(kApnName) && std::strcmp(entry.apn, profile.apn) != 0)
        return changed("APN names (%s) -> (%s) differ - profile changed", entry.apn, profile.apn);

    if (is_new(kApnAuthentication)) {
        return changed("Auth type (0x%x) is configured in Object-11 - profile changed",
                       profile.authentication);
    }
    if (profile.has(kApnAuthentication) && entry.authentication != profile.authentication) {
        return changed("Auth types (0x%x) -> (0x%x) differ - profile changed", entry.authentication,
                       profile.authentication);
    }

    if (is_new(kApnUserName))
        return changed("Username (%s) is configured in Object-11 - profile changed",
                       profile.user_name);
    if (profile.has(kApnUserName) && std::strcmp(entry.user_name, profile.user_name) != 0) {
        return changed("Usernames (%s) -> (%s) differ - profile changed", entry.user_name,
                       profile.user_name);
    }

    // Unlike the user names, the passwords themselves are kept out of the log text.
    if (is_new(kApnSecret)) return changed("Password is configured in Object-11 - profile changed");
    if (profile.has(kApnSecret) && std::strcmp(entry.password, profile.secret) != 0)
        return changed("Passwords differ - profile changed");

    const std::uint8_t pdn_type = pdn_type_of(entry);
    // Here a newly written part is no change by itself: if the carrier's entry is IPv4 and the
    // profile now says IPv4, the call stays as it is. is_new below only picks the text.
    if (!profile.has(kApnPdnType) || pdn_type == profile.family) return false;
    if (is_new(kApnPdnType)) {
        return changed(
            "PDN type (0x%x) in Object-11 differs from factory config (0x%x) - profile changed",
            profile.family, pdn_type);
    }
    return changed("PDN types (%d) -> (%d) differ - profile changed", pdn_type, profile.family);
}

// Runs the selection again and compares it with the transport in use. An entry on Non-IP is N now;
// if its instance has both bindings and comes to prefer U over an APN that carries both, next is U
// and the result is true.
bool transport_differs(const apn_cfg& entry, const Profile& profile, const Wishes& wishes) {
    const bool is_type_given = ((entry.given | profile.written) & kApnPdnType) != 0;
    // For a profile that has never given a type the value is 0. It matches no row of kByPdnType,
    // so the bindings, preference and trigger decide alone.
    const std::uint8_t carried =
        entry.apn_link == kFactoryApnLink || is_type_given ? carried_by(entry) : 0;
    LWM2M_LOG(HIGH, "Bindings (0x%x), Pref transport (0x%x), PDN type (0x%x), Reg param (0x%x)",
              wishes.bindings, wishes.preferred, carried, wishes.asked_for);
    const std::uint8_t now = entry.transport_family == kNonIp ? N : U,
                       next = wishes.select(carried);
    return concluded(now != next,
                     now == next ? "No change in transport bindings (0x%x) -> (0x%x)"
                                 : "Transport binding (0x%x) -> (0x%x) - profile changed",
                     now, next);
}

// ---- The bootstrap APN

// Logs why it is no match.
template <class... Arguments>
bool unlike(const char* format, Arguments... arguments) {
    return concluded(false, format, arguments...);
}

// Both flags and the family must agree, since a call made for one APN entry is to serve the other.
bool has_same_types(const apn_cfg& carrier, const apn_cfg& bootstrap) {
    if (carrier.ip_allowed != bootstrap.ip_allowed ||
        carrier.non_ip_allowed != bootstrap.non_ip_allowed) {
        return unlike(
            "Bootstrap APN [%s] PDN types doesn't match the factory config for SSID [%d] ",
            bootstrap.apn, carrier.id);
    }
    return carrier.ip_family == bootstrap.ip_family ||
           unlike("Bootstrap APN [%s] IP family doesn't match the factory config for SSID [%d]",
                  bootstrap.apn, carrier.id);
}

bool factory_matches(const apn_cfg& carrier, const apn_cfg& bootstrap) {
    if (std::strcmp(carrier.apn, bootstrap.apn) != 0) {
        return unlike(
            "Factory provisioned APN [%s] for SSID [%d] differs from bootstrap APN name [%s]\n",
            carrier.apn, carrier.id, bootstrap.apn);
    }
    if (!has_same_types(carrier, bootstrap)) return false;
    LWM2M_LOG(HIGH, "Factory provisioned APN [%s] for SSID [%d] matches bootstrap APN name [%s]\n",
              carrier.apn, carrier.id, bootstrap.apn);
    return true;
}

bool has_same_pdn_type(const Profile& profile, const apn_cfg& bootstrap, std::uint16_t id) {
    // A profile's PDN type names one kind only, so it can't equal a bootstrap APN that allows two.
    if (bootstrap.ip_allowed && bootstrap.non_ip_allowed) {
        return unlike(
            "Bootstrap APN [%s] supports IP & NON_IP which is not possible using Object-11 for "
            "SSID "
            "[%d]",
            bootstrap.apn, id);
    }
    if (profile.family == kNonIp) {
        return bootstrap.non_ip_allowed ||
               unlike(
                   "Bootstrap APN [%s] doesn't support NON_IP which is supported by Object-11 for "
                   "SSID [%d]",
                   bootstrap.apn, id);
    }
    return profile.family == bootstrap.ip_family ||
           unlike("Bootstrap APN [%s] IP family doesn't match the one in Object-11 for SSID [%d]",
                  bootstrap.apn, id);
}

bool profile_matches(const Profile& profile, const apn_cfg& carrier, const apn_cfg& bootstrap) {
    // Any credential rules the profile out before the names are looked at, whatever the bootstrap
    // entry holds.
    if (profile.authentication != 0 || profile.user_name[0] != '\0' || profile.secret[0] != '\0') {
        return unlike("Skipping object-11 APN [%s] for SSID [%d] - Credentials are configured",
                      profile.apn, carrier.id);
    }
    if (std::strcmp(profile.apn, bootstrap.apn) != 0) {
        return unlike("Object-11 APN [%s] for SSID [%d] differs from bootstrap APN name [%s]\n",
                      profile.apn, carrier.id, bootstrap.apn);
    }
    // Without a type in the profile, the carrier's entry for that server stands in for it in the
    // comparison.
    if (!(profile.has(kApnPdnType) ? has_same_pdn_type(profile, bootstrap, carrier.id)
                                   : has_same_types(carrier, bootstrap))) {
        return false;
    }
    LWM2M_LOG(HIGH, "Object-11 APN [%s] for SSID [%d] matches bootstrap APN name [%s]\n",
              profile.apn, carrier.id, bootstrap.apn);
    return true;
}

}  // namespace

// Three steps: a trigger's request, else the preference, then a correction by what the APN
// carries. With bindings UN, preference N, no trigger and an APN for U alone, kByPreference gives
// N and the row {UN, N, U, U} turns it into U. Without a matching row the mode stays as it is.
std::uint8_t transport_select(std::uint8_t bindings, std::uint8_t preferred, std::uint8_t pdn_type,
                              bool has_trigger, std::uint8_t asked_for) {
    LWM2M_LOG(HIGH,
              "Transport selection algo - Bindings (0x%x), Pref transport (0x%x), PDN type (0x%x), "
              "Reg trigger (0x%x), Reg param (0x%x)\n",
              bindings, preferred, pdn_type, has_trigger, asked_for);
    // Outside NB-IoT neither the bindings nor the APN are consulted.
    if (!is_nb_iot()) {
        LWM2M_LOG(HIGH, "Service type detected is M-1, so the selected transport mode is UDP");
        return U;
    }
    std::uint8_t mode = 0;
    for (const auto& row : kByUpdate) {
        if (!has_trigger || row.asked_for != asked_for || row.bindings != bindings) continue;
        mode = row.mode;
        LWM2M_LOG(HIGH, "Transport mode selected from lookup table - 2[0x%x]", mode);
    }
    // The test for mode skips this whole table when a trigger has already decided, and the
    // remaining rows once one has matched.
    for (const auto& row : kByPreference) {
        if (mode != 0 || row.bindings != bindings || row.preferred != preferred) continue;
        mode = row.mode;
        LWM2M_LOG(HIGH, "Transport mode selected from lookup table - 1[0x%x]", mode);
    }
    if (pdn_type == UN) {
        LWM2M_LOG(HIGH,
                  "PDN type supports both IP and NON_IP (no need any further look-up). Return the "
                  "selected transport mode[0x%x]",
                  mode);
        return mode;
    }
    for (const auto& row : kByPdnType) {
        if (row.bindings != bindings || row.mode != mode || row.pdn_type != pdn_type) continue;
        LWM2M_LOG(HIGH, "Transport mode selected from lookup table - 3[0x%x]", row.result);
        return row.result;
    }
    return mode;
}

// True also when the server, its instance or its entry is gone. handle_loss in events.cpp retries
// the call on false; on true it marks the server with kApnChanged, if it is still listed. Each
// check makes sure of what the next one reads.
bool transport_detect_profile_change(std::uint16_t short_id) {
    LWM2M_LOG(HIGH, "Detecting any profile changes associated with SSID[%d]", short_id);
    if (lwm2m_idlist_find(context()->bootstrap_servers, short_id) != nullptr) {
        return concluded(
            false, "Bootstrap server doesn't have any APN profile associated - no profile change");
    }
    const lwm2m_server* const server = find_server(short_id);
    if (server == nullptr) {
        return changed(
            "Server that existed before with SSID[%d] is no longer present - profile changed",
            short_id);
    }
    if (server->version == kVersion10) {
        return concluded(
            false, "LwM2Mv1.0 client doesn't have any APN profile associated - no profile change");
    }
    if (server->refused_apn.has_stand_in())
        return concluded(false,
                         "The factory's APN stands in for a refused one - no profile change");
    lwm2m_object* const instances = find_object(kServerObject);
    if (instances == nullptr)
        return changed(
            "Server instance list that existed before is no longer present - profile changed");
    const server_instance* const instance = find_server_instance(instances, short_id);
    if (instance == nullptr)
        return changed(
            "Server instance that existed before is no longer present - profile changed");
    const apn_cfg* const entry = lwm2m_idlist_find(context()->apns, short_id);
    if (entry == nullptr) {
        return changed(
            "APN information that existed in the APN config is no longer present - profile "
            "changed");
    }
    // Comes before the parts are compared, because entry->given refers to the profile the entry
    // was made from and says nothing about another one.
    if (entry->apn_link != link_of(*instance)) {
        return changed("APN links (0x%x) -> (0x%x) differ - profile changed", entry->apn_link,
                       link_of(*instance));
    }
    // The bearer alone can change the outcome, as transport_select gives U on anything but NB-IoT.
    if (entry->service_type != service_type()) {
        return changed("Service types (0x%x) -> (0x%x) differ - profile changed",
                       entry->service_type, service_type());
    }
    const Profile profile(instance->apn_link);
    // With no link the profile is empty, so differs() is false and only the transport can show a
    // change.
    return differs(*entry, profile) || transport_differs(*entry, profile, Wishes(*instance));
}

// Gives the bootstrap entry while bootstrapping, else the new list, or with only the one server's
// new entry. Null means that nothing was made.
apn_cfg* transport_select_bootstrap(lwm2m_context* context, OnlyServer only) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), nullptr;
    if (context->is_bootstrapping()) return select_for_bootstrap(context);
    Inheritance inheritance;
    if (!only) {
        // The calls have to be taken out before the next line frees the entries that hold them.
        if (context->shared_apn_server_id != 0) inheritance.take_from(context->apns);
        free_active_apns(context);
        return context->apns = make_entries(context, only, inheritance);
    }
    apn_cfg* const made = make_entries(context, only, inheritance);
    apn_cfg* old = nullptr;
    // The old entry goes even if no new one could be made, so the server is then left without an
    // entry and not with an outdated one.
    context->apns = lwm2m_idlist_remove(context->apns, *only, &old);
    if (old != nullptr && made != nullptr) {
        // These marks belong to the server's pending work and not to its APN settings, so they
        // outlive the exchange of entries.
        made->profile_changed = old->profile_changed;
        made->update_needed = old->update_needed;
    }
    if (old != nullptr) free_apn(old);
    if (made != nullptr) context->apns = lwm2m_idlist_add(context->apns, made);
    return made;
}

bool transport_check_factory_apn(lwm2m_context* context, const apn_cfg* bootstrap) {
    if (context == nullptr || bootstrap == nullptr) {
        LWM2M_LOG(ERROR, "Invalid input params - lwm2mH [0x%x], bs_apn_cfg [0x%x]\n", word(context),
                  word(bootstrap));
        return false;
    }
    // Cleared first, so that a search without a match can't leave the id of an earlier one; 0
    // means that no server shares the APN.
    context->shared_apn_server_id = 0;
    const lwm2m_object* const instances = server_instances(context);
    if (instances == nullptr) return false;
    for (const server_instance& instance : instances->all<server_instance>()) {
        const lwm2m_server* const server = lwm2m_idlist_find(context->servers, instance.short_id);
        if (server == nullptr) continue;
        const CarrierEntry carrier(context, server->id);
        // Follows the same choice as make_entries, so that the APN compared is from the source the
        // server's entry would be filled from. The first match in instance order wins.
        if (carrier && (uses_profile(instance, *server)
                            ? profile_matches(Profile(instance.apn_link), *carrier, *bootstrap)
                            : factory_matches(*carrier, *bootstrap))) {
            context->shared_apn_server_id = server->id;
            return true;
        }
    }
    return false;
}
