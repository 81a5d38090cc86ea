#include "m2m/m2mb/nv/nv.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2mb_nv", TC_NV);

namespace {

constexpr std::uint32_t kItems[] = {M2MB_NV_TIME_ZONE,       M2MB_NV_ALARM, M2MB_NV_OPERATOR,
                                    M2MB_NV_DAYLIGHT_SAVING, M2MB_NV_HOST,  M2MB_NV_PORTFOLIO};

constexpr std::uint32_t kPieceSize = 1024;
constexpr std::uint32_t kSizeTimeoutMs = 2000;

// A read or write, piece by piece.
struct Action {
    m2m_message_id message;
    std::uint32_t item;
    std::uint8_t* buffer;  // the caller's
    std::uint32_t length;
    std::uint32_t done;
    union {
        m2m_nv_read_req read;
        m2m_nv_write_req write;
    } request;
    union {
        m2m_nv_read_resp read;
        m2m_nv_write_resp write;
    } response;

    std::uint32_t piece() const { return std::min(length - done, kPieceSize); }
};

}  // namespace

struct M2MB_NV_T {
    m2mb::ModemClient client;
    M2MB_NV_CALLBACK callback;
    void* user_data;
    std::uint32_t askers;  // for a size: the handle stays open for them
    bool is_busy;
    Action* action;
};

namespace {

m2mb::HandleList<M2MB_NV_T> g_handles;

int fail(const char* what, std::uint32_t item, int result) {
    TRACE(ERROR, "%s, item %u", what, unsigned(item));
    return result;
}

bool is_served(std::uint32_t item) {
    return std::find(std::begin(kItems), std::end(kItems), item) != std::end(kItems);
}

std::uint32_t _m2mb_nv_size_request(M2MB_NV_T& nv, std::uint32_t item) {
    const m2m_nv_size_req request{item};
    m2m_nv_size_resp response{};
    if (nv.client.ask(kM2mGetNvSize, request, &response, kSizeTimeoutMs) != kPcxOk) return 0;
    return response.answer.error == 0 ? response.answer.size : 0;
}

void m2mb_nv_async_resp(pcx_client_handle client, std::uint32_t message, void* response,
                        std::uint32_t size, void* data, std::int32_t error);

template <typename Request, typename Response>
bool send(M2MB_NV_T& nv, const Request& request, Response* response) {
    // The answer waits for the end of this call, since its callback may close the handle.
    const ::Lock lock(g_handles.mutex);
    return nv.client.send(m2mb_nv_async_resp, &nv, nv.action->message, request, response) == kPcxOk;
}

bool send_piece(M2MB_NV_T& nv) {
    Action& action = *nv.action;
    if (action.message == kM2mReadNv) {
        action.request.read = {};
        action.request.read.piece = {action.piece(), 1, action.item, 0, 0};
        return send(nv, action.request.read, &action.response.read);
    }
    action.request.write = {};
    m2m_nv_write& piece = action.request.write.piece;
    piece.data_count = action.piece();
    std::memcpy(piece.data, action.buffer + action.done, piece.data_count);
    piece.present = 1;
    piece.item = action.item;
    return send(nv, action.request.write, &action.response.write);
}

void finish(M2MB_NV_T& nv, bool success) {
    const m2mb::Ptr<Action> action(std::exchange(nv.action, nullptr));
    nv.is_busy = false;
    if (action->message == kM2mReadNv) {
        const M2MB_NV_READ_T record{action->item, success, action->done, action->buffer};
        nv.callback(&nv, M2MB_NV_READ, sizeof record, &record, nv.user_data);
    } else {
        const M2MB_NV_WRITTEN_T record{action->item, success};
        nv.callback(&nv, M2MB_NV_WRITTEN, sizeof record, &record, nv.user_data);
    }
}

// Takes over what the modem has answered. False when it did not do what it was asked for.
bool use_response(Action& action) {
    const std::uint32_t wanted = action.piece();
    const bool reads = action.message == kM2mReadNv;
    const std::uint32_t error =
        reads ? action.response.read.piece.error : action.response.write.piece.error;
    const std::uint32_t length =
        reads ? action.response.read.piece.length : action.response.write.piece.length;
    if (error != 0 || length == 0 || length > wanted) return false;
    if (reads) std::memcpy(action.buffer + action.done, action.response.read.piece.data, length);
    action.done += length;
    return true;
}

void m2mb_nv_async_resp(pcx_client_handle, std::uint32_t, void* response, std::uint32_t, void* data,
                        std::int32_t) {
    M2MB_NV_T& nv = *static_cast<M2MB_NV_T*>(data);
    { const ::Lock sent(g_handles.mutex); }
    if (response == nullptr || !use_response(*nv.action)) {
        TRACE(ERROR, "not done, item %u", nv.action->item);
        finish(nv, false);
    } else if (nv.action->done == nv.action->length) {
        finish(nv, true);
    } else if (!send_piece(nv)) {
        finish(nv, false);
    }
}

// The handle is busy, so nobody closes it.
int start(M2MB_NV_T& nv, m2m_message_id message, std::uint32_t item, std::uint32_t length,
          void* buffer) {
    if (!is_served(item)) return fail("not served", item, m2mb::kInvalid);
    const std::uint32_t size = _m2mb_nv_size_request(nv, item);
    if (size == 0) return fail("no size", item, m2mb::kFailed);
    if (length == 0 || length > size || buffer == nullptr) {
        return fail("bad length", item, m2mb::kInvalid);
    }
    auto action = m2mb::make<Action>();
    if (action == nullptr) return fail("no memory", item, m2mb::kFailed);
    action->message = message;
    action->item = item;
    action->buffer = static_cast<std::uint8_t*>(buffer);
    action->length = length;
    nv.action = action.get();
    if (!send_piece(nv)) {
        nv.action = nullptr;
        return fail("not sent", item, m2mb::kFailed);
    }
    action.release();
    return m2mb::kDone;
}

int begin(M2MB_NV_T* nv, m2m_message_id message, std::uint32_t item, std::uint32_t length,
          void* buffer) {
    {
        const ::Lock lock(g_handles.mutex);
        if (!g_handles.has(nv) || nv->is_busy)
            return fail("unknown or busy handle", item, m2mb::kFailed);
        nv->is_busy = true;
    }
    const int result = start(*nv, message, item, length, buffer);
    if (result != m2mb::kDone) nv->is_busy = false;
    return result;
}

// The end of the client fails what is under way, and its callback runs.
void m2mb_nv_freeItemInList(M2MB_NV_T* nv) {
    nv->client.close();
    m2mb_os_free(nv);
}

enum class When : bool { kIdle, kAlways };

bool close(M2MB_NV_T* nv, When when) {
    {
        const ::Lock lock(g_handles.mutex);
        if (!g_handles.has(nv)) return false;
        if (when == When::kIdle && (nv->is_busy || nv->askers != 0)) return false;
        g_handles.remove(nv);
    }
    m2mb_nv_freeItemInList(nv);
    return true;
}

}  // namespace

int m2mb_nv_init(M2MB_NV_T** out, M2MB_NV_CALLBACK callback, void* user_data) {
    if (out == nullptr || callback == nullptr) return m2mb::kFailed;
    auto nv = m2mb::make<M2MB_NV_T>();
    if (nv == nullptr) return m2mb::kFailed;
    nv->callback = callback;
    nv->user_data = user_data;
    if (!nv->client.open(M2MB_PCX_M2M)) return m2mb::kFailed;
    {
        const ::Lock lock(g_handles.mutex);
        if (g_handles.add(nv.get())) {
            *out = nv.release();
            return m2mb::kDone;
        }
    }
    nv->client.close();
    return m2mb::kFailed;
}

int m2mb_nv_deinit(M2MB_NV_T* handle) { return m2mb::done_if(close(handle, When::kIdle)); }

void m2mb_nv_release(M2MB_NV_T* handle) { close(handle, When::kAlways); }

std::uint32_t m2mb_nv_get_size(M2MB_NV_T* handle, std::uint32_t item) {
    if (!is_served(item)) return 0;
    {
        const ::Lock lock(g_handles.mutex);
        if (!g_handles.has(handle)) return 0;
        ++handle->askers;
    }
    const std::uint32_t size = _m2mb_nv_size_request(*handle, item);
    --handle->askers;
    return size;
}

int m2mb_nv_read(M2MB_NV_T* handle, std::uint32_t item, std::uint32_t length, void* buffer) {
    return begin(handle, kM2mReadNv, item, length, buffer);
}

int m2mb_nv_write(M2MB_NV_T* handle, std::uint32_t item, std::uint32_t length, const void* data) {
    return begin(handle, kM2mWriteNv, item, length, const_cast<void*>(data));
}
