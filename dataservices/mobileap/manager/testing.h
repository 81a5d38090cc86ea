// For tests of tethering: the manager on the stack and the modem, and a driver in the place of the
// USB network function's port.
#pragma once

#include "core/buses/sio/testing.h"
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/mobileap/manager/manager.h"
#include "dataservices/netservice/inet/testing.h"

namespace testing_mobap {

// All of it is static because the driver's entries are plain functions. The values therefore last
// from one run to the next, and a test that changes one has to set it back.
struct UsbPort {
    static void set_dtr(bool on) {
        dtr = on;
        // Before the manager has asked for notices only the level is kept.
        if (notice.function != nullptr) notice.function(notice.argument);
    }

    static inline bool is_ecm = true, dtr = false;
    static inline bool fetches = true;  // else responses wait in the transmit queue
    static inline sio_open_type record;
    static inline sio_line_callback notice;
    static inline std::vector<std::string> responses;

    static int ioctl(sio_port_id, std::uint32_t command, void* parameter) {
        auto* byte = static_cast<std::uint8_t*>(parameter);
        if (command == kSioIsEcmGet) *byte = is_ecm;
        if (command == kSioDtrGet) *byte = dtr;
        // Twelve digits and the closing zero, which fill the manager's buffer of 13 bytes exactly.
        if (command == kSioHostMacGet) std::memcpy(parameter, "001122334456", 13);
        if (command == kSioEndpointGet) *static_cast<sio_endpoint*>(parameter) = {5, 8};
        if (command != kSioDtrNotify) return 0;
        notice = *static_cast<sio_line_callback*>(parameter);
        // Reports the present level at once, so a line raised before the manager asked is not
        // missed.
        set_dtr(dtr);
        return 0;
    }
    static void transmit(sio_port_id, dsm_item_type* packet) {
        // The queue belongs to whoever opened the port, so `record` must have been filled by
        // control_open.
        if (!fetches) return dsm_enqueue(record.tx_queue, &packet);
        responses.push_back(sio::testing::text_of(packet));
    }
};

// The hooks are entered before the stack starts, and the driver is registered before the manager's
// task exists.
inline void run(const std::function<void()>& body) {
    testing_inet::fill_hooks();
    mobap_enter_hooks();
    testing_dss::run([&] {
        const sio_driver_ops driver = {
            .control_open = [](sio_open_type* record) { return UsbPort::record = *record, 0; },
            .control_ioctl = UsbPort::ioctl,
            .control_transmit = UsbPort::transmit,
            .port_id = kSioUsbControl};
        sio_register_driver(&driver);
        mobap_task_init();
        testing_kernel::spawn("mobap_task", 60, mobap_task_entry);
        body();
    });
}

}  // namespace testing_mobap
