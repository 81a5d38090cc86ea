// AES, DES and triple-DES.
#include <mbedtls/aes.h>
#include <mbedtls/des.h>

#include <algorithm>

#include "platform/secure/cryptoapp/contexts.h"

namespace cryptoapp {
namespace {

enum Mode : std::uint32_t { kEncrypt = 0, kDecrypt = 1 };

// Works in place and leaves in the vector what the next call needs to continue the chain.
// Decryption needs its own key schedule.
bool chain_aes(Bytes key, bool encrypts, Cipher::Vector& vector, Room data) {
    Owned<mbedtls_aes_context, mbedtls_aes_init, mbedtls_aes_free> aes;
    const auto set_key = encrypts ? mbedtls_aes_setkey_enc : mbedtls_aes_setkey_dec;
    return set_key(&aes, key.data(), key.size() * 8) == 0 &&
           mbedtls_aes_crypt_cbc(&aes, encrypts ? MBEDTLS_AES_ENCRYPT : MBEDTLS_AES_DECRYPT,
                                 data.size(), vector.data(), data.data(), data.data()) == 0;
}

// The key's length picks the cipher: 8 bytes for DES, 16 for triple-DES with two keys, and 24 for
// three, the one length left after takes_key_of.
bool chain_des(Bytes key, bool encrypts, Cipher::Vector& vector, Room data) {
    const int mode = encrypts ? MBEDTLS_DES_ENCRYPT : MBEDTLS_DES_DECRYPT;
    if (key.size() == MBEDTLS_DES_KEY_SIZE) {
        Owned<mbedtls_des_context, mbedtls_des_init, mbedtls_des_free> des;
        const auto set_key = encrypts ? mbedtls_des_setkey_enc : mbedtls_des_setkey_dec;
        return set_key(&des, key.data()) == 0 &&
               mbedtls_des_crypt_cbc(&des, mode, data.size(), vector.data(), data.data(),
                                     data.data()) == 0;
    }
    Owned<mbedtls_des3_context, mbedtls_des3_init, mbedtls_des3_free> des;
    const auto set_two = encrypts ? mbedtls_des3_set2key_enc : mbedtls_des3_set2key_dec;
    const auto set_three = encrypts ? mbedtls_des3_set3key_enc : mbedtls_des3_set3key_dec;
    return (key.size() == 2 * MBEDTLS_DES_KEY_SIZE ? set_two : set_three)(&des, key.data()) == 0 &&
           mbedtls_des3_crypt_cbc(&des, mode, data.size(), vector.data(), data.data(),
                                  data.data()) == 0;
}

}  // namespace

Outcome Cipher::generate(ByteReader& in, ByteWriter&) {
    const std::uint32_t bits = in.le32();
    // DES sizes may be given with or without parity bits: 56 and 64 both mean 8 bytes, 112 and 128
    // mean 16, 168 and 192 mean 24. Zero bits come out as 0 bytes, which takes_key_of refuses.
    const std::uint32_t per_byte = algorithm_ == kDes && bits % 56 == 0 ? 7 : 8;
    if (bits % per_byte != 0 || !takes_key_of(bits / per_byte)) return Outcome::kFailed;
    Secret<32> key;
    // Draws the full 32 bytes and keeps as many as the key needs.
    return done_if(draw(nullptr, key.data(), key.size()) == 0 &&
                   take_key(Bytes(key).first(bits / per_byte)));
}

Outcome Cipher::import_key(ByteReader& in, ByteWriter&) {
    return done_if(take_key(in.bytes(in.le32())));
}

Outcome Cipher::export_blob(ByteReader& in, ByteWriter& out) {
    const std::uint32_t capacity = in.le32();
    // A size of 0 means that no key has been set.
    if (key_size_ == 0) return Outcome::kFailed;
    return answer_blob(algorithm_, Bytes(key_).first(key_size_), capacity, Width::k32Bits, out);
}

Outcome Cipher::cbc(ByteReader& in, ByteWriter& out) { return run(false, in, out); }
Outcome Cipher::ecb(ByteReader& in, ByteWriter& out) { return run(true, in, out); }

// The length is checked before anything changes, so a refused key leaves the old one in place. The
// fill removes the tail of a longer predecessor, such as the last 16 bytes when 32 are followed by
// 16.
bool Cipher::take_key(Bytes key) {
    if (!takes_key_of(key.size())) return false;
    key_.fill(0);
    std::ranges::copy(key, key_.begin());
    key_size_ = key.size();
    return true;
}

// A blob that does not open yields an empty span, and take_key refuses its length of 0.
bool Cipher::take_blob(Bytes blob) {
    Secret<32> room;
    return take_key(open_blob(algorithm_, blob, room));
}

// Data must be whole blocks and the output just as long. Empty input succeeds and leaves the
// vector as it was.
bool Cipher::chain(bool encrypts, Vector& vector, Bytes input, Room output) const {
    if (key_size_ == 0 || input.size() % block_size() != 0 || output.size() != input.size()) {
        return false;
    }
    if (input.empty()) return true;
    // The ciphers work in place, so the input moves to the output first; memmove allows the two to
    // overlap.
    std::memmove(output.data(), input.data(), input.size());
    const Bytes key = Bytes(key_).first(key_size_);
    return (algorithm_ == kAes ? chain_aes : chain_des)(key, encrypts, vector, output);
}

// 16 and 24 bytes suit both algorithms; 32 is for AES and 8 for DES.
bool Cipher::takes_key_of(std::size_t bytes) const {
    return bytes == 16 || bytes == 24 || bytes == (algorithm_ == kAes ? 32 : 8);
}

// ECB of one block is CBC with a vector of zeros.
Outcome Cipher::run(bool is_ecb, ByteReader& in, ByteWriter& out) const {
    const std::uint32_t mode = in.le32();
    const std::uint32_t length = in.le32();
    const bool has_vector = in.le32() != 0;
    // The vector is read even when it will not be used, because its bytes are in the command
    // either way and the input follows them.
    Vector vector{};
    in.copy(vector.data(), vector.size());
    const Bytes input = in.bytes(length);
    if (!in.ok() || mode > kDecrypt || (is_ecb && length != block_size())) return Outcome::kFailed;

    if (is_ecb || !has_vector) vector = {};
    // The answer holds the next vector first, then the data. The vector is copied in after chain
    // has updated it, so a caller can send it back with the next piece.
    const Room next = reserve(out, vector.size());
    const Room output = reserve(out, length);
    if (!out.ok() || !chain(mode == kEncrypt, vector, input, output)) return Outcome::kFailed;
    std::ranges::copy(vector, next.begin());
    return Outcome::kDone;
}

}  // namespace cryptoapp
