#include "core/power/icb/bus_settings.h"

#include "core/memory/heap.h"
#include "core/power/icb/config.h"
#include "core/power/icb/properties.h"
#include "core/power/npa/resource.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "platform/hw/registers.h"

using icb::board_list;

namespace {

// Where a kind of bus has the settings of its ports.
struct Layout {
    std::uint32_t first_master, first_slave, stride;
    std::uint32_t mode, priority, bandwidth;
};
constexpr Layout kLayouts[] = {
    {0x1000, 0x2000, 0x100, 0x0, 0x4, 0x8},  // kIcbMemoryBus
    {0x1000, 0x3000, 0x80, 0xC, 0x8, 0x10},  // kIcbNetworkBus
};

constexpr std::uint32_t kOn = 1;

std::uint32_t control_word;  // its address
npa_client** clocks;         // a vote on each clock that the settings need
bool complete;

void find_control_word() {
    const IcbControlWord& word = board_list<IcbControlWord>("icb_cfg_tcsr_info").front();
    DalDeviceHandle* mapping;
    int result = DalSys_DeviceAttach(kRegisterMappingId, &mapping);
    if (result == kDalOk) {
        result = dal_call(mapping, &RegisterMappingInterface::map_block, word.block, &control_word);
        DalSys_DeviceDetach(mapping);
    }
    if (result != kDalOk) ERR_FATAL("icbcfg", __LINE__, result, 0, 0);
    control_word += word.offset;
}

void program_buses() {
    hw::write32(control_word, board_list<IcbControlWord>("icb_cfg_tcsr_info").front().value);
    for (const IcbBus& bus : board_list<IcbBus>("icb_cfg_bus_list", "icb_cfg_bus_count")) {
        if (bus.kind != kIcbFixedBus) hw::write32(bus.address, bus.control);
    }
}

using PortWriter = void (*)(std::uint32_t registers, const Layout&, const IcbPortSettings&);

void write_mode(std::uint32_t registers, const Layout& layout, const IcbPortSettings& port) {
    hw::write32(registers + layout.mode, port.mode);
}

// These registers need their clocks.
void write_qos(std::uint32_t registers, const Layout& layout, const IcbPortSettings& port) {
    hw::write32(registers + layout.priority, port.priority);
    hw::write32(registers + layout.bandwidth, port.bandwidth);
    write_mode(registers, layout, port);
}

void program_ports(std::span<const IcbPortSettings> ports, std::uint32_t Layout::*first,
                   PortWriter write) {
    for (const IcbPortSettings& port : ports) {
        const IcbBus& bus = board_list<IcbBus>("icb_cfg_bus_list")[port.bus];
        if (bus.kind == kIcbFixedBus) continue;
        const Layout& layout = kLayouts[bus.kind];
        write(bus.address + layout.*first + layout.stride * port.port, layout, port);
    }
}

void program_masters(PortWriter write) {
    program_ports(board_list<IcbPortSettings>("icb_cfg_master_list", "icb_cfg_master_count"),
                  &Layout::first_master, write);
}

void program_qos() {
    program_ports(board_list<IcbPortSettings>("icb_cfg_slave_list", "icb_cfg_slave_count"),
                  &Layout::first_slave, write_qos);
    program_masters(write_qos);
}

std::span<const char* const> clock_names() {
    return board_list<const char*>("icb_cfg_clock_node_list", "icb_cfg_clk_count");
}

void finish(void*, std::uint32_t, void*, std::uint32_t) {
    const auto names = clock_names();
    clocks = static_cast<npa_client**>(heap::calloc(names.size(), sizeof(npa_client*)));
    if (clocks == nullptr) ERR_FATAL("icbcfg", __LINE__, names.size(), 0, 0);
    for (std::size_t i = 0; i < names.size(); ++i) {
        clocks[i] =
            npa_create_sync_client(names[i], "/icb/axicfg", NPA_CLIENT_REQUIRED, 0, nullptr);
        if (clocks[i] == nullptr) ERR_FATAL("icbcfg", __LINE__, names[i], 0, 0);
        npa_issue_scalar_request(clocks[i], kOn);
    }
    program_qos();
    complete = true;
    npa_define_marker("/bus/axicfg/inited");
}

}  // namespace

void icb::start_buses() {
    find_control_word();
    program_buses();
    program_masters(write_mode);
    npa_define_marker("/bus/masters/inited");
    const auto names = clock_names();
    npa_resources_available(names.data(), names.size(), finish, nullptr);
}

bool icb::restore_buses() {
    if (!complete) return false;
    for (std::size_t i = 0; i < clock_names().size(); ++i) {
        npa_issue_scalar_request_unconditional(clocks[i], kOn);
    }
    program_buses();
    program_qos();
    return true;
}
