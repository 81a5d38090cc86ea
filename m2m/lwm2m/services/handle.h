// Inside `services`: a service whose handle a task keeps in one slot, and whose calls need no wait.
#pragma once

#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/result/result.h"

namespace lwm2m {

template <typename Handle>
struct ServiceHandle {
    Slot slot;
    int (*close_service)(Handle* handle);
    // For the trace, by what failed. The first is a format for the service's result.
    struct {
        const char *open, *no_handle, *store, *close, *clear;
    } failures;

    Handle* of(Task task = nullptr) const {
        return static_cast<Handle*>(getTaskLwm2mHandle(task, slot));
    }

    // `open_service` gets the handle's place and the slot's word of user data.
    template <typename Open>
    int open(Open open_service) const {
        if (of() != nullptr) return 0;
        Handle* handle = nullptr;
        const int opened = open_service(&handle, getTaskLwm2mHandleData(nullptr, slot));
        if (opened != m2mb::kDone) return fail(failures.open, opened);
        if (handle == nullptr) return fail(failures.no_handle);
        const int stored = setTaskLwm2mHandle(nullptr, slot, handle);
        if (stored == 0) return 0;
        fail(failures.store);
        if (close_service(handle) != m2mb::kDone) fail(failures.close);
        return stored;
    }

    int close() const {
        Handle* handle = of();
        if (handle == nullptr) return 0;
        if (close_service(handle) != m2mb::kDone) return fail(failures.close);
        return setTaskLwm2mHandle(nullptr, slot, nullptr) == 0 ? 0 : fail(failures.clear);
    }

  private:
    static int fail(const char* format, int result = 0) {
        brant_lwm2m_debug_print("brant_lwm2m_utils", __LINE__, TC_LWM2M, M2MB_TRACE_ERROR, format,
                                result);
        return kFailed;
    }
};

}  // namespace lwm2m
