// Keeps the location engine supplied with assistance data (predicted orbits), with the integrity
// file that refreshes them, and with the time.
//
//     orbd.cpp        the hooks, and the adapter that hears the engine
//     client.h        when to fetch what; client.cpp, assistance.cpp, integrity.cpp, time.cpp
//     download.h      the walk over the servers and the GET; address.h reads their URLs,
//                     connection.h carries it, user_agent.h names the device
//     sntp.h          the exchange with a time server
//     config.h        the settings;  items.h  times and daily counters in flash
#pragma once

namespace geon_orbd {

// Before the first location client exists. The rest is made when that comes, and then stays.
void install();

}  // namespace geon_orbd
