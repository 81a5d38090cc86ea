// The modem's serial channels, one a port number of the firmware: two byte queues and the modem
// lines. The modem's code holds one end, the firmware's driver the other.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/bytes/ring.h"
#include "platform/hw/clock.h"

namespace modem {

inline constexpr unsigned kChannelLine = 201;  // the firmware's interrupt, rising edge

enum Line : std::uint8_t { kDtr = 1, kRts = 2, kCd = 4, kRi = 8 };

class ChannelEnd {
  public:
    ChannelEnd(ChannelEnd& other, bool packets) : other_(other), packets_(packets) {}
    ChannelEnd(const ChannelEnd&) = delete;
    ChannelEnd& operator=(const ChannelEnd&) = delete;

    // From now on `changed` is called, in interrupt context and soon after, when the other end has
    // written, read, moved a line, come or gone. The firmware's end gets `kChannelLine` raised.
    void attach(void (*changed)(void* context), void* context);
    void attach();
    void detach();  // drops the lines and what is left to read here
    bool attached() const { return attached_; }
    bool other_attached() const { return other_.attached(); }

    // How many bytes were taken. A packet is taken whole or not at all.
    std::size_t write(std::span<const std::uint8_t> data);
    // Copies what comes next and leaves it here until `drop`. A packet that does not fit: 0.
    std::size_t peek(std::span<std::uint8_t> to) const;
    void drop(std::size_t count);
    std::size_t read(std::span<std::uint8_t> to);
    std::size_t room() const;

    // What the other end has not read yet. The modem reports a command's end when it is 0.
    std::size_t unread() const { return out_.used(); }

    void drive(Line line, bool on);
    std::uint8_t lines() const { return other_.driven_; }  // those the other end drives

    bool keeps_packets() const { return packets_; }

  private:
    void note_change();

    ChannelEnd& other_;
    const bool packets_;
    bool attached_ = false;
    hw::Alarm alarm_;
    ByteRing<16384> out_;
    std::uint8_t driven_ = 0;
};

struct Channel {
    explicit Channel(bool packets) : modem(firmware, packets), firmware(modem, packets) {}

    ChannelEnd modem;     // sees DTR and RTS; drives CD and RI, and DTR while it is ready
    ChannelEnd firmware;  // the other way round
};

// Carries packets: the control messages of a USB host that uses the module as a modem.
inline constexpr std::uint16_t kControlChannel = 1074;

// For the modem's side, which may open any port.
Channel& channel(std::uint16_t port);

// For the firmware's side: the AT and control channels are always there, another one while the
// modem's side holds it. Null: there is none.
Channel* find_channel(std::uint16_t port);

}  // namespace modem
