/*
 * Checks the stored form of a key byte by byte, and the result codes with which a damaged or
 * foreign one is refused. The fixture imports a fixed 16-byte AES key and tries it by beginning an
 * encryption. Two codes tell the stages apart: -33 comes from the MAC or the structure, -30 from
 * decrypting the secret, which is reached only once the MAC holds. A test that wants to get past
 * the MAC must therefore recompute it after its change.
 */
#include "keymaster/blob/blob.h"

#include <filesystem>

#include "keymaster/entry/testing.h"
#include "platform/secure/tabase/testing.h"

namespace {

using namespace testing_keyrix;

// Curve and public exponent mean nothing to AES, but they put known bytes at offsets 164 and 169.
// The key size is not named here: the import takes it from the 16 bytes, which gives the 128 at
// offset 57.
const Pairs kKey = {{kLabelAlgorithm, kAes},
                    {kLabelPurpose, {kEncrypt, kDecrypt}},
                    {kLabelBlockMode, kEcb},
                    {kLabelPadding, kNoPadding},
                    kCallerNonce,
                    {kLabelMacLength, 64},
                    {kLabelDigest, kSha256},
                    {kLabelCurve, kP521},
                    {kLabelPublicExponent, 65537}};
const Pairs kUse = {{kLabelBlockMode, kEcb}, {kLabelPadding, kNoPadding}};

struct Blob : Keyrix {
    Data make(const Pairs& key = kKey) { return *import_key(key, kRaw, pattern(16)); }
    int use(const Data& blob, const Pairs& parameters = kUse) {
        return begin(kEncrypt, blob, parameters).result;
    }

    // As another version of the application could have written it.
    Data rewritten(Data blob, std::size_t offset, const Data& bytes) {
        // The change goes in first, then the MAC field at 363 is cleared, then the HMAC runs over
        // the whole blob with those 32 bytes as zeros. In another order the MAC would not match,
        // and the result would be -33 whatever the change was.
        std::ranges::copy(bytes, blob.begin() + offset);
        const MutableBytes mac = MutableBytes(blob).subspan(363, 32);
        std::ranges::fill(mac, 0);
        Data key(32);
        EXPECT_EQ(getDerivedKey(kBlobMacKey, key), kOk);
        EXPECT_EQ(km_hmac(kSha256, blob, key, mac), kOk);
        return blob;
    }
};

TEST_F(Blob, EveryFieldStandsInItsPlace) {
    const Data blob = make();
    Data expected(427);
    // Numbers are little-endian, and an optional one stands behind a presence byte: 0120 at 52 is
    // a present algorithm 32. The 0x11 = 17 characteristics are two purposes and 15 single values.
    // The last row says that the secret starts at 0x18b = 395 and is 16 bytes long, which makes
    // 411 in all.
    const std::pair<std::size_t, const char*> fields[] = {
        {0, "444b4d4b000000000200000003000000"},
        {24, "11"},  // the number of characteristics
        {28, "0000000001000000"},
        {48, "02"},
        {52, "0120"},
        {57, "0180"},
        {62, "01"},
        {82, "01"},
        {86, "04"},
        {118, "01"},
        {122, "01"},
        {154, "01"},
        {158, "01"},
        {159, "0140"},
        {164, "0103"},
        {169, "01010001"},
        {179, "0100"},
        {239, "01"},
        {252, "0102"},
        {258, "0101"},
        {263, "0101"},
        {310, "0168bf7e6962010000"},  // 1522188337000
        {319, "8b01000010000000"},
    };
    for (const auto& [offset, bytes] : fields)
        std::ranges::copy(hex(bytes), expected.begin() + offset);
    ASSERT_EQ(blob.size(), 411u);
    // Bytes 16 to 23, the key's id, and 327 to 354 are not compared, as the table has no values
    // for them.
    EXPECT_EQ(part(blob, 0, 16), part(expected, 0, 16));
    EXPECT_EQ(part(blob, 24, 303), part(expected, 24, 303));
    EXPECT_EQ(part(blob, 355, 8), Data(8));
    EXPECT_FALSE(contains(blob, pattern(16)));
}

// When this fails, so do all blobs in the field.
TEST_F(Blob, OneOfAnEarlierBuildStillOpens) {
    std::filesystem::create_directory(path("known"));
    put("known/secret", Data(32, 'k'));
    use_store("known");
    const Data blob = hex(
        "444b4d4b000000000200000003000000cabcb53ba59e05c51100000000000000010000000000000000000000"
        "0000000002000000012000000001800000000100000000000000000000000000000000000000010000000400"
        "0000000000000000000000000000000000000000000000000000000000000100000001000000000000000000"
        "0000000000000000000000000000000000000000000001000000010140000000010300000001010001000000"
        "0000000100000000000000000000000000000000000000000000000000000000000000000000000000000000"
        "0000000000000000000000000000000000000001000000000000000000000000010200000000010100000001"
        "0100000000000000000000000000000000000000000000000000000000000000000000000000000000000000"
        "00000168bf7e69620100008b01000010000000c992b45ea315ff7f2552b67d57d11abdb13dfad02617eb1ae8"
        "3bd18900000000000000002987ec23995a13a163de4c34bd4d94fbf7f817485aa6ee0baec833b8c8a173c364"
        "6964ec70c05bf3b7bf91f38b7693a0");
    // ECB takes no nonce, so equal output proves that the stored blob was decrypted to the same
    // key and not merely accepted.
    EXPECT_EQ(run(kEncrypt, blob, kUse, Data(16)), run(kEncrypt, make(), kUse, Data(16)));
}

TEST_F(Blob, AnyChangedByteOrLengthIsRefused) {
    const Data blob = make();
    for (std::size_t i = 0; i < blob.size(); ++i) {
        Data changed = blob;
        changed[i] ^= 0x10;
        EXPECT_EQ(use(changed), -33) << i;
    }
    // Cut before the secret, cut by one byte, and one byte too long.
    for (const Data& cut : {part(blob, 0, 395), part(blob, 0, 410), blob + Data{0}}) {
        EXPECT_EQ(characteristics(cut), -33);
    }
    EXPECT_EQ(use(blob), kOk);
}

TEST_F(Blob, OpensOnlyForItsDeviceItsCallerAndItsApplicationData) {
    const Pair data(kLabelApplicationData, text("mine"));
    const Data blob = make(kKey + data);
    // The MAC key does not depend on application data but the cipher key does, hence -30 and not
    // -33. In the next line the wrong data is as long as the right one, so the content decides and
    // not the length.
    EXPECT_EQ(use(blob), -30);
    EXPECT_EQ(use(blob, kUse + Pair(kLabelApplicationData, text("nine"))), -30);
    caller.uid = 20493;
    EXPECT_EQ(use(blob, kUse + data), -30);
    caller.uid = 0;
    use_store("another");
    // Another store changes the MAC key too, so the blob is already refused at the MAC.
    EXPECT_EQ(use(blob, kUse + data), -33);
    use_store("secure");
    restart();
    EXPECT_EQ(use(blob, kUse + data), kOk);
}

TEST_F(Blob, ThePropertiesAreAPartOfItsKey) {
    const Data blob = make();
    const auto use_with = [&](const char* property, std::uint32_t value) {
        operation = {};
        tabase_set_property(property, value);
        restart();
        return use(blob);
    };
    // Extra rounds run only if there is an application id or application data. No data is given
    // here, so it is the id that brings them in. The count goes back to 0 before the key size
    // changes, which keeps the two effects apart.
    EXPECT_EQ(use_with("enable_throttle_iterations", 2), -30);
    EXPECT_EQ(use_with("enable_throttle_iterations", 0), kOk);
    EXPECT_EQ(use_with("use_128_256", 192), -6);
    // The blob was sealed with a 256-bit key, so a 128-bit one fails at decryption, while 192 was
    // refused before a key was derived. A blob made under the new setting opens under it.
    EXPECT_EQ(use_with("use_128_256", 128), -30);
    EXPECT_EQ(use(make()), kOk);
}

TEST_F(Blob, AGenuineOneMayStillBeUnusable) {
    const Data blob = make();
    // These results come from checks behind the MAC. The count at 24 is ignored on reading, so ff
    // changes nothing. Six purposes exceed the list's room of five. Offset 0x19b is 411, the very
    // end of the blob, and length 0x11 would end at 395 + 17 = 412, one byte past it.
    const struct {
        std::size_t offset;
        const char* bytes;
        int result;
    } cases[] = {
        {24, "ff", kOk},          {0, "45", -62},     {4, "01", -62},   {8, "01", -62},
        {12, "04", -62},          {259, "02", -62},   {264, "02", -62}, {48, "06", -33},
        {53, "02", -4},           {319, "9b01", -21}, {323, "11", -21}, {327, "0000000000", -30},
        {355, "8b01000010", -33},
    };
    for (const auto& [offset, bytes, result] : cases) {
        EXPECT_EQ(use(rewritten(blob, offset, hex(bytes))), result) << offset;
    }
}

}  // namespace
