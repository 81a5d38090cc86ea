/*
 * Builds small PKCS#8 keys out of hexadecimal text and checks what pkcs8_parse makes of them,
 * field by field or by the exact error code. The helpers nest: element puts a tag and a length
 * before contents, ec_key and pkcs8 build on it, and hex turns the result into bytes. Two tests
 * drive Reader and Writer directly with encodings at the edge of the rules. The last one mutates
 * keys and asks only that accepted ones stay within their input.
 */
#include "keymaster/der/der.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "keymaster/der/asn1.h"
#include "platform/bytes/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace km;
using namespace km::der;
using Data = std::vector<std::uint8_t>;

Data hex(const std::string& digits) {
    Data data(digits.size() / 2);
    for (std::size_t i = 0; i < data.size(); ++i)
        data[i] = std::stoi(digits.substr(2 * i, 2), 0, 16);
    return data;
}
Data copy(Bytes bytes) { return {bytes.begin(), bytes.end()}; }

// In hexadecimal, with a length of the short form.
std::string element(const std::string& tag, const std::string& contents) {
    // Contents must stay under 128 bytes, since a length byte from 0x80 up would announce the long
    // form. 19 bytes give the digits 13.
    const std::size_t length = contents.size() / 2;
    return tag + "0123456789abcdef"[length >> 4] + "0123456789abcdef"[length & 15] + contents;
}

const std::string kEcAlgorithm = "06072a8648ce3d0201";
const std::string kP256Algorithm = kEcAlgorithm + "06082a8648ce3d030107";

std::string pkcs8(const std::string& algorithm, const std::string& key) {
    return element("30", "020100" + element("30", algorithm) + element("04", element("30", key)));
}
std::string ec_key(const std::string& scalar, const std::string& point) {
    return "020101" + element("04", scalar) + element("a1", element("03", "00" + point));
}

TEST(Der, ReadsAnEcKeyFromPkcs8) {
    const Data der = hex(pkcs8(kP256Algorithm,
                               "020101"
                               "0403000007"
                               "a0020500"
                               "a108030600040a0b0c0d"));
    AsymmetricKey key;
    ASSERT_EQ(pkcs8_parse(der, &key), 0);
    EXPECT_EQ(key.curve_bits, 256u);
    EXPECT_EQ(copy(key.scalar), hex("07"));
    EXPECT_EQ(copy(key.x), hex("0a0b"));
    EXPECT_EQ(copy(key.y), hex("0c0d"));
    // Each proper prefix, the empty one included, must fail, because the outermost length promises
    // more bytes than are left.
    for (std::size_t length = 0; length < der.size(); ++length) {
        EXPECT_EQ(pkcs8_parse(Data(der.begin(), der.begin() + length), &key), -1) << length;
    }
}

TEST(Der, TellsWhatIsWrongWithAKey) {
    // 66 digits are 33 bytes, one more than a number on P-256 may have, and there are no leading
    // zeros to strip.
    const std::string too_long(66, '1');
    const std::pair<std::string, int> cases[] = {
        {pkcs8(kEcAlgorithm + "06052b8104000a", ec_key("07", "040a0b")), -61},
        {pkcs8("06032b6570", "020101"), -4},
        {pkcs8(kP256Algorithm, "020101040107"), -38},
        {pkcs8(kP256Algorithm, ec_key("07", "020a0b")), -38},
        {pkcs8(kP256Algorithm, ec_key("07", "040a0b0c")), -38},
        {pkcs8(kP256Algorithm, ec_key(too_long, "040a0b")), -38},
        {pkcs8(kP256Algorithm, ec_key("07", "04" + too_long + too_long)), -38},
        {pkcs8(kP256Algorithm, "0201010405"), -1},
        {pkcs8("06092a864886f70d0101010500", "020100020101"), -1},
    };
    for (const auto& [der, result] : cases) {
        AsymmetricKey key;
        EXPECT_EQ(pkcs8_parse(hex(der), &key), result) << der;
    }
}

TEST(Der, ReadsLongTagsLongLengthsAndSigns) {
    // The tag number is in base 128: 81 00 is 1 * 128 + 0. The first integer spells its length, 2,
    // in eight bytes, and its contents ff7f are 65407 - 65536 = -129.
    const Data der =
        hex("bf810000"
            "028800000000000000"
            "02ff7f"
            "028900000000000000000105");
    Reader in(der);
    in.close(in.open(context_tag(128)));
    EXPECT_EQ(in.integer(), -129);
    EXPECT_TRUE(in.ok());
    in.integer();  // its length takes nine bytes
    EXPECT_FALSE(in.ok());
}

TEST(Der, WritesNumbersPositiveAndShortest) {
    const Data high = hex("000080"), zero = hex("0000"), bits = hex("a8");
    Writer writer;
    writer.open_sequence();
    writer.add_unsigned_integer(high);
    writer.open_sequence();
    writer.add_unsigned_integer(zero);
    writer.close_sequence();
    writer.add_bit_string({3, bits});
    writer.close_sequence();
    // The first number takes four bytes, the inner sequence five and the bits four: 13, the 0d of
    // the outer header, which adds two more.
    Data out(15);
    std::size_t length = 0;
    EXPECT_EQ(writer.serialise(out, &length), Writer::kNone);
    EXPECT_EQ(out, hex("300d"
                       "02020080"
                       "3003020100"
                       "030203a8"));

    // a8 ends in three zero bits, so three may be declared unused, but the fourth is set.
    writer.add_bit_string({4, bits});
    EXPECT_EQ(writer.serialise({}, &length), Writer::kBadArgument);
}

TEST(Der, MutatedKeysAreRefusedOrLieInsideTheirBytes) {
    using testing_bytes::from_hex;
    std::string rsa = "020100";
    for (int i = 0; i < 8; ++i) rsa += element("02", "00c1c3");
    const std::vector samples = {from_hex(pkcs8(kP256Algorithm, ec_key("0007", "040a0b0c0d"))),
                                 from_hex(pkcs8("06092a864886f70d0101010500", rsa))};
    const auto parse = [](std::string_view input) {
        AsymmetricKey key{};
        if (pkcs8_parse({reinterpret_cast<const std::uint8_t*>(input.data()), input.size()},
                        &key) != 0)
            return;
        // Copying reads each byte, so a view that strayed outside the input would be touched here.
        // The numbers do not overlap and their headers take room too, hence a sum below the size.
        std::size_t size = copy(key.scalar).size() + copy(key.x).size() + copy(key.y).size();
        for (const Bytes number : key.rsa) size += copy(number).size();
        EXPECT_LT(size, input.size());
    };
    testing_mutate::run(samples, parse, 20'000);
}

}  // namespace
