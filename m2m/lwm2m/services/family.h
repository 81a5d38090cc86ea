// A service of the module layer whose answers an agent waits for. A task keeps the service's handle
// in one slot and an event group in another; the callback stores the answer in the shared block and
// sets the family's bit.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/tasks.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/result/result.h"

namespace lwm2m {

struct ServiceFamily {
    Slot slot;  // its word of user data goes to the callback
    Slot events_slot;
    std::uint32_t answered;  // the bit
    // These two answer as the module layer does.
    int (*open_service)(void** out, void* user_data);
    int (*close_service)(void* handle);
    int (*get_last_result)(Task task, int* out);
    int (*set_last_result)(Task task, int result);
    // For the trace, by what failed.
    struct {
        const char *no_user_data, *open, *no_handle, *store_handle, *open_events, *store_events;
        const char *close, *clear_handle, *close_events, *clear_events;
        const char* close_after_request;  // a format for the request's function
    } failures;

    // One request at a time: there is one last result for all tasks.
    m2mb::StaticMutex mutex = {};

    // 0 or -1. Opening what is open, or closing what is not, is success.
    int open(Task task);
    int close(Task task);
    // For the callback: stores the result, and wakes the task if it waits.
    void answer(Task task, int result) const;
};

// Has the family open for a scope, and to itself.
class ServiceUse {
  public:
    ServiceUse(ServiceFamily& family, Task task, const char* caller);
    ~ServiceUse();
    ServiceUse(const ServiceUse&) = delete;
    ServiceUse& operator=(const ServiceUse&) = delete;

    // `send` gets the service's handle and answers as the module layer does. `trace`, unless null,
    // is a format for the two handles. True: the answer has come in time, and tells of no error.
    template <typename Send>
    bool ask(const char* trace, Send send) {
        return prepare(trace) && send(handle_) == m2mb::kDone && wait();
    }

  private:
    bool prepare(const char* trace);
    bool wait();
    void renew();

    ServiceFamily& family_;
    const ::Lock lock_;
    Task task_;
    const char* caller_;
    bool was_open_;
    void* handle_ = nullptr;
    M2MB_OS_EV_T* events_ = nullptr;
};

// What the callbacks make of the answer to a setting: 0, -2 for the response 255, else -1.
int result_of_setting(bool has_error, std::uint8_t response);

}  // namespace lwm2m
