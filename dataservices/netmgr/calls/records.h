// What the clients of data calls see, firmware and customer modules alike: events, parameters and
// the records of the answers.
#pragma once

#include <cstddef>
#include <cstdint>

using dss_handle = std::uint32_t;  // random; 0 is none

enum dss_event : std::uint32_t {
    DSS_EVT_NET_IS_CONN = 1,       // the call is up
    DSS_EVT_NET_NO_NET = 2,        // it is down, or could not be started
    DSS_EVT_NET_RECONFIGURED = 3,  // its addresses have changed
    DSS_EVT_NET_NEWADDR = 4,       // the second family of a dual-stack call is up
    DSS_EVT_NET_DELADDR = 5,       // one family is down, the other is not
    DSS_EVT_NIPD_DL_DATA_E = 6,    // non-IP data has arrived
};

struct dss_payload {
    std::uint8_t* data;  // null but for non-IP data
    std::uint32_t length;
};

// The payload is valid during the call. A module that has registered no pool gets null.
using dss_callback = void (*)(dss_handle handle, void* user_data, dss_event event,
                              dss_payload* payload);

// ---- Parameters of a call

enum dss_parameter : std::uint8_t {
    kDssProfile = 1,             // the index of a 3GPP profile
    kDssApn = 2,                 // 1 to 150 characters
    kDssUserName = 3,            // 1 to 127 characters
    kDssPassword = 4,            // likewise
    kDssAuthentication = 5,      // 0 none, 1 PAP, 2 CHAP, 3 either
    kDssProfile3gpp2 = 6,        // the index of a 3GPP2 profile
    kDssTechnology = 7,          // 1 UMTS, 2 CDMA; all else leaves it to the modem
    kDssIpVersion = 8,           // `kDssIpv4`, `kDssIpv6` or `kDssDualStack`
    kDssExtendedTechnology = 9,  // `kDssNonIpTechnology`
    kDssMoException = 10,        // a `dss_exception`
};

// A text ends at its length or at its first zero.
struct dss_value {
    const char* text;
    std::int32_t number;  // the value, or the length of the text
};

enum dss_ip_version : std::uint8_t {
    kDssNonIp = 2,
    kDssIpv4 = 4,
    kDssIpv6 = 6,
    kDssDualStack = 10
};
inline constexpr std::int32_t kDssAnyTechnology = 0;
inline constexpr std::int32_t kDssNonIpTechnology = 1;

// Data that the network lets pass even when it bars the rest.
enum dss_exception : std::uint8_t {
    kDssNoException = 0,
    kDssIpException = 1,
    kDssNonIpException = 2
};

// ---- Answers

enum dss_family_index : std::uint8_t { kDssIpv4Index = 0, kDssIpv6Index = 1, kDssNonIpIndex = 2 };

// {-2, -1} until the modem has given one; {255, 201} when it could not be asked.
struct dss_end_reason {
    static constexpr int kNetworkReason = 6;
    // The network has only the other family for this subscriber.
    bool is_never_offered() const {
        constexpr int kIpv4Only = 50, kIpv6Only = 51;
        return type == kNetworkReason && (code == kIpv4Only || code == kIpv6Only);
    }
    // The APN: barred by the operator, unknown, with wrong credentials, not subscribed. Or it has
    // no such PDN type (28), or only those with IP (57) or the one without (58).
    bool is_apn_refused() const {
        return type == kNetworkReason && (code == 8 || code == 27 || code == 28 || code == 29 ||
                                          code == 33 || code == 57 || code == 58);
    }

    std::int32_t type;
    std::int32_t code;
};

struct dss_address {
    std::uint32_t valid;
    alignas(8) std::uint8_t bytes[16];  // in network order; IPv4 uses the first four

    bool operator==(const dss_address&) const = default;
};

struct netmgr_addr_info {
    dss_address interface;
    std::uint32_t mask;  // IPv4: the netmask in network order; IPv6: the length of the prefix
    dss_address gateway;
    std::uint32_t gateway_prefix;
    dss_address primary_dns;
    dss_address secondary_dns;

    bool operator==(const netmgr_addr_info&) const = default;
};
static_assert(sizeof(netmgr_addr_info) == 112 && offsetof(netmgr_addr_info, gateway) == 32 &&
              offsetof(netmgr_addr_info, secondary_dns) == 88);

struct dss_statistics {
    std::uint32_t packets_sent;
    std::uint32_t packets_received;
    std::uint64_t bytes_sent;
    std::uint64_t bytes_received;
    std::uint32_t sent_dropped;
    std::uint32_t received_dropped;
};
static_assert(sizeof(dss_statistics) == 32);

// ---- Filters for exception data. What they say is between the caller and the modem.

struct dss_add_filters {
    std::uint32_t length;
    std::uint8_t filters[44884];
};
struct dss_added_filters {
    std::uint32_t result;  // the modem's
    std::uint32_t error;
    std::uint32_t accepted;
    std::uint8_t reserved[3076];
};
struct dss_remove_filters {
    std::uint32_t length;
    std::uint8_t filters[1020];
};
static_assert(sizeof(dss_add_filters) == 44888 && sizeof(dss_added_filters) == 3088 &&
              sizeof(dss_remove_filters) == 1024);
