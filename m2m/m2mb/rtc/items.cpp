#include "m2m/m2mb/rtc/items.h"

#include <algorithm>
#include <utility>

#include "m2m/m2mb/os/making.h"

namespace rtc {
namespace {

constexpr std::uint32_t kEnded = 1;  // event
constexpr std::uint32_t kPatienceTicks = 200;

}  // namespace

bool Items::open() {
    mutex_ = m2mb::make_mutex("m2mbRtc");
    if (mutex_ == nullptr) return false;
    if (open_client()) return true;
    m2mb_os_mtx_deinit(mutex_);
    return false;
}

bool Items::open_client() {
    events_ = m2mb::make_events("m2mbRtc");
    if (events_ == nullptr) return false;
    if (m2mb_nv_init(&nv_, ended, this) == m2mb::kDone) return true;
    m2mb_os_ev_deinit(events_);
    return false;
}

void Items::close() {
    give_up();
    m2mb_os_ev_deinit(events_);
    m2mb_os_mtx_deinit(mutex_);
    buffer_.reset();
}

bool Items::read(std::uint32_t item, std::span<std::uint8_t> out) {
    const m2mb::Lock lock(mutex_);
    const std::uint32_t size = prepare(item, out.size());
    if (size == 0 || !wait(m2mb_nv_read(nv_, item, size, buffer_.get()))) return false;
    std::copy_n(buffer_.get(), out.size(), out.begin());
    return true;
}

bool Items::write(std::uint32_t item, std::span<const std::uint8_t> data) {
    const m2mb::Lock lock(mutex_);
    const std::uint32_t size = prepare(item, data.size());
    if (size == 0) return false;
    std::ranges::copy(data, buffer_.get());
    return wait(m2mb_nv_write(nv_, item, size, buffer_.get()));
}

void Items::ended(M2MB_NV_T*, std::uint32_t event, std::uint32_t, const void* record, void* items) {
    Items& self = *static_cast<Items*>(items);
    self.is_done_ = event == M2MB_NV_READ
                        ? static_cast<const M2MB_NV_READ_T*>(record)->success != 0
                        : static_cast<const M2MB_NV_WRITTEN_T*>(record)->success != 0;
    m2mb_os_ev_set(self.events_, kEnded, M2MB_OS_EV_SET);
}

// A cleared buffer for the item; its size, or 0 when the item is shorter than wanted.
std::uint32_t Items::prepare(std::uint32_t item, std::size_t wanted) {
    if (nv_ == nullptr && m2mb_nv_init(&nv_, ended, this) != m2mb::kDone) return 0;
    const std::uint32_t size = m2mb_nv_get_size(nv_, item);
    if (size < wanted) return 0;
    buffer_.reset(static_cast<std::uint8_t*>(m2mb_os_calloc(size)));
    return buffer_ != nullptr ? size : 0;
}

bool Items::wait(int started) {
    if (started != m2mb::kDone) return false;
    std::uint32_t flags;
    if (m2mb_os_ev_get(events_, kEnded, M2MB_OS_EV_GET_ANY_AND_CLEAR, &flags, kPatienceTicks) !=
        M2MB_OS_SUCCESS) {
        give_up();
        return false;
    }
    return is_done_;
}

// An answer that still comes finds no client, and so cannot pass for that of the next request.
void Items::give_up() {
    m2mb_nv_release(std::exchange(nv_, nullptr));
    m2mb_os_ev_set(events_, kEnded, M2MB_OS_EV_CLEAR);
}

}  // namespace rtc
