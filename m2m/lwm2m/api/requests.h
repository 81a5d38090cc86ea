// The agent's side of api.h: the records in its queue, and the way back to the handles.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "m2m/lwm2m/api/api.h"
#include "m2m/lwm2m/model/monitor.h"

namespace lwm2m {

// Names a handle. Unlike its address it is not used again when the handle has been closed.
enum class Asker : std::uint32_t { kNobody = 0 };
inline constexpr std::uint32_t kModuleBit = 1;  // set for a customer module's

constexpr bool is_module(Asker asker) {
    return (static_cast<std::uint32_t>(asker) & kModuleBit) != 0;
}
std::optional<Watcher> watcher_of(Asker asker);  // nothing: the handle has been closed

// Of `kEnableReq` and `kEnableReadReq`.
struct EnableRequest {
    Asker asker;
    M2MB_LWM2M_SETTINGS_T settings;
};
// Of `kDisableReq` and `kGetStatReq` with the agent, and of `kAckReq` with the action.
struct ShortRequest {
    Asker asker;
    std::uint8_t value;
};
static_assert(sizeof(EnableRequest) == 8 && sizeof(ShortRequest) == 8);

// Of `kReadReq` to `kGetTypeReq`.
struct ResourceRequest {
    Asker asker;
    m2mb_lwm2m_uri uri;
    void* data;  // the asker's buffer, or a copy that lies behind this record in the same block
    std::uint16_t size;
    std::uint16_t value;
    std::uint8_t agent;
};
// In place of a level: the request of `kStsReq` has no payload.
inline constexpr std::uint8_t kFactoryResetLevel = 5;

// Once for each request. False: the handle has been closed.
bool answer(Asker asker, M2MB_LWM2M_EVENT event, const void* record, std::uint16_t size);
void broadcast(M2MB_LWM2M_EVENT event, const void* record, std::uint16_t size);

// Writes into the request's buffer. False: it is too small, or not the asker's any more.
[[nodiscard]] bool fill_buffer(const ResourceRequest& request, const void* value,
                               std::size_t length);

// For the handles of the customer module that the calling thread serves. `may_write` gets the
// handle's user data and must not wait.
using BufferCheck = bool (*)(void* user_data, const void* address, std::size_t size);
int open_for_module(m2mb_lwm2m_handle** out, M2MB_LWM2M_CALLBACK callback, void* user_data,
                    BufferCheck may_write);

}  // namespace lwm2m
