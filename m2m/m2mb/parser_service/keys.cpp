// The key agreement with the host's peer, and the checks of files.
#include <algorithm>
#include <utility>

#include "m2m/m2mb/fs/file.h"
#include "m2m/m2mb/parser_service/commands.h"
#include "m2m/m2mb/secure_ms/owned.h"
#include "m2m/m2mb/secure_ms/sealed_file.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("pcx_at_parser", TC_PCX);

namespace {

using m2mb::kDone;

constexpr std::uint32_t kCoordinate = 32;
constexpr std::uint32_t kPublicKey = 2 * kCoordinate;  // x, then y
constexpr std::uint32_t kDigest = m2mb_crypto_md_digest_length(M2MB_CRYPTO_MD_SHA256);

// Only the service's thread uses them, and they last as long as it does.
struct {
    M2MB_CRYPTO_ECC_T* pair;
    M2MB_CRYPTO_ECC_PUBLIC_KEY_T public_key;
    M2MB_CRYPTO_AES_T* agreed;
} g;

bool choose_p256(M2MB_CRYPTO_ECC_T* context) {
    constexpr std::uint32_t kCofactor = 1;
    return m2mb_crypto_ecc_dp_init(
               context, "FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFF",
               "FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFC",
               "5AC635D8AA3A93E7B3EBBD55769886BC651D06B0CC53B0F63BCE3C3E27D2604B",
               "6B17D1F2E12C4247F8BCE6E563A440F277037D812DEB33A0F4A13945D898C296",
               "4FE342E2FE1A7F9B8EE7EB4A7C0F9E162BCE33576B315ECECBB6406837BF51F5",
               "FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632551",
               &kCofactor) == kDone;
}

bool make_pair() {
    M2MB_CRYPTO_ECC_T* pair = nullptr;
    if (m2mb_crypto_ecc_init(&pair, M2MB_CRYPTO_ECC_NO_GROUP) == kDone && choose_p256(pair) &&
        m2mb_crypto_ecc_keypair_generate(pair) == kDone &&
        m2mb_crypto_ecc_public_key_export(pair, &g.public_key) == kDone) {
        g.pair = pair;
        return true;
    }
    m2mb_crypto_ecc_deinit(pair);
    return false;
}

// As a key blob. Empty for a failure.
crypto::Secret shared_key_with(std::span<const std::uint8_t> point) {
    if (point.size() != kPublicKey) return {};
    M2MB_CRYPTO_ECC_PUBLIC_KEY_T peer{};
    std::ranges::copy(point.first(kCoordinate), peer.x);
    std::ranges::copy(point.last(kCoordinate), peer.y);
    peer.length = kCoordinate;
    std::uint16_t length = 0;
    if (m2mb_crypto_ecdh_shared_key_derive(g.pair, nullptr, &length, &peer) != kDone) return {};
    crypto::Secret blob(length);
    if (!blob ||
        m2mb_crypto_ecdh_shared_key_derive(g.pair, blob.bytes().data(), &length, &peer) != kDone) {
        return {};
    }
    return blob;
}

m2mb::Aes import_key(std::span<const std::uint8_t> blob) {
    m2mb::Aes key = m2mb::make_aes();
    const bool is_imported = key != nullptr && m2mb_crypto_aes_keyblob_import(
                                                   key.get(), blob.data(), blob.size()) == kDone;
    return is_imported ? std::move(key) : nullptr;
}

bool store_key(std::span<const std::uint8_t> blob, std::uint16_t id) {
    m2mb::Item item =
        m2mb::open_item(M2MB_SECURE_MS_SYSTEM_FILE, id,
                        M2MB_SECURE_MS_CREATE | M2MB_SECURE_MS_GUARDED | M2MB_SECURE_MS_UNREADABLE);
    return item != nullptr && m2mb_secure_ms_write(item.get(), blob.data(), blob.size()) == kDone &&
           m2mb::commit(std::move(item));
}

bool digest_of_file(std::uint32_t size, std::uint8_t (&digest)[kDigest]) {
    m2mb::File file(at_parser::kTestFile, M2MB_O_RDONLY);
    const m2mb::Digest context = m2mb::make_digest(M2MB_CRYPTO_MD_SHA256);
    if (!file.is_open() || context == nullptr) return false;
    std::uint8_t piece[1000];
    for (std::uint32_t count; size != 0; size -= count) {
        count = std::min<std::uint32_t>(size, sizeof piece);
        if (!file.read({piece, count}) ||
            m2mb_crypto_md_update(context.get(), piece, count) != kDone) {
            return false;
        }
    }
    const bool is_done = m2mb_crypto_md_final(context.get(), digest) == kDone;
    TRACE(DEBUG, "%s",
          is_done ? "m2mb_crypto_md_final Result:[ SUCCESS ]"
                  : "m2mb_crypto_md_final Result:[ FAIL ]");
    return is_done;
}

}  // namespace

namespace at_parser {

bool agree_on_key(const pcx_at_parser_req& in, pcx_at_parser_resp& out) {
    if (g.pair == nullptr && !make_pair()) return false;
    if (in.param == 1) {
        const crypto::Secret blob = shared_key_with({in.array1, in.array1_count});
        if (!blob) return false;
        m2mb::Aes key = import_key(blob.bytes());
        if (key == nullptr) return false;
        if (in.param2 != 0 && !store_key(blob.bytes(), in.param2)) return false;
        const m2mb::Aes replaced(std::exchange(g.agreed, key.release()));
    }
    out.error = kPublicKey;
    std::copy_n(g.public_key.y, kCoordinate, std::copy_n(g.public_key.x, kCoordinate, out.data));
    return true;
}

bool check_digest(const pcx_at_parser_req& in, pcx_at_parser_resp&) {
    if (in.param == 0) return true;
    std::uint8_t digest[kDigest];
    return digest_of_file(in.param3, digest) &&
           std::ranges::equal(digest, std::span(in.array1, in.array1_count));
}

bool check_sealed_file(const pcx_at_parser_req& in, pcx_at_parser_resp& out) {
    const auto file =
        m2mb::read_sealed_file(in.text, in.param2 != 0 ? in.param2 : m2mb::kSealKeyItem);
    out.error = file.error;
    return file.error == m2mb::SealedFile::kSound;
}

M2MB_CRYPTO_AES_T* agreed_key() { return g.agreed; }

}  // namespace at_parser
