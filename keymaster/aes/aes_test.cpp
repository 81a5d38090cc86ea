/*
 * Takes AES keys through begin, update and finish and compares the results with published GCM
 * vectors, the openssl command and the expected refusals. The fixture imports a key blob, `mode`
 * and `gcm` build the parameters of a begin, and `run` passes a text through an operation in
 * pieces of the given lengths. Results are output bytes or negative error codes.
 */
#include "keymaster/entry/testing.h"

namespace {

using namespace testing_keyrix;

// Names neither a key size nor a least tag length, so a test that generates a key must add both,
// the latter because GCM is among the modes. An import does without them.
const Pairs kAnyUse = {{kLabelAlgorithm, kAes},
                       {kLabelPurpose, {kEncrypt, kDecrypt}},
                       {kLabelBlockMode, {kEcb, kCbc, kCtr, kGcm}},
                       {kLabelPadding, {kNoPadding, kPkcs7}}};

// The nonce is all ones so that CTR must carry through all 16 bytes at its first increment: the
// second block comes from a counter of zero. An empty nonce counts as none given, and GCM
// encryption then draws its own.
Pairs mode(BlockMode block_mode, Padding padding, std::size_t nonce_bytes = 0) {
    return {{kLabelBlockMode, block_mode},
            {kLabelPadding, padding},
            {kLabelNonce, Data(nonce_bytes, 0xFF)}};
}
Pairs gcm(int mac_bits, std::size_t nonce_bytes = 12) {
    return mode(kGcm, kNoPadding, nonce_bytes) + Pair(kLabelMacLength, mac_bits);
}

struct Aes : Keyrix {
    Data key(const Data& bytes = Data(16)) {
        return *import_key(kAnyUse + kCallerNonce, kRaw, bytes);
    }
};

// Test cases 3, 9 and 15 of the GCM proposal to NIST.
TEST_F(Aes, GcmGivesThePublishedVectorsInPiecesOfAnyLength) {
    const Data half = hex("feffe9928665731c6d6a8f9467308308");
    const Data plain =
        hex("d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
            "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b391aafd255");
    const std::pair<std::size_t, const char*> cases[] = {
        {16,
         "42831ec2217774244b7221b784d0d49ce3aa212f2c02a4e035c17e2329aca12e"
         "21d514b25466931c7d8f6a5aac84aa051ba30b396a0aac973d58e091473f5985"
         "4d5c2af327cd64a62cf35abd2ba6fab4"},
        {24,
         "3980ca0b3c00e841eb06fac4872a2757859e1ceaa6efd984628593b40ca1e19c"
         "7d773d00c144c525ac619d18c84a3f4718e2448b2fe324d9ccda2710acade256"
         "9924a7c8587336bfb118024db8674a14"},
        {32,
         "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa"
         "8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662898015ad"
         "b094dac5d93471bdec1a502270e3cc6c"},
    };
    for (const auto& [key_bytes, sealed_text] : cases) {
        const Data blob = key(part(half + half, 0, key_bytes));
        // A shorter tag is the start of the full one, so one expected text of 64 + 16 bytes serves
        // all three lengths: for 8 bytes it is cut to 72.
        for (const int tag_bytes : {16, 8, 1}) {
            const Pairs parameters =
                gcm(8 * tag_bytes, 0) + Pair(kLabelNonce, hex("cafebabefacedbaddecaf888"));
            Data sealed = part(hex(sealed_text), 0, 64 + tag_bytes);
            // The pieces end at 10, 11, 41 and 64, so three of the cuts fall inside a block. When
            // decrypting, the tag comes after them all.
            EXPECT_EQ(run(kEncrypt, blob, parameters, plain, {10, 1, 30, 23}), sealed);
            EXPECT_EQ(run(kDecrypt, blob, parameters, sealed, {10, 1, 30, 23}), plain);
            sealed.back() ^= 1;
            EXPECT_EQ(run(kDecrypt, blob, parameters, sealed), -30);
        }
    }
}

TEST_F(Aes, TheOtherModesAgreeWithOpenssl) {
    const struct {
        const char* name;
        Pairs parameters;
        // Without padding ECB and CBC need whole blocks, hence 64 and 80. With PKCS7, 64 bytes
        // grow by a full block to 80 and 79 bytes by a single byte; the 69 of CTR end 5 bytes into
        // a block.
        std::size_t length;
    } cases[] = {
        {"ecb -nopad", mode(kEcb, kNoPadding), 64},     {"ecb", mode(kEcb, kPkcs7), 64},
        {"cbc -nopad", mode(kCbc, kNoPadding, 16), 80}, {"cbc", mode(kCbc, kPkcs7, 16), 79},
        {"ctr", mode(kCtr, kNoPadding, 16), 69},
    };
    const Data blob = key(Data(32, 0x11));
    for (const auto& [name, parameters, length] : cases) {
        const Data plain = pattern(length);
        put("plain", plain);
        const Data sealed = *openssl("enc -aes-256-" + std::string(name) + " -in plain -K " +
                                     std::string(64, '1') + " -iv " + std::string(32, 'f'));
        for (const auto& pieces : {std::vector<std::size_t>{10, 1, 30, 23}, {16, 16, 1, 15}, {}}) {
            EXPECT_EQ(run(kEncrypt, blob, parameters, plain, pieces), sealed) << name;
            EXPECT_EQ(run(kDecrypt, blob, parameters, sealed, pieces), plain) << name;
        }
    }
}

TEST_F(Aes, DecryptingHoldsBackWhatMayBeThePadding) {
    const Data blob = key();
    const Data sealed = *run(kEncrypt, blob, mode(kCbc, kPkcs7, 16), pattern(16));
    begin(kDecrypt, blob, mode(kCbc, kPkcs7, 16));
    // The blob holds one block of text and one of padding. The first block could be the last one,
    // so it is held until the second arrives; the second is all padding, and finish drops it.
    EXPECT_EQ(update(part(sealed, 0, 16)), Data());
    EXPECT_EQ(update(part(sealed, 16, 16)), pattern(16));
    EXPECT_EQ(finish(), Data());
}

TEST_F(Aes, ADrawnNonceIsToldAndDecrypts) {
    const Data blob = *generate(kAnyUse + Pair(kLabelKeySize, 192) + Pair(kLabelMacLength, 96));
    const Data response = *begin(kEncrypt, blob, gcm(96, 0));
    // Four bytes of encoding, then the 12 bytes of the drawn nonce, which decrypting must be
    // given.
    ASSERT_EQ(response.size(), 16u);
    EXPECT_EQ(part(response, 0, 4), hex("a1183a4c"));
    const Data sealed = *finish(text("secret"));
    EXPECT_EQ(run(kDecrypt, blob, gcm(96, 0) + Pair(kLabelNonce, part(response, 4, 12)), sealed),
              text("secret"));
    EXPECT_NE(begin(kEncrypt, blob, gcm(96, 0)), response);
}

TEST_F(Aes, RefusesKeysThatItCannotUse) {
    const Pairs sized = kAnyUse + Pair(kLabelKeySize, 128);
    EXPECT_EQ(generate(kAnyUse + Pair(kLabelKeySize, 64)), -6);
    EXPECT_EQ(generate(sized), -58);
    // 56 bits is too short, 100 is not a whole number of bytes, and 136 is more than the 16 bytes
    // of a full tag.
    for (const int bits : {56, 100, 136})
        EXPECT_EQ(generate(sized + Pair(kLabelMacLength, bits)), -59);
    EXPECT_EQ(import_key(kAnyUse, kPkcs8, Data(16)), -17);
    EXPECT_EQ(import_key(sized, kRaw, Data(32)), -44);
    EXPECT_EQ(import_key(kAnyUse, kRaw, Data(20)), -6);
    EXPECT_EQ(export_key(key(), kRaw), -17);
}

TEST_F(Aes, RefusesABeginThatTheKeyOrTheModeForbids) {
    const Data any = key();
    // Lacks decryption, ECB, PKCS7 and the right to a caller's nonce, and wants a full tag. A tag
    // of 96 bits is a valid length, so it gives this key's own -57 and not the -9 of 100 or 136
    // bits.
    const Data narrow = *generate({{kLabelAlgorithm, kAes},
                                   {kLabelKeySize, 128},
                                   {kLabelPurpose, kEncrypt},
                                   {kLabelBlockMode, {kCbc, kGcm}},
                                   {kLabelPadding, kNoPadding},
                                   {kLabelMacLength, 128}});
    const struct {
        int result;
        Purpose purpose;
        const Data& blob;
        Pairs parameters;
    } cases[] = {
        {-2, kSign, any, mode(kEcb, kNoPadding)},
        {-3, kDecrypt, narrow, mode(kCbc, kNoPadding, 16)},
        {-7, kEncrypt, any, {{kLabelPadding, kNoPadding}}},
        {-8, kEncrypt, narrow, mode(kEcb, kNoPadding)},
        {-9, kEncrypt, any, gcm(0)},
        {-9, kEncrypt, any, gcm(136)},
        {-9, kEncrypt, any, gcm(100)},
        {-57, kEncrypt, narrow, gcm(96, 0)},
        {-10, kEncrypt, any, {{kLabelBlockMode, kEcb}}},
        {-10, kEncrypt, any, mode(kEcb, kOaep)},
        {-11, kEncrypt, any, mode(kCtr, kPkcs7)},
        {-11, kEncrypt, any, mode(kGcm, kPkcs7) + Pair(kLabelMacLength, 128)},
        {-11, kEncrypt, narrow, mode(kCbc, kPkcs7)},
        {-55, kEncrypt, narrow, mode(kCbc, kNoPadding, 16)},
        {-52, kDecrypt, any, mode(kCbc, kNoPadding)},
        {-52, kEncrypt, any, gcm(128, 16)},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(begin(one.purpose, one.blob, one.parameters), one.result) << &one - cases;
    }
}

TEST_F(Aes, RefusesInputThatDoesNotEndAsTheModeAsks) {
    const Data blob = key();
    EXPECT_EQ(run(kEncrypt, blob, mode(kEcb, kNoPadding), pattern(17)), -21);
    EXPECT_EQ(run(kDecrypt, blob, mode(kEcb, kPkcs7), pattern(17)), -21);
    EXPECT_EQ(run(kDecrypt, blob, mode(kEcb, kPkcs7), {}), -21);
    EXPECT_EQ(run(kDecrypt, blob, gcm(128), pattern(15)), -9);
    // Sealed without padding so that decrypting meets these endings as they are: a count of 0, a
    // count of 0x11 = 17 that exceeds the block, and a count of 2 whose other byte is 1.
    for (const char* end : {"0000", "1111", "0102"}) {
        const Data sealed = *run(kEncrypt, blob, mode(kEcb, kNoPadding), Data(14, 0x11) + hex(end));
        EXPECT_EQ(run(kDecrypt, blob, mode(kEcb, kPkcs7), sealed), -38) << end;
    }

    begin(kEncrypt, blob, gcm(128));
    EXPECT_EQ(update({}), -38);
    begin(kEncrypt, blob, gcm(128));
    EXPECT_EQ(update(pattern(20), 19), -29);
    begin(kEncrypt, blob, gcm(128));
    // GCM's finish gives 20 bytes and a 16-byte tag, 36 in all, so room for 35 is one too few, as
    // 19 is for the update above.
    EXPECT_EQ(finish(pattern(20), 35), -29);
}

}  // namespace
