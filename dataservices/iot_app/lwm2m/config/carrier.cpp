// The carrier's APNs, one entry for each server.
#include <cstring>

#include "dataservices/iot_app/lwm2m/config/config.h"
#include "dataservices/iot_app/lwm2m/config/inner.h"
#include "dataservices/iot_app/lwm2m/support/support.h"

IOTAPP_LOG_SOURCE("lwm2m_config");

namespace lwm2m_client {
namespace {

constexpr std::size_t kLongestFile = 511;
constexpr std::size_t kLongestValue = 31;

apn_cfg* new_entry() { return static_cast<apn_cfg*>(lwm2m_calloc(1, sizeof(apn_cfg))); }

void apply(apn_cfg& entry, std::string_view key, std::string_view value) {
    if (key == "APN_NAME") {
        entry.apn[value.copy(entry.apn, kLongestApn)] = '\0';
    } else if (key == "SHORT_SERVER_ID1") {
        const std::uint32_t id = read_number(value).value_or(0);
        entry.id = id <= UINT16_MAX ? id : 0;
        lwm2m_record_state("SHORT_SERVER_ID1 %d", entry.id);
    } else if (key == "APN_CLASS") {
        entry.apn_class = read_number(value).value_or(0);
    } else if (key == "BS_IF_REG_FAILS") {
        entry.bootstrap_if_registration_fails = read_flag(value);
    } else if (key == "IP_FAMILY") {
        entry.ip_family = read_family(value);
        lwm2m_record_state("IP_FAMILY %d", entry.ip_family);
    } else if (key == "BINDINGS") {
        const Bindings bindings = read_bindings(value);
        entry.ip_allowed |= bindings.ip;
        entry.non_ip_allowed |= bindings.non_ip;
        lwm2m_record_state("BINDINGS ip %d non-ip %d", entry.ip_allowed, entry.non_ip_allowed);
    }
}

// What follows the last line feed is no line.
void apply_lines(apn_cfg& entry, std::string_view text) {
    for (std::size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
        const std::string_view line = skip_blanks(text.substr(0, end));
        const std::size_t equals = line.find('=');
        if (equals == line.npos) continue;
        const std::string_view value = line.substr(equals + 1, kLongestValue);
        apply(entry, line.substr(0, equals), value.substr(0, value.find('\r')));
    }
}

void complete(apn_cfg& entry) {
    entry.apn_link = kFactoryApnLink;
    if (entry.ip_family == 0) entry.ip_family = kIpv4;
    if (!entry.ip_allowed && !entry.non_ip_allowed) entry.ip_allowed = entry.non_ip_allowed = true;
    if (entry.apn_class == 0) entry.apn_class = kSecondaryApnClass;
    entry.retry_list = cfg_info.retry_list;
    entry.retry_count = cfg_info.retry_count;
}

bool add_entry(apn_cfg** list, std::string_view text) {
    apn_cfg* const entry = new_entry();
    if (entry == nullptr) {
        LWM2M_LOG(ERROR, "malloc failed\n");
        return false;
    }
    apply_lines(*entry, text);
    *list = lwm2m_idlist_add(*list, entry);
    if (entry->id == 0) return false;
    if (entry->non_ip_allowed && find_duplicate_apn(*list, entry) != nullptr) {
        LWM2M_LOG(ERROR, "LWM2M_ERROR : Invalid configuration - duplicates for Non-IP APN found\n");
        return false;
    }
    complete(*entry);
    return true;
}

}  // namespace

apn_cfg* read_carrier_file() {
    const auto file = read_text_file(kCarrierFile);
    if (file == nullptr) return nullptr;
    std::string_view text = std::string_view(file.get()).substr(0, kLongestFile);
    apn_cfg* list = nullptr;
    for (std::size_t end; (end = text.find(';')) != text.npos; text.remove_prefix(end + 1)) {
        if (add_entry(&list, text.substr(0, end))) continue;
        lwm2m_idlist_free(list);
        return nullptr;
    }
    return list;
}

apn_cfg* new_carrier_apn(std::uint16_t short_id, bool is_bootstrap) {
    apn_cfg* const entry = new_entry();
    if (entry == nullptr) {
        LWM2M_LOG(ERROR, "Allocating memory for carrier APN config failed\n");
        return nullptr;
    }
    entry->id = short_id;
    entry->is_bootstrap = is_bootstrap;
    entry->apn_class = kPrimaryApnClass;
    std::strcpy(entry->apn, cfg_info.apn);
    entry->ip_family = cfg_info.ip_family;
    entry->ip_allowed = cfg_info.ip_allowed;
    entry->non_ip_allowed = cfg_info.non_ip_allowed;
    complete(*entry);
    return entry;
}

apn_cfg* find_duplicate_apn(apn_cfg* list, const apn_cfg* entry) {
    while (list != nullptr &&
           (list == entry || std::strncmp(list->apn, entry->apn, kLongestApn) != 0)) {
        list = list->next;
    }
    return list;
}

}  // namespace lwm2m_client
