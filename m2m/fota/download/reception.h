// What has come of a package, over one connection or several. A server may restart, and a device
// that moves gets another address: then a download goes on with the bytes that it lacks.
//
//     Reception reception(cid, 300'000);  // when the package is ordered: there is a network then
//     do {
//         status = ...;  // connects, and asks for what follows the first `total()` bytes
//     } while (reception.goes_on(status));
#pragma once

#include <memory>
#include <span>

#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/download/protocols.h"
#include "m2m/m2mb/pdp/pdp.h"

namespace fota {

class Reception {
  public:
    Reception(std::uint8_t cid, std::uint32_t patience_ms);

    bool ok() const { return writer_.ok(); }
    // Brings the data context up, or joins it, for as long as this lives.
    [[nodiscard]] bool hold_context();
    bool has_context() const;  // false: a connection over it will not come back

    std::uint32_t total() const { return total_; }
    AreaWriter::Result take(std::span<const std::uint8_t> data);
    void begin_again();  // the server sends the first byte once more
    AreaWriter::Result finish();

    // After a visit to the server: whether another one is to follow, now. That is so when bytes
    // have come, but not all, or when the context has ended; until there has been nothing new for
    // the time that was given. The context is up again by then. Pauses grow while the server
    // sends nothing: one that comes back, or has too much to do, is asked by a whole fleet.
    [[nodiscard]] bool goes_on(M2MB_FOTA_STATUS status);
    // The download's, when none follows. Why the last visit has failed matters less than that some
    // of the package has come, and has been written over an older one: that is `broken_off`.
    M2MB_FOTA_STATUS outcome(M2MB_FOTA_STATUS last, M2MB_FOTA_STATUS broken_off) const {
        const bool has_ended = last == M2MB_FOTA_DOWNLOADED || last == M2MB_FOTA_NOT_STORED;
        return has_ended || furthest_ == 0 ? last : broken_off;
    }

  private:
    const std::uint8_t cid_;
    const std::uint32_t patience_;  // in system ticks, as the next
    std::uint32_t last_news_;
    std::uint32_t pause_ms_ = kRetryDelayMs;
    AreaWriter writer_;
    bool has_begun_online_, is_stored_ = true;
    std::uint32_t total_ = 0, furthest_ = 0;
    std::unique_ptr<M2MB_PDP_T, decltype(&m2mb_pdp_release)> context_{nullptr, m2mb_pdp_release};
};

}  // namespace fota
