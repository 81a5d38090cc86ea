#include "dataservices/netservice/iface/address.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "dataservices/netservice/port/port.h"

namespace {

constexpr int kNoAddress = 1;
constexpr unsigned kGroups = 8;

const char* last_error = "";

// Null when it is an address; else why it is none.
const char* parse_ipv4(std::string_view text, ip_addr& out) {
    if (text.find_first_not_of("0123456789.") != text.npos) {
        return "all chars must be digits (0-9) or dots (.)";
    }
    const auto dots = std::ranges::count(text, '.');
    if (dots < 1 || dots > 3) return "string must contain 1 - 3 dots (.)";

    // The first number is the first octet, and the others end at the last one.
    std::array<unsigned, 4> octets{};
    unsigned place = 0;
    for (const char character : text) {
        if (character == '.') {
            place = place == 0 ? 4 - dots : place + 1;
            continue;
        }
        octets[place] = octets[place] * 10 + (character - '0');
        if (octets[place] > 255) return "each number must be less than 255";
    }
    out = net::ipv4(octets[0], octets[1], octets[2], octets[3]);
    return nullptr;
}

struct Groups {
    std::array<std::uint16_t, kGroups> values{};
    unsigned count = 0;
};

// Groups with single colons between them.
const char* parse_groups(std::string_view text, Groups& groups) {
    for (bool more = !text.empty(); more;) {
        const std::size_t colon = text.find(':');
        std::string_view digits = text.substr(0, colon);
        more = colon != text.npos;
        if (more) text.remove_prefix(colon + 1);

        if (digits.starts_with("0x")) digits.remove_prefix(2);
        if (digits.empty()) return "must be hex numbers or colons";
        std::uint32_t value = 0;
        for (const char digit : digits) {
            value = value * 16 + net_hex_value(digit);
            if (!net_is_hex(digit) || value > 0xFFFF) return "must be hex numbers or colons";
        }
        if (groups.count == kGroups) return "internal";
        groups.values[groups.count++] = static_cast<std::uint16_t>(value);
    }
    return nullptr;
}

const char* parse_ipv6(std::string_view text, ip6_addr& out) {
    // It ends at a blank or control character, and at the name of its scope.
    const auto end =
        std::ranges::find_if(text, [](unsigned char c) { return c < '!' || c == '%'; });
    text = text.substr(0, end - text.begin());
    const auto colons = std::ranges::count(text, ':');
    const bool has_gap_at_end = text.starts_with("::") || text.ends_with("::");
    if (colons < 2 || colons > 7 + has_gap_at_end) return "must have 2-7 colons";

    const std::size_t gap = text.find("::");
    Groups front, back;
    if (text.starts_with(':') && gap != 0) {  // a leading colon is a group of zero
        front.count = 1;
    }
    const std::size_t first = front.count;
    if (const char* why = parse_groups(text.substr(0, gap).substr(first), front)) return why;
    if (gap == text.npos && front.count < kGroups) return "too short - missing colon?";
    if (gap != text.npos) {
        if (const char* why = parse_groups(text.substr(gap + 2), back)) return why;
    }
    std::copy_n(back.values.begin(), back.count, front.values.end() - back.count);
    out = net::ipv6(front.values);
    return nullptr;
}

}  // namespace

namespace net {

int inet_pton(int family, const char* text, void* out) {
    if (text == nullptr || out == nullptr) return kNoAddress;
    if (family == kIpv4) {
        ip_addr address;
        if (parse_ipv4(text, address) != nullptr) {
            last_error = "IPv4 address parse failure";
            return kNoAddress;
        }
        std::memcpy(out, &address, sizeof address);
        return kOk;
    }
    if (family == kIpv6) {
        ip6_addr address;
        if (const char* why = parse_ipv6(text, address)) {
            last_error = why;
            return kNoAddress;
        }
        std::memcpy(out, &address, sizeof address);
        return kOk;
    }
    last_error = "bad domain";
    return kFailed;
}

const char* inet_pton_error() { return last_error; }

char* inet_ntop(int family, const void* address, char* out, std::uint32_t size) {
    if (address == nullptr || out == nullptr || (family != kIpv4 && family != kIpv6))
        return nullptr;
    char text6[kIpv6TextSize];
    const char* text = family == kIpv4 ? ipv4_to_text(ByteReader(address, sizeof(ip_addr)).le32())
                                       : net_ip6_to_text(address, text6);
    return std::strlen(text) < size ? std::strcpy(out, text) : nullptr;
}

ip_addr inet_addr(const char* text) {
    ip_addr address = 0;
    return text != nullptr && parse_ipv4(text, address) == nullptr ? address : 0;
}

Ip6Text::Ip6Text(const ip6_addr& address) { net_ip6_to_text(&address, text); }

}  // namespace net

char* ipv4_to_text(ip_addr address) {
    static char text[18];
    std::snprintf(text, sizeof text, "%u.%u.%u.%u", net::octet(address, 0), net::octet(address, 1),
                  net::octet(address, 2), net::octet(address, 3));
    return text;
}

char* net_ip6_to_text(const void* address, char* out) {
    if (address == nullptr || out == nullptr) return nullptr;
    ByteReader in(address, sizeof(ip6_addr));
    std::array<std::uint16_t, kGroups> groups;
    for (std::uint16_t& group : groups) group = in.be16();
    const auto gap = std::ranges::find(groups, 0);
    const auto gap_end = std::find_if(gap, groups.end(), [](unsigned group) { return group != 0; });

    char* next = out;
    for (auto group = groups.begin(); group != groups.end(); ++group) {
        if (group == gap) next = std::fill_n(next, 2, ':');
        if (group >= gap && group < gap_end) continue;
        if (group != groups.begin() && group != gap_end) *next++ = ':';
        for (int shift = 12; shift >= 0; shift -= 4) {
            if (*group >> shift != 0 || shift == 0) *next++ = net_hex_digit(*group >> shift);
        }
    }
    *next = '\0';
    return out;
}

int net_ipaddr_is_valid(int family, const void* address) {
    if (address == nullptr) return 0;
    if (family == net::kIpv4) {
        const ip_addr value = ByteReader(address, sizeof(ip_addr)).le32();
        return value != 0 && value != net::kBroadcast && !net::is_multicast(value);
    }
    if (family != net::kIpv6) return 0;
    ByteReader in(address, sizeof(ip6_addr));
    const ip6_addr value = net::read_ip6(in);
    return !value.is_multicast() && !value.is_unspecified();
}

char net_hex_digit(unsigned value) { return "0123456789ABCDEF"[value & 0x0F]; }

bool net_is_hex(char character) { return character == '0' || net_hex_value(character) != 0; }

unsigned net_hex_value(char character) {
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'a' && character <= 'f') return character - 'a' + 10;
    if (character >= 'A' && character <= 'F') return character - 'A' + 10;
    return 0;
}

std::uint32_t net_hex_parse(const char* text) {
    text += std::strspn(text, " \t");
    std::uint32_t value = 0;
    for (; net_is_hex(*text) || *text == 'x'; ++text) {
        value = *text == 'x' ? 0 : value * 16 + net_hex_value(*text);
    }
    return value;
}
