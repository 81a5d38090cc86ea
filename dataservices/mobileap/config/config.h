// The access point's settings, and their file /datatx/mobap_config: one line "Key=value" each. For
// the manager's task. The calls answer 0 or -1.
#pragma once

#include <cstdint>

#include "dataservices/mobileap/config/ordered_list.h"
#include "dataservices/netservice/port/addresses.h"

inline constexpr std::size_t kMobapTextSize = 128;  // with the final zero; longer ones are cut

struct mobap_address {
    char text[kMobapTextSize];
    std::uint16_t family;
    ip_addr address;  // as it was when the text is none
};

struct mobap_settings {
    char tech[kMobapTextSize];  // "auto", "umts", "lte" or "cdma", in any case
    std::int32_t profile;       // above 1000: a 3GPP2 profile, plus 1000
    mobap_address gateway, subnet, dhcp_start, dhcp_end;
    std::int32_t lease_s, autoconnect, roaming;
};
extern mobap_settings mobap_config;

// What the file lacks keeps its value; of two lines with one key the later counts. An empty file
// counts as missing.
int mobap_read_config_file();
int mobap_write_config_file();     // replaces it in one step
int mobap_write_default_config();  // and reads it; -1 when there is a file, which stays as it is

// ---- The lines of a file, by their keys

using mobap_cfg_list = ds_ordered_list;

enum mobap_cfg_kind { kMobapNumber = 0, kMobapText = 1 };  // a std::int32_t, or a text

mobap_cfg_list* mobap_cfg_read_lines(const char* path);  // null when it cannot be read
int mobap_cfg_get(mobap_cfg_list* list, const char* key, mobap_cfg_kind kind,
                  void* out);  // 1 when it is there, else 0
int mobap_cfg_set(mobap_cfg_list* list, const char* key, mobap_cfg_kind kind, const void* value);
void mobap_cfg_free(mobap_cfg_list* list);
