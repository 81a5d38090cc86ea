/*
 * Runs EC keys through the application's whole interface and compares the results with those of
 * the openssl command. Signatures come out as bare r and s, so der_signature recodes them before
 * openssl sees them, and keys travel in both directions as DER. The other tests pin down the exact
 * error codes and the limits of width and length.
 */
#include "keymaster/entry/testing.h"

namespace {

using namespace testing_keyrix;

// Names neither a curve nor a size. A test that generates a key has to add one of them; an import
// finds it in the key.
const Pairs kSigning = {{kLabelAlgorithm, kEc},
                        {kLabelPurpose, {kSign, kVerify}},
                        {kLabelDigest, {kSha256, kNoDigest}}};
const Pairs kHashed = {{kLabelDigest, kSha256}};
const Data kMessage = text("a message to sign");

Data der_integer(Data number) {
    while (number.size() > 1 && number[0] == 0) number.erase(number.begin());
    // A set top bit would make the number negative in DER, so 80 becomes 02 02 00 80.
    if (number[0] & 0x80) number = Data{0} + number;
    return Data{0x02, std::uint8_t(number.size())} + number;
}

Data der_signature(const Data& raw) {
    const std::size_t half = raw.size() / 2;
    const Data both = der_integer(part(raw, 0, half)) + der_integer(part(raw, half, half));
    // Two numbers on P-521 can reach 2 * (2 + 66) = 136 bytes, which needs the long form of the
    // length. On P-384 they stay at or below 2 * (2 + 49) = 102.
    return (both.size() < 128 ? Data{0x30} : Data{0x30, 0x81}) + Data{std::uint8_t(both.size())} +
           both;
}

struct Ec : Keyrix {
    bool openssl_accepts(const Data& blob, const Data& signature) {
        put("public", *export_key(blob));
        put("signature", der_signature(signature));
        put("message", kMessage);
        return openssl("dgst -sha256 -keyform DER -verify public -signature signature message")
                   .result == 0;
    }
    Data openssl_key(const std::string& curve) {
        // tee leaves the key as generated in the file "key", from which the import test later has
        // openssl derive the public half; the pipe's end gives PKCS#8.
        return *openssl("genpkey -algorithm EC -pkeyopt ec_paramgen_curve:" + curve +
                        " | tee key | openssl pkcs8 -topk8 -nocrypt -outform DER");
    }
};

TEST_F(Ec, OpensslAcceptsTheSignaturesOfEveryCurve) {
    // The curve is chosen by number and by size in turn. Each length is twice the width in bytes,
    // as in 2 * 66 = 132 for 521 bits.
    const std::pair<Pair, std::size_t> cases[] = {{{kLabelCurve, kP224}, 56},
                                                  {{kLabelKeySize, 256}, 64},
                                                  {{kLabelCurve, kP384}, 96},
                                                  {{kLabelKeySize, 521}, 132}};
    for (const auto& [curve, length] : cases) {
        const Data blob = *generate(kSigning + curve);
        Data signature = *run(kSign, blob, kHashed, kMessage, {3, 4});
        ASSERT_EQ(signature.size(), length);
        EXPECT_TRUE(openssl_accepts(blob, signature));
        EXPECT_TRUE(verifies(blob, kHashed, kMessage, signature));
        EXPECT_FALSE(verifies(blob, kHashed, kMessage, part(signature, 0, length - 1)));
        // Byte 10 lies in r on every one of these curves, the narrowest r being 28 bytes.
        signature[10] ^= 1;
        EXPECT_FALSE(verifies(blob, kHashed, kMessage, signature));
    }
}

TEST_F(Ec, AShortNumberInASignatureKeepsItsWidth) {
    const Data blob = *generate(kSigning + Pair(kLabelCurve, kP521));
    Data signature;
    // 66 bytes have 528 bits, so the first byte of a 521-bit number holds a single bit and is zero
    // about half the time. The loop ends once r, at 0, or s, at 66, begins with a zero byte.
    do {  // three in four have one
        signature = *run(kSign, blob, kHashed, kMessage);
        ASSERT_EQ(signature.size(), 132u);
    } while (signature[0] != 0 && signature[66] != 0);
    EXPECT_TRUE(openssl_accepts(blob, signature));
}

TEST_F(Ec, AnImportedKeyIsTheOneThatOpensslMade) {
    for (const char* curve : {"P-224", "P-256", "P-384", "P-521"}) {
        const Data key = openssl_key(curve);
        const Data blob = *import_key(kSigning, kPkcs8, key);
        EXPECT_EQ(export_key(blob), openssl("pkey -in key -pubout -outform DER"));
        EXPECT_TRUE(openssl_accepts(blob, *run(kSign, blob, kHashed, kMessage)));
        // On P-256 the scalar takes bytes 36 to 67 of the file and on P-224 bytes 32 to 59, so 42
        // to 57 falls inside both.
        EXPECT_FALSE(contains(blob, part(key, 42, 16)));  // lies in the scalar
    }
}

TEST_F(Ec, ADamagedKeyIsNotImported) {
    const Data key = openssl_key("P-256");
    // Byte 137 is the last of y. Both changes leave the DER intact, so the parser accepts the key
    // and the trial signature has to catch it.
    for (const std::size_t damaged : {40, 137}) {  // in the private and the public half
        Data other = key;
        other[damaged] ^= 1;
        EXPECT_EQ(import_key(kSigning, kPkcs8, other), -44);
    }
}

TEST_F(Ec, WithoutADigestItSignsAsMuchAsTheKeyIsLong) {
    const Data blob = *generate(kSigning + Pair(kLabelCurve, kP256));
    const Pairs raw = {{kLabelDigest, kNoDigest}};
    const Data signature = *run(kSign, blob, raw, pattern(100), {20, 20});
    // The 100 bytes were cut to the 32 of P-256, so their beginning verifies alone; one byte less
    // is another message.
    EXPECT_TRUE(verifies(blob, raw, pattern(32), signature));
    EXPECT_FALSE(verifies(blob, raw, pattern(31), signature));
}

TEST_F(Ec, RefusesWhatDoesNotSuitTheCurveOrTheKey) {
    EXPECT_EQ(generate(kSigning), -6);
    EXPECT_EQ(generate(kSigning + Pair(kLabelKeySize, 512)), -6);
    EXPECT_EQ(generate(kSigning + Pair(kLabelKeySize, 384) + Pair(kLabelCurve, kP256)), -38);

    const Data key = openssl_key("P-256");
    EXPECT_EQ(import_key(kSigning, kRaw, key), -18);
    EXPECT_EQ(import_key(kSigning + Pair(kLabelKeySize, 384), kPkcs8, key), -44);
    EXPECT_EQ(import_key(kSigning + Pair(kLabelCurve, kP384), kPkcs8, key), -44);
    // The parser reports an unsupported curve, which import turns into the same -44 as the
    // mismatches above.
    EXPECT_EQ(import_key(kSigning, kPkcs8, openssl_key("secp256k1")), -44);

    const Data blob = *import_key(kSigning, kPkcs8, key);
    EXPECT_EQ(export_key(blob, kPkcs8), -17);
    // The encoded P-256 key has 91 bytes: 2 of header, 21 for the algorithm and 68 for the bit
    // string. 90 is one too few.
    EXPECT_EQ(export_key(blob, kX509, 90), -29);
    Data changed = blob;
    changed.back() ^= 1;  // of the public half, which lies there in the clear
    EXPECT_EQ(export_key(changed), -33);
    EXPECT_EQ(begin(kEncrypt, blob, kHashed), -2);
    EXPECT_EQ(begin(kSign, blob, {}), -12);
    EXPECT_EQ(begin(kSign, blob, {{kLabelDigest, kSha1}}), -13);
    begin(kSign, blob, kHashed);
    // One byte short of the 64 that r and s need.
    EXPECT_EQ(finish(kMessage, 63), -29);

    // Has neither purposes nor digests. The purpose is checked first, hence -3 for signing, while
    // verifying asks for no permission.
    const Data useless = *import_key({{kLabelAlgorithm, kEc}}, kPkcs8, key);
    EXPECT_EQ(begin(kSign, useless, kHashed), -3);
    EXPECT_TRUE(verifies(useless, kHashed, kMessage, *run(kSign, blob, kHashed, kMessage)));
}

}  // namespace
