// Between the sources of the invoke driver.
#pragma once

#include <span>

#include "core/kernel/atomics.h"
#include "core/securemsm/trix/requests.h"
#include "platform/secure/objects/objects.h"

// What the driver object table holds for a handle of the secure world.
struct trix_remote_obj {
    std::uint32_t handle;
    kron_atomic_t references = 0;
    trix_remote_obj* next = nullptr;  // while the worker has a reference to drop
};
std::int32_t trix_remote_obj_invoke(void* context, std::uint32_t op, trix_arg*, trix_counts);

// The request's own pointer to arguments is not used. Ids in `args` are those of `owner`.
int setup_execute_scm_msg(std::uint32_t handle, std::uint32_t owner, trix_invoke_req* request,
                          trix_driver_arg* args);

int smcInvokeCred_GetCredentials(std::uint32_t uid, void* buffer, std::uint32_t size,
                                 std::uint32_t* length);

// The requests of requests.h for the firmware.
int trix_invoke_handler_kernel(std::uint32_t request, std::uintptr_t first, std::uintptr_t second);

trix_object TRIXProxyObj_new(std::int32_t id);  // null when the heap is full

namespace trix {

inline trix_remote_obj* remote_of(trix_object object) {
    if (object.invoke != trix_remote_obj_invoke) return nullptr;
    return static_cast<trix_remote_obj*>(object.context);
}

struct Invocation {
    Ref target;  // null: the root object, which needs no clock vote
    std::uint32_t owner;
    std::uint32_t buffers_of;  // the module in whose memory they lie, or 0
    trix_invoke_req request;
    trix_driver_arg args[kMostArguments];

    std::span<trix_driver_arg> outputs() {
        const Positions at(request.counts);
        return {args + at.objects_out, args + at.end};
    }
};

// From any thread. The status; results are written into `invocation` and the output buffers.
int carry_out(Invocation& invocation);

void close_ids(std::span<trix_driver_arg> objects, std::uint32_t owner);

// Gives a reference to the worker to drop. False when there is no worker.
bool release_later(trix_remote_obj& object);

}  // namespace trix
