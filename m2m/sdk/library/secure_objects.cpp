#include "m2m/sdk/library/secure_objects.h"

#include "core/securemsm/trix/requests.h"

namespace {

constexpr std::uint32_t kOpen = 0;

trix_object object_of(std::int32_t id);

std::int32_t invoke(void* context, std::uint32_t op, trix_arg* args, trix_counts counts) {
    const auto id = reinterpret_cast<std::int32_t>(context);
    const trix::Positions at(counts);
    if (op == kTrixRelease) return dxi_trix_release(id);
    if (op == kTrixRetain || at.objects_in != at.objects_out) return kTrixInvalid;

    // Buffers have one form in both kinds of argument.
    auto* ids = reinterpret_cast<trix_driver_arg*>(args);
    trix_invoke_req request{.op = op, .counts = counts, .result = 0, .args = ids};
    if (const int error = dxi_trix_invoke(id, &request)) return error;
    if (request.result != kTrixOk) return request.result;
    for (std::uint32_t i = at.objects_out; i < at.end; ++i) args[i].o = object_of(ids[i].id);
    return kTrixOk;
}

trix_object object_of(std::int32_t id) {
    return id == kTrixNullId ? trix_object{} : trix_object{invoke, reinterpret_cast<void*>(id)};
}

}  // namespace

trix::Ref module::open_secure_service(std::uint32_t service) {
    std::int32_t id;
    if (dxi_trix_open(&id) != 0) return {};
    const trix::Ref opener(object_of(id));
    trix_arg args[] = {trix_in(&service, sizeof service), {}};
    const int result = opener.invoke(kOpen, args, trix_counts_pack(1, 0, 0, 1));
    return result == kTrixOk ? trix::Ref(args[1].o) : trix::Ref();
}
