// The keymaster against the same work by mbed TLS, and against invocations that do nothing.
#include <benchmark/benchmark.h>
#include <mbedtls/gcm.h>
#include <mbedtls/pk.h>
#include <mbedtls/sha256.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "core/memory/heap.h"
#include "core/securemsm/listeners/testing.h"
#include "core/securemsm/ssl_km/ssl_km.h"
#include "platform/hw/clock.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace {

// Serves as text, AES key, nonce and message to hash, since the benchmarks need bytes of the right
// length and not particular ones.
const std::uint8_t kText[4096] = {};

// An RSA key that signs with PKCS#1 and SHA-256; the map serves for its import and for the begin.
const std::uint8_t kRsaSigning[] = {0xA4, 0x18, 51, 1, 0x18, 53, 2, 0x18, 54, 4, 0x18, 55, 5};

// Made on the first call and kept, so both RSA benchmarks sign with the same key.
const std::vector<std::uint8_t>& rsa_key() {
    static const auto key = [] {
        std::vector<std::uint8_t> der(2048);
        std::FILE* tool = ::popen(
            "openssl genpkey -quiet -algorithm RSA | openssl pkcs8 -topk8 -nocrypt -outform DER",
            "r");
        // Cut to what the tool wrote. If it wrote nothing, the key is empty and parsing it fails
        // later.
        der.resize(std::fread(der.data(), 1, der.size(), tool));
        ::pclose(tool);
        return der;
    }();
    return key;
}

trix::Ref keymaster() {
    // The client environment is a temporary, held until the keymaster has been opened; the caller
    // gets the reference to the service.
    return trix::Ref(client_env_open_keymaster(trix::Ref(client_env_get()).get()));
}

void eleven_empty_invocations(benchmark::State& state) {
    constexpr std::uint32_t kUnknownOperation = 99;
    const trix::Ref service = keymaster();
    for (auto _ : state) {
        // The cost of the round trips alone. encrypt_4k makes about as many: a begin, 4096 / 512 =
        // 8 updates when each takes its whole chunk, and a finish, before it lets its operation
        // go.
        for (int i = 0; i < 11; ++i) service.invoke(kUnknownOperation, nullptr, 0);
    }
}
BENCHMARK(eleven_empty_invocations)->UseRealTime();

void encrypt_4k_by_mbedtls(benchmark::State& state) {
    std::uint8_t sealed[sizeof kText], tag[ssl_km::kTagBytes];
    for (auto _ : state) {
        // Set up anew in each pass, because the keymaster also begins each encryption from the key
        // blob.
        mbedtls_gcm_context gcm;
        mbedtls_gcm_init(&gcm);
        mbedtls_gcm_setkey(&gcm, MBEDTLS_CIPHER_ID_AES, kText, 256);
        mbedtls_gcm_crypt_and_tag(&gcm, MBEDTLS_GCM_ENCRYPT, sizeof kText, kText,
                                  ssl_km::kNonceBytes, nullptr, 0, kText, sealed, sizeof tag, tag);
        mbedtls_gcm_free(&gcm);
    }
}
BENCHMARK(encrypt_4k_by_mbedtls)->UseRealTime();

void encrypt_4k(benchmark::State& state) {
    std::uint8_t *blob = nullptr, *sealed = nullptr;
    std::uint32_t blob_length = 0, length = 0;
    if (ssl_km_ta_generate_key(&blob, &blob_length) != 0) return state.SkipWithError("no key");
    // Frees the blob on the early return too. The key is made once, outside the timed loop.
    const heap::Ptr<std::uint8_t> owner(blob);
    for (auto _ : state) {
        if (ssl_km_ta_encrypt_decrypt(blob, blob_length, kText, kText, sizeof kText, &sealed,
                                      &length, ssl_km::kEncrypt) != 0) {
            return state.SkipWithError("failed");
        }
        // Each encryption returns a new heap buffer, which would otherwise pile up over the
        // passes.
        heap::free(sealed);
    }
}
BENCHMARK(encrypt_4k)->UseRealTime();

void sign_rsa_2048_by_mbedtls(benchmark::State& state) {
    // Random bytes for the blinding of the RSA operation; returning 0 reports success to mbed TLS.
    const auto blinding = [](void*, unsigned char* out, std::size_t length) {
        while (length-- > 0) *out++ = std::rand();
        return 0;
    };
    const auto& der = rsa_key();
    std::uint8_t digest[32], signature[MBEDTLS_PK_SIGNATURE_MAX_SIZE];
    std::size_t length;
    for (auto _ : state) {
        mbedtls_pk_context key;
        mbedtls_pk_init(&key);
        // The key is parsed in each pass, to match a begin that takes the blob each time. The
        // first step that fails ends the chain.
        if (mbedtls_pk_parse_key(&key, der.data(), der.size(), nullptr, 0) ||
            mbedtls_sha256_ret(kText, 32, digest, 0) ||
            mbedtls_pk_sign(&key, MBEDTLS_MD_SHA256, digest, 32, signature, &length, blinding,
                            nullptr)) {
            return state.SkipWithError("failed");
        }
        mbedtls_pk_free(&key);
    }
}
BENCHMARK(sign_rsa_2048_by_mbedtls)->UseRealTime();

void sign_rsa_2048(benchmark::State& state) {
    const trix::Ref service = keymaster();
    std::uint8_t blob_room[2048], signature_room[256];
    // A span names the room on the way in and the result on the way out. Reusing `signature` works
    // because a 2048-bit RSA signature fills all 256 bytes.
    km::MutableBytes blob = blob_room, signature = signature_room;
    IKeyrix_importKey(service.get(), kRsaSigning, km::kPkcs8, rsa_key(), &blob);
    for (auto _ : state) {
        // Declared inside the loop, so each operation is let go before the next one begins.
        trix::Ref operation;
        if (IKeyrix_begin(service.get(), km::kSign, blob, kRsaSigning, &operation) ||
            ICipherOperation_finish(operation.get(), {kText, 32}, kRsaSigning, &signature)) {
            return state.SkipWithError("failed");
        }
    }
}
BENCHMARK(sign_rsa_2048)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    // Makes the key before the secure environment runs, so the openssl process falls into no
    // measurement.
    rsa_key();
    // The benchmarks measure real time, so the firmware's clock has to follow the host.
    hw::clock_mode(hw::ClockMode::kHost);
    testing_secure::run({"keyrix32.mbn"}, [] { benchmark::RunSpecifiedBenchmarks(); });
}
