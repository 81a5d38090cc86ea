#include "m2m/m2mb/appmng/appmng.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "m2m/m2mb/appmng/arguments.h"
#include "m2m/m2mb/appmng/image_check.h"
#include "m2m/m2mb/appmng/loading.h"
#include "m2m/m2mb/appmng/manager.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/log/log.h"

TRACE_SOURCE("m2mb_appMng", TC_GENERIC);

namespace {

using appmng::state;
using Application = M2MB_APPMNG_HANDLE_T;
using Entry = M2MB_APP_INI_ENTRY_T;

// ---- The list, with the mutex held

Application* at(int index) {
    return static_cast<Application*>(m2mb_GetHandleFromList(state.applications, index));
}

Application* find(const char* name) {
    for (int i = 0; Application* application = at(i); ++i) {
        if (std::strcmp(application->name, name) == 0) return application;
    }
    return nullptr;
}

bool add(const Entry& entry) {
    auto application = m2mb::make<Application>();
    if (application == nullptr) return false;
    application->tag = kAppTag;
    std::strcpy(application->name, entry.name);
    application->delay = entry.delay;
    application->run = entry.run;
    application->longest_argument = kAppArgumentsSize - 1;
    if (m2mb_AddHandleIntoList(&state.applications, nullptr, application.get()) != 1) return false;
    application.release();
    return true;
}

// For every listed application that has no handle yet.
bool add_listed() {
    for (int i = 0; const void* item = m2mb_GetItemFromList(ini_app_get_list(), i); ++i) {
        const Entry entry = *static_cast<const Entry*>(item);
        if (find(entry.name) == nullptr && !add(entry)) return false;
    }
    return true;
}

// Its module neither runs, nor does the manager work on it.
bool is_idle(const Application& application) {
    return appmng::state_of(application) != M2MB_APPMNG_STARTED && !application.is_changing;
}

void remove(Application* application) {
    appmng::delete_timer(application->timer);
    if (is_idle(*application)) app_mng_unload(application->module);
    m2mb_DeleteHandleFromList(state.applications,
                              m2mb_getIndexHandleList(state.applications, application));
    m2mb_DestroyEmptyList(&state.applications);
}

// Somebody may have taken it from the file already, or deleted that.
bool unlist(const Application& application) {
    if (ini_app_del(application.name) == 1) return true;
    ini_app_load();
    Entry entry;
    return ini_app_get(application.name, &entry) != 1;
}

// ---- Starting

bool fits_mode(std::uint32_t run_mode, std::uint32_t delay) {
    constexpr std::uint32_t kLeast = 10;
    constexpr std::uint32_t kMost = 60;
    switch (run_mode) {
        case M2MB_APP_RUN_NONE:
            return true;
        case M2MB_APP_RUN_AT_ONCE:
            return delay <= kMost;
        case M2MB_APP_RUN_DELAYED:
            return delay >= kLeast && delay <= kMost;
        default:
            return false;
    }
}

M2MB_APPMNG_RESULT start_by_mode(std::uint32_t run_mode, std::uint32_t delay) {
    if (const auto failed = appmng::start_manager()) return failed;
    if (run_mode == M2MB_APP_RUN_DELAYED) return appmng::start_all_after(delay);
    TRACE(LOG, "m2m_run == 1");
    return appmng::post(appmng::START_ALL_APP, nullptr);
}

// The image is sound, and its safety copy is as the switch wants it.
bool check_image(const Application& application) {
    const int index = m2mb_getIndexHandleList(state.applications, &application);
    AppImage image;
    if (const std::uint32_t wrong = check_crc_single_app(application.name, &image)) {
        log_line("module file %s: %s", image.path,
                 wrong == M2MB_APPMNG_NO_IMAGE ? "not found" : "not a module's image, or damaged");
        verifyAndRestoreBackupApp(image, index);
        return false;
    }
    verifyAndStoreBackupApp(image, index);
    return true;
}

// ---- Items

template <typename Edit>
M2MB_APPMNG_RESULT save(const Application& application, Edit edit) {
    return ini_app_change(application.name, edit) == 1 ? M2MB_APPMNG_SUCCESS
                                                       : M2MB_APPMNG_NOT_SAVED;
}

M2MB_APPMNG_RESULT set_argument_item(const Application& application, const char* text,
                                     std::uint32_t index) {
    if (text == nullptr) return M2MB_APPMNG_NULL_ARGUMENT;
    const std::string_view argument(text, strnlen(text, kAppArgumentsSize));
    if (argument.size() > application.longest_argument) return M2MB_APPMNG_INVALID;
    bool fits = true;
    const M2MB_APPMNG_RESULT saved = save(application, [&](Entry& entry) {
        fits = set_argument(entry.arguments, index, argument) &&
               ini_app_are_arguments(entry.arguments);
        return fits;
    });
    return fits ? saved : M2MB_APPMNG_INVALID;
}

M2MB_APPMNG_RESULT give(void* out, std::uint32_t number) {
    std::memcpy(out, &number, sizeof number);
    return M2MB_APPMNG_SUCCESS;
}

M2MB_APPMNG_RESULT give(void* out, std::string_view text) {
    auto* end = std::ranges::copy(text, static_cast<char*>(out)).out;
    *end = '\0';
    return M2MB_APPMNG_SUCCESS;
}

}  // namespace

std::uint32_t m2mb_appMng_init() {
    const ::Lock lock(state.mutex);
    if (state.applications != nullptr || appmng::is_manager_running()) return M2MB_APPMNG_ERROR;
    M2MB_FS_STAT_T status;
    if (m2mb_fs_stat("/mod/appcfg.ini", &status) != 0) return M2MB_APPMNG_NO_FILE;
    if (ini_app_load() != 1) return M2MB_APPMNG_NO_APPLICATIONS;
    const std::uint32_t run_mode = ini_app_get_run_mode();
    const std::uint32_t delay = ini_app_get_delay_mode();
    if (!fits_mode(run_mode, delay)) return M2MB_APPMNG_BAD_MODE;
    if (m2mb_GetCountList(ini_app_get_list()) == 0) return M2MB_APPMNG_NO_APPLICATIONS;
    std::uint32_t result = M2MB_APPMNG_NO_MEMORY;
    if (add_listed()) {
        if (run_mode == M2MB_APP_RUN_NONE) {
            TRACE(LOG, "m2mb_appMng_init m2m_total_run = 0");
            return M2MB_APPMNG_SUCCESS;
        }
        result = start_by_mode(run_mode, delay);
        if (result == M2MB_APPMNG_SUCCESS) return result;
        appmng::kill_apps_task();
    }
    m2mb_DestroyList(&state.applications);
    return result;
}

std::uint32_t m2mb_appMng_deinit() {
    M2MB_LIST_T* applications;
    {
        const ::Lock lock(state.mutex);
        if (state.applications == nullptr) return M2MB_APPMNG_NO_APPLICATIONS;
    }
    appmng::kill_apps_task();
    {
        const ::Lock lock(state.mutex);
        applications = std::exchange(state.applications, nullptr);
    }
    for (int i = 0; i < m2mb_GetCountList(applications); ++i) {
        auto* application = static_cast<Application*>(m2mb_GetItemFromList(applications, i));
        appmng::delete_timer(application->timer);
        app_mng_unload(application->module);
    }
    m2mb_DestroyList(&applications);
    ini_app_unload();
    return M2MB_APPMNG_SUCCESS;
}

std::uint32_t m2mb_appMng_start(M2MB_APPMNG_HANDLE_T* application) {
    {
        const ::Lock lock(state.mutex);
        if (const auto wrong = appmng::check(application)) return wrong;
        if (!appmng::is_manager_running()) {
            TRACE(ERROR, "select_start_app_on_delay delay_period appHandle_Q = M2MB_OS_Q_INVALID");
            return M2MB_APPMNG_ERROR;
        }
        if (!check_image(*application)) return M2MB_APPMNG_BAD_IMAGE;
        application->is_to_start = true;
        if (application->delay != 0) {
            return appmng::start_delay(*application) ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
        }
        TRACE(DEBUG, "app_tostart->delay == 0");
    }
    return appmng::post(appmng::APP_LOAD, application);
}

std::uint32_t m2mb_appMng_stop(M2MB_APPMNG_HANDLE_T* application) {
    {
        const ::Lock lock(state.mutex);
        if (const auto wrong = appmng::check(application)) return wrong;
        if (!appmng::is_manager_running()) return M2MB_APPMNG_ERROR;
        // An application that runs may have been started once more, after a delay.
        appmng::delete_timer(application->timer);
        application->is_to_start = false;
        if (is_idle(*application)) {
            TRACE(LOG, "appMngThread APP_UNLOAD pAppMngHandle is_running FALSE");
            return M2MB_APPMNG_NOT_RUNNING;
        }
    }
    return appmng::post(appmng::APP_UNLOAD, application);
}

bool m2mb_appMng_isLate(M2MB_APPMNG_HANDLE_T* application) {
    const ::Lock lock(state.mutex);
    return appmng::check(application) == M2MB_APPMNG_SUCCESS && application->module != nullptr &&
           modules::is_late(*application->module);
}

int m2mb_appMng_add(const char* name) {
    const ::Lock lock(state.mutex);
    Entry entry;
    ini_app_load();
    if (ini_app_get(name, &entry) == 1) return 1;
    if (ini_app_add(name) != 1 || ini_app_get(name, &entry) != 1) {
        TRACE(ERROR, "m2mb_appMng_add ini_app_add %s ERROR", name != nullptr ? name : "");
        return -1;
    }
    TRACE(LOG, "m2mb_appMng_add ini_app_add %s OK", name);
    return find(name) != nullptr || add(entry) ? 1 : -1;
}

std::uint32_t m2mb_appMng_del(M2MB_APPMNG_HANDLE_T* application) {
    const ::Lock lock(state.mutex);
    if (const auto wrong = appmng::check(application)) return wrong;
    if (!unlist(*application)) return M2MB_APPMNG_ERROR;
    remove(application);
    return M2MB_APPMNG_SUCCESS;
}

int m2mb_appMg_update() {
    const ::Lock lock(state.mutex);
    for (int i = m2mb_GetCountHandleList(state.applications) - 1; i >= 0; --i) {
        Application* application = at(i);
        if (ini_app_has_image(application->name)) continue;
        if (!unlist(*application)) return -3;
        remove(application);
    }
    if (ini_app_get_list() == nullptr) ini_app_load();
    return add_listed() ? 0 : -5;
}

std::uint8_t m2mb_appMng_getCount() {
    return static_cast<std::uint8_t>(std::min(m2mb_GetCountHandleList(state.applications), 255));
}

M2MB_APPMNG_HANDLE_T* m2mb_appMng_getHandle(int index) { return at(index); }

M2MB_APPMNG_HANDLE_T* m2mb_appMng_getHandleByName(const char* name) {
    const ::Lock lock(state.mutex);
    return name != nullptr ? find(name) : nullptr;
}

std::uint32_t m2mb_appMng_setItem(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                                  std::uint32_t value, std::uint32_t index) {
    const ::Lock lock(state.mutex);
    if (const auto wrong = appmng::check(application)) return wrong;
    if (Entry listed; ini_app_get(application->name, &listed) != 1) return M2MB_APPMNG_NOT_SAVED;
    switch (selector) {
        case M2MB_APPMNG_ARGUMENT:
            return set_argument_item(*application, reinterpret_cast<const char*>(value), index);
        case M2MB_APPMNG_ARGUMENT_LENGTH:
            application->longest_argument = value;
            return M2MB_APPMNG_SUCCESS;
        case M2MB_APPMNG_DELAY:
            application->delay = value;
            return M2MB_APPMNG_SUCCESS;
        case M2MB_APPMNG_SAVED_DELAY:
            return save(*application, [=](Entry& entry) {
                entry.delay = value;
                return true;
            });
        case M2MB_APPMNG_RUN:
            application->run = value;
            return M2MB_APPMNG_SUCCESS;
        case M2MB_APPMNG_SAVED_RUN:
            return save(*application, [=](Entry& entry) {
                entry.run = value;
                return true;
            });
        default:
            return M2MB_APPMNG_NO_SELECTOR;
    }
}

std::uint32_t m2mb_appMng_getItem(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                                  void* out, std::uint32_t index) {
    if (out == nullptr) return M2MB_APPMNG_NULL_ARGUMENT;
    const ::Lock lock(state.mutex);
    if (const auto wrong = appmng::check(application)) return wrong;
    Entry entry{};
    ini_app_get(application->name, &entry);
    const std::string_view name = application->name;
    const std::uint32_t arguments = argument_count(entry.arguments);
    const bool is_argument = index >= 1 && index <= arguments;
    switch (selector) {
        case M2MB_APPMNG_NAME_LENGTH:
            return give(out, name.size());
        case M2MB_APPMNG_NAME:
            return give(out, name);
        case M2MB_APPMNG_ADDRESS:
            return give(out, entry.address);
        case M2MB_APPMNG_ARGUMENT_COUNT:
            return arguments != 0 ? give(out, arguments) : M2MB_APPMNG_NO_ARGUMENTS;
        case M2MB_APPMNG_ARGUMENT:
            return is_argument ? give(out, argument_at(entry.arguments, index))
                               : M2MB_APPMNG_NO_ARGUMENTS;
        case M2MB_APPMNG_ARGUMENT_LENGTH:
            return is_argument ? give(out, argument_at(entry.arguments, index).size())
                               : M2MB_APPMNG_NO_ARGUMENTS;
        case M2MB_APPMNG_DELAY:
            return give(out, application->delay);
        case M2MB_APPMNG_SAVED_DELAY:
            return give(out, entry.delay);
        case M2MB_APPMNG_RUN:
            return give(out, application->run);
        case M2MB_APPMNG_SAVED_RUN:
            return give(out, entry.run);
        case M2MB_APPMNG_STATE:
            return give(out, appmng::state_of(*application));
        default:
            return M2MB_APPMNG_NO_SELECTOR;
    }
}
