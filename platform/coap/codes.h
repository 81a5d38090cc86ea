// The numbers of CoAP (RFC 7252, with Observe of RFC 7641 and the blocks of RFC 7959), for the
// agent's messages in coap.h and those of the platform's client in dataservices/iot_app/coap. The
// records of the two differ on purpose: customer modules read the client's.
#pragma once

#include <cstdint>

namespace coap_codes {

enum Type : std::uint8_t { kConfirmable, kNonConfirmable, kAcknowledgement, kReset };

// The class in the high three bits, the detail in the low five.
enum Code : std::uint8_t {
    kEmpty = 0,
    kGet = 1,
    kPost = 2,
    kPut = 3,
    kDelete = 4,
    kCreated = 65,
    kDeleted = 66,
    kValid = 67,
    kChanged = 68,
    kContent = 69,
    kContinue = 95,
    kBadRequest = 128,
    kUnauthorized = 129,
    kBadOption = 130,
    kForbidden = 131,
    kNotFound = 132,
    kMethodNotAllowed = 133,
    kNotAcceptable = 134,
    kIncomplete = 136,
    kPreconditionFailed = 140,
    kTooLarge = 141,
    kUnsupportedFormat = 143,
    kInternalError = 160,
    kNotImplemented = 161,
    kUnavailable = 163,
    kNoProxy = 165,
};

// The odd ones are critical: who does not know one must refuse the message.
enum Option : std::uint16_t {
    kIfMatch = 1,
    kUriHost = 3,
    kEtag = 4,
    kIfNoneMatch = 5,
    kObserve = 6,
    kUriPort = 7,
    kLocationPath = 8,
    kUriPath = 11,
    kContentFormat = 12,
    kMaxAge = 14,
    kUriQuery = 15,
    kAccept = 17,
    kLocationQuery = 20,
    kBlock2 = 23,
    kBlock1 = 27,
    kSize2 = 28,
    kProxyUri = 35,
    kProxyScheme = 39,
    kSize1 = 60,
};

}  // namespace coap_codes
