// The library's records with owners, and what an object keeps in them.
#pragma once

#include <mbedtls/pk.h>
#include <mbedtls/x509_crt.h>

#include <list>

#include "platform/tls/tls.h"

namespace tls {

template <typename Record, void (*Init)(Record*), void (*Free)(Record*)>
struct Owned : Record {
    Owned() { Init(this); }
    ~Owned() { Free(this); }
    Owned(const Owned&) = delete;
    Owned& operator=(const Owned&) = delete;
};
using Chain = Owned<mbedtls_x509_crt, mbedtls_x509_crt_init, mbedtls_x509_crt_free>;
using Key = Owned<mbedtls_pk_context, mbedtls_pk_init, mbedtls_pk_free>;

// Adds those of the list that can be read. 0 when all could, else the library's error.
int parse_list(Bytes list, mbedtls_x509_crt& chain);
std::vector<Certificate> describe(const mbedtls_x509_crt* chain);

struct Psk {
    Bytes identity, key;
};

struct Object::Credentials {
    struct Own {
        Chain chain;
        Key key;
    };

    const Psk* find_psk(Bytes identity) const;

    std::list<Own> own;
    std::optional<Chain> authorities;
    std::vector<Psk> psks;
};

std::span<const std::uint16_t> known_suites();  // in the order in which they are offered

}  // namespace tls
