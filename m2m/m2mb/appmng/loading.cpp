#include "m2m/m2mb/appmng/loading.h"

#include <cstdio>
#include <utility>

#include "core/kernel/memory/memory.h"
#include "core/kernel/module/module.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_appMng", TC_GENERIC);

namespace {

struct Wording {
    const char* prefix;
    const char* module_name;
    std::uint32_t pause_ms;  // before the start
    bool is_listed;
};
constexpr Wording kAppField = {"Appfield", "appfield_module", 0, true};
constexpr Wording kSpecified = {"Specified app", "Specified_app", 1000, false};

// Sets up its memory protection and maps its memory there and for the firmware.
bool map(const Wording& wording, const char* name, modules::Instance& module) {
    constexpr std::uint32_t kPageSize = 4096;
    if (const int error = kron_module_space_setup(module)) {
        TRACE(ERROR, "%s: file %s NOT MAPPED! invalid MMU setup erro %d ", wording.prefix, name,
              error);
        return false;
    }
    const std::uint32_t size = (module.memory_size + kPageSize - 1) / kPageSize * kPageSize;
    const std::uint32_t physical =
        kron_lookup_physaddr(reinterpret_cast<const void*>(module.memory));
    if (kron_mapping_create_in_space(module.memory, physical, size, kCacheNormal, kPermitAll,
                                     module.space) != kKronOk) {
        TRACE(ERROR, "%s: app %s NOT MAPPED!, invalid ASID %d ", wording.prefix, name,
              int(module.space));
        return false;
    }
    TRACE(DEBUG, "app_mng_start kron_mapping  module_phys_base: %d size: %d", int(physical),
          int(size));
    if (const int error =
            kron_mapping_create(module.memory, physical, size, kCacheNormal, kPermitAll)) {
        TRACE(ERROR, "%s: app %s NOT STARTED! virtual mapping error: %d ", wording.prefix, name,
              error);
        return false;
    }
    return true;
}

// Before the start: the module may ask for it at once.
void keep_address(const char* name, const modules::Instance& module) {
    ini_app_change(name, [&](M2MB_APP_INI_ENTRY_T& entry) {
        return std::exchange(entry.address, module.memory) != module.memory;
    });
}

bool bring_up(const Wording& wording, const char* name, const char* path,
              modules::Instance& module) {
    if (const kernel::Status error = modules::load(module, wording.module_name, path)) {
        TRACE(ERROR, "%s: file %s NOT LOADED! error %d ", wording.prefix, name, int(error));
        return false;
    }
    if (!map(wording, name, module)) return false;
    if (wording.is_listed) keep_address(name, module);
    if (wording.pause_ms != 0) m2mb_os_taskSleep(m2mb_os_ms2ticks(wording.pause_ms));
    if (const kernel::Status error = modules::start(module)) {
        TRACE(ERROR, "%s: app %s NOT STARTED! error: %d ", wording.prefix, name, int(error));
        return false;
    }
    TRACE(LOG, "%s: app %s STARTED ", wording.prefix, name);
    return true;
}

modules::Instance* load(const Wording& wording, const char* name, const char* path) {
    auto module = m2mb::make<modules::Instance>();
    if (module == nullptr) return nullptr;
    if (bring_up(wording, name, path, *module)) return module.release();
    modules::unload(*module);
    return nullptr;
}

}  // namespace

std::uint32_t app_mng_start(const char* name, modules::Instance** module) {
    if (*module != nullptr) {
        const kernel::Status error = modules::start(**module);
        if (error == kernel::kSuccess) {
            TRACE(LOG, "Appfield:pDamsInstance != NULL app %s STARTED ", name);
            return M2MB_APPMNG_SUCCESS;
        }
        TRACE(ERROR, "Appfield:pDamsInstance != NULL app %s NOT STARTED! error: %d ", name,
              int(error));
        return M2MB_APPMNG_ERROR;
    }
    char path[sizeof kAppFolder + kAppNameSize];
    std::snprintf(path, sizeof path, "%s%s", kAppFolder, name);
    *module = load(kAppField, name, path);
    return *module != nullptr ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
}

std::uint32_t app_mng_stop(const char* name, modules::Instance* module) {
    TRACE(LOG, "app_mng_stop binaryString:%s ", name);
    if (module == nullptr) {
        TRACE(ERROR, "app_mng_stop ERROR module NULL");
        return M2MB_APPMNG_ERROR;
    }
    if (modules::stop(*module) != kernel::kSuccess) {
        TRACE(ERROR, "app_mng_stop ERROR module stop");
        return M2MB_APPMNG_ERROR;
    }
    TRACE(LOG, "app_mng_stop end >>> ok");
    return M2MB_APPMNG_SUCCESS;
}

void app_mng_unload(modules::Instance* module) {
    if (module == nullptr || modules::unload(*module) != kernel::kSuccess) return;
    m2mb_os_free(module);
}

std::uint32_t _m2mb_appMng_loadSpecified(const char* path) {
    M2MB_FS_STAT_T status;
    if (path == nullptr || m2mb_fs_stat(path, &status) != 0) {
        TRACE(LOG, "Specified app: file %s not FOUND! ", path != nullptr ? path : "");
        return M2MB_APPMNG_NO_IMAGE;
    }
    // It runs until the system ends.
    return load(kSpecified, path, path) != nullptr ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
}
