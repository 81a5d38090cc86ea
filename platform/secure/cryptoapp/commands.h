// What the sources of the application share.
#pragma once

#include <mbedtls/bignum.h>
#include <mbedtls/platform_util.h>

extern "C" {  // this header does not say so itself
#include <mbedtls/constant_time.h>
}

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/bytes/bytes.h"
#include "platform/secure/icrypto/icrypto.h"

namespace cryptoapp {

using Bytes = std::span<const std::uint8_t>;
using Room = std::span<std::uint8_t>;

enum class Outcome { kDone, kFailed, kMalformed, kUnknownContext, kNoMemory };

constexpr Outcome done_if(bool success) { return success ? Outcome::kDone : Outcome::kFailed; }

// The response has room for its header at least. Of a command that fails it shows no payload.
void carry_out(Bytes command, Room response);

// The next bytes of an answer, for the caller to fill. `out.ok()` tells whether they were there.
inline Room reserve(ByteWriter& out, std::size_t size) {
    out.fill(0, size);
    return out.ok() ? out.written().last(size) : Room{};
}

template <std::size_t kSize>
struct Secret : std::array<std::uint8_t, kSize> {
    Secret() : std::array<std::uint8_t, kSize>{} {}
    Secret(const Secret&) = delete;
    ~Secret() { mbedtls_platform_zeroize(this->data(), kSize); }
};

// Owns a record of mbed TLS, whose `free` also clears it.
template <typename T, void (*kInit)(T*), void (*kFree)(T*)>
struct Owned : T {
    Owned() { kInit(this); }
    Owned(const Owned&) = delete;
    ~Owned() { kFree(this); }

    void reset() {
        kFree(this);
        kInit(this);
    }
};
using Number = Owned<mbedtls_mpi, mbedtls_mpi_init, mbedtls_mpi_free>;

int draw(void* unused, unsigned char* out, std::size_t length);  // as mbed TLS takes it

// ---- blobs.cpp

using DeviceKey = Secret<32>;
[[nodiscard]] bool derive(std::string_view label, DeviceKey& key);

enum class Width { k16Bits, k32Bits };

// Answers the blob's length and, unless the capacity is 0, the blob.
Outcome answer_blob(std::uint32_t algorithm, Bytes key, std::uint32_t capacity, Width width,
                    ByteWriter& out);
// The key, at the beginning of `room`. Empty: it is no blob of that algorithm and of this device.
Bytes open_blob(std::uint32_t algorithm, Bytes blob, Room room);

// ---- storage.cpp

Outcome tagged(ByteReader& in, ByteWriter& out);
void free_buffers();

}  // namespace cryptoapp
