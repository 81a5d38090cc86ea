#include "keymaster/services/services.h"

#include <cstring>
#include <optional>

#include "platform/secure/tabase/device.h"

using namespace km;

namespace {

constexpr std::uint64_t kFirstDateMs = 1522188337000;

constexpr char kBandwidthClient[] = "KM_CE";
constexpr std::uint32_t kCryptoEngine = 1;
constexpr std::uint32_t kHighBandwidth = 3;

using Cached = std::optional<std::uint32_t>;
constinit struct {
    Cached spu_default, set_bandwidth, blob_key_bits, throttle_iterations;
} g_properties;

constinit std::optional<std::uint64_t> g_uptime_at_first_date;

// Without `getter` a failure is logged in the short form.
std::uint32_t property(Cached& cached, const char* name, std::uint32_t usual, const char* getter) {
    if (cached) return *cached;
    vault_property found{};
    std::uint32_t size = 0;
    if (vault_cfg_getpropval(name, std::strlen(name) + 1, 0, &found, sizeof found, &size) == 0) {
        return cached.emplace(found.value);
    }
    if (getter != nullptr) {
        KM_LOG("Error: vault_cfg_getpropval in %s failed for %s, ret_size = %d", getter, name,
               size);
    } else {
        KM_LOG("Failed to get %s, ret_size = %d", name, size);
    }
    return cached.emplace(usual);
}

}  // namespace

int km::log_failure(const char* function, unsigned line, int result) {
    KM_LOG("%s:%u:%d", function, line, result);
    return result;
}

std::uint64_t km::random_id() {
    std::uint64_t id;
    return vault_prng_getdata(&id, sizeof id) == sizeof id ? id : 0;
}

void km::forget_properties() { g_properties = {}; }

int km_platform_prng_getdata(MutableBytes out) {
    return vault_prng_getdata(out.data(), out.size()) == out.size() ? kOk : kPlatformFailure;
}

std::uint64_t km_current_time_date() {
    const std::uint64_t uptime = vault_get_uptime();
    if (!g_uptime_at_first_date) g_uptime_at_first_date = uptime;
    const std::uint64_t date = kFirstDateMs + (uptime - *g_uptime_at_first_date);
    KM_LOG("*curr_time_date: %llu", date);
    return date;
}

std::uint32_t get_enable_spu_default() {
    return property(g_properties.spu_default, "enable_spu_default", 0, __func__);
}

std::uint32_t get_enable_set_bandwidth() {
    return property(g_properties.set_bandwidth, "enable_set_bandwidth", 1, __func__);
}

std::uint32_t get_use_128_256() {
    return property(g_properties.blob_key_bits, "use_128_256", 256, __func__);
}

std::uint32_t get_enable_throttle_iterations() {
    return property(g_properties.throttle_iterations, "enable_throttle_iterations", 0, nullptr);
}

void km_bandwidth_vote(bool raise) {
    if (get_enable_set_bandwidth() == 0) return;
    vault_set_bandwidth(kBandwidthClient, sizeof kBandwidthClient - 1, kCryptoEngine,
                        raise ? kHighBandwidth : 0, 0);
}
