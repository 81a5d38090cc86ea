// The modules that start with the system.
#include <cstdio>
#include <cstring>

#include "core/kernel/memory/memory.h"
#include "core/kernel/module/module.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/iot_app.h"
#include "dataservices/iot_app/log/log.h"
#include "platform/log/log.h"

IOTAPP_LOG_SOURCE("iotapp_dam_app_load");

namespace {

constexpr char kListPath[] = "/datatx/oem_app_path.ini";
constexpr std::uint32_t kListSize = 2048;
constexpr std::uint32_t kSlots = 10;
constexpr std::uint32_t kFieldSize = 136;  // of a name and of a path

modules::Instance slots[kSlots];
modules::Instance boot_module;

bool is_readable(const char* path) {
    const int file = efs_open(path, kEfsRead);
    if (file < 0) return false;
    efs_close(file);
    return true;
}

bool map_into_space(const modules::Instance& module) {
    const std::uint32_t physical =
        kron_lookup_physaddr(reinterpret_cast<const void*>(module.memory));
    return kron_mapping_create_in_space(module.memory, physical, module.memory_size, kCacheNormal,
                                        kPermitAll, module.space) == 0;
}

bool map_for_kernel(const modules::Instance& module) {
    const std::uint32_t physical =
        kron_lookup_physaddr(reinterpret_cast<const void*>(module.memory));
    return kron_mapping_create(module.memory, physical, module.memory_size, kCacheNormal,
                               kPermitAll) == 0;
}

// From the loaded image to a running module.
bool bring_up(modules::Instance& module, const char* name, const char* path, std::uint32_t index) {
    if (kron_module_is_elf(path, true) == 0 && kron_module_auth_image(module) != 0) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s file Integrity failed  at index %u\n",
                   name, index);
        return false;
    }
    if (kron_module_space_setup(module) != 0) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s failed setup mmu and index %u\n", name,
                   index);
        return false;
    }
    if (!map_into_space(module)) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s failed create asid and index %u\n", name,
                   index);
        return false;
    }
    if (!map_for_kernel(module)) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s failed mapping create and index %u\n",
                   name, index);
        return false;
    }
    if (modules::start(module) != kernel::kSuccess) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s failed module start and index %u\n", name,
                   index);
        return false;
    }
    return true;
}

// True when it runs in the slot. Else the slot is free for the next one.
bool load(const char* name, std::uint32_t index) {
    IOTAPP_LOG(ERROR, "oem_app_load : Module name %s\n", name);
    char path[kFieldSize];
    std::snprintf(path, sizeof path, "/datatx/%.127s", name);
    IOTAPP_LOG(ERROR, "oem_app_load : Module path %s\n", path);
    // A longer name would be another file's once it is cut.
    if (std::strlen(name) >= kFieldSize || !is_readable(path)) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s failed to open file\n", name);
        log_line("module file %s: not found, or it cannot be read", path);
        return false;
    }
    modules::Instance& module = slots[index];
    if (modules::load(module, name, path) != kernel::kSuccess) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name %s failed file load and index %u\n", name,
                   index);
        return false;
    }
    if (bring_up(module, name, path, index)) return true;
    modules::unload(module);
    return false;
}

}  // namespace

int oem_app_load() {
    const int file = efs_open(kListPath, kEfsRead);
    if (file < 0) return 0;
    char list[kListSize + 2] = {};
    const int size = efs_read(file, list, kListSize);
    efs_close(file);
    if (size < 0) return 0;
    list[size] = ';';

    IOTAPP_LOG(ERROR, "oem_app_load : Module name list %s\n", list);
    char* end = std::strchr(list, ';');
    if (end == nullptr) {
        IOTAPP_LOG(ERROR, "oem_app_load : Module name list %s\n", list);
        return 0;
    }
    std::uint32_t index = 0;
    for (const char* name = list; end != nullptr && index < kSlots;) {
        *end = '\0';
        const char* const following = end + 1;
        end = std::strchr(end + 1, ';');
        if (load(name, index)) ++index;
        name = following;
    }
    IOTAPP_LOG(LOW, "oem_app_load : Done !!!\n");
    return 0;
}

int boot_module_load() {
    constexpr char kPath[] = "/core/boot.bin";
    if (!is_readable(kPath)) return static_cast<int>(kernel::kBadObject);  // most have none
    const kernel::Status loaded = modules::load(boot_module, "boot", kPath);
    if (loaded != kernel::kSuccess) return static_cast<int>(loaded);
    const int mapped = kron_module_map_memory(boot_module);
    return mapped != 0 ? mapped : static_cast<int>(modules::start(boot_module));
}
