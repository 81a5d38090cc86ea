#include "m2m/lwm2m/base/factory.h"

#include <cstring>

#include "m2m/lwm2m/base/result.h"
#include "m2m/m2mb/ini/ini.h"

namespace lwm2m {

int factory_secret(const char* key, char* out, std::size_t size) {
    if (key == nullptr || out == nullptr || size == 0) return kFailed;
    struct Wanted {
        const char* key;
        char* out;
        std::size_t size;
    } wanted{key, out, size};
    const auto on_line = [](void* user_data, const char*, const char* name, const char* value) {
        const Wanted& it = *static_cast<Wanted*>(user_data);
        if (std::strcmp(name, it.key) == 0) {
            std::strcpy(it.out, std::strlen(value) < it.size ? value : "");
        }
        return true;
    };
    out[0] = '\0';
    m2mb_ini_parse_path(kFactoryFile, on_line, &wanted, M2MB_INI_EXTENDED);
    return out[0] != '\0' ? static_cast<int>(std::strlen(out)) : kFailed;
}

}  // namespace lwm2m
