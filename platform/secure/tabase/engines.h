// Between the library's cryptographic sources and mbed TLS.
#pragma once

#include <mbedtls/bignum.h>
#include <mbedtls/md.h>

#include "platform/secure/tabase/crypto.h"

namespace tabase {

// One of mbed TLS's records, for as long as this lives.
template <typename T, void (*init)(T*), void (*release)(T*)>
struct Owned : T {
    Owned() { init(this); }
    Owned(const Owned&) = delete;
    Owned& operator=(const Owned&) = delete;
    ~Owned() { release(this); }
};
using Number = Owned<mbedtls_mpi, mbedtls_mpi_init, mbedtls_mpi_free>;

inline int result_of(int mbedtls_result) { return mbedtls_result == 0 ? 0 : kVaultFailure; }

inline const unsigned char* bytes(const void* data) {
    return static_cast<const unsigned char*>(data);
}
inline unsigned char* bytes(void* data) { return static_cast<unsigned char*>(data); }

mbedtls_md_type_t digest_type(vault_hash_id id);  // MBEDTLS_MD_NONE for an unknown one

}  // namespace tabase
