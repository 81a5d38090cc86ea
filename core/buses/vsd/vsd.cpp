#include "core/buses/vsd/vsd.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "core/buses/sio/byte_port.h"
#include "core/kernel/mutexes.h"
#include "platform/bytes/ring.h"

namespace {

static_assert(std::size(kSioModemAt) == kVsdDevices);

constexpr bool is_uart(sio_port_id port) { return port == kSioUart1 || port == kSioUart2; }

class Device : public sio::Wire {
  public:
    // The parser sends in pieces of 4096 bytes and waits until there is room for one.
    ByteRing<16384> to_modem;
    ByteRing<16384> from_modem;
    m2m_vsd_tx_callback output = nullptr;
    sio_port_id linked = 0;
    bool flow_control = false;
    bool dtr = true;

    std::size_t write(std::span<const std::uint8_t> data) override {
        const std::size_t taken = from_modem.write(data);
        if (taken != 0 && output != nullptr) output(number());
        return taken;
    }
    std::size_t peek(std::span<std::uint8_t> to) override { return to_modem.peek(to); }
    void drop(std::size_t count) override { to_modem.drop(static_cast<std::uint32_t>(count)); }

    // The port of the parser shows a call by its data mode. The modem's ring line ends here.
    std::uint8_t lines() const override { return (dtr ? sio::kDtr : 0) | sio::kRts; }
    void drive(sio::Line, bool) override {}

    int ioctl(std::uint32_t command, void* parameter) override {
        switch (command) {
            case kSioBitRateSet:
            case kSioBitRateGet:
                return is_uart(linked) ? sio_port_ioctl(linked, command, parameter) : -1;
            case kSioFlowControlGet:
                if (parameter == nullptr) return -1;
                *static_cast<sio_flow_control*>(parameter) = {flow_control, flow_control};
                return 0;
            default:
                return -1;
        }
    }

  private:
    std::uint32_t number() const;
};

std::array<Device, kVsdDevices> devices;
kron_mutex_t users;  // more than one task may write into a device, or read from it
m2m_vsd_bridge bridge{};

std::uint32_t Device::number() const { return static_cast<std::uint32_t>(this - devices.data()); }

Device* find(std::uint32_t device) { return device < kVsdDevices ? &devices[device] : nullptr; }

sio_port_id port_of(std::uint32_t device) { return kSioVirtual + device; }

bool is_bridged(std::uint32_t device) {
    if (bridge.find_port == nullptr) return false;
    std::int16_t* stream = nullptr;
    bridge.find_port(port_of(device), &stream);
    return stream != nullptr;
}

}  // namespace

std::uint32_t m2m_vsd_rx_usr_data(std::uint32_t number, const void* buffer, std::uint32_t length) {
    Device* device = find(number);
    if (device == nullptr || buffer == nullptr) return 0;
    const Lock lock(users);
    const std::uint32_t taken =
        device->to_modem.write({static_cast<const std::uint8_t*>(buffer), length});
    if (taken != 0) sio::byte_ports_changed();
    return taken;
}

std::uint32_t m2m_vsd_get_pool_free_size(std::uint32_t number) {
    const Device* device = find(number);
    return device == nullptr ? 0 : device->to_modem.room();
}

std::uint32_t m2m_vsd_peek_usr_data(std::uint32_t number, void* buffer, std::uint32_t maximum) {
    const Device* device = find(number);
    if (device == nullptr || buffer == nullptr) return 0;
    return device->from_modem.peek({static_cast<std::uint8_t*>(buffer), maximum});
}

std::uint32_t m2m_vsd_tx_usr_data(std::uint32_t number, void* buffer, std::uint32_t maximum) {
    Device* device = find(number);
    if (device == nullptr || buffer == nullptr) return 0;
    const Lock lock(users);
    const std::uint32_t count = m2m_vsd_peek_usr_data(number, buffer, maximum);
    device->from_modem.drop(count);
    if (count != 0) sio::byte_ports_changed();
    return count;
}

int m2m_vsd_register_tx_cb(std::uint32_t number, m2m_vsd_tx_callback callback) {
    Device* device = find(number);
    if (device == nullptr) return 0;
    device->output = callback;
    return 1;
}

int m2m_vsd_link_phy_dev(std::uint32_t number, sio_port_id port, void*) {
    Device* device = find(number);
    const bool can_link = is_uart(port) || port == kSioUsbModem1 || port == kSioUsbModem2;
    if (device == nullptr || !can_link) return 0;
    device->linked = port;
    if (is_uart(port) && bridge.save_stream != nullptr) bridge.save_stream(port_of(number));
    return 1;
}

int m2m_vsd_set_flowctrl(std::uint32_t number, std::uint32_t enable) {
    Device* device = find(number);
    if (device == nullptr) return 0;
    device->flow_control = enable != 0;
    return 1;
}

void m2m_vsd_set_dtr(std::uint32_t number, bool on) {
    Device* device = find(number);
    if (device == nullptr || std::exchange(device->dtr, on) == on) return;
    sio::byte_ports_changed();
}

int m2m_vsd_vsd2smd(std::uint32_t number, std::uint32_t* index) {
    if (index == nullptr) return 0;
    *index = 0;
    if (find(number) == nullptr || !is_bridged(number)) return 0;
    *index = bridge.smd_to_index(kSioModemAt[number]);
    return *index != 0;
}

bool m2m_vsd_smd2vsd(std::uint32_t index, std::uint32_t* device) {
    if (device == nullptr || bridge.index_to_smd == nullptr) return false;
    const auto* channel = std::ranges::find(kSioModemAt, bridge.index_to_smd(index));
    const auto number = static_cast<std::uint32_t>(channel - std::begin(kSioModemAt));
    if (number == kVsdDevices || !is_bridged(number)) return false;
    *device = number;
    return true;
}

void m2m_vsd_connect_bridge(const m2m_vsd_bridge& to) { bridge = to; }

void m2m_vsd_init() {
    kron_pimutex_init(&users);
    sio::register_byte_ports(kSioVirtual, kVsdDevices,
                             [](sio_port_id port) -> sio::Wire* { return &devices[port & 0xFF]; });
}
