// Power saving's files: lines of KEY=VALUE. Blanks belong to both, each is cut to 127 characters,
// and of a key that stands twice the last counts.
//
// Beside it lie os.h, the view of the kernel, log.h, and cfg_list.h.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/psm/support/cfg_list.h"

struct cfg_pair {
    char key[128];
    char value[128];
};

enum psm_cfg_kind : int {
    kPsmCfgInteger = 0,  // 32 bits: the digits that the value begins with, after blanks and a sign
    kPsmCfgText = 1,     // 128 bytes
};

cfg_list* psm_cfg_read_file(const char* path);  // null: it cannot be opened, or there is no memory
// False, and `out` stays as it is, when there is no such key or no list.
bool psm_cfg_get_value(cfg_list* list, const char* key, psm_cfg_kind kind, void* out);
void psm_cfg_free(cfg_list* list);

namespace psm {

class Settings {
  public:
    explicit Settings(const char* path) : list_(psm_cfg_read_file(path)) {}
    Settings(const Settings&) = delete;
    Settings& operator=(const Settings&) = delete;
    ~Settings() { psm_cfg_free(list_); }

    bool exists() const { return list_ != nullptr; }
    std::int32_t number(const char* key, std::int32_t otherwise) const {
        psm_cfg_get_value(list_, key, kPsmCfgInteger, &otherwise);
        return otherwise;
    }

  private:
    cfg_list* list_;
};

}  // namespace psm
