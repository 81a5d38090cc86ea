// The enciphered messages: 160 characters, of which the first eight are "BRN:" and the kind, and
// the rest is the Base64 of 96 bytes of AES-128-GCM and their tag. The clear text is fields with a
// comma behind each, and "0" up to its 96 characters:
//
//     F01,   IMEI, version
//     FA1,   server, user, password, path, version
//
// The key is the personalised module's, or else derived from its identity. The vector is the IMEI's
// digits, once and then the first nine again, read as hexadecimal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace lwm2m::sms {

inline constexpr std::string_view kTag = "BRN:", kWakeKind = "F01,", kUpdateKind = "FA1,";
inline constexpr std::size_t kClearSize = 96, kCipherTextSize = 152;

}  // namespace lwm2m::sms

// True: the message is for this module and for another version. An update has then been started.
[[nodiscard]] bool smsDecrypt(std::string_view imei, std::string_view version,
                              std::string_view text, std::string_view kind);
[[nodiscard]] bool smsEncrypt(std::string_view imei, std::string_view clear, std::string_view kind,
                              char (&out)[lwm2m::sms::kCipherTextSize + 1]);

// Both answer the length, or -1 when `out` is too small. The text gets a terminator. Characters
// that are not of the alphabet are skipped.
int lwm2m_base64_encode(std::span<const std::uint8_t> bytes, std::span<char> out);
int lwm2m_base64_decode(std::string_view text, std::span<std::uint8_t> out);
