// The contexts, and the commands of each kind. A command reads all its fields before it acts, and
// one that fails leaves the context's key as it was.
#pragma once

#include <mbedtls/cipher.h>
#include <mbedtls/ecp.h>
#include <mbedtls/md.h>
#include <mbedtls/rsa.h>

#include <variant>

#include "platform/secure/cryptoapp/commands.h"

namespace cryptoapp {

// The values carry on from 9, so kAes is 13 and kDes is 14. A digest context answers mbed TLS's
// own number for its hash instead, such as 4 for SHA-1. digest_of_type stops at SHA-512, which
// keeps those numbers below kHmac.
enum Algorithm : std::uint32_t { kHmac = 9, kCmac, kRsa, kEcc, kAes, kDes };

// ---- digests.cpp. A `finish` starts afresh, with the same type and key.

const mbedtls_md_info_t* digest_of_type(std::uint32_t type);  // null: unknown

struct Digest {
    std::uint32_t algorithm() const { return mbedtls_md_get_type(state.md_info); }
    Outcome setup(ByteReader& in, ByteWriter& out);
    Outcome update(ByteReader& in, ByteWriter& out);
    Outcome finish(ByteReader& in, ByteWriter& out);
    static Outcome one_shot(ByteReader& in, ByteWriter& out);

    // Owned derives from the mbed TLS record, so `&state` goes straight to the library's
    // functions, and freeing the context also frees what the library allocated for it.
    Owned<mbedtls_md_context_t, mbedtls_md_init, mbedtls_md_free> state;
};

struct Hmac {
    std::uint32_t algorithm() const { return kHmac; }
    Outcome setup(ByteReader& in, ByteWriter& out);
    Outcome update(ByteReader& in, ByteWriter& out);
    Outcome finish(ByteReader& in, ByteWriter& out);
    static Outcome one_shot(ByteReader& in, ByteWriter& out);

    Owned<mbedtls_md_context_t, mbedtls_md_init, mbedtls_md_free> state;
};

struct Cmac {
    std::uint32_t algorithm() const { return kCmac; }
    Outcome setup(ByteReader& in, ByteWriter& out);
    Outcome update(ByteReader& in, ByteWriter& out);
    Outcome finish(ByteReader& in, ByteWriter& out);
    // Drops the input given since the last finish and keeps the key, so the next message can begin
    // at once.
    Outcome reset(ByteReader& in, ByteWriter& out);
    static Outcome one_shot(ByteReader& in, ByteWriter& out);

    Owned<mbedtls_cipher_context_t, mbedtls_cipher_init, mbedtls_cipher_free> state;
};

// ---- ciphers.cpp

class Cipher {
  public:
    using Vector = std::array<std::uint8_t, 16>;  // DES has its own in the first half

    std::uint32_t algorithm() const { return algorithm_; }
    Outcome generate(ByteReader& in, ByteWriter& out);
    Outcome import_key(ByteReader& in, ByteWriter& out);
    Outcome export_blob(ByteReader& in, ByteWriter& out);
    Outcome cbc(ByteReader& in, ByteWriter& out);
    Outcome ecb(ByteReader& in, ByteWriter& out);

    std::size_t block_size() const { return algorithm_ == kAes ? 16 : 8; }
    [[nodiscard]] bool take_key(Bytes key);
    [[nodiscard]] bool take_blob(Bytes blob);
    // CBC. The two may overlap; the vector becomes the last cipher block.
    [[nodiscard]] bool chain(bool encrypts, Vector& vector, Bytes input, Room output) const;

  protected:
    // Protected, so only a derived kind can fix the algorithm, which is const from then on.
    explicit Cipher(Algorithm algorithm) : algorithm_(algorithm) {}

  private:
    bool takes_key_of(std::size_t bytes) const;
    Outcome run(bool is_ecb, ByteReader& in, ByteWriter& out) const;

    const Algorithm algorithm_;
    // Wiped when the context is destroyed. Secret deletes its copy constructor, as Owned does, so
    // a context cannot be copied and a new kind has to be built in place within the variant.
    Secret<32> key_;
    std::size_t key_size_ = 0;
};

// AES and DES are types of their own, though they add no members, because `find` tells contexts
// apart by type alone. An AES id given to a DES command therefore finds nothing.
struct Aes : Cipher {
    Aes() : Cipher(kAes) {}
};
struct Des : Cipher {
    Des() : Cipher(kDes) {}
};

// ---- rsa.cpp

class Rsa {
  public:
    // Enough for a modulus of 4096 bits.
    static constexpr std::size_t kLargest = 512;  // bytes

    std::uint32_t algorithm() const { return kRsa; }
    Outcome init(ByteReader& in);
    Outcome generate(ByteReader& in, ByteWriter& out);
    Outcome encrypt(ByteReader& in, ByteWriter& out);
    Outcome decrypt(ByteReader& in, ByteWriter& out);
    Outcome sign(ByteReader& in, ByteWriter& out);
    Outcome verify(ByteReader& in, ByteWriter& out);
    Outcome import_key(ByteReader& in, ByteWriter& out);
    Outcome import_public(ByteReader& in, ByteWriter& out);
    Outcome export_public(ByteReader& in, ByteWriter& out);
    Outcome export_blob(ByteReader& in, ByteWriter& out);

    [[nodiscard]] bool take_blob(Bytes blob);
    // Both append their result. The mode names the half of the key.
    [[nodiscard]] bool encipher(std::uint32_t mode, Bytes input, ByteWriter& out);
    [[nodiscard]] bool decipher(std::uint32_t mode, Bytes input, ByteWriter& out);

  private:
    // Owned wants a function that takes the record alone, while mbedtls_rsa_init also asks for
    // padding and hash. This wrapper supplies them.
    static void clear(mbedtls_rsa_context* key) { mbedtls_rsa_init(key, MBEDTLS_RSA_PKCS_V15, 0); }
    using Key = Owned<mbedtls_rsa_context, clear, mbedtls_rsa_free>;

    bool take(const Key& key);
    bool take(Bytes n, Bytes p, Bytes q, Bytes d, Bytes e);
    bool prepare(std::uint32_t mode);
    bool raw(std::uint32_t mode, Bytes input, Room output);

    Key key_;
    std::uint32_t padding_ = 0;
    mbedtls_md_type_t hash_ = MBEDTLS_MD_SHA1;
};

// ---- ecc.cpp

class Ecc {
  public:
    using Point = Owned<mbedtls_ecp_point, mbedtls_ecp_point_init, mbedtls_ecp_point_free>;

    std::uint32_t algorithm() const { return kEcc; }
    Outcome domain(ByteReader& in, ByteWriter& out);
    Outcome domain_by_group(ByteReader& in, ByteWriter& out);
    Outcome generate(ByteReader& in, ByteWriter& out);
    Outcome agree(ByteReader& in, ByteWriter& out);
    Outcome sign(ByteReader& in, ByteWriter& out);
    Outcome verify(ByteReader& in, ByteWriter& out);
    Outcome import_public(ByteReader& in, ByteWriter& out);
    Outcome import_private(ByteReader& in, ByteWriter& out);
    Outcome export_public(ByteReader& in, ByteWriter& out);
    Outcome export_blob(ByteReader& in, ByteWriter& out);

    [[nodiscard]] bool take_blob(Bytes blob);

  private:
    bool choose(std::uint32_t group);
    // A group that was only initialised has the id MBEDTLS_ECP_DP_NONE, so this is false until
    // `choose` has loaded a curve.
    bool has_curve() const { return curve_.id != MBEDTLS_ECP_DP_NONE; }
    // A number of value zero has size 0. Zero is no valid private key, so it stands for "none" and
    // no separate flag has to be kept in step.
    bool has_private() const { return mbedtls_mpi_size(&private_) != 0; }
    // Z is zero in a point that was only initialised, and `to_point` sets it to 1, so Z alone
    // tells whether there is a public key.
    bool has_public() const { return mbedtls_mpi_size(&public_.Z) != 0; }
    bool to_point(Bytes x, Bytes y, Point& point) const;
    // Replaces both halves of the key and the carried word together. Callers check the key first
    // and pass a secret of zero where there is only a public key.
    bool take(const mbedtls_mpi& secret, const Point& point, std::uint32_t carried);

    Owned<mbedtls_ecp_group, mbedtls_ecp_group_init, mbedtls_ecp_group_free> curve_;
    Number private_;
    Point public_;
    // Comes in with an imported public key or a blob and goes out unchanged with the exports. No
    // computation uses it, and a key that was generated or imported as a private one sets it to 0.
    std::uint32_t carried_ = 0;
};

// ---- contexts.cpp

using Context = std::variant<Digest, Hmac, Cmac, Aes, Des, Rsa, Ecc>;

// A digest until another kind is put in its place. Null: there is no room.
Context* new_context(std::uint32_t* id);
Context* find_context(std::uint32_t id);  // null: there is none, or no more
// An id that finds no context is passed over, so freeing twice does no harm.
void free_context(std::uint32_t id);
void free_contexts();

// std::get_if answers null for a null variant as well as for another kind, so callers have one
// check for an unknown id, a stale id and a context of the wrong kind.
template <typename Kind>
Kind* find(std::uint32_t id) {
    return std::get_if<Kind>(find_context(id));
}

}  // namespace cryptoapp
