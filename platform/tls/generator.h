// Random numbers that are good for secrets, by the library's CTR-DRBG. A draw never waits.
#pragma once

#include <mbedtls/ctr_drbg.h>

#include "platform/tls/certificates.h"

namespace tls {

class Generator {
  public:
    static constexpr std::size_t kSeedBytes = MBEDTLS_CTR_DRBG_ENTROPY_LEN;

    Generator();
    ~Generator();
    Generator(const Generator&) = delete;

    // Further seeds are mixed in. They must come from a source that is good for secrets, too.
    bool seed(std::span<const std::uint8_t, kSeedBytes> entropy);
    // At most 1024 bytes. False when it has no seed, or after two billion draws with one.
    [[nodiscard]] bool draw(void* buffer, std::size_t size);
    unsigned draws() const { return draws_; }  // since the last seed

  private:
    static int take_seed(void* self, unsigned char* out, std::size_t size);

    mbedtls_ctr_drbg_context context_;
    Bytes entropy_;  // while it is seeded
    bool is_seeded_ = false;
    unsigned draws_ = 0;
};

}  // namespace tls
