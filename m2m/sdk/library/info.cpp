#include "m2m/m2mb/info/info.h"

#include "m2m/m2mb/info/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/client.h"

// The firmware knows the handle by the address of this block.
struct M2MB_INFO_T {
    std::uint32_t unused;
};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_INFO, subfunction, request, m2mb::kFailed).byte;
}

}  // namespace

int m2mb_info_init(M2MB_INFO_T** out) {
    if (out == nullptr) return m2mb::kFailed;
    *out = static_cast<M2MB_INFO_T*>(m2mb_os_calloc(sizeof(M2MB_INFO_T)));
    if (*out == nullptr) return m2mb::kFailed;
    if (ask(M2MB_INFO_INIT, module::about(*out)) == m2mb::kDone) return m2mb::kDone;
    m2mb_os_free(*out);
    *out = nullptr;
    return m2mb::kFailed;
}

int m2mb_info_deinit(M2MB_INFO_T* handle) {
    const int result = ask(M2MB_INFO_DEINIT, module::about(handle));
    if (result == m2mb::kDone) m2mb_os_free(handle);
    return result;
}

int m2mb_info_get(M2MB_INFO_T* handle, std::uint32_t item, const char** out) {
    if (item > UINT8_MAX) return m2mb::kFailed;
    return ask(M2MB_INFO_GET, M2MB_INFO_GET_T{0, 0, module::about(handle).handle,
                                              static_cast<std::uint8_t>(item), out});
}
