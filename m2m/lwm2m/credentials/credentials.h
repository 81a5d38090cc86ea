// Secrets that are never stored, but derived from the module's identity; the way is told in
// docs/lwm2m-credentials.md. Any task may call.
//
// Each result is the caller's, to wipe and to give to `m2mb_os_free`. A text is 32 lower-case
// hexadecimal digits and a terminator. Null: the IMEI, the factory record or a constant of the
// factory file is missing, or there is no memory.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lwm2m {

inline constexpr std::size_t kCredentialBytes = 16;
inline constexpr std::size_t kCredentialTextSize = 2 * kCredentialBytes + 1;

// Keys of the factory file: three and five bytes, as hexadecimal digits.
inline constexpr char kPskConstantKey[] = "PSK_CONSTANT";
inline constexpr char kSmsConstantKey[] = "SMS_CONSTANT";

struct IdentityRecord {
    char imei[16];  // 15 digits
};
struct FactoryBytes {
    std::uint8_t bytes[8];  // item ICO_IDENTIFIER
};

}  // namespace lwm2m

// With these the module maker's agent reaches its bootstrap server, unless it is personalised.
char* brant_lwm2m_factory_identity_get();
char* brant_lwm2m_factory_key_get();
// A null record is the module's own. Without `as_text` the result is `kCredentialBytes` bytes.
char* brant_lwm2m_sms_key_get(const lwm2m::IdentityRecord* identity, bool as_text);

// The same three for any module.
char* brant_lwm2m_factory_cred_derive1(const lwm2m::IdentityRecord* identity,
                                       const lwm2m::FactoryBytes* factory);
char* brant_lwm2m_factory_cred_derive2(const lwm2m::IdentityRecord* identity,
                                       const lwm2m::FactoryBytes* factory);
char* brant_lwm2m_sms_key_derive(const lwm2m::IdentityRecord* identity,
                                 const lwm2m::FactoryBytes* factory, bool as_text);
