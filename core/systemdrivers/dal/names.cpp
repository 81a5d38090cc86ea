#include <cstring>

#include "core/systemdrivers/dal/dal.h"

const DalStringDevice* dal_find_name(const DalStringDevice* devices, std::uint32_t count,
                                     const char* name) {
    if (devices == nullptr || name == nullptr) return nullptr;
    const auto same = [name](const DalStringDevice& device) {
        return std::strcmp(device.name, name) == 0;
    };

    const std::uint32_t hash = dal_name_hash(name);
    for (std::uint32_t i = 0; i < count; ++i) {
        const DalStringDevice& first = devices[i];
        if (first.hash != hash) continue;
        if (first.same_hash_count == 0) return same(first) ? &first : nullptr;
        for (std::uint32_t j = 0; j < first.same_hash_count; ++j) {
            const std::uint32_t index = first.same_hash[j];
            if (index < count && same(devices[index])) return &devices[index];
        }
        return nullptr;
    }
    return nullptr;
}
