// A serial port of the module: two queues, and a deferred routine that moves bytes between them and
// the device and calls the port's user.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "core/buses/dsr/routine.h"
#include "core/kernel/timers.h"
#include "m2m/serial/hw_asc.h"
#include "m2m/serial/tal_io.h"
#include "platform/bytes/ring.h"

namespace serial {

class Port {
  public:
    bool open();  // true also for one that is open
    bool is_open() const { return open_; }
    std::uint32_t number() const;  // from 1

    // The number of bytes queued. `report` asks for HW_ASC_TRANSMITTED when all have left.
    std::uint32_t send(std::span<const std::uint8_t> data, bool report);
    std::uint32_t room() const { return to_host_.room(); }
    void discard();
    void suspend(bool on);
    bool suspended() const { return suspended_; }

    std::uint32_t receive(std::span<std::uint8_t> to);
    std::uint32_t waiting() const { return from_host_.used(); }
    void resume();
    void set_callback(hw_asc_callback callback);
    void set_event_character(bool on, std::uint8_t character);
    bool has_hung_up() const { return has_hung_up_; }

    bool set_flow(std::uint32_t flow);
    hw_asc_config config() const;
    void set_online(bool on);
    void set_prompt(bool on) { prompt_ = on; }

    bool ioctl(std::uint32_t request, std::uint32_t argument);
    std::uint32_t device_handle() const;

    void look_again() { routine_.request(); }

  private:
    bool open_device();
    bool prepare();
    void on_device_event(std::uint32_t event);

    void work();
    void take_input();
    void send_output();
    void keep_or_drop();
    void report();

    bool opening_ = false;
    bool open_ = false;
    tal_io_device device_;
    DsrRoutine routine_;
    kron_timer_t reminder_ = nullptr;

    ByteRing<kHwAscQueueSize> to_host_;
    ByteRing<kHwAscQueueSize> from_host_;
    std::array<std::uint8_t, 4096> outgoing_;  // in the hands of the device while `sending_`
    std::uint32_t outgoing_size_ = 0;
    std::array<std::uint8_t, 4096> incoming_;

    bool sending_ = false;
    bool suspended_ = false;
    bool report_sent_ = false;

    hw_asc_callback callback_ = nullptr;
    bool told_ = false;  // of the bytes that wait
    bool dtr_ = false;   // as the user knows it
    bool dtr_may_differ_ = false;
    bool has_hung_up_ = false;
    bool looks_for_character_ = false;
    bool character_seen_ = false;
    std::uint8_t character_ = 0;

    std::uint32_t flow_ = HW_ASC_FLOW_NONE;
    bool online_ = false;
    bool prompt_ = false;
};

Port* find_port(std::uint32_t number);  // null: there is none

}  // namespace serial
