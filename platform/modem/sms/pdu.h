// Short messages as 3GPP TS 23.040 codes them. A message is a TPDU; where a service-centre address
// stands before it, its length comes first.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace modem {

using Tpdu = std::vector<std::uint8_t>;

// The address with its length in bytes before it; one zero byte for none. "+" makes it
// international.
std::vector<std::uint8_t> centre_field(std::string_view number);
// The number of the address at the beginning, and how many bytes it takes; nothing when it is cut
// short.
struct Centre {
    std::string number;
    std::size_t size;
};
std::optional<Centre> read_centre(std::span<const std::uint8_t> message);

struct ServiceTime {
    std::chrono::sys_seconds utc;
    std::int8_t zone = 0;  // quarter hours
};

// Nothing when the text is too long for one message or not UTF-8, or the number has other
// characters than digits, * and #, or more than 20 of them.
std::optional<Tpdu> deliver_text(std::string_view from, std::string_view text, ServiceTime time);
std::optional<Tpdu> deliver_push(std::string_view from, std::span<const std::uint8_t> data,
                                 ServiceTime time);
std::optional<Tpdu> submit_text(std::string_view to, std::string_view text);

struct ShortMessage {
    enum Type : std::uint8_t { kDeliver = 0, kSubmit = 1, kStatusReport = 2 };
    Type type;
    std::string number;
    std::string time;         // of a delivered one: "24/01/31,12:00:00+04"
    std::uint8_t coding = 0;  // data coding scheme
    std::string text;         // of other alphabets than the default one in hexadecimal digits
    std::uint8_t length = 0;  // of the user data, as the message tells it
};
// Nothing when it is cut short.
std::optional<ShortMessage> read_message(std::span<const std::uint8_t> tpdu);

std::string hexadecimal(std::span<const std::uint8_t> bytes);  // upper case

// The class 0 to 3 that a coding scheme tells, or 4: none.
std::uint8_t message_class(std::uint8_t coding);

}  // namespace modem
