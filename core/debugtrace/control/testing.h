// For tests of the hardware trace: its devices and resources, its start-up rows, and requests.
// TEST_NEEDS core/systemdrivers/chip platform/hw/trace.
#pragma once

#include <string>
#include <vector>

#include "core/debugtrace/blocks/blocks.h"
#include "core/debugtrace/control/control.h"
#include "core/debugtrace/tracer/tracer.h"
#include "core/power/npa/resource.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/bytes/testing.h"
#include "platform/hw/trace/records.h"
#include "platform/hw/trace/trace.h"

namespace testing_trace {

inline const std::vector<testing_dal::Device> kDevices = {
    {"DALDEVICEID_CTI", &cti_driver},   {"DALDEVICEID_HWEVENT", &hwevent_driver},
    {"DALDEVICEID_TMC", &tmc_driver},   {"DALDEVICEID_TPDA", &tpda_driver},
    {"DALDEVICEID_TPDM", &tpdm_driver}, {nullptr, &trace_source_driver},
    {nullptr, &trace_ports_driver},     {nullptr, &trace_funnel_driver},
    {nullptr, &chip_info_driver}};

inline std::uint32_t clock_vote = 0, card_vote = 0;

template <std::uint32_t& kVote>
void define_resource(const char* name) {
    static npa_resource_definition resource = {
        .name = name, .units = "on", .max = 1, .plugin = &npa_max_plugin};
    static npa_node_definition node = {
        .name = name,
        .driver = [](npa_resource*, npa_client*, std::uint32_t state) { return kVote = state; },
        .resource_count = 1,
        .resources = &resource};
    npa_define_node(&node, nullptr, nullptr, nullptr);
}

// Once the device access layer has `kDevices`, and `npa_init` has run.
inline void start() {
    define_resource<clock_vote>("/clk/dbgss");
    define_resource<card_vote>("/pmic/client/sd");
    tracer_start();
    dbgss_dump_init();
    dbgss_control_init();
}

// The response to a request, both in hexadecimal. In the diagnostic task.
inline std::string ask(std::string_view request) {
    static std::string response;
    const std::string bytes = testing_bytes::from_hex(request);
    response.clear();
    diagpkt_process(bytes.data(), bytes.size(),
                    [](const void* data, std::size_t size, std::uint32_t) {
                        if (data != nullptr) response.assign(static_cast<const char*>(data), size);
                    });
    diagpkt_rsp_q_drain();
    return testing_bytes::to_hex(response);
}

// What the RAM buffer holds, while it has not wrapped.
inline std::vector<hw::trace::Record> in_ram() {
    const hw::trace::Ring& ring = hw::trace::controller.ram;
    return hw::trace::read_records(ByteReader(ring.memory.first(ring.write_at)));
}

}  // namespace testing_trace
