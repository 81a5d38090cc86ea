#include <algorithm>
#include <bit>

#include "keymaster/services/crypto.h"
#include "keymaster/services/digests.h"
#include "keymaster/services/memory.h"
#include "keymaster/services/services.h"

using namespace km;

namespace {

struct PaddingRow {
    Purpose purpose;
    Padding padding;
    vault_rsa_padding_type type;
};
constexpr PaddingRow kPaddings[] = {
    {kSign, kNoPadding, kVaultNoPadding},
    {kSign, kPkcs1Signature, kVaultPkcs1Signature},
    {kSign, kPss, kVaultPssSign},
    {kVerify, kNoPadding, kVaultNoPadding},
    {kVerify, kPkcs1Signature, kVaultPkcs1Signature},
    {kVerify, kPss, kVaultPssVerify},
    {kEncrypt, kNoPadding, kVaultNoPadding},
    {kEncrypt, kPkcs1Encryption, kVaultPkcs1Encryption},
    {kEncrypt, kOaep, kVaultOaep},
    {kDecrypt, kNoPadding, kVaultNoPadding},
    {kDecrypt, kPkcs1Encryption, kVaultPkcs1Encryption},
    {kDecrypt, kOaep, kVaultOaep},
};

int translate(Purpose purpose, RsaScheme scheme, vault_rsa_padding* padding) {
    if (scheme.digest >= std::size(kDigests)) return kUnsupportedDigest;
    const DigestRow& digest = kDigests[scheme.digest];
    for (const PaddingRow& row : kPaddings) {
        if (row.purpose != purpose || row.padding != scheme.padding) continue;
        *padding = {row.type, row.type == kVaultOaep ? digest.oaep_id : digest.id, digest.bytes};
        return kOk;
    }
    return kUnsupportedPadding;
}

// Signing, encrypting and decrypting have one form in the library.
int transform(decltype(vault_rsa_encrypt)& call, Purpose purpose, const RsaKey& key,
              RsaScheme scheme, Bytes in, MutableBytes* out) {
    vault_rsa_padding padding;
    if (const int error = translate(purpose, scheme, &padding)) return error;
    std::uint32_t length = out->size();
    if (const int error = call(&key, &padding, in.data(), in.size(), out->data(), &length)) {
        return -error;
    }
    *out = out->first(length);
    return kOk;
}

void release(vault_bigint* number) {
    if (number == nullptr) return;
    erase(number->words, sizeof number->words);
    vault_util_free_s_bigint(number);
}

bool is_below(const vault_bigint& left, const vault_bigint& right) {
    if (left.used != right.used) return left.used < right.used;
    for (std::uint32_t i = left.used; i-- > 0;) {
        if (left.words[i] != right.words[i]) return left.words[i] < right.words[i];
    }
    return false;
}

}  // namespace

km::RsaKey::~RsaKey() { std::ranges::for_each(components, release); }

std::size_t km::byte_length(const vault_bigint& number) {
    if (number.used == 0) return 0;
    return 4 * number.used - std::countl_zero(number.words[number.used - 1]) / 8;
}

int km::write_number(const vault_bigint& number, MutableBytes out) {
    const std::size_t length = byte_length(number);
    if (length > out.size()) {
        KM_LOG("SBILEN[%d>%d]!", length, out.size());
        return kFailed;
    }
    for (std::size_t i = 0; i < length; ++i)
        out[length - 1 - i] = number.words[i / 4] >> 8 * (i % 4);
    return kOk;
}

int km2_rsa_init_key(vault_bigint*& number, Bytes big_endian, const char* name) {
    if (vault_util_init_s_bigint(&number) != 0) {
        KM_LOG("km2_util_init_s_bigint failed for msg %s", name);
        return kNoMemory;
    }
    if (vault_BIGINT_read_unsigned_bin(number, big_endian.data(), big_endian.size()) != 0) {
        KM_LOG("km2_BIGINT_read_unsigned_bin failed for msg %s", name);
        return kNoMemory;
    }
    return kOk;
}

int km2_util_check_msg_gt_modulus(const RsaKey& key, Bytes message) {
    vault_bigint* number = nullptr;
    int result = km2_rsa_init_key(number, message, __func__);
    if (result == kOk && !is_below(*number, *key.components[kVaultModulus])) {
        KM_LOG("Msg numerically larger than modulus %s", __func__);
        result = kInvalidArgument;
    }
    release(number);
    return result;
}

int km_rsa_sign(const RsaKey& key, RsaScheme scheme, Bytes message, MutableBytes* out) {
    return transform(vault_rsa_sign_hash, kSign, key, scheme, message, out);
}

int km_rsa_verify(const RsaKey& key, RsaScheme scheme, Bytes message, Bytes signature) {
    vault_rsa_padding padding;
    if (const int error = translate(kVerify, scheme, &padding)) return error;
    return -vault_rsa_verify_signature(&key, &padding, message.data(), message.size(),
                                       signature.data(), signature.size());
}

int km_rsa_encrypt(const RsaKey& key, RsaScheme scheme, Bytes in, MutableBytes* out) {
    return transform(vault_rsa_encrypt, kEncrypt, key, scheme, in, out);
}

int km_rsa_decrypt(const RsaKey& key, RsaScheme scheme, Bytes in, MutableBytes* out) {
    return transform(vault_rsa_decrypt, kDecrypt, key, scheme, in, out);
}
