// An open device. Of each there is one that is in use and perhaps one that has lent it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "core/buses/uart/dxi_uart.h"
#include "core/kernel/mutexes.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/uart/uart.h"

namespace uart_family {

inline constexpr std::uint32_t kDevices = 24;

// Held while a device changes hands or settings.
extern kron_mutex_t changing;

class Device {
  public:
    // Any kernel call may let another task close the device. Asked after one, this says whether it
    // may still be touched.
    class Watch {
      public:
        explicit Watch(const Device& device) : serial_(device.serial_) {}
        bool is_closed() const;

      private:
        std::uint32_t serial_;
    };

    Device(std::uint32_t index, std::uint32_t context);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    // The port, with this device's configuration, power and a receive. 0, or the service's error.
    // Who holds it hands it over: nobody else can get it in between.
    int start(Device* holder = nullptr);
    // Ends all transfers: no buffer is in use afterwards.
    void stop();

    std::uint32_t index() const { return index_; }
    dxi_uart_handle port() const { return port_; }
    bool is_lendable() const;
    // Starts a receive if none waits for bytes and all that came were read. Without power there is
    // none.
    void listen();
    // What came before there was a callback.
    void tell_waiting();
    // What the other one has not read, and both have ended their transfers.
    void take_unread(const Device& other);
    // What others may have changed at the port.
    const M2MB_UART_CFG_T& read_config();
    M2MB_UART_CFG_T& config() { return config_; }

    int read(std::span<std::uint8_t> to);
    int write(std::span<const std::uint8_t> data);
    void tell(std::uint32_t event, std::uint16_t size, void* parameter);

  private:
    bool create_events();
    bool receive();
    void on_received(std::uint32_t count);
    void tell_received();
    int transmit(std::span<const std::uint8_t> data, bool waits);
    void on_transmitted(std::uint32_t count);
    enum class Waited { kCame, kNotInTime, kClosed };  // closed: nothing here may be touched
    Waited wait(std::uint32_t event, std::uint32_t timeout_ms);

    static inline Device* newest_;  // of all that are open
    static inline std::uint32_t last_serial_;

    Device* older_ = newest_;
    const std::uint32_t serial_ = ++last_serial_;
    const std::uint32_t index_;
    const std::uint32_t context_;
    dxi_uart_handle port_ = 0;
    char name_[16];
    M2MB_OS_EV_T* events_ = nullptr;
    std::uint32_t transmitted_ = 0;
    std::uint32_t received_ = 0;
    std::uint32_t read_ = 0;
    bool is_receiving_ = false;
    bool is_writing_ = false;  // a task waits for its bytes to leave
    std::array<std::uint8_t, 4096> buffer_;
    M2MB_UART_CFG_T config_{.baud_rate = 115200,
                            .flow_control = 0,
                            .format_1 = 0,
                            .format_2 = 1,
                            .format_3 = 3,
                            .loopback = 0,
                            .write_timeout = 0,
                            .read_timeout = 0,
                            .callback = nullptr,
                            .user_data = nullptr};
};

}  // namespace uart_family
