// The DHCP server for the host on the USB cable. It gives out addresses in rising order, keeps ten
// leases, broadcasts every answer, and tells the DNS proxy its clients' names. A lease that has run
// out ends when another client needs its place.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/addresses.h"

// Gives "ecm5" the gateway's address, forgets the leases, and switches the server on. 0, or -1
// without that interface or for an address that it cannot have.
int dhcps_set_range(ip_addr gateway, ip_addr netmask, ip_addr first, ip_addr last,
                    std::uint32_t lease_s);

// Its clients keep their leases until others need the places: some hosts have another hardware
// address each time.
void dhcps_host_has_left();

void dhcps_enter_hooks();  // the stack's start-up then opens port 67
