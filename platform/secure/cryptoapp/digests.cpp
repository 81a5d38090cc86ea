// Digests, HMAC and CMAC. Until a setup has succeeded mbed TLS refuses what follows it.
#include <mbedtls/cmac.h>

#include "platform/secure/cryptoapp/contexts.h"

namespace cryptoapp {
namespace {

constexpr std::size_t kCmacSize = 16;

// The key's length chooses among AES-128, AES-192 and AES-256; any other length finds no cipher
// and gives null. Longer keys are refused before the multiplication, so the number of bits stays
// small. ECB is the mode that mbed TLS builds CMAC on.
const mbedtls_cipher_info_t* aes_for(Bytes key) {
    if (key.size() > 32) return nullptr;
    return mbedtls_cipher_info_from_values(MBEDTLS_CIPHER_ID_AES, key.size() * 8, MBEDTLS_MODE_ECB);
}

// Both lengths come before both fields, so they are read first. `key` and `input` are views of the
// command and not copies. The caller has to check `in.ok()` before using them.
struct OneShotMac {
    explicit OneShotMac(ByteReader& in) : type(in.le32()) {
        const std::uint32_t key_length = in.le32();
        const std::uint32_t input_length = in.le32();
        key = in.bytes(key_length);
        input = in.bytes(input_length);
    }

    std::uint32_t type;
    Bytes key, input;
};

}  // namespace

const mbedtls_md_info_t* digest_of_type(std::uint32_t type) {
    // Checked before the cast, so that no number from outside the enumeration's range reaches the
    // library.
    if (type > MBEDTLS_MD_SHA512) return nullptr;
    return mbedtls_md_info_from_type(static_cast<mbedtls_md_type_t>(type));
}

// ---- Digests

Outcome Digest::setup(ByteReader& in, ByteWriter&) {
    const mbedtls_md_info_t* digest = digest_of_type(in.le32());
    // mbedtls_md_setup allocates, so what an earlier setup left has to be freed first, or it would
    // be lost.
    state.reset();
    if (mbedtls_md_setup(&state, digest, 0) == 0 && mbedtls_md_starts(&state) == 0) {
        return Outcome::kDone;
    }
    // mbedtls_md_setup may have succeeded before mbedtls_md_starts failed; this gives back what it
    // allocated.
    state.reset();
    return Outcome::kFailed;
}

Outcome Digest::update(ByteReader& in, ByteWriter&) {
    const Bytes data = in.bytes(in.le32());
    return done_if(in.ok() && mbedtls_md_update(&state, data.data(), data.size()) == 0);
}

Outcome Digest::finish(ByteReader&, ByteWriter& out) {
    // Room is reserved before the digest is finished, so a response that is too short leaves the
    // running digest as it was. Without a setup the size is 0 and mbedtls_md_finish refuses.
    const Room digest = reserve(out, mbedtls_md_get_size(state.md_info));
    return done_if(out.ok() && mbedtls_md_finish(&state, digest.data()) == 0 &&
                   mbedtls_md_starts(&state) == 0);
}

Outcome Digest::one_shot(ByteReader& in, ByteWriter& out) {
    const mbedtls_md_info_t* type = digest_of_type(in.le32());
    const Bytes data = in.bytes(in.le32());
    // An unknown type is null here. Its size is 0, so nothing is reserved, and mbedtls_md then
    // refuses it.
    const Room digest = reserve(out, mbedtls_md_get_size(type));
    return done_if(in.ok() && out.ok() &&
                   mbedtls_md(type, data.data(), data.size(), digest.data()) == 0);
}

// ---- HMAC

Outcome Hmac::setup(ByteReader& in, ByteWriter&) {
    const mbedtls_md_info_t* digest = digest_of_type(in.le32());
    const Bytes key = in.bytes(in.le32());
    state.reset();
    // The last argument of 1 has mbed TLS allocate the pads for HMAC, which mbedtls_md_hmac_starts
    // derives from the key.
    if (in.ok() && mbedtls_md_setup(&state, digest, 1) == 0 &&
        mbedtls_md_hmac_starts(&state, key.data(), key.size()) == 0) {
        return Outcome::kDone;
    }
    state.reset();
    return Outcome::kFailed;
}

Outcome Hmac::update(ByteReader& in, ByteWriter&) {
    const Bytes data = in.bytes(in.le32());
    return done_if(in.ok() && mbedtls_md_hmac_update(&state, data.data(), data.size()) == 0);
}

Outcome Hmac::finish(ByteReader&, ByteWriter& out) {
    const Room mac = reserve(out, mbedtls_md_get_size(state.md_info));
    // The reset starts a new message from the pads that are still stored, so the key need not be
    // sent again.
    return done_if(out.ok() && mbedtls_md_hmac_finish(&state, mac.data()) == 0 &&
                   mbedtls_md_hmac_reset(&state) == 0);
}

Outcome Hmac::one_shot(ByteReader& in, ByteWriter& out) {
    const auto [type, key, input] = OneShotMac(in);
    const mbedtls_md_info_t* digest = digest_of_type(type);
    const Room mac = reserve(out, mbedtls_md_get_size(digest));
    return done_if(in.ok() && out.ok() &&
                   mbedtls_md_hmac(digest, key.data(), key.size(), input.data(), input.size(),
                                   mac.data()) == 0);
}

// ---- CMAC

Outcome Cmac::setup(ByteReader& in, ByteWriter&) {
    in.le32();  // the key's length says the same
    const Bytes key = in.bytes(in.le32());
    const mbedtls_cipher_info_t* aes = aes_for(key);
    state.reset();
    if (aes != nullptr && mbedtls_cipher_setup(&state, aes) == 0 &&
        mbedtls_cipher_cmac_starts(&state, key.data(), key.size() * 8) == 0) {
        return Outcome::kDone;
    }
    state.reset();
    return Outcome::kFailed;
}

Outcome Cmac::update(ByteReader& in, ByteWriter&) {
    const Bytes data = in.bytes(in.le32());
    return done_if(in.ok() && mbedtls_cipher_cmac_update(&state, data.data(), data.size()) == 0);
}

Outcome Cmac::finish(ByteReader&, ByteWriter& out) {
    // A CMAC is as long as the AES block, 16 bytes, whatever the length of the key.
    const Room mac = reserve(out, kCmacSize);
    return done_if(out.ok() && mbedtls_cipher_cmac_finish(&state, mac.data()) == 0 &&
                   mbedtls_cipher_cmac_reset(&state) == 0);
}

Outcome Cmac::reset(ByteReader&, ByteWriter&) {
    return done_if(mbedtls_cipher_cmac_reset(&state) == 0);
}

Outcome Cmac::one_shot(ByteReader& in, ByteWriter& out) {
    const auto [type, key, input] = OneShotMac(in);
    const Room mac = reserve(out, kCmacSize);
    // The length goes to mbed TLS in bits: a key of 16 bytes is passed as 128.
    return done_if(in.ok() && out.ok() &&
                   mbedtls_cipher_cmac(aes_for(key), key.data(), key.size() * 8, input.data(),
                                       input.size(), mac.data()) == 0);
}

}  // namespace cryptoapp
