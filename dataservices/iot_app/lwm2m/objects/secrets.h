// Passwords of objects at rest. They lie in the credential store, and the field of a record holds
// the byte 1 and the item's name. A field that begins with a printable character is a password in
// the clear, from an older record.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace lwm2m_client {

// An item is named by one of these and the instance id.
inline constexpr char kApnSecretPrefix[] = "lwm2m_apn_";
inline constexpr char kSoftwareSecretPrefix[] = "lwm2m_sw_";

// Fills the whole field, which is empty for an empty secret. False when the store fails: then the
// field still leads to the older secret.
[[nodiscard]] bool store_secret(const char* prefix, std::uint16_t instance_id, const char* secret,
                                std::span<std::uint8_t> field);
// Terminated; empty when it cannot be had, or when the field names another's.
void load_secret(const char* prefix, std::uint16_t instance_id, std::span<const std::uint8_t> field,
                 std::span<char> secret);
void delete_secret(const char* prefix, std::uint16_t instance_id);
void delete_secrets(const char* prefix);  // of all instances

// A record's field, beside the secret that its instance has in memory. A secret in the clear moves
// into the store when the record is written next.
template <std::size_t kSize>
struct SecretField {
    void load(const char* prefix, std::uint16_t instance_id, std::span<char> secret) {
        load_secret(prefix, instance_id, bytes, secret);
        is_up_to_date = bytes[0] < ' ';
    }
    // For the next record, which has no secret when its instance has gone. False: the store fails.
    [[nodiscard]] bool update(const char* prefix, std::uint16_t instance_id, const char* secret,
                              bool in_use) {
        if (!in_use) std::ranges::fill(bytes, 0);
        is_up_to_date =
            in_use && (is_up_to_date || store_secret(prefix, instance_id, secret, bytes));
        return is_up_to_date || !in_use;
    }

    std::uint8_t bytes[kSize];
    bool is_up_to_date;  // it leads to the present secret
};

}  // namespace lwm2m_client
