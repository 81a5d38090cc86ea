// For tests of secure storage, inside `testing_crypto::run`.
#pragma once

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/crypto/testing.h"
#include "m2m/m2mb/secure_ms/storage.h"

namespace testing_secure_ms {

// Without the transport key the start forgets all else, and reads the files again.
inline int restart() {
    secure_ms::state().transport_key = {};
    return m2mb_secure_ms_init();
}

inline std::string file(const char* path) {  // empty when it is missing
    efs_stat_buf status;
    if (efs_stat(path, &status) != 0) return "";
    std::string content(status.size, '\0');
    efs_get(path, content.data(), content.size());
    return content;
}

}  // namespace testing_secure_ms
