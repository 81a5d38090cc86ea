/*
 * Carries out the steps that the algorithms share on the state of one request: bounded access to
 * the key material, input collected over several calls, and the size and creation of secret keys.
 * Input goes either into a running hash or into the held buffer, and final_message later picks
 * whichever was used. Failures come back as result codes, with 0 for success.
 */
#include "keymaster/context/context.h"

#include "keymaster/services/services.h"

namespace km {

int Output::append(Bytes bytes) {
    // All or nothing: a response that does not fit leaves the buffer and the written length as
    // they were.
    if (bytes.size() > room().size()) return kBufferTooSmall;
    std::ranges::copy(bytes, room().begin());
    written += bytes.size();
    return kOk;
}

// Exactly four zero bytes; an empty id does not count as firmware.
bool KeyContext::is_of_firmware() const {
    constexpr std::size_t kIdBytes = 4;
    const Bytes id = application_id.bytes();
    return id.size() == kIdBytes && std::ranges::count(id, 0) == kIdBytes;
}

// A trial allocation that only a local buffer holds: it tells whether 4096 bytes could still be
// had and keeps none of them.
int KeyContext::check_reserve() const {
    constexpr std::size_t kKeptForFirmware = 4096;
    Buffer reserve;
    return is_of_firmware() ? kOk : reserve.allocate(kKeptForFirmware);
}

MutableBytes KeyContext::material_at(std::size_t offset, std::size_t length) const {
    // Subtracting after the first test avoids a sum that could wrap. With 16 bytes of material,
    // offset 10 and length 8 fail because 8 exceeds the remaining 6.
    if (offset > material.size() || length > material.size() - offset) return {};
    return material.bytes().subspan(offset, length);
}

int KeyContext::hold(Bytes input, std::size_t capacity) {
    if (held.empty()) {
        if (const int error = held.allocate(capacity)) return error;
        // Checked after the allocation, so that the reserve is measured with this buffer already
        // taken.
        if (const int error = check_reserve()) return error;
    }
    // With room for 64 and 60 held, an input of 10 gives 4 and still succeeds; the caller can tell
    // from held_length.
    const Bytes taken = input.first(std::min(input.size(), held.size() - held_length));
    std::ranges::copy(taken, held.bytes().begin() + held_length);
    held_length += taken.size();
    return kOk;
}

// The message points into the room or into the held buffer, so it is valid only as long as that
// one is. With a hash running, the digest must be set and the room must be large enough for it.
int KeyContext::final_message(MutableBytes room, Bytes* message) {
    *message = hash ? room.first(digest_bytes(*begin.digest)) : held_bytes();
    return hash ? km_hash_final(hash, room) : kOk;
}

void release_engines(KeyContext& context) {
    context.hash.reset();
    context.hmac.reset();
    context.cipher.reset();
}

int prepare_secret_key(const KeyContext&, bool* is_public) {
    *is_public = false;
    return kOk;
}

// The bits are counted in 64 bits but stored in 32. For 2^29 bytes the stored size would be 0,
// which no longer equals 2^32, so the import is refused.
int adopt_key_size(KeyContext& context, std::size_t bytes) {
    const std::uint64_t bits = std::uint64_t{8} * bytes;
    if (!context.key.key_bits) context.key.key_bits = bits;
    if (context.key.key_bits == bits) return kOk;
    KM_LOG_VALUES(*context.key.key_bits, "!=", bits);
    return kImportMismatch;
}

int check_raw_import(KeyContext& context, std::uint32_t format, Bytes data, const char* function) {
    if (format == kRaw) return adopt_key_size(context, data.size());
    KM_LOG("Unsupported key import format in %s", function);
    KM_LOG("key format: %u", format);
    return kUnsupportedKeyFormat;
}

int draw_material(KeyContext& context, const char* function) {
    // The key's size must be set by now and be a multiple of 8, as the division rounds down: 128
    // gives 16 bytes, and so would 130.
    if (const int error = context.material.allocate(*context.key.key_bits / 8)) return error;
    const int result = km_platform_prng_getdata(context.material.bytes());
    if (result != kOk) KM_LOG("%s: km_platform_prng_getdata failed", function);
    return result;
}

}  // namespace km
