// The bytes of one item, as its file holds them: see platform/secure/icrypto.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/m2mb/crypto/secret.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "platform/secure/icrypto/icrypto.h"

namespace secure_ms {

using Error = M2MB_SECURE_MS_ERROR_E;
using Bytes = std::span<const std::uint8_t>;

inline constexpr Error kNoError = M2MB_SECURE_MS_NO_ERROR;

enum Attribute : std::uint16_t {
    kGuarded = 0x01,
    kWriteOnce = 0x02,
    kUnreadable = 0x04,
    kComparable = 0x08,
    kEnciphered = icrypto::kEnciphered,
};
std::uint16_t attributes_of(std::uint16_t open_flags);

class Record {
  public:
    static constexpr std::uint32_t kSmallest = icrypto::record_size(1);
    static constexpr std::uint32_t kLargest = icrypto::record_size(M2MB_SECURE_MS_LONGEST_ITEM);

    Record() = default;
    explicit Record(crypto::Secret bytes) : bytes_(std::move(bytes)) {}
    // Not yet signed, with zeros for data. False when there is no room.
    Record(std::uint16_t id, std::uint16_t attributes, std::uint16_t length);

    explicit operator bool() const { return bool(bytes_); }
    std::span<std::uint8_t> bytes() const { return bytes_.bytes(); }
    std::uint32_t size() const { return bytes_.size(); }

    std::uint16_t id() const { return field(kIdAt); }
    std::uint16_t attributes() const { return field(kAttributesAt); }
    bool has(Attribute attribute) const { return (attributes() & attribute) != 0; }
    std::uint16_t length() const { return field(kLengthAt); }
    std::span<std::uint8_t> padded_data() const { return bytes().subspan(icrypto::kRecordHeader); }
    std::span<std::uint8_t> data() const { return padded_data().first(length()); }

    // Has the secure world encipher the data, if the attributes say so, and sign the whole.
    [[nodiscard]] Error seal(const M2MB_CRYPTO_AES_T* transport_key);
    [[nodiscard]] Error verify() const;

  private:
    static constexpr std::uint32_t kIdAt = 34, kAttributesAt = 36, kLengthAt = 38;

    std::uint16_t field(std::uint32_t offset) const;

    crypto::Secret bytes_;
};

// In a time that does not tell where they differ.
bool is_same(Bytes one, Bytes other);

}  // namespace secure_ms
