/*
 * AES for applications on top of mbed TLS: ECB, CBC and CTR through one data call, GCM through
 * calls of its own. A cipher is set up with parameters and, for GCM, additional data; the first
 * data call loads the key and fixes the set-up. GCM input may come in pieces of any length, and
 * vault_SW_AE_FinalData then makes or checks the tag. The stage in vault_cipher, which `ready`
 * moves on, decides which calls are still allowed.
 */
#include <mbedtls/aes.h>
#include <mbedtls/gcm.h>
#include <mbedtls/platform_util.h>
extern "C" {
#include <mbedtls/constant_time.h>
}

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "platform/secure/tabase/engines.h"

using namespace tabase;

namespace {

constexpr std::uint32_t kBlock = 16;
constexpr std::uint32_t kKeyBytes[] = {16, 32, 24};  // by vault_cipher_id

// A value of up to kRoom bytes that wipes itself when it goes. Length 0 means that it was never
// set, since `set` refuses an empty value.
template <std::uint32_t kRoom>
struct Field {
    ~Field() { mbedtls_platform_zeroize(data, kRoom); }

    int set(const void* value, std::uint32_t count) {
        if (count == 0 || count > kRoom) return kVaultBadArgument;
        std::memcpy(data, value, count);
        length = count;
        return 0;
    }
    // Gives the first `count` bytes, so a caller may ask for a shorter tag than the one held, but
    // not for more than was set.
    int get(void* value, std::uint32_t count) const {
        if (count == 0 || count > length) return kVaultBadArgument;
        std::memcpy(value, data, count);
        return 0;
    }

    unsigned char data[kRoom] = {};
    std::uint32_t length = 0;
};

}  // namespace

struct vault_cipher {
    // Key, mode and direction can change only in kSettingUp. Nothing leads back from kEnded, so
    // another message needs a new cipher.
    enum class Stage { kSettingUp, kRunning, kEnded };

    Stage stage = Stage::kSettingUp;
    std::uint32_t key_bytes = 0;
    std::uint32_t decrypts = 0;
    std::uint32_t mode = kVaultEcb;
    Field<32> key;
    // In CBC and CTR mbed TLS moves this on with the data, so each call continues the last one,
    // and reading the parameter gives the current value.
    Field<kBlock> iv;
    Field<kBlock> tag;
    Field<kBlock> open_block;  // input of GCM that does not fill a block yet
    // Gathered here because mbedtls_gcm_starts takes all of it at once.
    std::vector<unsigned char> additional_data;
    Owned<mbedtls_aes_context, mbedtls_aes_init, mbedtls_aes_free> aes;
    Owned<mbedtls_gcm_context, mbedtls_gcm_init, mbedtls_gcm_free> gcm;
};

namespace {

using Stage = vault_cipher::Stage;

// Takes exactly four bytes and leaves the word as it was when it refuses. The caller's pointer
// need not be aligned.
int set_word(std::uint32_t& word, const void* value, std::uint32_t length, std::uint32_t highest) {
    std::uint32_t wanted;
    if (length != sizeof wanted) return kVaultBadArgument;
    std::memcpy(&wanted, value, sizeof wanted);
    if (wanted > highest) return kVaultBadArgument;
    word = wanted;
    return 0;
}

int set_key(vault_cipher& cipher) {
    // Without a key this is 0 bits, which mbed TLS refuses, so a cipher with no key never starts.
    const unsigned bits = 8 * cipher.key.length;
    if (cipher.mode == kVaultGcm) {
        return mbedtls_gcm_setkey(&cipher.gcm, MBEDTLS_CIPHER_ID_AES, cipher.key.data, bits) ||
               mbedtls_gcm_starts(&cipher.gcm,
                                  cipher.decrypts ? MBEDTLS_GCM_DECRYPT : MBEDTLS_GCM_ENCRYPT,
                                  cipher.iv.data, cipher.iv.length, cipher.additional_data.data(),
                                  cipher.additional_data.size());
    }
    // CTR decrypts by making the same key stream as for encryption, so it needs the encryption key
    // in both directions.
    return cipher.decrypts && cipher.mode != kVaultCtr
               ? mbedtls_aes_setkey_dec(&cipher.aes, cipher.key.data, bits)
               : mbedtls_aes_setkey_enc(&cipher.aes, cipher.key.data, bits);
}

// Starts the cipher at its first data.
bool ready(vault_cipher* cipher, bool for_gcm) {
    // Keeps GCM out of the plain data call and the other modes out of the GCM calls.
    if (cipher == nullptr || (cipher->mode == kVaultGcm) != for_gcm) return false;
    // If the key is refused the stage stays at kSettingUp, so the caller can correct the
    // parameters and try again.
    if (cipher->stage == Stage::kSettingUp && set_key(*cipher) == 0)
        cipher->stage = Stage::kRunning;
    return cipher->stage == Stage::kRunning;
}

// mbed TLS takes a part of a block only as the end of a message, and answers wrong data after it.
// So a copy of its state gives the output for an open block, and the state itself gets the block
// when it is whole.
int add_to_open_block(vault_cipher& cipher, const unsigned char* in, std::uint32_t length,
                      unsigned char* out) {
    // The caller never passes more than the block has room for. With 5 bytes open and 3 coming,
    // the copy handles 8 and only bytes 5 to 7 go out, as the first 5 were given before.
    Field<kBlock>& block = cipher.open_block;
    const std::uint32_t known = block.length;
    std::memcpy(block.data + known, in, length);
    block.length += length;

    Field<kBlock> output;
    // A plain copy of the structure still points to the key state that the original owns. That is
    // why it is wiped below and not freed.
    mbedtls_gcm_context copy = cipher.gcm;
    const int failed = mbedtls_gcm_update(block.length == kBlock ? &cipher.gcm : &copy,
                                          block.length, block.data, output.data);
    mbedtls_platform_zeroize(&copy, sizeof copy);
    std::memcpy(out, output.data + known, length);
    // A full block of 16 becomes 0, so the next input starts a fresh one; a part keeps its length.
    block.length %= kBlock;
    return failed;
}

}  // namespace

int vault_SW_Cipher_Init(vault_cipher** cipher, vault_cipher_id id) {
    if (cipher == nullptr || id >= std::size(kKeyBytes)) return kVaultBadArgument;
    *cipher = new (std::nothrow) vault_cipher;
    if (*cipher == nullptr) return kVaultNoMemory;
    (*cipher)->key_bytes = kKeyBytes[id];
    return 0;
}

int vault_SW_Cipher_SetParam(vault_cipher* cipher, vault_cipher_param param, const void* value,
                             std::uint32_t length) {
    if (cipher == nullptr || value == nullptr) return kVaultBadArgument;
    // A tag may come after the data, and a new IV may start another CBC or CTR chain. GCM has used
    // its IV up when it starts.
    const bool may_change = param == kVaultTag || (param == kVaultIv && cipher->mode != kVaultGcm);
    if (cipher->stage != Stage::kSettingUp && !may_change) return kVaultBadArgument;
    switch (param) {
        case kVaultDirection:
            return set_word(cipher->decrypts, value, length, 1);
        case kVaultMode:
            return set_word(cipher->mode, value, length, kVaultGcm);
        case kVaultKey:
            // The size was chosen with the id in vault_SW_Cipher_Init; a key of another valid AES
            // size is refused too.
            return length == cipher->key_bytes ? cipher->key.set(value, length) : kVaultBadArgument;
        case kVaultIv:
            return cipher->iv.set(value, length);
        case kVaultTag:
            return cipher->tag.set(value, length);
    }
    return kVaultBadArgument;
}

int vault_SW_Cipher_GetParam(vault_cipher* cipher, vault_cipher_param param, void* value,
                             std::uint32_t length) {
    if (cipher == nullptr || value == nullptr) return kVaultBadArgument;
    if (param == kVaultIv) return cipher->iv.get(value, length);
    if (param == kVaultTag) return cipher->tag.get(value, length);
    if (param != kVaultMode || length != sizeof cipher->mode) return kVaultBadArgument;
    std::memcpy(value, &cipher->mode, length);
    return 0;
}

int vault_SW_Cipher_DeInit(vault_cipher* cipher) {
    delete cipher;
    return 0;
}

int vault_SW_CipherData(vault_cipher* cipher, const void* in, std::uint32_t length, void* out) {
    // Starting comes before the checks on IV and length, so a call that they refuse has still
    // fixed key and mode. An IV can be set even then.
    if (!ready(cipher, false)) return kVaultBadArgument;
    if (cipher->mode != kVaultEcb && cipher->iv.length != kBlock) return kVaultBadArgument;

    if (cipher->mode == kVaultCtr) {
        // The unused rest of the key stream is dropped with `stream`, while the counter has moved
        // past it. After 20 bytes, 12 of the second block are lost and no later call could go on
        // from there, so the cipher ends.
        if (length % kBlock != 0) cipher->stage = Stage::kEnded;
        Field<kBlock> stream;
        std::size_t used = 0;
        return result_of(mbedtls_aes_crypt_ctr(&cipher->aes, length, &used, cipher->iv.data,
                                               stream.data, bytes(in), bytes(out)));
    }
    if (length % kBlock != 0) return kVaultBadArgument;
    const int direction = cipher->decrypts ? MBEDTLS_AES_DECRYPT : MBEDTLS_AES_ENCRYPT;
    if (cipher->mode == kVaultCbc) {
        return result_of(mbedtls_aes_crypt_cbc(&cipher->aes, direction, length, cipher->iv.data,
                                               bytes(in), bytes(out)));
    }
    // mbed TLS does ECB one block at a time. A failure in the middle leaves the blocks before it
    // written.
    for (std::uint32_t at = 0; at < length; at += kBlock) {
        if (mbedtls_aes_crypt_ecb(&cipher->aes, direction, bytes(in) + at, bytes(out) + at) != 0) {
            return kVaultFailure;
        }
    }
    return 0;
}

int vault_SW_AE_UpdateAAD(vault_cipher* cipher, const void* data, std::uint32_t length) {
    // Once data has started the cipher, additional data would come too late to be part of the tag.
    if (cipher == nullptr || cipher->mode != kVaultGcm || cipher->stage != Stage::kSettingUp) {
        return kVaultBadArgument;
    }
    auto& collected = cipher->additional_data;
    collected.insert(collected.end(), bytes(data), bytes(data) + length);
    return 0;
}

int vault_SW_AE_UpdateData(vault_cipher* cipher, const void* in, std::uint32_t length, void* out) {
    if (!ready(cipher, true)) return kVaultBadArgument;
    for (std::uint32_t at = 0; at < length;) {
        const std::uint32_t left = length - at;
        const std::uint32_t open = cipher->open_block.length;
        const bool whole = open == 0 && left >= kBlock;
        // With 5 bytes open, 40 more go in as 11 to close the block, 16 directly, and 13 that open
        // a new one.
        const std::uint32_t count = whole ? left - left % kBlock : std::min(left, kBlock - open);
        const int failed =
            whole ? mbedtls_gcm_update(&cipher->gcm, count, bytes(in) + at, bytes(out) + at)
                  : add_to_open_block(*cipher, bytes(in) + at, count, bytes(out) + at);
        if (failed) return kVaultFailure;
        at += count;
    }
    return 0;
}

int vault_SW_AE_FinalData(vault_cipher* cipher) {
    // Also starts a cipher that got no data, so a message of additional data alone still has a
    // tag.
    if (!ready(cipher, true)) return kVaultBadArgument;
    cipher->stage = Stage::kEnded;
    Field<kBlock>& block = cipher->open_block;
    Field<kBlock> tag;
    // The open bytes have so far gone only through copies of the state; the state itself needs
    // them for the tag. Their output was given already and is dropped here.
    if (mbedtls_gcm_update(&cipher->gcm, block.length, block.data, block.data) != 0 ||
        mbedtls_gcm_finish(&cipher->gcm, tag.data, kBlock) != 0) {
        return kVaultFailure;
    }
    // When encrypting, the tag waits here to be read with kVaultTag.
    if (!cipher->decrypts) return cipher->tag.set(tag.data, kBlock);
    // Comparing zero bytes would always match, so an expected tag must have been set.
    if (cipher->tag.length == 0) return kVaultBadArgument;
    // Takes the same time wherever the tags differ. Decrypted data went out before this check, so
    // callers may use it only once the result is 0.
    const bool same = mbedtls_ct_memcmp(tag.data, cipher->tag.data, cipher->tag.length) == 0;
    return same ? 0 : kVaultNotVerified;
}
