// The DXI location service.
//
//     dxi_location.h  its calls, which modules and the firmware share
//     requests.cpp    the numbered requests of modules
//     service.cpp     the calls: their checks, then the client's `LocationAPI`
//     clients.h       the table of clients
//     reports.cpp     what comes back, by value or into a module's buffer
//     mailbox.h       where reports wait until a module has seen the one before
#pragma once

#include "dataservices/location/dxi/dxi_location.h"

void init_location_hal_test();  // start-up row: claims the block of requests

// In a callback of the firmware: the client that it is called for.
std::uint32_t dxi_loc_reported_client();
