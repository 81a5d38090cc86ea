// Inside `sms`: an SMS-DELIVER (3GPP TS 23.040), as far as the agents need it.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace lwm2m::sms {

enum Alphabet : std::uint8_t { kUnknownAlphabet = 0, kSevenBit = 1, kEightBit = 2, kUcs2 = 3 };

struct Message {
    Alphabet alphabet;
    char sender[45];     // empty when it is longer
    std::uint32_t sent;  // the day, as a time of day; 0 when there is no such
    // Behind all headers, and with a zero behind it. A septet takes a byte.
    std::uint8_t data[178];
    std::uint8_t length;
    bool is_wap_push;
    std::uint8_t storage;
    std::int16_t index;    // negative: it was not stored
    bool is_only_deleted;  // if it is for an agent

    std::string_view text() const { return reinterpret_cast<const char*>(data); }
};

}  // namespace lwm2m::sms

// `pdu` begins with the service centre's address; `out` is all zero. False: it is no SMS-DELIVER,
// is cut short or has an unknown alphabet.
[[nodiscard]] bool pduToPayload(std::span<const std::uint8_t> pdu, lwm2m::sms::Message* out);
