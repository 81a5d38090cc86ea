// AT commands that the modem hands over.
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

using module::request;

namespace {

// Name and parameters are one block of the module's region, which goes back there after the call.
void dispatch_command(atfwd_handler handler, std::uint32_t kind, char* name, const char* parameters,
                      std::uint32_t operation, std::uint32_t last) {
    handler(kind, name, parameters, operation, last);
    if (name != nullptr) kernel::byte_release(name);
}

}  // namespace

int atfwd_reg_cmd(const char* names, atfwd_handler handler) {
    return request(kDxiAtfwdRegister, names, handler, dispatch_command);
}

int atfwd_dereg_cmd(const char* names) { return request(kDxiAtfwdDeregister, names); }

int atfwd_send_resp(const char* name, const char* text, std::uint32_t result) {
    return request(kDxiAtfwdSendResponse, name, text, result);
}

int atfwd_send_urc(const char* name, const char* text) {
    return request(kDxiAtfwdSendUrc, name, text);
}
