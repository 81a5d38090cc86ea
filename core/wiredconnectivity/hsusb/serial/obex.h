// A serial-class port. It has no lines: DTR says whether the function is enabled, but a port that
// holds data for the next host answers kSioDtrGet as if one were there. The trace port can leave
// its data to the hardware.
#pragma once

#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/serial/port.h"

namespace hsu {

class ObexPort final : public SerialPort {
  public:
    void initialise(cdc_function* function, bool is_trace);

    bool open(const sio_open_type& record, const Setup& setup) override;
    void transmit(dsm_item_type* chain) override;
    bool ioctl(std::uint32_t command, void* parameter) override;

    void enabled() override;
    void disabled() override;
    void uninitialised() override;
    void resumed() override;

  private:
    void on_closed() override;
    void set_dtr(bool on);
    void tell_dtr() const;
    void hsu_al_obex_enable_bam();
    void suspended();
    static void on_bus_mode(hsu_bus_mode mode, void* self);
    static void on_bam_event(void* self, std::uint32_t event);

    bool is_trace_ = false;
    bool dtr_ = false;
    sio_line_callback dtr_changed_{};
    bool bam_is_set_up_ = false;
    hsu_bam_connection bam_;
};

ObexPort& obex_port(std::uint32_t slot);

}  // namespace hsu
