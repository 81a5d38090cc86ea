// From the bytes of a short message to its payload.
#include <charconv>
#include <cstring>

#include "dataservices/iot_app/lwm2m/client/sms.h"

IOTAPP_LOG_SOURCE("sms_decode");

namespace {

constexpr std::uint8_t kHasHeader = 0x40;
constexpr std::uint8_t kFirstEightBitCoding = 4, kFirstOtherCoding = 8;
constexpr std::uint8_t kKindOfNumber = 0x70, kName = 0x50;
constexpr std::size_t kTimeStampSize = 7;
constexpr std::size_t kLongestSender = 32;
constexpr char kTooShort[] = "SMS_LOG :Buffer length is not enough.";

char sender[kLongestSender + 1];

int refuse(const char* reason) {
    LWM2M_LOG(ERROR, "%s", reason);
    return -1;
}

// A sender may choose a name freely, and its packed letters could look like anybody's digits.
void read_sender(ByteReader& in) {
    const std::size_t count = in.u8();
    LWM2M_LOG(HIGH, "SMS_LOG :SMS Number length : %d", count);
    const bool is_name = (in.u8() & kKindOfNumber) == kName;
    const auto pairs = in.bytes((count + 1) / 2);
    const std::size_t kept = in.ok() && !is_name ? std::min(count, kLongestSender) : 0;
    for (std::size_t i = 0; i < kept; ++i) sender[i] = '0' + (pairs[i / 2] >> i % 2 * 4 & 15);
    sender[kept] = '\0';
    LWM2M_LOG(HIGH, "SMS_LOG :SMS NUMBER : %s", sender);
}

int hand_out(std::span<const std::uint8_t> bytes, std::uint8_t** payload) {
    *payload = static_cast<std::uint8_t*>(lwm2m_malloc(bytes.size()));
    if (*payload == nullptr) return refuse("SMS_LOG :Failed to allocate memory");
    std::memcpy(*payload, bytes.data(), bytes.size());
    LWM2M_LOG(HIGH, "SMS_LOG : User data length is %d", bytes.size());
    return bytes.size();
}

char septet_at(std::span<const std::uint8_t> packed, std::size_t index) {
    const std::size_t byte = index * 7 / 8, shift = index * 7 % 8;
    const unsigned next = byte + 1 < packed.size() ? packed[byte + 1] : 0;
    return (packed[byte] | next << 8) >> shift & 0x7F;
}

// An odd last character is dropped, whatever it is.
int decode_text(ByteReader& in, std::uint8_t septets, std::uint8_t** payload) {
    const auto packed = in.bytes((septets * 7 + 7) / 8);
    std::uint8_t bytes[UINT8_MAX / 2 + 1] = {};
    bool is_sound = in.ok() && septets > 1;
    for (std::size_t i = 0; is_sound && i < septets / 2 * 2u; ++i) {
        const char character = septet_at(packed, i);
        std::uint8_t digit = 0;
        is_sound = std::from_chars(&character, &character + 1, digit, 16).ec == std::errc{};
        bytes[i / 2] = bytes[i / 2] << 4 | digit;
    }
    if (!is_sound) return refuse("SMS_LOG :Error in PDU decoding.");
    return hand_out(std::span(bytes, septets / 2), payload);
}

}  // namespace

int sms_decode_msg(const std::uint8_t* data, std::uint32_t length, std::uint8_t** payload,
                   bool starts_with_tpdu) {
    if (data == nullptr || length == 0 || payload == nullptr)
        return refuse("SMS_LOG :PCX message buffer is NULL or buffer length is less than zero.");
    *payload = nullptr;
    ByteReader in(data, length);
    if (!starts_with_tpdu) in.skip(in.u8());
    const std::uint8_t first = in.u8();
    if (!in.ok()) return refuse("SMS_LOG :Received buffer length is not enough.");
    if ((first & kHasHeader) == 0) return refuse("SMS_LOG :Message does not have UDH flag set.");

    read_sender(in);
    in.skip(1);  // the protocol
    const std::uint8_t scheme = in.u8(), coding = scheme & 15;
    LWM2M_LOG(HIGH, "SMS_LOG :Data coding scheme %d", scheme);
    if (coding >= kFirstOtherCoding)
        return refuse("SMS_LOG :Data coding scheme other than GSM 7-bit.and 8-bit");
    in.skip(kTimeStampSize);
    const std::uint8_t count = in.u8();
    if (!in.ok()) return refuse(kTooShort);
    if (count == 0) return refuse("SMS_LOG :User data length is zero ");

    if (coding < kFirstEightBitCoding) return decode_text(in, count, payload);
    const auto bytes = in.bytes(count);
    return in.ok() ? hand_out(bytes, payload) : refuse(kTooShort);
}

const char* lwm2m_client::sms_sender() { return sender; }
