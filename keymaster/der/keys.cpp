/*
 * Turns a PKCS#8 key into views of its numbers, and the public half of a key into a
 * SubjectPublicKeyInfo. Reading starts with the algorithm, which decides how the key inside the
 * octet string is understood; the functions make a run of reads and then ask ok() once for the
 * lot. Writing makes the bare public key first and then wraps it behind the algorithm's
 * identifier. kNamedCurves serves both directions, with the curve's number as its index.
 */
#include <algorithm>

#include "keymaster/der/asn1.h"
#include "keymaster/der/der.h"
#include "keymaster/services/services.h"

using namespace km;
using namespace km::der;

namespace {

constexpr std::uint8_t kRsaEncryption[] = {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x01, 0x01};
constexpr std::uint8_t kEcPublicKey[] = {0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x02, 0x01};
constexpr std::uint8_t kSecp224r1[] = {0x2B, 0x81, 0x04, 0x00, 0x21};
constexpr std::uint8_t kPrime256v1[] = {0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x03, 0x01, 0x07};
constexpr std::uint8_t kSecp384r1[] = {0x2B, 0x81, 0x04, 0x00, 0x22};
constexpr std::uint8_t kSecp521r1[] = {0x2B, 0x81, 0x04, 0x00, 0x23};

// By `km::Curve`.
constexpr struct {
    Bytes identifier;
    std::uint32_t bits;
} kNamedCurves[] = {{kSecp224r1, 224}, {kPrime256v1, 256}, {kSecp384r1, 384}, {kSecp521r1, 521}};

constexpr std::uint8_t kUncompressed = 0x04;

int read_algorithm(Reader& in, AsymmetricKey& key) {
    const Bytes algorithm = in.contents(kObjectIdentifier);
    // Asked before the comparisons, so that input cut short is kFailed and not an unsupported
    // algorithm.
    if (!in.ok()) return kFailed;
    if (std::ranges::equal(algorithm, kRsaEncryption)) {
        key.algorithm = kRsa;
        in.skip_null();
        return kOk;
    }
    if (!std::ranges::equal(algorithm, kEcPublicKey)) return kUnsupportedAlgorithm;
    key.algorithm = kEc;
    const Bytes name = in.contents(kObjectIdentifier);
    // key.curve is itself the counter, so a match leaves the result in place: P-384 stops at 2.
    // After a miss it is 4 and curve_bits is that of the last row, so neither means anything once
    // an error is returned.
    for (key.curve = 0; key.curve < std::size(kNamedCurves); ++key.curve) {
        key.curve_bits = kNamedCurves[key.curve].bits;
        if (std::ranges::equal(name, kNamedCurves[key.curve].identifier)) return kOk;
    }
    return in.ok() ? kUnsupportedCurve : kFailed;
}

int read_rsa_key(Reader& in, AsymmetricKey& key) {
    in.integer();  // the version
    for (Bytes& number : key.rsa) number = without_leading_zeros(in.unsigned_integer());
    return in.ok() ? kOk : kFailed;
}

int read_ec_key(Reader& in, AsymmetricKey& key) {
    in.integer();  // the version
    key.scalar = without_leading_zeros(in.contents(kOctetString));
    if (in.next_is(context_tag(0))) in.contents(context_tag(0));  // the curve once more
    Bytes point;
    // A key without this part gets no error here. The point stays empty, and the size check below
    // refuses it with kInvalidArgument.
    if (in.next_is(context_tag(1))) {
        Reader public_key = in.open(context_tag(1));
        point = public_key.bit_string().bytes;
        in.close(public_key);
    }
    if (!in.ok()) return kFailed;

    // A form byte and two equal halves make an odd size of at least 3. For 04 0a 0b 0c 0d, size /
    // 2 is 2, so x is 0a 0b and y is 0c 0d.
    if (point.size() <= 2 || point.size() % 2 == 0 || point.front() != kUncompressed) {
        return kInvalidArgument;
    }
    key.x = point.subspan(1, point.size() / 2);
    key.y = point.last(point.size() / 2);
    // Rounded up: 521 bits need 66 bytes. y is as long as x and needs no test of its own.
    // ecc_import relies on this limit when it copies the numbers into fields of a fixed width.
    const std::size_t longest = (key.curve_bits + 7) / 8;
    return key.x.size() <= longest && key.scalar.size() <= longest ? kOk : kInvalidArgument;
}

int serialise(const Writer& writer, Buffer& der) {
    std::size_t length = 0;
    // The first pass has nowhere to write and only measures; the second fills a buffer of exactly
    // that length.
    if (const int error = writer.serialise({}, &length)) return error;
    if (const int error = der.allocate(length)) return error;
    return writer.serialise(der.bytes(), &length);
}

int write_public_key(const AsymmetricKey& key, Buffer& bytes) {
    if (key.algorithm == kRsa) {
        Writer writer;
        writer.open_sequence();
        writer.add_unsigned_integer(key.rsa[0]);
        writer.add_unsigned_integer(key.rsa[1]);
        writer.close_sequence();
        return serialise(writer, bytes);
    }
    // This also guards the caller, which afterwards indexes kNamedCurves with the same number.
    if (key.curve >= std::size(kNamedCurves)) return kUnsupportedCurve;
    if (const int error = bytes.allocate(1 + key.x.size() + key.y.size())) return error;
    ByteWriter point(bytes.bytes());
    point.u8(kUncompressed);
    point.bytes(key.x);
    point.bytes(key.y);
    return kOk;
}

}  // namespace

int pkcs8_parse(Bytes der, AsymmetricKey* key) {
    *key = {};
    Reader info = Reader(der).open(kSequence);
    info.integer();  // the version
    Reader algorithm = info.open(kSequence);
    if (const int error = read_algorithm(algorithm, *key)) return KM_FAILURE(error);
    info.close(algorithm);
    // The octet string holds a DER sequence of its own. What follows it in info is not read, so
    // PKCS#8 attributes may stand there.
    Reader private_key = info.open(kOctetString).open(kSequence);
    if (!private_key.ok()) return KM_FAILURE(kFailed);
    return key->algorithm == kRsa ? read_rsa_key(private_key, *key)
                                  : read_ec_key(private_key, *key);
}

int X509SubKeyInfo_write_noCert(const AsymmetricKey& key, Buffer& der) {
    Buffer public_key;
    if (const int error = write_public_key(key, public_key)) return KM_FAILURE(error);

    Writer writer;
    writer.open_sequence();
    writer.open_sequence();
    if (key.algorithm == kRsa) {
        writer.add(kObjectIdentifier, kRsaEncryption);
        writer.add(kNull);
    } else {
        writer.add(kObjectIdentifier, kEcPublicKey);
        writer.add(kObjectIdentifier, kNamedCurves[key.curve].identifier);
    }
    writer.close_sequence();
    // The key is whole bytes, so no bits are unused. An EC point goes in bare, an RSA key as the
    // sequence made above.
    writer.add_bit_string({0, public_key.bytes()});
    writer.close_sequence();
    if (const int error = serialise(writer, der)) return KM_FAILURE(error);
    return kOk;
}
