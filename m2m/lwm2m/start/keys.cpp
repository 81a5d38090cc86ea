// What is fixed for an operator comes from the factory file. Where a text of it is missing the key
// stays empty, and no secured session is tried with that.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/factory.h"
#include "m2m/lwm2m/core/persistence.h"
#include "m2m/lwm2m/credentials/credentials.h"
#include "m2m/lwm2m/credentials/personal.h"
#include "m2m/lwm2m/credentials/wiped.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/start/task.h"

TRACE_SOURCE("lwm2m_client", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr struct Model {
    std::string_view name;
    const char *identity, *key;  // in the factory file
} kAttModels[] = {
    {"NX510C1-NA", "ATT_IDENTITY_0", "ATT_PSK_0"},
    {"NX510C1-WW", "ATT_IDENTITY_1", "ATT_PSK_1"},
    {"NQ620C1-NA", "ATT_IDENTITY_2", "ATT_PSK_2"},
};

template <std::size_t kSize>
void set(char (&field)[kSize], std::string_view text) {
    field[text.copy(field, kSize - 1)] = '\0';
}

template <std::size_t kSize>
bool from_factory(const char* key, char (&out)[kSize]) {
    if (factory_secret(key, out, kSize) >= 0) return true;
    AGENT_TRACE(ERROR, "%s is not in the factory file", key);
    return false;
}

// The key is the digest of the three texts, one behind the other.
void digest(char (&key)[kPskSize], const char* first, const char* second = "",
            const char* third = "") {
    Wiped<char[128]> text;
    std::snprintf(text.value, sizeof text.value, "%s%s%s", first, second, third);
    if (brant_lwm2m_utils_sha256_hex(text.value, key, sizeof key) != 0) key[0] = '\0';
}

void save_diagnostics_key(const char* imei) {
    Wiped<char[kPskSize]> suffix, key;
    if (from_factory("VZW_DIAG_SUFFIX", suffix.value)) digest(key.value, imei, suffix.value);
    savePskForDiagSrvVzw(key.value, imei);
}

void for_vzw(const Config& config, PskInfo& out) {
    char imei[16] = "", msisdn[50] = "";
    brant_lwm2m_utils_get_imei(imei, sizeof imei);
    const BootstrapDetails& found = bootstrapDet[peek_agent_id()];
    Wiped<char[kPskSize]> fixed;
    if (!config.use_factory_bs) {
        AGENT_TRACE(LOG, "VZW module to be bootstrapped");
        brant_lwm2m_utils_get_msisdn(msisdn, sizeof msisdn, true);
        std::snprintf(out.identity, sizeof out.identity, "urn:imei-msisdn:%s-%s", imei, msisdn);
        if (from_factory("VZW_BOOTSTRAP_TEXT", fixed.value)) digest(out.key, fixed.value);
    } else {
        AGENT_TRACE(LOG, "VZW module already Factory BStrapped");
        if (found.has_key) {
            set(out.key, found.key);
        } else if (from_factory("VZW_PSK_PREFIX", fixed.value)) {
            digest(out.key, fixed.value, imei, config.boot_short_server_id);
        }
    }
    AGENT_TRACE(DEBUG, "bootstrapDet.pskFound is (%d)", found.has_key);
    savePskForVerizon(out.key);  // a stored one, too: the account is given what is saved here
    save_diagnostics_key(imei);
}

void for_att(const Config& config, PskInfo& out) {
    char name[255] = "";
    brant_lwm2m_utils_get_model(name, sizeof name);
    const Model* model = std::ranges::find(kAttModels, std::string_view(name), &Model::name);
    if (model != std::end(kAttModels)) {
        if (from_factory(model->identity, out.identity)) from_factory(model->key, out.key);
        return;
    }
    AGENT_TRACE(WARNING, "PSK_Unknown Model");
    if (config.identity[0] != '\0') set(out.identity, config.identity);
    constexpr std::uint32_t kRetryMs = 10'000;  // the SIM may be late, or wait for its PIN
    while (brant_lwm2m_utils_get_imsi(out.key, sizeof out.key) != 0 && !config.ep_id_value &&
           getTaskLwm2mRequiredAction(nullptr) != kTerminate) {
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kRetryMs));
    }
    if (out.key[0] == '\0') set(out.key, config.secret);
}

void for_brant(PskInfo& out) {
    out = {};
    std::uint8_t id_type = 0;
    if (brant_lwm2m_utils_get_tid_type(&id_type) != 0 || id_type == 0) {
        take_credential(brant_lwm2m_factory_identity_get(), out.identity, kCredentialTextSize);
        take_credential(brant_lwm2m_factory_key_get(), out.key, kCredentialTextSize);
        return;
    }
    Wiped<Lwm2m_OeBrn_bs_T> record;
    if (oe_credentials_get_lwm2m_bs(&record.value) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "brant_get_psk_info: oe_perso_brn_lwm2m_keys FAILED");
    }
    set(out.identity, record.value.dtls_identity);
    set(out.key, record.value.dtls_psk);
}

void for_others(const Config& config, PskInfo& out) {
    const bool is_configured = config.customization != kForTmo;
    if (is_configured && config.identity[0] != '\0') set(out.identity, config.identity);
    if (is_configured) set(out.key, config.secret);
    if (out.key[0] == '\0') from_factory("DEFAULT_PSK", out.key);
}

}  // namespace

void brant_get_psk_info(const char* default_identity, PskInfo* out) {
    const Config& config = *brant_lwm2m_appconfig_get_config();
    *out = {};
    set(out->identity, default_identity);
    switch (config.customization) {
        case kForVzw:
            for_vzw(config, *out);
            break;
        case kForAtt:
            for_att(config, *out);
            break;
        case kForBrant:
            for_brant(*out);
            break;
        default:
            for_others(config, *out);
    }
    if (config.ep_id_name && config.identity[0] != '\0') set(out->identity, config.identity);
    if (config.ep_id_value && config.secret[0] != '\0') {
        set(out->key, config.secret);
        if (config.customization == kForVzw && !bootstrapDet[peek_agent_id()].has_key) {
            savePskForVerizon(out->key);  // but a bootstrap server's stays
        }
    }
}
