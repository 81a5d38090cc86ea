#include "m2m/lwm2m/credentials/credentials.h"

#include <mbedtls/platform_util.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <span>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/factory.h"
#include "m2m/lwm2m/base/text.h"
#include "m2m/m2mb/info/ico.h"
#include "m2m/m2mb/info/identity.h"
#include "m2m/m2mb/result/result.h"
#include "platform/bytes/bytes.h"

using namespace lwm2m;

namespace {

constexpr std::size_t kPskConstantBytes = 3, kSmsConstantBytes = 5, kSha256Bytes = 32;
enum Pair : int { kPskPair = 0, kSmsPair = 1 };

// Leaves nothing on the stack.
template <std::size_t kSize, typename Byte = std::uint8_t>
struct Wiped {
    Byte bytes[kSize] = {};
    ~Wiped() { mbedtls_platform_zeroize(bytes, kSize); }
};

template <std::size_t kSize>
bool read_constant(const char* key, Wiped<kSize>& out) {
    Wiped<2 * kSize + 1, char> text;
    const std::span digits(text.bytes, 2 * kSize);
    if (factory_secret(key, text.bytes, sizeof text.bytes) != std::ssize(digits) ||
        !std::ranges::all_of(digits, [](unsigned char digit) { return std::isxdigit(digit); })) {
        return false;
    }
    for (std::size_t i = 0; i < kSize; ++i) {
        out.bytes[i] = brant_lwm2m_utils_hex_pair(digits[2 * i], digits[2 * i + 1]);
    }
    return true;
}

bool digest_imei(const IdentityRecord& identity, Pair pair, Wiped<kSha256Bytes>& out) {
    std::uint64_t number = 0;
    std::uint16_t pairs[2][2];
    return _m2mb_info_u64ToText(identity.imei, &number) == m2mb::kDone &&
           _m2mb_info_getPairs(identity.imei, pairs) == m2mb::kDone &&
           _m2mb_info_packAndHash(number, pairs[pair][0] ^ pairs[pair][1], out.bytes) ==
               m2mb::kDone;
}

// MD5 of the block's SHA-256.
char* credential_of(std::span<const std::uint8_t> block, bool as_text) {
    Wiped<kSha256Bytes> once;
    Wiped<kCredentialBytes> digest;
    if (_m2mb_info_sha256(block.data(), block.size(), once.bytes) != m2mb::kDone ||
        _m2mb_info_md5(once.bytes, kSha256Bytes, digest.bytes) != m2mb::kDone) {
        return nullptr;
    }
    if (!as_text) return reinterpret_cast<char*>(copy_bytes(digest.bytes, kCredentialBytes));
    auto* text = reinterpret_cast<char*>(copy_bytes(nullptr, kCredentialTextSize - 1));
    for (std::size_t i = 0; text != nullptr && i < kCredentialBytes; ++i) {
        std::snprintf(text + 2 * i, sizeof "00", "%02x", digest.bytes[i]);
    }
    return text;
}

// Calls `derive` with this module's factory bytes, and with its IMEI unless `other` has one.
template <typename Derive>
char* for_module(const IdentityRecord* other, Derive derive) {
    IdentityRecord identity{};
    if (other != nullptr) {
        std::copy_n(other->imei, sizeof identity.imei - 1, identity.imei);
    } else if (_m2mb_info_getImeiText(identity.imei) != m2mb::kDone) {
        return nullptr;
    }
    FactoryBytes factory;
    if (ico_item_get(ICO_IDENTIFIER, factory.bytes, sizeof factory.bytes) != ICO_OK) return nullptr;
    return derive(&identity, &factory);
}

}  // namespace

char* brant_lwm2m_factory_identity_get() {
    return for_module(nullptr, brant_lwm2m_factory_cred_derive1);
}

char* brant_lwm2m_factory_key_get() {
    return for_module(nullptr, brant_lwm2m_factory_cred_derive2);
}

char* brant_lwm2m_sms_key_get(const IdentityRecord* identity, bool as_text) {
    return for_module(identity, [&](const IdentityRecord* module, const FactoryBytes* factory) {
        return brant_lwm2m_sms_key_derive(module, factory, as_text);
    });
}

char* brant_lwm2m_factory_cred_derive1(const IdentityRecord* identity,
                                       const FactoryBytes* factory) {
    std::uint32_t value = 0;
    if (_m2mb_info_bothNotNull(identity, factory) != m2mb::kDone ||
        _m2mb_info_u24ToHex6(identity->imei, &value) != m2mb::kDone) {
        return nullptr;
    }
    Wiped<3 + sizeof factory->bytes> block;
    ByteWriter writer(block.bytes);
    writer.u8(static_cast<std::uint8_t>(value >> 16));
    writer.be16(static_cast<std::uint16_t>(value));
    writer.bytes(factory->bytes);
    return credential_of(block.bytes, true);
}

char* brant_lwm2m_factory_cred_derive2(const IdentityRecord* identity,
                                       const FactoryBytes* factory) {
    Wiped<kSha256Bytes> digest;
    Wiped<kPskConstantBytes> constant;
    if (_m2mb_info_bothNotNull(identity, factory) != m2mb::kDone ||
        !digest_imei(*identity, kPskPair, digest) || !read_constant(kPskConstantKey, constant)) {
        return nullptr;
    }
    Wiped<kSha256Bytes + kPskConstantBytes + sizeof factory->bytes> block;
    ByteWriter writer(block.bytes);
    writer.bytes(digest.bytes);
    writer.bytes(constant.bytes);
    writer.bytes(factory->bytes);
    return credential_of(block.bytes, true);
}

char* brant_lwm2m_sms_key_derive(const IdentityRecord* identity, const FactoryBytes* factory,
                                 bool as_text) {
    Wiped<kSha256Bytes> digest;
    Wiped<kSmsConstantBytes> constant;
    if (_m2mb_info_bothNotNull(identity, factory) != m2mb::kDone ||
        !digest_imei(*identity, kSmsPair, digest) || !read_constant(kSmsConstantKey, constant)) {
        return nullptr;
    }
    Wiped<kSmsConstantBytes + kSha256Bytes + sizeof factory->bytes> block;
    ByteWriter writer(block.bytes);
    writer.bytes(constant.bytes);
    writer.bytes(digest.bytes);
    writer.bytes(factory->bytes);
    return credential_of(block.bytes, as_text);
}
