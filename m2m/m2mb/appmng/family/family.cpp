#include "m2m/m2mb/appmng/family/family.h"

#include <cstring>

#include "core/kernel/module/module.h"
#include "core/kernel/results.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/appmng/family/records.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Application = M2MB_APPMNG_HANDLE_T;

// A module may ask for the handle of each application; the manager refuses one that is none.
Application* application_of(std::uint32_t handle) { return rm::from_word<Application*>(handle); }

std::uint32_t found(const Application* application) {
    return application != nullptr ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
}

template <auto kAction>
std::uint32_t act(rm::Call&, const M2MB_REQUEST_T& request) {
    return kAction(application_of(request.handle));
}

std::uint32_t set_item(rm::Call& call, const M2MB_APPMNG_ITEM_T& request) {
    Application* application = application_of(request.handle);
    if (request.selector < M2MB_APPMNG_ARGUMENT || request.selector > M2MB_APPMNG_SAVED_RUN) {
        return M2MB_APPMNG_INVALID;
    }
    if (request.selector != M2MB_APPMNG_ARGUMENT) {
        return m2mb_appMng_setItem(application, request.selector, request.value);
    }
    m2mb::Ptr<char[]> text;
    if (request.value != 0) {
        text.reset(m2mb_rm_copy_text(rm::from_word<const char*>(request.value)));
        if (text == nullptr) return call.refuse();
    }
    return m2mb_appMng_setItem(application, request.selector, rm::to_word(text.get()),
                               request.index);
}

std::uint32_t get_item(rm::Call& call, const M2MB_APPMNG_ITEM_T& request) {
    union {
        std::uint32_t number;
        char text[kAppArgumentsSize];  // the longest
    } item{};
    void* out = rm::from_word<void*>(request.value);
    const std::uint32_t result =
        m2mb_appMng_getItem(application_of(request.handle), request.selector,
                            out != nullptr ? &item : nullptr, request.index);
    if (result != M2MB_APPMNG_SUCCESS) return result;
    const bool is_text =
        request.selector == M2MB_APPMNG_NAME || request.selector == M2MB_APPMNG_ARGUMENT;
    const std::uint32_t size = is_text ? std::strlen(item.text) + 1 : sizeof item.number;
    if (kron_copy_to_user(out, size, &item, size) == kKronOk) return result;
    call.outcome = M2MB_REQIND_ERROR_INVALID_PARAMETER;
    return M2MB_APPMNG_INVALID;
}

std::uint8_t count(rm::Call&, const M2MB_APPMNG_INDEX_T&) { return m2mb_appMng_getCount(); }

std::uint32_t by_index(rm::Call&, M2MB_APPMNG_INDEX_T& request) {
    const Application* application = m2mb_appMng_getHandle(request.index - 1);
    request.handle = rm::to_word(application);
    return found(application);
}

std::uint32_t by_name(rm::Call&, M2MB_APPMNG_NAME_T& request) {
    const Application* application = m2mb_appMng_getHandleByName(request.name);
    request.handle = rm::to_word(application);
    return found(application);
}

std::uint32_t nothing(rm::Call&, const M2MB_REQUEST_T&) { return M2MB_APPMNG_SUCCESS; }

constexpr rm::Operation kOperations[] = {
    rm::operation<act<m2mb_appMng_start>>(M2MB_APPMNG_CALL_START),
    rm::operation<act<m2mb_appMng_stop>>(M2MB_APPMNG_CALL_STOP),
    rm::operation<act<m2mb_appMng_del>>(M2MB_APPMNG_CALL_DEL),
    rm::operation<set_item>(M2MB_APPMNG_CALL_SET_ITEM),
    rm::operation<get_item>(M2MB_APPMNG_CALL_GET_ITEM),
    rm::operation<count>(M2MB_APPMNG_CALL_COUNT).answering(rm::Result::kByte),
    rm::operation<by_index>(M2MB_APPMNG_CALL_HANDLE),
    rm::operation<by_name>(M2MB_APPMNG_CALL_HANDLE_BY_NAME, rm::text(&M2MB_APPMNG_NAME_T::name)),
    rm::operation<nothing>(M2MB_APPMNG_CALL_NOTHING).sized(22),
};
constexpr rm::Family m2mb_appMng_dispatcher_req_priv = {
    .id = M2MB_FAMILY_APPMNG,
    .operations = kOperations,
    .response_size = 12,
};

}  // namespace

void m2mb_appMng_register() { rm::serve<m2mb_appMng_dispatcher_req_priv>(); }
