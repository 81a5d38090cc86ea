#include <mbedtls/ecdsa.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/secure/tabase/engines.h"
#include "platform/secure/tabase/library.h"

using namespace tabase;

namespace {

using Point = Owned<mbedtls_ecp_point, mbedtls_ecp_point_init, mbedtls_ecp_point_free>;

constexpr mbedtls_ecp_group_id kCurves[] = {MBEDTLS_ECP_DP_SECP224R1, MBEDTLS_ECP_DP_SECP256R1,
                                            MBEDTLS_ECP_DP_SECP384R1, MBEDTLS_ECP_DP_SECP521R1};
constexpr std::uint32_t kValueBytes = sizeof(vault_ecc_bigval::bytes);

// Kept, since a group gathers the multiples of its base point at its first use.
mbedtls_ecp_group g_groups[std::size(kCurves)];

bool equals(const char* text, const mbedtls_mpi& number) {
    Number value;
    return text != nullptr && mbedtls_mpi_read_string(&value, 16, text) == 0 &&
           mbedtls_mpi_cmp_mpi(&value, &number) == 0;
}

bool describes(const vault_ecc_domain& domain, const mbedtls_ecp_group& group) {
    Number a;  // is -3 on all four curves, and mbed TLS does not store it
    return equals(domain.prime, group.P) && mbedtls_mpi_sub_int(&a, &group.P, 3) == 0 &&
           equals(domain.a, a) && equals(domain.b, group.B) && equals(domain.base_x, group.G.X) &&
           equals(domain.base_y, group.G.Y) && equals(domain.order, group.N);
}

mbedtls_ecp_group* group_of(const vault_ecc_curve* curve) {
    return curve != nullptr ? static_cast<mbedtls_ecp_group*>(curve->group) : nullptr;
}

int read(mbedtls_mpi& number, const vault_ecc_bigval& value) {
    return mbedtls_mpi_read_binary(&number, value.bytes, kValueBytes);
}
int write(vault_ecc_bigval& value, const mbedtls_mpi& number) {
    return mbedtls_mpi_write_binary(&number, value.bytes, kValueBytes);
}

}  // namespace

int vault_SW_GENERIC_ECC_init(vault_ecc_curve* curve, const vault_ecc_domain* domain) {
    if (curve == nullptr || domain == nullptr) return kVaultBadArgument;
    for (std::size_t i = 0; i < std::size(kCurves); ++i) {
        mbedtls_ecp_group& group = g_groups[i];
        if (group.id != kCurves[i] && mbedtls_ecp_group_load(&group, kCurves[i]) != 0) {
            return kVaultFailure;
        }
        if (!describes(*domain, group)) continue;
        curve->group = &group;
        return 0;
    }
    return kVaultBadArgument;
}

int vault_SW_GENERIC_ECC_keypair_generate(const vault_ecc_curve* curve, vault_ecc_bigval* secret,
                                          vault_ecc_point* point) {
    if (group_of(curve) == nullptr || secret == nullptr || point == nullptr)
        return kVaultBadArgument;
    Number d;
    Point q;
    return result_of(mbedtls_ecp_gen_keypair(group_of(curve), &d, &q, draw, nullptr) ||
                     write(*secret, d) || write(point->x, q.X) || write(point->y, q.Y));
}

int vault_SW_GENERIC_ECC_binary_to_bigval(vault_ecc_bigval* value, const void* big_endian,
                                          std::uint32_t length) {
    if (value == nullptr || length > kValueBytes) return kVaultBadArgument;
    *value = {};
    std::copy_n(bytes(big_endian), length, value->bytes + kValueBytes - length);
    return 0;
}

int vault_SW_GENERIC_ECC_bigval_to_binary(void* big_endian, std::uint32_t length,
                                          const vault_ecc_bigval* value) {
    if (big_endian == nullptr || value == nullptr || length > kValueBytes) return kVaultBadArgument;
    const std::uint8_t* first = value->bytes + kValueBytes - length;
    if (std::any_of(value->bytes, first, [](auto byte) { return byte != 0; })) {
        return kVaultBadArgument;
    }
    std::memcpy(big_endian, first, length);
    return 0;
}

int vault_SW_GENERIC_ECDSA_sign(const vault_ecc_curve* curve, const vault_ecc_bigval* secret,
                                const void* hash, std::uint32_t hash_length,
                                vault_ecdsa_signature* signature) {
    if (group_of(curve) == nullptr || secret == nullptr || signature == nullptr) {
        return kVaultBadArgument;
    }
    Number d, r, s;
    return result_of(
        read(d, *secret) ||
        mbedtls_ecdsa_sign(group_of(curve), &r, &s, &d, bytes(hash), hash_length, draw, nullptr) ||
        write(signature->r, r) || write(signature->s, s));
}

int vault_SW_GENERIC_ECDSA_verify(const vault_ecc_curve* curve, const vault_ecc_point* point,
                                  const void* hash, std::uint32_t hash_length,
                                  const vault_ecdsa_signature* signature) {
    if (group_of(curve) == nullptr || point == nullptr || signature == nullptr) {
        return kVaultBadArgument;
    }
    Point q;
    Number r, s;
    if (read(q.X, point->x) || read(q.Y, point->y) || mbedtls_mpi_lset(&q.Z, 1) ||
        read(r, signature->r) || read(s, signature->s)) {
        return kVaultNoMemory;
    }
    const bool right =
        mbedtls_ecp_check_pubkey(group_of(curve), &q) == 0 &&
        mbedtls_ecdsa_verify(group_of(curve), bytes(hash), hash_length, &q, &r, &s) == 0;
    return right ? 0 : kVaultNotVerified;
}
