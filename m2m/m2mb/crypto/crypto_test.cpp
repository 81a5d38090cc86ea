/*
 * Drives the m2mb crypto calls as an application would and compares the results with published
 * vectors, with the openssl tool, or with counts of heap bytes and object entries. Test bodies go
 * through run(), since the calls need the world that testing_crypto::run sets up. Keys move
 * between contexts as exported blobs, which blob_of fetches while checking how the length is asked
 * for. Peer is the meeting place with openssl: tests leave DER files in its folder and read the
 * tool's answers from it. Tests that look at trace text must call keep_trace() before the calls
 * they watch.
 */
#include "m2m/m2mb/crypto/crypto.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <sstream>

#include "core/memory/heap.h"
#include "core/securemsm/objects/testing.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "m2m/m2mb/crypto/testing.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/secure/monitor/testing.h"

namespace {

using m2mb::kDone;
using m2mb::kFailed;
using m2mb::kInvalid;
using std::string;
using testing_crypto::from_hex;
using testing_crypto::openssl;
using testing_crypto::to_hex;
using testing_host::read_file;
using testing_host::write_file;

void run(const std::function<void()>& body) { testing_crypto::run({}, body); }

// Lines are added and nothing here clears them, so expecting a text to be absent depends on what
// the same process has traced before.
string g_trace;

// Turns all traces on and replaces the print outlet, so that each message is formatted into
// g_trace instead of going out.
void keep_trace() {
    m2mb_trace_enableAll();
    msg::outlets.print = [](const msg::Call& call, std::va_list arguments) -> std::uint64_t {
        // Longer messages are cut to 299 characters by vsnprintf, so a text searched for must lie
        // within that part.
        char line[300];
        // The call carries its site and its arguments apart; the format string has to be fetched
        // from the record at the site.
        std::vsnprintf(line, sizeof line, static_cast<const msg_const_rec*>(call.site)->fmt,
                       arguments);
        g_trace += line;
        return 0;
    };
}

bool traced(const char* text) { return g_trace.find(text) != string::npos; }

// A different heap from the one testing_os::heap_in_use() measures; a leak test has to look at
// both.
std::uint32_t system_heap_in_use() { return heap::record().used; }

// Exports in three steps: a null buffer asks for the length, a buffer one byte short must be
// refused, and the exact length must succeed. Context and Length are deduced from the function
// passed in, so one helper serves AES, DES, RSA and ECC keys.
template <typename Context, typename Length>
string blob_of(Context* context, int (*export_blob)(Context*, void*, Length*)) {
    // Starts at a value other than zero, so the query has to overwrite a leftover and cannot just
    // leave it alone.
    Length length = 7;
    EXPECT_EQ(export_blob(context, nullptr, &length), kDone);
    string blob(length, '\0');
    // A separate variable, so that whatever the refused call writes to its length cannot disturb
    // the exact length used next.
    Length less = length - 1;
    EXPECT_EQ(export_blob(context, blob.data(), &less), kFailed);
    EXPECT_EQ(export_blob(context, blob.data(), &length), kDone);
    return blob;
}

// Must stay a multiple of 16 bytes, because the ciphers run on it without padding; 48 is six DES
// blocks as well.
const string kText = "Forty-eight bytes, which are three blocks of AES";
// Must stay the SHA-256 of "hello", because Peer::verifies gives openssl that text and lets it
// compute the hash itself.
const string kHash = from_hex("2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824");

// ---- The channel

TEST(CryptoChannel, WithoutTheImageEachCallFailsAndLeavesNothing) {
    run([] {
        keep_trace();
        // Has to happen before the first init, while nothing has loaded the image yet.
        ASSERT_EQ(efs_rename("/firmware/image/com_test_app.mbn", "/away"), 0);
        // Both baselines are taken after the rename, so they measure the failing inits and not the
        // preparation.
        const int entries = testing_objects::entries();
        const std::uint32_t in_use = testing_os::heap_in_use();
        M2MB_CRYPTO_AES_T* aes = nullptr;
        M2MB_CRYPTO_MD_T* md = nullptr;
        // Repeated a hundred times so that even a small loss per failed opening adds up in the
        // counts compared below.
        for (int i = 0; i < 100; ++i) ASSERT_EQ(m2mb_crypto_aes_init(&aes), kFailed);
        EXPECT_TRUE(traced("dxi_VaultCom_start_app FAILED  with  err -14"));
        EXPECT_EQ(m2mb_crypto_md_init(&md), kFailed);
        EXPECT_TRUE(traced("Impossible to open TZA: err -14"));
        EXPECT_EQ(md, nullptr);
        EXPECT_EQ(testing_objects::entries(), entries);
        EXPECT_EQ(testing_os::heap_in_use(), in_use);

        // A DES context survives its failed init, unlike the MD context above. That is why this
        // stands after the comparison with the baseline, which a kept context could upset.
        M2MB_CRYPTO_DES_T* des = nullptr;
        EXPECT_EQ(m2mb_crypto_des_init(&des, 0), kFailed);
        EXPECT_NE(des, nullptr);
        // With the image back in place the next init succeeds, so an earlier failure must not be
        // remembered.
        ASSERT_EQ(efs_rename("/away", "/firmware/image/com_test_app.mbn"), 0);
        EXPECT_EQ(m2mb_crypto_aes_init(&aes), kDone);
    });
}

TEST(CryptoChannel, AnOpeningThatFailsLateGivesAllBack) {
    run([] {
        std::vector<trix::Ref> openers;
        // Takes client environments until none is handed out any more, which leaves no free object
        // for an opening to use.
        for (trix::Ref opener; (opener = trix::Ref(client_env_get()));) {
            openers.push_back(std::move(opener));
        }
        M2MB_CRYPTO_AES_T* aes = nullptr;
        // The openers are released one per turn, after the body, so each attempt has one more free
        // object than the last and fails at a later step, until one gets through.
        for (int result = kFailed; result != kDone && !openers.empty(); openers.pop_back()) {
            // Read anew in each turn, because the pop_back between turns lowers the count.
            const int entries = testing_objects::entries();
            result = m2mb_crypto_aes_init(&aes);
            // A failed attempt must return every entry it took on the way; a successful one keeps
            // two.
            EXPECT_EQ(testing_objects::entries(), entries + (result == kDone ? 2 : 0));
        }
        EXPECT_NE(aes, nullptr);
    });
}

TEST(CryptoChannel, TracesTheLogOfTheSecureWorld) {
    run([] {
        keep_trace();
        M2MB_CRYPTO_AES_T* aes = nullptr;
        m2mb_crypto_aes_init(&aes);
        // Shows that a successful opening logs nothing from the secure world, so the line found
        // below comes from the failing command.
        EXPECT_FALSE(traced("TZ_LOG"));
        // 100 bits is no AES key size. The request is still sent, and the refusal then appears in
        // the log that is copied into the trace.
        EXPECT_EQ(m2mb_crypto_aes_generate_key(aes, 100), kFailed);
        EXPECT_TRUE(traced(" [0018\\0000] TZ_LOG:  command 50 failed"));
    });
}

// More rounds than the secure world has places for contexts.
TEST(CryptoChannel, RoundsOfUseLeaveTheHeapsAsTheyWere) {
    run([] {
        // The && chain stops at the first failure, so a round that fails at the key returns false
        // without reaching deinit.
        const auto round = [] {
            M2MB_CRYPTO_AES_T* aes = nullptr;
            return m2mb_crypto_aes_init(&aes) == kDone &&
                   m2mb_crypto_aes_generate_key(aes, 128) == kDone &&
                   m2mb_crypto_aes_deinit(aes) == kDone;
        };
        // A round before counting starts, so that whatever is set up once and kept does not look
        // like a leak.
        round();
        const auto before = std::pair(testing_os::heap_in_use(), system_heap_in_use());
        for (int i = 0; i < 300; ++i) ASSERT_TRUE(round());
        EXPECT_EQ(std::pair(testing_os::heap_in_use(), system_heap_in_use()), before);
    });
}

TEST(Crypto, RefusesWhatCanNeverBeRight) {
    run([] {
        M2MB_CRYPTO_AES_T* aes;
        M2MB_CRYPTO_CMAC_T* cmac;
        M2MB_CRYPTO_MD_T* md;
        M2MB_CRYPTO_RSA_T* rsa;
        M2MB_CRYPTO_ECC_T* ecc;
        m2mb_crypto_aes_init(&aes);
        m2mb_crypto_cmac_init(&cmac);
        m2mb_crypto_md_init(&md);
        m2mb_crypto_rsa_init(&rsa, 0, 0);
        m2mb_crypto_ecc_init(&ecc, M2MB_CRYPTO_ECC_NIST_P256);
        char b[64] = {};
        // Eight below 2^32: adding a header in 32 bits would wrap to a small number, for example
        // 0xFFFFFFF8 + 16 = 8, and slip past a check of the total.
        std::uint32_t huge = 0xFFFFFFF8;
        std::uint16_t length = 0;
        // A length of 33 is one byte more than a P-256 coordinate has.
        const M2MB_CRYPTO_ECC_PUBLIC_KEY_T wide{
            .x = {}, .y = {}, .unused = {}, .carried = 0, .length = 33};
        std::vector<std::uint32_t> calls;
        // Recording starts after the inits above, which do need the secure world, so that an empty
        // list at the end proves the refusals were made without it.
        testing_monitor::record(&calls);
        // The calls run in the order written, as a braced list guarantees. Among them are null
        // outputs, key sizes such as 20 that no AES has, zero lengths, and two RSA lengths of
        // 0x80000000 whose sum is 0 in 32 bits.
        const int results[] = {
            m2mb_crypto_aes_init(nullptr),
            m2mb_crypto_aes_externalkey_import(aes, b, 20),
            m2mb_crypto_aes_ecb_encdec(aes, 0, b, nullptr),
            m2mb_crypto_aes_cbc_encdec(aes, 0, b, b, 0xFFFFFFF0, nullptr),
            m2mb_crypto_aes_keyblob_export(aes, b, nullptr),
            m2mb_crypto_aes_keyblob_export(aes, b, &huge),
            m2mb_crypto_cmac_setup(cmac, b, 20),
            m2mb_crypto_cmac_update(cmac, b, 0),
            m2mb_crypto_md_update(md, b, 0),
            m2mb_crypto_md_update(md, b, huge),
            m2mb_crypto_rsa_public_key_import(rsa, b, 0, b, 3),
            m2mb_crypto_rsa_public_key_import(rsa, b, 0x80000000, b, 0x80000000),
            m2mb_crypto_rsa_verify(rsa, b, huge, 0, 16, b, b),
            m2mb_crypto_ecc_private_key_import(ecc, b, 33),
            m2mb_crypto_ecc_private_key_import(ecc, b, 0),
            m2mb_crypto_ecc_public_key_import(ecc, &wide),
            m2mb_crypto_ecdh_shared_key_derive(ecc, nullptr, &length, &wide),
            m2mb_crypto_ecdsa_verify(ecc, b, 32, &wide, b, 64),
            m2mb_crypto_ecdsa_sign(ecc, b, 32, b, huge),
        };
        // Iterates by reference because the distance from the start of the array gives the index
        // of the failing call, the only hint at which one it was.
        for (const int& result : results) EXPECT_EQ(result, kInvalid) << &result - results;
        // These refusals answer with something other than kInvalid, so they stand apart from the
        // table, but they too must not reach the secure world.
        EXPECT_EQ(m2mb_crypto_md_setup(nullptr, 4), kFailed);
        EXPECT_EQ(m2mb_crypto_rsa_public(nullptr, b, b), kFailed);
        EXPECT_EQ(m2mb_crypto_prng_get_data(b, 0), 0u);
        EXPECT_EQ(m2mb_crypto_md(9, b, 1, b), nullptr);
        EXPECT_EQ(m2mb_crypto_ctx_serialize(aes, nullptr), 4);
        EXPECT_TRUE(calls.empty());
        // The recorder was given the address of the local vector, so it has to be detached before
        // the vector goes away.
        secure::script_monitor(nullptr);
    });
}

// ---- Digests and MACs

TEST(CryptoDigests, OfEachTypeAreKnown) {
    run([] {
        // Indexed by type - 1. Each entry is the first eight bytes, as 16 hex digits, of the
        // digest of "abc"; type 6 is found at index 5.
        const char* const beginnings[] = {
            "da853b0d3f88d99b", "a448017aaf21d852", "900150983cd24fb0", "a9993e364706816a",
            "23097d223405d822", "ba7816bf8f01cfea", "cb00753f45a35e8b", "ddaf35a193617aba"};
        M2MB_CRYPTO_MD_T* md;
        ASSERT_EQ(m2mb_crypto_md_init(&md), kDone);
        EXPECT_EQ(m2mb_crypto_md_update(md, "a", 1), kFailed) << "before a setup";
        // The unsigned counter ends at 0 through the >= 1 test, and going down also makes one
        // context switch from longer digests to shorter ones.
        for (std::uint32_t type = 8; type >= 1; --type) {
            // As large as the shared area of the one-shot call and zeroed, so that all 100 bytes
            // can be compared and a write beyond the digest would show.
            char digest[100] = {};
            // Must leave no trace in the result. In the first turn there is no setup to feed; in
            // later turns it follows a final, and the setup below has to discard it.
            m2mb_crypto_md_update(md, "dropped", 7);
            EXPECT_EQ(m2mb_crypto_md_setup(md, type), kDone);
            m2mb_crypto_md_update(md, "a", 1);
            m2mb_crypto_md_update(md, "bc", 2);
            EXPECT_EQ(m2mb_crypto_md_final(md, digest), kDone);
            EXPECT_EQ(to_hex(digest, 8), beginnings[type - 1]);
            // A null output makes the one-shot return its shared area. Comparing the full 100
            // bytes also demands zeros behind the digest, which a longer digest from the turn
            // before must not have left dirty.
            EXPECT_EQ(to_hex(m2mb_crypto_md(type, "abc", 3, nullptr), 100), to_hex(digest, 100));
            EXPECT_EQ(m2mb_crypto_get_algo(md), type);
        }
        // One byte is enough because an unknown type must make the final fail without delivering a
        // digest.
        char nothing;
        EXPECT_EQ(m2mb_crypto_md_setup(md, 9), kFailed);
        EXPECT_EQ(m2mb_crypto_md_final(md, &nothing), kFailed);
    });
}

TEST(CryptoDigests, HmacAnswersRfc4231) {
    run([] {
        const string kLong = "Test Using Larger Than Block-Size Key - Hash Key First";
        // The mac is written in hex, so its length in bytes is half the string: 56 digits stand
        // for the 28 bytes of type 5. The 131-byte key is longer than the 64-byte block of
        // SHA-256, so it has to be hashed first.
        const struct {
            std::uint32_t type;
            string key, text, mac;
        } cases[] = {
            {5, string(20, '\x0b'), "Hi There",
             "896fb1128abbdf196832107cd49df33f47b4b1169912ba4f53684b22"},
            {6, string(131, '\xaa'), kLong,
             "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"},
            {7, "Jefe", "what do ya want for nothing?",
             "af45d2e376484031617f78d2b58a6b1b9c7ef464f5a01b47e42ec3736322445e"
             "8e2240ca5e69e2c78b3239ecfab21649"},
            {8, string(20, '\x0b'), "Hi There",
             "87aa7cdea5ef619d4ff0b4241a1d6cb02379f4e2ce4ec2787ad0b30545e17cde"
             "daa833b7d6b8a702038b274eaea3f4e4be9d914eeb61f1702e696c203a126854"},
        };
        M2MB_CRYPTO_HMAC_T* hmac;
        ASSERT_EQ(m2mb_crypto_hmac_init(&hmac), kDone);
        for (const auto& [type, key, text, mac] : cases) {
            const auto* at_once =
                m2mb_crypto_hmac(type, key.data(), key.size(), text.data(), text.size(), nullptr);
            EXPECT_EQ(to_hex(at_once, mac.size() / 2), mac);
            // Sets the type with a wrong key. The setup below passes type 0, which keeps that type
            // and replaces the key alone, so a match proves both.
            m2mb_crypto_hmac_setup(hmac, type, "other", 5);
            EXPECT_EQ(m2mb_crypto_hmac_setup(hmac, 0, key.data(), key.size()), kDone);
            // The second round has no new setup: a final must keep the key and begin a fresh
            // message.
            for (int round = 0; round < 2; ++round) {
                string streamed(mac.size() / 2, '\0');
                m2mb_crypto_hmac_update(hmac, text.data(), text.size());
                EXPECT_EQ(m2mb_crypto_hmac_final(hmac, streamed.data()), kDone);
                EXPECT_EQ(to_hex(streamed), mac);
            }
        }
        // A null key travels as no bytes beside a stated length of 4, and that mismatch has to be
        // refused.
        EXPECT_EQ(m2mb_crypto_hmac_setup(hmac, 6, nullptr, 4), kFailed);
    });
}

TEST(CryptoDigests, CmacAnswersRfc4493) {
    run([] {
        const string key = from_hex("2b7e151628aed2a6abf7158809cf4f3c");
        const string text = from_hex(
            "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e5130c81c46a35ce411");
        M2MB_CRYPTO_CMAC_T* cmac;
        char mac[16];
        m2mb_crypto_cmac_init(&cmac);
        ASSERT_EQ(m2mb_crypto_cmac_setup(cmac, key.data(), 16), kDone);
        // The cut at 7 lies inside a 16-byte block, and the total of 40 bytes ends in half a
        // block, so both the buffering between updates and the treatment of an incomplete last
        // block are covered.
        m2mb_crypto_cmac_update(cmac, text.data(), 7);
        m2mb_crypto_cmac_update(cmac, text.data() + 7, 33);
        m2mb_crypto_cmac_final(cmac, mac);
        EXPECT_EQ(to_hex(mac, 16), "dfa66747de9ae63030ca32611497c827");
        // Reset has to throw this text away but keep the key; the final after it then yields the
        // MAC of an empty message.
        m2mb_crypto_cmac_update(cmac, "dropped", 7);
        EXPECT_EQ(m2mb_crypto_cmac_reset(cmac), kDone);
        m2mb_crypto_cmac_final(cmac, mac);
        EXPECT_EQ(to_hex(mac, 16), "bb1d6929e95937287fa37d129b756746");
        EXPECT_EQ(to_hex(m2mb_crypto_cmac(0, key.data(), 16, text.data(), 16, nullptr), 16),
                  "070a16b46b4d4144f79bdd9dd04a287c");
        // Unlike setup, the one-shot does not check for AES key sizes itself; 20 goes out with the
        // command, whose failure comes back as a null pointer.
        EXPECT_EQ(m2mb_crypto_cmac(0, text.data(), 20, text.data(), 16, mac), nullptr);
    });
}

// ---- Ciphers

const string kKey = "A key of thirty-two bytes, this.";
// Sixteen bytes for AES; the DES runs use the first eight.
const string kVector = "The first vector";

// In two calls with one vector.
template <typename Context, typename Cbc>
void expect_as_openssl(Context* context, Cbc cbc, const string& name, std::size_t key_size,
                       std::size_t block) {
    // Openssl enciphers the whole text in one go, while the context below does it in two calls.
    // Single DES lives in the legacy provider, and naming a provider stops the default one from
    // loading by itself, hence both.
    const string expected =
        openssl("enc -provider legacy -provider default -nopad -" + name + " -K " +
                    to_hex(kKey.substr(0, key_size)) + " -iv " + to_hex(kVector.substr(0, block)),
                kText);
    string text = kText;
    // The order matters: text is worked on in place, so decryption takes what encryption has just
    // left there.
    for (const std::uint32_t mode : {M2MB_CRYPTO_ENCRYPT, M2MB_CRYPTO_DECRYPT}) {
        // A fresh copy for each direction, because the call writes the vector back. The second
        // call continues from it, so 16 and 32 bytes give the same result as 48 at once.
        string vector = kVector;
        EXPECT_EQ(cbc(context, mode, &text[0], &text[0], 16, vector.data()), kDone);
        EXPECT_EQ(cbc(context, mode, &text[16], &text[16], 32, vector.data()), kDone);
        EXPECT_EQ(text, mode == M2MB_CRYPTO_ENCRYPT ? expected : kText) << name;
    }
    // Neither an incomplete block nor mode 2, which is no direction, may be accepted, and the
    // buffer must stay as it was.
    EXPECT_EQ(cbc(context, 0, &text[0], &text[0], block + 1, nullptr), kFailed);
    EXPECT_EQ(cbc(context, 2, &text[0], &text[0], block, nullptr), kFailed);
    EXPECT_EQ(text, kText);
}

TEST(CryptoCiphers, AgreeWithOpenssl) {
    run([] {
        M2MB_CRYPTO_AES_T* aes;
        m2mb_crypto_aes_init(&aes);
        // Sizes are in bytes but openssl names its ciphers by bits: 24 becomes "aes-192-cbc". Each
        // import replaces the key in the same context.
        for (const std::size_t size : {16, 24, 32}) {
            m2mb_crypto_aes_externalkey_import(aes, kKey.data(), size);
            expect_as_openssl(aes, m2mb_crypto_aes_cbc_encdec,
                              "aes-" + std::to_string(size * 8) + "-cbc", size, 16);
        }
        M2MB_CRYPTO_DES_T* des;
        m2mb_crypto_des_init(&des, 0);
        // These imports take no length; the function chosen decides how much of the key is read:
        // 8, 16 or 24 bytes.
        m2mb_crypto_des_externalkey_import(des, kKey.data());
        expect_as_openssl(des, m2mb_crypto_des_cbc_encdec, "des-cbc", 8, 8);
        m2mb_crypto_3des_2externalkey_import(des, kKey.data());
        expect_as_openssl(des, m2mb_crypto_des_cbc_encdec, "des-ede-cbc", 16, 8);
        m2mb_crypto_3des_3externalkey_import(des, kKey.data());
        expect_as_openssl(des, m2mb_crypto_des_cbc_encdec, "des-ede3-cbc", 24, 8);
        string block(8, '\0');
        // Still uses the 24-byte key imported last. The call has no length either and handles one
        // block of eight bytes.
        m2mb_crypto_des_ecb_encdec(des, M2MB_CRYPTO_ENCRYPT, kText.data(), block.data());
        EXPECT_EQ(block, openssl("enc -nopad -des-ede3 -K " + to_hex(kKey.substr(0, 24)),
                                 kText.substr(0, 8)));
    });
}

TEST(CryptoCiphers, ABlobShowsNothingAndOpensOnlyWholeAndForItsAlgorithm) {
    run([] {
        M2MB_CRYPTO_AES_T *aes, *other;
        M2MB_CRYPTO_DES_T* des;
        m2mb_crypto_aes_init(&aes);
        m2mb_crypto_aes_init(&other);
        m2mb_crypto_des_init(&des, 0);
        m2mb_crypto_aes_externalkey_import(aes, kKey.data(), 16);
        const string blob = blob_of(aes, m2mb_crypto_aes_keyblob_export);
        EXPECT_EQ(blob.find(kKey.substr(0, 4)), string::npos);
        // Exporting the same key twice must give different bytes, so blobs cannot be compared to
        // tell whether two keys are equal.
        EXPECT_NE(blob, blob_of(aes, m2mb_crypto_aes_keyblob_export));
        // Goes through every byte position: once with one bit flipped there, and once with the
        // blob cut off there, which includes length 0.
        for (std::size_t i = 0; i < blob.size(); ++i) {
            string changed = blob;
            changed[i] ^= 1;
            EXPECT_EQ(m2mb_crypto_aes_keyblob_import(other, changed.data(), blob.size()), kFailed);
            EXPECT_EQ(m2mb_crypto_aes_keyblob_import(other, blob.data(), i), kFailed);
        }
        char block[16] = {};
        // After all those refused imports the context must still be without a key, not hold part
        // of one.
        EXPECT_EQ(m2mb_crypto_aes_ecb_encdec(other, 0, block, block), kFailed) << "it has no key";
        EXPECT_EQ(m2mb_crypto_des_keyblob_import(des, blob.data(), blob.size()), kFailed);
        // The counterpart to the refusals: the untouched blob opens in the same context, and the
        // result matches openssl with the original key.
        EXPECT_EQ(m2mb_crypto_aes_keyblob_import(other, blob.data(), blob.size()), kDone);
        expect_as_openssl(other, m2mb_crypto_aes_cbc_encdec, "aes-128-cbc", 16, 16);

        // DES sizes may be given with or without parity bits: 56 and 64 both mean 8 bytes, 168 and
        // 192 both mean 24. A blob adds 32 bytes to the key, so 168 bits give 24 + 32 = 56.
        for (const auto& [bits, bytes] :
             {std::pair(56, 8u), {64, 8}, {112, 16}, {168, 24}, {192, 24}}) {
            EXPECT_EQ(m2mb_crypto_des_generate_key(des, bits), kDone);
            EXPECT_EQ(blob_of(des, m2mb_crypto_des_keyblob_export).size(), bytes + 32);
        }
        EXPECT_EQ(m2mb_crypto_des_generate_key(des, 256), kFailed);
    });
}

// ---- RSA and elliptic curves

// A folder with "key.der" for openssl.
struct Peer : testing_host::Folder {
    // Runs openssl inside the folder, so file names in the words are relative to it. The "|| :"
    // hides a failing exit code; a caller notices the failure by the output. Each call overwrites
    // "in" and "out".
    string ask(const string& words, const string& input = "") const {
        write_file(path / "in", input);
        testing_host::shell("cd " + path.string() + " && (openssl " + words + " <in >out || :)");
        return read_file(path / "out");
    }
    // Lets openssl build a DER sequence from a configuration text, in which each line of members
    // describes one element in order.
    void encode(const string& file, const string& members) const {
        write_file(path / "conf", "asn1=SEQUENCE:all\n[all]\n" + members);
        ask("asn1parse -genconf conf -noout -out " + file);
    }
    // Serves both an RSA public key (n and e) and an ECDSA signature (r and s), which DER writes
    // as a sequence of two integers. The encoder adds the leading zero byte that a number with its
    // top bit set needs.
    void encode_pair(const string& file, const string& one, const string& other) const {
        encode(file, "a=INTEGER:0x" + to_hex(one) + "\nb=INTEGER:0x" + to_hex(other) + "\n");
    }
    // The numbers in a file, at their shortest.
    std::vector<string> numbers(const string& file) const {
        // Relies on the listing openssl prints, where the hex value of an integer follows the last
        // colon of its line; the order is that of the file.
        std::istringstream lines(ask("asn1parse -inform DER -in " + file));
        std::vector<string> all;
        for (string line; std::getline(lines, line);) {
            if (line.find("INTEGER") != line.npos)
                all.push_back(from_hex(line.substr(line.rfind(':') + 1)));
        }
        return all;
    }
    // Expects "key.der" and "signature" in the folder already. The whole answer is compared, so an
    // error message counts as a refusal.
    bool verifies(const string& options = "") const {
        return ask("dgst -sha256 -keyform DER -verify key.der -signature signature " + options,
                   "hello") == "Verified OK\n";
    }
};

TEST(CryptoRsa, OpensslVerifiesWhatAGeneratedKeySigns) {
    run([] {
        M2MB_CRYPTO_RSA_T *rsa, *pss;
        m2mb_crypto_rsa_init(&rsa, M2MB_CRYPTO_RSA_PKCS_V15, 0);
        m2mb_crypto_rsa_init(&pss, M2MB_CRYPTO_RSA_PKCS_V21, M2MB_CRYPTO_MD_SHA256);
        // An even exponent such as 4 has no inverse for an RSA key. Sizes are in bytes: 128 makes
        // a 1024-bit key, and 513 is more than is accepted.
        EXPECT_EQ(m2mb_crypto_rsa_generate_key(rsa, 128, 4), kFailed);
        EXPECT_EQ(m2mb_crypto_rsa_generate_key(rsa, 513, 3), kFailed);
        ASSERT_EQ(m2mb_crypto_rsa_generate_key(rsa, 128, 65537), kDone);
        std::uint32_t n_length, e_length;
        // Null buffers ask for both lengths at once; the second export then fills strings of just
        // that size.
        ASSERT_EQ(m2mb_crypto_rsa_public_key_export(rsa, nullptr, &n_length, nullptr, &e_length),
                  kDone);
        string n(n_length, '\0'), e(e_length, '\0'), signature(128, '\0');
        m2mb_crypto_rsa_public_key_export(rsa, n.data(), &n_length, e.data(), &e_length);
        const Peer peer;
        // The bare pair n and e is the PKCS #1 form, which openssl then rewraps into the general
        // public key form that verifies() reads.
        peer.encode_pair("plain.der", n, e);
        peer.ask(
            "rsa -RSAPublicKey_in -inform DER -in plain.der -pubout -outform DER -out key.der");

        const string blob = blob_of(rsa, m2mb_crypto_rsa_keyblob_export);
        EXPECT_EQ(blob.find(n.substr(0, 8)), string::npos);
        // The same key goes into a context set up for the other padding, which must keep its own
        // padding after the import.
        ASSERT_EQ(m2mb_crypto_rsa_keyblob_import(pss, blob.data(), blob.size()), kDone);
        // The PKCS v1.5 context has to come last, because the checks after the loop reuse the
        // signature it leaves.
        for (M2MB_CRYPTO_RSA_T* key : {pss, rsa}) {
            ASSERT_EQ(m2mb_crypto_rsa_sign(key, 1, 6, 32, kHash.data(), signature.data()), kDone);
            write_file(peer.path / "signature", signature);
            EXPECT_TRUE(peer.verifies(key == pss ? "-sigopt rsa_padding_mode:pss" : ""));
            // With a null prefix the stated length of 9 is ignored.
            EXPECT_EQ(
                m2mb_crypto_rsa_verify(key, nullptr, 9, 6, 32, kHash.data(), signature.data()),
                kDone);
        }

        // Replaces the whole pair with a public key, so verifying still works but signing below
        // has to fail. The exponent 65537 takes three bytes.
        ASSERT_EQ(m2mb_crypto_rsa_public_key_import(rsa, n.data(), 128, e.data(), 3), kDone);
        // What PKCS #1 v1.5 puts before a SHA-256 hash in the signed block. A caller may pass it
        // or leave it empty, but either way the hash must be 32 bytes long.
        const string prefix = from_hex("3031300d060960864801650304020105000420");
        const auto verify = [&](const string& before, std::uint32_t length) {
            return m2mb_crypto_rsa_verify(rsa, before.data(), before.size(), 6, length,
                                          kHash.data(), signature.data());
        };
        EXPECT_EQ(verify(prefix, 32), kDone);
        EXPECT_EQ(verify(prefix, 31), kFailed);
        EXPECT_EQ(verify("", 31), kFailed);
        EXPECT_EQ(m2mb_crypto_rsa_sign(rsa, 1, 6, 32, kHash.data(), signature.data()), kFailed);
        // Spoils the signature for good, so this check has to stay the last one that uses it.
        signature[5] ^= 1;
        EXPECT_EQ(verify("", 32), kFailed);
    });
}

TEST(CryptoRsa, AnImportedKeyEnciphersAndDeciphersWithOpenssl) {
    run([] {
        const Peer peer;
        peer.ask("genrsa -out key.pem 1024");
        // The traditional form is a plain sequence of integers, which numbers() can list by
        // position.
        peer.ask("rsa -in key.pem -traditional -outform DER -out key.der");
        const std::vector<string> k = peer.numbers("key.der");  // 0, n, e, d, p, q
        M2MB_CRYPTO_RSA_T* rsa;
        m2mb_crypto_rsa_init(&rsa, 0, 0);
        // Leaves p to the caller so that a wrong one can be tried; the call wants n, p, q, d, e,
        // which is not the order of the file.
        const auto import = [&](const string& p, std::uint32_t padding) {
            return m2mb_crypto_rsa_externalkey_import(
                rsa, k[1].data(), k[1].size(), p.data(), p.size(), k[5].data(), k[5].size(),
                k[3].data(), k[3].size(), k[2].data(), k[2].size(), padding);
        };
        // Passes q in place of p, so the product no longer equals n and the key must be refused.
        EXPECT_EQ(import(k[5], 0), kFailed);
        // The longest text for a 128-byte modulus: PKCS #1 v1.5 takes 11 bytes, leaving 117; OAEP
        // with SHA-1 takes 2 * 20 + 2, leaving 86; no padding leaves all 128.
        for (const auto& [padding, name, length] :
             {std::tuple(0, "pkcs1", 117u), {1, "oaep", 86}, {4, "none", 128}}) {
            ASSERT_EQ(import(k[4], padding), kDone);
            const string words = string("pkeyutl -inkey key.pem -pkeyopt rsa_padding_mode:") + name;
            // Without padding the text is a number that must be below the modulus. A first byte of
            // 0x61 ensures that, since a 1024-bit modulus has its top bit set.
            const string text(length, 'a');
            string output(128, '\0');
            // There is no length argument, so the text has to be as long as the padding allows.
            EXPECT_EQ(m2mb_crypto_rsa_public(rsa, text.data(), output.data()), kDone);
            EXPECT_EQ(peer.ask(words + " -decrypt", output), text);

            const string input = peer.ask(words + " -encrypt", text);
            std::uint32_t got = 0;
            // Room for one byte less than the text must be refused; the exact room then succeeds.
            EXPECT_EQ(
                m2mb_crypto_rsa_decrypt(rsa, 1, &got, output.data(), length - 1, input.data()),
                kFailed);
            EXPECT_EQ(m2mb_crypto_rsa_decrypt(rsa, 1, &got, output.data(), length, input.data()),
                      kDone);
            EXPECT_EQ(output.substr(0, got), text);
        }
    });
}

string point_of(const M2MB_CRYPTO_ECC_PUBLIC_KEY_T& key) {
    return to_hex(key.x, key.length) + to_hex(key.y, key.length);
}

// Writes the point with its curve name as a general public key; the leading 04 marks an
// uncompressed point. A failed ASSERT leaves this helper but not the test that called it.
void give_public_key(const Peer& peer, M2MB_CRYPTO_ECC_T* ecc, const string& curve) {
    M2MB_CRYPTO_ECC_PUBLIC_KEY_T key;
    ASSERT_EQ(m2mb_crypto_ecc_public_key_export(ecc, &key), kDone);
    peer.encode("key.der", "a=SEQUENCE:kind\nb=FORMAT:HEX,BITSTRING:04" + point_of(key) +
                               "\n[kind]\na=OID:id-ecPublicKey\nb=OID:" + curve + "\n");
}

TEST(CryptoEcc, OpensslVerifiesWhatEachCurveSigns) {
    run([] {
        for (const auto& [group, curve] :
             {std::pair(0, "brainpoolP256r1"), {1, "prime256v1"}, {2, "secp256k1"}}) {
            M2MB_CRYPTO_ECC_T *ecc, *copy;
            ASSERT_EQ(m2mb_crypto_ecc_init(&ecc, group), kDone);
            // Group 0 starts without a curve, so no key can be made until an identifier is
            // imported. 200 is unknown; 12 is accepted and has to be the curve that openssl is
            // told about below.
            if (group == M2MB_CRYPTO_ECC_NO_GROUP) {
                EXPECT_EQ(m2mb_crypto_ecc_keypair_generate(ecc), kFailed);
                EXPECT_EQ(m2mb_crypto_ecc_dp_import(ecc, 200, 0, nullptr), kFailed);
                EXPECT_EQ(m2mb_crypto_ecc_dp_import(ecc, 12, 0, nullptr), kDone);
            }
            ASSERT_EQ(m2mb_crypto_ecc_keypair_generate(ecc), kDone);
            // The copy is made without a group, so the blob must bring the curve along. The copy
            // signs while openssl gets the public key of the original, which proves that both hold
            // the same key.
            const string blob = blob_of(ecc, m2mb_crypto_ecc_keyblob_export);
            m2mb_crypto_ecc_init(&copy, M2MB_CRYPTO_ECC_NO_GROUP);
            ASSERT_EQ(m2mb_crypto_ecc_keyblob_import(copy, blob.data(), blob.size()), kDone);
            string both(64, '\0');
            // The signature is two numbers of 32 bytes each, so 62 bytes of room is too little.
            EXPECT_EQ(m2mb_crypto_ecdsa_sign(copy, kHash.data(), 32, both.data(), 62), kFailed);
            ASSERT_EQ(m2mb_crypto_ecdsa_sign(copy, kHash.data(), 32, both.data(), 64), kDone);
            const Peer peer;
            give_public_key(peer, ecc, curve);
            // The call returns the two numbers side by side, while openssl expects them as a DER
            // sequence.
            peer.encode_pair("signature", both.substr(0, 32), both.substr(32));
            EXPECT_TRUE(peer.verifies()) << curve;
        }
    });
}

// The key and the signature of "sample" are those of RFC 6979, A.2.5.
TEST(CryptoEcc, VerifiesAKnownSignatureWithEachWayToTheKey) {
    run([] {
        const string d =
            from_hex("C9AFA9D845BA75166B5C215767B1D6934E50C3DB36E89B127B8A622B120F6721");
        string both = from_hex(
            "EFD48B2AACB6A8FD1140DD9CD45E81D69D2C877B56AAF991C34D0EA84EAF3716"
            "F7CB1C942D657C41D436C7A1B6E29F65F3E900DBB9AFF4064DC4AB2F843ACDA8");
        char hash[32];
        m2mb_crypto_md(6, "sample", 6, hash);
        M2MB_CRYPTO_ECC_T *own, *other;
        m2mb_crypto_ecc_init(&own, 1);
        m2mb_crypto_ecc_init(&other, 1);
        // Takes the signature by reference, so the bit flipped further down affects later calls. A
        // null key means the one held by the context.
        const auto verify = [&](M2MB_CRYPTO_ECC_T* ecc, const M2MB_CRYPTO_ECC_PUBLIC_KEY_T* key) {
            return m2mb_crypto_ecdsa_verify(ecc, hash, 32, key, both.data(), 64);
        };
        // A private key must be below the order of the curve, and 32 bytes of 0xFF are above that
        // of P-256.
        EXPECT_EQ(m2mb_crypto_ecc_private_key_import(own, string(32, '\xff').data(), 32), kFailed);
        ASSERT_EQ(m2mb_crypto_ecc_private_key_import(own, d.data(), 32), kDone);
        M2MB_CRYPTO_ECC_PUBLIC_KEY_T key;
        m2mb_crypto_ecc_public_key_export(own, &key);
        // Just the private key was imported, so the public half used here must have been worked
        // out from it.
        EXPECT_EQ(verify(own, nullptr), kDone);
        EXPECT_EQ(verify(other, nullptr), kFailed);
        EXPECT_EQ(verify(other, &key), kDone);
        EXPECT_EQ(m2mb_crypto_ecc_public_key_import(other, &key), kDone);
        EXPECT_EQ(verify(other, nullptr), kDone);
        // Byte 40 lies in the second of the two numbers.
        both[40] ^= 1;
        EXPECT_EQ(verify(other, nullptr), kFailed);
        // Changes one coordinate alone, which moves the point off the curve. It comes after the
        // last use of the good key.
        key.y[0] ^= 1;
        EXPECT_EQ(m2mb_crypto_ecc_public_key_import(other, &key), kFailed)
            << "no point of the curve";

        constexpr std::uint32_t kP384 = 4, kOne = 1;
        m2mb_crypto_ecc_dp_import(own, kP384, 0, nullptr);
        m2mb_crypto_ecc_keypair_generate(own);
        // P-384 coordinates have 48 bytes. The export must refuse them and set the length to 0,
        // not leave the 32 from the earlier export.
        EXPECT_EQ(m2mb_crypto_ecc_public_key_export(own, &key), kFailed);
        EXPECT_EQ(key.length, 0u);
        EXPECT_EQ(m2mb_crypto_ecc_dp_init(own, "17", "1", "1", "3", "A", "1C", &kOne), kFailed);
    });
}

TEST(CryptoEcc, TheKeyAgreedWithOpensslDeciphersItsText) {
    run([] {
        M2MB_CRYPTO_ECC_T* ecc;
        m2mb_crypto_ecc_init(&ecc, M2MB_CRYPTO_ECC_NIST_P256);
        m2mb_crypto_ecc_keypair_generate(ecc);
        const Peer peer;
        give_public_key(peer, ecc, "prime256v1");
        peer.ask("ecparam -name prime256v1 -genkey -noout -out own.pem");
        // The raw result of the agreement, 32 bytes, which serves directly as an AES-256 key
        // below.
        const string x = peer.ask("pkeyutl -derive -inkey own.pem -peerform DER -peerkey key.der");
        // The 32 zero digits are a vector of 16 zero bytes; the decryption below passes a null
        // vector, which has to mean the same.
        string text =
            openssl("enc -aes-256-cbc -nopad -iv " + string(32, '0') + " -K " + to_hex(x), kText);

        const string theirs = peer.ask("pkey -in own.pem -pubout -outform DER");
        M2MB_CRYPTO_ECC_PUBLIC_KEY_T key{};
        key.length = 32;
        // An encoded public key ends with its uncompressed point, so the last 64 bytes are x
        // followed by y.
        std::memcpy(key.x, &theirs[theirs.size() - 64], 32);
        std::memcpy(key.y, &theirs[theirs.size() - 32], 32);
        std::uint16_t length;
        ASSERT_EQ(m2mb_crypto_ecdh_shared_key_derive(ecc, nullptr, &length, &key), kDone);
        string blob(length, '\0');
        ASSERT_EQ(m2mb_crypto_ecdh_shared_key_derive(ecc, blob.data(), &length, &key), kDone);
        EXPECT_EQ(blob.find(x.substr(0, 8)), string::npos);
        M2MB_CRYPTO_AES_T* aes;
        m2mb_crypto_aes_init(&aes);
        // The agreed secret is delivered as a key blob, so the application loads it into an AES
        // context without seeing the key itself.
        ASSERT_EQ(m2mb_crypto_aes_keyblob_import(aes, blob.data(), length), kDone);
        m2mb_crypto_aes_cbc_encdec(aes, M2MB_CRYPTO_DECRYPT, text.data(), text.data(), 48, nullptr);
        EXPECT_EQ(text, kText);

        // Altering x takes the point off the curve, and no key may be derived from such a point.
        key.x[3] ^= 1;
        EXPECT_EQ(m2mb_crypto_ecdh_shared_key_derive(ecc, blob.data(), &length, &key), kFailed);
    });
}

}  // namespace
