// Which servers a download trusts.
#pragma once

#include "dataservices/netservice/ssl/ssl.h"

namespace loc {

// A client's TLS object that trusts the authorities in `file`, which are stored under `name`. The
// caller frees it. 0 when the file is missing, empty or damaged: there is no object that trusts
// all.
ssl_obj_hndl make_trusting_object(const char* file, const char* name);

// The certificate must name the host or the address. False: the name is too long.
[[nodiscard]] bool expect_host(ssl_config& config, const char* host);

}  // namespace loc
