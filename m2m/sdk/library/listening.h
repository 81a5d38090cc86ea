// Objects of a family that have a callback and nothing else. The firmware knows each by a number of
// its own: the next object may lie at the same address while events for this one are on their way.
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

template <typename Callback>
M2MB_REQUEST_T about(const Listening<Callback>* object) {
    return {0, 0, number_of(object != nullptr ? &object->listener : nullptr)};
}

// A handle for an object of which the module keeps nothing: a positive number.
inline std::int32_t new_handle() {
    static std::uint32_t last;
    return __atomic_fetch_add(&last, 1, __ATOMIC_RELAXED) % INT32_MAX + 1;
}

// `init(request)` asks the firmware, and gives its result. The first event may be earlier than
// that.
template <typename Object, typename Callback, typename Init>
int open_listening(Object** out, Callback callback, void* user_data,
                   void (*on_event)(std::uint32_t, const M2MB_RM_IND_T&), Init init) {
    if (out == nullptr) return m2mb::kFailed;
    auto* object = *out = static_cast<Object*>(m2mb_os_calloc(sizeof(Object)));
    if (object == nullptr) return m2mb::kFailed;
    const auto handle = reinterpret_cast<std::uint32_t>(object);
    const auto number = static_cast<std::uint32_t>(new_handle());
    *object = {{{on_event, handle, nullptr, number}, callback, user_data}};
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

}  // namespace module
