// Every stored blob depends on the texts in this file and on the one in protection.cpp. Change one,
// and all keys and stored credentials are lost.
#include <string_view>

#include "keymaster/blob/blob.h"
#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"

using namespace km;

namespace {

constexpr std::string_view kRootOfTrust = "keyrix root of trust, version 1.";
static_assert(kRootOfTrust.size() == 32);
constexpr BootState kBootState = {.os_version = 1, .os_patchlevel = 1};

struct Derivation {
    std::uint32_t purpose;
    std::string_view label, context;
};
// The number only selects a row; label and context are what enter the derivation. The auth token
// key has no row because getDerivedKey answers for it before the search.
constexpr Derivation kDerivations[] = {
    {kBlobMacKey, "keyrix blob MAC key", "keyrix blob MAC context"},
    {0, "keyrix spare key 0", "keyrix spare context 0"},
    {3, "keyrix spare key 3", "keyrix spare context 3"},
    {5, "keyrix spare key 5", "keyrix spare context 5"},
    {6, "keyrix spare key 6", "keyrix spare context 6"},
    {7, "keyrix spare key 7", "keyrix spare context 7"},
    {8, "keyrix spare key 8", "keyrix spare context 8"},
};

constinit std::array<std::uint8_t, kDerivedKeyBytes> g_token_key{};
constinit bool g_token_key_drawn = false;

// The key is random and kept in memory alone, so it does not outlive the running application. The
// flag is set only after a successful draw, so a failed one is tried again at the next call. The
// buffer must have exactly the key's size; a larger one is refused too.
int token_key(MutableBytes out) {
    if (out.size() != g_token_key.size()) return kBufferTooSmall;
    if (!g_token_key_drawn) {
        if (const int error = km_platform_prng_getdata(g_token_key)) return error;
        g_token_key_drawn = true;
    }
    std::ranges::copy(g_token_key, out.begin());
    return kOk;
}

}  // namespace

// Fills the 76 bytes exactly: 32 of text, 32 zeros and three numbers of 4 bytes, the first being
// the text's length in bits, 256. The record enters the derivation of the blob key, so its layout
// must stay as it is.
BootState km_rot_default(KeyContext& context) {
    ByteWriter record(context.root_of_trust);
    record.text(kRootOfTrust);
    record.fill(0, 32);
    record.le32(8 * kRootOfTrust.size());
    record.le32(0);
    record.le32(0);
    return kBootState;
}

int getDerivedKey(std::uint32_t purpose, MutableBytes out) {
    if (purpose == kAuthTokenKey) return token_key(out);
    const Derivation* row = std::ranges::find(kDerivations, purpose, &Derivation::purpose);
    if (row == std::end(kDerivations)) return KM_FAILURE(kInvalidTag);

    const int error = vault_kdf(nullptr, out.size(), row->label.data(), row->label.size(),
                                row->context.data(), row->context.size(), out.data(), out.size());
    if (error != 0) {
        KM_LOG("%s: vault_kdf failed: %d label: %u context: %u", __func__, error, row->label.size(),
               row->context.size());
    }
    return -error;
}

// Derives a full-length key and hands out its beginning, so 16 bytes are the start of what a
// longer request with the same context gets. With a setting of 2 the device function runs three
// times, once on the context and twice on the result before. The caller's buffer is written only
// after the last round has succeeded.
int getDeviceBoundDerivedKey(bool iterate, Bytes context, MutableBytes out) {
    Secret<kDerivedKeyBytes> key;
    if (out.size() > key.size()) return kIncompatibleAlgorithm;
    if (const int error = km_device_kdf(context, key)) return error;
    for (std::uint32_t rounds = iterate ? get_enable_throttle_iterations() : 0; rounds > 0;
         --rounds) {
        // A copy, since the call would otherwise read its input from the buffer it writes.
        const Secret<kDerivedKeyBytes> previous = key;
        if (const int error = km_device_kdf(previous, key)) return error;
    }
    std::copy_n(key.begin(), out.size(), out.begin());
    return kOk;
}
