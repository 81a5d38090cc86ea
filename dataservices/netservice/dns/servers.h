// Whose name servers are asked.
//
// A lookup asks those that are passed with it, and nobody else's: a client that has a data call
// passes the call's. Without any it asks those of the interface, which `dxi_Net_DNSc_Add_Server`
// and its kin keep for everybody (dxi_dns.h).
#pragma once

#include <array>
#include <span>

#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/socket/endpoint.h"

namespace dns {

class Servers {
  public:
    Servers() = default;
    // Of a data call's records, such as `dss_address`.
    template <typename... Records>
    explicit Servers(sock::Family family, const Records&... records) {
        ((records.valid ? add(family, records.bytes) : void()), ...);
    }
    // In network order. What is no host's address, such as zeros, is left out; so is a fifth one,
    // and one that is there already.
    void add(sock::Family family, const void* address);

    bool empty() const { return count_ == 0; }
    std::span<const sock::Address> all() const { return {all_.data(), count_}; }

  private:
    std::array<sock::Address, DNS_SLOTS> all_;
    std::size_t count_ = 0;
};

}  // namespace dns

// As `dxi_Net_DNSc_Reshost_on_iface`, with these servers. It starts the client if need be.
int dns_resolve(const char* name, dxi_ip_address* address, const char* interface,
                const dns::Servers& servers);
