// The contexts that customer modules hold. Together they get only their share of the secure
// world's, and one that gives none back leaves some of that to the others.
#pragma once

#include "m2m/m2mb/crypto/crypto.h"
#include "m2m/m2mb/rm/family.h"
#include "platform/secure/icrypto/icrypto.h"

namespace crypto {

inline std::uint32_t contexts_of_modules = 0;

// Each module may have another while it has fewer handles than there are contexts left.
inline bool has_room(const rm::Call& call) {
    return rm::handles_of_module(call.client) < icrypto::kModuleContexts - contexts_of_modules;
}

// `rm::Handles` for objects that have one context in the secure world.
template <M2MB_FAMILY kFamily, typename Object, int (*kEnd)(Object*)>
class Counted {
  public:
    // `make(&object)` answers a result. What a failed one leaves is ended: no module could do that.
    template <typename Make>
    static int create(const rm::Call& call, std::uint32_t handle, Make make) {
        if (!has_room(call)) return m2mb::kFailed;
        Object* object = nullptr;
        const int result = make(&object);
        if (result != m2mb::kDone) {
            if (object != nullptr) kEnd(object);
            return result;
        }
        ++contexts_of_modules;
        return m2mb::done_if(Handles::adopt(call, handle, object));
    }
    static Object* find(const rm::Call& call, std::uint32_t handle) {
        return Handles::find(call, handle);
    }
    static int end(rm::Call& call, const M2MB_REQUEST_T& request) {
        return release(Handles::take(call, request.handle));
    }

  private:
    static int release(Object* object) {
        const int result = kEnd(object);
        if (object != nullptr) --contexts_of_modules;
        return result;
    }
    using Handles = rm::Handles<kFamily, Object*, release>;
};

using Digests = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_MD_T, m2mb_crypto_md_deinit>;
using Hmacs = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_HMAC_T, m2mb_crypto_hmac_deinit>;
using Cmacs = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_CMAC_T, m2mb_crypto_cmac_deinit>;
using AesKeys = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_AES_T, m2mb_crypto_aes_deinit>;
using DesKeys = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_DES_T, m2mb_crypto_des_deinit>;
using RsaKeys = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_RSA_T, m2mb_crypto_rsa_deinit>;
using EccKeys = Counted<M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_ECC_T, m2mb_crypto_ecc_deinit>;

// Of any kind; null for an unknown handle.
M2MB_CRYPTO_CTX_T* find_context(const rm::Call& call, std::uint32_t handle);

}  // namespace crypto
