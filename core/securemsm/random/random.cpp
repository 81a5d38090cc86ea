/*
 * Gives random bytes in two ways: straight from the secure world, or from a local generator seeded
 * by it. Direct draws go through one shared buffer under a lock and may wait. The generator
 * answers by itself once it has a seed, and turns to the secure world when a draw fails. The
 * numbers and ranges at the end are built on the generator.
 */
#include "core/securemsm/random/random.h"

#include <cstring>

#include "core/kernel/static_mutex.h"
#include "core/securemsm/scm/scm.h"
#include "core/securemsm/support/scm_buffer.h"
#include "core/services/msg/msg.h"
#include "platform/tls/generator.h"

namespace {

constexpr int kFailed = -1;
constexpr std::uint32_t kBufferAndLength = 0x22;
constexpr std::uint32_t kLegacyService = 10;
constexpr std::uint32_t kLegacyCommand = 0x2801;

// Looked at only in ssl_tz_prng_get; secure_random_bytes does not count draws.
constexpr unsigned kDrawsWithASeed = 1000;

constinit StaticMutex g_draws;
scm_buffer* g_shared;
tls::Generator g_generator;  // a draw is one step for all tasks, so it needs no lock

int ask_secure_world(std::uint32_t physical, std::uint32_t length) {
    if (scm_armv8_check()) {
        MSG(kMsgLow, "SSL_TZ: Using Vaultv4");
        scm_desc desc{.arginfo = kBufferAndLength, .args = {physical, length}};
        return scm_call2(secure::kRandomBytes, &desc);
    }
    MSG(kMsgLow, "SSL_TZ: Using Vaultv2.5");
    // The older interface takes the same two numbers as 64-bit values in memory.
    const std::uint64_t request[] = {physical, length};
    return tz_syscall(kLegacyService, kLegacyCommand, request, sizeof request, nullptr, 0);
}

int draw(const scm_buffer& shared, std::uint32_t length, void* buffer) {
    // Before the call, so that no cached write reaches memory later and covers the new bytes.
    if (const int failed = shared.clean_cache()) {
        MSG_ERROR("SSL_TZ: kron_mem_cache_clean cache flush failed!, at key_material");
        return failed;
    }
    if (const int failed = ask_secure_world(shared.physical, length)) {
        MSG_ERROR("SSL TZ scm_call failed to getPRNG Data: rc = %d", failed);
        return failed;
    }
    // After the call, so that the copy below reads memory and not stale cache lines.
    if (const int failed = shared.clean_cache(CacheOperation::kInvalidate)) {
        MSG_ERROR("kron_mem_cache_clean cache invalidate failed!, at output_buffer ");
        return failed;
    }
    std::memcpy(buffer, shared.address, length);
    MSG(kMsgLow, "SSL_TZ: Get PRNG data successful");
    return 0;
}

int draw_from_secure_world(std::uint32_t length, void* buffer) {
    // Held until the bytes are copied and wiped, since all draws share one buffer.
    const Lock lock(g_draws);
    MSG(kMsgLow, "SSL_TZ: PRNG Data Get START");
    if (g_shared == nullptr) g_shared = new scm_buffer(kLongestRandomDraw);
    // The buffer is created once and kept. If that failed, the address is still null and the next
    // draw tries again.
    int result = g_shared->address != nullptr ? 0 : create_scm_buffer(*g_shared);
    if (result == 0) {
        result = draw(*g_shared, length, buffer);
        // Wiped also after a failed draw, so no random bytes stay in shared memory.
        std::memset(g_shared->address, 0, length);
    }
    if (result == 0) return 0;
    MSG_ERROR("SSL TZ GetPRNG failure, ret=%d", result);
    return kFailed;
}

bool seed_generator() {
    std::uint8_t entropy[tls::Generator::kSeedBytes];
    const bool is_seeded =
        draw_from_secure_world(sizeof entropy, entropy) == 0 && g_generator.seed(entropy);
    // Wiped whether or not the seeding succeeded.
    tls::wipe(entropy, sizeof entropy);
    return is_seeded;
}

}  // namespace

int ssl_tz_prng_get(std::uint32_t length, void* buffer) {
    // The limit is the size of the shared buffer. A length of 0 passes.
    if (buffer == nullptr || length > kLongestRandomDraw) {
        MSG_ERROR("SSL_TZ: Invalid ptr for encryption ");
        return kFailed;
    }
    // Whoever comes here can wait, unlike those who use the generator.
    if (g_generator.draws() >= kDrawsWithASeed) seed_generator();
    // Goes on even when the new seed failed, as these bytes do not come from the generator.
    return draw_from_secure_world(length, buffer);
}

int secure_random_bytes(std::uint32_t length, void* buffer) {
    if (buffer == nullptr || length > kLongestRandomDraw) return kFailed;
    if (g_generator.draw(buffer, length)) return 0;
    // Seeds and tries once more; a second failure is final.
    return seed_generator() && g_generator.draw(buffer, length) ? 0 : kFailed;
}

std::uint32_t secure_random_u32() {
    std::uint32_t value;
    return secure_random_bytes(sizeof value, &value) == 0 ? value : 0;
}

std::uint32_t secure_random_range(std::uint32_t low, std::uint32_t high) {
    // Both ends belong to the range. From 0 to 0xFFFFFFFF the sum overflows to 0, which must not
    // become a divisor.
    const std::uint32_t size = high - low + 1;  // 0: all 32 bits
    const std::uint32_t drawn = secure_random_u32();
    // For 5 to 7 the size is 3, and a drawn 10 gives 5 + 1 = 6.
    return low + (size == 0 ? drawn : drawn % size);
}
