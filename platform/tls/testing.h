// Certificates for tests, made on the spot with elliptic-curve keys.
//
//     const Party root = make({.name = "root", .is_authority = true});
//     const Party server = make({.name = "srv.example"}, &root);
#pragma once

#include <mbedtls/ecp.h>
#include <mbedtls/oid.h>
#include <mbedtls/pk.h>
#include <mbedtls/x509_crt.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "platform/tls/tls.h"

namespace testing_tls {

// Fields left out of a designated initializer keep their defaults; those given must follow this
// order.
struct Wish {
    std::string name;  // the common name; empty: none
    bool is_authority = false;
    std::vector<std::string> dns_names = {};
    std::vector<std::string> uris = {};
    std::vector<std::string> addresses = {};  // as bytes
    // Both limits are written YYYYMMDDhhmmss, 14 digits. The library refuses another length, and
    // `make` then aborts.
    const char* not_before = "19700101000000";
    const char* not_after = "21000101000000";
    // The other party's PEM key is parsed again, so that party must live until `make` returns.
    const struct Party* key_of = nullptr;  // null: it has a key of its own
    unsigned key_usage = 0;                // the library's flags; 0: any
};

struct Party {
    std::string subject;
    std::string certificate, key;  // PEM
    std::string chain;             // its certificate, then its issuers' without the root's
};

// A view and no copy: the text must outlive it.
inline tls::Bytes bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Has the shape of the library's random callback, where 0 means success. The generator is seeded
// once and its state goes on from call to call.
inline int draw(void*, std::uint8_t* out, std::size_t size) {
    static std::mt19937 generator(std::random_device{}());
    for (std::uint8_t& byte : std::span(out, size)) byte = generator();
    return 0;
}

// Ends the whole test program: gtest's fatal assertions need a function that returns void, and
// `make` returns a party.
inline void must(int result) {
    if (result != 0) std::abort();
}

// Puts tag and length before the value: one length byte below 128, else 0x82 and two bytes,
// big-endian. 3000 bytes get 82 0B B8. The value may have 65535 bytes at most. The braces list
// characters; parentheses would mean a count and a character.
inline std::string der(char tag, const std::string& value) {
    const std::size_t size = value.size();
    if (size < 0x80) return std::string{tag, char(size)} + value;
    return std::string{tag, char(0x82), char(size >> 8), char(size)} + value;
}

// Without an issuer it signs itself.
inline Party make(const Wish& wish, const Party* issuer = nullptr) {
    mbedtls_pk_context key, issuer_key;
    mbedtls_pk_init(&key);
    mbedtls_pk_init(&issuer_key);
    if (wish.key_of != nullptr) {
        const std::string& known = wish.key_of->key;
        // For PEM the parser wants the closing zero counted in the size, hence the one more.
        must(mbedtls_pk_parse_key(&key, bytes(known).data(), known.size() + 1, nullptr, 0));
    } else {
        must(mbedtls_pk_setup(&key, mbedtls_pk_info_from_type(MBEDTLS_PK_ECKEY)));
        must(mbedtls_ecp_gen_key(MBEDTLS_ECP_DP_SECP256R1, mbedtls_pk_ec(key), draw, nullptr));
    }
    // One buffer serves the key and then the certificate. `text` points to its start, so the key
    // must be copied into `party` before the certificate is written over it.
    std::vector<std::uint8_t> room(32768);
    const char* text = reinterpret_cast<const char*>(room.data());
    must(mbedtls_pk_write_key_pem(&key, room.data(), room.size()));
    Party party{"O=tests" + (wish.name.empty() ? "" : ",CN=" + wish.name), "", text, ""};
    // Without an issuer this refers to `party` itself, so its subject and key must be filled in by
    // now.
    const Party& signer = issuer != nullptr ? *issuer : party;
    must(mbedtls_pk_parse_key(&issuer_key, bytes(signer.key).data(), signer.key.size() + 1, nullptr,
                              0));

    mbedtls_x509write_cert out;
    mbedtls_x509write_crt_init(&out);
    mbedtls_x509write_crt_set_md_alg(&out, MBEDTLS_MD_SHA256);
    mbedtls_x509write_crt_set_subject_key(&out, &key);
    mbedtls_x509write_crt_set_issuer_key(&out, &issuer_key);
    must(mbedtls_mpi_lset(&out.serial, 0x1234));
    must(mbedtls_x509write_crt_set_subject_name(&out, party.subject.c_str()));
    must(mbedtls_x509write_crt_set_issuer_name(&out, signer.subject.c_str()));
    must(mbedtls_x509write_crt_set_validity(&out, wish.not_before, wish.not_after));
    // With -1 there is no limit to the length of the path below an authority.
    must(mbedtls_x509write_crt_set_basic_constraints(&out, wish.is_authority, -1));
    if (wish.key_usage != 0) must(mbedtls_x509write_crt_set_key_usage(&out, wish.key_usage));
    std::string names;
    for (const std::string& name : wish.dns_names) names += der(char(0x82), name);
    for (const std::string& uri : wish.uris) names += der(char(0x86), uri);
    for (const std::string& address : wish.addresses) names += der(char(0x87), address);
    if (!names.empty()) {
        // The names are joined first because the sequence around them begins with their total
        // length.
        names = der(0x30, names);
        must(mbedtls_x509write_crt_set_extension(&out, MBEDTLS_OID_SUBJECT_ALT_NAME,
                                                 MBEDTLS_OID_SIZE(MBEDTLS_OID_SUBJECT_ALT_NAME), 0,
                                                 bytes(names).data(), names.size()));
    }
    must(mbedtls_x509write_crt_pem(&out, room.data(), room.size(), draw, nullptr));
    party.certificate = text;
    // A self-signed party's chain stays empty. That keeps the root out further down: a leaf right
    // under it has just its own certificate here.
    if (issuer != nullptr) party.chain = party.certificate + issuer->chain;

    mbedtls_x509write_crt_free(&out);
    mbedtls_pk_free(&issuer_key);
    mbedtls_pk_free(&key);
    return party;
}

// Names that make a certificate about that many bytes longer.
inline std::vector<std::string> ballast(unsigned size) {
    // A name has 40 + 8 = 48 characters and two bytes of tag and length, 50 in all, so 3000 gives
    // 60 names. Below 50 there are none.
    return std::vector<std::string>(size / 50, std::string(40, 'x') + ".example");
}

}  // namespace testing_tls
