// The levels of the processor's clock.
#include "core/systemdrivers/clock/image.h"
#include "platform/kernel/kernel.h"

namespace {

ClockImageCtxt& image = clock_image;

void ask_rail(std::uint32_t corner) {
    if (image.rail == nullptr) CLOCK_FATAL(corner, 0, 0);
    npa_issue_scalar_request(image.rail, corner);
}

int change_to(const ClockMuxConfigType& config) {
    ClockDomainNode& domain = *image.clock->domain;
    ClockSourceNode* old = domain.source;
    ClockSourceNode* source = clock_find_source(config.mux.source);
    if (source == nullptr) return kClockFailed;
    if (source != old) clock_source_enable(*source, ClockNeed::kSuppressible);

    const std::uint32_t before = domain.vote.corner;
    if (config.corner > before) ask_rail(config.corner);
    if (config.source != nullptr && clock_source_configure(*source, *config.source) != kClockOk) {
        if (config.corner > before) ask_rail(before);
        if (source != old) clock_source_disable(*source, ClockNeed::kSuppressible, false);
        return kClockFailed;
    }
    hal(domain.hal->control, &HalDomainControl::configure, *domain.hal, config.mux);
    if (config.corner < before) ask_rail(config.corner);

    if (source != old && old != nullptr) {
        clock_source_disable(*old, ClockNeed::kSuppressible, false);
    }
    domain.source = source;
    domain.config = image.config = &config;
    domain.vote = {config.corner, ClockNeed::kSuppressible};
    return kClockOk;
}

}  // namespace

const ClockMuxConfigType& clock_cpu_level_for(std::uint32_t khz) {
    std::uint32_t index = image.lowest;
    while (index < image.highest && clock_khz(image.level(index)) < khz) ++index;
    return image.level(index);
}

const ClockMuxConfigType* clock_cpu_level_at(std::uint32_t corner, std::uint32_t most_khz) {
    const ClockMuxConfigType* found = nullptr;
    for (std::uint32_t index = image.lowest; index <= image.highest; ++index) {
        const ClockMuxConfigType& level = image.level(index);
        if (level.corner <= corner && clock_khz(level) <= most_khz) found = &level;
    }
    return found;
}

int clock_cpu_switch(const ClockMuxConfigType& config) {
    ClockLock lock;
    return &config == image.config ? kClockOk : change_to(config);
}

int clock_processor_sleep(DalDeviceHandle*, std::uint32_t mode, std::uint32_t flags) {
    if (image.config == nullptr || mode > 1) return kClockFailed;
    if ((flags & kClockSleepLevel) != 0) {
        const ClockMuxConfigType* present = image.config;
        if (clock_cpu_switch(image.level(image.board->sleep_level)) != kClockOk) {
            return kClockFailed;
        }
        if (image.saved == nullptr) image.saved = present;
    }
    if (mode == 0) {
        kernel::wait_for_interrupt();
        return kClockOk;
    }
    const std::uint32_t kind = (flags & kClockSleepDeeper) != 0 ? 2 : 1;
    const kernel::Status result = kernel::power_collapse(kind, flags & kClockSleepOption);
    return result == kernel::kSuccess ? kClockOk : kClockFailed;
}

int clock_processor_restore(DalDeviceHandle*) {
    if (image.saved == nullptr) return kClockOk;
    if (clock_cpu_switch(*image.saved) != kClockOk) return kClockFailed;
    image.saved = nullptr;
    return kClockOk;
}
