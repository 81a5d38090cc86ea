// The table of calls, as the clients' functions and the worker share it. Its lock is held only to
// read and write records: never while the DSS service or a client is called, nor over a pause.
#pragma once

#include <array>

#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/iot_dss/iot_dss.h"

struct iot_dss_call {
    std::uint32_t registration = 0;  // tells it from earlier users of the place; 0: it is free
    bool in_use = false;             // not yet while its registration is under way
    iot_dss_callback callback = nullptr;
    void* user_data = nullptr;
    dss_handle handle = 0;
    std::uint32_t last_event = 0;
    bool start_requested = false;
    bool stop_requested = false;
    bool stopped_on_request = false;

    heap::Ptr<char> apn, user_name, password;
    std::uint8_t authentication = 0;
    std::uint8_t family = 0;

    heap::Ptr<std::uint32_t> retry_timeouts_s;
    std::uint32_t retry_count = 0;
    std::uint32_t attempts = 0;         // since it was last up
    std::uint32_t retry_timeout_s = 0;  // between the last attempt and the next
    std::uint32_t last_retry_s = 0;     // uptime
    std::uint32_t connected_s = 0;      // likewise, for the last time

    bool is_up() const {
        return last_event == DSS_EVT_NET_IS_CONN || last_event == DSS_EVT_NET_RECONFIGURED;
    }
};

void iot_dss_net_event_cb(dss_handle handle, void* record, dss_event event, dss_payload* payload);

namespace iot_dss {

enum : std::uint32_t { kStartRequest = 1, kStopRequest = 2, kTimeOver = 4, kFullService = 8 };

struct Table {
    bool initialised;
    kron_mutex_t mutex;
    kron_signal_t signal;
    std::array<iot_dss_call, 12> calls;
    std::uint32_t registrations;
};
extern Table& table;

// Tells the client, unless that registration has ended. Without the lock.
void report(iot_dss_call& call, std::uint32_t registration, iot_dss_status status);

void work(void*);

inline void* as_pointer(dss_handle handle) { return reinterpret_cast<void*>(handle); }

}  // namespace iot_dss
