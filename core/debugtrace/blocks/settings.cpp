// The blocks that only keep settings: hardware events, cross triggers, aggregators and monitors.
#include <algorithm>

#include "core/debugtrace/blocks/blocks.h"
#include "platform/hw/trace/trace.h"

namespace {

namespace trace = hw::trace;

int set_bit(std::uint32_t& word, unsigned bit, bool on) {
    word = on ? word | 1u << bit : word & ~(1u << bit);
    return kDalOk;
}

// ---- Hardware events

int enable_events(DalDeviceHandle*) {
    trace::event_block.enabled = true;
    return kDalOk;
}

// This board routes no signal at boot.
int apply_boot_configuration(DalDeviceHandle* block) {
    trace::event_block.registers = {};
    return enable_events(block);
}

int set_event_register(DalDeviceHandle*, std::uint32_t address, std::uint32_t value) {
    const std::uint32_t offset = address - trace::kEventBlock;
    if (offset >= trace::kEventBlockSize) return kHweventForeignAddress;
    if (offset % 4 != 0) return kHweventUnaligned;
    trace::event_block.registers[offset / 4] = value;
    return kDalOk;
}

// ---- Cross triggers

template <bool kOn>
int map_trigger(DalDeviceHandle*, const char* name, bool output, std::uint8_t trigger,
                std::uint8_t channel) {
    trace::Triggers* block = trace::triggers(name);
    if (block == nullptr || trigger >= block->inputs.size() || channel >= block->kChannels) {
        return kDalFailure;
    }
    return set_bit((output ? block->outputs : block->inputs)[trigger], channel, kOn);
}

int reset_triggers(DalDeviceHandle*, const char* name) {
    trace::Triggers* block = trace::triggers(name);
    if (block == nullptr) return kDalFailure;
    *block = {};
    return kDalOk;
}

int query_triggers(DalDeviceHandle*, const char* name, std::uint8_t what,
                   std::span<std::uint32_t> words, std::uint32_t* count) {
    const trace::Triggers* block = trace::triggers(name);
    if (block == nullptr || what > kCtiChannels) return kDalFailure;
    const std::span<const std::uint32_t> all[] = {
        block->inputs, block->outputs, {&block->active, 1}};
    *count = std::min(all[what].size(), words.size());
    std::ranges::copy(all[what].first(*count), words.begin());
    return kDalOk;
}

int set_channel(DalDeviceHandle*, const char* name, std::uint8_t channel, bool active) {
    trace::Triggers* block = trace::triggers(name);
    if (block == nullptr || channel >= block->kChannels) return kDalFailure;
    return set_bit(block->active, channel, active);
}

// ---- Aggregators and monitors

int set_monitor_port(DalDeviceHandle*, const char* name, bool enable) {
    const trace::Monitor* monitor = trace::monitor(name);
    if (monitor == nullptr) return kDalFailure;
    return set_bit(trace::aggregator(monitor->aggregator)->ports, monitor->port, enable);
}

int set_aggregator(DalDeviceHandle*, const char* name, std::uint8_t setting, std::uint32_t value) {
    trace::Aggregator* block = trace::aggregator(name);
    if (block == nullptr || setting >= block->settings.size()) return kDalFailure;
    block->settings[setting] = value;
    return kDalOk;
}

int set_dataset(DalDeviceHandle*, const char* name, std::uint8_t dataset, bool enable) {
    trace::Monitor* monitor = trace::monitor(name);
    if (monitor == nullptr || dataset >= 32) return kDalFailure;
    return set_bit(monitor->datasets, dataset, enable);
}

std::uint32_t* monitor_setting(const char* name, std::uint8_t bank, std::uint8_t setting) {
    trace::Monitor* monitor = trace::monitor(name);
    if (monitor == nullptr || bank >= monitor->settings.size()) return nullptr;
    auto& settings = monitor->settings[bank];
    return setting < settings.size() ? &settings[setting] : nullptr;
}

int get_monitor(DalDeviceHandle*, const char* name, std::uint8_t bank, std::uint8_t setting,
                std::uint32_t* value) {
    const std::uint32_t* word = monitor_setting(name, bank, setting);
    if (word == nullptr) return kDalFailure;
    *value = *word;
    return kDalOk;
}

int set_monitor(DalDeviceHandle*, const char* name, std::uint8_t bank, std::uint8_t setting,
                std::uint32_t value) {
    std::uint32_t* word = monitor_setting(name, bank, setting);
    if (word == nullptr) return kDalFailure;
    *word = value;
    return kDalOk;
}

DalDriverContext<1> hwevent_context, cti_context, tpda_context, tpdm_context;
extern const HweventInterface kHwevent;
extern const CtiInterface kCti;
extern const TpdaInterface kTpda;
extern const TpdmInterface kTpdm;

constexpr HweventInterface kHwevent = {
    .common = {.attach = dal_attach<hwevent_context, kHwevent>},
    .enable = enable_events,
    .apply_boot_configuration = apply_boot_configuration,
    .set_register = set_event_register,
};
constexpr CtiInterface kCti = {
    .common = {.attach = dal_attach<cti_context, kCti>},
    .map = map_trigger<true>,
    .unmap = map_trigger<false>,
    .reset = reset_triggers,
    .query = query_triggers,
    .set = set_channel,
};
constexpr TpdaInterface kTpda = {
    .common = {.attach = dal_attach<tpda_context, kTpda>},
    .set_port = set_monitor_port,
    .set = set_aggregator,
};
constexpr TpdmInterface kTpdm = {
    .common = {.attach = dal_attach<tpdm_context, kTpdm>},
    .set_dataset = set_dataset,
    .get = get_monitor,
    .set = set_monitor,
};

}  // namespace

const DalDriverInfo hwevent_driver = {kHwevent.common.attach, 0, nullptr};
const DalDriverInfo cti_driver = {kCti.common.attach, 0, nullptr};
const DalDriverInfo tpda_driver = {kTpda.common.attach, 0, nullptr};
const DalDriverInfo tpdm_driver = {kTpdm.common.attach, 0, nullptr};
