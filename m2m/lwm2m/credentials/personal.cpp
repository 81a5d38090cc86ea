#include "m2m/lwm2m/credentials/personal.h"

#include <cstring>
#include <string_view>

#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/ini/ini.h"
#include "m2m/m2mb/result/result.h"
#include "m2m/m2mb/secure_ms/sealed_file.h"

TRACE_SOURCE("oe_credentials", TC_LWM2M);

namespace {

using Record = Lwm2m_OeBrn_bs_T;

constexpr char kFile[] = "/SDA/oe_perso_data.ini";
constexpr std::uint32_t kLongestFile = 1024;
constexpr std::string_view kSection = "oe_brn_lwm2m_bs";
constexpr std::size_t kValueSize = sizeof Record::dtls_psk;

constexpr struct {
    std::string_view key;
    char (Record::*field)[kValueSize];
} kKeys[] = {
    {"dtls_identity", &Record::dtls_identity},
    {"dtls_psk", &Record::dtls_psk},
    {"sms_psk", &Record::sms_psk},
};

bool take_line(void* record, const char* section, const char* key, const char* value) {
    if (section != kSection || std::strlen(value) != kValueSize - 1) return true;
    for (const auto& row : kKeys) {
        if (row.key == key) std::strcpy(static_cast<Record*>(record)->*row.field, value);
    }
    return true;
}

}  // namespace

int oe_credentials_get_lwm2m_bs(Record* out) {
    if (out == nullptr) {
        AGENT_TRACE(ERROR, "Wrong parameter. Status (%d)", m2mb::kFailed);
        return m2mb::kFailed;
    }
    *out = {};
    const m2mb::SealedFile file = m2mb::read_sealed_file(kFile, m2mb::kSealKeyItem, kLongestFile);
    if (file.error != m2mb::SealedFile::kSound) {
        AGENT_TRACE(ERROR, "file decrypt FAILED. Status (%d)", file.error);
        return m2mb::kFailed;
    }
    m2mb_ini_parse_fd({reinterpret_cast<const char*>(file.payload.data()), file.payload.size()},
                      take_line, out);
    for (const auto& row : kKeys) {
        if ((out->*row.field)[0] != '\0') continue;
        *out = {};
        AGENT_TRACE(ERROR, "Wrong section. Status (%d)", m2mb::kFailed);
        return m2mb::kFailed;
    }
    return m2mb::kDone;
}
