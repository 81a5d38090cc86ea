// Brings the IP stack up: its pools, interfaces, protocols, tasks and blocks of requests.
#pragma once

// Start-up row `data_nichestackinit`, after the multiplexer's and after `net::hooks` is filled.
// 0, or the result of the step that failed.
int data_nichestackinit();

namespace net {

bool is_up();  // that has ended

}  // namespace net
