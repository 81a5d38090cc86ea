// The road through SIO streams.
#include <algorithm>
#include <array>
#include <cstring>

#include "core/buses/sio/bit_rates.h"
#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/port.h"

namespace uart {
namespace {

class UartWire : public sio::Wire {
  public:
    Port* port = nullptr;

    bool attach() override {
        if (!port->claim([](Port&) { sio::byte_ports_changed(); })) return false;
        waiting_ = 0;
        return true;
    }
    void detach() override { port->release(); }

    std::size_t write(std::span<const std::uint8_t> data) override { return port->write(data); }

    // The hardware gives each byte once, so what is only looked at stays here.
    std::size_t peek(std::span<std::uint8_t> to) override {
        if (waiting_ < to.size()) waiting_ += port->read(std::span(bytes_).subspan(waiting_));
        const std::size_t count = std::min(to.size(), waiting_);
        if (count != 0) std::memcpy(to.data(), bytes_.data(), count);
        return count;
    }
    void drop(std::size_t count) override {
        waiting_ -= count;
        std::memmove(bytes_.data(), bytes_.data() + count, waiting_);
    }

    std::uint8_t lines() const override {
        const std::uint32_t on = uart_get_lines(port->number());
        return ((on & UART_DTR) != 0 ? sio::kDtr : 0) | ((on & UART_CTS) != 0 ? sio::kRts : 0);
    }
    void drive(sio::Line line, bool on) override {
        const std::uint32_t own = line == sio::kDtr   ? UART_DSR
                                  : line == sio::kRts ? UART_RTS
                                  : line == sio::kCd  ? UART_CD
                                                      : UART_RI;
        uart_set_lines(port->number(), own, on);
    }

    int ioctl(std::uint32_t command, void* parameter) override {
        if (parameter == nullptr) return -1;
        auto& flow = *static_cast<sio_flow_control*>(parameter);
        auto& rate = *static_cast<std::uint16_t*>(parameter);
        const Settings& settings = port->settings();
        switch (command) {
            case kSioFlowControlSet:
                port->set_flow_control(flow.tx != 0);
                return 0;
            case kSioFlowControlGet:
                flow.tx = flow.rx = settings.flow_control;
                return 0;
            case kSioBitRateSet:
                return port->set_rate(sio_bit_rate_of(rate)) ? 0 : -1;
            case kSioBitRateGet:
                rate = sio_bit_rate_code(settings.rate);
                return 0;
            default:
                return -1;
        }
    }

  private:
    std::array<std::uint8_t, 4096> bytes_;
    std::size_t waiting_ = 0;
};

std::array<UartWire, kUartPorts> wires;

sio::Wire* wire_of(sio_port_id id) {
    UartWire& wire = wires[id - kSioUart1];
    wire.port = port_of(id - kSioUart1);
    return wire.port == nullptr ? nullptr : &wire;
}

}  // namespace

void sio_ports_init() { sio::register_byte_ports(kSioUart1, kUartPorts, wire_of); }

}  // namespace uart
