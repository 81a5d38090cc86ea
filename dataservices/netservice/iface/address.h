// Addresses as texts, and which of them an interface or a peer can have.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/protocols.h"

namespace net {

inline constexpr std::uint32_t kIpv4TextSize = 16;  // with the final zero
inline constexpr std::uint32_t kIpv6TextSize = 40;

// These three are not the C library's: the families are `kIpv4` and `kIpv6`, and 0 is success.

// Writes 4 or 16 bytes. 0; 1 when the text is no address, or for a null argument; -1 for another
// family. "10.1" is 10.0.0.1, and "10.1.2" is 10.0.1.2.
int inet_pton(int family, const char* text, void* out);
const char* inet_pton_error();  // why the last text was refused
// `out`; null when the text does not fit, or for another family.
char* inet_ntop(int family, const void* address, char* out, std::uint32_t size);
ip_addr inet_addr(const char* text);  // 0 when it is no address

// For a log line: `MSG_TEXT(kMsgLow, "to %s", net::Ip6Text(address).text)`.
struct Ip6Text {
    explicit Ip6Text(const ip6_addr& address);
    char text[kIpv6TextSize];
};

}  // namespace net

// In one buffer for all callers: copy it before the next kernel call.
char* ipv4_to_text(ip_addr address);
// Upper case, the first run of zero groups as "::". `out` holds `kIpv6TextSize`; null for null.
char* net_ip6_to_text(const void* address, char* out);

// 1 for a unicast address: not all zeros, not all ones, no multicast group.
int net_ipaddr_is_valid(int family, const void* address);

char net_hex_digit(unsigned value);  // of the low four bits
bool net_is_hex(char character);
unsigned net_hex_value(char character);  // 0 when it is no hex digit
// Skips blanks and tabs, begins again behind an "x", and ends at the first other character.
std::uint32_t net_hex_parse(const char* text);
