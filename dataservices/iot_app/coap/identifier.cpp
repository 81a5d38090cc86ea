// The host that a device-identity certificate names must exist.
#include "dataservices/iot_app/coap/connection.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/netservice/dns/servers.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ssl/verify/uri.h"

IOTAPP_LOG_SOURCE("connection");

namespace {

constexpr int kFailed = -1;

int resolve(const char* host, std::uint32_t data_call, std::uint16_t family) {
    netmgr_addr_info addresses{};
    const dss_ip_version version = family == sock::kInet ? kDssIpv4 : kDssIpv6;
    if (const int error = dxi_DSS_Get_IP_Addr_per_family(data_call, &addresses, version)) {
        LWM2M_LOG(ERROR, "LWM2M_LOG : Failed to get primary and secondary DNS IP Address %d\n",
                  error);
        return kFailed;
    }
    char interface[20];
    if (dxi_DSS_Get_Device_Name(data_call, interface, sizeof interface) != kDssOk) {
        LWM2M_LOG(ERROR, "LWM2M_LOG : Fetching iface name failed \n");
        return kFailed;
    }
    const dns::Servers servers(sock::Family{family}, addresses.primary_dns,
                               addresses.secondary_dns);
    IOTAPP_LOG(HIGH, "COAP : Trying DNS resolve for %s on %s\n", host, interface);
    dxi_ip_address address{family, 0, {}};
    const int error = dns_resolve(host, &address, interface, servers);
    if (error != 0) {
        IOTAPP_LOG(ERROR, "COAP: DNS Server not resolved %d\n", error);
        return kFailed;
    }
    IOTAPP_LOG(HIGH, "COAP: Intentifer is resolved to %s\n",
               coap::text_of(family, address.address).data());
    return 0;
}

}  // namespace

int connection_parse_identifier(const char* identifier, std::uint32_t data_call,
                                std::uint16_t family) {
    if (identifier == nullptr || data_call == 0) {
        IOTAPP_LOG(ERROR, "COAP: identifier or ifname is null");
        return kFailed;
    }
    char buffer[64];
    const char* const host = connection_parse_uri(identifier, buffer);
    if (host == nullptr) return kFailed;
    if (family != sock::kInet && family != sock::kInet6) {
        LWM2M_LOG(ERROR, "Incorrect IP type %d \n", family);
        return kFailed;
    }
    if (std::uint8_t address[16]; net::inet_pton(family, host, address) != 0) {
        return resolve(host, data_call, family);
    }
    IOTAPP_LOG(HIGH, "COAP: identifier is IPv4 literal and no need to resolve further %s\n", host);
    return 0;
}
