// Registers +MUTE, which it never answers. Meanwhile it tries what a module may not do, and tells
// the results and the length of the first parameter in an unsolicited line.
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"

namespace {

module::Region<2048> region;

void on_command(std::uint32_t, const char*, const char* parameters, std::uint32_t, std::uint32_t) {
    if (parameters == nullptr) return;
    int length = 0;
    while (parameters[length] != '\0') ++length;
    const auto* foreign = reinterpret_cast<const char*>(0x1000);
    atfwd_dereg_cmd("+OWN");
    atfwd_reg_cmd("+OWN", on_command);
    char text[64];
    module::print(text, sizeof text, "%d %d %d %d %d", length, atfwd_send_resp("+OWN", "", 1),
                  atfwd_send_resp("+MUTE", foreign, 1), atfwd_reg_cmd(foreign, on_command),
                  module::request(kDxiAtfwdSendUrc + 1));
    atfwd_send_urc("+MUTE", text);
}

}  // namespace

void module_main() {
    region.offer(kAtfwdRegionHandle, net::kRegionAtForwarding);
    atfwd_reg_cmd("+MUTE", on_command);
}
