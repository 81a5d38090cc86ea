/*
 * Lays out the record of an item, has the secure world seal it, and checks one that comes back
 * from its file. The constructor writes the header with zeros for the signature, then the data
 * goes in, and the seal comes last, since a later change would no longer match the signature. The
 * field getters and the check need a record that holds at least its header.
 */
#include "m2m/m2mb/secure_ms/record.h"

#include "m2m/m2mb/secure_ms/tee.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_secure_ms", TC_GENERIC);

namespace secure_ms {

// 40 + 65488 = 65528 still fits 16 bits; one more block, 65544, would not.
static_assert(Record::kLargest <= UINT16_MAX && Record::kLargest + 16 > UINT16_MAX);

// Guarded to comparable sit two bits lower here, plain turns round into enciphered, and the write
// and create bits drop out: 0xBC gives 0x0F.
std::uint16_t attributes_of(std::uint16_t open_flags) {
    const auto when = [=](std::uint16_t flag, Attribute attribute) {
        return (open_flags & flag) != 0 ? attribute : 0;
    };
    const std::uint16_t unless_plain = (open_flags & M2MB_SECURE_MS_PLAIN) == 0 ? kEnciphered : 0;
    return when(M2MB_SECURE_MS_GUARDED, kGuarded) | when(M2MB_SECURE_MS_WRITE_ONCE, kWriteOnce) |
           when(M2MB_SECURE_MS_UNREADABLE, kUnreadable) |
           when(M2MB_SECURE_MS_COMPARABLE, kComparable) | unless_plain;
}

Record::Record(std::uint16_t id, std::uint16_t attributes, std::uint16_t length)
    : bytes_(icrypto::record_size(length)) {
    ByteWriter out(bytes());
    out.fill(0, kIdAt);
    out.le16(id);
    out.le16(attributes);
    out.le16(length);
}

Error Record::seal(const M2MB_CRYPTO_AES_T* transport_key) {
    return tee_send(__func__, {key(Tag::kFirstKey, transport_key), {Tag::kSealRecord, bytes()}},
                    bytes());
}

// The right signature is not traced: with it anybody could make the file pass.
Error Record::verify() const {
    std::uint8_t right[icrypto::kSignatureSize];
    if (const Error error = tee_send(__func__, {{Tag::kSignRecord, bytes()}}, right)) return error;
    if (is_same(right, bytes().first(sizeof right))) return kNoError;
    TRACE(ERROR, "Item %u: wrong signature", id());
    return M2MB_SECURE_MS_BAD_RECORD;
}

std::uint16_t Record::field(std::uint32_t offset) const {
    ByteReader in(bytes());
    in.skip(offset);
    return in.le16();
}

bool is_same(Bytes one, Bytes other) {
    if (one.size() != other.size()) return false;
    // Volatile keeps the loop from being cut short at the first difference.
    volatile std::uint8_t difference = 0;
    for (std::size_t i = 0; i < one.size(); ++i) difference = difference | (one[i] ^ other[i]);
    return difference == 0;
}

}  // namespace secure_ms
