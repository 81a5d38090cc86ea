#include "m2m/fota/download/reception.h"

#include <algorithm>

#include "m2m/m2mb/trace/trace.h"
#include "platform/hw/entropy.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace fota {
namespace {

constexpr int kTries = 5;
constexpr std::uint32_t kLongestPauseMs = 60'000;

bool is_up(std::uint8_t cid) {
    std::uint8_t is_active = 0;
    return m2mb_pdp_get_status(nullptr, cid, &is_active) == m2mb::kDone && is_active;
}

bool m2mb_fota_ftp_pdp_activate(M2MB_PDP_T* pdp, std::uint8_t cid) {
    for (int tries = 0;; ++tries) {
        if (m2mb_pdp_activate_as_is(pdp, cid) == m2mb::kDone && is_up(cid)) return true;
        if (tries == kTries) break;
        sleep_for(kRetryDelayMs);
    }
    TRACE(ERROR, "Impossible to activate PDP\r\n");
    return false;
}

}  // namespace

Reception::Reception(std::uint8_t cid, std::uint32_t patience_ms)
    : cid_(cid),
      patience_(m2mb_os_ms2ticks(patience_ms)),
      last_news_(m2mb_os_getSysTicks()),
      has_begun_online_(has_context()) {}

bool Reception::hold_context() {
    const M2MB_PDP_CALLBACK ignore = [](M2MB_PDP_T*, std::uint32_t, std::uint8_t, void*) {};
    M2MB_PDP_T* pdp = nullptr;
    if (context_ == nullptr && m2mb_pdp_init(&pdp, ignore, nullptr) == m2mb::kDone) {
        context_.reset(pdp);
    }
    if (context_ == nullptr) {
        TRACE(ERROR, "m2mb_pdp_init did not return M2MB_RESULT_SUCCESS\r\n");
        return false;
    }
    const bool is_up = m2mb_fota_ftp_pdp_activate(context_.get(), cid_);
    has_begun_online_ |= is_up;
    return is_up;
}

bool Reception::has_context() const { return is_up(cid_); }

AreaWriter::Result Reception::take(std::span<const std::uint8_t> data) {
    const AreaWriter::Result result = writer_.write(data);
    is_stored_ = result == AreaWriter::Result::kDone;
    total_ += data.size();
    if (!data.empty()) pause_ms_ = kRetryDelayMs;
    if (total_ > furthest_) {
        furthest_ = total_;
        last_news_ = m2mb_os_getSysTicks();
    }
    return result;
}

void Reception::begin_again() {
    writer_.begin_again();
    total_ = 0;
}

AreaWriter::Result Reception::finish() {
    const AreaWriter::Result result = writer_.finish();
    is_stored_ = result == AreaWriter::Result::kDone;
    return result;
}

bool Reception::goes_on(M2MB_FOTA_STATUS status) {
    const bool is_cut_off = has_begun_online_ && !has_context();
    if (status == M2MB_FOTA_DOWNLOADED || !is_stored_ || (furthest_ == 0 && !is_cut_off)) {
        return false;
    }
    TRACE(LOG, "The download has broken off behind %u bytes", total_);
    if (is_cut_off) pause_ms_ = kRetryDelayMs;
    const std::uint32_t pause_ms = hw::spread(pause_ms_);
    pause_ms_ = std::min(2 * pause_ms_, kLongestPauseMs);
    do {  // with the tries of `hold_context`, an impatient download too outlives half a minute
        // Whoever has stored a package meanwhile waits for this end before he can install it.
        if (writer_.is_displaced() || m2mb_os_getSysTicks() - last_news_ >= patience_) return false;
        sleep_for(pause_ms);
    } while (!hold_context());
    return true;
}

}  // namespace fota
