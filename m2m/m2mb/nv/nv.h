// The modem's non-volatile items that the module layer uses.
//
// A read or write runs in the background, one at a time for each handle; its end comes to the
// handle's callback.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

inline constexpr std::uint32_t M2MB_NV_TIME_ZONE = 2843;  // 16 bits, in quarter hours
inline constexpr std::uint32_t M2MB_NV_ALARM = 50044;
inline constexpr std::uint32_t M2MB_NV_OPERATOR = 50107;
inline constexpr std::uint32_t M2MB_NV_DAYLIGHT_SAVING = 50108;  // 8 bits
inline constexpr std::uint32_t M2MB_NV_HOST = 50155;  // texts of 65 bytes, here and below
inline constexpr std::uint32_t M2MB_NV_PORTFOLIO = 50200;

struct M2MB_NV_T;

enum M2MB_NV_EVENT : std::uint32_t {
    M2MB_NV_READ = 0,     // with an M2MB_NV_READ_T
    M2MB_NV_WRITTEN = 1,  // with an M2MB_NV_WRITTEN_T
};
struct M2MB_NV_READ_T {
    std::uint32_t item;
    std::uint8_t success;
    std::uint32_t size;  // the bytes read
    void* buffer;        // the caller's
};
struct M2MB_NV_WRITTEN_T {
    std::uint32_t item;
    std::uint8_t success;
};
static_assert(sizeof(M2MB_NV_READ_T) == 16 && sizeof(M2MB_NV_WRITTEN_T) == 8 &&
              offsetof(M2MB_NV_READ_T, size) == 8);

// Runs in a task of the modem's client and may use and close its handle. The record is gone when it
// returns.
using M2MB_NV_CALLBACK = void (*)(M2MB_NV_T* handle, std::uint32_t event, std::uint32_t size,
                                  const void* record, void* user_data);

int m2mb_nv_init(M2MB_NV_T** out, M2MB_NV_CALLBACK callback, void* user_data);  // 1 or 0
int m2mb_nv_deinit(M2MB_NV_T* handle);  // 1; 0 also while something is under way
// For an answer that does not come: what is under way fails, and the handle goes. No other task may
// be in a call with it.
void m2mb_nv_release(M2MB_NV_T* handle);
std::uint32_t m2mb_nv_get_size(M2MB_NV_T* handle, std::uint32_t item);  // 0: there is none

// 1: the callback will tell, and the memory is in use until then. 0: the handle is busy or the
// modem does not answer. -1: there is no such item, or it is shorter.
int m2mb_nv_read(M2MB_NV_T* handle, std::uint32_t item, std::uint32_t length, void* buffer);
int m2mb_nv_write(M2MB_NV_T* handle, std::uint32_t item, std::uint32_t length, const void* data);
