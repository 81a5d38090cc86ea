// Ports of the peripheral that lead to the modem: a USB host's messages and frames.
#include "platform/modem/idl/dpm.h"

#include <algorithm>
#include <memory>
#include <string_view>

#include "platform/modem/data/usb.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

// A request to close the control channel may come through it, and so does the answer.
constexpr std::uint32_t kAnswerMs = 20;

template <class Request>
bool names_control_channel(const Request& in) {
    const std::span ports(in.control, in.control_count);
    return std::ranges::any_of(ports, [](const dpm_control_port& port) {
        return port.name == std::string_view("DATA40_CNTL");
    });
}

class Dpm : public NamedService {
  public:
    Dpm() : NamedService("dpm", kDpmService) {
        on(kDpmOpenPorts, [this](const dpm_open_req& in) {
            if (!in.control_present && !in.data_present) return kPcxErrorBadArgument;
            if (names_control_channel(in)) {
                close_control_.stop();
                if (control_ == nullptr) control_ = std::make_unique<UsbControl>();
            }
            return kPcxErrorNone;
        });
        on(kDpmClosePorts, [this](const dpm_close_req& in) {
            if (!in.control_present && !in.data_present) return kPcxErrorBadArgument;
            if (names_control_channel(in)) close_control_.start(kAnswerMs);
            return kPcxErrorNone;
        });
    }

  private:
    // A processor that restarts has forgotten its ports.
    void client_gone(Client&) override {
        if (!is_up()) control_.reset();
    }

    std::unique_ptr<UsbControl> control_;
    Timer close_control_{[this] { control_.reset(); }};
    UsbNetwork network_;
};

}  // namespace

NamedService& dpm_service() {
    static Dpm& service = *new Dpm;
    return service;
}

}  // namespace modem
