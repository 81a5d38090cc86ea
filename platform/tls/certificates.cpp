/*
 * Reads certificates and private keys with Mbed TLS, and packs a matching pair into one block of
 * DER. A list goes through `parse_list` into the library's chain, which is then either described
 * in plain structures or written out. The conversion checks the key first, then the chain, then
 * that the two belong together, and turns the library's errors into its own codes. Copies of key
 * bytes live in buffers that are wiped when freed.
 */
#include "platform/tls/certificates.h"

#include <mbedtls/oid.h>
#include <mbedtls/pem.h>
#include <mbedtls/pkcs5.h>
#include <mbedtls/platform_util.h>

#include <algorithm>
#include <cstring>

#include "platform/bytes/bytes.h"
#include "platform/tls/library.h"

namespace tls {
namespace {

constexpr std::uint8_t kSequence = MBEDTLS_ASN1_CONSTRUCTED | MBEDTLS_ASN1_SEQUENCE;
constexpr int kAddressName = 7;  // among the alternative names
constexpr std::size_t kShortestModulusBits = 1024;
constexpr std::size_t kLongestModulusBits = 4096;
// A key that needs more room than this is reported as unsupported.
constexpr std::size_t kLongestKeyBytes = 4096;  // in DER

std::string_view as_text(Bytes bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The sequence at the start of the bytes; empty when there is none, or only a part of one.
Bytes first_sequence(Bytes bytes) {
    // The library wants a pointer it may move; it does not write through it. Afterwards it stands
    // behind the tag and length, so 30 03 02 01 05 has a header of 2 and a content of 3, and the
    // result is 5 bytes.
    auto* at = const_cast<std::uint8_t*>(bytes.data());
    std::size_t length;
    if (mbedtls_asn1_get_tag(&at, at + bytes.size(), &length, kSequence) != 0) return {};
    return bytes.first(at - bytes.data() + length);
}

bool is_pem(Bytes bytes) {
    const std::string_view text = as_text(bytes);
    // Only the text before the first zero counts, as the library reads PEM as a C string.
    return text.substr(0, text.find('\0')).find("-----BEGIN ") != text.npos;
}

// The library knows PEM by the zero at its end.
Buffer for_library(Bytes bytes) {
    Buffer copy(bytes.begin(), bytes.end());
    if (is_pem(bytes)) copy.push_back(0);
    return copy;
}

std::optional<std::string> name_of(const mbedtls_x509_buf& value) {
    const std::string_view name = as_text({value.p, value.len});
    // A zero inside would make a C string end early, and the name pass for a shorter one.
    if (name.empty() || name.find('\0') != name.npos) return std::nullopt;
    return std::string(name);
}

Time time_of(const mbedtls_x509_time& time) {
    return {time.year, time.mon, time.day, time.hour, time.min, time.sec};
}

Certificate describe_one(const mbedtls_x509_crt& parsed) {
    Certificate out{};
    // Of several common names the last one counts, even when it is unusable and leaves none.
    for (const mbedtls_x509_name* part = &parsed.subject; part != nullptr; part = part->next) {
        if (MBEDTLS_OID_CMP(MBEDTLS_OID_AT_CN, &part->oid) == 0)
            out.common_name = name_of(part->val);
    }
    // The first entry is part of the structure itself, so it is there, and empty, even without
    // alternative names. Its length of 0 then keeps it out of every list.
    for (const auto* entry = &parsed.subject_alt_names; entry != nullptr; entry = entry->next) {
        const mbedtls_x509_buf& value = entry->buf;
        const auto name = name_of(value);
        // Drops the class bits of the tag: 0x82 becomes 2, a DNS name, and 0x87 becomes 7, an
        // address.
        const int kind = value.tag & MBEDTLS_ASN1_TAG_VALUE_MASK;
        // Taken from the value and not from `name`, which is missing when a byte is zero, as in
        // 10.0.2.2.
        if (kind == kAddressName && value.len != 0)
            out.addresses.emplace_back(value.p, value.p + value.len);
        if (name && kind == MBEDTLS_X509_SAN_DNS_NAME) out.dns_names.push_back(*name);
        if (name && kind == MBEDTLS_X509_SAN_UNIFORM_RESOURCE_IDENTIFIER) out.uris.push_back(*name);
    }
    out.not_before = time_of(parsed.valid_from);
    out.not_after = time_of(parsed.valid_to);
    out.serial.assign(parsed.serial.p, parsed.serial.p + parsed.serial.len);
    out.der.assign(parsed.raw.p, parsed.raw.p + parsed.raw.len);
    return out;
}

// The library adds a low-level code to the high-level one.
int high_level(int error) { return -(-error & 0xFF80); }

// Compares the high-level part alone: -0x21E0 is an invalid format, -0x2180, with "out of data",
// -0x60, added, and it counts as -0x2180.
Conversion certificate_fault(int error) {
    switch (high_level(error)) {
        case MBEDTLS_ERR_X509_ALLOC_FAILED:
        case MBEDTLS_ERR_PEM_ALLOC_FAILED:
            return kConversionNoMemory;
        case MBEDTLS_ERR_X509_FEATURE_UNAVAILABLE:
        case MBEDTLS_ERR_X509_UNKNOWN_VERSION:
        case MBEDTLS_ERR_X509_UNKNOWN_SIG_ALG:
        case MBEDTLS_ERR_PK_UNKNOWN_PK_ALG:
        case MBEDTLS_ERR_PK_UNKNOWN_NAMED_CURVE:
            return kCertificateUnsupported;
        default:
            return kCertificateUnrecognized;
    }
}

Conversion key_fault(int error, Bytes key) {
    constexpr std::pair<int, Conversion> kFaults[] = {
        {MBEDTLS_ERR_PK_ALLOC_FAILED, kConversionNoMemory},
        {MBEDTLS_ERR_PEM_ALLOC_FAILED, kConversionNoMemory},
        {MBEDTLS_ERR_PEM_INVALID_ENC_IV, kKeyWrongIv},
        {MBEDTLS_ERR_ECP_INVALID_KEY, kKeyWrongLength},
        {MBEDTLS_ERR_PK_PASSWORD_REQUIRED, kPassPhraseRequired},
        {MBEDTLS_ERR_PK_UNKNOWN_PK_ALG, kKeyUnsupported},
        {MBEDTLS_ERR_PK_UNKNOWN_NAMED_CURVE, kKeyUnsupported},
        {MBEDTLS_ERR_PEM_UNKNOWN_ENC_ALG, kEncryptionUnsupported},
        {MBEDTLS_ERR_PKCS5_FEATURE_UNAVAILABLE, kEncryptionUnsupported},
        {MBEDTLS_ERR_PK_FEATURE_UNAVAILABLE, kEncryptionUnsupported},
        {MBEDTLS_ERR_PK_KEY_INVALID_VERSION, kKeyVersionUnsupported},
    };
    for (const auto& [code, fault] : kFaults) {
        if (code == high_level(error)) return fault;
    }
    // No listed code fits, so the form decides: a PEM with the marker of a private key, or DER
    // that starts with a whole sequence, is a damaged key or one with a wrong pass phrase.
    // Anything else is no key.
    const bool is_a_key = is_pem(key) ? as_text(key).find("PRIVATE KEY-") != std::string::npos
                                      : !first_sequence(key).empty();
    return is_a_key ? kKeyUnreadable : kKeyUnrecognized;
}

Conversion parse_key(Bytes given, const char* pass_phrase, Key& key) {
    const Buffer bytes = for_library(given);
    const std::size_t phrase_length = pass_phrase != nullptr ? std::strlen(pass_phrase) : 0;
    const int error =
        mbedtls_pk_parse_key(&key, bytes.data(), bytes.size(),
                             reinterpret_cast<const std::uint8_t*>(pass_phrase), phrase_length);
    if (error != 0) {
        // Tried only after the private form has failed, so that a public key gets an answer of its
        // own.
        Key public_key;
        const bool is_public =
            mbedtls_pk_parse_public_key(&public_key, bytes.data(), bytes.size()) == 0;
        return is_public ? kKeyIsPublic : key_fault(error, given);
    }
    if (mbedtls_pk_get_type(&key) == MBEDTLS_PK_ECKEY) return kConverted;
    if (mbedtls_pk_get_type(&key) != MBEDTLS_PK_RSA) return kKeyUnsupported;
    // Only RSA keys are judged by size; 1024 and 4096 bits are both still accepted.
    const std::size_t bits = mbedtls_pk_get_bitlen(&key);
    return bits < kShortestModulusBits || bits > kLongestModulusBits ? kModulusUnsupported
                                                                     : kConverted;
}

}  // namespace

void wipe(void* data, std::size_t size) { mbedtls_platform_zeroize(data, size); }

// Returns 0 or a negative error. After an error the chain may still hold the certificates that
// could be read, so callers must look at the result first.
int parse_list(Bytes list, mbedtls_x509_crt& chain) {
    if (is_pem(list)) {
        const Buffer text = for_library(list);
        const int result = mbedtls_x509_crt_parse(&chain, text.data(), text.size());
        // A positive result is the number of certificates that the library could not read.
        if (result != 0) return result > 0 ? MBEDTLS_ERR_X509_INVALID_FORMAT : result;
        // Without a word, the library skips one whose end is missing.
        const std::string_view given = as_text(list);
        const std::size_t last_end = given.rfind("-----END CERTIFICATE-----");
        // A beginning after the last end has no end of its own. The library would have returned 0
        // for the whole ones before it.
        const bool is_cut_short = given.find("-----BEGIN CERTIFICATE-----", last_end) != given.npos;
        return is_cut_short ? MBEDTLS_ERR_X509_INVALID_FORMAT : 0;
    }
    // Goes on after an unreadable certificate, and the last error is the one returned. An empty
    // list is a fault, since the body runs at least once. A zero after a certificate ends the
    // list, so padding does no harm.
    int fault = 0;
    do {
        const Bytes one = first_sequence(list);
        if (one.empty()) return MBEDTLS_ERR_X509_INVALID_FORMAT;
        if (const int error = mbedtls_x509_crt_parse_der(&chain, one.data(), one.size())) {
            fault = error;
        }
        list = list.subspan(one.size());
    } while (!list.empty() && list.front() != 0);
    return fault;
}

std::vector<Certificate> describe(const mbedtls_x509_crt* chain) {
    std::vector<Certificate> all;
    // A chain into which nothing was read still has its first element, but without bytes.
    for (; chain != nullptr && chain->raw.p != nullptr; chain = chain->next) {
        all.push_back(describe_one(*chain));
    }
    return all;
}

std::vector<Certificate> read_certificates(Bytes list) {
    Chain chain;
    return describe(parse_list(list, chain) == 0 ? &chain : nullptr);
}

Conversion convert_certificate(Bytes given_chain, Bytes given_key, const char* pass_phrase,
                               Buffer& out) {
    Key key;
    // Being a public key also counts as a fault here, as its code is 1. `out` stays untouched
    // until every check has passed.
    if (const Conversion fault = parse_key(given_key, pass_phrase, key)) return fault;
    Chain chain;
    if (const int error = parse_list(given_chain, chain)) return certificate_fault(error);
    // The key must belong to the first certificate of the chain; the others are not compared.
    if (mbedtls_pk_check_pair(&chain.pk, &key) != 0) return kKeyNotRelated;

    Buffer room(kLongestKeyBytes);  // the library writes at its end
    const int key_length = mbedtls_pk_write_key_der(&key, room.data(), room.size());
    if (key_length <= 0) return kKeyUnsupported;
    std::uint32_t chain_length = 0;
    for (const mbedtls_x509_crt* one = &chain; one != nullptr; one = one->next) {
        chain_length += one->raw.len;
    }

    // For a chain of 900 bytes and a key of 1200 this is 8 + 900 + 1200 = 2108.
    out.resize(2 * sizeof(std::uint32_t) + chain_length + key_length);
    ByteWriter writer(out);
    writer.be32(chain_length);
    writer.be32(key_length);
    for (const mbedtls_x509_crt* one = &chain; one != nullptr; one = one->next) {
        writer.bytes(one->raw.p, one->raw.len);
    }
    writer.bytes(Bytes(room).last(key_length));
    return kConverted;
}

}  // namespace tls
