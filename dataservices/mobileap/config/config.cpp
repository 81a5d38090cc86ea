#include "dataservices/mobileap/config/config.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "dataservices/netservice/iface/address.h"

mobap_settings mobap_config;

namespace {

constexpr char kFolder[] = "/datatx/";
constexpr char kFile[] = "/datatx/mobap_config";
constexpr std::size_t kLongestAddress = 32;

struct Key {
    const char* name;
    mobap_cfg_kind kind;
    void* value;
    const char* preset;
};
constexpr Key kKeys[] = {
    {"Tech", kMobapText, mobap_config.tech, "Lte"},
    {"Profile", kMobapNumber, &mobap_config.profile, "1"},
    {"Gateway_IP", kMobapText, mobap_config.gateway.text, "192.168.225.1"},
    {"Subnet", kMobapText, mobap_config.subnet.text, "255.255.255.0"},
    {"DHCP_Start", kMobapText, mobap_config.dhcp_start.text, "192.168.225.20"},
    {"DHCP_End", kMobapText, mobap_config.dhcp_end.text, "192.168.225.60"},
    {"DHCP_Lease", kMobapNumber, &mobap_config.lease_s, "43200"},
    {"Autoconnect", kMobapNumber, &mobap_config.autoconnect, "0"},
    {"Roaming", kMobapNumber, &mobap_config.roaming, "0"},
};

constexpr struct {
    mobap_address* address;
    const char* too_long;
} kAddresses[] = {
    {&mobap_config.gateway, " Gateway ip should not be more than 32 bytes "},
    {&mobap_config.subnet, " Subnet mask should not be more than 32 bytes "},
    {&mobap_config.dhcp_start, " DHCP starting ip should not be more than 32 bytes "},
    {&mobap_config.dhcp_end, " DHCP ending ip  should not be more than 32 bytes "},
};

// An empty one is left of a transfer that broke off, or was cleared.
bool has_settings() {
    efs_stat_buf status;
    return efs_stat(kFile, &status) == 0 && status.size != 0;
}

int write_file(bool presets) {
    char text[std::size(kKeys) * (kMobapTextSize + 16)];
    int size = 0;
    for (const Key& key : kKeys) {
        const char* value = presets ? key.preset : static_cast<const char*>(key.value);
        size += presets || key.kind == kMobapText
                    ? std::snprintf(text + size, sizeof text - size, "%s=%s\n", key.name, value)
                    : std::snprintf(text + size, sizeof text - size, "%s=%d\n", key.name,
                                    *static_cast<const int*>(key.value));
    }
    return efs_put(kFile, text, size, kEfsCreate, 0600) == 0 ? 0 : -1;
}

}  // namespace

int mobap_read_config_file() {
    mobap_cfg_list* lines = has_settings() ? mobap_cfg_read_lines(kFile) : nullptr;
    if (lines == nullptr) {
        MSG(kMsgHigh, " Unable to read config file ");
        return -1;
    }
    for (const Key& key : kKeys) mobap_cfg_get(lines, key.name, key.kind, key.value);
    mobap_cfg_free(lines);

    for (const auto& [one, too_long] : kAddresses) {
        one->family = net::kIpv4;
        if (std::strlen(one->text) > kLongestAddress) {
            MSG_TEXT(kMsgError, "%s", too_long);
            return -1;
        }
        ip_addr parsed;
        if (net::inet_pton(net::kIpv4, one->text, &parsed) == 0) one->address = parsed;
    }
    MSG(kMsgHigh, "mobap_read_config_file is successful ");
    return 0;
}

int mobap_write_config_file() { return write_file(false); }

int mobap_write_default_config() {
    efs_stat_buf status;
    if (efs_mkdir(kFolder, 0777) != 0 && efs_stat(kFolder, &status) != 0) {
        MSG_ERROR("Unable to create dir /datatx/ in Alt EFS ");
        return -1;
    }
    // A file that could not be read holds what its user wrote.
    if (has_settings() || write_file(true) != 0) {
        MSG_ERROR("Error in opening file to write default config ");
        return -1;
    }
    const int result = mobap_read_config_file();
    result == 0 ? MSG(kMsgHigh, "File read successful ") : MSG_ERROR("File read un-successful ");
    return result;
}
