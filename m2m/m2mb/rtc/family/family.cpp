#include "m2m/m2mb/rtc/family/family.h"

#include <iterator>

#include "core/kernel/module/module.h"
#include "core/kernel/results.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/rtc/family/records.h"
#include "m2m/m2mb/rtc/rtc.h"

namespace {

int clock_of(const void* request, M2MB_RM_CLIENT_T* client) {
    const std::uint32_t handle = static_cast<const M2MB_REQUEST_T*>(request)->handle;
    return static_cast<int>(
        m2mb_rm_handle_get(client, M2MB_FAMILY_RTC, M2MB_RM_TO_INTERNAL, handle));
}

int open(const M2MB_RTC_OPEN_T& request, M2MB_RM_CLIENT_T* client) {
    const int clock = m2mb_rtc_open(request.path, request.flags);
    if (clock == -1) return -1;
    const auto internal = static_cast<std::uint32_t>(clock);
    // Another task of the module may have closed one at this address and not yet forgotten it.
    m2mb_rm_handle_remove(client, M2MB_FAMILY_RTC, M2MB_RM_BY_INTERNAL, internal);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_RTC, internal, request.handle) == 1) return clock;
    m2mb_rtc_close(clock);
    return -1;
}

int close(const void* request, M2MB_RM_CLIENT_T* client) {
    const int result = m2mb_rtc_close(clock_of(request, client));
    if (result == 0) {
        m2mb_rm_handle_remove(client, M2MB_FAMILY_RTC, M2MB_RM_BY_USER,
                              static_cast<const M2MB_REQUEST_T*>(request)->handle);
    }
    return result;
}

// What a command does with its record. The module may change its own copy at any time.
struct Argument {
    std::uint32_t size;
    bool is_read;
};
constexpr Argument kArguments[] = {
    {sizeof(M2MB_RTC_TIME_T), false},    {sizeof(M2MB_RTC_TIME_T), true},
    {sizeof(M2MB_RTC_TIME_T), true},     {0, true},
    {sizeof(M2MB_RTC_TIMEVAL_T), false}, {sizeof(M2MB_RTC_TIMEVAL_T), true},
};

std::int32_t control(const M2MB_RTC_IOCTL_T& request, M2MB_RESPONSE_T& response, int clock) {
    if (request.request >= std::size(kArguments)) return M2MB_REQIND_NOT_SERVED;
    const Argument& argument = kArguments[request.request];
    union {
        M2MB_RTC_TIME_T time;
        M2MB_RTC_TIMEVAL_T value;
    } record{};
    const bool has_record = request.record != nullptr && argument.size != 0;
    response.result = -1;
    if (has_record && argument.is_read &&
        kron_copy_from_user(&record, sizeof record, request.record, argument.size) != kKronOk) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    const int result =
        m2mb_rtc_ioctl(clock, request.request, has_record ? &record : nullptr, request.flag);
    if (has_record && !argument.is_read && result == 0 &&
        kron_copy_to_user(request.record, argument.size, &record, argument.size) != kKronOk) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    response.result = result;
    return M2MB_RESULT_SUCCESS;
}

std::int32_t m2mb_rtc_dispatcher_req_priv(std::uint32_t subfunction, void* request, void* response,
                                          M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_RTC_IOCTL) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    auto& answer = *static_cast<M2MB_RESPONSE_T*>(response);
    switch (subfunction) {
        case M2MB_RTC_OPEN:
            answer.result = open(*static_cast<const M2MB_RTC_OPEN_T*>(request), client);
            return M2MB_RESULT_SUCCESS;
        case M2MB_RTC_CLOSE:
            answer.result = close(request, client);
            return M2MB_RESULT_SUCCESS;
        default:
            return control(*static_cast<const M2MB_RTC_IOCTL_T*>(request), answer,
                           clock_of(request, client));
    }
}

constexpr std::uint16_t kSizes[] = {sizeof(M2MB_RTC_OPEN_T), sizeof(M2MB_REQUEST_T),
                                    sizeof(M2MB_RTC_IOCTL_T)};
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_RTC_OPEN, offsetof(M2MB_RTC_OPEN_T, path), M2MB_RM_TEXT},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = m2mb_rtc_dispatcher_req_priv,
    .release = [](std::uint32_t clock) { m2mb_rtc_close(static_cast<int>(clock)); },
};

}  // namespace

void m2mb_rtc_register() { m2mb_rm_register_family(M2MB_FAMILY_RTC, kFamily); }
