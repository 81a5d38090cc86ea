// Ids of the driver as ordinary objects.
#include <algorithm>

#include "core/memory/owned.h"
#include "core/securemsm/trix/internal.h"
#include "core/securemsm/trix/trix.h"
#include "core/services/msg/msg.h"

namespace {

using trix::Positions;

constexpr std::uint32_t kReservedOps = 0x8000;

struct TRIXProxyObj {
    std::int32_t id;
    kron_atomic_t references = 1;
};

std::int32_t TRIXProxyObj_invoke(void* context, std::uint32_t op, trix_arg* args,
                                 trix_counts counts);

int release_id(std::int32_t id) { return trix_invoke_handler_kernel(TRIX_RELEASE_OVER_DXI, id, 0); }

int count_reference(TRIXProxyObj* proxy, std::uint32_t op) {
    if (op == kTrixRetain) {
        kron_atomic_inc(&proxy->references);
        return kTrixOk;
    }
    if (op != kTrixRelease) return kTrixReserved;
    if (kron_atomic_dec_return(&proxy->references) != 0) return kTrixOk;
    if (release_id(proxy->id) == 0) {
        heap::Destroy()(proxy);
    } else {
        MSG_ERROR("Failed to delete TRIXProxyObj over dxi");
    }
    return kTrixOk;
}

bool TRIXProxyObj_marshal(const trix_arg* args, const Positions& at, trix_driver_arg* out) {
    for (std::size_t i = 0; i < at.objects_in; ++i) out[i].b = {args[i].b.addr, args[i].b.size};
    for (std::size_t i = at.objects_in; i < at.end; ++i) out[i].id = kTrixNullId;
    for (std::size_t i = at.objects_in; i < at.objects_out; ++i) {
        if (trix_is_null(args[i].o)) continue;
        if (args[i].o.invoke != TRIXProxyObj_invoke) {
            MSG_ERROR("invalid OI[%zu]", i);
            return false;
        }
        out[i].id = static_cast<TRIXProxyObj*>(args[i].o.context)->id;
    }
    return true;
}

trix_object proxy_for_output(std::size_t position, std::int32_t id) {
    if (id < 0) {
        MSG(kMsgError, "arg[%zu].o has invalid OO h_teehandle %d", position, id);
        return {};
    }
    const trix_object proxy = TRIXProxyObj_new(id);
    if (trix_is_null(proxy)) {
        MSG_ERROR("Failed to create TRIXProxyObj obj for arg[%zu].o", position);
        release_id(id);
    } else {
        MSG(kMsgLow, "Succeed to create TRIXProxyObj obj for args[%zu].o, h_teehandle = %d",
            position, id);
    }
    return proxy;
}

// The caller gets all of its objects, or none.
bool TRIXProxyObj_unmarshal(const trix_driver_arg* in, const Positions& at, trix_arg* args) {
    for (std::size_t i = at.buffers_out; i < at.objects_in; ++i) args[i].b.size = in[i].b.size;
    bool all = true;
    for (std::size_t i = at.objects_out; i < at.end; ++i) {
        args[i].o = proxy_for_output(i, in[i].id);
        all &= !trix_is_null(args[i].o);
    }
    for (std::size_t i = at.objects_out; i < at.end && !all; ++i) trix_object_assign(args[i].o, {});
    return all;
}

void close_outputs(const trix_driver_arg* args, const Positions& at) {
    for (std::size_t i = at.objects_out; i < at.end; ++i) {
        if (args[i].id < 0) continue;
        MSG(kMsgLow, "Close OO[%zu].h_teehandle = %d\n", i, args[i].id);
        release_id(args[i].id);
    }
}

std::int32_t TRIXProxyObj_invoke(void* context, std::uint32_t op, trix_arg* args,
                                 trix_counts counts) {
    auto* proxy = static_cast<TRIXProxyObj*>(context);
    const Positions at(counts);
    for (std::size_t i = at.objects_out; i < at.end; ++i) args[i].o = {};
    if ((op & kReservedOps) != 0) return count_reference(proxy, op & kTrixOpMask);

    const heap::Ptr<trix_driver_arg> array(
        static_cast<trix_driver_arg*>(heap::calloc(at.end, sizeof(trix_driver_arg))));
    if (array == nullptr && at.end != 0) return kTrixNoMemory;
    if (!TRIXProxyObj_marshal(args, at, array.get())) return kTrixBadObject;

    trix_invoke_req request{.op = op, .counts = counts, .result = 0, .args = array.get()};
    MSG(kMsgLow, "TRIXProxyObj_invoke, obj.context = %p, h_teehandle = %d, op = %d, counts = 0x%x",
        context, proxy->id, op, counts);
    if (const int failed = trix_invoke_handler_kernel(TRIX_INVOKE_OVER_DXI, proxy->id,
                                                      reinterpret_cast<std::uintptr_t>(&request))) {
        MSG_ERROR("Error::ioctl call to INVOKE failed with ret = %d, result = %d", failed,
                  request.result);
        close_outputs(array.get(), at);
        return failed;
    }
    const bool whole = TRIXProxyObj_unmarshal(array.get(), at, args);
    return whole || request.result != kTrixOk ? request.result : kTrixBadObject;
}

}  // namespace

trix_object TRIXProxyObj_new(std::int32_t id) {
    TRIXProxyObj* proxy = heap::make<TRIXProxyObj>(id).release();
    return proxy != nullptr ? trix_object{TRIXProxyObj_invoke, proxy} : trix_object{};
}

int dxi_TRIXInvoke_GetOpener(trix_object* opener) {
    *opener = {};
    std::int32_t id = kTrixNullId;
    if (const int failed = trix_invoke_handler_kernel(TRIX_OPEN_OVER_DXI,
                                                      reinterpret_cast<std::uintptr_t>(&id), 0)) {
        MSG_ERROR("Failed to trix_open_over_dxi\n");
        return failed;
    }
    *opener = TRIXProxyObj_new(id);
    if (trix_is_null(*opener)) {
        release_id(id);
        MSG_ERROR("TRIXProxyObj_new failed\n");
        return kTrixNoMemory;
    }
    MSG(kMsgLow, "Success! clientOpenerHandle = %d\n", id);
    return 0;
}
