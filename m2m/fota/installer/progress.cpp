#include "m2m/fota/installer/progress.h"

#include <algorithm>

#include "m2m/fota/installer/context.h"

namespace installer {

Progress progress;

namespace {

constexpr std::uint32_t kWhole = 100;

std::uint32_t share(std::uint32_t of, std::uint64_t done, std::uint64_t total) {
    return total == 0 ? 0 : of * std::min(done, total) / total;
}

std::uint32_t weight_of_verifying() {
    switch (vcmG.operation) {
        case kVerifyOld:
        case kVerifyNew:
        case kVerifySource:
            return kWhole;
        case kUpdateWithoutScout:
            return 0;
        default:
            return kWhole / 5;
    }
}

std::uint32_t percentage() {
    const Progress::Counters& now = progress.now;
    const std::uint32_t weight = weight_of_verifying();
    const std::uint64_t bytes =
        now.bytes_done + share(now.bytes_at_work, now.half_steps, now.half_steps_total);
    const std::uint32_t own = share(weight, now.sectors_verified, now.sectors_total) +
                              share(kWhole - weight, bytes, now.bytes_total);
    return share(kWhole, progress.sections_done * kWhole + own,
                 progress.sections_expected * kWhole);
}

}  // namespace

bool kv_progress_update() {
    const std::uint32_t percent = percentage();
    if (percent <= progress.reported) return ok();
    progress.reported = percent;
    if (!is_set(kNoProgress)) vcmG.device.services->progress(vcmG.device.user, percent);
    return kick_watchdog() && ok();
}

bool count_verified_sector() {
    ++progress.now.sectors_verified;
    return kv_progress_update();
}

void kv_progress_reset() { progress.now = {}; }
void kv_progress_reset_all() { progress = {}; }

}  // namespace installer
