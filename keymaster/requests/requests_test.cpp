/*
 * Checks the service from the caller's side, through the fixture's helpers, and the parameter
 * reader directly. The first tests pin exact response bytes and result codes for key descriptions,
 * begins and the life of an operation. BadInput then sends randomly damaged requests for four
 * algorithms and compares the heap with its idle level after each round. The two AES lists below
 * are the common base: a case adds pairs to one of them, so that the added pairs decide the
 * result.
 */
#include <random>

#include "keymaster/entry/testing.h"
#include "keymaster/requests/parameters.h"

namespace {

using namespace testing_keyrix;

const Pairs kAesKey = {{kLabelAlgorithm, kAes},
                       {kLabelKeySize, 128},
                       {kLabelPurpose, {kEncrypt, kDecrypt}},
                       {kLabelBlockMode, {kCbc, kGcm}},
                       {kLabelPadding, {kNoPadding, kPkcs7}},
                       {kLabelMacLength, 64},
                       kCallerNonce};
// Has to stay within the modes and paddings of kAesKey, as the begins below use it on such a key.
const Pairs kAesUse = {{kLabelBlockMode, kCbc}, {kLabelPadding, kPkcs7}};

using Requests = Keyrix;

TEST_F(Requests, CharacteristicsTellWhatTheKeyWasMadeWith) {
    const Data blob = *generate({{51, 3}, {52, 256}, {53, {2, 3}}, {54, 4}});
    // a9 opens a map of nine pairs. In 1834190100 the label is 0x34, which is 52, and the value
    // 0x0100, which is 256; 1835820203 is label 53 with an array of two. Label 57 has the value 1
    // though the request did not name it, and what is absent appears as an empty array or 0.
    EXPECT_EQ(characteristics(blob, 395), hex("a9"
                                              "183303"
                                              "1834190100"
                                              "1835820203"
                                              "18368104"
                                              "183780"
                                              "183880"
                                              "183901"
                                              "183a00"
                                              "183b00"));
    // The map above is only 33 bytes long, yet 395 is the least room accepted: the room is checked
    // against a fixed need before the map is written.
    EXPECT_EQ(characteristics(blob, 394), -29);
    EXPECT_EQ(generate(kAesKey, 410), -29);
}

TEST_F(Requests, AKeysParametersAreTakenOrRefusedAsAWhole) {
    const Pair data(kLabelApplicationData, text("data"));
    // A second key size is accepted, as the case with 256 shows, so 0x100000080 fails for its
    // value: cut to 32 bits it would be 128 and pass. kAesKey has no digest, so those cases show
    // the limit itself: eight are taken, repeated or not, and a ninth gives -12. Application data
    // that is empty does not count as given, so real data may follow it, but not twice.
    const std::pair<Pairs, int> cases[] = {
        {{}, -4},
        {kAesKey + Pair(kLabelApplicationId, text("id")), -40},
        {kAesKey + Pair(63, 1), -38},
        {kAesKey + Pair(kLabelAlgorithm, 2), -38},
        {kAesKey + Pair(kLabelAlgorithm, 0x100000020), -38},
        {kAesKey + Pair(kLabelCallerNonce, 1), -38},
        {kAesKey + Pair(kLabelKeySize, 0x100000080), -6},
        {kAesKey + Pair(kLabelKeySize, 256) + Pair(kLabelNonce, Data(20)), kOk},
        {kAesKey + Pair(kLabelPurpose, {0, 0, 0, 0}), -2},
        {kAesKey + Pair(kLabelBlockMode, {1, 1, 1, 1}), -7},
        {kAesKey + Pair(kLabelDigest, {0, 0, 0, 0, 0, 0, 0, 0}), kOk},
        {kAesKey + Pair(kLabelDigest, {0, 0, 0, 0, 0, 0, 0, 0, 0}), -12},
        {kAesKey + Pair(kLabelPadding, {1, 1, 1, 1, 1, 1, 1}), -10},
        {kAesKey + Pair(kLabelApplicationData, Data()) + data, kOk},
        {kAesKey + data + data, -38},
    };
    // The pointer difference is the index of the case, printed when it fails.
    for (const auto& one : cases) EXPECT_EQ(generate(one.first).result, one.second) << &one - cases;
    EXPECT_NE(log.find("Error parsing tcbor -40\n"), log.npos);
    EXPECT_EQ(log.find("getAppId"), log.npos);
}

// kAesUse already holds a block mode and a padding, so one more of either is a repetition. The
// purpose in the list does not disturb the begin, which encrypts as its argument says. Label 63 is
// an error in a key's description but merely ends the list here, so the second block mode behind
// it goes unnoticed.
TEST_F(Requests, ABeginTakesEachParameterOnce) {
    const Data blob = *generate(kAesKey);
    const Pair nonce(kLabelNonce, Data(16));
    const std::pair<Pairs, int> cases[] = {
        {kAesUse + Pair(kLabelPurpose, kSign), kOk},
        {kAesUse + Pair(kLabelPurpose, {0, 0}), -2},
        {kAesUse + Pair(kLabelBlockMode, kCbc), -7},
        {kAesUse + Pair(kLabelDigest, {0, 0}), -12},
        {kAesUse + Pair(kLabelPadding, kPkcs7), -10},
        {kAesUse + Pair(kLabelMacLength, {64, 64}), -57},
        {kAesUse + nonce + nonce, -52},
        {kAesUse + Pair(kLabelNonce, Data(17)), -52},
        {kAesUse + Pair(kLabelApplicationData, {1, 2}), -38},
        {kAesUse + Pair(kLabelApplicationId, text("id")), -40},
        {kAesUse + Pair(63, 1) + Pair(kLabelBlockMode, kCbc), kOk},  // the list ends at the error
    };
    for (const auto& one : cases)
        EXPECT_EQ(begin(kEncrypt, blob, one.first).result, one.second) << &one - cases;

    // The nonce response takes 20 bytes: one for the map, two for the label 58, one for the
    // string's length and 16 for the nonce. A room of 19 is one short.
    EXPECT_EQ(with_room(19,
                        [&](MutableBytes* room) {
                            return IKeyrix_beginCipher(service.get(), kEncrypt, Data(blob),
                                                       cbor(kAesUse), room, &operation);
                        }),
              -29);
}

// The leading 01 is a number outside a map, so it has no label and gives 12, but reading can go
// on. 183d190201 is label 61 with the number 513, or 0x0201; the tag wants a string, so the number
// arrives as eight bytes, lowest first. 183420 is label 52 with -1, which reads as 0. The final 6
// is the end of the input.
TEST_F(Requests, AValueNeedsALabelAndMayComeInAnotherForm) {
    const Data bytes =
        hex("01"
            "a2"
            "183d190201"
            "183420");
    ParameterList list(bytes);
    km_param parameter;
    EXPECT_EQ(km_cbor_read_params(list, &parameter), 12);
    ASSERT_EQ(km_cbor_read_params(list, &parameter), kOk);
    EXPECT_EQ(parameter.tag, 0x900002BC);
    EXPECT_TRUE(std::ranges::equal(parameter.string.bytes(), hex("0102000000000000")));
    ASSERT_EQ(km_cbor_read_params(list, &parameter), kOk);
    EXPECT_EQ(parameter.value, 0u);
    EXPECT_EQ(km_cbor_read_params(list, &parameter), 6);
}

TEST_F(Requests, AFailedUpdateAndAFinishEndTheOperation) {
    const Data blob = *generate(kAesKey);
    begin(kEncrypt, blob, kAesUse);
    // Sixteen bytes of input with room for 15 fail, and the failure itself ends the operation, so
    // the finish no longer finds the handle.
    EXPECT_EQ(update(pattern(16), 15), -29);
    EXPECT_EQ(finish(), -28);
    begin(kEncrypt, blob, kAesUse);
    EXPECT_EQ(finish().result, kOk);
    EXPECT_EQ(update(pattern(16)), -28);
}

// ---- Bad input. KEYRIX_ROUNDS in the environment asks for a longer run.

struct Sample {
    Pairs key;
    KeyFormat format;
    Data bytes;
    Purpose purpose;
    Pairs use;
};

// One instance runs for each algorithm. A sample holds a request that works: the list and key
// material for an import, then the purpose and list for a begin. The rounds damage copies of it.
struct BadInput : Keyrix, testing::WithParamInterface<Algorithm> {
    Sample sample() {
        const auto pkcs8 = [&](const std::string& options) {
            return *openssl("genpkey " + options + " | openssl pkcs8 -topk8 -nocrypt -outform DER");
        };
        const Pairs key = {{kLabelAlgorithm, GetParam()},
                           {kLabelPurpose, {0, 1, 2, 3}},
                           {kLabelDigest, kSha1},
                           {kLabelPadding, {kOaep, kPss, kNoPadding}},
                           {kLabelMacLength, 64}};
        switch (GetParam()) {
            // The 12-byte nonce is allowed because kAesKey permits the caller to give one, and a
            // tag of 96 bits lies above the key's least length of 64.
            case kAes:
                return {kAesKey,
                        kRaw,
                        pattern(16),
                        kEncrypt,
                        {{kLabelBlockMode, kGcm},
                         {kLabelPadding, kNoPadding},
                         {kLabelMacLength, 96},
                         {kLabelNonce, Data(12)}}};
            case kHmac:
                return {key + Pair(kLabelKeySize, 128),
                        kRaw,
                        pattern(16),
                        kSign,
                        {{kLabelMacLength, 96}}};
            case kEc:
                return {key + Pair(kLabelCurve, kP224),
                        kPkcs8,
                        pkcs8("-algorithm EC -pkeyopt ec_paramgen_curve:P-224"),
                        kSign,
                        {{kLabelDigest, kSha1}}};
            default:  // without an exponent no key is generated
                // Size and exponent are left out, so the import takes both from the key. With 512
                // bits and SHA-1, OAEP holds 64 - 2 * 20 - 2 = 22 bytes, enough for the 9 of the
                // update and the 9 of the finish.
                return {key,
                        kPkcs8,
                        pkcs8("-algorithm RSA -pkeyopt rsa_keygen_bits:512"),
                        kEncrypt,
                        {{kLabelDigest, kSha1}, {kLabelPadding, kOaep}}};
        }
    }

    // Each of these spoils one in four.
    Data spoil(Data data) {
        // The check for emptiness must come first, since the size is a divisor below.
        if (data.empty() || random() % 4 != 0) return data;
        const std::size_t at = random() % data.size();
        // Of eight outcomes, 0 lengthens the data by up to 39999 bytes, 1 and 2 cut it at `at`,
        // possibly to nothing, and 3 to 7 flip a single bit.
        const unsigned how = random() % 8;
        if (how == 0) return data + pattern(random() % 40000);
        if (how <= 2) return part(data, 0, at);
        data[at] ^= 1 << random() % 8;
        return data;
    }
    // The replacement lies below `limit` and may happen to be the good number again.
    std::uint32_t spoil(std::uint32_t number, std::uint32_t limit) {
        return random() % 4 ? number : random() % limit;
    }
    Answer request(auto call) { return with_room(spoil(1024, 600), call); }

    // Every request once, each on what the one before has given.
    int round(const Sample& good, Data blob) {
        const trix_object keyrix = service.get();
        request(
            [&](auto* room) { return IKeyrix_generateKey(keyrix, spoil(cbor(good.key)), room); });
        const Answer imported = request([&](auto* room) {
            return IKeyrix_importKey(keyrix, spoil(cbor(good.key)), spoil(good.format, 5),
                                     spoil(good.bytes), room);
        });
        if (imported.result == kOk) blob = imported.data;
        request([&](auto* room) {
            return IKeyrix_exportKey(keyrix, spoil(blob), spoil(kX509, 5), room);
        });
        request(
            [&](auto* room) { return IKeyrix_getKeyCharacteristics(keyrix, spoil(blob), room); });

        const std::uint32_t purpose = spoil(good.purpose, 5);
        // Spoiled once and then shared by the begin, the updates and the finish.
        const Data parameters = spoil(cbor(good.use));
        std::uint32_t word = 0;
        request([&](auto* room) {
            return purpose < kSign
                       ? IKeyrix_beginCipher(keyrix, purpose, spoil(blob), parameters, room,
                                             &operation)
                       : IKeyrix_begin(keyrix, purpose, spoil(blob), parameters, &operation);
        });
        // Moved into a local so that the operation is let go when the round returns, before the
        // caller measures the heap.
        const trix::Ref open = std::move(operation);
        request([&](auto* room) {
            const Data input = spoil(pattern(9));
            return purpose < kSign
                       ? ICipherOperation_update(open.get(), input, parameters, room, &word)
                       : ICipherOperation_update(open.get(), input, parameters, &word);
        });
        // The ordinary finish below still follows, and so meets an operation that has already been
        // asked to finish.
        if (purpose == kVerify) {
            ICipherOperation_finishVerify(open.get(), {}, parameters, spoil(pattern(64)), &word);
        }
        return request([&](auto* room) {
                   return ICipherOperation_finish(open.get(), spoil(pattern(9)), parameters, room);
               })
            .result;
    }

    // The seed is fixed and the fixture is built anew for each algorithm, so a failing round
    // number can be reproduced.
    std::mt19937 random{25};
};

TEST_P(BadInput, LeavesNothingBehind) {
    const Sample good = sample();
    // Imported rather than generated, because the RSA sample cannot generate a key.
    const Data blob = *import_key(good.key, good.format, good.bytes);
    const char* asked = std::getenv("KEYRIX_ROUNDS");
    const int rounds = asked != nullptr ? std::atoi(asked) : 120;
    int finished = 0;
    for (int i = 0; i < rounds; ++i) {
        finished += round(good, blob) == kOk;
        ASSERT_EQ(tabase_heap_used(), idle_heap) << i;  // an open handle would hold its context
        log.clear();
    }
    // Shows that the damage leaves enough requests whole to reach the end: of 120 rounds at least
    // 16 must finish well.
    EXPECT_GT(finished, rounds / 8);
}
INSTANTIATE_TEST_SUITE_P(Keyrix, BadInput, testing::Values(kAes, kHmac, kEc, kRsa));

}  // namespace
