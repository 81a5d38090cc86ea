// Answers a command that the modem's parser takes apart and hands over, on any port:
//
//     AT+FWD=1,,"a,b"
//     +FWD: <1> <> <"a,b">
//     OK
//     +FWD:port 6
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"

namespace {

constexpr char kName[] = "+FWD";

module::Region<1024> region;  // for parameters of up to 99 bytes

const char* behind(const char* parameter) {
    while (*parameter != '\0') ++parameter;
    return parameter + 1;
}

void on_command(std::uint32_t, const char*, const char* first, std::uint32_t operation,
                std::uint32_t port) {
    if (first == nullptr) return;  // news of the registration
    if (operation != kAtfwdSet) {
        atfwd_send_resp(kName, nullptr, operation == kAtfwdTest ? kAtfwdSuccess : kAtfwdError);
        return;
    }
    char text[128];
    const char* second = behind(first);
    module::print(text, sizeof text, "%s: <%s> <%s> <%s>", kName, first, second, behind(second));
    atfwd_send_resp(kName, text, kAtfwdSuccess);
    module::print(text, sizeof text, "port %u", unsigned(port));
    atfwd_send_urc(kName, text);
}

}  // namespace

void module_main() {
    if (region.offer(kAtfwdRegionHandle, net::kRegionAtForwarding) != 0) return;
    atfwd_reg_cmd(kName, on_command);
}
