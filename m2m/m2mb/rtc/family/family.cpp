#include "m2m/m2mb/rtc/family/family.h"

#include <iterator>

#include "core/kernel/module/module.h"
#include "core/kernel/results.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/rtc/family/records.h"
#include "m2m/m2mb/rtc/rtc.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_RTC, int, m2mb_rtc_close>;

int open(rm::Call& call, const M2MB_RTC_OPEN_T& request) {
    const int clock = m2mb_rtc_open(request.path, request.flags);
    if (clock == m2mb::kDeviceError) return clock;
    return Handles::adopt(call, request.handle, clock) ? clock : m2mb::kDeviceError;
}

int close(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_rtc_close, m2mb::kDeviceOk);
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

int control(rm::Call& call, const M2MB_RTC_IOCTL_T& request) {
    if (request.request >= std::size(kArguments)) return call.refuse(M2MB_REQIND_NOT_SERVED);
    const Argument& argument = kArguments[request.request];
    union {
        M2MB_RTC_TIME_T time;
        M2MB_RTC_TIMEVAL_T value;
    } record{};
    const bool has_record = request.record != nullptr && argument.size != 0;
    call.response.result = m2mb::kDeviceError;
    if (has_record && argument.is_read &&
        kron_copy_from_user(&record, sizeof record, request.record, argument.size) != kKronOk) {
        return call.refuse();
    }
    const int result = m2mb_rtc_ioctl(Handles::find(call, request.handle), request.request,
                                      has_record ? &record : nullptr, request.flag);
    if (has_record && !argument.is_read && result == m2mb::kDeviceOk &&
        kron_copy_to_user(request.record, argument.size, &record, argument.size) != kKronOk) {
        return call.refuse();
    }
    return result;
}

constexpr rm::Operation kOperations[] = {
    rm::operation<open>(M2MB_RTC_OPEN, rm::text(&M2MB_RTC_OPEN_T::path)),
    rm::operation<close>(M2MB_RTC_CLOSE),
    rm::operation<control>(M2MB_RTC_IOCTL),
};
constexpr rm::Family m2mb_rtc_dispatcher_req_priv = {M2MB_FAMILY_RTC, kOperations};

}  // namespace

void m2mb_rtc_register() {
    m2mb_rtc_init();
    rm::serve<m2mb_rtc_dispatcher_req_priv>();
}
