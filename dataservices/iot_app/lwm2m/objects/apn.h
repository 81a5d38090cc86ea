// What the files of object 11 share: apn.cpp holds its resources and its file, apn_modem.cpp keeps
// the modem's profile in step, and apn_calls.cpp follows the data calls.
#pragma once

#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/iot_app/lwm2m/objects/secrets.h"

namespace lwm2m_client::apn {

enum PdnType : std::uint8_t { kPdnNonIp, kPdnIpv4, kPdnIpv6, kPdnIpv4v6 };

// These two in the order of their resources, 9 to 12 and 15 to 20.
enum Fact { kStartTime, kResult, kRejectCause, kEndTime, kFacts };
enum AddressList { kAddress, kPrefix, kMask, kGateway, kPrimaryDns, kSecondaryDns, kAddressLists };

// One attempt at a data call. The newest has the id 0.
struct Attempt {
    void set(Fact fact, std::uint32_t value) {
        has[fact] = true;
        facts[fact] = value;
    }

    Attempt* next;
    std::uint16_t id;
    std::uint8_t family;
    bool has[kFacts];
    std::uint32_t facts[kFacts];
};

struct KnownCall {
    dss_handle handle;  // 0: a free place
    std::uint8_t family;
};

struct Profile : lwm2m_instance {
    char name[51];
    bool is_apn_written;
    char apn[kLongestApn + 1];
    bool auto_select;
    bool is_enabled;
    std::uint8_t authentication;  // 0 PAP, 1 CHAP, 2 either, 3 none
    char user_name[kLongestCredential + 1];
    char secret[kLongestCredential + 1];
    char schedule[128];
    std::uint32_t vendor_link;
    std::uint8_t pdn_type;
    std::uint8_t written;  // `ApnWritten`

    SecretField<128> secret_field;

    KnownCall calls[8];  // of all servers that use it, the newest first
    Attempt* attempts;
    std::uint64_t bytes_sent, packets_sent, bytes_received;
    lwm2m_resinst_str* addresses[kAddressLists];  // entry 1 is for IPv6
};

std::uint8_t modem_authentication(const Profile& profile);

// Finds the modem's profile now and changes it a moment later, unless another change replaces this
// one. False when the modem cannot be asked.
[[nodiscard]] bool schedule_modem_change(const Profile& profile);
void cancel_modem_change(const Profile& profile);
void refresh_enable_status(Profile& profile);

// Many servers write no PDN type. The modem's profile has IP then, unless the client dials without.
void take_dialled_type(Profile& profile, std::uint8_t family);

void refresh_totals(Profile& profile);  // they stay as they are when a call cannot tell

}  // namespace lwm2m_client::apn
