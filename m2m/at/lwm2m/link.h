// Inside the group: a handle of the agent's API whose user waits for each answer.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/os/os.h"

namespace at_lwm2m {

class Link {
  public:
    using WatchCallback = void (*)(const m2mb_lwm2m_uri& changed);

    [[nodiscard]] bool open(std::uint32_t wait_ticks, WatchCallback on_watched_change = nullptr);
    m2mb_lwm2m_handle* handle() const { return handle_; }

    // `send(handle)` makes the request. True: the agent has answered that it is done. Afterwards
    // it touches none of the request's buffers, even if it has not answered.
    template <typename Answer, typename Send>
    [[nodiscard]] bool ask(M2MB_LWM2M_EVENT event, Answer& answer, Send send) {
        return begin(event, std::as_writable_bytes(std::span(&answer, 1))) &&
               finish(send(handle_)) && answer.result == M2MB_LWM2M_DONE;
    }

  private:
    static void atlwm2mINDCallback(m2mb_lwm2m_handle* handle, std::uint32_t event,
                                   std::uint16_t size, const void* record, void* link);
    bool begin(M2MB_LWM2M_EVENT event, std::span<std::byte> answer);
    bool finish(int sent);

    m2mb_lwm2m_handle* handle_ = nullptr;
    M2MB_OS_EV_T* events_ = nullptr;
    M2MB_OS_SEM_T* turn_ = nullptr;
    std::uint32_t wait_ticks_ = 0;
    WatchCallback on_watched_change_ = nullptr;
    M2MB_LWM2M_EVENT awaited_ = {};
    std::span<std::byte> pending_;  // empty while nobody waits
};

}  // namespace at_lwm2m
