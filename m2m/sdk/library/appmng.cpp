// Other applications, which the firmware's handles stand for.
#include "m2m/m2mb/appmng/appmng.h"

#include "m2m/m2mb/appmng/family/records.h"
#include "m2m/sdk/library/client.h"

namespace {

template <typename Request>
std::uint32_t ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_APPMNG, subfunction, request, M2MB_APPMNG_ERROR).word;
}

// The answer comes back in the request.
template <typename Request>
M2MB_APPMNG_HANDLE_T* find(std::uint32_t subfunction, Request request) {
    request.size = sizeof request;
    M2MB_RESPONSE_T response{};
    response.word = M2MB_APPMNG_ERROR;
    module::request(M2MB_FAMILY_APPMNG, subfunction, &request, response);
    return response.word == M2MB_APPMNG_SUCCESS
               ? reinterpret_cast<M2MB_APPMNG_HANDLE_T*>(request.handle)
               : nullptr;
}

M2MB_APPMNG_ITEM_T item(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                        std::uint32_t value, std::uint32_t index) {
    return {0, 0, module::about(application).handle, selector, value, 0, index, 0};
}

}  // namespace

std::uint32_t m2mb_appMng_start(M2MB_APPMNG_HANDLE_T* application) {
    return ask(M2MB_APPMNG_CALL_START, module::about(application));
}
std::uint32_t m2mb_appMng_stop(M2MB_APPMNG_HANDLE_T* application) {
    return ask(M2MB_APPMNG_CALL_STOP, module::about(application));
}
std::uint32_t m2mb_appMng_del(M2MB_APPMNG_HANDLE_T* application) {
    return ask(M2MB_APPMNG_CALL_DEL, module::about(application));
}

std::uint8_t m2mb_appMng_getCount() {
    struct {
        M2MB_REQUEST_T head;
        std::uint8_t unused;
    } request{};
    return static_cast<std::uint8_t>(
        module::ask(M2MB_FAMILY_APPMNG, M2MB_APPMNG_CALL_COUNT, request, 0, 9).byte);
}
M2MB_APPMNG_HANDLE_T* m2mb_appMng_getHandle(int index) {
    if (index < 0 || index >= UINT8_MAX) return nullptr;
    return find(M2MB_APPMNG_CALL_HANDLE,
                M2MB_APPMNG_INDEX_T{0, 0, 0, static_cast<std::uint8_t>(index + 1)});
}
M2MB_APPMNG_HANDLE_T* m2mb_appMng_getHandleByName(const char* name) {
    return find(M2MB_APPMNG_CALL_HANDLE_BY_NAME, M2MB_APPMNG_NAME_T{0, 0, 0, name, 0});
}

std::uint32_t m2mb_appMng_setItem(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                                  std::uint32_t value, std::uint32_t index) {
    return ask(M2MB_APPMNG_CALL_SET_ITEM, item(application, selector, value, index));
}
std::uint32_t m2mb_appMng_getItem(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector,
                                  void* out, std::uint32_t index) {
    return ask(M2MB_APPMNG_CALL_GET_ITEM,
               item(application, selector, reinterpret_cast<std::uint32_t>(out), index));
}
