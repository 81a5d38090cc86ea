// Taking what `credentials.h` hands out.
#pragma once

#include <cstddef>
#include <cstring>

#include "m2m/lwm2m/base/secrets.h"
#include "m2m/m2mb/os/os.h"

namespace lwm2m {

// Moves a result of `credentials.h` into `out`. False: it is null.
inline bool take_credential(char* credential, void* out, std::size_t size) {
    if (credential == nullptr) return false;
    std::memcpy(out, credential, size);
    wipe(credential, size);
    m2mb_os_free(credential);
    return true;
}

}  // namespace lwm2m
