// A blob is the algorithm's number, a nonce, the key under AES-GCM, and the tag over all of it.
#include <mbedtls/gcm.h>

#include "platform/secure/cryptoapp/commands.h"
#include "platform/secure/tabase/tabase.h"

namespace cryptoapp {
namespace {

// Sealing and opening both reach this label through prepare, so they derive the same key.
constexpr std::string_view kLabel = "crypto application: key blobs";
constexpr std::size_t kHeadSize = 4, kNonceSize = 12, kTagSize = 16;
// 4 + 12 + 16 = 32 bytes on top of the key.
constexpr std::size_t kOverhead = kHeadSize + kNonceSize + kTagSize;

using Gcm = Owned<mbedtls_gcm_context, mbedtls_gcm_init, mbedtls_gcm_free>;

bool prepare(Gcm& gcm) {
    DeviceKey key;
    return derive(kLabel, key) &&
           mbedtls_gcm_setkey(&gcm, MBEDTLS_CIPHER_ID_AES, key.data(), key.size() * 8) == 0;
}

// The order of the reservations is the layout of the blob: a 16-byte key gives 4 + 12 + 16 + 16 =
// 48 bytes. The head stays readable but goes in as additional data, so the tag covers it.
bool seal(std::uint32_t algorithm, Bytes key, ByteWriter& out) {
    const Room head = reserve(out, kHeadSize);
    const Room nonce = reserve(out, kNonceSize);
    const Room sealed = reserve(out, key.size());
    const Room tag = reserve(out, kTagSize);
    ByteWriter(head).le32(algorithm);
    Gcm gcm;
    // The rooms may be used only if all of them fitted, hence the check comes first. The nonce is
    // drawn anew for each blob, because GCM must not see one twice under the same key.
    return out.ok() && draw(nullptr, nonce.data(), nonce.size()) == 0 && prepare(gcm) &&
           mbedtls_gcm_crypt_and_tag(&gcm, MBEDTLS_GCM_ENCRYPT, key.size(), nonce.data(),
                                     nonce.size(), head.data(), head.size(), key.data(),
                                     sealed.data(), tag.size(), tag.data()) == 0;
}

}  // namespace

bool derive(std::string_view label, DeviceKey& key) {
    return vault_kdf(nullptr, 0, label.data(), label.size(), nullptr, 0, key.data(), key.size()) ==
           0;
}

Outcome answer_blob(std::uint32_t algorithm, Bytes key, std::uint32_t capacity, Width width,
                    ByteWriter& out) {
    const std::size_t size = key.size() + kOverhead;
    width == Width::k16Bits ? out.le16(size) : out.le32(size);
    // A capacity of 0 asks for the size alone and succeeds without a blob. Any other capacity
    // below the size fails.
    return done_if(capacity == 0 || (capacity >= size && seal(algorithm, key, out)));
}

// Gives the part of the room that holds the key, or an empty span on failure. A blob of 32 bytes
// or fewer has no key in it and is refused, which also keeps the subtraction from wrapping.
Bytes open_blob(std::uint32_t algorithm, Bytes blob, Room room) {
    if (blob.size() <= kOverhead || blob.size() - kOverhead > room.size()) return {};
    ByteReader in(blob);
    const Bytes head = in.bytes(kHeadSize);
    const Bytes nonce = in.bytes(kNonceSize);
    const Bytes sealed = in.bytes(blob.size() - kOverhead);
    const Bytes tag = in.rest();
    Gcm gcm;
    // A key sealed for one algorithm does not open as another's.
    const bool opens = ByteReader(head).le32() == algorithm && prepare(gcm) &&
                       mbedtls_gcm_auth_decrypt(&gcm, sealed.size(), nonce.data(), nonce.size(),
                                                head.data(), head.size(), tag.data(), tag.size(),
                                                sealed.data(), room.data()) == 0;
    return opens ? room.first(sealed.size()) : Room{};
}

}  // namespace cryptoapp
