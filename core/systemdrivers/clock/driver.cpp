// The device: what clients ask of the driver.
#include <cstring>
#include <new>
#include <optional>

#include "core/memory/heap.h"
#include "core/systemdrivers/clock/image.h"
#include "core/systemdrivers/clock/nodes.h"
#include "core/systemdrivers/clock/selection.h"
#include "core/systemdrivers/clock/start.h"
#include "core/systemdrivers/clock/uart_clock.h"

namespace {

ClockDriverCtxt& context = clock_driver_context;

template <typename Node>
int find_by_name(std::span<Node> nodes, const char* name, Node** found) {
    if (name == nullptr || found == nullptr) return kClockBadArgument;
    for (Node& node : nodes) {
        if (std::strcmp(node.name, name) != 0) continue;
        *found = &node;
        return kClockOk;
    }
    return kClockUnknownName;
}

template <typename Node>
int check(const Node* node) {
    if (node == nullptr) return kClockBadArgument;
    return (node->flags & kClockInternal) != 0 ? kClockError : kClockOk;
}

bool wants_log(const ClockNode& clock, ClockFlag its, ClockGlobalFlag all) {
    return (clock.flags & its) != 0 || (context.flags & all) != 0;
}

// ---- Clocks

int get_clock(DalDeviceHandle*, const char* name, ClockNode** clock) {
    return find_by_name(context.all_clocks(), name, clock);
}

int enable_clock(DalDeviceHandle*, ClockNode* clock) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    return clock_enable(*clock);
}

int disable_clock(DalDeviceHandle*, ClockNode* clock) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    clock_disable(*clock);
    return kClockOk;
}

int set_frequency(DalDeviceHandle*, ClockNode* clock, std::uint32_t frequency, std::uint32_t match,
                  std::uint32_t* result) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    return clock_set_frequency(*clock, frequency, match, result);
}

int set_divider(DalDeviceHandle*, ClockNode* clock, std::uint32_t divider) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    hal(clock->hal->control, &HalClockControl::set_divider, *clock->hal, divider);
    clock_note(wants_log(*clock, kClockLogDivider, kLogDivider), "%s (Divider: %lu)", clock->name,
               divider);
    return kClockOk;
}

int invert(DalDeviceHandle*, ClockNode* clock, std::uint32_t inverted) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    if (clock->hal->control->invert == nullptr) return kClockNotSupported;
    ClockLock lock;
    clock->hal->control->invert(*clock->hal, inverted != 0);
    clock_note(wants_log(*clock, kClockLogInvert, kLogInvert), "%s (Inverted: %lu)", clock->name,
               inverted);
    return kClockOk;
}

int reset(DalDeviceHandle*, ClockNode* clock, std::uint32_t how) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    if (how > kClockPulse) return kClockBadArgument;
    ClockLock lock;
    const auto hold = [&](bool held) {
        hal(clock->hal->control, &HalClockControl::reset, *clock->hal, held);
        clock_note(wants_log(*clock, kClockLogReset, kLogReset),
                   held ? "%s (Reset: 1)" : "%s (Reset: 0)", clock->name);
    };
    if (how != kClockRelease) hold(true);
    if (how != kClockReset) hold(false);
    return kClockOk;
}

template <bool (*HalClockControl::*question)(const HalClock&)>
int ask(DalDeviceHandle*, ClockNode* clock, std::uint32_t* answer) {
    if (clock == nullptr || answer == nullptr) return kClockBadArgument;
    ClockLock lock;
    *answer = hal(clock->hal->control, question, *clock->hal);
    return kClockOk;
}

int get_frequency(DalDeviceHandle*, ClockNode* clock, std::uint32_t* hz) {
    if (clock == nullptr || hz == nullptr) return kClockBadArgument;
    ClockLock lock;
    return clock_domain_hz(*clock->domain, hz);
}

int measure(DalDeviceHandle*, ClockNode* clock, std::uint32_t* hz) {
    if (clock == nullptr || hz == nullptr) return kClockBadArgument;
    ClockLock lock;
    *hz = hal_measure(*clock->hal);
    return kClockOk;
}

int select_external(DalDeviceHandle*, ClockNode* clock, std::uint32_t hz, std::uint32_t input,
                    std::uint32_t divider, std::uint32_t m, std::uint32_t n,
                    std::uint32_t twice_d) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    constexpr std::uint32_t kMostDivider = 0xFF, kMostRatio = 0xFFFF;
    if (input >= kExternalSources || divider > kMostDivider || m > kMostRatio || n > kMostRatio ||
        twice_d > kMostRatio) {
        return kClockBadArgument;
    }
    void* block = heap::malloc(sizeof(ClockMuxConfigType));
    if (block == nullptr) return kClockNoMemory;
    const HalMuxConfig mux = {.source = static_cast<std::uint8_t>(kExternalSource + input),
                              .divider = static_cast<std::uint8_t>(divider),
                              .m = static_cast<std::uint16_t>(m),
                              .n = static_cast<std::uint16_t>(n),
                              .twice_d = static_cast<std::uint16_t>(twice_d)};
    ClockLock lock;
    return clock_domain_switch_to_own(*clock->domain,
                                      new (block) ClockMuxConfigType{hz, mux, kCornerNominal});
}

int configure(DalDeviceHandle*, ClockNode* clock, std::uint32_t configuration) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    if (configuration < 1 || configuration > 11) return kClockBadConfiguration;
    ClockLock lock;
    hal(clock->hal->control, &HalClockControl::configure, *clock->hal, configuration);
    return kClockOk;
}

int set_uart(DalDeviceHandle*, ClockNode* clock, std::uint32_t, std::uint32_t baud,
             std::uint32_t* hz) {
    const int allowed = check(clock);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    return clock_set_uart(*clock, baud, hz);
}

// ---- Power domains

int get_power_domain(DalDeviceHandle*, const char* name, ClockPowerDomainNode** domain) {
    return find_by_name(context.all_power_domains(), name, domain);
}

void log_power(const ClockPowerDomainNode& domain, const char* format) {
    clock_note((domain.flags & kPowerDomainLog) != 0 || (context.flags & kLogPowerDomains) != 0,
               format, domain.name);
}

int enable_power_domain(DalDeviceHandle*, ClockPowerDomainNode* domain) {
    const int allowed = check(domain);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    if (domain->references++ != 0) return kClockOk;
    hal(domain->hal->control, &HalPowerDomainControl::enable, *domain->hal);
    domain->is_on = true;
    log_power(*domain, "%s (Enabled: 1)");
    return kClockOk;
}

int disable_power_domain(DalDeviceHandle*, ClockPowerDomainNode* domain) {
    const int allowed = check(domain);
    if (allowed != kClockOk) return allowed;
    ClockLock lock;
    if (domain->references == 0 || --domain->references != 0) return kClockOk;
    if ((domain->flags & kPowerDomainNeverOff) != 0 ||
        (context.flags & kPowerDomainsNeverOff) != 0) {
        return kClockOk;
    }
    hal(domain->hal->control, &HalPowerDomainControl::disable, *domain->hal);
    domain->is_on = false;
    log_power(*domain, "%s (Enabled: 0)");
    return kClockOk;
}

// ---- Sources

int get_source(DalDeviceHandle*, const char* name, ClockSourceNode** source) {
    return find_by_name(context.all_sources(), name, source);
}

// The callers of an external source serialise by themselves.
struct SourceLock : std::optional<ClockLock> {
    explicit SourceLock(const ClockSourceNode& source) {
        if ((source.flags & kSourceExternal) == 0) emplace();
    }
};

int enable_source(DalDeviceHandle*, ClockSourceNode* source) {
    if (source == nullptr) return kClockBadArgument;
    const SourceLock lock(*source);
    clock_source_enable(*source, ClockNeed::kRequired);
    ++source->client_references;
    return kClockOk;
}

int disable_source(DalDeviceHandle*, ClockSourceNode* source) {
    if (source == nullptr) return kClockBadArgument;
    const SourceLock lock(*source);
    if (source->client_references == 0) return kClockOk;
    --source->client_references;
    clock_source_disable(*source, ClockNeed::kRequired, false);
    return kClockOk;
}

int set_source_frequency(DalDeviceHandle*, ClockSourceNode* source, std::uint32_t frequency,
                         std::uint32_t match, std::uint32_t* result) {
    if (source == nullptr) return kClockBadArgument;
    const ClockWish wish(frequency, match);
    const ClockSourceFreqConfigType* config = clock_select(
        source->board->frequencies, wish.hz, wish.match, [](const auto& entry) { return entry.hz; },
        [](const auto&) { return true; });
    if (config == nullptr) return kClockNotSupported;
    const SourceLock lock(*source);
    if (clock_source_configure(*source, *config) != kClockOk) return kClockFailed;
    if (result != nullptr) *result = config->hz / wish.unit;
    return kClockOk;
}

int get_source_frequency(DalDeviceHandle*, ClockSourceNode* source, std::uint32_t* hz) {
    if (source == nullptr || hz == nullptr) return kClockBadArgument;
    const SourceLock lock(*source);
    if (source->config == nullptr) return kClockNotConfigured;
    *hz = source->config->hz;
    return kClockOk;
}

// ---- The rest

int get_context(DalDeviceHandle*, ClockDriverCtxt** out) {
    if (out == nullptr) return kClockBadArgument;
    *out = &context;
    return kClockOk;
}

int log_state(DalDeviceHandle*, ULogHandle log, std::uint32_t flags) {
    if (log == nullptr) return kClockBadArgument;
    ClockLock lock;
    return clock_log_state(log, (flags & 1) != 0);
}

DalDriverContext<1> driver;
extern const ClockInterface kInterface;
constexpr ClockInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>, .init = clock_driver_init},
    .Clock_GetClockId = get_clock,
    .Clock_EnableClock = enable_clock,
    .Clock_DisableClock = disable_clock,
    .Clock_SetClockFrequency = set_frequency,
    .Clock_SetClockDivider = set_divider,
    .Clock_InvertClock = invert,
    .Clock_ResetClock = reset,
    .Clock_IsClockEnabled = ask<&HalClockControl::is_enabled>,
    .Clock_IsClockOn = ask<&HalClockControl::is_on>,
    .Clock_GetClockFrequency = get_frequency,
    .select_external_source = select_external,
    .Clock_GetPowerDomainId = get_power_domain,
    .Clock_EnablePowerDomain = enable_power_domain,
    .Clock_DisablePowerDomain = disable_power_domain,
    .nothing = dal_nothing<>,
    .driver_context = get_context,
    .processor_sleep = clock_processor_sleep,
    .processor_restore = clock_processor_restore,
    .Clock_CalcClockFrequency = measure,
    .configure_clock = configure,
    .set_uart_clock = set_uart,
    .Clock_LogState = log_state,
    .Clock_GetSourceId = get_source,
    .Clock_EnableSource = enable_source,
    .Clock_DisableSource = disable_source,
    .set_source_frequency = set_source_frequency,
    .get_source_frequency = get_source_frequency,
    .processor_at_voltage = clock_processor_at_voltage,
};
constexpr std::uint32_t kIds[] = {kClockDeviceId};

}  // namespace

const DalDriverInfo clock_driver = {kInterface.common.attach, 1, kIds};

void clk_regime_init() {
    DalDeviceHandle* device;
    const int result = DalSys_DeviceAttach(kClockDeviceId, &device);
    if (result != kDalOk) CLOCK_FATAL(result, 0, 0);
}
