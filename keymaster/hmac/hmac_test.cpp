/*
 * Checks HMAC keys against published test vectors, then the rules on MAC lengths and the errors
 * for keys and requests that can't be served. Keys are imported where the expected value is known
 * and generated where only the rules matter. The expected errors also fix the order in which the
 * checks are made.
 */
#include "keymaster/entry/testing.h"

namespace {

using namespace testing_keyrix;
using HmacKey = Keyrix;

Pairs key(Digest digest) {
    // Has neither a key size nor a least MAC length, so an import passes as it is, while
    // generating needs both added.
    return {{kLabelAlgorithm, kHmac}, {kLabelPurpose, {kSign, kVerify}}, {kLabelDigest, digest}};
}

// Test case 2 of RFC 2202 and of RFC 4231.
TEST_F(HmacKey, GivesThePublishedValuesCutToTheLengthAsked) {
    const std::pair<Digest, const char*> cases[] = {
        {kMd5, "750c783e6ab0b503eaa86e310a5db738"},
        {kSha1, "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
        {kSha224, "a30e01098bc6dbbf45690f3a7e9e6d0f8bbea2a39e6148008fd05e44"},
        {kSha256, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
        {kSha384,
         "af45d2e376484031617f78d2b58a6b1b9c7ef464f5a01b47e42ec3736322445e"
         "8e2240ca5e69e2c78b3239ecfab21649"},
        {kSha512,
         "164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea250554"
         "9758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737"},
    };
    const Data message = text("what do ya want for nothing?");
    for (const auto& [digest, digits] : cases) {
        // A key of 4 bytes is below the 64 bits that generating asks for, but importing allows it.
        const Data blob = *import_key(key(digest), kRaw, text("Jefe"));
        const Data mac = hex(digits);
        EXPECT_EQ(run(kSign, blob, {{kLabelMacLength, 8 * mac.size()}}, message, {5, 0, 7}), mac);
        // 96 bits are the first 12 bytes of the full MAC.
        EXPECT_EQ(run(kSign, blob, {{kLabelMacLength, 96}}, message), part(mac, 0, 12));
        EXPECT_TRUE(verifies(blob, {}, message, mac));
        EXPECT_FALSE(verifies(blob, {}, text("another"), mac));
        // One byte more than the digest has must fail, even though all bytes before it are right.
        EXPECT_FALSE(verifies(blob, {}, message, mac + Data{0}));
        // An empty signature must not pass as a match of zero bytes.
        EXPECT_FALSE(verifies(blob, {}, message, {}));
    }
}

// Test case 6 of RFC 4231.
TEST_F(HmacKey, AKeyLongerThanABlockIsHashedFirst) {
    // A block of SHA-256 has 64 bytes. HMAC replaces a longer key, here one of 131 bytes, by its
    // digest.
    EXPECT_EQ(run(kSign, *import_key(key(kSha256), kRaw, Data(131, 0xAA)), {{kLabelMacLength, 256}},
                  text("Test Using Larger Than Block-Size Key - Hash Key First")),
              hex("60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"));
}

TEST_F(HmacKey, TheKeySaysHowShortAMacMayBe) {
    const Data blob =
        *generate(key(kSha256) + Pair(kLabelKeySize, 256) + Pair(kLabelMacLength, 128));
    const Data mac = *run(kSign, blob, {{kLabelMacLength, 160}}, text("a"));
    // The least length of 128 bits is 16 bytes. A signature cut to that verifies although 160 bits
    // were signed; one of 15 bytes does not.
    EXPECT_TRUE(verifies(blob, {}, text("a"), part(mac, 0, 16)));
    EXPECT_FALSE(verifies(blob, {}, text("a"), part(mac, 0, 15)));
    // 120 bits would suit the digest but are below the key's own least length, which has a
    // different error from the lengths below.
    EXPECT_EQ(begin(kSign, blob, {{kLabelMacLength, 120}}), -57);
    // No length at all, one that is not whole bytes, and one above the 256 bits of the digest.
    for (const int bits : {0, 130, 264})
        EXPECT_EQ(begin(kSign, blob, {{kLabelMacLength, bits}}), -9);
    begin(kSign, blob, {{kLabelMacLength, 160}});
    // The MAC takes 20 bytes, one more than the room given.
    EXPECT_EQ(finish({}, 19), -29);
}

TEST_F(HmacKey, RefusesKeysAndUsesThatItCannotServe) {
    // Still lacks a least MAC length, which the fourth case relies on.
    const Pairs sized = key(kSha1) + Pair(kLabelKeySize, 64);
    // A second digest is refused, as a generated key must have exactly one.
    EXPECT_EQ(generate(sized + Pair(kLabelDigest, kMd5)), -12);
    EXPECT_EQ(generate(key(kNoDigest)), -12);
    EXPECT_EQ(generate(key(kSha1) + Pair(kLabelKeySize, 56)), -6);
    EXPECT_EQ(generate(sized), -58);
    EXPECT_EQ(generate(sized + Pair(kLabelMacLength, 68)), -59);
    // The size is a multiple of 8 and so passes the length check; it is refused only when the
    // material is to be drawn.
    EXPECT_EQ(generate(key(kSha1) + Pair(kLabelKeySize, 1 << 30) + Pair(kLabelMacLength, 64)), -41);
    EXPECT_EQ(import_key(sized, kX509, Data(8)), -17);
    // 9 bytes are 72 bits, which contradicts the 64 that are stated.
    EXPECT_EQ(import_key(sized, kRaw, Data(9)), -44);

    const Data without_digest =
        *import_key({{kLabelAlgorithm, kHmac}, {kLabelPurpose, kVerify}}, kRaw, Data(8));
    // The same key fails in three ways, in the order of the checks: a purpose that HMAC doesn't
    // have, one that the key doesn't have, and then the missing digest.
    EXPECT_EQ(begin(kEncrypt, without_digest, {}), -2);
    EXPECT_EQ(begin(kSign, without_digest, {}), -3);
    EXPECT_EQ(begin(kVerify, without_digest, {}), -13);
    EXPECT_EQ(export_key(without_digest), -17);
}

}  // namespace
