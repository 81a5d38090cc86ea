// What the remote processors do against their heat: levels are taken, nothing gets cooler.
#include "platform/modem/idl/tmd.h"

#include <algorithm>
#include <string_view>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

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
        on(kTmdSetLevel, [](const tmd_set_level_req& in) {
            const std::string_view padded(in.device.name, sizeof in.device.name);
            const std::string_view device = padded.substr(0, padded.find('\0'));
            const bool known = std::ranges::count(kDevices, device) != 0;
            return known && in.device.level < kLevels ? kPcxErrorNone : kPcxErrorBadArgument;
        });
    }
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
