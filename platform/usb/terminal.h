// A serial port of the PC, with the program that has it open.
#pragma once

#include <sys/uio.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "platform/hw/uart/host.h"

namespace usb {

class Terminal {
  public:
    // `news` is called when a transfer may get on, or the port or its speed has changed; also in
    // interrupts.
    Terminal(std::unique_ptr<hw::UartHost> host, void (*news)());
    ~Terminal();

    bool is_open() const { return is_open_; }
    std::uint32_t bit_rate() const { return bit_rate_; }

    std::size_t read(std::span<std::uint8_t> to);
    std::size_t write(std::span<const iovec> data);

  private:
    void fill();
    void look();
    void look_at_speed();
    void settle();
    void unwatch();

    const std::unique_ptr<hw::UartHost> host_;
    void (*const news_)();
    bool is_open_ = false;
    bool may_read_ = false;
    bool may_write_ = true;
    std::uint32_t bit_rate_ = 0;
    std::array<std::uint8_t, 4096> buffer_;
    std::span<const std::uint8_t> unread_;  // of `buffer_`
};

}  // namespace usb
