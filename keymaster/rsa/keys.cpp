/*
 * Makes, imports, exports and loads RSA keys, held in the context's material as one block: a
 * directory of offset and length for each component, then the components in the order of kNames.
 * Generation and import both write that block through lay_out, and the other functions find their
 * parts through components_of. The order matters beyond reading: the public numbers come first, so
 * the secret part is one run from the private exponent to the end.
 */
#include "keymaster/rsa/keys.h"

#include "keymaster/blob/blob.h"
#include "keymaster/der/der.h"
#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"

namespace km {
namespace {

// An entry is two 32-bit numbers, so the eight components of kNames need 64 bytes.
constexpr std::size_t kDirectoryBytes = 8 * kVaultRsaComponents;
constexpr std::uint32_t kLeastBits = 256;
constexpr std::uint32_t kLeastCrtBits = 512;
constexpr std::uint32_t kMostBits = 4096;
constexpr std::uint32_t kBitsStep = 64;
constexpr std::size_t kExponentBytes = 5;

constexpr const char* kNames[kVaultRsaComponents] = {"n", "e", "d", "p", "q", "dP", "dQ", "qP"};

using Components = std::array<MutableBytes, kVaultRsaComponents>;

// A component that lies outside the material counts as absent.
Components components_of(const KeyContext& context) {
    ByteReader directory(context.material.bytes());
    Components components;
    for (MutableBytes& component : components) {
        // Read in a statement of its own: as two arguments of one call, offset and length could be
        // read in either order.
        const std::uint32_t offset = directory.le32();
        component = context.material_at(offset, directory.le32());
    }
    return components;
}

// Allocates the material and writes its directory; `length_of` takes a component's number.
int lay_out(KeyContext& context, auto length_of) {
    // `length_of` is asked twice for each component and must answer the same both times. With n of
    // 64 bytes, e of 3 and d of 64, the offsets are 64, 128 and 131, and p starts at 195.
    std::size_t size = kDirectoryBytes;
    for (int i = 0; i < kVaultRsaComponents; ++i) size += length_of(i);
    if (const int error = context.material.allocate(size)) return error;

    ByteWriter directory(context.material.bytes());
    std::size_t offset = kDirectoryBytes;
    for (int i = 0; i < kVaultRsaComponents; offset += length_of(i++)) {
        directory.le32(offset);
        directory.le32(length_of(i));
    }
    return kOk;
}

// A key without a stated exponent takes the imported one; a stated one must be equal. The bytes 01
// 00 01 give 65537. The limit of five bytes counts leading zeros too.
int adopt_exponent(Characteristics& key, Bytes big_endian) {
    if (big_endian.size() > kExponentBytes) return KM_FAILURE(kImportMismatch);
    std::uint64_t exponent = 0;
    for (const std::uint8_t byte : big_endian) exponent = exponent << 8 | byte;
    if (!key.public_exponent) key.public_exponent = exponent;
    if (key.public_exponent == exponent) return kOk;
    KM_LOG_VALUES(*key.public_exponent, "!=", exponent);
    return kImportMismatch;
}

}  // namespace

int rsa_generate(KeyContext& context) {
    // A missing size becomes 0 and fails the lower limit; 1024 passes as a multiple of 64, 1000
    // does not.
    const std::uint32_t bits = context.key.key_bits.value_or(0);
    if (bits < kLeastBits || bits > kMostBits || bits % kBitsStep != 0) return kUnsupportedKeySize;
    const std::uint64_t exponent = context.key.public_exponent.value_or(0);
    if (exponent != 3 && exponent != 65537) {
        KM_LOG("rsaPublicExponent error: %llu", exponent);
        return kInvalidArgument;
    }

    RsaKey key;
    for (vault_bigint*& number : key.components) {
        if (vault_util_init_s_bigint(&number) == 0) continue;
        KM_LOG("km2_util_init_s_bigint failed");
        return kNoMemory;
    }
    key.type = bits < kLeastCrtBits ? kVaultRsaPlain : kVaultRsaCrt;
    // The generator takes the last five of these eight bytes: 65537 becomes 00 01 00 01 with one
    // more zero in front.
    std::array<std::uint8_t, sizeof exponent> big_endian;
    ByteWriter(big_endian).be64(exponent);
    if (const int error = vault_rsa_key_gen(
            &key, bits / 8, Bytes(big_endian).last(kExponentBytes).data(), kExponentBytes)) {
        return -error;
    }

    // The layout has to wait for the generated numbers, because their lengths decide the offsets.
    if (const int error =
            lay_out(context, [&](int i) { return byte_length(*key.components[i]); })) {
        return error;
    }
    const Components rooms = components_of(context);
    for (int i = 0; i < kVaultRsaComponents; ++i) {
        if (const int error = write_number(*key.components[i], rooms[i])) return error;
    }
    return kOk;
}

int rsa_import(KeyContext& context, std::uint32_t format, Bytes data) {
    if (format != kPkcs8) return kIncompatibleKeyFormat;
    vault_pkcs8_rsa_key parsed;
    if (vault_secpkcs8_parse(data.data(), data.size(), &parsed)) return KM_FAILURE(kImportMismatch);
    const auto number = [&](int i) {
        return Bytes(parsed.components[i].data, parsed.components[i].length);
    };

    // Size and exponent are compared with the description before any material is allocated, so a
    // mismatch leaves none behind. The size is passed in bytes, as the length of the modulus.
    if (const int error = adopt_key_size(context, number(kVaultModulus).size())) return error;
    if (const int error = adopt_exponent(context.key, number(kVaultPublicExponent))) return error;
    if (const int error = lay_out(context, [&](int i) { return number(i).size(); })) return error;
    const Components rooms = components_of(context);
    // The rooms were laid out from these same lengths, so each number fills its own exactly.
    for (int i = 0; i < kVaultRsaComponents; ++i) std::ranges::copy(number(i), rooms[i].begin());
    return kOk;
}

int rsa_export(KeyContext& context, std::uint32_t format, Output& output) {
    if (format != kX509) {
        KM_LOG("Unsupported key import format in %s", __func__);
        KM_LOG("key format: %u", format);
        return kUnsupportedKeyFormat;
    }
    // Only the modulus and the public exponent go into the exported key.
    const Components components = components_of(context);
    AsymmetricKey key{};
    key.algorithm = kRsa;
    key.rsa = {components[kVaultModulus], components[kVaultPublicExponent]};
    Buffer der;
    if (const int error = X509SubKeyInfo_write_noCert(key, der)) return error;
    return output.append(der.bytes());
}

// Works on the bytes from the private exponent to the end of the material, so the directory, n and
// e stay readable. A component placed before d in the layout would be left out of the protection.
int rsa_encrypt_decrypt_secret(KeyContext& context, const Protection& protection) {
    const MutableBytes first = components_of(context)[kVaultPrivateExponent];
    if (first.empty()) return kInvalidKeyBlob;
    const MutableBytes all = context.material.bytes();
    return encryptDecryptKeyBlob(protection, all.subspan(first.data() - all.data()), context);
}

int load_rsa_key(const KeyContext& context, RsaKey& key) {
    const Components components = components_of(context);
    key.bits = context.key.key_bits.value_or(0);
    key.type = key.bits < kLeastCrtBits ? kVaultRsaPlain : kVaultRsaCrt;
    for (int i = 0; i < kVaultRsaComponents; ++i) {
        // The CRT form needs its components, so one empty component is enough to fall back to the
        // plain form, even for 512 bits or more.
        if (components[i].empty()) key.type = kVaultRsaPlain;
        if (const int error = km2_rsa_init_key(key.components[i], components[i], kNames[i])) {
            return error;
        }
    }
    return kOk;
}

}  // namespace km
