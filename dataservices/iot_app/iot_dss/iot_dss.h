// Up to twelve data calls for clients in the firmware, each for one APN and family. A client holds
// its call from its start until it stops or releases it; others with that APN may go on. A worker
// starts and stops them on request, spaces the attempts by the client's retry times and waits for
// network service. It learns of the network from the framework's modem clients: call
// `device_info_clients_init` first.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/dss/dss.h"

struct iot_dss_call;

enum iot_dss_status : std::uint8_t {
    kIotDssConnected = 1,       // also after its addresses have changed
    kIotDssStopped = 2,         // as the client had asked
    kIotDssNoService = 4,       // told to every call
    kIotDssServiceBack = 8,     // likewise
    kIotDssFailed = 16,         // lost, or not started; the client may ask again
    kIotDssRetriesUsedUp = 32,  // no further attempt is made until it is registered anew
};

enum iot_dss_family : std::uint8_t { kIotDssIpv4 = 2, kIotDssIpv6 = 3, kIotDssNonIp = 11 };

// Runs in the worker, in the data-call manager's thread or in that of the modem's indications, with
// no lock held. It may call anything here.
using iot_dss_callback = void (*)(iot_dss_call* call, void* user_data, iot_dss_status status);

// Texts and retry times are copied.
struct iot_dss_params {
    iot_dss_callback callback = nullptr;
    const char* apn = nullptr;  // may be empty
    const char* user_name = nullptr;
    const char* password = nullptr;
    std::uint8_t authentication = 0;  // 0 leaves it unset
    void* user_data = nullptr;
    // With N times a call is tried N + 1 times; without any, whenever it is asked for.
    const std::uint32_t* retry_timeouts_s = nullptr;
    std::uint32_t retry_count = 0;
    std::uint8_t family = kIotDssIpv4;  // an unknown one is IPv6
};

int iot_dss_init();  // 0; only the first call does anything

iot_dss_call* iot_dss_register(const iot_dss_params* params);  // null when it cannot be done
// Asks for one attempt: 0, or -1 for a call that is not registered.
int iot_dss_start(iot_dss_call* call);
void iot_dss_stop(iot_dss_call* call);  // waits, as a request, until the call is up
void iot_dss_release(iot_dss_call* call);

dss_handle iot_dss_get_dss_handle(iot_dss_call* call);  // 0 for one that is not registered

// `count` records that the caller frees with `heap::free`, or null. A non-IP call has none, and is
// answered with a count of 1 by the second.
netmgr_addr_info* iot_dss_get_ip_addrs(iot_dss_call* call, std::uint32_t* count);
netmgr_addr_info* iot_dss_ip_info_by_apn(const char* apn, std::uint32_t* count,
                                         std::uint8_t family);

// Adds the packets and bytes of all registered APNs and families to `totals`, each counted once.
// These two answer 0 or -1.
int iot_dss_get_pkt_stats(dss_statistics* totals);
int iot_dss_get_device_name(iot_dss_call* call, char* buffer, int length);

// For the modem clients: network service is gone (0) or there.
void iot_dss_nas_status(int status);
