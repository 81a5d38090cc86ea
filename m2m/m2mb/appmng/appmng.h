// Starts and stops the customers' applications that "/mod/appcfg.ini" lists, each after a check of
// its image. Callable from any task.
#pragma once

#include <cstdint>

enum M2MB_APPMNG_RESULT : std::uint32_t {
    M2MB_APPMNG_SUCCESS = 0,
    M2MB_APPMNG_ERROR = 1,  // also: the manager does not run
    M2MB_APPMNG_NULL_ARGUMENT = 2,
    M2MB_APPMNG_NO_MEMORY = 3,
    M2MB_APPMNG_NOT_SAVED = 6,
    M2MB_APPMNG_NO_ARGUMENTS = 7,
    M2MB_APPMNG_NOT_RUNNING = 8,
    M2MB_APPMNG_NO_SELECTOR = 10,
    M2MB_APPMNG_INVALID = 11,  // not a handle, or a text that the file cannot keep
    M2MB_APPMNG_NO_IMAGE = 14,
    M2MB_APPMNG_NO_FILE = 16,
    M2MB_APPMNG_NO_APPLICATIONS = 17,
    M2MB_APPMNG_BAD_IMAGE = 19,
    M2MB_APPMNG_BAD_BODY = 20,
    M2MB_APPMNG_BAD_HEADER = 21,
    M2MB_APP_NO_NAME = 23,
    M2MB_APPMNG_BAD_MODE = 24,  // or a delay that does not go with it
};

// Numbers have 32 bits.
enum M2MB_APPMNG_SEL : std::uint32_t {
    M2MB_APPMNG_NAME_LENGTH = 0,
    M2MB_APPMNG_NAME = 1,
    M2MB_APPMNG_ADDRESS = 2,
    M2MB_APPMNG_ARGUMENT_COUNT = 3,
    M2MB_APPMNG_ARGUMENT = 4,         // by its index, from 1
    M2MB_APPMNG_ARGUMENT_LENGTH = 5,  // set: of the longest that may be set
    M2MB_APPMNG_DELAY = 6,            // seconds, until the next start of the system
    M2MB_APPMNG_SAVED_DELAY = 7,
    M2MB_APPMNG_RUN = 8,  // 1: starts with the others
    M2MB_APPMNG_SAVED_RUN = 9,
    M2MB_APPMNG_STATE = 10,
};
enum M2MB_APPMNG_STATE_E : std::uint32_t {
    M2MB_APPMNG_IDLE = 0,
    M2MB_APPMNG_STARTED = 1,
    M2MB_APPMNG_STOPPED = 2,
};

struct M2MB_APPMNG_HANDLE_T;

// Starts what is to run. Once, at start.
std::uint32_t m2mb_appMng_init();
std::uint32_t m2mb_appMng_deinit();
// The host has typed a command: applications that wait for the common delay do not start any more.
void m2mb_appMng_hostIsActive();
// An image outside the list, which runs until the system ends.
std::uint32_t _m2mb_appMng_loadSpecified(const char* path);

// Both return before it has happened. An application is started after its delay.
std::uint32_t m2mb_appMng_start(M2MB_APPMNG_HANDLE_T* application);
std::uint32_t m2mb_appMng_stop(M2MB_APPMNG_HANDLE_T* application);
// Whether the application was stopped, but is still busy in the firmware. It counts as started
// until it has ended.
bool m2mb_appMng_isLate(M2MB_APPMNG_HANDLE_T* application);

int m2mb_appMng_add(const char* name);  // 1 or -1. Not in customer modules
// The application leaves the list; if it runs, it goes on until the system ends.
std::uint32_t m2mb_appMng_del(M2MB_APPMNG_HANDLE_T* application);
// Brings the list up to date with the images. 0; -3: not saved; -5: no memory.
int m2mb_appMg_update();

std::uint8_t m2mb_appMng_getCount();
M2MB_APPMNG_HANDLE_T* m2mb_appMng_getHandle(int index);  // null: there is none
M2MB_APPMNG_HANDLE_T* m2mb_appMng_getHandleByName(const char* name);

// Selectors 4 to 9. `value` is a number, or the address of an argument's text; `index` counts for
// that, and one behind the last appends it.
std::uint32_t m2mb_appMng_setItem(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                                  std::uint32_t value, std::uint32_t index = 0);
std::uint32_t m2mb_appMng_getItem(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                                  void* out, std::uint32_t index = 0);
