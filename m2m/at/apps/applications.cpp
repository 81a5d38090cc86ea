// +M2M: whether and when applications start. #M2MRUN: which of them, at the next start or now.
#include <cstdio>

#include "m2m/at/apps/apps.h"
#include "m2m/at/apps/commands.h"
#include "m2m/at/param/param.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atp_apps", TC_ATI);

namespace at_apps {
namespace {

using Application = M2MB_APPMNG_HANDLE_T;
using Delay = std::optional<std::uint32_t>;  // seconds; none: it stays as it is

constexpr std::uint32_t kShortestCommonDelay = 10, kLongestDelay = 60;  // seconds

enum Mode : std::uint32_t {
    kDisable = 0,  // these three for the next start of the system
    kEnable = 1,
    kEnableOnly = 2,
    kStop = 3,  // these three now
    kStart = 4,
    kStartOnly = 5,
};

// ---- One application

bool set(Application* application, M2MB_APPMNG_SEL item, std::uint32_t value) {
    return m2mb_appMng_setItem(application, item, value) == M2MB_APPMNG_SUCCESS;
}

bool use_delay(Application* application, Delay delay) {
    return !delay || set(application, M2MB_APPMNG_DELAY, *delay);
}

// The manager still knows an application when the host has deleted or replaced the file.
bool is_listed(Application* application) {
    char name[kAppNameSize];
    M2MB_APP_INI_ENTRY_T entry;
    return m2mb_appMng_getItem(application, M2MB_APPMNG_NAME, name) == M2MB_APPMNG_SUCCESS &&
           ini_app_get(name, &entry) == 1;
}

bool runs(Application* application) {
    std::uint32_t state = M2MB_APPMNG_IDLE;
    m2mb_appMng_getItem(application, M2MB_APPMNG_STATE, &state);
    return state == M2MB_APPMNG_STARTED;
}

// The manager's own task starts and stops; the host's next command must find it done.
bool wait_until(Application* application, bool running) {
    constexpr std::uint32_t kStepMs = 10, kPatienceMs = 10'000;
    for (std::uint32_t waited = 0; runs(application) != running; waited += kStepMs) {
        if (waited >= kPatienceMs || m2mb_appMng_isLate(application)) return false;
        sleep_ms(kStepMs);
    }
    return true;
}

// An application that runs may be about to stop: then the manager starts it again. Else it does
// nothing.
bool start(Application* application) {
    if (m2mb_appMng_isLate(application)) return false;
    std::uint32_t delay = 0;
    m2mb_appMng_getItem(application, M2MB_APPMNG_DELAY, &delay);
    if (m2mb_appMng_start(application) != M2MB_APPMNG_SUCCESS) return false;
    return delay != 0 || wait_until(application, true);
}

bool stop(Application* application) {
    return m2mb_appMng_stop(application) == M2MB_APPMNG_SUCCESS && wait_until(application, false);
}

// ---- All of them

// A failure with one does not spare the others.
template <typename Action>
bool for_all_listed(Action action) {
    bool success = true;
    for (int i = 0; Application* application = m2mb_appMng_getHandle(i); ++i) {
        if (is_listed(application)) success &= action(application);
    }
    return success;
}

// How one starts with the system. None: it stays as it is.
struct Setting {
    std::optional<bool> run;
    Delay delay;
};

// `setting_of(name)` of each listed application. The list changes once for all, so that no power
// cut leaves some of them changed.
template <typename SettingOf>
bool save(SettingOf setting_of) {
    const auto edit = [=](M2MB_APP_INI_ENTRY_T& entry) {
        const Setting now = setting_of(std::string_view(entry.name));
        entry.run = now.run.value_or(entry.run);
        entry.delay = now.delay.value_or(entry.delay);
        return true;
    };
    if (ini_app_get_list() != nullptr && ini_app_change(nullptr, edit) != 1) return false;
    return for_all_listed([=](Application* one) {
        char name[kAppNameSize] = "";
        m2mb_appMng_getItem(one, M2MB_APPMNG_NAME, name);
        const Setting now = setting_of(std::string_view(name));
        return (!now.run || set(one, M2MB_APPMNG_RUN, *now.run)) && use_delay(one, now.delay);
    });
}
bool save_all(bool run, Delay delay = {}) {
    return save([=](std::string_view) { return Setting{run, delay}; });
}

// ---- The modes

bool may_run() { return ini_app_load() == 1 && ini_app_get_run_mode() != M2MB_APP_RUN_NONE; }

bool set_M2MRUN_all_apps(Mode mode, Delay delay) {
    switch (mode) {
        case kDisable:
            return save_all(false);
        case kEnable:
            return ini_app_get_list() != nullptr && save_all(true, delay);
        case kStop:
            return may_run() && for_all_listed([=](Application* one) {
                       return use_delay(one, delay) && stop_if_running(one);
                   });
        case kStart:
            return may_run() && save_all(true) && for_all_listed([=](Application* one) {
                       return use_delay(one, delay) && start(one);
                   });
        default:
            return false;
    }
}

bool set_M2MRUN_single_app(Mode mode, const char* name, Delay delay) {
    if (mode == kEnable && m2mb_appMng_add(name) != 1) return false;
    Application* const chosen = m2mb_appMng_getHandleByName(name);
    if (!is_listed(chosen) || (mode >= kStop && !may_run())) return false;
    switch (mode) {
        case kDisable:
        case kEnable:
            return save([=](std::string_view one) {
                return one == name ? Setting{mode == kEnable, delay} : Setting{};
            });
        case kEnableOnly:
            return save([=](std::string_view one) {
                return one == name ? Setting{true, delay} : Setting{false, {}};
            });
        case kStop:
            return use_delay(chosen, delay) && stop(chosen);
        case kStart:
            return !runs(chosen) && use_delay(chosen, delay) && start(chosen);
        case kStartOnly:
            return for_all_listed(
                       [=](Application* one) { return one == chosen || stop_if_running(one); }) &&
                   use_delay(chosen, delay) && start(chosen);
    }
    return false;
}

bool update_list() {
    ini_app_load();
    const int result = m2mb_appMg_update();
    if (result != 0) TRACE(ERROR, "m2mb_appMg_update failed; error %d", result);
    return result == 0;
}

}  // namespace

// An application that waits for its delay does not start any more.
bool stop_if_running(Application* application) { return stop(application) || !runs(application); }

Answer set_M2M(const Command& command) {
    const std::size_t count = command.count();
    if (count != 1 && count != 2) return false;
    const auto mode = command.number(0);
    if (!mode) return false;
    Delay delay = *mode == M2MB_APP_RUN_DELAYED ? kShortestCommonDelay : 0;
    if (count == 2) {
        if (std::string_view(command.text(0)) != "4") return false;
        delay = command.number(1, kLongestDelay);
        if (!delay || *delay < kShortestCommonDelay) return false;
    }
    const bool is_stored = ini_app_mod_m2m_fields(*delay, *mode) == 1 && ini_app_load() == 1;
    constexpr std::uint32_t kRestartDelayMs = 1000;
    return is_stored ? end_and_restart(command, kRestartDelayMs) : at_task::kError;
}

Answer read_M2M(const Command& command) {
    const std::uint32_t mode = ini_app_load() == 1 ? ini_app_get_run_mode() : M2MB_APP_RUN_NONE;
    const std::uint32_t delay = ini_app_get_delay_mode();
    switch (mode) {
        case M2MB_APP_RUN_NONE:
            return command.say("+M2M: 0");
        case M2MB_APP_RUN_AT_ONCE:
            return command.say("+M2M: 1,0");
        case M2MB_APP_RUN_DELAYED:
            return delay >= kShortestCommonDelay && delay <= kLongestDelay &&
                   command.say("+M2M: 4,%d", int(delay));
        default:
            return false;
    }
}

Answer set_M2MRUN(const Command& command) {
    const std::size_t count = command.count();
    if (!update_list() || count < 1 || count > 3) return false;
    const auto mode = command.number(0, kStartOnly);
    if (!mode) return false;
    if (count == 1) return set_M2MRUN_all_apps(Mode(*mode), {});

    if (!at_param_is_quoted(command.text(1), false)) return false;
    const char* name = delete_quote_from_file(command.text(1));
    const Delay delay = count == 3 ? command.number(2, kLongestDelay) : std::nullopt;
    if (count == 3 && !delay) return false;
    if (at_param_is_present(name)) return set_M2MRUN_single_app(Mode(*mode), name, delay);
    return delay && set_M2MRUN_all_apps(Mode(*mode), delay);
}

Answer read_M2MRUN(const Command& command) {
    char line[254] = "#M2MRUN: ";
    std::size_t length = std::string_view(line).size();
    ini_app_load();
    for (int i = 0; const void* item = m2mb_GetItemFromList(ini_app_get_list(), i); ++i) {
        const auto& entry = *static_cast<const M2MB_APP_INI_ENTRY_T*>(item);
        if (entry.run == 0) continue;
        length += std::snprintf(line + length, sizeof line - length, "<%s,%d> ", entry.name,
                                int(entry.delay));
        if (length >= sizeof line) {
            TRACE(ERROR, "read_M2MRUN max len str REACHED");
            return false;
        }
    }
    return command.say_bytes(line);
}

}  // namespace at_apps
