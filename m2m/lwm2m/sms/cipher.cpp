#include "m2m/lwm2m/sms/cipher.h"

#include <mbedtls/base64.h>
#include <mbedtls/gcm.h>
#include <mbedtls/platform_util.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "m2m/fota/sms/sms.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/credentials/credentials.h"
#include "m2m/lwm2m/credentials/personal.h"
#include "m2m/lwm2m/credentials/wiped.h"
#include "m2m/lwm2m/services/update.h"
#include "m2m/m2mb/info/info.h"

TRACE_SOURCE("lwm2m_sms_manager", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::sms;

namespace {

constexpr std::size_t kImeiDigits = 15, kVectorSize = 12, kTagSize = 16;
constexpr std::size_t kSealedSize = kClearSize + kTagSize;
constexpr std::size_t kIdTypeAt = 33;  // in the terminal id

using Key = std::uint8_t[kCredentialBytes + 1];

bool refuse(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return false;
}

const std::uint8_t* bytes_of(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

// ---- The cipher

bool is_personalised() {
    M2MB_INFO_T* info = nullptr;
    if (m2mb_info_init(&info) != m2mb::kDone) return false;
    const char* id = nullptr;
    const bool is_so = m2mb_info_get(info, M2MB_INFO_TERMINAL_ID, &id) == m2mb::kDone &&
                       std::strlen(id) > kIdTypeAt && id[kIdTypeAt] == '1';
    m2mb_info_deinit(info);
    return is_so;
}

bool find_key(const char* caller, std::string_view imei, Key& key) {
    if (is_personalised()) {
        Wiped<Lwm2m_OeBrn_bs_T> record;
        if (oe_credentials_get_lwm2m_bs(&record.value) == m2mb::kDone) {
            return brant_lwm2m_utils_hex2bin(key, record.value.sms_psk, 2 * kCredentialBytes) == 0;
        }
        AGENT_TRACE(ERROR, "%s: oe_perso_brn_lwm2m_keys FAILED", caller);
        return false;
    }
    IdentityRecord identity{};
    imei.copy(identity.imei, kImeiDigits);
    if (take_credential(brant_lwm2m_sms_key_get(&identity, false), key, kCredentialBytes))
        return true;
    AGENT_TRACE(ERROR, "%s key allocation FAILED", caller);
    return false;
}

class Cipher {
  public:
    Cipher(std::string_view imei, std::string_view kind) : imei_(imei), header_(kTag) {
        header_ += kind;
        const std::string twice = std::string(imei) + std::string(imei);
        brant_lwm2m_utils_hex2bin(vector_, twice.c_str(), 2 * kVectorSize);
        mbedtls_gcm_init(&gcm_);
    }
    ~Cipher() { mbedtls_gcm_free(&gcm_); }

    bool set_key(const char* caller) {
        Wiped<Key> key;
        return find_key(caller, imei_, key.value) &&
               mbedtls_gcm_setkey(&gcm_, MBEDTLS_CIPHER_ID_AES, key.value, 8 * kCredentialBytes) ==
                   0;
    }
    bool seal(std::string_view clear, std::uint8_t (&sealed)[kSealedSize]) {
        return mbedtls_gcm_crypt_and_tag(
                   &gcm_, MBEDTLS_GCM_ENCRYPT, kClearSize, vector_, kVectorSize, bytes_of(header_),
                   header_.size(), bytes_of(clear), sealed, kTagSize, sealed + kClearSize) == 0;
    }
    bool open(const std::uint8_t (&sealed)[kSealedSize], char (&clear)[kClearSize + 1]) {
        return mbedtls_gcm_auth_decrypt(&gcm_, kClearSize, vector_, kVectorSize, bytes_of(header_),
                                        header_.size(), sealed + kClearSize, kTagSize, sealed,
                                        reinterpret_cast<std::uint8_t*>(clear)) == 0;
    }

  private:
    std::string_view imei_;
    std::string header_;
    std::uint8_t vector_[kVectorSize + 1];
    mbedtls_gcm_context gcm_;
};

// ---- The clear text. Its last field is the padding.

bool split(std::string_view clear, const char* kind, std::span<std::string_view> fields) {
    AGENT_TRACE(LOG, "INCOMING SMS COMPLEX %s...", kind);
    AGENT_TRACE(LOG, "DECODED SMS COMPLEX %s...", kind);
    if (std::ranges::count(clear, ',') + 1u != fields.size()) {
        AGENT_TRACE(ERROR, "NOT %s Format Message", kind);
        return false;
    }
    for (std::string_view& field : fields) {
        field = clear.substr(0, clear.find(','));
        clear.remove_prefix(std::min(field.size() + 1, clear.size()));
    }
    return true;
}

bool is_padded(std::string_view clear, const char* kind, std::string_view padding) {
    const bool is_whole = clear.size() == kClearSize;  // else a zero byte has ended it
    if (is_whole && padding.find_first_not_of('0') == padding.npos) return true;
    AGENT_TRACE(ERROR, "NOT %s Format Message%s", kind,
                is_whole          ? ": padding Error"
                : padding.empty() ? ""
                                  : ": len Error");
    return false;
}

bool accept_wake(std::string_view clear, std::string_view own_imei, std::string_view own_version) {
    std::string_view fields[3];
    if (!split(clear, "F01", fields)) return false;
    const auto [imei, version, padding] = fields;
    if (imei.size() != kImeiDigits) return refuse("F01 Message: wrong IMEI len");
    if (imei != own_imei) return refuse("F01 Message not managed: IMEI not matched");
    if (version == own_version) {
        return refuse("F01 Message not managed: SWTargetVersion NOT DIFFERENT");
    }
    return is_padded(clear, "F01", padding);
}

bool accept_update(std::string_view clear, std::string_view own_version) {
    std::string_view fields[6];
    if (!split(clear, "FA1", fields)) return false;
    if (fields[4] == own_version) {
        return refuse("FA1 message not managed: target sw_version equal to current sw_version");
    }
    if (!is_padded(clear, "FA1", fields[5])) return false;

    brant_lwm2m_utils_fota_success_remove(kAnyUpdate);
    AGENT_TRACE(LOG, "Removed FOTA_LWM2M synch files during FA1 message management");
    Wiped<sms_fota_fields> update;
    sms_fota_fields& to = update.value;
    char* const places[] = {to.server, to.user, to.password, to.path, to.version, to.unused};
    for (std::size_t at = 0; at < std::size(fields); ++at) fields[at].copy(places[at], kClearSize);
    // Before the start: the run clears the flag at its end, which may come at once.
    sms_fota_state_set(1);
    if (sms_fota_init(to) == m2mb::kDone) return true;
    sms_fota_state_set(0);
    return refuse("Start Fota Error");
}

}  // namespace

bool smsDecrypt(std::string_view imei, std::string_view version, std::string_view text,
                std::string_view kind) {
    if (imei.size() != kImeiDigits) return refuse("smsDecrypt Wrong parameters");
    if (text.size() != kCipherTextSize) return false;
    AGENT_TRACE(LOG, "Device IMEI is %.*s", int(imei.size()), imei.data());
    AGENT_TRACE(LOG, "SW VERSION is %.*s", int(version.size()), version.data());
    std::uint8_t sealed[kSealedSize];
    if (lwm2m_base64_decode(text, sealed) != kSealedSize) {
        return refuse("decodedLength != LEN_DEC_OUT");
    }
    Cipher cipher(imei, kind);
    Wiped<char[kClearSize + 1]> clear;
    if (!cipher.set_key(__func__)) return false;
    if (!cipher.open(sealed, clear.value)) return refuse("SMS DECODE Error");

    char again[kCipherTextSize + 1];
    if (!smsEncrypt(imei, {clear.value, kClearSize}, kind, again)) {
        return refuse("SMS Encryption for Check Integrity Fail");
    }
    if (text != again) return refuse("SMS Check Integrity Fail");
    AGENT_TRACE(LOG, "SMS Check Integrity PASS");

    if (kind != kWakeKind && kind != kUpdateKind) return refuse("NOT F01/FA1 Message");
    const bool is_accepted = kind == kWakeKind ? accept_wake(clear.value, imei, version)
                                               : accept_update(clear.value, version);
    if (is_accepted) AGENT_TRACE(LOG, "SMS COMPLEX CHECKED OK");
    return is_accepted;
}

bool smsEncrypt(std::string_view imei, std::string_view clear, std::string_view kind,
                char (&out)[kCipherTextSize + 1]) {
    if (imei.size() != kImeiDigits || clear.size() != kClearSize) {
        return refuse("smsEncrypt Wrong parameters");
    }
    AGENT_TRACE(LOG, "IMEI-MODULE = %.*s", int(imei.size()), imei.data());
    Cipher cipher(imei, kind);
    std::uint8_t sealed[kSealedSize];
    if (!cipher.set_key(__func__)) return false;
    if (!cipher.seal(clear, sealed)) return refuse("DECODE AES-GCM Error");
    return lwm2m_base64_encode(sealed, out) == kCipherTextSize;
}

int lwm2m_base64_encode(std::span<const std::uint8_t> bytes, std::span<char> out) {
    std::ranges::fill(out, '\0');
    std::size_t length = 0;
    const int error = mbedtls_base64_encode(reinterpret_cast<std::uint8_t*>(out.data()), out.size(),
                                            &length, bytes.data(), bytes.size());
    return error == 0 ? int(length) : kFailed;
}

int lwm2m_base64_decode(std::string_view text, std::span<std::uint8_t> out) {
    std::string digits(text);
    std::erase_if(digits,
                  [](unsigned char one) { return !std::isalnum(one) && one != '+' && one != '/'; });
    if (digits.size() % 4 == 1) digits.pop_back();  // less than a byte
    digits.append(-digits.size() % 4, '=');
    std::size_t length = 0;
    const int error =
        mbedtls_base64_decode(out.data(), out.size(), &length, bytes_of(digits), digits.size());
    return error == 0 ? int(length) : kFailed;
}
