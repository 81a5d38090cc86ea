/*
 * Carries out the RSA commands on a context that holds one key, its padding and its hash. A
 * command method reads its fields from `in` in a fixed order and writes its payload to `out`. Keys
 * that are generated, imported or opened from a blob all end in `take`, which replaces the held
 * key, and the operations go through `prepare`, which refuses when there is no key. `encipher`,
 * `decipher` and `take_blob` also serve the tagged command in storage.cpp.
 */
#include <algorithm>
#include <climits>

#include "platform/secure/cryptoapp/contexts.h"

namespace cryptoapp {
namespace {

// mbed TLS has no such mode, so the operations test for it and call `raw`, and `prepare` keeps it
// from `mbedtls_rsa_set_padding`.
constexpr std::uint32_t kNoPadding = 4;

// What a blob seals: n, p, q, d and e, each behind its 16-bit length.
using KeyText = Secret<5 * (2 + Rsa::kLargest)>;

bool is_padding(std::uint32_t padding) {
    return padding == MBEDTLS_RSA_PKCS_V15 || padding == MBEDTLS_RSA_PKCS_V21 ||
           padding == kNoPadding;
}

// The number is written big-endian without leading zeros. Zero has size 0 and writes nothing, as d
// does for a public key in `export_blob`; `out.ok()` is asked first so that a failed reservation
// is not taken for that.
bool write_number(const mbedtls_mpi& number, ByteWriter& out) {
    const Room room = reserve(out, mbedtls_mpi_size(&number));
    return out.ok() &&
           (room.empty() || mbedtls_mpi_write_binary(&number, room.data(), room.size()) == 0);
}

// With a type, mbed TLS reads a whole digest whatever the length says.
bool is_hash(std::uint32_t type, Bytes hash) {
    return !hash.empty() &&
           (type == MBEDTLS_MD_NONE || hash.size() == mbedtls_md_get_size(digest_of_type(type)));
}

}  // namespace

Outcome Rsa::init(ByteReader& in) {
    padding_ = in.le32();
    const std::uint32_t hash = in.le32();
    if (!in.ok() || !is_padding(padding_)) return Outcome::kFailed;
    if (hash != MBEDTLS_MD_NONE) hash_ = mbedtls_md_get_type(digest_of_type(hash));
    return done_if(hash_ != MBEDTLS_MD_NONE);
}

Outcome Rsa::generate(ByteReader& in, ByteWriter&) {
    const std::uint32_t size = in.le32();
    const std::uint32_t exponent = in.le32();
    // For an even exponent the search would never end.
    if (size > kLargest || exponent % 2 == 0 || exponent > INT_MAX) return Outcome::kFailed;
    // The size counts bytes: 256 gives a 2048-bit key. Generating into a local key keeps the held
    // one until there is something to replace it with.
    Key key;
    return done_if(mbedtls_rsa_gen_key(&key, draw, nullptr, size * 8, exponent) == 0 && take(key));
}

Outcome Rsa::encrypt(ByteReader& in, ByteWriter& out) {
    const std::uint32_t mode = in.le32();
    const Bytes input = in.bytes(in.le32());
    return done_if(in.ok() && encipher(mode, input, out));
}

Outcome Rsa::decrypt(ByteReader& in, ByteWriter& out) {
    const std::uint32_t mode = in.le32();
    const std::uint32_t capacity = in.le32();
    // The text's length stands before it in the answer and is known only once the padding is off,
    // so the text is gathered here first.
    Secret<kLargest> room;
    ByteWriter text(room);
    if (!decipher(mode, in.rest(), text) || text.size() > capacity) return Outcome::kFailed;
    out.le32(text.size());
    out.bytes(text.written());
    return Outcome::kDone;
}

Outcome Rsa::sign(ByteReader& in, ByteWriter& out) {
    const std::uint32_t mode = in.le32();
    const std::uint32_t type = in.le32();
    const Bytes hash = in.bytes(in.le32());
    const Room signature = reserve(out, key_.len);
    if (!out.ok() || !prepare(mode)) return Outcome::kFailed;
    if (padding_ == kNoPadding) return done_if(raw(mode, hash, signature));
    return done_if(is_hash(type, hash) &&
                   mbedtls_rsa_pkcs1_sign(&key_, draw, nullptr, mode, mbedtls_md_type_t(type),
                                          hash.size(), hash.data(), signature.data()) == 0);
}

Outcome Rsa::verify(ByteReader& in, ByteWriter&) {
    const std::uint32_t given_type = in.le32();
    const std::uint32_t hash_length = in.le32();
    const std::uint32_t prefix_length = in.le32();
    // Each length is bounded before the two are added below, so the 32-bit sum cannot wrap.
    if (hash_length == 0 || std::max(hash_length, prefix_length) > kLargest) {
        return Outcome::kFailed;
    }
    const Bytes hash = in.bytes(prefix_length + hash_length);
    const Bytes signature = in.rest();
    if (!prepare(MBEDTLS_RSA_PUBLIC) || signature.size() != key_.len) return Outcome::kFailed;

    if (padding_ == kNoPadding) {
        Secret<kLargest> text;
        return done_if(hash.size() == key_.len && raw(MBEDTLS_RSA_PUBLIC, signature, text) &&
                       mbedtls_ct_memcmp(text.data(), hash.data(), hash.size()) == 0);
    }
    // A prefix means the caller has encoded the hash itself: with SHA-256 and PKCS #1 v1.5, 19
    // bytes of prefix and 32 of hash are checked as 51 bytes of type 0, and mbed TLS adds no
    // encoding of its own.
    const std::uint32_t type = prefix_length != 0 ? 0 : given_type;
    return done_if(is_hash(type, hash) &&
                   mbedtls_rsa_pkcs1_verify(&key_, nullptr, nullptr, MBEDTLS_RSA_PUBLIC,
                                            mbedtls_md_type_t(type), hash.size(), hash.data(),
                                            signature.data()) == 0);
}

Outcome Rsa::import_key(ByteReader& in, ByteWriter&) {
    const std::uint32_t padding = in.le32();
    std::uint32_t lengths[5];
    Bytes parts[5];
    for (std::uint32_t& length : lengths) length = in.le32();
    std::ranges::transform(lengths, parts, [&](std::uint32_t length) { return in.bytes(length); });
    const auto [n, p, q, d, e] = parts;
    const bool is_private = !p.empty() || !d.empty();
    if (!in.ok() || !is_padding(padding) || !is_private || !take(n, p, q, d, e)) {
        return Outcome::kFailed;
    }
    // Set only after the key was taken, so a refused import leaves the padding as it was.
    padding_ = padding;
    return Outcome::kDone;
}

Outcome Rsa::import_public(ByteReader& in, ByteWriter&) {
    const std::uint32_t n_length = in.le32();
    const std::uint32_t e_length = in.le32();
    const Bytes n = in.bytes(n_length);
    const Bytes e = in.bytes(e_length);
    return done_if(in.ok() && take(n, {}, {}, {}, e));
}

Outcome Rsa::export_public(ByteReader& in, ByteWriter& out) {
    const std::uint32_t n_capacity = in.le32();
    const std::uint32_t e_capacity = in.le32();
    if (key_.len == 0) return Outcome::kFailed;
    const std::size_t e_size = mbedtls_mpi_size(&key_.E);
    out.le32(key_.len);
    out.le32(e_size);
    if (n_capacity == 0 || e_capacity == 0) return Outcome::kDone;
    return done_if(n_capacity >= key_.len && e_capacity >= e_size && write_number(key_.N, out) &&
                   write_number(key_.E, out));
}

Outcome Rsa::export_blob(ByteReader& in, ByteWriter& out) {
    const std::uint32_t capacity = in.le32();
    if (key_.len == 0) return Outcome::kFailed;
    KeyText room;
    ByteWriter text(room);
    // The order must match `take_blob`. A number the key lacks gets length 0, which `take` reads
    // as not given.
    for (const mbedtls_mpi* number : {&key_.N, &key_.P, &key_.Q, &key_.D, &key_.E}) {
        text.le16(mbedtls_mpi_size(number));
        if (!write_number(*number, text)) return Outcome::kFailed;
    }
    return answer_blob(kRsa, text.written(), capacity, Width::k32Bits, out);
}

bool Rsa::take_blob(Bytes blob) {
    KeyText room;
    ByteReader text(open_blob(kRsa, blob, room));
    Bytes parts[5];
    for (Bytes& part : parts) part = text.bytes(text.le16());
    const auto [n, p, q, d, e] = parts;
    return text.ok() && take(n, p, q, d, e);
}

bool Rsa::encipher(std::uint32_t mode, Bytes input, ByteWriter& out) {
    const Room output = reserve(out, key_.len);
    if (!out.ok() || !prepare(mode)) return false;
    if (padding_ == kNoPadding) return raw(mode, input, output);
    return mbedtls_rsa_pkcs1_encrypt(&key_, draw, nullptr, mode, input.size(), input.data(),
                                     output.data()) == 0;
}

bool Rsa::decipher(std::uint32_t mode, Bytes input, ByteWriter& out) {
    // mbed TLS is not told the input's length and reads `key_.len` bytes, so the length is
    // compared here.
    if (!prepare(mode) || input.size() != key_.len) return false;
    Secret<kLargest> text;
    // `raw` leaves this length alone, as its output is a full block; the decryption with padding
    // overwrites it with the text's.
    std::size_t length = key_.len;
    const bool is_done = padding_ == kNoPadding
                             ? raw(mode, input, text)
                             : mbedtls_rsa_pkcs1_decrypt(&key_, draw, nullptr, mode, &length,
                                                         input.data(), text.data(), kLargest) == 0;
    if (is_done) out.bytes(text.data(), length);
    return is_done && out.ok();
}

bool Rsa::take(const Key& key) {
    key_.reset();
    if (mbedtls_rsa_copy(&key_, &key) == 0) return true;
    key_.reset();
    return false;
}

// The firmware takes the modulus's length for the key's size, so it must be just that.
bool Rsa::take(Bytes n, Bytes p, Bytes q, Bytes d, Bytes e) {
    // One byte more than the modulus leaves room for a leading zero in the other numbers.
    if (n.size() > kLargest || std::max({p.size(), q.size(), d.size(), e.size()}) > n.size() + 1) {
        return false;
    }
    // mbed TLS skips a number given as null, and `mbedtls_rsa_complete` then works out the missing
    // ones where it can.
    const auto given = [](Bytes number) { return number.empty() ? nullptr : number.data(); };
    const bool is_public = p.empty() && q.empty() && d.empty();
    Key key;
    // A modulus of 256 bytes whose first is zero gives a `key.len` of 255 and is refused. The held
    // key is replaced last, after all checks.
    return mbedtls_rsa_import_raw(&key, given(n), n.size(), given(p), p.size(), given(q), q.size(),
                                  given(d), d.size(), given(e), e.size()) == 0 &&
           mbedtls_rsa_complete(&key) == 0 && key.len == n.size() &&
           (is_public ? mbedtls_rsa_check_pubkey(&key) : mbedtls_rsa_check_privkey(&key)) == 0 &&
           take(key);
}

bool Rsa::prepare(std::uint32_t mode) {
    // `take` copies the padding and hash of another key object along with its numbers, so this
    // context's own are set anew before use.
    if (padding_ != kNoPadding) mbedtls_rsa_set_padding(&key_, padding_, hash_);
    return key_.len != 0 && mode <= MBEDTLS_RSA_PRIVATE;
}

bool Rsa::raw(std::uint32_t mode, Bytes input, Room output) {
    if (input.size() != key_.len) return false;
    return (mode == MBEDTLS_RSA_PUBLIC
                ? mbedtls_rsa_public(&key_, input.data(), output.data())
                : mbedtls_rsa_private(&key_, draw, nullptr, input.data(), output.data())) == 0;
}

}  // namespace cryptoapp
