// A ready-made driver for ports behind which lies a pair of byte queues with modem lines.
//
// A component describes its far side by a Wire; streams, watermark queues, callbacks and the I/O
// control commands of lines and flow are served here, for all such ports by one task.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/buses/sio/sio.h"

namespace sio {

enum Line : std::uint8_t { kDtr = 1, kRts = 2, kCd = 4, kRi = 8 };

// The calls come from the serving task, but for `attach` and the two of the last group.
class Wire {
  public:
    virtual bool attach() { return true; }  // a stream opens; false refuses it
    virtual void detach() {}                // it is closed

    virtual std::size_t write(std::span<const std::uint8_t> data) = 0;  // how many were taken
    virtual std::size_t peek(std::span<std::uint8_t> to) = 0;           // the next received bytes
    virtual void drop(std::size_t count) = 0;                           // removes them
    // Whether a packet stays one: written and read whole or not at all.
    virtual bool keeps_packets() const { return false; }
    virtual std::uint8_t lines() const = 0;  // those the far side drives now

    virtual void drive(Line line, bool on) = 0;
    // Commands of this wire only; also while no stream is open.
    virtual int ioctl(std::uint32_t, void*) { return -1; }

  protected:
    ~Wire() = default;
};

// Makes the ports known to the framework. `wire_of` is asked at each open; null: no such port now.
// The result of `sio_register_driver`.
int register_byte_ports(sio_port_id first, std::uint16_t count, Wire* (*wire_of)(sio_port_id port));

// Bytes, room or lines have changed on some wire. Also from interrupts.
void byte_ports_changed();

// The task's body. `byte_ports_init` comes before it and before everything that calls
// `byte_ports_changed`.
void byte_ports_init();
[[noreturn]] void serve_byte_ports();

}  // namespace sio
