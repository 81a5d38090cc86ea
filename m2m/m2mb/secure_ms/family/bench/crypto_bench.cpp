// A customer module's calls against the same work by mbed TLS, and against two invocations that do
// nothing.
#include <benchmark/benchmark.h>
#include <mbedtls/aes.h>
#include <mbedtls/ecdsa.h>
#include <mbedtls/sha256.h>

#include <cstdlib>

#include "m2m/m2mb/secure_ms/family/testing.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/hw/clock.h"
#include "platform/secure/icrypto/icrypto.h"

namespace {

std::uint8_t g_data[16384];

void two_empty_invocations(benchmark::State& state) {
    constexpr std::uint32_t kUnknownOperation = 99;
    const trix::Ref service(client_env_open(trix::Ref(client_env_get()).get(), icrypto::kService));
    for (auto _ : state) {
        for (int i = 0; i < 2; ++i) service.invoke(kUnknownOperation, nullptr, 0);
    }
}
BENCHMARK(two_empty_invocations)->UseRealTime();

void encipher_16k_by_mbedtls(benchmark::State& state) {
    mbedtls_aes_context aes;
    std::uint8_t iv[16] = {};
    mbedtls_aes_init(&aes);
    mbedtls_aes_setkey_enc(&aes, g_data, 256);
    for (auto _ : state) {
        mbedtls_aes_crypt_cbc(&aes, MBEDTLS_AES_ENCRYPT, sizeof g_data, iv, g_data, g_data);
    }
}
BENCHMARK(encipher_16k_by_mbedtls)->UseRealTime();

void digest_64_by_mbedtls(benchmark::State& state) {
    mbedtls_sha256_context sha;
    mbedtls_sha256_init(&sha);
    mbedtls_sha256_starts_ret(&sha, 0);
    for (auto _ : state) mbedtls_sha256_update_ret(&sha, g_data, 64);
}
BENCHMARK(digest_64_by_mbedtls)->UseRealTime();

void sign_p256_by_mbedtls(benchmark::State& state) {
    const auto draw = [](void*, unsigned char* out, std::size_t length) {
        while (length-- > 0) *out++ = std::rand();
        return 0;
    };
    mbedtls_ecdsa_context key;
    mbedtls_mpi r, s;
    mbedtls_ecdsa_init(&key);
    mbedtls_mpi_init(&r);
    mbedtls_mpi_init(&s);
    mbedtls_ecdsa_genkey(&key, MBEDTLS_ECP_DP_SECP256R1, draw, nullptr);
    for (auto _ : state) mbedtls_ecdsa_sign(&key.grp, &r, &s, &key.d, g_data, 32, draw, nullptr);
    mbedtls_mpi_free(&r);
    mbedtls_mpi_free(&s);
    mbedtls_ecdsa_free(&key);
}
BENCHMARK(sign_p256_by_mbedtls)->UseRealTime();

void from_a_module(benchmark::State& state, key_user::Task task) {
    testing_key_user::Module module;
    module.run(task);
    while (state.KeepRunningBatch(state.max_iterations)) module.run(task, state.max_iterations);
}
BENCHMARK_CAPTURE(from_a_module, encipher_16k, key_user::kEncipher16k)->UseRealTime();
BENCHMARK_CAPTURE(from_a_module, digest_64, key_user::kDigest64)->UseRealTime();
BENCHMARK_CAPTURE(from_a_module, sign_p256, key_user::kSignP256)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    hw::clock_mode(hw::ClockMode::kHost);
    testing_key_user::run([] {
        m2mb_trace_enableAll();  // as in the image
        benchmark::RunSpecifiedBenchmarks();
    });
}
