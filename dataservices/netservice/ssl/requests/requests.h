// The TLS layer's requests of modules, and its places in the IP stack.
#pragma once

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/owned.h"

extern const kron_dxi_handler dxi_SSL_Handler;

namespace ssl {

// What modules have made, for every service that is handed such a handle by one.
extern const dxi::Owned kModuleObjects;
extern const dxi::Owned kModuleConnections;

// Fills the TLS layer's entries of `net::hooks` and `sock::tls`. Before the stack starts.
void enter_hooks();

}  // namespace ssl
