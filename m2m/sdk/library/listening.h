// Objects of a family that have a callback and nothing else. Their address is their handle.
#pragma once

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/result/result.h"
#include "m2m/sdk/library/client.h"

namespace module {

template <typename Callback>
struct Listening {
    Listener listener;
    Callback callback;
    void* user_data;
};

// `init(request)` asks the firmware, and gives its result. The first event may be earlier than
// that.
template <typename Object, typename Callback, typename Init>
int open_listening(Object** out, Callback callback, void* user_data,
                   void (*on_event)(std::uint32_t, const M2MB_RM_IND_T&), Init init) {
    if (out == nullptr) return m2mb::kFailed;
    auto* object = *out = static_cast<Object*>(m2mb_os_calloc(sizeof(Object)));
    if (object == nullptr) return m2mb::kFailed;
    *object = {{{on_event, about(object).handle, nullptr}, callback, user_data}};
    listen(object->listener);
    const int result = init(about(object));
    if (result == m2mb::kDone) return result;
    ignore(object->listener);
    m2mb_os_free(object);
    *out = nullptr;
    return result;
}

// Passes on the result of the firmware's deinit.
template <typename Object>
int close_listening(Object* object, int result) {
    if (result != m2mb::kDone) return result;
    ignore(object->listener);
    m2mb_os_free(object);
    return result;
}

// A handle for an object of which the module keeps nothing: a positive number.
inline std::int32_t new_handle() {
    static std::uint32_t last;
    return __atomic_fetch_add(&last, 1, __ATOMIC_RELAXED) % INT32_MAX + 1;
}

}  // namespace module
