// The customers' applications as "/mod/appcfg.ini" lists them. A change starts from what the file
// says, replaces it in one step, and counts only when that has succeeded.
#pragma once

#include <cstdint>

#include "m2m/m2mb/list/list.h"

inline constexpr char kAppFolder[] = "/mod/";
inline constexpr std::uint32_t kAppNameSize = 123;  // so that the path fits in 127 characters
inline constexpr std::uint32_t kAppArgumentsSize = 145;

struct M2MB_APP_INI_ENTRY_T {
    char name[kAppNameSize];
    std::uint32_t address;  // where the image was loaded last
    char arguments[kAppArgumentsSize];
    std::uint32_t delay;  // seconds
    std::uint32_t run;    // 1: starts with the others
};

enum M2MB_APP_RUN_MODE : std::uint32_t {
    M2MB_APP_RUN_NONE = 0,
    M2MB_APP_RUN_AT_ONCE = 1,
    M2MB_APP_RUN_DELAYED = 4,
};

// All answer 1 for success, else 0.

int ini_app_load();  // reads the file; 0, and nothing is listed, when there is none
void ini_app_unload();
std::uint32_t ini_app_get_run_mode();
std::uint32_t ini_app_get_delay_mode();  // seconds
// Of M2MB_APP_INI_ENTRY_T, by delay. An entry is good until the next call here, by any task. Null
// when nothing is listed.
M2MB_LIST_T* ini_app_get_list();

int ini_app_add(const char* name, bool run = true);  // the image must exist; up to 255
int ini_app_del(const char* name);                   // the last one leaves at most the run mode
int ini_app_mod_m2m_fields(std::uint32_t delay, std::uint32_t run_mode);  // delay up to 60

int ini_app_get(const char* name, M2MB_APP_INI_ENTRY_T* out);
int ini_app_edit(const char* name, bool (*edit)(M2MB_APP_INI_ENTRY_T& entry, void* given),
                 void* given);
// `edit(entry)` changes the one of that name, as the file has it now, or answers false. Without a
// name it is called for each, and the file changes once for all.
template <typename Edit>
int ini_app_change(const char* name, Edit edit) {
    const auto call = [](M2MB_APP_INI_ENTRY_T& entry, void* given) {
        return (*static_cast<Edit*>(given))(entry);
    };
    return ini_app_edit(name, call, &edit);
}

// Whether the file gives back what is written: no control characters, nothing that begins a remark,
// no white space at the ends. A name is no path.
bool ini_app_is_name(const char* name);
bool ini_app_are_arguments(const char* arguments);
bool ini_app_has_image(const char* name);
