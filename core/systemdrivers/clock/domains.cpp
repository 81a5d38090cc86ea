// Domains: what feeds a group of clocks, and how fast.
#include "core/memory/heap.h"
#include "core/services/timetick/busywait.h"
#include "core/systemdrivers/clock/nodes.h"

namespace {

const ClockSourceFreqConfigType* source_config(const ClockDomainNode& domain) {
    return domain.config != nullptr ? domain.config->source : nullptr;
}

void vote(ClockDomainNode& domain, std::uint32_t corner, ClockNeed need) {
    if ((domain.flags & kDomainNoVoltage) == 0) clock_vote(domain.vote, corner, need);
}

void configure(const ClockDomainNode& domain, const HalMuxConfig& mux) {
    hal(domain.hal->control, &HalDomainControl::configure, *domain.hal, mux);
}

void use(ClockDomainNode& domain, ClockSourceNode* source, const ClockMuxConfigType& config) {
    if ((domain.flags & kDomainOwnsConfig) != 0) {
        heap::free(const_cast<ClockMuxConfigType*>(domain.config));
        domain.flags &= ~kDomainOwnsConfig;
    }
    domain.source = source;
    domain.config = &config;
}

void wait_for_root(const ClockDomainNode& domain) {
    const HalDomain& hardware = *domain.hal;
    for (std::uint32_t polls = 0; hal(hardware.control, &HalDomainControl::is_on, hardware);
         ++polls) {
        if (polls == kHalPolls) CLOCK_FATAL(kClockFailed, domain.hal->reg, 0);
        busywait(1);
    }
}

// For each kind of users that the domain has.
void enable_source(ClockDomainNode& domain, ClockSourceNode* source) {
    if (source == nullptr) return;
    for (const ClockNeed need : {ClockNeed::kRequired, ClockNeed::kSuppressible}) {
        if (domain.references.of(need) != 0) clock_source_enable(*source, need);
    }
}

void release_source(ClockDomainNode& domain, ClockSourceNode* source) {
    if (source == nullptr) return;
    for (const ClockNeed need : {ClockNeed::kRequired, ClockNeed::kSuppressible}) {
        if (domain.references.of(need) != 0) clock_source_disable(*source, need, false);
    }
}

}  // namespace

int clock_domain_enable(ClockDomainNode& domain, ClockNeed need) {
    if (domain.references.of(need) == 0) {
        const ClockSourceFreqConfigType* wanted = source_config(domain);
        if (domain.source != nullptr) {
            if (wanted != nullptr && clock_source_configure(*domain.source, *wanted) != kClockOk) {
                return kClockFailed;
            }
            clock_source_enable(*domain.source, need);
        }
        const bool is_stronger = !domain.references.any() || need == ClockNeed::kRequired;
        if (is_stronger && domain.config != nullptr) vote(domain, domain.config->corner, need);
    }
    ++domain.references.of(need);
    return kClockOk;
}

void clock_domain_disable(ClockDomainNode& domain, ClockNeed need, bool keep) {
    std::uint32_t& count = domain.references.of(need);
    if (count == 0 || --count != 0) return;
    if (domain.references.any()) {
        vote(domain, domain.vote.corner, domain.references.need());
    } else if (!keep) {
        if ((domain.flags & kDomainWaitsForRoot) != 0) wait_for_root(domain);
        vote(domain, kCornerOff, need);
    }
    if (domain.source != nullptr) clock_source_disable(*domain.source, need, keep);
}

int clock_domain_switch(ClockDomainNode& domain, const ClockMuxConfigType& config) {
    ClockSourceNode* source = clock_find_source(config.mux.source);
    if (source == nullptr || domain.hal->control->configure == nullptr) return kClockFailed;
    if (!domain.references.any()) {
        configure(domain, config.mux);
        use(domain, source, config);
        return kClockOk;
    }

    const ClockNeed need = domain.references.need();
    const std::uint32_t before = domain.vote.corner;
    if (config.corner > before) vote(domain, config.corner, need);
    if (config.source != nullptr && clock_source_configure(*source, *config.source) != kClockOk) {
        vote(domain, before, need);
        return kClockFailed;
    }
    ClockSourceNode* old = domain.source;
    if (source != old) enable_source(domain, source);
    configure(domain, config.mux);
    vote(domain, config.corner, need);
    if (source != old) release_source(domain, old);
    use(domain, source, config);
    return kClockOk;
}

int clock_domain_switch_to_own(ClockDomainNode& domain, ClockMuxConfigType* config) {
    const int result = clock_domain_switch(domain, *config);
    if (result == kClockOk) {
        domain.flags |= kDomainOwnsConfig;
    } else {
        heap::free(config);
    }
    return result;
}

std::uint32_t clock_mux_hz(const HalMuxConfig& mux, std::uint32_t source_hz) {
    std::uint64_t hz = source_hz;
    if (mux.divider > 2) hz = hz * 2 / mux.divider;
    if (mux.m > 1) hz *= mux.m;
    if (mux.n > 1) hz /= mux.n;
    return static_cast<std::uint32_t>(hz);
}

int clock_domain_hz(const ClockDomainNode& domain, std::uint32_t* hz) {
    if (domain.plan != nullptr || domain.config != nullptr) {
        if (domain.config == nullptr) return kClockNotConfigured;
        *hz = domain.config->hz;
        return kClockOk;
    }
    const HalMuxConfig mux =
        hal(domain.hal->control, &HalDomainControl::configuration, *domain.hal);
    const ClockSourceNode* source = clock_find_source(mux.source);
    if (source == nullptr || source->config == nullptr) return kClockFailed;
    *hz = clock_mux_hz(mux, source->config->hz);
    return kClockOk;
}
