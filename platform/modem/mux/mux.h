// The modem's end of the data multiplexer: frames of up to 8192 bytes on nine channels.
//
//     class Echo : public modem::MuxChannel {
//         using MuxChannel::MuxChannel;
//         void received(std::span<const std::uint8_t> frame) override { send(frame); }
//     };
//     Echo echo(0);
//
// Everything here runs in interrupt context, as the work of another processor. A channel is open
// once the firmware has opened it.
#pragma once

#include <cstdint>
#include <span>

#include "platform/modem/mux/packet.h"

namespace modem {

class MuxChannel {
  public:
    // One object a channel; a later one takes its place. `opened` is not called for a channel that
    // is open already.
    explicit MuxChannel(unsigned number);
    virtual ~MuxChannel();
    MuxChannel(const MuxChannel&) = delete;
    MuxChannel& operator=(const MuxChannel&) = delete;

    bool is_open() const;
    // False when the frame is dropped: the channel is closed, the frame is empty or too long, or
    // the firmware does not keep up.
    bool send(std::span<const std::uint8_t> frame);

  protected:
    friend class Mux;
    virtual void received(std::span<const std::uint8_t> frame) = 0;
    virtual void opened() {}

  private:
    const unsigned number_;
};

// How many bytes a second go up, as over a radio. 0, as at first: all at once.
void mux_uplink_rate(std::uint32_t bytes_per_second);

}  // namespace modem
