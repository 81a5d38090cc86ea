// What a USB host exchanges with the modem: messages on the control channel, and Ethernet frames on
// a network with DHCP of its own.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include "platform/modem/channels/channels.h"
#include "platform/modem/data/user_network.h"
#include "platform/modem/mux/mux.h"
#include "platform/modem/node/service.h"

namespace modem {

// Each message is {1, length u16, 0, service u8, client u8} and then what the firmware's clients
// send too. The length counts what stands behind the 1.
class UsbControl {
  public:
    UsbControl();
    ~UsbControl();
    UsbControl(const UsbControl&) = delete;
    UsbControl& operator=(const UsbControl&) = delete;

  private:
    class HostClient;

    void receive();
    void take(std::span<const std::uint8_t> packet);

    ChannelEnd& end_;
    std::map<std::pair<std::uint8_t, std::uint8_t>, std::unique_ptr<HostClient>> clients_;
};

class UsbNetwork : public MuxChannel {
  public:
    UsbNetwork() : MuxChannel(8) {}

  private:
    void opened() override;
    void received(std::span<const std::uint8_t> frame) override;

    std::optional<UserNetwork> network_;
};

}  // namespace modem
