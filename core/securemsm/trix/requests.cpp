#include "core/securemsm/trix/requests.h"

#include <algorithm>

#include "core/kernel/dxi/module_access.h"
#include "core/securemsm/objects/objects.h"
#include "core/securemsm/trix/internal.h"
#include "core/services/msg/msg.h"
#include "platform/secure/protocol/protocol.h"

namespace {

using trix::Invocation;

constexpr std::uint32_t kModuleUid = 0x500D;
constexpr std::uint32_t kCredentialsSize = 32;

// True when it is refused: a range must be the calling module's own, and not empty.
bool trix_check_kernel_range(const void* address, std::uint32_t length, bool writes) {
    const auto start = reinterpret_cast<std::uint32_t>(address);
    if (!dxi_module_may_use(start, 1, writes)) {
        MSG_TEXT(kMsgError, "[%s] invalid start addr", "trix_check_kernel_range");
    } else if (length == 0 || length - 1 > UINT32_MAX - start) {
        MSG_TEXT(kMsgError, "[%s] invalid len", "trix_check_kernel_range");
    } else if (!dxi_module_may_use(start, length, writes)) {
        MSG_TEXT(kMsgError, "[%s] invalid end addr", "trix_check_kernel_range");
    } else {
        return false;
    }
    return true;
}

constexpr char kUserHandler[] = "trix_invoke_handler_user";

int trix_open_over_dxi(std::uint32_t owner, std::int32_t* id) {
    if (owner != 0 && owner != dxi_calling_module()) {
        MSG_TEXT(kMsgError, "[%s]:: Invalid App ID", "trix_open_over_dxi");
        return kTrixNoModule;
    }
    std::uint8_t credentials[kCredentialsSize];
    std::uint32_t length = 0;
    if (const int failed = smcInvokeCred_GetCredentials(owner != 0 ? kModuleUid : 0, credentials,
                                                        sizeof credentials, &length)) {
        MSG_ERROR("trix_open_over_dxi: smcInvokeCred_GetCredentials failed ret: %d\n", failed);
        return kTrixFailure;
    }
    Invocation open{};
    open.owner = owner;
    open.request.op = secure::kRootGetOpener;
    open.request.counts = trix_counts_pack(1, 0, 0, 1);
    open.args[0].b = {credentials, length};
    if (const int failed = trix::carry_out(open)) return failed;
    if (open.args[1].id == kTrixNullId) return kTrixFailure;

    if (dxi_copy_to_module(owner, id, &open.args[1].id, sizeof *id)) return 0;
    trix::close_ids(open.outputs(), owner);
    return kTrixBadRequest;
}

// A module's request is copied first and checked then: its other threads can change it.
bool copy_request(std::uint32_t module, const trix_invoke_req* request, Invocation& copy) {
    if (module != 0 && trix_check_kernel_range(request, sizeof *request, true)) {
        MSG_TEXT(kMsgError, "[%s] TRIX_INVOKE_OVER_DXI:: invalid args", kUserHandler);
        return false;
    }
    copy.request = *request;
    if (copy.request.argsize != sizeof(trix_driver_arg)) return false;

    const trix::Positions at(copy.request.counts);
    if (module != 0 &&
        trix_check_kernel_range(copy.request.args, at.end * sizeof(trix_driver_arg), true)) {
        MSG_TEXT(kMsgError, "[%s] TRIX_INVOKE_OVER_DXI:: Invalid input address", kUserHandler);
        return false;
    }
    std::copy_n(copy.request.args, at.end, copy.args);
    for (std::uint32_t i = 0; module != 0 && i < at.objects_in; ++i) {
        if (trix_check_kernel_range(copy.args[i].b.addr, copy.args[i].b.size,
                                    i >= at.buffers_out)) {
            MSG_TEXT(kMsgError, "[%s] TRIX_INVOKE_OVER_DXI:: invalid input buf", kUserHandler);
            return false;
        }
    }
    return true;
}

bool copy_back(const Invocation& copy, trix_invoke_req* request) {
    const std::uint32_t size = trix::Positions(copy.request.counts).end * sizeof(trix_driver_arg);
    return (size == 0 || dxi_copy_to_module(copy.owner, copy.request.args, copy.args, size)) &&
           dxi_copy_to_module(copy.owner, request, &copy.request, sizeof *request);
}

int trix_invoke_over_dxi(std::int32_t id, std::uint32_t owner, trix_invoke_req* request) {
    if (owner == 0 && request == nullptr) return kTrixBadRequest;
    Invocation copy{};
    copy.owner = copy.buffers_of = owner;
    if (!copy_request(owner, request, copy)) return kTrixBadRequest;
    copy.target = drv_obj_of(owner, id);
    if (trix::remote_of(copy.target.get()) == nullptr) return kTrixBadRequest;
    // The id is the only reference to its handle: with another one the object would outlive it.
    if ((copy.request.op & kTrixOpMask) >= kTrixRetain) return kTrixReserved;

    if (const int failed = trix::carry_out(copy)) return failed;
    if (copy_back(copy, request)) return 0;
    trix::close_ids(copy.outputs(), owner);
    return kTrixBadRequest;
}

int serve(std::uint32_t owner, std::uint32_t request, std::uintptr_t first, std::uintptr_t second) {
    switch (request) {
        case TRIX_OPEN_OVER_DXI:
            return trix_open_over_dxi(owner, reinterpret_cast<std::int32_t*>(first));
        case TRIX_INVOKE_OVER_DXI:
            return trix_invoke_over_dxi(first, owner, reinterpret_cast<trix_invoke_req*>(second));
        case TRIX_RELEASE_OVER_DXI:
            return drv_obj_close(first, owner);
        default:
            return kTrixBadRequest;
    }
}

std::int32_t trix_invoke_handler_user(const dxi::Request& request) {
    const std::uint32_t module = dxi_calling_module();
    if (module == 0) {
        MSG_TEXT(kMsgError, "[%s]:: Invalid asid for a user thread", kUserHandler);
        return kTrixNoModule;
    }
    const std::uint32_t first = request.words[0];
    if (request.id == TRIX_OPEN_OVER_DXI &&
        trix_check_kernel_range(reinterpret_cast<void*>(first), sizeof(std::int32_t), true)) {
        MSG_TEXT(kMsgError, "[%s] TRIX_OPEN_OVER_DXI:; Invalid input address", kUserHandler);
        return kTrixBadRequest;
    }
    return serve(module, request.id, first, request.words[1]);
}

}  // namespace

int trix_invoke_handler_kernel(std::uint32_t request, std::uintptr_t first, std::uintptr_t second) {
    return serve(0, request, first, second);
}

const kron_dxi_handler dxi_trix_request = dxi::handler<trix_invoke_handler_user>;
