#include "m2m/lwm2m/sms/pdu.h"

#include <algorithm>
#include <string>

#include "core/services/time/calendar/calendar.h"
#include "m2m/lwm2m/base/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("lwm2m_sms_manager", TC_LWM2M);

using namespace lwm2m::sms;

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::uint8_t kMessageTypeBits = 0x03, kHasHeader = 0x40;  // of the first octet
constexpr std::uint8_t kInternational = 0x10, kNoAddressType = 0xFF;
constexpr std::uint8_t kKindOfNumber = 0x70, kName = 0x50;
constexpr std::size_t kLongestAddress = 39;  // octets behind the type
constexpr std::uint8_t kPush = 6;

bool is_mark(char character) { return character == '*' || character == '#'; }

// In a service code such as "*21*1555#" the number stands behind the second mark.
std::size_t place_of_plus(const std::string& number) {
    if (!is_mark(number[0]) || std::ranges::count_if(number, is_mark) < 2) return 0;
    for (std::size_t at = 1, marks = 0; at < number.size(); ++at) {
        const bool is_digit = number[at] >= '0' && number[at] <= '9';
        if (is_mark(number[at - 1]) && is_digit && ++marks == 2) return at;
    }
    return number.size();
}

// A sender may choose a name freely, and its packed letters could look like anybody's digits.
std::string read_address(ByteReader& in) {
    const std::size_t digits = in.u8();
    const std::uint8_t type = in.u8();
    const Bytes octets = in.bytes((digits + 1) / 2);
    if (octets.empty() || octets.size() > kLongestAddress) return "";
    if ((type & kKindOfNumber) == kName) return "";
    std::string number;
    for (std::size_t at = 0; at < digits; ++at) {
        const unsigned nibble = octets[at / 2] >> (at % 2 * 4) & 0x0F;
        if (nibble == 0x0F) break;
        number += "0123456789*#P@^"[nibble];
    }
    if (!number.empty() && type != kNoAddressType && (type & kInternational) != 0) {
        number.insert(place_of_plus(number), 1, '+');
    }
    return number;
}

std::uint32_t read_day(ByteReader& in) {
    const auto number = [&] {
        const std::uint8_t digits = in.u8();
        return std::uint16_t((digits & 0x0F) * 10 + (digits >> 4));
    };
    time_julian_type day{};
    day.year = 2000 + number();
    day.month = number();
    day.day = number();
    in.skip(4);  // the time and its zone
    return time_jul_to_secs(&day);
}

// 3GPP TS 23.038
Alphabet alphabet_of(std::uint8_t scheme) {
    constexpr Alphabet kGeneral[] = {kSevenBit, kEightBit, kUcs2, kUnknownAlphabet};
    const unsigned group = scheme >> 4;
    if (scheme == 0x0C) return kEightBit;
    if ((group & 0b0100) == 0) return kGeneral[scheme >> 2 & 0b11];
    if (group == 0b1111) return (scheme & 0b100) != 0 ? kEightBit : kSevenBit;
    return group == 0b1110 ? kUcs2 : kSevenBit;
}

bool may_be_wap_push(Alphabet alphabet, std::uint8_t scheme) {
    const bool may_be = alphabet == kEightBit && (scheme < 64 || scheme >= 240);
    AGENT_TRACE(LOG,
                may_be ? "WAP Push content to be checked (DCS=%02X)!!!"
                       : "NOT a WAP Push SMS (DCS=%02X)!!!",
                scheme);
    return may_be;
}

// The text begins at the first septet behind the header.
bool take_septets(Bytes packed, std::size_t header_size, std::size_t count, Message& out) {
    const std::size_t first = (8 * header_size + 6) / 7;
    if (first > count || count - first >= sizeof out.data) return false;
    for (std::size_t bit = 7 * first; bit < 7 * count; bit += 7) {
        ByteReader in(packed.subspan(bit / 8));
        const unsigned low = in.u8(), high = in.u8();
        out.data[out.length++] = (low | high << 8) >> bit % 8 & 0x7F;
    }
    return true;
}

// Behind the ports stands a push, or what a server sends as it is.
bool take_octets(ByteReader in, bool may_be_push, Message& out) {
    ByteReader start = in;
    start.skip(1);  // the transaction
    out.is_wap_push = may_be_push && start.u8() == kPush && start.left() != 0;
    if (out.is_wap_push) {
        in = start;
        const std::size_t headers = in.u8();
        AGENT_TRACE(DEBUG, "    (%d) 0x%08X", int(headers), unsigned{ByteReader(in).be32()});
        in.skip(std::min(headers, in.left()));
    }
    out.length = in.left();
    return out.length < sizeof out.data && in.copy(out.data, out.length);
}

}  // namespace

bool pduToPayload(Bytes pdu, Message* out) {
    if (pdu.data() == nullptr || out == nullptr) {
        AGENT_TRACE(ERROR, "pduToPayload wrong parameters");
        return false;
    }
    ByteReader in(pdu);
    in.skip(in.u8());
    const std::uint8_t first_octet = in.u8();
    AGENT_TRACE(DEBUG, "(FIRST OCTET) %02X", first_octet);
    if ((first_octet & kMessageTypeBits) != 0) {
        AGENT_TRACE(WARNING, "NOT A DELIVER MESSAGE!!!");
        return false;
    }
    const std::string sender = read_address(in);
    if (sender.size() < sizeof out->sender) sender.copy(out->sender, sender.size());
    in.u8();  // the protocol identifier
    const std::uint8_t scheme = in.u8();
    out->alphabet = alphabet_of(scheme);
    out->sent = read_day(in);
    const std::size_t length = in.u8();
    const Bytes user_data = in.bytes(out->alphabet == kSevenBit ? (7 * length + 7) / 8 : length);
    if (!in.ok() || out->alphabet == kUnknownAlphabet) return false;

    ByteReader body(user_data);
    const bool has_header = (first_octet & kHasHeader) != 0;
    const bool may_be_push = has_header && may_be_wap_push(out->alphabet, scheme);
    if (has_header && !body.skip(body.u8())) return false;
    if (out->alphabet != kSevenBit) return take_octets(body, may_be_push, *out);
    return take_septets(user_data, user_data.size() - body.left(), length, *out);
}
