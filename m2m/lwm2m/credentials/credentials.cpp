#include "m2m/lwm2m/credentials/credentials.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <span>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/factory.h"
#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/credentials/wiped.h"
#include "m2m/m2mb/info/ico.h"
#include "m2m/m2mb/info/identity.h"
#include "m2m/m2mb/result/result.h"
#include "platform/bytes/bytes.h"

using namespace lwm2m;

namespace {

constexpr std::size_t kPskConstantBytes = 3, kSmsConstantBytes = 5, kSha256Bytes = 32;
enum Pair : int { kPskPair = 0, kSmsPair = 1 };

template <std::size_t kSize, typename Byte = std::uint8_t>
using Secret = Wiped<Byte[kSize]>;

template <std::size_t kSize>
bool read_constant(const char* key, Secret<kSize>& out) {
    Secret<2 * kSize + 1, char> text;
    const std::span digits(text.value, 2 * kSize);
    if (factory_secret(key, text.value, sizeof text.value) != std::ssize(digits) ||
        !std::ranges::all_of(digits, [](unsigned char digit) { return std::isxdigit(digit); })) {
        return false;
    }
    for (std::size_t i = 0; i < kSize; ++i) {
        out.value[i] = brant_lwm2m_utils_hex_pair(digits[2 * i], digits[2 * i + 1]);
    }
    return true;
}

bool digest_imei(const IdentityRecord& identity, Pair pair, Secret<kSha256Bytes>& out) {
    std::uint64_t number = 0;
    std::uint16_t pairs[2][2];
    return _m2mb_info_u64ToText(identity.imei, &number) == m2mb::kDone &&
           _m2mb_info_getPairs(identity.imei, pairs) == m2mb::kDone &&
           _m2mb_info_packAndHash(number, pairs[pair][0] ^ pairs[pair][1], out.value) ==
               m2mb::kDone;
}

// MD5 of the block's SHA-256.
char* credential_of(std::span<const std::uint8_t> block, bool as_text) {
    Secret<kSha256Bytes> once;
    Secret<kCredentialBytes> digest;
    if (_m2mb_info_sha256(block.data(), block.size(), once.value) != m2mb::kDone ||
        _m2mb_info_md5(once.value, kSha256Bytes, digest.value) != m2mb::kDone) {
        return nullptr;
    }
    if (!as_text) return reinterpret_cast<char*>(copy_bytes(digest.value, kCredentialBytes));
    auto* text = reinterpret_cast<char*>(copy_bytes(nullptr, kCredentialTextSize - 1));
    for (std::size_t i = 0; text != nullptr && i < kCredentialBytes; ++i) {
        std::snprintf(text + 2 * i, sizeof "00", "%02x", digest.value[i]);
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
    Wiped<FactoryBytes> factory;
    auto& bytes = factory.value.bytes;
    if (ico_item_get(ICO_IDENTIFIER, bytes, sizeof bytes) != ICO_OK) return nullptr;
    return derive(&identity, &factory.value);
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
    Secret<3 + sizeof factory->bytes> block;
    ByteWriter writer(block.value);
    writer.u8(static_cast<std::uint8_t>(value >> 16));
    writer.be16(static_cast<std::uint16_t>(value));
    writer.bytes(factory->bytes);
    return credential_of(block.value, true);
}

char* brant_lwm2m_factory_cred_derive2(const IdentityRecord* identity,
                                       const FactoryBytes* factory) {
    Secret<kSha256Bytes> digest;
    Secret<kPskConstantBytes> constant;
    if (_m2mb_info_bothNotNull(identity, factory) != m2mb::kDone ||
        !digest_imei(*identity, kPskPair, digest) || !read_constant(kPskConstantKey, constant)) {
        return nullptr;
    }
    Secret<kSha256Bytes + kPskConstantBytes + sizeof factory->bytes> block;
    ByteWriter writer(block.value);
    writer.bytes(digest.value);
    writer.bytes(constant.value);
    writer.bytes(factory->bytes);
    return credential_of(block.value, true);
}

char* brant_lwm2m_sms_key_derive(const IdentityRecord* identity, const FactoryBytes* factory,
                                 bool as_text) {
    Secret<kSha256Bytes> digest;
    Secret<kSmsConstantBytes> constant;
    if (_m2mb_info_bothNotNull(identity, factory) != m2mb::kDone ||
        !digest_imei(*identity, kSmsPair, digest) || !read_constant(kSmsConstantKey, constant)) {
        return nullptr;
    }
    Secret<kSmsConstantBytes + kSha256Bytes + sizeof factory->bytes> block;
    ByteWriter writer(block.value);
    writer.bytes(constant.value);
    writer.bytes(digest.value);
    writer.bytes(factory->bytes);
    return credential_of(block.value, as_text);
}
