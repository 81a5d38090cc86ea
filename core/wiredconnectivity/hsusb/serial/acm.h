// A modem port: the host's control lines, the serial state that it is told, and the escape.
#pragma once

#include "core/wiredconnectivity/hsusb/serial/port.h"

namespace hsu {

class AcmPort final : public SerialPort {
  public:
    void initialise(cdc_function* function);

    bool has_host() const override;
    bool open(const sio_open_type& record, const Setup& setup) override;
    void transmit(dsm_item_type* chain) override;
    bool ioctl(std::uint32_t command, void* parameter) override;

    void enabled() override;
    void disabled() override;
    void resumed() override;
    void notification_done(int status) override;
    int set_line_coding(const cdc_line_coding& coding) override;
    int get_line_coding(cdc_line_coding& coding) override;
    int set_control_lines(std::uint16_t lines) override;

  private:
    bool exchange(std::uint32_t command, void* parameter);
    void drive(std::uint16_t line, bool on);
    void notify();
    void notify_if_behind();
    void change_mode(const sio_open_type& record);
    bool wait_until_sent();

    void on_received(dsm_item_type& item) override;
    void on_closed() override;
    void watch_for_escape();
    void on_guard_timer();

    cdc_line_coding coding_ = {0, 0, 0, 0, 0, 0, 5};
    std::uint16_t control_lines_ = 0;
    sio_line_callback dtr_changed_{};
    std::uint32_t word_ = 0;

    // The serial state: as it is, as the host knows it, and as it is on its way.
    std::uint16_t state_ = 0;
    std::uint16_t state_sent_ = 0;
    std::optional<std::uint16_t> state_on_its_way_;

    sio_line_callback escaped_{};
    std::uint32_t pluses_ = 0;
    bool escape_is_broken_ = true;  // until the next silence
    hsu_timer guard_timer_;
};

}  // namespace hsu
