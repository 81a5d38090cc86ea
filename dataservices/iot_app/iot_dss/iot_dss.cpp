#include <algorithm>
#include <cstring>
#include <utility>

#include "core/kernel/start_thread.h"
#include "core/services/time/time.h"
#include "dataservices/iot_app/iot_dss/table.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("iotapp_dss_util");

using namespace iot_dss;

namespace {

constexpr std::uint16_t kPriority = 180;
constexpr std::uint32_t kStackSize = 16384;

// It is never destroyed: the heap may be gone before it.
constinit union Storage {
    Table table{};
    ~Storage() {}
} storage;

// False without memory. Nothing is copied as nothing.
template <class T>
bool copy(heap::Ptr<T>& to, const T* from, std::size_t count) {
    if (from == nullptr || count == 0) return true;
    to.reset(static_cast<T*>(heap::calloc(count, sizeof(T))));
    if (to != nullptr) std::copy_n(from, count, to.get());
    return to != nullptr;
}

bool copy(heap::Ptr<char>& to, const char* text) {
    return text == nullptr || copy(to, text, std::strlen(text) + 1);
}

iot_dss_call* reserve() {
    Lock lock(table.mutex);
    const auto call = std::ranges::find(table.calls, 0u, &iot_dss_call::registration);
    if (call == table.calls.end()) return nullptr;
    call->registration = ++table.registrations;
    return &*call;
}

bool fill(iot_dss_call& call, const iot_dss_params& params) {
    call.callback = params.callback;
    call.user_data = params.user_data;
    call.authentication = params.authentication;
    call.family = params.family;
    call.retry_count = params.retry_timeouts_s != nullptr ? params.retry_count : 0;
    return copy(call.apn, params.apn) && copy(call.user_name, params.user_name) &&
           copy(call.password, params.password) &&
           copy(call.retry_timeouts_s, params.retry_timeouts_s, call.retry_count);
}

void clear(iot_dss_call& call) {
    if (call.password != nullptr)
        std::fill_n(call.password.get(), std::strlen(call.password.get()), 0);
    // The copies are freed behind the record's change: freeing may let others run.
    const iot_dss_call old = std::exchange(call, {});
}

bool set(const iot_dss_call& call, dss_parameter parameter, int number,
         const char* text = nullptr) {
    const dss_value value{text, number};
    return dxi_DSS_Set_Data_Call_Param(call.handle, parameter, &value) == kDssOk;
}

void set_family(const iot_dss_call& call) {
    if (call.family == kIotDssNonIp) {
        LWM2M_LOG(HIGH, "iot_dss : Setting extended tech preference to %d\n", kDssNonIpTechnology);
        if (set(call, kDssExtendedTechnology, kDssNonIpTechnology)) return;
        return IOTAPP_LOG(ERROR, "iot_dss : Setting extended tech preference to %d failed\n",
                          kDssNonIpTechnology);
    }
    const int version = call.family == kIotDssIpv4 ? kDssIpv4 : kDssIpv6;
    LWM2M_LOG(HIGH, "iot_dss : Set IP Version to %d\n", version);
    if (!set(call, kDssIpVersion, version)) {
        IOTAPP_LOG(ERROR, "iot_dss : Set IP Version to %d failed\n", version);
    }
}

void set_credentials(const iot_dss_call& call) {
    if (call.authentication != 0) {
        LWM2M_LOG(HIGH, "iot_dss : Setting authentication to %d\n", call.authentication);
        if (!set(call, kDssAuthentication, call.authentication)) {
            IOTAPP_LOG(ERROR, "iot_dss : Setting authentication to %d failed\n",
                       call.authentication);
        }
    }
    if (const char* user = call.user_name.get()) {
        LWM2M_LOG(HIGH, "iot_dss : Setting username to %s\n", user);
        if (!set(call, kDssUserName, std::strlen(user) + 1, user)) {
            IOTAPP_LOG(ERROR, "iot_dss : Setting username to %s failed\n", user);
        }
    }
    if (const char* password = call.password.get()) {
        LWM2M_LOG(HIGH, "iot_dss : Setting password\n");
        if (!set(call, kDssPassword, std::strlen(password) + 1, password)) {
            IOTAPP_LOG(ERROR, "iot_dss : Setting password failed\n");
        }
    }
}

void iot_dss_set_call_params(const iot_dss_call& call) {
    LWM2M_LOG(HIGH, "iot_dss : Setting parameters for dss_hndl %p\n", as_pointer(call.handle));
    LWM2M_LOG(HIGH, "iot_dss : Setting tech preference to %d\n", kDssAnyTechnology);
    if (!set(call, kDssTechnology, kDssAnyTechnology)) {
        IOTAPP_LOG(ERROR, "iot_dss : Setting tech preference to %d failed\n", kDssAnyTechnology);
    }
    set_family(call);
    const char* apn = call.apn.get();
    LWM2M_LOG(HIGH, "iot_dss : Setting APN to %s\n", apn);
    if (!set(call, kDssApn, std::strlen(apn), apn)) {
        IOTAPP_LOG(ERROR, "iot_dss : Setting APN to %s failed\n", apn);
    }
    set_credentials(call);
}

netmgr_addr_info* addresses_of(dss_handle handle, std::uint32_t* count) {
    const std::uint32_t found = dss_wrap_get_ip_addr_count(handle);
    heap::Ptr<netmgr_addr_info> records(
        static_cast<netmgr_addr_info*>(heap::calloc(found, sizeof(netmgr_addr_info))));
    if (records == nullptr || dxi_DSS_Get_IP_Addr(handle, records.get(), found) != kDssOk) {
        return nullptr;
    }
    *count = found;
    return records.release();
}

dss_handle handle_of_apn(const char* apn, std::uint8_t family) {
    Lock lock(table.mutex);
    for (iot_dss_call& call : table.calls) {
        if (!call.in_use || call.family != family || std::strcmp(call.apn.get(), apn) != 0)
            continue;
        LWM2M_LOG(HIGH, "iot_dss : APN matched with one of the existing contexts[0x%x]",
                  reinterpret_cast<std::uint32_t>(&call));
        return call.handle;
    }
    return 0;
}

// The service counts by APN and family, so one call of each is asked. 0 for the others.
auto counted_handles() {
    std::array<dss_handle, std::tuple_size_v<decltype(table.calls)>> handles{};
    Lock lock(table.mutex);
    for (const iot_dss_call& call : table.calls) {
        const auto is_alike = [&](const iot_dss_call& other) {
            return other.in_use && other.family == call.family &&
                   std::strcmp(other.apn.get(), call.apn.get()) == 0;
        };
        if (call.in_use && &*std::ranges::find_if(table.calls, is_alike) == &call) {
            handles[&call - table.calls.begin()] = call.handle;
        }
    }
    return handles;
}

iot_dss_status note_event(iot_dss_call& call, dss_event event) {
    const char* name = event == DSS_EVT_NET_IS_CONN  ? "CONN"
                       : event == DSS_EVT_NET_NO_NET ? "NO_NET"
                                                     : "RECONFIG";
    LWM2M_LOG(HIGH,
              "iot_dss : %s event received - APN(%s), hndl(%p), dss_hndl(%p), ip_family(%d)\n",
              name, call.apn.get(), &call, as_pointer(call.handle), call.family);
    call.last_event = event;
    if (event == DSS_EVT_NET_NO_NET) {
        // A stop that has waited for the worker is no longer needed.
        const bool was_stopping = std::exchange(call.stop_requested, false);
        if (!std::exchange(call.stopped_on_request, false) && !was_stopping) return kIotDssFailed;
        // A start that was asked for behind the stop has waited for this.
        if (call.start_requested) kron_signal_set(&table.signal, kStartRequest);
        return kIotDssStopped;
    }
    if (event == DSS_EVT_NET_IS_CONN) {
        const std::uint32_t before = std::exchange(call.connected_s, time_get_uptime_secs());
        const bool has_lasted = before == 0 || call.connected_s - before >= kDssLastingSeconds;
        call.retry_timeout_s =
            has_lasted || call.retry_count == 0 ? 0 : call.retry_timeouts_s.get()[0];
        call.attempts = 0;
        call.stopped_on_request = false;
        if (call.stop_requested) kron_signal_set(&table.signal, kStopRequest);
    }
    return kIotDssConnected;
}

}  // namespace

Table& iot_dss::table = storage.table;

void iot_dss::report(iot_dss_call& call, std::uint32_t registration, iot_dss_status status) {
    if (call.in_use && call.registration == registration)
        call.callback(&call, call.user_data, status);
}

void iot_dss_net_event_cb(dss_handle handle, void* record, dss_event event, dss_payload*) {
    if (event < DSS_EVT_NET_IS_CONN || event > DSS_EVT_NET_RECONFIGURED) return;
    auto& call = *static_cast<iot_dss_call*>(record);
    std::uint32_t registration;
    iot_dss_status status;
    {
        Lock lock(table.mutex);
        if (!call.in_use || call.handle != handle) return;
        registration = call.registration;
        status = note_event(call, event);
    }
    report(call, registration, status);
}

int iot_dss_init() {
    if (table.initialised) return 0;
    kron_signal_init(&table.signal);
    kron_pimutex_init(&table.mutex);
    table.initialised = true;
    iotapp_pcx_listeners.nas_status = iot_dss_nas_status;
    dxi_DSS_Init(0);
    LWM2M_LOG(HIGH, "iot_dss : Data call management module initialized\n");
    kron_thread_t worker;
    start_thread(&worker, "iot_dss", kPriority, kStackSize, work);
    return 0;
}

iot_dss_call* iot_dss_register(const iot_dss_params* params) {
    if (!table.initialised || params == nullptr || params->apn == nullptr ||
        params->callback == nullptr) {
        return nullptr;
    }
    iot_dss_call* call = reserve();
    if (call == nullptr) return nullptr;
    if (!fill(*call, *params) ||
        dxi_DSS_Get_Data_Srvc_Hndl(iot_dss_net_event_cb, call, &call->handle) != kDssOk) {
        IOTAPP_LOG(ERROR, "iot_dss : Registering with the data call management module failed\n");
        clear(*call);
        return nullptr;
    }
    iot_dss_set_call_params(*call);
    Lock lock(table.mutex);
    call->in_use = true;
    return call;
}

int iot_dss_start(iot_dss_call* call) {
    if (call == nullptr) return -1;
    Lock lock(table.mutex);
    if (!call->in_use) return -1;
    LWM2M_LOG(HIGH, "iot_dss : Signal start datacall for apn %s\n", call->apn.get());
    call->start_requested = true;
    kron_signal_set(&table.signal, kStartRequest);
    return 0;
}

void iot_dss_stop(iot_dss_call* call) {
    if (call == nullptr) return;
    Lock lock(table.mutex);
    if (!call->in_use) return;
    // A start that found the call up would bring it back at the worker's next pass.
    if (call->is_up()) call->start_requested = false;
    call->stop_requested = true;
    kron_signal_set(&table.signal, kStopRequest);
}

void iot_dss_release(iot_dss_call* call) {
    if (call == nullptr) return;
    dss_handle handle;
    {
        Lock lock(table.mutex);
        if (!call->in_use) return;
        handle = call->handle;
        clear(*call);
    }
    dxi_DSS_Rel_Data_Srvc_Hndl(handle);
}

dss_handle iot_dss_get_dss_handle(iot_dss_call* call) {
    if (call == nullptr) return 0;
    Lock lock(table.mutex);
    return call->in_use ? call->handle : 0;
}

netmgr_addr_info* iot_dss_get_ip_addrs(iot_dss_call* call, std::uint32_t* count) {
    const dss_handle handle = iot_dss_get_dss_handle(call);
    return handle == 0 || count == nullptr ? nullptr : addresses_of(handle, count);
}

netmgr_addr_info* iot_dss_ip_info_by_apn(const char* apn, std::uint32_t* count,
                                         std::uint8_t family) {
    if (!table.initialised || apn == nullptr || count == nullptr) {
        IOTAPP_LOG(ERROR, "iot_dss :apn/ipcount is NULL");
        return nullptr;
    }
    LWM2M_LOG(HIGH, "iot_dss : Retreive IP information associated with APN - %s\n", apn);
    const dss_handle handle = handle_of_apn(apn, family);
    if (handle == 0) {
        IOTAPP_LOG(ERROR, "iot_dss : No APN matches with the internal existing contexts");
        return nullptr;
    }
    LWM2M_LOG(HIGH, "iot_dss : Retreive IP information associated with APN - %s, handle[0x%x]\n",
              apn, handle);
    if (family != kIotDssNonIp) return addresses_of(handle, count);
    *count = 1;
    return nullptr;
}

int iot_dss_get_pkt_stats(dss_statistics* totals) {
    if (!table.initialised || totals == nullptr) return -1;
    for (const dss_handle handle : counted_handles()) {
        if (handle == 0) continue;
        dss_statistics counts;
        if (dxi_DSS_Get_Pkt_Stats(handle, &counts) != kDssOk) return -1;
        totals->packets_sent += counts.packets_sent;
        totals->packets_received += counts.packets_received;
        totals->bytes_sent += counts.bytes_sent;
        totals->bytes_received += counts.bytes_received;
    }
    return 0;
}

int iot_dss_get_device_name(iot_dss_call* call, char* buffer, int length) {
    if (call == nullptr || buffer == nullptr || length < 1) return -1;
    dss_handle handle;
    {
        Lock lock(table.mutex);
        if (!call->in_use) return -1;
        handle = call->handle;
        LWM2M_LOG(HIGH, "iot_dss : Retrieve the iFace name for APN %s dss_hndl %p\n",
                  call->apn.get(), as_pointer(handle));
    }
    return dxi_DSS_Get_Device_Name(handle, buffer, length) == kDssOk ? 0 : -1;
}

void iot_dss_nas_status(int status) {
    if (!table.initialised) return;
    for (iot_dss_call& call : table.calls) {
        report(call, call.registration, status != 0 ? kIotDssServiceBack : kIotDssNoService);
    }
    LWM2M_LOG(HIGH, "NAS service status : %d\n", status);
    if (status != 0) kron_signal_set(&table.signal, kFullService);
}
