// A hardware port as both roads to it see it: who has it, its settings, and its bytes.
#pragma once

#include <cstdint>
#include <span>

#include "core/buses/uart/uart.h"

namespace uart {

struct Settings {
    std::uint32_t rate = 115200;
    bool flow_control = false;
    std::uint8_t format[3] = {0, 1, 3};
    bool loopback = false;
};

class Port {
  public:
    // Also from interrupts: bytes, room or lines have changed.
    using Changed = void (*)(Port& port);

    std::uint32_t number() const;
    bool exists() const;
    bool claim(Changed changed);  // false: somebody has it
    void release();

    const Settings& settings() const { return settings_; }
    bool set_rate(std::uint32_t rate);
    void set_flow_control(bool on);
    void set_loopback(bool on);
    bool set_format(std::uint32_t which, std::uint32_t code);

    // How many bytes there were, or were taken. `changed` is called when there is more to do after
    // fewer than asked for.
    std::size_t read(std::span<std::uint8_t> to);
    std::size_t write(std::span<const std::uint8_t> data);

    void on_interrupt();

  private:
    void wait_for(std::uint32_t events);

    Changed changed_ = nullptr;
    std::uint32_t awaited_ = 0;  // events of the hardware
    Settings settings_;
};

Port* port_of(std::uint32_t number);  // null: this board has none

void sio_ports_init();

}  // namespace uart
