// A trusted application for tests: it does what it is told.
#pragma once

#include <cstdint>

namespace probe {

inline constexpr char kName[] = "probe";
inline constexpr std::uint32_t kService = 0x7E57;

// With their counts. Numbers travel as buffers of four bytes.
enum Operation : std::uint32_t {
    kNothing,   // any
    kEcho,      // 0x11
    kAnswer,    // 0x01: the result
    kAsk,       // 0x12: an `Ask` and the request; the response
    kCompute,   // 0x01: for so many milliseconds
    kLog,       // 0x01: the text
    kWhoAsks,   // 0x10: what the caller's credentials say
    kUptime,    // 0x10: milliseconds
    kCopy,      // 0x1000: another service object
    kCount,     // any; the result is the number of service objects
    kIsOwn,     // 0x100: the result is 0 for a service object, 1 for null, else 2
    kOverflow,  // 0x1010: claims one byte more than fits, and gives a service object
    kFail,      // any: a fatal error
};

struct Ask {
    std::uint32_t listener;
    std::int32_t result;  // of the operation, once the listener has answered
};

}  // namespace probe
