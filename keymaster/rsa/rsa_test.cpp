/*
 * Tests RSA through the keymaster's interface, with the openssl command as an independent second
 * implementation. Keys are imported from openssl or generated, and one side then checks or
 * decrypts what the other has made. The remaining tests pin down result codes at the lengths and
 * parameters where they change. Files such as `key`, `public` and `message` carry data between the
 * commands, so whatever writes one must run before the command that reads it.
 */
#include "keymaster/entry/testing.h"

namespace {

using namespace testing_keyrix;

// Names neither size nor exponent, so an import takes them from the key itself; `sized` adds them
// for generating, or to have them compared.
const Pairs kAnyUse = {
    {kLabelAlgorithm, kRsa},
    {kLabelPurpose, {kEncrypt, kDecrypt, kSign, kVerify}},
    {kLabelDigest, {kNoDigest, kMd5, kSha1, kSha224, kSha256, kSha384, kSha512}},
    {kLabelPadding, {kNoPadding, kOaep, kPss, kPkcs1Encryption, kPkcs1Signature, kPkcs7}}};
const Data kMessage = text("a message");

Pairs scheme(Padding padding, Digest digest = kNoDigest) {
    return {{kLabelPadding, padding}, {kLabelDigest, digest}};
}
Pairs sized(int bits, int exponent = 65537) {
    return kAnyUse + Pair(kLabelKeySize, bits) + Pair(kLabelPublicExponent, exponent);
}

struct Rsa : Keyrix {
    // Leaves it in the file "key".
    Data openssl_key(int bits) {
        // `tee` keeps the PEM form in the file for later openssl commands, while the caller gets
        // unencrypted PKCS#8 in DER. Another call overwrites the file.
        return *openssl("genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:" + std::to_string(bits) +
                        " | tee key | openssl pkcs8 -topk8 -nocrypt -outform DER");
    }

    void expect_agreement_with_openssl(const Data& blob) {
        put("public", *export_key(blob));
        put("message", kMessage);
        const std::string tool = "pkeyutl -pubin -keyform DER -inkey public -in message ";
        // The salt length is spelled out so that openssl insists on 32 bytes, the length of a
        // SHA-256 digest.
        const std::pair<Pairs, const char*> signatures[] = {
            {scheme(kPkcs1Signature), ""},
            {scheme(kPkcs1Signature, kSha512), "-rawin -digest sha512"},
            {scheme(kPss, kSha256),
             "-rawin -digest sha256 -pkeyopt rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:32"},
        };
        for (const auto& [parameters, options] : signatures) {
            const Data signature = *run(kSign, blob, parameters, kMessage, {2, 3});
            put("signature", signature);
            EXPECT_EQ(openssl(tool + "-verify -sigfile signature " + options).result, 0) << options;
            EXPECT_TRUE(verifies(blob, parameters, kMessage, signature));
            EXPECT_FALSE(verifies(blob, parameters, text("another"), signature));
            EXPECT_FALSE(
                verifies(blob, parameters, kMessage, part(signature, 1, signature.size() - 1)));
        }
        const std::pair<Pairs, const char*> encryptions[] = {
            {scheme(kPkcs1Encryption), ""},
            {scheme(kOaep, kSha256), "-pkeyopt rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:sha256"},
        };
        // Both paddings are random, so no ciphertext can be compared with a fixed one; decrypting
        // what openssl has encrypted shows the agreement.
        for (const auto& [parameters, options] : encryptions) {
            EXPECT_EQ(run(kDecrypt, blob, parameters, *openssl(tool + "-encrypt " + options), {50}),
                      kMessage);
        }
    }
};

TEST_F(Rsa, AnImportedKeyAgreesWithOpenssl) {
    const Data key = openssl_key(2048);
    const Data blob = *import_key(kAnyUse, kPkcs8, key);
    EXPECT_EQ(export_key(blob), openssl("pkey -in key -pubout -outform DER"));
    // Both places hold secret numbers: in the DER of a 2048-bit key, byte 400 lies in the private
    // exponent and the last 16 bytes belong to the CRT coefficient. Neither may appear readable in
    // the blob.
    for (const std::size_t at : {400u, key.size() - 16})
        EXPECT_FALSE(contains(blob, part(key, at, 16)));
    expect_agreement_with_openssl(blob);

    put("sealed", *run(kEncrypt, blob, scheme(kOaep, kSha384), kMessage));
    EXPECT_EQ(openssl("pkeyutl -decrypt -inkey key -in sealed -pkeyopt rsa_padding_mode:oaep "
                      "-pkeyopt rsa_oaep_md:sha384"),
              kMessage);
}

TEST_F(Rsa, AGeneratedKeyAgreesWithOpenssl) {
    expect_agreement_with_openssl(*generate(sized(1024)));
}

TEST_F(Rsa, WithoutPaddingAMessageIsANumberBelowTheModulus) {
    const Data blob = *generate(sized(256, 3));
    const Data modulus = part(blob, 395 + 64, 32);
    const Pairs raw = scheme(kNoPadding);
    // With exponent 3 and numbers this small nothing wraps around the modulus: 2 cubed is 8, and
    // the secret exponent takes 8 back to 2 and 27 to 3. Results are filled up to the 32 bytes of
    // the key.
    EXPECT_EQ(run(kEncrypt, blob, raw, {2}), Data(31) + Data{8});
    EXPECT_EQ(run(kDecrypt, blob, raw, {8}), Data(31) + Data{2});
    EXPECT_EQ(run(kSign, blob, raw, {27}), Data(31) + Data{3});
    EXPECT_TRUE(verifies(blob, raw, {27}, Data(31) + Data{3}));
    EXPECT_FALSE(verifies(blob, raw, {28}, Data(31) + Data{3}));
    // The modulus itself is the smallest number that is too large; the 33 bytes after it are
    // refused for their length alone.
    EXPECT_EQ(run(kSign, blob, raw, modulus), -38);
    EXPECT_EQ(run(kSign, blob, raw, Data(33), {32}), -21);
}

TEST_F(Rsa, AKeyWithAWrongCoefficientSignsByItsPrivateExponent) {
    Data key = openssl_key(512);
    const Pairs parameters = scheme(kPkcs1Signature, kSha1);
    const Data signature = *run(kSign, *import_key(kAnyUse, kPkcs8, key), parameters, kMessage);
    // The last byte of this PKCS#8 form belongs to the CRT coefficient. PKCS#1 signatures contain
    // nothing random, so the one made by the private exponent must equal the first.
    key.back() ^= 1;
    EXPECT_EQ(run(kSign, *import_key(kAnyUse, kPkcs8, key), parameters, kMessage), signature);
    EXPECT_NE(log.find("km2_rsa_sign_hash failed with ret: -49"), log.npos);
}

// Whoever deletes the original after an import that has succeeded would have no key left.
TEST_F(Rsa, ADamagedKeyIsNotImported) {
    const Data key = openssl_key(1024);
    // Offsets in the DER of a 1024-bit key: the modulus takes bytes 37 to 164, a tag and a length
    // follow, and the exponent starts at 167.
    constexpr std::size_t kModulus = 37, kExponent = 167;
    ASSERT_EQ(part(key, kExponent, 3), (Data{1, 0, 1}));
    for (const std::size_t at : {kModulus, kModulus + 127, kExponent + 2}) {
        Data damaged = key;
        // Touches neither the top nor the lowest bit of a number, so size and oddness stay and
        // only the arithmetic is wrong. The exponent becomes 65541.
        damaged[at] ^= 4;
        EXPECT_EQ(import_key(kAnyUse, kPkcs8, damaged), -44) << at;
    }
}

TEST_F(Rsa, RefusesKeysThatItCannotMakeOrRead) {
    for (const int bits : {192, 1000, 4160}) EXPECT_EQ(generate(sized(bits)), -6);
    EXPECT_EQ(generate(sized(512, 17)), -38);

    const Data key = openssl_key(512);
    EXPECT_EQ(import_key(kAnyUse, kRaw, key), -18);
    // A size or exponent named by the caller must match the key, which has 512 bits and 65537. The
    // two forms after that are not plain PKCS#8: one lacks its wrapping, the other is encrypted.
    EXPECT_EQ(import_key(sized(1024), kPkcs8, key), -44);
    EXPECT_EQ(import_key(sized(512, 3), kPkcs8, key), -44);
    EXPECT_EQ(import_key(kAnyUse, kPkcs8, *openssl("rsa -in key -traditional -outform DER")), -44);
    EXPECT_EQ(
        import_key(kAnyUse, kPkcs8, *openssl("pkcs8 -in key -topk8 -passout pass:x -outform DER")),
        -44);
    EXPECT_EQ(import_key({{kLabelAlgorithm, kEc}}, kPkcs8, key), -44);

    const Data blob = *import_key(sized(512), kPkcs8, key);
    EXPECT_EQ(export_key(blob, kRaw), -17);
    // The public key takes 94 bytes in DER at this size, so 93 are one too few.
    EXPECT_EQ(export_key(blob, kX509, 93), -29);
}

TEST_F(Rsa, ChecksPurposePaddingDigestAndLength) {
    const Data key = openssl_key(512);
    const Data any = *import_key(kAnyUse, kPkcs8, key);
    const Data narrow = *import_key({{kLabelAlgorithm, kRsa},
                                     {kLabelPurpose, kSign},
                                     {kLabelDigest, kSha1},
                                     {kLabelPadding, kPss}},
                                    kPkcs8, key);
    // A 512-bit key has 64 bytes, which sets the limits: 53 for PKCS#1 (64 - 11) and 22 for OAEP
    // with SHA-1 (64 - 42). `narrow` may only sign, yet encrypts, as the public half is not
    // restricted. The 64 bytes that give -49 pass the length checks and fail in the library.
    const struct {
        int result;
        Purpose purpose;
        const Data& blob;
        Pairs parameters;
        std::size_t length = 1;
    } cases[] = {
        {-10, kSign, any, {{kLabelDigest, kSha1}}},
        {-12, kVerify, any, {{kLabelPadding, kPss}}},
        {-12, kEncrypt, any, {{kLabelPadding, kOaep}}},
        {-3, kDecrypt, narrow, scheme(kPkcs1Encryption)},
        {-13, kSign, narrow, scheme(kPss, kMd5)},
        {-11, kSign, narrow, scheme(kPkcs1Signature, kSha1)},
        {0, kEncrypt, narrow, scheme(kPkcs1Encryption), 53},
        {-21, kEncrypt, any, scheme(kPkcs1Encryption), 54},
        {-38, kEncrypt, any, scheme(kPkcs1Encryption), 0},
        {0, kEncrypt, any, scheme(kOaep, kSha1), 22},
        {-21, kEncrypt, any, scheme(kOaep, kSha1), 23},
        {-21, kDecrypt, any, scheme(kOaep, kSha1), 63},
        {-21, kDecrypt, any, scheme(kOaep, kSha256), 64},
        {-49, kDecrypt, any, scheme(kOaep, kSha1), 64},
        {-13, kSign, any, scheme(kNoPadding, kSha1)},
        {-10, kSign, any, scheme(kOaep, kSha1)},
        {-10, kSign, any, scheme(kPkcs1Encryption)},
        {-10, kEncrypt, any, scheme(kPss, kSha1)},
        {-10, kEncrypt, any, scheme(kPkcs1Signature)},
        {-10, kEncrypt, any, scheme(kPkcs7)},
        {-13, kEncrypt, any, scheme(kOaep)},
        {-13, kSign, any, scheme(kPss)},
        {0, kSign, any, scheme(kPss, kSha224)},
        {-13, kSign, any, scheme(kPss, kSha256)},
        {-21, kSign, any, scheme(kPkcs1Signature, kSha384)},
        {0, kSign, any, scheme(kPkcs1Signature), 53},
        {-21, kSign, any, scheme(kPkcs1Signature), 54},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(run(one.purpose, one.blob, one.parameters, pattern(one.length)).result,
                  one.result)
            << &one - cases;
    }
    begin(kSign, any, scheme(kPss, kSha1));
    EXPECT_EQ(finish(kMessage, 63), -29);
}

TEST_F(Rsa, OperationsThatFillTheHeapAreRefusedAndTheOthersGoOn) {
    const Data blob = *import_key(kAnyUse, kPkcs8, openssl_key(2048));
    const Pairs parameters = scheme(kPss, kSha256);
    std::vector<trix::Ref> open;
    int result;
    while ((result = begin(kSign, blob, parameters).result) == kOk)
        open.push_back(std::move(operation));
    // Which limit is met first depends on the heap, so several codes will do, but -31 only with 16
    // operations open.
    EXPECT_TRUE(result == -41 || result == -97 || (result == -31 && open.size() == 16)) << result;
    RecordProperty("open", open.size());
    operation = std::move(open.at(0));
    EXPECT_EQ((*finish(kMessage)).size(), 256u);
}

}  // namespace
