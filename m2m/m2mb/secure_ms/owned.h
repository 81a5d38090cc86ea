// Items, buffers and contexts that end with their owners. Each maker gives null for a failure.
#pragma once

#include <memory>

#include "m2m/m2mb/secure_ms/secure_ms.h"

namespace m2mb {

template <auto kEnd>
struct EndedBy {
    void operator()(auto* object) const { kEnd(object); }
};

using Item = std::unique_ptr<M2MB_SECURE_MS_T, EndedBy<m2mb_secure_ms_close>>;
using CryptoBuffer = std::unique_ptr<M2MB_SECURE_MS_BUFFER_T, EndedBy<m2mb_secure_ms_crypto_free>>;
using Aes = std::unique_ptr<M2MB_CRYPTO_AES_T, EndedBy<m2mb_crypto_aes_deinit>>;
using Digest = std::unique_ptr<M2MB_CRYPTO_MD_T, EndedBy<m2mb_crypto_md_deinit>>;

inline Item open_item(std::int32_t file, std::uint16_t id, std::uint16_t flags) {
    M2MB_SECURE_MS_T* item = nullptr;
    return Item(m2mb_secure_ms_open(&item, file, id, flags) == kDone ? item : nullptr);
}

// Closes it, and tells whether what was written or deleted has been stored.
[[nodiscard]] inline bool commit(Item item) {
    return m2mb_secure_ms_close(item.release()) == kDone;
}

inline CryptoBuffer make_crypto_buffer(std::uint32_t size) {
    M2MB_SECURE_MS_BUFFER_T* buffer = nullptr;
    return CryptoBuffer(m2mb_secure_ms_crypto_alloc(size, &buffer) == kDone ? buffer : nullptr);
}

inline Aes make_aes() {
    M2MB_CRYPTO_AES_T* context = nullptr;
    return Aes(m2mb_crypto_aes_init(&context) == kDone ? context : nullptr);
}

inline Digest make_digest(std::uint32_t type) {
    M2MB_CRYPTO_MD_T* context = nullptr;
    Digest digest(m2mb_crypto_md_init(&context) == kDone ? context : nullptr);
    if (digest != nullptr && m2mb_crypto_md_setup(context, type) != kDone) digest.reset();
    return digest;
}

}  // namespace m2mb
