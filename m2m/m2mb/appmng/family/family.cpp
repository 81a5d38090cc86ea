#include "m2m/m2mb/appmng/family/family.h"

#include <cstring>

#include "core/kernel/module/module.h"
#include "core/kernel/results.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/appmng/family/records.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/rm.h"

namespace {

using Application = M2MB_APPMNG_HANDLE_T;

Application* application_of(std::uint32_t handle) { return reinterpret_cast<Application*>(handle); }

// A module may ask for the handle of each application, and it may know none.
std::uint32_t found(const Application* application, void* request) {
    const auto handle = reinterpret_cast<std::uint32_t>(application);
    static_cast<M2MB_REQUEST_T*>(request)->handle = handle;
    return application != nullptr ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
}

std::int32_t set_item(const M2MB_APPMNG_ITEM_T& request, std::uint32_t& result) {
    Application* application = application_of(request.handle);
    if (request.selector < M2MB_APPMNG_ARGUMENT || request.selector > M2MB_APPMNG_SAVED_RUN) {
        result = M2MB_APPMNG_INVALID;
        return M2MB_RESULT_SUCCESS;
    }
    if (request.selector != M2MB_APPMNG_ARGUMENT) {
        result = m2mb_appMng_setItem(application, request.selector, request.value);
        return M2MB_RESULT_SUCCESS;
    }
    m2mb::Ptr<char[]> text;
    if (request.value != 0) {
        text.reset(m2mb_rm_copy_text(reinterpret_cast<const char*>(request.value)));
        if (text == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    result = m2mb_appMng_setItem(application, request.selector,
                                 reinterpret_cast<std::uint32_t>(text.get()), request.index);
    return M2MB_RESULT_SUCCESS;
}

std::int32_t get_item(const M2MB_APPMNG_ITEM_T& request, std::uint32_t& result) {
    union {
        std::uint32_t number;
        char text[kAppArgumentsSize];  // the longest
    } item{};
    void* out = reinterpret_cast<void*>(request.value);
    result = m2mb_appMng_getItem(application_of(request.handle), request.selector,
                                 out != nullptr ? &item : nullptr, request.index);
    if (result != M2MB_APPMNG_SUCCESS) return M2MB_RESULT_SUCCESS;
    const bool is_text =
        request.selector == M2MB_APPMNG_NAME || request.selector == M2MB_APPMNG_ARGUMENT;
    const std::uint32_t size = is_text ? std::strlen(item.text) + 1 : sizeof item.number;
    if (kron_copy_to_user(out, size, &item, size) == kKronOk) return M2MB_RESULT_SUCCESS;
    result = M2MB_APPMNG_INVALID;
    return M2MB_REQIND_ERROR_INVALID_PARAMETER;
}

std::int32_t m2mb_appMng_dispatcher_req_priv(std::uint32_t subfunction, void* request,
                                             void* response, M2MB_RM_CLIENT_T*) {
    if (subfunction > M2MB_APPMNG_CALL_NOTHING) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    auto& answer = *static_cast<M2MB_RESPONSE_T*>(response);
    Application* application = application_of(static_cast<const M2MB_REQUEST_T*>(request)->handle);
    switch (subfunction) {
        case M2MB_APPMNG_CALL_START:
            answer.word = m2mb_appMng_start(application);
            break;
        case M2MB_APPMNG_CALL_STOP:
            answer.word = m2mb_appMng_stop(application);
            break;
        case M2MB_APPMNG_CALL_DEL:
            answer.word = m2mb_appMng_del(application);
            break;
        case M2MB_APPMNG_CALL_SET_ITEM:
            return set_item(*static_cast<const M2MB_APPMNG_ITEM_T*>(request), answer.word);
        case M2MB_APPMNG_CALL_GET_ITEM:
            return get_item(*static_cast<const M2MB_APPMNG_ITEM_T*>(request), answer.word);
        case M2MB_APPMNG_CALL_COUNT:
            answer.byte = static_cast<std::int8_t>(m2mb_appMng_getCount());
            break;
        case M2MB_APPMNG_CALL_HANDLE: {
            const int index = static_cast<const M2MB_APPMNG_INDEX_T*>(request)->index;
            answer.word = found(m2mb_appMng_getHandle(index - 1), request);
            break;
        }
        case M2MB_APPMNG_CALL_HANDLE_BY_NAME: {
            const char* name = static_cast<const M2MB_APPMNG_NAME_T*>(request)->name;
            answer.word = found(m2mb_appMng_getHandleByName(name), request);
            break;
        }
        default:
            answer.word = 0;
    }
    return M2MB_RESULT_SUCCESS;
}

constexpr std::uint16_t kSizes[] = {
    sizeof(M2MB_REQUEST_T),      sizeof(M2MB_REQUEST_T),     sizeof(M2MB_REQUEST_T),
    sizeof(M2MB_APPMNG_ITEM_T),  sizeof(M2MB_APPMNG_ITEM_T), 9,
    sizeof(M2MB_APPMNG_INDEX_T), sizeof(M2MB_APPMNG_NAME_T), 22};
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_APPMNG_CALL_HANDLE_BY_NAME, offsetof(M2MB_APPMNG_NAME_T, name), M2MB_RM_TEXT},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 12>,
    .pointers = kPointers,
    .dispatch = m2mb_appMng_dispatcher_req_priv,
};

}  // namespace

void m2mb_appMng_register() { m2mb_rm_register_family(M2MB_FAMILY_APPMNG, kFamily); }
