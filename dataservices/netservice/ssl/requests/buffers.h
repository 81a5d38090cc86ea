// The three network requests by which modules get buffers of the stack.
#pragma once

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/owned.h"

namespace ssl {

extern const kron_dxi_handler kBufferRequests;
extern const dxi::Owned kModulePackets;

}  // namespace ssl
