// The configuration packages that the modem has stored. Requests return at once; each ends with one
// event. The answers fill one list, which all handles share: one user at a time.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_PDC_T;

struct M2MB_PDC_ENTRY_T {
    std::uint32_t id_length;  // 0: a package of another type
    std::uint32_t version;    // 0 until its information has come
    bool is_pending;          // active after the next restart
    bool is_active;
    std::uint8_t* id;
    char* description;  // null until its information has come
};

// Good until the next one comes. Once every entry has its version, they are in the order of the
// versions' bits 8 to 15.
struct M2MB_PDC_LIST_T {
    std::uint32_t count;
    M2MB_PDC_ENTRY_T* entries;
};

struct M2MB_PDC_CHANGE_T {
    std::uint32_t type;
    M2MB_PDC_ENTRY_T entry;  // only its id
};

enum M2MB_PDC_EVENT : std::uint32_t {
    // Without data
    M2MB_PDC_RESET = 0,
    M2MB_PDC_SUPPORTED_MSGS = 1,
    M2MB_PDC_REGISTERED = 2,
    M2MB_PDC_CHANGED = 3,  // M2MB_PDC_CHANGE_T, good during the call
    // With the list; null after a failure, and while there is none
    M2MB_PDC_GOT_SELECTED = 4,
    M2MB_PDC_SELECTED = 5,
    M2MB_PDC_LISTED = 6,
    M2MB_PDC_GOT_INFO = 7,
    M2MB_PDC_GOT_DEFAULT = 8,
    M2MB_PDC_DEACTIVATED = 9,
    M2MB_PDC_UNREADABLE = 10,  // an indication; without data
};

inline constexpr std::uint16_t M2MB_PDC_LOST = 0xFFFF;  // the error of a request without response

// Runs in the message framework's thread: it must not wait. `error` is the modem's, or 0.
using M2MB_PDC_CALLBACK = void (*)(M2MB_PDC_T* handle, std::uint32_t event, std::uint16_t error,
                                   const void* data, void* user_data);

// All answer 1 or 0, and -1 for a null handle; requests also for an unknown one.
int m2mb_pdc_init(M2MB_PDC_T** out, M2MB_PDC_CALLBACK callback, void* user_data);
// What is still on its way calls nobody. 1 also for an unknown handle.
int m2mb_pdc_deinit(M2MB_PDC_T* handle);

int m2mb_pdc_reset(M2MB_PDC_T* handle);
int m2mb_pdc_register_indications(M2MB_PDC_T* handle);  // for M2MB_PDC_CHANGED
int m2mb_pdc_get_supported_msgs(M2MB_PDC_T* handle);
int m2mb_pdc_list_configs(M2MB_PDC_T* handle);
int m2mb_pdc_get_selected_config(M2MB_PDC_T* handle);  // marks the active and the pending entry
int m2mb_pdc_get_default_config_info(M2MB_PDC_T* handle);
int m2mb_pdc_deactivate_config(M2MB_PDC_T* handle);  // the active and the pending one
// 0 also when the list has no such entry.
int m2mb_pdc_set_selected_config(M2MB_PDC_T* handle, std::uint32_t index);
int m2mb_pdc_get_config_info(M2MB_PDC_T* handle, std::uint32_t index);
