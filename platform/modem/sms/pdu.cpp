#include "platform/modem/sms/pdu.h"

#include <algorithm>
#include <cstdio>

#include "platform/bytes/bytes.h"
#include "platform/modem/sms/alphabet.h"

namespace modem {
namespace {

constexpr std::uint8_t kHeaderPresent = 0x40;
constexpr std::uint8_t kNoMoreMessages = 0x04;
constexpr std::uint8_t kInternational = 0x91, kUnknownNumber = 0x81;
constexpr std::uint8_t kTextCoding = 0x00, kDataCoding = 0x04, kUtf16Coding = 0x08;
constexpr std::size_t kMostBytes = 140, kMostSeptets = 160;
constexpr std::size_t kMostDigits = 20;

constexpr std::string_view kDigits = "0123456789*#abc";

// Digits in pairs, the first in the low half.
bool put_address(Tpdu& out, std::string_view number, bool in_bytes) {
    const bool international = number.starts_with('+');
    if (international) number.remove_prefix(1);
    if (number.empty() || number.size() > kMostDigits) return false;
    if (number.find_first_not_of(kDigits) != std::string_view::npos) return false;
    const std::size_t pairs = (number.size() + 1) / 2;
    out.push_back(static_cast<std::uint8_t>(in_bytes ? pairs + 1 : number.size()));
    out.push_back(international ? kInternational : kUnknownNumber);
    for (std::size_t i = 0; i < number.size(); i += 2) {
        const std::size_t low = kDigits.find(number[i]);
        const std::size_t high = i + 1 < number.size() ? kDigits.find(number[i + 1]) : 0xF;
        out.push_back(static_cast<std::uint8_t>(high << 4 | low));
    }
    return true;
}

std::string read_digits(std::uint8_t type, std::span<const std::uint8_t> pairs, std::size_t count) {
    constexpr std::uint8_t kAlphanumeric = 0x50, kTypeBits = 0x70;
    if ((type & kTypeBits) == kAlphanumeric) {
        const auto septets = unpack(pairs, std::min(count * 4, pairs.size() * 8) / 7, 0);
        return septets ? from_septets(*septets) : std::string();
    }
    std::string number = type == kInternational ? "+" : "";
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint8_t digit = i % 2 == 0 ? pairs[i / 2] & 0xF : pairs[i / 2] >> 4;
        if (digit < kDigits.size()) number += kDigits[digit];
    }
    return number;
}

std::uint8_t swapped(int value) { return static_cast<std::uint8_t>(value % 10 << 4 | value / 10); }

void put_time(Tpdu& out, ServiceTime time) {
    using namespace std::chrono;
    constexpr std::uint8_t kWest = 0x08;
    const auto local = time.utc + minutes(15 * time.zone);
    const auto today = floor<days>(local);
    const year_month_day date(today);
    const hh_mm_ss clock(local - today);
    for (const int value :
         {int{date.year()} % 100, static_cast<int>(unsigned{date.month()}),
          static_cast<int>(unsigned{date.day()}), static_cast<int>(clock.hours().count()),
          static_cast<int>(clock.minutes().count()), static_cast<int>(clock.seconds().count())}) {
        out.push_back(swapped(value));
    }
    out.push_back(swapped(std::abs(time.zone)) | (time.zone < 0 ? kWest : 0));
}

std::string read_time(std::span<const std::uint8_t> stamp) {
    const auto value = [&](std::size_t i) { return (stamp[i] & 0xF) * 10 + (stamp[i] >> 4); };
    const int zone = (stamp[6] & 0x7) * 10 + (stamp[6] >> 4);
    char text[64];
    std::snprintf(text, sizeof text, "%02d/%02d/%02d,%02d:%02d:%02d%c%02d", value(0), value(1),
                  value(2), value(3), value(4), value(5), (stamp[6] & 0x8) != 0 ? '-' : '+', zone);
    return text;
}

struct UserData {
    std::uint8_t coding;
    std::uint8_t length;
    std::vector<std::uint8_t> bytes;
};

std::optional<UserData> code(std::string_view text) {
    if (const auto septets = to_septets(text)) {
        if (septets->size() > kMostSeptets) return std::nullopt;
        return UserData{kTextCoding, static_cast<std::uint8_t>(septets->size()), pack(*septets)};
    }
    auto bytes = to_utf16(text);
    if (!bytes || bytes->size() > kMostBytes) return std::nullopt;
    const auto length = static_cast<std::uint8_t>(bytes->size());
    return UserData{kUtf16Coding, length, std::move(*bytes)};
}

std::optional<Tpdu> deliver(std::uint8_t first, std::string_view from, const UserData& data,
                            ServiceTime time) {
    constexpr std::uint8_t kProtocol = 0;
    Tpdu out{first};
    if (!put_address(out, from, false)) return std::nullopt;
    out.insert(out.end(), {kProtocol, data.coding});
    put_time(out, time);
    out.push_back(data.length);
    out.insert(out.end(), data.bytes.begin(), data.bytes.end());
    return out;
}

enum class Alphabet { kSevenBit, kEightBit, kUtf16 };
Alphabet alphabet(std::uint8_t coding) {
    if (coding < 0x80) {
        constexpr Alphabet kByBits[] = {Alphabet::kSevenBit, Alphabet::kEightBit, Alphabet::kUtf16,
                                        Alphabet::kSevenBit};
        return kByBits[coding >> 2 & 3];
    }
    if (coding >= 0xF0) return (coding & 4) != 0 ? Alphabet::kEightBit : Alphabet::kSevenBit;
    return (coding & 0xF0) == 0xE0 ? Alphabet::kUtf16 : Alphabet::kSevenBit;
}

bool read_text(ByteReader& in, bool has_header, ShortMessage& out) {
    out.length = in.u8();
    auto data = in.rest();
    std::size_t header = 0;
    if (has_header) {
        if (data.empty()) return false;
        header = data[0] + std::size_t{1};
        if (header > data.size()) return false;
    }
    if (alphabet(out.coding) != Alphabet::kSevenBit) {
        if (out.length > data.size() || header > out.length) return false;
        out.text = hexadecimal(data.subspan(header, out.length - header));
        return true;
    }
    const std::size_t header_septets = (header * 8 + 6) / 7;
    if (header_septets > out.length) return false;
    const auto septets = unpack(data, out.length - header_septets, header_septets * 7);
    if (!septets) return false;
    out.text = from_septets(*septets);
    return true;
}

}  // namespace

std::vector<std::uint8_t> centre_field(std::string_view number) {
    Tpdu out;
    if (!put_address(out, number, true)) return {0};
    return out;
}

std::optional<Centre> read_centre(std::span<const std::uint8_t> message) {
    ByteReader in(message);
    const std::uint8_t length = in.u8();
    const auto address = in.bytes(length);
    if (!in.ok()) return std::nullopt;
    if (length < 2) return Centre{"", length + std::size_t{1}};
    const auto pairs = address.subspan(1);
    return Centre{read_digits(address[0], pairs, pairs.size() * 2), length + std::size_t{1}};
}

std::optional<Tpdu> deliver_text(std::string_view from, std::string_view text, ServiceTime time) {
    const auto data = code(text);
    if (!data) return std::nullopt;
    return deliver(ShortMessage::kDeliver | kNoMoreMessages, from, *data, time);
}

std::optional<Tpdu> deliver_push(std::string_view from, std::span<const std::uint8_t> data,
                                 ServiceTime time) {
    // Port 2948, from port 9200.
    UserData user{kDataCoding, 0, {6, 5, 4, 0x0B, 0x84, 0x23, 0xF0}};
    user.bytes.insert(user.bytes.end(), data.begin(), data.end());
    if (user.bytes.size() > kMostBytes) return std::nullopt;
    user.length = static_cast<std::uint8_t>(user.bytes.size());
    return deliver(ShortMessage::kDeliver | kNoMoreMessages | kHeaderPresent, from, user, time);
}

std::optional<Tpdu> submit_text(std::string_view to, std::string_view text) {
    constexpr std::uint8_t kReference = 0, kProtocol = 0;
    const auto data = code(text);
    Tpdu out{ShortMessage::kSubmit, kReference};
    if (!data || !put_address(out, to, false)) return std::nullopt;
    out.insert(out.end(), {kProtocol, data->coding, data->length});
    out.insert(out.end(), data->bytes.begin(), data->bytes.end());
    return out;
}

std::optional<ShortMessage> read_message(std::span<const std::uint8_t> tpdu) {
    ByteReader in(tpdu);
    const std::uint8_t first = in.u8();
    ShortMessage out;
    out.type = static_cast<ShortMessage::Type>(first & 3);
    if (out.type != ShortMessage::kDeliver) in.u8();  // reference
    const std::uint8_t digits = in.u8(), type = in.u8();
    const auto pairs = in.bytes((digits + 1) / 2);
    if (!in.ok()) return std::nullopt;
    out.number = read_digits(type, pairs, digits);

    constexpr std::size_t kStamp = 7;
    if (out.type == ShortMessage::kStatusReport) {
        const auto stamp = in.bytes(kStamp);
        if (!in.ok()) return std::nullopt;
        out.time = read_time(stamp);
        return out;
    }
    in.u8();  // protocol
    out.coding = in.u8();
    if (out.type == ShortMessage::kDeliver) {
        const auto stamp = in.bytes(kStamp);
        if (!in.ok()) return std::nullopt;
        out.time = read_time(stamp);
    } else {
        constexpr std::size_t kValidity[] = {0, 7, 1, 7};  // none, enhanced, relative, absolute
        in.skip(kValidity[first >> 3 & 3]);
    }
    const bool whole = read_text(in, (first & kHeaderPresent) != 0, out);
    return whole && in.ok() ? std::optional(out) : std::nullopt;
}

std::string hexadecimal(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", byte);
        text += digits;
    }
    return text;
}

std::uint8_t message_class(std::uint8_t coding) {
    constexpr std::uint8_t kNone = 4, kHasClass = 0x10;
    if (coding >= 0xF0) return coding & 3;
    return coding < 0x80 && (coding & kHasClass) != 0 ? coding & 3 : kNone;
}

}  // namespace modem
