// Name resolution.
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/dns/requests.h"
#include "m2m/sdk/library/module.h"

int dxi_Net_DNSc_Is_Started() { return module::request(kDxiDnsIsStarted); }
int dxi_Net_DNSc_Command(int command) { return module::request(kDxiDnsCommand, command); }
int dxi_Net_DNSc_Set_Client_Timeout(std::uint32_t ms) {
    return module::request(kDxiDnsSetTimeout, ms);
}

int dxi_Net_DNSc_Reshost(const char* name, dxi_ip_address* address) {
    return module::request(kDxiDnsResolve, name, address);
}
int dxi_Net_DNSc_Reshost_on_iface(const char* name, dxi_ip_address* address,
                                  const char* interface) {
    return module::request(kDxiDnsResolveOnInterface, name, address, interface);
}
int dxi_gethostbyname(const char* name, dxi_hostent* entry) {
    return module::request(kDxiGetHostByName, name, entry);
}
int dxi_gethostbyname2(const char* name, int family, dxi_hostent* entry) {
    return module::request(kDxiGetHostByName2, name, family, entry);
}

int dxi_Net_DNSc_Get_Server_List_on_iface(dxi_ip_address* list, unsigned row) {
    return module::request(kDxiDnsServerList, list, row);
}
int dxi_Net_DNSc_Get_Server_Index(const char* address, std::uint32_t* slot, const char* interface) {
    return module::request(kDxiDnsServerIndex, address, slot, interface);
}
int dxi_Net_DNSc_Add_Server(const char* address, unsigned slot) {
    return module::request(kDxiDnsAddServer, address, slot);
}
int dxi_Net_DNSc_Add_Server_on_iface(const char* address, unsigned slot, const char* interface) {
    return module::request(kDxiDnsAddServerOnInterface, address, slot, interface);
}
int dxi_Net_DNSc_Del_Server(unsigned slot) { return module::request(kDxiDnsDeleteServer, slot); }
int dxi_Net_DNSc_Del_Server_on_iface(unsigned slot, const char* interface) {
    return module::request(kDxiDnsDeleteServerOnInterface, slot, interface);
}
