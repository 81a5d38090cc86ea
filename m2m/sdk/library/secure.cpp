#include "core/securemsm/trix/requests.h"
#include "m2m/sdk/library/module.h"

int dxi_trix_open(std::int32_t* opener) {
    return module::request(TRIX_OPEN_OVER_DXI, reinterpret_cast<std::uint32_t>(opener), 0);
}

int dxi_trix_invoke(std::int32_t id, trix_invoke_req* request) {
    return module::request(TRIX_INVOKE_OVER_DXI, id, reinterpret_cast<std::uint32_t>(request));
}

int dxi_trix_release(std::int32_t id) { return module::request(TRIX_RELEASE_OVER_DXI, id, 0); }
