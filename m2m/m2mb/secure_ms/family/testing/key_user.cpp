// Makes every call of the three families, and tells the line of each that goes wrong.
#include "m2m/m2mb/secure_ms/family/testing/key_user.h"

#include <cstring>

#include "m2m/m2mb/crypto/family/records.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "m2m/sdk/library/listening.h"
#include "m2m/sdk/library/module.h"

namespace {

using m2mb::kDone;
using m2mb::kFailed;
using m2mb::kInvalid;

// The default for `line` is taken where check is called, so a failure names the line of the
// caller.
void check(bool holds, int line = __builtin_LINE()) {
    if (!holds) module::request(key_user::kFailure, line, 0);
}
// Hands its own `line` on; otherwise each failure would be reported from here.
void done(int result, int line = __builtin_LINE()) { check(result == kDone, line); }

bool same(const void* one, const void* other, std::uint32_t size) {
    return std::memcmp(one, other, size) == 0;
}

// Compares as many bytes as there are pairs of digits, which have to be lower case: 0xa9 must be
// met by "a9". Null bytes are a mismatch, so the result of a call that returns null on failure can
// be passed in directly.
bool is(const std::uint8_t* bytes, const char* digits) {
    for (; bytes != nullptr && *digits != '\0'; ++bytes, digits += 2) {
        const char pair[] = {"0123456789abcdef"[*bytes >> 4], "0123456789abcdef"[*bytes & 15]};
        if (!same(pair, digits, 2)) return false;
    }
    return bytes != nullptr;
}

// 32 characters without the final zero. "AES" starts at 22, which storage() relies on.
constexpr char kText[] = "Thirty-two bytes: two AES blocks";
// Shared by the tasks, so each starts with what the last one left in them.
std::uint8_t g_out[128], g_back[128], g_blob[1024];

// Each digest is made step by step and again in a single call, and both must agree. The text "abc"
// is given in two parts, to show that the state is kept between requests.
void digests() {
    M2MB_CRYPTO_MD_T* md;
    done(m2mb_crypto_md_init(&md));
    done(m2mb_crypto_md_setup(md, M2MB_CRYPTO_MD_SHA1));
    done(m2mb_crypto_md_update(md, "a", 1));
    done(m2mb_crypto_md_update(md, "bc", 2));
    done(m2mb_crypto_md_final(md, g_out));
    check(is(g_out, "a9993e364706816aba3e25717850c26c9cd0d89d"));
    // Without an output the call returns the address of a result that is not in this module's
    // memory.
    check(same(m2mb_crypto_md(M2MB_CRYPTO_MD_SHA1, "abc", 3, nullptr), g_out, 20));
    done(m2mb_crypto_md_deinit(md));
    // The handle was given up by the line above, so a second deinit has to be refused.
    check(m2mb_crypto_md_deinit(md) == kInvalid);

    constexpr char kQuestion[] = "what do ya want for nothing?";
    M2MB_CRYPTO_HMAC_T* hmac;
    done(m2mb_crypto_hmac_init(&hmac));
    done(m2mb_crypto_hmac_setup(hmac, M2MB_CRYPTO_MD_SHA256, "Jefe", 4));
    done(m2mb_crypto_hmac_reset(hmac));
    done(m2mb_crypto_hmac_update(hmac, kQuestion, 28));
    done(m2mb_crypto_hmac_final(hmac, g_out));
    check(is(g_out, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"));
    check(same(m2mb_crypto_hmac(6, "Jefe", 4, kQuestion, 28, g_back), g_out, 32));
    check(m2mb_crypto_get_algo(hmac) == M2MB_CRYPTO_ALGO_HMAC);
    check(m2mb_crypto_ctx_serialize(hmac, g_out) == 4);
    done(m2mb_crypto_hmac_deinit(hmac));

    M2MB_CRYPTO_CMAC_T* cmac;
    done(m2mb_crypto_cmac_init(&cmac));
    // The first 24 characters serve as an AES key of 192 bits. The 28 bytes of the question are
    // not a whole number of blocks, so the padding of the last block is used too.
    done(m2mb_crypto_cmac_setup(cmac, kText, 24));
    done(m2mb_crypto_cmac_reset(cmac));
    done(m2mb_crypto_cmac_update(cmac, kQuestion, 28));
    done(m2mb_crypto_cmac_final(cmac, g_out));
    check(same(m2mb_crypto_cmac(0, kText, 24, kQuestion, 28, nullptr), g_out, 16));
    done(m2mb_crypto_cmac_deinit(cmac));

    // Compares the first 16 bytes with the last 16 of the 300, at 284 to 299.
    check(m2mb_crypto_prng_get_data(g_blob, 300) == 300 && !same(g_blob, g_blob + 284, 16));
}

// Known results check the single blocks, and round trips check the chaining and the key blobs.
void ciphers() {
    std::uint8_t key[16], block[16], iv[16] = {};
    // The key becomes 00 01 02 up to 0f, and the block 00 11 22 up to ff, since 15 * 0x11 is 255.
    for (int i = 0; i < 16; ++i) block[i] = (key[i] = i) * 0x11;
    // Goes in as the room in g_blob and comes out as the size of the blob, which the import needs.
    std::uint32_t length = sizeof g_blob;
    M2MB_CRYPTO_AES_T* aes;
    done(m2mb_crypto_aes_init(&aes));
    done(m2mb_crypto_aes_externalkey_import(aes, key, 16));
    done(m2mb_crypto_aes_keyblob_export(aes, g_blob, &length));
    // Replaces the key, so that the known result below can come out only if the import brought the
    // old one back.
    done(m2mb_crypto_aes_generate_key(aes, 256));
    done(m2mb_crypto_aes_keyblob_import(aes, g_blob, length));
    done(m2mb_crypto_aes_ecb_encdec(aes, M2MB_CRYPTO_ENCRYPT, block, g_out));
    check(is(g_out, "69c4e0d86a7b0430d8cdb78070b4c55a"));
    // Two calls of one block each, with `iv` carrying the chain from the first to the second.
    // Decrypting the 32 bytes at once without an IV gives the text back, as the chain started from
    // zeros.
    done(m2mb_crypto_aes_cbc_encdec(aes, M2MB_CRYPTO_ENCRYPT, kText, g_out, 16, iv));
    done(m2mb_crypto_aes_cbc_encdec(aes, M2MB_CRYPTO_ENCRYPT, kText + 16, g_out + 16, 16, iv));
    done(m2mb_crypto_aes_cbc_encdec(aes, M2MB_CRYPTO_DECRYPT, g_out, g_back, 32, nullptr));
    check(same(g_back, kText, 32));
    done(m2mb_crypto_aes_deinit(aes));

    M2MB_CRYPTO_DES_T* des;
    done(m2mb_crypto_des_init(&des, 0));
    done(m2mb_crypto_des_externalkey_import(des, "\x13\x34\x57\x79\x9b\xbc\xdf\xf1"));
    done(m2mb_crypto_des_ecb_encdec(des, 0, "\x01\x23\x45\x67\x89\xab\xcd\xef", g_out));
    check(is(g_out, "85e813540f0ab405"));
    done(m2mb_crypto_3des_2externalkey_import(des, "12345678abcdefgh"));
    done(m2mb_crypto_des_cbc_encdec(des, M2MB_CRYPTO_ENCRYPT, kText, g_out, 24, nullptr));
    // The third key repeats the first, which makes it the same cipher as with the two keys above.
    // What was enciphered there can therefore be deciphered here.
    done(m2mb_crypto_3des_3externalkey_import(des, "12345678abcdefgh12345678"));
    length = sizeof g_blob;
    done(m2mb_crypto_des_keyblob_export(des, g_blob, &length));
    done(m2mb_crypto_des_generate_key(des, 168));
    done(m2mb_crypto_des_keyblob_import(des, g_blob, length));
    // Input and output are the same buffer.
    done(m2mb_crypto_des_cbc_encdec(des, M2MB_CRYPTO_DECRYPT, g_out, g_out, 24, nullptr));
    check(same(g_out, kText, 24));
    done(m2mb_crypto_des_deinit(des));
}

// `own` ends up with the whole key of `other`, which then gets the public part, so that each does
// its side of signing and enciphering.
void rsa() {
    M2MB_CRYPTO_RSA_T *own, *other;
    done(m2mb_crypto_rsa_init(&own, M2MB_CRYPTO_RSA_PKCS_V15, 0));
    // A padding that does not exist must fail and leave null in the pointer.
    check(m2mb_crypto_rsa_init(&other, 3, 0) == kFailed && other == nullptr);
    done(m2mb_crypto_rsa_init(&other, M2MB_CRYPTO_RSA_PKCS_V15, 0));
    done(m2mb_crypto_rsa_generate_key(other, 64, 65537));
    std::uint8_t n[64], e[4];
    std::uint32_t length = sizeof g_blob, n_length = sizeof n, e_length = sizeof e;
    done(m2mb_crypto_rsa_keyblob_export(other, g_blob, &length));
    done(m2mb_crypto_rsa_keyblob_import(own, g_blob, length));
    done(m2mb_crypto_rsa_public_key_export(own, n, &n_length, e, &e_length));
    done(m2mb_crypto_rsa_public_key_import(other, n, n_length, e, e_length));
    // The text stands in for a digest of 32 bytes; it is signed as it is and not hashed first.
    done(m2mb_crypto_rsa_sign(own, M2MB_CRYPTO_RSA_PRIVATE, 6, 32, kText, g_out));
    done(m2mb_crypto_rsa_verify(other, nullptr, 0, 6, 32, kText, g_out));
    // The padding of PKCS #1 v1.5 needs at least 11 bytes, so 20 bytes fit well into the 64 of the
    // modulus.
    done(m2mb_crypto_rsa_encrypt(other, M2MB_CRYPTO_RSA_PUBLIC, 20, kText, g_out));
    done(m2mb_crypto_rsa_decrypt(own, M2MB_CRYPTO_RSA_PRIVATE, &length, g_back, 30, g_out));
    check(length == 20 && same(g_back, kText, 20));

    // The primes are 2^64 - 59 and 2^64 - 83.
    done(m2mb_crypto_rsa_externalkey_import(
        own, "\xff\xff\xff\xff\xff\xff\xff\x72\0\0\0\0\0\0\x13\x21", 16,
        "\xff\xff\xff\xff\xff\xff\xff\xc5", 8, "\xff\xff\xff\xff\xff\xff\xff\xad", 8, nullptr, 0, e,
        3, M2MB_CRYPTO_RSA_NO_PADDING));
    // The modulus given above is the product of the primes, 2^128 - 142 * 2^64 + 4897: its upper
    // half ends in 72 and its lower half is 0x1321. Without padding the 16 bytes are taken as a
    // number that must be below it, which holds as the text starts with 0x68 and the modulus with
    // 0xff.
    done(m2mb_crypto_rsa_public(own, kText + 1, g_out));
    done(m2mb_crypto_rsa_private(own, g_back, g_out));
    check(same(g_back, kText + 1, 16));
    done(m2mb_crypto_rsa_deinit(own));
    done(m2mb_crypto_rsa_deinit(other));
}

// `own` gets the curve P-256 as numbers and `other` by its identifier. A signature of one can be
// verified by the other only if both mean the same curve.
void ecc() {
    constexpr std::uint32_t kCofactor = 1, kP256 = 3;
    M2MB_CRYPTO_ECC_T *own, *other;
    check(m2mb_crypto_ecc_init(&own, 3) == kFailed);
    done(m2mb_crypto_ecc_init(&own, M2MB_CRYPTO_ECC_NO_GROUP));
    done(m2mb_crypto_ecc_init(&other, M2MB_CRYPTO_ECC_NO_GROUP));
    done(m2mb_crypto_ecc_dp_init(
        own, "ffffffff00000001000000000000000000000000ffffffffffffffffffffffff",
        "ffffffff00000001000000000000000000000000fffffffffffffffffffffffc",
        "5ac635d8aa3a93e7b3ebbd55769886bc651d06b0cc53b0f63bce3c3e27d2604b",
        "6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296",
        "4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5",
        "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551", &kCofactor));
    done(m2mb_crypto_ecc_dp_import(other, kP256, 4, "none"));
    M2MB_CRYPTO_ECC_PUBLIC_KEY_T key;
    std::uint16_t length = sizeof g_blob;
    done(m2mb_crypto_ecc_private_key_import(own, kText, 32));
    done(m2mb_crypto_ecc_keyblob_export(own, g_blob, &length));
    done(m2mb_crypto_ecc_public_key_export(own, &key));
    // A new pair replaces the key, and the import puts the first one back. `key` was exported
    // before that, so the verification below also tells whether the import worked.
    done(m2mb_crypto_ecc_keypair_generate(own));
    done(m2mb_crypto_ecc_keyblob_import(own, g_blob, length));
    done(m2mb_crypto_ecdsa_sign(own, kText, 32, g_out, 64));
    done(m2mb_crypto_ecc_public_key_import(other, &key));
    done(m2mb_crypto_ecdsa_verify(other, kText, 32, nullptr, g_out, 64));
    // One byte further on, the 32 bytes take in the final zero of the text: still inside the
    // array, but another message.
    check(m2mb_crypto_ecdsa_verify(other, kText + 1, 32, &key, g_out, 64) == kFailed);
    done(m2mb_crypto_ecdh_shared_key_derive(own, g_blob, &length, &key));
    check(length == 64);
    done(m2mb_crypto_ecc_deinit(own));
    done(m2mb_crypto_ecc_deinit(other));
}

// Text goes through encryption, an item, decryption and a digest. The offsets differ at each step,
// so that one that is mixed up or ignored shows in the result.
void storage() {
    M2MB_CRYPTO_AES_T* aes;
    M2MB_CRYPTO_MD_T* md;
    M2MB_SECURE_MS_BUFFER_T *one, *other;
    M2MB_SECURE_MS_T* item;
    done(m2mb_secure_ms_init());
    done(m2mb_crypto_aes_init(&aes));
    done(m2mb_crypto_aes_generate_key(aes, 256));
    // In the 16 bits of the record this size would be 48 and the call would succeed with a buffer
    // that is too small. It has to be refused before that.
    check(m2mb_secure_ms_crypto_alloc(65536 + 48, &one) == kFailed);
    check(m2mb_secure_ms_crypto_errno(nullptr) == M2MB_SECURE_MS_NO_SPACE);
    done(m2mb_secure_ms_crypto_alloc(48, &one));
    done(m2mb_secure_ms_crypto_alloc(48, &other));

    // Text is enciphered with a key that this module never saw, and stored.
    done(m2mb_secure_ms_crypto_put(one, 1, kText, 20));
    // Goes on where the first 20 bytes end, so the text lies at 1 to 32.
    done(m2mb_secure_ms_crypto_put_ext(one, 21, kText + 20, 12));
    done(m2mb_secure_ms_crypto_encrypt(aes, one, 1, 32, other, 2, kText));
    done(m2mb_secure_ms_open(&item, 1, 5, M2MB_SECURE_MS_CREATE | M2MB_SECURE_MS_COMPARABLE));
    done(m2mb_secure_ms_crypto_write(other, 2, 32, item));
    done(m2mb_secure_ms_close(item));
    done(m2mb_secure_ms_open(&item, 1, 5, M2MB_SECURE_MS_WRITE));
    std::uint32_t length = 0;
    // The item has 32 bytes, and room for 16 is an error rather than a shortened read.
    check(m2mb_secure_ms_read(item, g_out, 16, &length) == kFailed);
    check(m2mb_secure_ms_errno(item) == M2MB_SECURE_MS_ILLEGAL_PARAMETER);
    done(m2mb_secure_ms_read(item, g_out, 32, &length));
    done(m2mb_secure_ms_compare(item, g_out, length));
    // The IV has to be in memory that can be written, because the cipher call updates it; kText is
    // constant.
    std::memcpy(g_blob, kText, 16);
    done(m2mb_crypto_aes_cbc_encdec(aes, M2MB_CRYPTO_DECRYPT, g_out, g_back, 32, g_blob));
    check(same(g_back, kText, 32));

    done(m2mb_secure_ms_crypto_put_item(other, 5, item));
    done(m2mb_secure_ms_crypto_decrypt(aes, other, 5, 32, one, 9, kText));
    // 16 bits are two bytes, so the text that was deciphered to 9 now starts at 7. The word found
    // below is 22 further, at 29.
    done(m2mb_secure_ms_crypto_rotate(one, 16));
    std::uint32_t position = 0;
    done(m2mb_secure_ms_crypto_find(one, "AES", &position));
    check(position == 7 + 22);

    // Its digest in two ways, which cancel out.
    done(m2mb_secure_ms_crypto_md(M2MB_CRYPTO_MD_MD5, one, 7, 32, other, 3));
    done(m2mb_crypto_md_init(&md));
    done(m2mb_crypto_md_setup(md, M2MB_CRYPTO_MD_MD5));
    done(m2mb_crypto_md_update(md, kText, 32));
    done(m2mb_secure_ms_crypto_final(md, one, 4));
    // Both digests are of the same 32 bytes, so the result is zero in all 16 bytes if they agree.
    done(m2mb_secure_ms_crypto_xor(one, 4, 16, other, 3));
    done(m2mb_secure_ms_crypto_read(other, 3, 16, g_out));
    check(is(g_out, "00000000000000000000000000000000"));

    // The item now holds 32 plain bytes, the length of an AES key of 256 bits, which the next call
    // imports into the context.
    done(m2mb_secure_ms_write(item, kText, 32));
    done(m2mb_secure_ms_crypto_import(item, aes, 0));
    done(m2mb_secure_ms_delete(item));
    done(m2mb_secure_ms_close(item));
    check(m2mb_secure_ms_open(&item, 1, 5, 0) == kFailed);
    check(m2mb_secure_ms_errno(nullptr) == M2MB_SECURE_MS_NOT_FOUND);
    done(m2mb_secure_ms_remove_file(1));
    std::uint8_t generation = 0;
    done(m2mb_secure_ms_manage(M2MB_SECURE_MS_LOCK_0, &generation));
    check(generation == 1);
    done(m2mb_secure_ms_crypto_free(one));
    done(m2mb_secure_ms_crypto_free(other));
    done(m2mb_crypto_md_deinit(md));
    done(m2mb_crypto_aes_deinit(aes));
}

// Each of these has a length that the request does not show.
void foreign_addresses() {
    // As earlier libraries ask for it: the result lies in the firmware's memory.
    const M2MB_CRYPTO_DIGEST_T without_output{0, 0, M2MB_CRYPTO_MD_MD5, "a", 1, nullptr};
    void* const readable = reinterpret_cast<void*>(
        module::ask(M2MB_FAMILY_CRYPTO, M2MB_CRYPTO_MD, without_output, 0).word);
    void* const unmapped = reinterpret_cast<void*>(0x100);
    M2MB_CRYPTO_MD_T* md;
    M2MB_CRYPTO_AES_T* aes;
    M2MB_CRYPTO_RSA_T* rsa;
    M2MB_SECURE_MS_BUFFER_T* buffer;
    m2mb_crypto_md_init(&md);
    m2mb_crypto_md_setup(md, M2MB_CRYPTO_MD_MD5);
    m2mb_crypto_aes_init(&aes);
    m2mb_crypto_aes_generate_key(aes, 128);
    m2mb_crypto_rsa_init(&rsa, 0, 0);
    m2mb_crypto_rsa_generate_key(rsa, 64, 3);
    m2mb_secure_ms_crypto_alloc(16, &buffer);
    // 1 << 27 is 128 MB, far more than g_blob has. A length that the module claims must be checked
    // as well as the address.
    std::uint32_t room = 64, other_room = 64, too_much = 1 << 27;
    check(m2mb_crypto_md_final(md, readable) == kInvalid);
    // These two return an address, so their refusal is null and not kInvalid.
    check(m2mb_crypto_md(6, "a", 1, readable) == nullptr);
    check(m2mb_crypto_hmac(6, "a", 1, "a", 1, readable) == nullptr);
    check(m2mb_crypto_aes_keyblob_export(aes, readable, &room) == kInvalid);
    check(m2mb_crypto_aes_keyblob_export(aes, g_blob, &too_much) == kInvalid);
    check(m2mb_crypto_aes_cbc_encdec(aes, 0, kText, g_out, 16, readable) == kInvalid);
    check(m2mb_crypto_rsa_public_key_export(rsa, g_out, &room, readable, &other_room) == kInvalid);
    check(m2mb_crypto_rsa_public(rsa, unmapped, g_out) == kInvalid);
    check(m2mb_crypto_rsa_private(rsa, readable, g_out) == kInvalid);
    check(m2mb_crypto_rsa_encrypt(rsa, 0, 1, "a", readable) == kInvalid);
    check(m2mb_crypto_rsa_decrypt(rsa, 1, &room, g_out, 64, unmapped) == kInvalid);
    check(m2mb_crypto_rsa_sign(rsa, 1, 6, 32, kText, readable) == kInvalid);
    check(m2mb_crypto_rsa_verify(rsa, nullptr, 0, 6, 32, kText, unmapped) == kInvalid);
    // The storage functions have one kind of failure, so a refused IV is kFailed here.
    check(m2mb_secure_ms_crypto_encrypt(aes, buffer, 0, 16, buffer, 0, unmapped) == kFailed);
    // A handle of the same family but of another algorithm: it must not be used as an RSA context.
    check(m2mb_crypto_rsa_generate_key(reinterpret_cast<M2MB_CRYPTO_RSA_T*>(aes), 64, 3) ==
          kInvalid);
}

// The key is where this module's data lies.
void own_key() {
    // The key's bytes are the address of g_out four times, 16 bytes in all. Modules loaded at
    // different places thus have different keys, and a mixture of their states would give a wrong
    // result. Writing to g_out does not change the key.
    const void* const key[4] = {g_out, g_out, g_out, g_out};
    M2MB_CRYPTO_CMAC_T* cmac;
    done(m2mb_crypto_cmac_init(&cmac));
    done(m2mb_crypto_cmac_setup(cmac, key, 16));
    done(m2mb_crypto_cmac_update(cmac, kText, 32));
    done(m2mb_crypto_cmac_final(cmac, g_out));
    done(m2mb_crypto_cmac_deinit(cmac));
    check(same(m2mb_crypto_cmac(0, key, 16, kText, 32, g_back), g_out, 16));
}

// Set by take_all and used by make_rsa_key, which therefore has to be run later in the same
// module.
M2MB_CRYPTO_RSA_T* g_rsa;

// Opens handles until they run out and closes none, so that the module's end has to give them
// back.
void take_all() {
    M2MB_SECURE_MS_T* item;
    M2MB_SECURE_MS_BUFFER_T* buffer;
    M2MB_CRYPTO_DES_T* des;
    done(m2mb_secure_ms_open(&item, 0, 5, M2MB_SECURE_MS_CREATE));
    done(m2mb_secure_ms_write(item, kText, 17));
    done(m2mb_crypto_rsa_init(&g_rsa, 0, 0));
    // The RSA context and the one that belongs to the open item are counted from the start, so 126
    // for DES make the 128. Four buffers of 65535 bytes are 262140.
    int contexts = 2, buffers = 0;
    while (m2mb_crypto_des_init(&des, 0) == kDone) ++contexts;
    while (m2mb_secure_ms_crypto_alloc(65535, &buffer) == kDone) ++buffers;
    check(contexts == 128 && buffers == 4);
    // A further item needs a context for its transport key, and none is left.
    check(m2mb_secure_ms_open(&item, 0, 6, M2MB_SECURE_MS_CREATE) == kFailed);
    check(m2mb_secure_ms_errno(nullptr) == M2MB_SECURE_MS_NO_MEMORY);
}

// The result is not looked at, as the module may be unloaded during the computation.
void make_rsa_key() { m2mb_crypto_rsa_generate_key(g_rsa, 128, 65537); }

// The context is made in the first round and kept, so that further rounds consist of the cipher
// alone. The data is enciphered in place.
void encipher_16k() {
    static M2MB_CRYPTO_AES_T* aes;
    static std::uint8_t data[16384];
    if (aes == nullptr && m2mb_crypto_aes_init(&aes)) m2mb_crypto_aes_generate_key(aes, 256);
    done(m2mb_crypto_aes_cbc_encdec(aes, M2MB_CRYPTO_ENCRYPT, data, data, sizeof data, g_out));
}

// Adds 64 bytes to one digest that is kept over the rounds and not finished.
void digest_64() {
    static M2MB_CRYPTO_MD_T* md;
    if (md == nullptr && m2mb_crypto_md_init(&md)) m2mb_crypto_md_setup(md, M2MB_CRYPTO_MD_SHA256);
    done(m2mb_crypto_md_update(md, g_out, 64));
}

// Makes its key pair once; each round is then one signature.
void sign_p256() {
    static M2MB_CRYPTO_ECC_T* ecc;
    if (ecc == nullptr && m2mb_crypto_ecc_init(&ecc, M2MB_CRYPTO_ECC_NIST_P256)) {
        m2mb_crypto_ecc_keypair_generate(ecc);
    }
    done(m2mb_crypto_ecdsa_sign(ecc, kText, 32, g_out, 64));
}

// The order must be that of the enumeration, as the number in an order is the index here. The
// first entry does nothing, for tests that just need a module loaded.
constexpr void (*kTasks[])() = {  // by `key_user::Task`
    [] {},   digests,  ciphers,      rsa,          ecc,       storage,  foreign_addresses,
    own_key, take_all, make_rsa_key, encipher_16k, digest_64, sign_p256};

}  // namespace

void module_main() {
    // The request returns when there is work; 0 or less ends the module.
    for (std::int32_t order; (order = module::request(key_user::kNextTask, 0, 0)) > 0;) {
        // An order of 5127 is 20 rounds of task 7, since 5127 = 20 * 256 + 7.
        for (int rounds = order / 256; rounds != 0; --rounds) kTasks[order % 256]();
    }
}
