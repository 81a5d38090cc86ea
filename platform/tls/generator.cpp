#include "platform/tls/generator.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace tls {

Generator::Generator() { mbedtls_ctr_drbg_init(&context_); }

Generator::~Generator() { mbedtls_ctr_drbg_free(&context_); }

// The library also asks here when it takes its seed for worn out.
int Generator::take_seed(void* self, unsigned char* out, std::size_t size) {
    const Bytes entropy = std::exchange(static_cast<Generator*>(self)->entropy_, {});
    if (entropy.size() != size) return MBEDTLS_ERR_CTR_DRBG_ENTROPY_SOURCE_FAILED;
    std::ranges::copy(entropy, out);
    return 0;
}

bool Generator::seed(std::span<const std::uint8_t, kSeedBytes> entropy) {
    entropy_ = entropy;
    const int failed = is_seeded_ ? mbedtls_ctr_drbg_reseed(&context_, nullptr, 0)
                                  : mbedtls_ctr_drbg_seed(&context_, take_seed, this, nullptr, 0);
    entropy_ = {};
    if (failed != 0) return false;
    mbedtls_ctr_drbg_set_reseed_interval(&context_, INT_MAX - 1);
    is_seeded_ = true;
    draws_ = 0;
    return true;
}

bool Generator::draw(void* buffer, std::size_t size) {
    if (!is_seeded_) return false;
    ++draws_;
    return mbedtls_ctr_drbg_random(&context_, static_cast<unsigned char*>(buffer), size) == 0;
}

}  // namespace tls
