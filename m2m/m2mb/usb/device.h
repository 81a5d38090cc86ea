// An open port with its queues, which a lender and its borrower share. Under the giant lock.
#pragma once

#include <span>

#include "core/buses/sio/sio.h"

namespace usb_family {

class Device {
  public:
    // `has_room` is called with the driver's locks held: it only wakes somebody.
    [[nodiscard]] bool open(sio_port_id port, sio_receive_callback received, void (*has_room)());
    void close();                              // waits, without the lock
    bool is_open() const { return is_open_; }  // until a close has ended
    const sio_open_type& record() const { return record_; }

    void hold(dsm_item_type* chain);
    std::uint32_t held() const { return held_; }  // bytes
    std::uint32_t read(std::span<std::uint8_t> to);

    // Returns what has found no room.
    [[nodiscard]] std::span<const std::uint8_t> send(std::span<const std::uint8_t> data);

  private:
    bool take_next();  // false: no packet is left to read
    bool send_piece(std::span<const std::uint8_t> piece);

    bool is_open_ = false;
    sio_open_type record_;
    void (*has_room_)() = nullptr;
    dsm_watermark_type outgoing_{};
    q_type outgoing_packets_{};
    dsm_item_type* current_ = nullptr;  // what is left of the packet that is being read
    q_type incoming_{};
    std::uint32_t held_ = 0;  // of all packets
};

}  // namespace usb_family
