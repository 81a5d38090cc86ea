// The PC as the device core meets it. A function is known by its place among the interfaces.
#pragma once

#include <sys/uio.h>

#include <optional>
#include <span>
#include <vector>

#include "platform/usb/pc.h"
#include "platform/usb/usb.h"

namespace usb::bus {

struct Request {
    enum Kind {
        kAttach,
        kDetach,
        kReset,
        kConfigure,
        kSuspend,
        kResume,
        kForbidWakeup,
        kSetControlLines,
        kSetLineCoding,
        kGetLineCoding,
        kCommand,
        kGetResponse,
        kSetInterface,
        kSetPacketFilter,
    };
    Kind kind;
    std::size_t place = 0;
    std::uint16_t value = 0;
    std::vector<std::uint8_t> data = {};
};

// `served` has a bit for each place with a driver. `network` is null without such a function.
void connect(const usb_core_info& device, std::uint32_t served, const cdc_attributes* network);
void disconnect();

// The causes of the controller's interrupts; each is true once.
bool take_news();
bool take_power_event();

std::optional<Request> next_request();
void answer(pc::Answer answer);
void forget_control_requests();

// The number of bytes moved. When that is fewer than asked for, news will come.
std::size_t receive(std::size_t place, std::span<std::uint8_t> to);
std::size_t send(std::size_t place, std::span<const iovec> data);

// The same for the network function, a frame at a time.
std::optional<std::size_t> receive_frame(std::size_t place, std::span<std::uint8_t> to);
bool send_frame(std::size_t place, std::span<const std::uint8_t> frame);

void raise_news();  // from any thread or interrupt
pc::NetworkNotices& network_notices();
void send_serial_state(std::size_t place, std::uint16_t state);
void wake_up();

}  // namespace usb::bus
