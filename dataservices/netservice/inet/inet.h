// Puts sockets on the IP stack: the one place that names the socket layer, TCP, UDP and the DNS
// client together, for the image and for tests.
#pragma once

namespace net {

// Fills their entries of `net::hooks` and of the protocol switch, before the stack starts. The
// source of random numbers is the caller's to enter.
void connect_sockets();

}  // namespace net
