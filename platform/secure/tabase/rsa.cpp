#include <mbedtls/asn1.h>
#include <mbedtls/oid.h>
#include <mbedtls/rsa.h>

#include <array>
#include <bit>
#include <cstring>
#include <new>

#include "platform/secure/tabase/engines.h"
#include "platform/secure/tabase/library.h"

using namespace tabase;

namespace {

// A big integer's words, taken as bytes, are the number from its lowest byte.
static_assert(std::endian::native == std::endian::little);

constexpr std::uint32_t kMostBytes = sizeof(vault_bigint::words);
constexpr int kSequence = MBEDTLS_ASN1_CONSTRUCTED | MBEDTLS_ASN1_SEQUENCE;

void init(mbedtls_rsa_context* rsa) { mbedtls_rsa_init(rsa, MBEDTLS_RSA_PKCS_V15, 0); }
using Rsa = Owned<mbedtls_rsa_context, init, mbedtls_rsa_free>;

std::array<mbedtls_mpi*, kVaultRsaComponents> components(Rsa& rsa) {
    return {&rsa.N, &rsa.E, &rsa.D, &rsa.P, &rsa.Q, &rsa.DP, &rsa.DQ, &rsa.QP};
}

int store(vault_bigint* out, const mbedtls_mpi& number) {
    if (out == nullptr || mbedtls_mpi_write_binary_le(&number, bytes(out->words), kMostBytes)) {
        return kVaultBadArgument;
    }
    out->used = (mbedtls_mpi_size(&number) + 3) / 4;
    return 0;
}

// Also sets the padding. From a plain key mbed TLS first finds the primes.
bool load(Rsa& rsa, const vault_rsa_key* key, const vault_rsa_padding* padding, bool needs_secret) {
    if (key == nullptr || padding == nullptr) return false;
    if (needs_secret && key->type == kVaultRsaPublic) return false;
    const int count = !needs_secret               ? kVaultPrivateExponent
                      : key->type == kVaultRsaCrt ? kVaultRsaComponents
                                                  : kVaultPrime1;
    for (int i = 0; i < count; ++i) {
        const vault_bigint* number = key->components[i];
        if (number == nullptr || number->used > vault_bigint::kMostWords ||
            mbedtls_mpi_read_binary_le(components(rsa)[i], bytes(number->words),
                                       4 * number->used)) {
            return false;
        }
    }
    rsa.len = mbedtls_mpi_size(&rsa.N);
    const bool old =
        padding->type == kVaultPkcs1Signature || padding->type == kVaultPkcs1Encryption;
    mbedtls_rsa_set_padding(&rsa, old ? MBEDTLS_RSA_PKCS_V15 : MBEDTLS_RSA_PKCS_V21,
                            digest_type(padding->hash));
    return mbedtls_rsa_complete(&rsa) == 0;
}

bool has_room(const Rsa& rsa, const void* out, const std::uint32_t* length) {
    return out != nullptr && length != nullptr && *length >= rsa.len;
}

// mbed TLS takes a digest's length from its type.
bool is_whole(const vault_rsa_padding& padding, const Rsa& rsa, std::uint32_t length) {
    if (padding.type == kVaultNoPadding) return length == rsa.len;
    const mbedtls_md_info_t* info = mbedtls_md_info_from_type(digest_type(padding.hash));
    return info == nullptr || length == mbedtls_md_get_size(info);
}

// Narrows the range to the eight numbers.
bool enter_pkcs8(unsigned char*& at, const unsigned char*& end) {
    std::size_t length;
    int version;
    mbedtls_asn1_buf algorithm;
    const auto enter = [&](int tag) {
        if (mbedtls_asn1_get_tag(&at, end, &length, tag) != 0) return false;
        end = at + length;
        return true;
    };
    return enter(kSequence) && mbedtls_asn1_get_int(&at, end, &version) == 0 && version == 0 &&
           mbedtls_asn1_get_alg_null(&at, end, &algorithm) == 0 &&
           MBEDTLS_OID_CMP(MBEDTLS_OID_PKCS1_RSA, &algorithm) == 0 &&
           enter(MBEDTLS_ASN1_OCTET_STRING) && enter(kSequence) &&
           mbedtls_asn1_get_int(&at, end, &version) == 0 && version == 0;
}

}  // namespace

int vault_util_init_s_bigint(vault_bigint** number) {
    if (number == nullptr) return kVaultBadArgument;
    *number = new (std::nothrow) vault_bigint{};
    return *number != nullptr ? 0 : kVaultNoMemory;
}

void vault_util_free_s_bigint(vault_bigint* number) { delete number; }

int vault_BIGINT_read_unsigned_bin(vault_bigint* number, const void* big_endian,
                                   std::uint32_t length) {
    Number value;
    if (mbedtls_mpi_read_binary(&value, bytes(big_endian), length) != 0) return kVaultNoMemory;
    return store(number, value);
}

int vault_rsa_key_gen(vault_rsa_key* key, std::uint32_t key_bytes, const void* exponent,
                      std::uint32_t exponent_length) {
    Number wanted;
    if (key == nullptr || key_bytes > kMostBytes ||
        mbedtls_mpi_read_binary(&wanted, bytes(exponent), exponent_length) != 0 ||
        mbedtls_mpi_bitlen(&wanted) > 31 || mbedtls_mpi_get_bit(&wanted, 0) == 0) {
        return kVaultBadArgument;
    }
    Rsa rsa;
    if (mbedtls_rsa_gen_key(&rsa, draw, nullptr, 8 * key_bytes, wanted.p[0])) return kVaultFailure;
    key->bits = 8 * key_bytes;
    for (int i = 0; i < kVaultRsaComponents; ++i) {
        if (const int error = store(key->components[i], *components(rsa)[i])) return error;
    }
    return 0;
}

int vault_rsa_sign_hash(const vault_rsa_key* key, const vault_rsa_padding* padding,
                        const void* hash, std::uint32_t hash_length, void* out,
                        std::uint32_t* out_length) {
    Rsa rsa;
    if (!load(rsa, key, padding, true) || !has_room(rsa, out, out_length) ||
        !is_whole(*padding, rsa, hash_length)) {
        return kVaultBadArgument;
    }
    *out_length = rsa.len;
    const mbedtls_md_type_t digest = digest_type(padding->hash);
    switch (padding->type) {
        case kVaultNoPadding:
            return result_of(mbedtls_rsa_private(&rsa, draw, nullptr, bytes(hash), bytes(out)));
        case kVaultPkcs1Signature:
            return result_of(
                mbedtls_rsa_rsassa_pkcs1_v15_sign(&rsa, draw, nullptr, MBEDTLS_RSA_PRIVATE, digest,
                                                  hash_length, bytes(hash), bytes(out)));
        case kVaultPssSign:
            return result_of(mbedtls_rsa_rsassa_pss_sign_ext(&rsa, draw, nullptr, digest,
                                                             hash_length, bytes(hash),
                                                             padding->salt_length, bytes(out)));
        default:
            return kVaultBadArgument;
    }
}

int vault_rsa_verify_signature(const vault_rsa_key* key, const vault_rsa_padding* padding,
                               const void* hash, std::uint32_t hash_length, const void* signature,
                               std::uint32_t signature_length) {
    Rsa rsa;
    if (!load(rsa, key, padding, false) || !is_whole(*padding, rsa, hash_length)) {
        return kVaultBadArgument;
    }
    if (signature_length != rsa.len) return kVaultNotVerified;
    const mbedtls_md_type_t digest = digest_type(padding->hash);
    unsigned char message[kMostBytes];
    int wrong;
    switch (padding->type) {
        case kVaultNoPadding:
            wrong = mbedtls_rsa_public(&rsa, bytes(signature), message) ||
                    std::memcmp(message, hash, hash_length);
            break;
        case kVaultPkcs1Signature:
            wrong = mbedtls_rsa_rsassa_pkcs1_v15_verify(&rsa, nullptr, nullptr, MBEDTLS_RSA_PUBLIC,
                                                        digest, hash_length, bytes(hash),
                                                        bytes(signature));
            break;
        case kVaultPssVerify:
            wrong = mbedtls_rsa_rsassa_pss_verify_ext(&rsa, nullptr, nullptr, MBEDTLS_RSA_PUBLIC,
                                                      digest, hash_length, bytes(hash), digest,
                                                      padding->salt_length, bytes(signature));
            break;
        default:
            return kVaultBadArgument;
    }
    return wrong ? kVaultNotVerified : 0;
}

int vault_rsa_encrypt(const vault_rsa_key* key, const vault_rsa_padding* padding, const void* in,
                      std::uint32_t length, void* out, std::uint32_t* out_length) {
    Rsa rsa;
    if (!load(rsa, key, padding, false) || !has_room(rsa, out, out_length))
        return kVaultBadArgument;
    *out_length = rsa.len;
    if (padding->type == kVaultNoPadding && length == rsa.len) {
        return result_of(mbedtls_rsa_public(&rsa, bytes(in), bytes(out)));
    }
    if (padding->type != kVaultOaep && padding->type != kVaultPkcs1Encryption) {
        return kVaultBadArgument;
    }
    return result_of(mbedtls_rsa_pkcs1_encrypt(&rsa, draw, nullptr, MBEDTLS_RSA_PUBLIC, length,
                                               bytes(in), bytes(out)));
}

int vault_rsa_decrypt(const vault_rsa_key* key, const vault_rsa_padding* padding, const void* in,
                      std::uint32_t length, void* out, std::uint32_t* out_length) {
    Rsa rsa;
    if (!load(rsa, key, padding, true) || !has_room(rsa, out, out_length) || length != rsa.len) {
        return kVaultBadArgument;
    }
    std::size_t produced = rsa.len;
    int failed;
    if (padding->type == kVaultNoPadding) {
        failed = mbedtls_rsa_private(&rsa, draw, nullptr, bytes(in), bytes(out));
    } else if (padding->type == kVaultOaep || padding->type == kVaultPkcs1Encryption) {
        failed = mbedtls_rsa_pkcs1_decrypt(&rsa, draw, nullptr, MBEDTLS_RSA_PRIVATE, &produced,
                                           bytes(in), bytes(out), *out_length);
    } else {
        return kVaultBadArgument;
    }
    if (!failed) *out_length = produced;
    return result_of(failed);
}

int vault_secpkcs8_parse(const void* der, std::uint32_t length, vault_pkcs8_rsa_key* key) {
    if (der == nullptr || key == nullptr) return kVaultBadArgument;
    auto* at = const_cast<unsigned char*>(bytes(der));  // mbed TLS only reads through it
    const unsigned char* end = at + length;
    if (!enter_pkcs8(at, end)) return kVaultBadArgument;

    for (auto& component : key->components) {
        std::size_t size;
        if (mbedtls_asn1_get_tag(&at, end, &size, MBEDTLS_ASN1_INTEGER)) return kVaultBadArgument;
        for (; size != 0 && *at == 0; --size) ++at;
        if (size > kMostBytes) return kVaultBadArgument;
        component = {at, size};
        at += size;
    }

    const auto& modulus = key->components[kVaultModulus];
    const auto& exponent = key->components[kVaultPublicExponent];
    Rsa rsa;
    const bool usable =
        mbedtls_rsa_import_raw(&rsa, modulus.data, modulus.length, nullptr, 0, nullptr, 0, nullptr,
                               0, exponent.data, exponent.length) == 0 &&
        mbedtls_rsa_check_pubkey(&rsa) == 0 && key->components[kVaultPrivateExponent].length != 0;
    return usable ? 0 : kVaultBadArgument;
}
