// Lets the test application compute for three seconds, and leaves a file before and after.
#include "core/securemsm/trix/requests.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/sdk/library/module.h"
#include "platform/secure/probe/probe.h"

namespace {

void leave(const char* path) { m2mb_fs_close(m2mb_fs_open(path, M2MB_O_CREAT | M2MB_O_WRONLY)); }

}  // namespace

void module_main() {
    std::int32_t opener;
    std::uint32_t number = probe::kService;
    trix_driver_arg args[2] = {{.b = {&number, sizeof number}}, {}};
    trix_invoke_req request{.op = 0, .counts = 0x1001, .result = 0, .args = args};
    if (dxi_trix_open(&opener) != 0 || dxi_trix_invoke(opener, &request) != 0) return;

    leave("/mod/began");
    number = 3000;
    request.op = probe::kCompute;
    request.counts = 0x01;
    if (dxi_trix_invoke(args[1].id, &request) == 0 && request.result == 0) leave("/mod/ended");
}
