// What a request knows of its key, and the row of operations that an algorithm brings.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "keymaster/services/crypto.h"
#include "keymaster/services/memory.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace km {

// The values of a tag that may be repeated.
template <typename T, std::size_t kCapacity>
struct List {
    std::span<const T> items() const { return {values.data(), count}; }
    bool holds(T value) const { return std::ranges::count(items(), value) != 0; }
    [[nodiscard]] bool add(T value) {
        if (count == kCapacity) return false;
        values[count++] = value;
        return true;
    }

    std::array<T, kCapacity> values{};
    std::uint32_t count = 0;
};

using Word = std::optional<std::uint32_t>;
using LongWord = std::optional<std::uint64_t>;

enum Origin : std::uint32_t { kGenerated = 0, kImported = 2 };

// What a key is and what it may do; its blob carries all of it.
struct Characteristics {
    List<std::uint32_t, 5> purposes, block_modes;
    List<std::uint32_t, 8> digests, paddings;
    List<std::uint64_t, 5> user_secure_ids;
    Word algorithm, key_bits, min_mac_bits, curve;
    LongWord public_exponent;
    Word blob_usage, origin, os_version, os_patchlevel;
    Word min_seconds_between_ops, max_uses_per_boot, user_id, user_auth_type, auth_timeout_ms;
    LongWord active_ms, origination_expire_ms, usage_expire_ms, creation_ms;  // since 1970
    bool caller_nonce = false;
    bool include_unique_id = false;
    bool all_users = false;
    bool no_auth_required = false;
    bool all_applications = false;
    bool exportable = false;
    bool rollback_resistant = false;
    bool allow_while_on_body = false;
};

// What the caller asked for at begin.
struct BeginParameters {
    Word purpose, block_mode, padding, digest, user_id;
    std::uint32_t mac_bits = 0;
    Buffer nonce;
};

// A response that grows inside the caller's buffer.
struct Output {
    MutableBytes room() const { return buffer.subspan(written); }
    [[nodiscard]] int append(Bytes bytes);  // 0 or `kBufferTooSmall`

    MutableBytes buffer;
    std::size_t written = 0;
};

// One for each request; after a begin it lives until the operation ends.
struct KeyContext {
    bool is_of_firmware() const;
    // 0, or `kNoMemory` when an open operation of a customer module would keep what the firmware
    // needs for one of its own.
    [[nodiscard]] int check_reserve() const;

    // Empty unless all of the range lies in the material.
    MutableBytes material_at(std::size_t offset, std::size_t length) const;

    Bytes held_bytes() const { return held.bytes().first(held_length); }
    // Adds what still fits into `capacity` bytes, which it allocates at the first call.
    [[nodiscard]] int hold(Bytes input, std::size_t capacity);
    // What is signed or verified: the digest, which it writes into `room`, or else the held bytes.
    [[nodiscard]] int final_message(MutableBytes room, Bytes* message);

    std::uint64_t key_id = 0;
    Characteristics key;
    Buffer material;

    // The material opens only with the same three as it was sealed with.
    std::array<std::uint8_t, 76> root_of_trust{};
    Buffer application_id;
    Buffer application_data;

    BeginParameters begin;
    std::uint64_t handle = 0;
    bool authorised = false;
    // No label of a parameter list carries these two.
    std::array<std::uint8_t, 69> auth_token{};
    Buffer additional_data;

    Hash hash;
    Hmac hmac;
    Cipher cipher;
    Buffer held;  // input that waits for more, or for the finish
    std::size_t held_length = 0;
};

// How a blob's key material is encrypted or decrypted in place.
struct Protection {
    Purpose direction;
    Bytes iv;
    MutableBytes tag;
};

// An `Output*` is null when the request has no room for a response. An update consumes all input.
struct AlgorithmRow {
    Algorithm id;
    int (*generate)(KeyContext& context);
    int (*begin)(KeyContext& context);
    int (*update)(KeyContext& context, Bytes input, Output* output);
    int (*finish)(KeyContext& context, Bytes input, Bytes signature, Output* output);
    void (*abort)(KeyContext& context);
    int (*import_key)(KeyContext& context, std::uint32_t format, Bytes data);
    int (*export_key)(KeyContext& context, std::uint32_t format, Output& output);
    // Tells whether the operation needs only the public key.
    int (*prepare)(const KeyContext& context, bool* is_public);
    int (*protect)(KeyContext& context, const Protection& protection);
};

// ---- Steps that the rows share

inline bool is_cipher_purpose(Word purpose) { return purpose == kEncrypt || purpose == kDecrypt; }
inline bool is_signature_purpose(Word purpose) { return purpose == kSign || purpose == kVerify; }

void release_engines(KeyContext& context);
int prepare_secret_key(const KeyContext& context, bool* is_public);

// Sets the key's size, or checks the one that the caller gave against it.
[[nodiscard]] int adopt_key_size(KeyContext& context, std::size_t bytes);
// The format and the size of a secret key. `function` is for the log.
[[nodiscard]] int check_raw_import(KeyContext& context, std::uint32_t format, Bytes data,
                                   const char* function);
// Fills the material with as many random bits as the key's size says.
[[nodiscard]] int draw_material(KeyContext& context, const char* function);

}  // namespace km
