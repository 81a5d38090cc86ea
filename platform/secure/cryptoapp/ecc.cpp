// ECDSA and ECDH, on the curves in short Weierstrass form that mbed TLS knows.
#include <mbedtls/ecdh.h>
#include <mbedtls/ecdsa.h>

#include <algorithm>

#include "platform/secure/cryptoapp/contexts.h"

namespace cryptoapp {
namespace {

using Curve = Owned<mbedtls_ecp_group, mbedtls_ecp_group_init, mbedtls_ecp_group_free>;

constexpr std::size_t kLongest = MBEDTLS_ECP_MAX_BYTES;
// `agree` writes the shared x into this width. A shorter x gets zeros in front, while one that
// needs more than 32 bytes makes the command fail.
constexpr std::size_t kAgreedKeySize = 32;

// What a blob seals: the group, the carried word, then the private key, x and y, all at full width.
using KeyText = Secret<8 + 3 * kLongest>;

// One length serves both coordinates. They are views of the command, so they last no longer than
// it does.
struct PackedKey {
    PackedKey() = default;
    explicit PackedKey(ByteReader& in) : carried(in.le32()) {
        const std::uint32_t length = in.le32();
        x = in.bytes(length);
        y = in.bytes(length);
    }

    std::uint32_t carried = 0;
    Bytes x, y;
};

bool read_number(Bytes bytes, mbedtls_mpi& number) {
    return mbedtls_mpi_read_binary(&number, bytes.data(), bytes.size()) == 0;
}

// Big-endian at a fixed width: a short number gets zeros in front, and one that does not fit
// fails.
bool write_number(const mbedtls_mpi& number, std::size_t width, ByteWriter& out) {
    const Room room = reserve(out, width);
    return out.ok() && mbedtls_mpi_write_binary(&number, room.data(), room.size()) == 0;
}

// The text is hexadecimal and compared as a number, so leading zeros and the case of the digits
// make no difference. The size check keeps at least one zero of `digits` behind the text, which
// mbedtls_mpi_read_string needs as the end of the string.
bool is_text_of(Bytes text, const mbedtls_mpi& number) {
    char digits[2 * kLongest + 3] = {};
    if (text.empty() || text.size() >= sizeof digits) return false;
    std::ranges::copy(text, digits);
    Number given;
    return mbedtls_mpi_read_string(&given, 16, digits) == 0 &&
           mbedtls_mpi_cmp_mpi(&given, &number) == 0;
}

bool load(std::uint32_t group, Curve& curve) {
    // The range is checked before the cast. The last condition turns away Curve25519 and Curve448,
    // which have Montgomery form.
    return group <= MBEDTLS_ECP_DP_CURVE448 &&
           mbedtls_ecp_group_load(&curve, mbedtls_ecp_group_id(group)) == 0 &&
           mbedtls_ecp_get_type(&curve) == MBEDTLS_ECP_TYPE_SHORT_WEIERSTRASS;
}

// p, a, b, the generator's x and y, and its order. Where a is -3, mbed TLS leaves it out.
bool describes(const Bytes (&texts)[6], const Curve& curve) {
    // Modulo p, -3 is p - 3, and that is the number a text for `a` has to match when the group
    // holds none.
    Number minus_three;
    if (mbedtls_mpi_sub_int(&minus_three, &curve.P, 3) != 0) return false;
    const mbedtls_mpi* a = curve.A.p != nullptr ? &curve.A : &minus_three;
    const mbedtls_mpi* numbers[] = {&curve.P, a, &curve.B, &curve.G.X, &curve.G.Y, &curve.N};
    return std::ranges::equal(
        texts, numbers, [](Bytes text, const mbedtls_mpi* one) { return is_text_of(text, *one); });
}

}  // namespace

Outcome Ecc::domain(ByteReader& in, ByteWriter&) {
    std::uint32_t lengths[6];
    Bytes texts[6];
    for (std::uint32_t& length : lengths) length = in.le32();
    const std::uint32_t cofactor_size = in.le32();
    std::ranges::transform(lengths, texts, [&](std::uint32_t length) { return in.bytes(length); });
    in.skip(cofactor_size);  // the curve decides it
    if (!in.ok()) return Outcome::kMalformed;

    // The list ends with MBEDTLS_ECP_DP_NONE. Each curve is loaded into a scratch group and all
    // six numbers must match, so the context changes only once a curve is found.
    for (const auto* group = mbedtls_ecp_grp_id_list(); *group != MBEDTLS_ECP_DP_NONE; ++group) {
        Curve curve;
        if (load(*group, curve) && describes(texts, curve)) return done_if(choose(*group));
    }
    return Outcome::kFailed;
}

Outcome Ecc::domain_by_group(ByteReader& in, ByteWriter&) {
    const std::uint32_t length = in.le32();
    const std::uint8_t group = in.u8();
    // `skip` stands first, so that a record which ends too early does not reach `choose` and cost
    // the context its keys.
    return done_if(in.skip(length) && choose(group));
}

Outcome Ecc::generate(ByteReader&, ByteWriter&) {
    // The new pair is built in locals and taken at the end, so a failed generation leaves the old
    // key alone.
    Number secret;
    Point point;
    return done_if(has_curve() &&
                   mbedtls_ecp_gen_keypair(&curve_, &secret, &point, draw, nullptr) == 0 &&
                   take(secret, point, 0));
}

Outcome Ecc::agree(ByteReader& in, ByteWriter& out) {
    const std::uint16_t capacity = in.le16();
    const PackedKey packed(in);
    Point peer;
    Number x;
    Secret<kAgreedKeySize> key;
    // `to_point` makes sure that the peer's point lies on our curve before the private key is
    // multiplied with it.
    if (!in.ok() || !has_private() || !to_point(packed.x, packed.y, peer) ||
        mbedtls_ecdh_compute_shared(&curve_, &x, &peer, &private_, draw, nullptr) != 0 ||
        mbedtls_mpi_write_binary(&x, key.data(), key.size()) != 0) {
        return Outcome::kFailed;
    }
    // The shared x leaves only as a blob for an AES context, not as plain bytes.
    return answer_blob(kAes, key, capacity, Width::k16Bits, out);
}

Outcome Ecc::sign(ByteReader& in, ByteWriter& out) {
    const std::uint32_t length = in.le32();
    const Bytes hash = in.bytes(in.le32());
    // `length` is that of the whole signature, half for r and half for s, and each half must hold
    // a number as long as the curve's order. For a 256-bit order that means at least 64; with 66,
    // each half gets a zero byte in front.
    if (hash.empty() || !has_private() || length % 2 != 0 ||
        length / 2 < mbedtls_mpi_size(&curve_.N)) {
        return Outcome::kFailed;
    }
    Number r, s;
    return done_if(mbedtls_ecdsa_sign(&curve_, &r, &s, &private_, hash.data(), hash.size(), draw,
                                      nullptr) == 0 &&
                   write_number(r, length / 2, out) && write_number(s, length / 2, out));
}

Outcome Ecc::verify(ByteReader& in, ByteWriter&) {
    const bool brings_key = in.u8() != 0;
    const std::uint32_t hash_length = in.le32();
    const std::uint32_t length = in.le32();
    const Bytes hash = in.bytes(hash_length);
    const Bytes signature = in.bytes(length);
    const PackedKey packed = brings_key ? PackedKey(in) : PackedKey();
    if (!in.ok() || hash.empty() || length % 2 != 0) return Outcome::kFailed;

    Point brought;
    Number r, s;
    // A stored public key needs no check for a curve, because keys are taken only once a curve is
    // chosen and `choose` clears them.
    return done_if((brings_key ? to_point(packed.x, packed.y, brought) : has_public()) &&
                   read_number(signature.first(length / 2), r) &&
                   read_number(signature.last(length / 2), s) &&
                   mbedtls_ecdsa_verify(&curve_, hash.data(), hash.size(),
                                        brings_key ? &brought : &public_, &r, &s) == 0);
}

// The private key stays only with the public one that belongs to it.
Outcome Ecc::import_public(ByteReader& in, ByteWriter&) {
    const PackedKey packed(in);
    Point point;
    if (!in.ok() || !to_point(packed.x, packed.y, point)) return Outcome::kFailed;
    const Number none;
    // Without a stored key the comparison fails, as its Z is 0 and the new point's is 1. If the
    // points are equal, `take` copies private_ onto itself, which mbedtls_mpi_copy allows.
    const bool is_own = mbedtls_ecp_point_cmp(&point, &public_) == 0;
    return done_if(take(is_own ? private_ : none, point, packed.carried));
}

Outcome Ecc::import_private(ByteReader& in, ByteWriter&) {
    const Bytes key = in.bytes(in.le16());
    Number secret;
    Point point;
    // The public key is computed as the secret times the generator. mbedtls_ecp_mul also refuses a
    // secret that is zero or not below the order.
    return done_if(in.ok() && has_curve() && read_number(key, secret) &&
                   mbedtls_ecp_mul(&curve_, &point, &secret, &curve_.G, draw, nullptr) == 0 &&
                   take(secret, point, 0));
}

// Coordinates that find no room are left out: their length tells the firmware why.
Outcome Ecc::export_public(ByteReader&, ByteWriter& out) {
    if (!has_public()) return Outcome::kFailed;
    const std::size_t length = mbedtls_mpi_size(&curve_.P);
    out.le32(carried_);
    out.le32(length);
    // With a 256-bit curve the coordinates need 64 bytes. If only 63 are left, the command still
    // succeeds, with the carried word and the length 32 as its answer.
    return done_if(out.left() < 2 * length ||
                   (write_number(public_.X, length, out) && write_number(public_.Y, length, out)));
}

Outcome Ecc::export_blob(ByteReader& in, ByteWriter& out) {
    const std::uint16_t capacity = in.le16();
    KeyText room;
    ByteWriter text(room);
    text.le32(curve_.id);
    text.le32(carried_);
    // Only the public key is required. A missing private key is written as zeros, and `take_blob`
    // reads them back as none.
    if (!has_public() || !write_number(private_, kLongest, text) ||
        !write_number(public_.X, kLongest, text) || !write_number(public_.Y, kLongest, text)) {
        return Outcome::kFailed;
    }
    return answer_blob(kEcc, text.written(), capacity, Width::k16Bits, out);
}

bool Ecc::take_blob(Bytes blob) {
    KeyText room;
    // `text` reads from `room`, which therefore has to outlive it and is wiped on return. If the
    // blob does not open, the text is empty and the reads fail, so `choose` is not reached.
    ByteReader text(open_blob(kEcc, blob, room));
    const std::uint32_t group = text.le32();
    const std::uint32_t carried = text.le32();
    const Bytes key = text.bytes(kLongest);
    const Bytes x = text.bytes(kLongest);
    const Bytes y = text.bytes(kLongest);
    Number secret;
    Point point;
    return text.ok() && choose(group) && read_number(key, secret) && to_point(x, y, point) &&
           take(secret, point, carried);
}

// The keys go with their curve.
bool Ecc::choose(std::uint32_t group) {
    // A trial load into a scratch group, so that an unknown group leaves the present curve and
    // keys untouched.
    if (Curve known; !load(group, known)) return false;
    private_.reset();
    public_.reset();
    // mbedtls_ecp_group_load frees the group's former contents itself, so curve_ needs no reset
    // here.
    return load(group, curve_);
}

bool Ecc::to_point(Bytes x, Bytes y, Point& point) const {
    // With Z set to 1 the point is affine, as mbedtls_ecp_check_pubkey expects. That call rejects
    // coordinates out of range and points off the curve.
    return has_curve() && read_number(x, point.X) && read_number(y, point.Y) &&
           mbedtls_mpi_lset(&point.Z, 1) == 0 && mbedtls_ecp_check_pubkey(&curve_, &point) == 0;
}

bool Ecc::take(const mbedtls_mpi& secret, const Point& point, std::uint32_t carried) {
    carried_ = carried;
    return mbedtls_mpi_copy(&private_, &secret) == 0 && mbedtls_ecp_copy(&public_, &point) == 0;
}

}  // namespace cryptoapp
