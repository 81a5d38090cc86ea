// The drivers of the stack's interfaces: four links to the modem over one channel of the data
// multiplexer, the loopback, and the Ethernet of the USB cable.
#pragma once

#include <cstdint>

#include "core/memory/dsm/dsm.h"
#include "dataservices/netservice/port/protocols.h"

// ---- For the stack's start-up. Each fills the interface of that index: 1, or -1 without memory.

int rmnet_prepare(int index);
int rmnet_loopback_prepare(int index);
int rmnet_ecm_prepare(int index);

int rmnet_bam_open();      // 0, or the multiplexer's refusal
int rmnet_ecm_register();  // 0 or -1
// 0 or `kNoMemory`.
int rmnet_create_receive_pool();
int rmnet_create_log_pool();

// ---- For tethering

// `host` is the address in the USB descriptor. The module's own is that with its last byte less
// one, and "ecm5" forms its link-local address anew. Takes the stack lock. 0 or -1.
int rmnet_ecm_set_mac(const net::MacAddress& host);

// ---- The packet log

inline constexpr std::uint16_t kPacketLogCode = 0x11EB;

// Moves `length` bytes out of the packet into records of up to 256 bytes. 1; 0 when a record could
// not be had or the packet holds less.
int dpl_log_chunks(dsm_item_type** packet, std::uint32_t length, std::uint32_t identifier,
                   std::uint16_t sequence);
