// What the handles of all kinds have in common. A handle is a record in the heap that begins with
// its tag and holds the kernel's object.
#pragma once

#include <cstdint>
#include <cstring>

#include "m2m/m2mb/os/attributes.h"
#include "platform/kernel/kernel.h"

namespace os {

inline M2MB_OS_RESULT_E result(kernel::Status status) {
    return static_cast<M2MB_OS_RESULT_E>(static_cast<std::uint32_t>(status));
}

template <typename Handle>
M2MB_OS_RESULT_E check(const Handle* handle) {
    if (handle == nullptr) return M2MB_OS_NULL_ARGUMENT;
    return handle->tag == Handle::kTag ? M2MB_OS_SUCCESS : M2MB_OS_INVALID;
}

// For `...getItem`, whose `out` must not be null.
template <typename Handle>
M2MB_OS_RESULT_E check(const Handle* handle, const void* out) {
    const M2MB_OS_RESULT_E valid = check(handle);
    return valid == M2MB_OS_SUCCESS && out == nullptr ? M2MB_OS_NULL_ARGUMENT : valid;
}

// `create` fills the handle in and makes the kernel's object in it.
template <typename Handle, typename Attr, typename Create>
M2MB_OS_RESULT_E make(Handle** out, Attr** attr, Create create) {
    if (out == nullptr) return M2MB_OS_NULL_ARGUMENT;
    if (const auto wrong = check_attributes(attr)) return wrong;
    auto* made = static_cast<Handle*>(m2mb_os_calloc(sizeof(Handle)));
    if (made == nullptr) return M2MB_OS_NO_MEMORY;
    made->label = (*attr)->label();
    const kernel::Status status = create(*made, **attr);
    if (status != kernel::kSuccess) {
        m2mb_os_free(made);
        return result(status);
    }
    made->tag = Handle::kTag;
    consume(attr);
    *out = made;
    return M2MB_OS_SUCCESS;
}

// After `status` of the kernel's own deletion.
template <typename Handle>
M2MB_OS_RESULT_E discard(Handle* handle, kernel::Status status) {
    if (status != kernel::kSuccess) return result(status);
    handle->tag = 0;
    m2mb_os_free(handle);
    return M2MB_OS_SUCCESS;
}

template <typename Word>
M2MB_OS_RESULT_E give(void* out, Word word) {
    static_assert(sizeof word == sizeof(std::uint32_t));
    std::memcpy(out, &word, sizeof word);
    return M2MB_OS_SUCCESS;
}

inline M2MB_OS_RESULT_E give_text(void* out, std::uint32_t length, const char* text) {
    if (length == 0) return give(out, text);
    std::strncpy(static_cast<char*>(out), text != nullptr ? text : "", length);
    return M2MB_OS_SUCCESS;
}

}  // namespace os
