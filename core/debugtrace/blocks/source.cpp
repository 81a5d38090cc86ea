// The source, its ports and the funnels.
#include "core/debugtrace/blocks/blocks.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/trace/trace.h"

namespace {

using hw::trace::source;

int is_present(DalDeviceHandle*) { return source.is_fused_off ? kDalFailure : kDalOk; }

int get(DalDeviceHandle*, trace_source_item item, std::uint32_t* value) {
    switch (item) {
        case kTraceSourceEnabled:
            *value = source.enabled;
            return kDalOk;
        case kTraceSourceHardwareEvents:
            *value = source.hardware_events;
            return kDalOk;
        case kTraceSourceStampPeriod:
            *value = source.stamp_period;
            return kDalOk;
        case kTraceSourceStamp:
            *value = source.stamp;
            return kDalOk;
    }
    return kDalFailure;
}

int set(DalDeviceHandle*, trace_source_item item, std::uint32_t value) {
    switch (item) {
        case kTraceSourceEnabled:
            source.enabled = value != 0;
            return kDalOk;
        case kTraceSourceHardwareEvents:
            source.hardware_events = value != 0;
            return kDalOk;
        case kTraceSourceStampPeriod:
            source.stamp_period = value;
            return kDalOk;
        case kTraceSourceStamp:
            source.stamp = value;
            return kDalOk;
    }
    return kDalFailure;
}

int save_registers(DalDeviceHandle*, std::span<std::uint8_t> to, std::uint32_t* length) {
    ByteWriter out(to);
    out.le32(source.enabled);
    out.le32(source.hardware_events);
    out.le32(source.stamp_period);
    out.le32(source.stamp);
    *length = out.size();
    return out.ok() ? kDalOk : kDalFailure;
}

int allocate_port(DalDeviceHandle*, std::uint8_t* port) {
    while (*port < hw::trace::kPorts && (hw::trace::taken_ports >> *port & 1) != 0) ++*port;
    if (*port >= hw::trace::kPorts || (hw::trace::failing_ports >> *port & 1) != 0) {
        return kDalFailure;
    }
    hw::trace::taken_ports |= 1 << *port;
    return kDalOk;
}

int free_port(DalDeviceHandle*, std::uint8_t port) {
    if (port >= hw::trace::kPorts) return kDalFailure;
    hw::trace::taken_ports &= ~(1 << port);
    return kDalOk;
}

int set_funnel_port(DalDeviceHandle*, const char* name, bool enable) {
    bool* port = hw::trace::funnel_port(name);
    if (port == nullptr) return kDalFailure;
    *port = enable;
    return kDalOk;
}

DalDriverContext<1> source_context, ports_context, funnel_context;
extern const TraceSourceInterface kSource;
extern const TracePortsInterface kPorts;
extern const TraceFunnelInterface kFunnel;

constexpr TraceSourceInterface kSource = {
    .common = {.attach = dal_attach<source_context, kSource>, .init = is_present},
    .get = get,
    .set = set,
    .save_registers = save_registers,
};
constexpr TracePortsInterface kPorts = {
    .common = {.attach = dal_attach<ports_context, kPorts>,
               .init = is_present,
               .info = dal_info<kTracePortsVersion>},
    .allocate = allocate_port,
    .free = free_port,
};
constexpr TraceFunnelInterface kFunnel = {
    .common = {.attach = dal_attach<funnel_context, kFunnel>},
    .set_port = set_funnel_port,
};

}  // namespace

const DalDriverInfo trace_source_driver = {kSource.common.attach, 1, &kTraceSourceId};
const DalDriverInfo trace_ports_driver = {kPorts.common.attach, 1, &kTracePortsId};
const DalDriverInfo trace_funnel_driver = {kFunnel.common.attach, 1, &kTraceFunnelId};
