#include "core/securemsm/trix/testing/secure_client.h"

#include "m2m/sdk/library/module.h"
#include "platform/secure/probe/probe.h"

void module_main() {
    static secure_client::Memory m;
    m.opened = dxi_trix_open(&m.opener);
    m.words[0] = probe::kService;
    m.args[0].b = {m.words, sizeof m.words[0]};
    m.request = {.op = 0, .counts = 0x1001, .result = -1, .args = m.args};
    m.opened += dxi_trix_invoke(m.opener, &m.request);
    m.service = m.args[1].id;
    module::request(secure_client::kHandOver, reinterpret_cast<std::uint32_t>(&m), 0);
}
