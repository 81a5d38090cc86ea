// One invocation as the secure world sees it, and the objects that stand for its handles.
#include <algorithm>
#include <array>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/owned.h"
#include "core/securemsm/objects/objects.h"
#include "core/securemsm/support/scm_buffer.h"
#include "core/securemsm/trix/driver.h"
#include "core/securemsm/trix/internal.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

using trix::Positions;

constexpr std::uint32_t kOutputBufferSize = 4096;
constexpr std::uint32_t kTwoBuffers = 0x224;
constexpr std::uint32_t kDataAlignment = 8;
constexpr std::uint32_t kSizeAlignment = 64;

// Keeps the input objects, by their position, until the call has ended.
using ObjectTable = std::array<trix::Ref, 15>;

int (*g_complete)(scm_desc* desc);

constexpr std::uint64_t round_up(std::uint64_t size, std::uint32_t unit) {
    return (size + unit - 1) / unit * unit;
}

constexpr std::uint32_t entry_offset(std::uint32_t position) {
    return secure::kInvocationHeaderSize + position * secure::kInvocationEntrySize;
}

std::span<std::uint8_t> entry(const scm_buffer& in, std::uint32_t position) {
    return in.bytes().subspan(entry_offset(position), secure::kInvocationEntrySize);
}

std::uint64_t input_size(const Positions& at, const trix_driver_arg* args) {
    std::uint64_t size = round_up(entry_offset(at.end), kDataAlignment);
    for (std::uint32_t i = 0; i < at.objects_in; ++i)
        size += round_up(args[i].b.size, kDataAlignment);
    return round_up(size, kSizeAlignment);
}

void release_handle(std::uint32_t handle) {
    if (handle == secure::kNoHandle || handle == secure::kRootHandle) return;
    trix_invoke_req request{.op = kTrixRelease, .counts = 0, .result = 0, .args = nullptr};
    setup_execute_scm_msg(handle, 0, &request, nullptr);
}

// The record goes even when the secure world does not answer.
void trix_invoke_release(heap::Owner<trix_remote_obj> object) { release_handle(object->handle); }

int get_id_from_tzhandle(std::uint32_t handle, std::uint32_t owner, std::int32_t* id) {
    *id = kTrixNullId;
    if (handle == secure::kNoHandle) return 0;
    auto object = heap::make<trix_remote_obj>(handle);
    if (object == nullptr) {
        MSG_ERROR("get_id_from_tzhandle:: malloc failed");
        return kTrixNoRecord;
    }
    if (drv_obj_open(trix_remote_obj_invoke, object.get(), owner, id) != 0) {
        MSG_ERROR("get_id_from_tzhandle:: drv_obj_open failed");
        return kTrixTableRefused;
    }
    object.release();
    return 0;
}

int get_tzhandle_from_id(std::int32_t id, std::uint32_t owner, trix::Ref& slot,
                         std::uint32_t* handle) {
    *handle = secure::kRootHandle;
    if (id == kTrixNullId) return 0;
    slot = drv_obj_of(owner, id);
    const trix_remote_obj* object = trix::remote_of(slot.get());
    if (object == nullptr) {
        MSG_ERROR("get_tzhandle_from_id:: drv_obj_recover failed");
        return kTrixUnknownInput;
    }
    *handle = object->handle;
    return 0;
}

int marshal_in(const trix_invoke_req& request, const trix_driver_arg* args, std::uint32_t handle,
               std::uint32_t owner, const scm_buffer& in, ObjectTable& objects) {
    const Positions at(request.counts);
    if (in.size < entry_offset(at.end)) return kTrixBadBuffer;
    ByteWriter table(in.bytes());
    table.le32(handle);
    table.le32(request.op);
    table.le32(request.counts);

    std::uint64_t offset = entry_offset(at.end);
    for (std::uint32_t i = 0; i < at.objects_in; ++i) {
        const auto [address, size] = args[i].b;
        offset = round_up(offset, kDataAlignment);
        if (offset + size > in.size) return kTrixBadBuffer;
        if (address == nullptr && size != 0) {
            MSG_TEXT(kMsgError, "[%s]:: Invalid arg size for a NULL input", __func__);
            return kTrixBadBuffer;
        }
        if (address == nullptr)
            MSG_TEXT(kMsgLow, "[%s]:: args_buf[%d].b.addr is NULL", "marshal_in", i);
        table.le32(offset);
        table.le32(size);
        if (i < at.buffers_out) ByteWriter(in.bytes().subspan(offset)).bytes(address, size);
        offset += size;
    }
    for (std::uint32_t i = at.objects_in; i < at.objects_out; ++i) {
        if (i >= objects.size()) return kTrixBadBuffer;
        std::uint32_t its_handle;
        if (const int failed = get_tzhandle_from_id(args[i].id, owner, objects[i], &its_handle)) {
            MSG_ERROR("marshal_in: get_tzhandle_from_id failed with ret %d\n", failed);
            return failed;
        }
        table.le32(its_handle);
        table.le32(0);
    }
    return 0;
}

int prepare_send_scm_msg(const scm_buffer& in, const scm_buffer& out, std::int32_t* result) {
    scm_desc desc{.arginfo = kTwoBuffers, .args = {in.physical, in.size, out.physical, out.size}};
    int status = scm_call2(secure::kInvoke, &desc);
    if (status == 0 && (desc.ret[0] == secure::kNeedsListener || desc.ret[0] == secure::kBlocked)) {
        status = g_complete != nullptr ? g_complete(&desc) : kScmError;
    }
    *result = static_cast<std::int32_t>(desc.ret[1]);
    if (status != 0 || desc.ret[0] != 0 || desc.ret[1] != 0 || desc.ret[2] != 0) {
        MSG(kMsgError, "SCM call failed with ret val = %d %d %d %d\n", status, int(desc.ret[0]),
            int(desc.ret[1]), int(desc.ret[2]));
    }
    // A call that the secure world has refused has no result, least of all a success.
    return status == 0 && desc.ret[0] != secure::kSuccess ? kScmError : status;
}

// Of a handle that has become an id, the entry is cleared.
int marshal_out(const scm_buffer& in, const trix_invoke_req& request, std::uint32_t owner,
                trix_driver_arg* args) {
    const Positions at(request.counts);
    if (in.size < entry_offset(at.end)) return kTrixBadBuffer;
    for (std::uint32_t i = at.buffers_out; i < at.objects_in; ++i) {
        ByteReader table(entry(in, i));
        ByteReader data(in.bytes());
        data.skip(table.le32());
        const std::uint32_t size = table.le32();
        if (size > args[i].b.size || !data.copy(args[i].b.addr, size)) {
            MSG_ERROR("marshal_out: buffer overflow detected\n");
            return kTrixBadBuffer;
        }
        args[i].b.size = size;
    }
    for (std::uint32_t i = at.objects_out; i < at.end; ++i) {
        const std::uint32_t handle = ByteReader(entry(in, i)).le32();
        if (const int failed = get_id_from_tzhandle(handle, owner, &args[i].id)) {
            MSG_ERROR("marshal_out: get_id_from_tzhandle failed with ret %d\n", failed);
            trix::close_ids({args + at.objects_out, args + i}, owner);
            return failed;
        }
        ByteWriter(entry(in, i)).le32(secure::kNoHandle);
    }
    return 0;
}

// The caller of a failed call gets no object, so nobody else would release them.
void release_returned(const scm_buffer& in, const Positions& at) {
    for (std::uint32_t i = at.objects_out; i < at.end; ++i) {
        release_handle(ByteReader(entry(in, i)).le32());
    }
}

}  // namespace

void trix_set_listener_processing(int (*complete)(scm_desc*)) { g_complete = complete; }

std::int32_t trix_remote_obj_invoke(void* context, std::uint32_t op, trix_arg*, trix_counts) {
    auto* object = static_cast<trix_remote_obj*>(context);
    if (op == kTrixRetain) {
        kron_atomic_inc(&object->references);
        return kTrixOk;
    }
    if (op != kTrixRelease) return kTrixInvalid;
    if (kron_atomic_dec_return(&object->references) != 0) return kTrixOk;
    if (dxi_calling_module() != 0) {
        kron_atomic_inc(&object->references);
        if (trix::release_later(*object)) return kTrixOk;
    }
    trix_invoke_release(heap::Owner<trix_remote_obj>(object));
    return kTrixOk;
}

int setup_execute_scm_msg(std::uint32_t handle, std::uint32_t owner, trix_invoke_req* request,
                          trix_driver_arg* args) {
    const Positions at(request->counts);
    const std::uint64_t size = input_size(at, args);
    if (size > UINT32_MAX) return kTrixBadBuffer;

    ObjectTable objects;
    scm_buffer in(size);
    scm_buffer out(kOutputBufferSize);
    int status = create_scm_buffer(in);
    if (status == 0) status = create_scm_buffer(out);
    if (status != 0) {
        MSG_ERROR("setup_execute_scm_msg: create_scm_buffer failed with ret: %d\n", status);
        return status;
    }
    status = marshal_in(*request, args, handle, owner, in, objects);
    if (status != 0) {
        MSG_ERROR("setup_execute_scm_msg: marshal_in failed with ret: %d\n", status);
        return status;
    }
    status = prepare_send_scm_msg(in, out, &request->result);
    if (status != 0) {
        MSG_ERROR("setup_execute_scm_msg: prepare_send_scm_msg failed with ret: %d\n", status);
    } else if (status = marshal_out(in, *request, owner, args); status != 0) {
        MSG_ERROR("setup_execute_scm_msg: marshal_out failed with ret: %d\n", status);
    }
    if (status != 0) release_returned(in, at);
    return status;
}

void trix::close_ids(std::span<trix_driver_arg> objects, std::uint32_t owner) {
    for (trix_driver_arg& object : objects)
        drv_obj_close(std::exchange(object.id, kTrixNullId), owner);
}
