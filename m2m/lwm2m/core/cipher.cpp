#include "m2m/lwm2m/core/cipher.h"

#include <mbedtls/gcm.h>
#include <mbedtls/platform_util.h>

#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/factory.h"

TRACE_SOURCE("brant_lwm2m_utils_crypto", TC_LWM2M);

using namespace lwm2m;

namespace {

using Block = m2mb::Ptr<std::uint8_t[]>;

class Cipher {
  public:
    Cipher() { mbedtls_gcm_init(&gcm_); }
    ~Cipher() {
        mbedtls_gcm_free(&gcm_);
        mbedtls_platform_zeroize(&material_, sizeof material_);
    }

    bool set_key() {
        if (factory_secret("STORAGE_CIPHER", reinterpret_cast<char*>(&material_),
                           sizeof material_) == sizeof material_ - 1 &&
            mbedtls_gcm_setkey(&gcm_, MBEDTLS_CIPHER_ID_AES, material_.key,
                               8 * sizeof material_.key) == 0) {
            return true;
        }
        AGENT_TRACE(ERROR, "SetK Error");
        return false;
    }

    // The tag goes behind the ciphertext, and is found there.
    bool encrypt(const std::uint8_t* clear, std::size_t length, std::uint8_t* out) {
        return mbedtls_gcm_crypt_and_tag(&gcm_, MBEDTLS_GCM_ENCRYPT, length, material_.vector,
                                         sizeof material_.vector, material_.additional,
                                         sizeof material_.additional, clear, out, kCipherBlock,
                                         out + length) == 0;
    }
    bool decrypt(const std::uint8_t* enciphered, std::size_t length, std::uint8_t* out) {
        return mbedtls_gcm_auth_decrypt(&gcm_, length, material_.vector, sizeof material_.vector,
                                        material_.additional, sizeof material_.additional,
                                        enciphered + length, kCipherBlock, enciphered, out) == 0;
    }

  private:
    // The 35 characters of the setting, and a terminator.
    struct Material {
        std::uint8_t additional[3], key[16], vector[10], unused[7];
    } material_;
    mbedtls_gcm_context gcm_;
};

// Frees the last output, too.
bool accepts(const void* data, std::size_t length, std::uint8_t** out, std::size_t* out_length,
             const char* if_odd) {
    const bool is_given = data != nullptr && length != 0 && out != nullptr && out_length != nullptr;
    if (!is_given || length % kCipherBlock != 0) {
        AGENT_TRACE(ERROR, "%s", is_given ? if_odd : "Bad arguments");
        return false;
    }
    const Block last(std::exchange(*out, nullptr));
    *out_length = 0;
    return true;
}

Block make_block(std::size_t size, const char* if_none) {
    Block block(static_cast<std::uint8_t*>(m2mb_os_malloc(size)));
    if (block == nullptr) AGENT_TRACE(ERROR, "%s", if_none);
    return block;
}

}  // namespace

int brant_lwm2m_crypto_encrypt(const void* clear, std::size_t length, std::uint8_t** out,
                               std::size_t* out_length) {
    if (!accepts(clear, length, out, out_length, "Bad lenDataClear")) return kBadArgument;
    Cipher cipher;
    if (!cipher.set_key()) return kFailed;
    Block block = make_block(length + kCipherBlock, "dataEncrypted Error");
    if (block == nullptr) return kFailed;
    if (!cipher.encrypt(static_cast<const std::uint8_t*>(clear), length, block.get())) {
        AGENT_TRACE(ERROR, "Encoding Error");
        return kFailed;
    }
    *out = block.release();
    *out_length = length + kCipherBlock;
    return 0;
}

int brant_lwm2m_crypto_decrypt(const void* enciphered, std::size_t length, std::uint8_t** out,
                               std::size_t* out_length) {
    if (!accepts(enciphered, length, out, out_length, "Bad lenDataEncryptedTagged")) {
        return kBadArgument;
    }
    Cipher cipher;
    if (!cipher.set_key()) return kFailed;
    Block block = make_block(length, "dataClear Error");
    if (block == nullptr) return kFailed;
    if (!cipher.decrypt(static_cast<const std::uint8_t*>(enciphered), length - kCipherBlock,
                        block.get())) {
        AGENT_TRACE(ERROR, "Decoding Error");
        return kFailed;
    }
    *out = block.release();
    *out_length = length - kCipherBlock;
    return 0;
}
