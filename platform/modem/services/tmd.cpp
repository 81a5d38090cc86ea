// What the remote processors do against their heat: levels are taken, nothing gets cooler.
#include "platform/modem/idl/tmd.h"
#include "platform/log/log.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Answers two requests about the cooling devices of the remote processors. One lists the fixed
// names, each with the same number of levels; the other checks a name and a level and stores the
// level. What is stored is read back only to log changes, and it is cleared when a client goes and
// is_up() is then false. The two services at the end run the same code, each with levels of its
// own.
constexpr std::uint8_t kLevels = 4;
constexpr std::string_view kDevices[] = {"pa", "cx_vdd_limit", "modem", "modem_current",
                                         "cpuv_restriction_cold"};

class Tmd : public NamedService {
  public:
    Tmd(const char* name, std::uint32_t instance) : NamedService(name, kTmdService, instance) {
        on(kTmdGetDevices, [](tmd_devices_resp& out) {
            for (const std::string_view device : kDevices) {
                tmd_device& listed = out.devices[out.devices_count++];
                put_text(listed.name, device);
                listed.levels = kLevels;
            }
        });
        on(kTmdSetLevel, [this, name](const tmd_set_level_req& in) {
            const std::string_view padded(in.device.name, sizeof in.device.name);
            // The name may fill its whole field with no zero behind it; find then gives npos and
            // substr keeps all of it.
            const std::string_view device = padded.substr(0, padded.find('\0'));
            const auto known = std::ranges::find(kDevices, device);
            const std::uint8_t level = in.device.level;
            // Levels 0 to 3 pass, 4 does not. An unknown device must leave here, as the index
            // below is its distance from the start of kDevices.
            if (known == std::end(kDevices) || level >= kLevels) return kPcxErrorBadArgument;
            // The new level goes in and the old one comes out, so a level that is set again is not
            // logged again.
            if (std::exchange(levels_[known - kDevices], level) != level) {
                log_line("%s: %s at level %u", name, known->data(), level);
            }
            return kPcxErrorNone;
        });
    }

  private:
    // A processor that restarts has forgotten its levels.
    void client_gone(Client&) override {
        if (!is_up()) levels_ = {};
    }

    // One level for each device, at the same index as in kDevices.
    std::array<std::uint8_t, std::size(kDevices)> levels_{};
};

}  // namespace

NamedService& tmd_service() {
    static Tmd& service = *new Tmd("tmd", 0);
    return service;
}

NamedService& tmd_second_service() {
    static Tmd& service = *new Tmd("tmd_second", 1);
    return service;
}

}  // namespace modem
