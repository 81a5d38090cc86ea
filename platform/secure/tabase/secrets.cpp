// Random numbers, the device's own secret, and keys derived from it.
#include <fcntl.h>
#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>
#include <mbedtls/hkdf.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <optional>
#include <string>
#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/secure/tabase/library.h"
#include "platform/secure/tabase/tabase.h"

namespace {

using Secret = std::array<std::uint8_t, 32>;

// HKDF gives at most 255 blocks of its hash's length, which for SHA-256 is 32 bytes: 8160 in all.
constexpr std::uint32_t kLongestDerived = 255 * 32;
// Holds for label and context each, so that the sum of lengths in vault_kdf stays near 2 MiB and
// cannot wrap in 32 bits.
constexpr std::uint32_t kLongestInput = 1 << 20;

// Empty until a key is first derived without a key of the caller's. A failed read leaves it empty,
// so the next call tries again.
std::optional<Secret> g_secret;

mbedtls_ctr_drbg_context* generator() {
    static mbedtls_entropy_context entropy;
    static mbedtls_ctr_drbg_context state;
    // Seeding runs once, at the first call. Its failure is remembered as well: every later call
    // then gets null.
    static const bool seeded = [] {
        mbedtls_entropy_init(&entropy);
        mbedtls_ctr_drbg_init(&state);
        return mbedtls_ctr_drbg_seed(&state, mbedtls_entropy_func, &entropy, nullptr, 0) == 0;
    }();
    return seeded ? &state : nullptr;
}

std::optional<Secret> draw_secret() {
    Secret secret;
    if (tabase::draw(nullptr, secret.data(), secret.size()) != 0) return std::nullopt;
    return secret;
}

// Never takes the place of another file. NFS, among others, only does it the second way, which
// leaves the old name.
void rename_draft(const char* draft, const char* path) {
    // An existing secret makes the rename fail with EEXIST, and it stays. EINVAL means that the
    // flag is not supported; link also refuses a name that is taken.
    if (::renameat2(AT_FDCWD, draft, AT_FDCWD, path, RENAME_NOREPLACE) != 0 && errno == EINVAL)
        ::link(draft, path);
}

// The file appears whole or not at all.
void make_secret_file(const char* store, const std::string& path) {
    const auto secret = draw_secret();
    if (!secret) return;
    ::mkdir(store, 0700);
    const std::string draft = path + ".new";
    const int file = ::open(draft.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (file < 0) return;
    // The bytes must be on the disk before the name is, or a crash could leave a short secret,
    // which is then refused for good.
    const bool written =
        ::write(file, secret->data(), secret->size()) == sizeof(Secret) && ::fsync(file) == 0;
    ::close(file);
    if (written) rename_draft(draft.c_str(), path.c_str());
    ::unlink(draft.c_str());

    const int folder = ::open(store, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    ::fsync(folder);
    ::close(folder);
}

// A damaged secret is not replaced: its owner may have a copy, and every stored key depends on it.
std::optional<Secret> stored_secret(const char* store) {
    const std::string path = std::string(store) + "/secret";
    // Only a missing file leads to a new secret. After any other error, such as a denied access,
    // nothing is written.
    if (::access(path.c_str(), F_OK) != 0 && errno == ENOENT) make_secret_file(store, path);

    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return std::nullopt;
    Secret secret;
    char more;
    // The second read must find the end: 33 bytes are refused like 31.
    const bool whole =
        ::read(file, secret.data(), secret.size()) == sizeof secret && ::read(file, &more, 1) == 0;
    ::close(file);
    return whole ? std::optional(secret) : std::nullopt;
}

const std::optional<Secret>& device_secret() {
    const char* store = tabase::host().store;
    // Without a store the secret lives in memory only, so keys derived from it cannot be had again
    // after forget_secret.
    if (!g_secret) g_secret = store != nullptr ? stored_secret(store) : draw_secret();
    return g_secret;
}

bool sound(const void* data, std::uint32_t length) {
    return length == 0 || (data != nullptr && length <= kLongestInput);
}

}  // namespace

int tabase::draw(void*, unsigned char* out, std::size_t length) {
    mbedtls_ctr_drbg_context* state = generator();
    if (state == nullptr) return MBEDTLS_ERR_CTR_DRBG_ENTROPY_SOURCE_FAILED;
    // With mbedtls's usual limit of 1024 bytes a request, 2500 bytes are drawn as 1024, 1024 and
    // 452.
    for (std::size_t done = 0; done < length; done += MBEDTLS_CTR_DRBG_MAX_REQUEST) {
        const auto piece = std::min<std::size_t>(length - done, MBEDTLS_CTR_DRBG_MAX_REQUEST);
        if (const int failed = mbedtls_ctr_drbg_random(state, out + done, piece)) return failed;
    }
    return 0;
}

void tabase::forget_secret() { g_secret.reset(); }

std::uint32_t vault_prng_getdata(void* buffer, std::uint32_t length) {
    if (buffer == nullptr) return 0;
    return tabase::draw(nullptr, static_cast<unsigned char*>(buffer), length) == 0 ? length : 0;
}

int vault_kdf(const void* key, std::uint32_t key_length, const void* label,
              std::uint32_t label_length, const void* context, std::uint32_t context_length,
              void* out, std::uint32_t out_length) {
    if (!sound(label, label_length) || !sound(context, context_length) || out == nullptr ||
        out_length == 0 || out_length > kLongestDerived) {
        return kVaultBadArgument;
    }
    if (key == nullptr) {
        // A reference, because key goes on pointing into the secret after this block; a local copy
        // would be gone by then.
        const std::optional<Secret>& secret = device_secret();
        if (!secret) return kVaultFailure;
        key = secret->data();
        key_length = secret->size();
    }

    // The lengths keep the split apart: "ab" and "c" give 2, ab, 1, c, while "a" and "bc" give 1,
    // a, 2, bc. Another layout would change the derived keys.
    std::vector<std::uint8_t> info(4 + label_length + 4 + context_length);
    ByteWriter writer(info);
    writer.be32(label_length);
    writer.bytes(label, label_length);
    writer.be32(context_length);
    writer.bytes(context, context_length);
    const int failed = mbedtls_hkdf(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), nullptr, 0,
                                    static_cast<const unsigned char*>(key), key_length, info.data(),
                                    info.size(), static_cast<unsigned char*>(out), out_length);
    return failed == 0 ? 0 : kVaultFailure;
}
