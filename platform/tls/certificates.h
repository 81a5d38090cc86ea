// Certificates and keys: reading them, and converting them to the forms that an object takes.
#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace tls {

using Bytes = std::span<const std::uint8_t>;

void wipe(void* data, std::size_t size);  // the compiler cannot leave it out

template <typename T>
struct WipingAllocator {
    using value_type = T;
    WipingAllocator() = default;
    template <typename U>
    WipingAllocator(const WipingAllocator<U>&) {}
    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* block, std::size_t count) {
        wipe(block, count * sizeof(T));
        std::allocator<T>().deallocate(block, count);
    }
    bool operator==(const WipingAllocator&) const = default;
};
// Bytes that leave nothing behind in freed memory.
using Buffer = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

struct Time {
    int year, month, day, hour, minute, second;  // the year has four digits

    auto operator<=>(const Time&) const = default;
};

// Names with a zero byte inside are left out.
struct Certificate {
    std::optional<std::string> common_name;
    std::vector<std::string> dns_names;
    std::vector<std::string> uris;
    Time not_before, not_after;
    std::vector<std::uint8_t> serial;
    std::vector<std::uint8_t> der;
    std::vector<std::vector<std::uint8_t>> addresses = {};  // of 4 or 16 bytes
};

// A list is PEM, with or without a zero at its end, or DER certificates one after another. Empty
// when there is none in it, or one that cannot be read.
std::vector<Certificate> read_certificates(Bytes list);

enum Conversion : int {
    kConverted = 0,
    kKeyIsPublic = 1,
    kConversionNoMemory = -3000,
    kKeyUnreadable = -2999,  // also for a wrong pass phrase
    kKeyWrongIv = -2998,
    kKeyWrongLength = -2997,
    kPassPhraseRequired = -2996,
    kKeyUnrecognized = -2995,
    kKeyUnsupported = -2994,
    kModulusUnsupported = -2993,
    kEncryptionUnsupported = -2992,
    kKeyNotRelated = -2991,
    kCertificateUnrecognized = -2990,
    kCertificateUnsupported = -2989,
    kKeyVersionUnsupported = -2988,
};

// Makes what `Object::add_certificate` takes: the lengths of chain and key (32 bits each,
// big-endian), then both in DER. `pass_phrase` may be null.
Conversion convert_certificate(Bytes chain, Bytes key, const char* pass_phrase, Buffer& out);

}  // namespace tls
