// SHA-256 of bytes that come in pieces.
#pragma once

#include <mbedtls/sha256.h>

#include <array>
#include <cstdint>
#include <span>

namespace fota {

using Digest = std::array<std::uint8_t, 32>;

class Sha256 {
  public:
    Sha256() {
        mbedtls_sha256_init(&context_);
        mbedtls_sha256_starts_ret(&context_, 0);
    }
    ~Sha256() { mbedtls_sha256_free(&context_); }
    Sha256(const Sha256&) = delete;
    Sha256& operator=(const Sha256&) = delete;

    void add(const void* data, std::size_t size) {
        mbedtls_sha256_update_ret(&context_, static_cast<const std::uint8_t*>(data), size);
    }
    Digest finish() {
        Digest digest;
        mbedtls_sha256_finish_ret(&context_, digest.data());
        return digest;
    }

  private:
    mbedtls_sha256_context context_;
};

inline Digest sha256(const void* data, std::size_t size) {
    Sha256 hash;
    hash.add(data, size);
    return hash.finish();
}

}  // namespace fota
