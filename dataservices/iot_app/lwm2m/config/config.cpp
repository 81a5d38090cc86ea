#include "dataservices/iot_app/lwm2m/config/config.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "dataservices/iot_app/lwm2m/config/inner.h"
#include "dataservices/iot_app/lwm2m/support/support.h"

IOTAPP_LOG_SOURCE("lwm2m_config");

lwm2m_cfg_info cfg_info;

using namespace lwm2m_client;

namespace {

constexpr std::size_t kLongestValue = 63;
constexpr std::uint32_t kMostRetries = 128;
constexpr std::uint32_t kNoLimit = 0xFFFFFFFF;
constexpr std::uint8_t kDefaultRegistrationName = 4, kDefaultBootstrapName = 7;
constexpr std::uint8_t kDefaultCount = 5;  // of stored notifications, and of connections

struct Text {
    void set(std::string_view value) const {
        field[value.copy(field.data(), field.size() - 1)] = 0;
    }

    const char* key;
    std::span<char> field;
    const char* fallback;
    bool is_secret = false;
};

constexpr Text kTexts[] = {
    {"APN", cfg_info.apn, ""},
    {"IP_FAMILY", cfg_info.ip_family_text, "v4"},
    {"VERSION", cfg_info.version_text, "1.0"},
    {"BINDINGS", cfg_info.bindings, "ip_nonip"},
    {"APN_SECRET", cfg_info.apn_secret, "", true},
};

struct Flag {
    const char* key;
    bool* field;
    bool fallback;
};

constexpr Flag kFlags[] = {
    {"REG_UPDATE_ON_RECONNECT", &cfg_info.reg_update_on_reconnect, false},
    {"ROAMING_FEAT", &cfg_info.roaming_feat, true},
    {"PER_REGSTATUS_FEAT", &cfg_info.per_regstatus_feat, true},
    {"PER_BOOTSTRAP_FEAT", &cfg_info.per_bootstrap_feat, true},
    {"ENABLE_LOCATION", &cfg_info.enable_location, true},
    {"ENABLE_LOCATION_AFTER_LTE", &cfg_info.enable_location_after_lte, false},
    {"ENABLE_DTLS_CLOSE_NOTIFY", &cfg_info.enable_dtls_close_notify, false},
    {"ENABLE_PSM", &cfg_info.enable_psm, true},
    {"AWAKE_AFTER_PMIN", &cfg_info.awake_after_pmin, false},
    {"USE_10_DIGIT_MSISDN", &cfg_info.use_10_digit_msisdn, false},
};

// A field keeps as many bits of a number as it has.
struct Field {
    std::uint32_t (*get)();
    void (*set)(std::uint32_t value);
};
template <auto Member>
constexpr Field kField{[]() -> std::uint32_t { return cfg_info.*Member; },
                       [](std::uint32_t value) { cfg_info.*Member = value; }};

struct Number {
    const char* key;
    Field field;
    std::uint32_t fallback, least = 0, most = kNoLimit;
};

using Info = lwm2m_cfg_info;
constexpr Number kNumbers[] = {
    {"STARTUP_MODE", kField<&Info::startup_mode>, 0, 0, 1},
    {"CARRIER_TYPE", kField<&Info::carrier_type>, 0, 0, 1},
    {"REG_EP_NAME", kField<&Info::reg_ep_name>, kDefaultRegistrationName, 4, 10},
    {"BOOTSTRAP_EP_NAME", kField<&Info::bootstrap_ep_name>, kDefaultBootstrapName, 4, 10},
    {"RETRY_TIMEOUT", kField<&Info::retry_timeout>, 30},
    {"RETRY_EXPONENT_VAL", kField<&Info::retry_exponent_val>, 2},
    {"MAX_RETRY_TIMEOUT", kField<&Info::max_retry_timeout>, 640},
    {"MAX_NO_RETRIES", kField<&Info::max_no_retries>, 5},
    {"REG_RETRY_TIMEOUT", kField<&Info::reg_retry_timeout>, 0},
    {"REG_RETRY_EXPONENT", kField<&Info::reg_retry_exponent>, 0},
    {"REG_RETRY_MAXTIMEOUT", kField<&Info::reg_retry_maxtimeout>, 0},
    {"ACK_TIMEOUT", kField<&Info::ack_timeout>, 60},
    {"BOOT_UP_SLEEP_TIME", kField<&Info::boot_up_sleep_time>, 5, 1},
    {"MAX_BOOTSTRAP_WAIT_TIME", kField<&Info::max_bootstrap_wait_time>, 0},
    {"WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE", kField<&Info::wait_time_to_trigger_next_reg_cycle>,
     86400, 1},
    {"ROOTCA_SUPPORT_MODE", kField<&Info::lwm2m_rootca_support_mode>, 0, 0, 3},
    {"SESSION_TIMEOUT", kField<&Info::session_timeout>, 60, 60},
    {"GPS_MIN_INTERVAL", kField<&Info::gps_min_interval>, 3000},
    {"GPS_MIN_DISTANCE", kField<&Info::gps_min_distance>, 1},
    {"LIFETIME_DELTA", kField<&Info::lifetime_delta>, 5, 5, 100},
    {"PMIN_DELTA", kField<&Info::pmin_delta>, 100, 0, 100},
    {"PMAX_DELTA", kField<&Info::pmax_delta>, 10, 0, 100},
    {"TRANSPORT_GUARD", kField<&Info::transport_guard>, 30},
    {"DEFAULT_PSM_DELTA", kField<&Info::default_psm_delta>, 60},
    {"MAX_NO_OF_FACTORY_RESET_PER_HOUR_BY_SMS",
     kField<&Info::max_no_of_factory_reset_per_hour_by_sms>, 1},
    {"MAX_NO_OF_REG_UPDATE_PER_HOUR_BY_SMS", kField<&Info::max_no_of_reg_update_per_hour_by_sms>,
     1},
    {"REBOOTSTRAP_REG_FAILS_MAX_NO_ATTEMPTS", kField<&Info::rebootstrap_reg_fails_max_no_attempts>,
     0},
    {"BATTERY_LEVEL_THRESHOLD", kField<&Info::battery_level_threshold>, 20, 0, 100},
    {"NOTIFICATIONS_STORE", kField<&Info::notifications_store>, kDefaultCount, 0, 255},
    {"CONNECTION_COUNT", kField<&Info::connection_count>, kDefaultCount, 0, 255},
};

void set_defaults() {
    cfg_info = {};
    for (const Text& text : kTexts) text.set(text.fallback);
    for (const Flag& flag : kFlags) *flag.field = flag.fallback;
    for (const Number& number : kNumbers) number.field.set(number.fallback);
}

template <class Row, std::size_t Count>
const Row* find(const Row (&rows)[Count], std::string_view key) {
    const Row* row = std::ranges::find(rows, key, &Row::key);
    return row != std::end(rows) ? row : nullptr;
}

void apply(std::string_view key, std::string_view value) {
    if (const Text* text = find(kTexts, key)) {
        text->set(value);
        if (!text->is_secret)
            LWM2M_LOG(HIGH, "in config file: %s=%s", text->key, text->field.data());
    } else if (const Flag* flag = find(kFlags, key)) {
        *flag->field = read_flag(value);
        LWM2M_LOG(HIGH, "in config file: %s=%d", flag->key, *flag->field);
    } else if (const Number* number = find(kNumbers, key)) {
        const auto given = read_number(value);
        const bool is_good = given && *given >= number->least && *given <= number->most;
        number->field.set(is_good ? *given : number->fallback);
        LWM2M_LOG(HIGH, "in config file: %s=%d", number->key,
                  static_cast<int>(number->field.get()));
    }
}

void parse(std::string_view file) {
    const std::size_t open = file.find('{'), close = file.find('}');
    if (open == file.npos || close == file.npos || close <= open + 1) {
        LWM2M_LOG(ERROR, "parsing of lwm2m cfg file failed load proper cfg file \n");
        return;
    }
    std::string_view items = file.substr(open + 1, close - open - 1);
    while (!(items = skip_blanks(items)).empty()) {
        const std::size_t equals = items.find('='), end = items.find(';');
        if (end == items.npos || equals > end) {
            LWM2M_LOG(ERROR, "Can't find \";\" or \"=\" after charater[%c](%d) ", items[0],
                      items[0]);
            LWM2M_LOG(ERROR, "Parsing of LwM2M cfg file failed, reload default value!");
            set_defaults();
            return;
        }
        apply(items.substr(0, equals),
              items.substr(equals + 1, std::min(end - equals - 1, kLongestValue)));
        items.remove_prefix(end + 1);
    }
}

bool make_retry_list() {
    const std::uint32_t count = std::min(cfg_info.max_no_retries, kMostRetries);
    const std::uint64_t factor = cfg_info.retry_exponent_val, most = cfg_info.max_retry_timeout;
    std::uint64_t timeout = cfg_info.retry_timeout;
    if (count == 0 || factor == 0 || most == 0 || timeout == 0) return false;

    cfg_info.retry_list = static_cast<std::uint32_t*>(lwm2m_calloc(count, sizeof(std::uint32_t)));
    if (cfg_info.retry_list == nullptr) return false;
    cfg_info.retry_count = count;
    for (std::uint32_t& entry : std::span(cfg_info.retry_list, count)) {
        entry = std::min(timeout, most);
        timeout = entry * factor;
    }
    return true;
}

bool is_endpoint_kind(std::uint8_t kind) { return kind == 4 || (kind >= 7 && kind <= 9); }

void derive() {
    if (!is_endpoint_kind(cfg_info.reg_ep_name)) cfg_info.reg_ep_name = kDefaultRegistrationName;
    if (!is_endpoint_kind(cfg_info.bootstrap_ep_name)) {
        cfg_info.bootstrap_ep_name = kDefaultBootstrapName;
    }

    const float version = std::strtof(cfg_info.version_text, nullptr);
    cfg_info.version = version == kVersion11 ? kVersion11 : kVersion10;
    LWM2M_LOG(HIGH, "LWM2M VERSION = %f\n", cfg_info.version);
    cfg_info.ip_family = read_family(cfg_info.ip_family_text);
    LWM2M_LOG(HIGH, "IP FAMILY = %d\n", cfg_info.ip_family);

    if (cfg_info.notifications_store == 0) cfg_info.notifications_store = kDefaultCount;
    if (cfg_info.connection_count == 0) cfg_info.connection_count = kDefaultCount;

    Bindings bindings = read_bindings(cfg_info.bindings);
    if (!bindings.ip && !bindings.non_ip) {
        LWM2M_LOG(HIGH, "Default BINDINGS to IP + NON_IP (BINDINGS not configured)\n");
        bindings = {true, true};
    }
    cfg_info.ip_allowed = bindings.ip;
    cfg_info.non_ip_allowed = bindings.non_ip;
}

}  // namespace

int lwm2m_read_cfg() {
    free_retry_list();
    set_defaults();
    if (const auto file = read_text_file(kConfigFile)) {
        parse(file.get());
    } else {
        LWM2M_LOG(ERROR, " can't read config file :%s\n", kConfigFile);
    }
    const bool has_retries = make_retry_list();
    if (!has_retries)
        LWM2M_LOG(ERROR, "Generating retry counter list from the config items failed");
    derive();
    return has_retries ? 0 : -1;
}

void lwm2m_client::log_config() {
    for (const Text& text : kTexts) {
        if (!text.is_secret) LWM2M_LOG(HIGH, "config %s = %s\n", text.key, text.field.data());
    }
    for (const Flag& flag : kFlags) LWM2M_LOG(HIGH, "config %s = %d\n", flag.key, *flag.field);
    for (const Number& number : kNumbers) {
        LWM2M_LOG(HIGH, "config %s = %u\n", number.key, number.field.get());
    }
}

void lwm2m_client::free_retry_list() {
    lwm2m_free(cfg_info.retry_list);
    cfg_info.retry_list = nullptr;
    cfg_info.retry_count = 0;
}
