// The settings as an INI file.
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <type_traits>

#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/table.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/ini/ini.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("lwm2m_appconfig", TC_LWM2M);

using namespace lwm2m;

namespace {

// A field of `Config`: a text, or an unsigned number of 1, 2 or 4 bytes.
struct Key {
    const char* name;
    std::size_t offset;
    std::size_t size;
    bool is_text;

    char* place(Config& config) const { return reinterpret_cast<char*>(&config) + offset; }
    const char* text(const Config& config) const {
        return reinterpret_cast<const char*>(&config) + offset;
    }
    std::uint32_t number(const Config& config) const {
        std::uint32_t value = 0;
        std::memcpy(&value, text(config), size);
        return value;
    }
};
#define KEY(name, field)                                      \
    Key {                                                     \
        name, offsetof(Config, field), sizeof(Config::field), \
            std::is_array_v<decltype(Config::field)>          \
    }

constexpr Key kGeneral[] = {
    KEY("AGENT_ID", agent_id),
    KEY("AGENT_RUN_OUT", agent_run_out),
    KEY("AGENT_DEV_INFO", agent_dev_info),
    KEY("DTLS_ENABLED", dtls_enabled),
    KEY("APN_CLASS", apn_class),
    KEY("APN_CLASS_BRN_VZW", apn_class_brn_vzw),
    KEY("OPERATOR", operator_name),
    KEY("EP_NAME", ep_name),
    KEY("EP_ID", ep_id),
    KEY("IDENTITY", identity),
    KEY("EP_ID_NAME", ep_id_name),
    KEY("SECRET", secret),
    KEY("EP_ID_VALUE", ep_id_value),
    KEY("USE_FACTORY_BS", use_factory_bs),
    KEY("SKIP_VZW_REPO", skip_vzw_repo),
    KEY("EP_NAME_MODE", ep_name_mode),
    KEY("SMS_IN_REG", sms_in_reg),
    KEY("FORCE_DM_LIFETIME", force_dm_lifetime),
    KEY("COAP_DEBUG_LEVEL", coap_debug_level),
    KEY("LWM2M_DEBUG_LEVEL", lwm2m_debug_level),
    KEY("DTLS_DEBUG_LEVEL", dtls_debug_level),
    KEY("LWM2M_DEBUG_FILE", lwm2m_debug_file),
    KEY("DTLS_MAX_ALERTS", dtls_max_alerts),
    KEY("ACL_ACTIVE", acl_active),
    KEY("ACL_TEST_ACTIVE", acl_test_active),
    KEY("LWM2MW_TEST_ACTIVE", lwm2mw_test_active),
};
constexpr Key kSecurity[] = {
    KEY("BOOT_SERVER_INST", boot_server_inst),
    KEY("BOOT_SECURITY_MODE", boot_security_mode),
    KEY("DM_SERVER_SMS_NUM", dm_server_sms_num),
    KEY("BOOT_SHORT_SERVER_ID", boot_short_server_id),
    KEY("BOOT_IS_BOOTSTRAPPED", boot_is_bootstrapped),
    KEY("BOOT_MAX_ATTEMPTS", boot_max_attempts),
    KEY("BOOT_ATTEMPT_TIMEOUT", boot_attempt_timeout),
    KEY("DM_SHORT_SERVER_ID", dm_short_server_id),
};
constexpr Key kServer[] = {
    KEY("DM_LIFETIME_LOWER_BOUND", dm_lifetime_lower_bound),
    KEY("DM_LIFETIME", dm_lifetime),
    KEY("DM_DEFAULT_MIN_PERIOD", dm_default_min_period),
    KEY("DM_DEFAULT_MAX_PERIOD", dm_default_max_period),
    KEY("DM_DISABLE_TIMEOUT", dm_disable_timeout),
    KEY("DM_NOTIFICATION_STORING", dm_notification_storing),
    KEY("DM_MAX_ATTEMPTS", dm_max_attempts),
    KEY("DM_ATTEMPT_TIMEOUT", dm_attempt_timeout),
    KEY("DM_BINDING_MODE", dm_binding_mode),
};
constexpr Key kMisc[] = {
    KEY("MISC_DEV_TYPE", misc_dev_type),
    KEY("MISC_ATCMD_SKIP_ECO", misc_atcmd_skip_eco),
    KEY("MISC_ATCMD_INSTANCE", misc_atcmd_instance),
};
constexpr Key kPower[] = {
    KEY("PW_ADVANCE_TIME", pw_advance_time),
    KEY("PW_RELEASE_TIME", pw_release_time),
};

constexpr struct Section {
    std::string_view name;
    std::span<const Key> keys;
    bool is_written;
} kSections[] = {
    {"GENERAL", kGeneral, true},      {"SECURITY_OBJECT", kSecurity, true},
    {"SERVER_OBJECT", kServer, true}, {"MISC_OBJECTS", kMisc, false},
    {"POWER", kPower, false},
};

// In the order of `Customization`.
constexpr std::string_view kOperators[] = {"VZW", "ATT", "TMO", "BRANT", "TESTFEST", "CUSTOM"};
constexpr Config kDefaults;
constexpr std::size_t kFileLimit = 2048;  // bytes: more than all keys with their longest values

template <typename Step>
void for_each_key(Step step) {
    for (const Section& section : kSections) {
        for (const Key& key : section.keys) step(key);
    }
}

const Key* find_key(std::string_view section_name, std::string_view name) {
    for (const Section& section : kSections) {
        for (const Key& key : section.keys) {
            if (section.name == section_name && key.name == name) return &key;
        }
    }
    return nullptr;
}

// What fits 32 bits is cut to the field's width; anything else changes nothing.
void store_number(Config& config, const Key& key, const char* text) {
    char* end = nullptr;
    const long long value = std::strtoll(text, &end, 10);
    if (end == text || value < INT32_MIN || value > UINT32_MAX) return;
    std::memcpy(key.place(config), &value, key.size);
}

void store_text(Config& config, const Key& key, std::string_view text) {
    std::memset(key.place(config), 0, key.size);
    text.substr(0, text.find_first_of("\r\n")).copy(key.place(config), key.size - 1);
}

bool take_line(void* config, const char* section, const char* name, const char* value) {
    const Key* key = find_key(section, name);
    if (key == nullptr) return false;
    if (key->is_text) {
        store_text(*static_cast<Config*>(config), *key, value);
    } else {
        store_number(*static_cast<Config*>(config), *key, value);
    }
    return true;
}

void customize(Config& config) {
    for (std::size_t index = 0; index < std::size(kOperators); ++index) {
        if (kOperators[index] == config.operator_name) {
            config.customization = static_cast<Customization>(index);
        }
    }
    if (config.customization == kForBrant && operator_agent() == kAgentVzw) {
        AGENT_TRACE(LOG, "Special APN Class management: class %d used(APN_CLASS overwritten)",
                    config.apn_class_brn_vzw);
        config.apn_class = config.apn_class_brn_vzw;
    }
}

// Nothing for a default or an empty text.
void write_line(ByteWriter& out, const Config& config, const Key& key) {
    char digits[11] = "";
    std::string_view value;
    if (key.is_text) {
        value = {key.text(config), strnlen(key.text(config), key.size - 1)};
        if (value.empty() || value == key.text(kDefaults)) return;
    } else {
        if (key.number(config) == key.number(kDefaults)) return;
        std::snprintf(digits, sizeof digits, "%u", key.number(config));
        value = digits;
    }
    out.text(key.name);
    out.text("=");
    out.text(value);
    out.text("\r\n");
}

}  // namespace

void brant_lwm2m_appconfig_load(Config* config, const char* path) {
    if (config == nullptr) return;
    *config = kDefaults;
    Guard guard(brant_lwm2m_common_mutex());
    const int result =
        path != nullptr ? m2mb_ini_parse_path(path, take_line, config, M2MB_INI_EXTENDED) : kFailed;
    guard.release();
    if (result < 0) {
        AGENT_TRACE(WARNING, "Can't load %s, default values will be used! (%d)",
                    path != nullptr ? path : "", result);
        return;
    }
    customize(*config);
}

int brant_lwm2m_appconfig_write(const Config* config, const char* path) {
    if (config == nullptr) return kBadArgument;
    char text[kFileLimit];
    ByteWriter out(text, sizeof text);
    for (const Section& section : kSections) {
        if (!section.is_written) continue;
        out.text("[");
        out.text(section.name);
        out.text("]\r\n");
        for (const Key& key : section.keys) write_line(out, *config, key);
    }
    return out.ok() && replace_file(path, text, out.size()) ? 0 : kBadArgument;
}

int brant_lwm2m_appconfig_remove(const char* path) {
    return path != nullptr && m2mb_fs_unlink(path) == 0 ? 0 : kFailed;
}

void brant_lwm2m_appconfig_blank(Config* config) {
    if (config == nullptr) return;
    for_each_key([&](const Key& key) { std::memset(key.place(*config), 0, key.size); });
}

void brant_lwm2m_appconfig_dump(const Config* config) {
    if (config == nullptr) return;
    for_each_key([&](const Key& key) {
        if (!key.is_text) {
            AGENT_TRACE(LOG, "Config %s=%d", key.name, key.number(*config));
        } else if (key.offset != offsetof(Config, secret)) {
            AGENT_TRACE(LOG, "Config %s=%s", key.name, key.text(*config));
        }
    });
}
