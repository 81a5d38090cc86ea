#include "m2m/m2mb/rtc/rtc.h"

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rtc/family/records.h"
#include "m2m/sdk/library/client.h"

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_RTC, subfunction, request, ~0u).result;
}

}  // namespace

// The firmware knows the clock by the address of a block, which is the handle.
int m2mb_rtc_open(const char* path, std::uint32_t flags) {
    void* clock = m2mb_os_calloc(4);
    if (clock == nullptr) return m2mb::kDeviceError;
    const auto handle = reinterpret_cast<std::uint32_t>(clock);
    if (ask(M2MB_RTC_OPEN, M2MB_RTC_OPEN_T{0, 0, handle, 0, path, flags, 0}) != -1) {
        return static_cast<int>(handle);
    }
    m2mb_os_free(clock);
    return m2mb::kDeviceError;
}

int m2mb_rtc_close(int handle) {
    auto* clock = reinterpret_cast<void*>(handle);
    const int result = ask(M2MB_RTC_CLOSE, module::about(clock));
    if (result == 0) m2mb_os_free(clock);
    return result;
}

int m2mb_rtc_ioctl(int handle, std::uint32_t request, void* record, std::uint32_t flag) {
    return ask(
        M2MB_RTC_IOCTL,
        M2MB_RTC_IOCTL_T{0, 0, static_cast<std::uint32_t>(handle), request, 0, record, flag, {}});
}
