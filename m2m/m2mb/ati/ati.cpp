#include "m2m/m2mb/ati/ati.h"

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "platform/bytes/ring.h"

constexpr std::uint32_t kBufferSize = 4096;

TRACE_SOURCE("m2mb_ati", TC_ATI);

using PortCallback = void (*)(std::uint32_t event, std::uint32_t value);

struct M2MB_ATI_T {
    std::uint32_t instance;
    std::uint32_t user_port;
    std::uint32_t saved_port;  // which the instance had before
    bool running;
    bool online;
    std::uint32_t last_read;       // in ticks; also when the output was empty
    ByteRing<kBufferSize> input;   // to the parser
    ByteRing<kBufferSize> output;  // from it
    PortCallback port_callback;
    M2MB_ATI_CALLBACK callback;
    void* user_data;
};

namespace {

constexpr std::uint32_t kInstances = 3;

M2MB_ATI_T* g_open[kInstances];

// A buffer holds one byte less than its size.
std::uint32_t room_in(const ByteRing<kBufferSize>& ring) { return ring.room() - 1; }

std::uint32_t put(ByteRing<kBufferSize>& ring, const void* data, std::uint32_t length) {
    return ring.write({static_cast<const std::uint8_t*>(data), std::min(length, room_in(ring))});
}

std::uint32_t take(ByteRing<kBufferSize>& ring, void* buffer, std::uint32_t length) {
    const std::uint32_t count = ring.peek({static_cast<std::uint8_t*>(buffer), length});
    ring.drop(count);
    return count;
}

M2MB_ATI_T* at_port(std::uint32_t lower_port) {
    const std::uint32_t instance = lower_port - VSD_LPORT_ATI0;
    return instance < kInstances ? g_open[instance] : nullptr;
}

// Somebody who only sends commands may leave the answers unread. Then what has no room is lost, and
// the commands run all the same.
bool is_neglected(const M2MB_ATI_T& interface) {
    constexpr std::uint32_t kPatienceTicks = 500;
    return interface.output.used() != 0 &&
           m2mb_os_getSysTicks() - interface.last_read > kPatienceTicks;
}

bool is_open(const M2MB_ATI_T* handle) {
    for (const M2MB_ATI_T* open : g_open) {
        if (handle != nullptr && handle == open) return true;
    }
    return false;
}

void tell(M2MB_ATI_T& interface, std::uint32_t event) {
    interface.callback(&interface, event, 0, nullptr, interface.user_data);
}

// ---- The port's side

int set_callback(std::uint32_t lower_port, PortCallback callback) {
    if (M2MB_ATI_T* interface = at_port(lower_port)) interface->port_callback = callback;
    return 0;
}

int transmit(std::uint32_t lower_port, const void* data, std::uint32_t length, bool) {
    M2MB_ATI_T* interface = at_port(lower_port);
    if (interface == nullptr) return VSD_NOT_ATTACHED;
    const bool loses_rest = is_neglected(*interface);
    if (interface->output.used() == 0) interface->last_read = m2mb_os_getSysTicks();
    std::uint32_t count = put(interface->output, data, length);
    const int taken = static_cast<int>(loses_rest ? length : count);
    if (count != 0) {
        interface->callback(interface, M2MB_ATI_RECEIVED, 2, &count, interface->user_data);
    }
    return taken;
}

int room(std::uint32_t lower_port) {
    const M2MB_ATI_T* interface = at_port(lower_port);
    if (interface == nullptr) return VSD_NOT_ATTACHED;
    return is_neglected(*interface) ? kBufferSize - 1
                                    : static_cast<int>(room_in(interface->output));
}

int receive(std::uint32_t lower_port, void* buffer, std::uint32_t length) {
    M2MB_ATI_T* interface = at_port(lower_port);
    return interface != nullptr ? static_cast<int>(take(interface->input, buffer, length))
                                : VSD_NOT_ATTACHED;
}

int waiting(std::uint32_t lower_port) {
    const M2MB_ATI_T* interface = at_port(lower_port);
    return interface != nullptr ? static_cast<int>(interface->input.used()) : VSD_NOT_ATTACHED;
}

int set_online(std::uint32_t lower_port, bool on) {
    M2MB_ATI_T* interface = at_port(lower_port);
    if (interface == nullptr || interface->online == on) return -1;
    interface->online = on;
    const std::uint32_t over = interface->running ? std::uint32_t{M2MB_ATI_IDLE} : 0;
    interface->running = false;
    tell(*interface, (on ? M2MB_ATI_ONLINE : M2MB_ATI_OFFLINE) | over);
    return 0;
}

int set_running(std::uint32_t lower_port, bool on) {
    M2MB_ATI_T* interface = at_port(lower_port);
    if (interface == nullptr || interface->running == on) return -1;
    interface->running = on;
    tell(*interface, on ? M2MB_ATI_RUNNING : M2MB_ATI_IDLE);
    return 0;
}

constexpr VSD_CARRIER_T kCarrier = {
    .set_callback = set_callback,
    .transmit = transmit,
    .room = room,
    .size = kBufferSize - 1,
    .receive = receive,
    .waiting = waiting,
    .set_online = set_online,
    .set_running = set_running,
    .configure = nullptr,
    .set_init = nullptr,
};

// ---- Taking the instance from its port

std::uint32_t user_port_of(std::int32_t instance) {
    std::uint32_t port = VSD_UPORT_NULL;
    m2mb_atp_get_port_map(nullptr, static_cast<std::uint32_t>(instance), &port, nullptr);
    return port;
}

std::uint32_t port_of(const M2MB_ATI_T& interface) { return VSD_LPORT_ATI0 + interface.instance; }

int take_port(M2MB_ATI_T& interface) {
    interface.saved_port = VSD_GetLowerPort(interface.user_port);
    if (VSD_Attach(interface.user_port, HW_ASC_NULL) < 0) {
        TRACE(ERROR, "m2mb_ati_init: detach ERROR");
        return m2mb::kFailed;
    }
    if (move_instance(interface.instance, port_of(interface)) == m2mb::kDone) return m2mb::kDone;
    TRACE(ERROR, "m2mb_ati_init: attach ERROR");
    move_instance(interface.instance, interface.saved_port);
    return m2mb::kFailed;
}

// A channel of the multiplexer may have taken the instance meanwhile; then it stays there.
int give_port_back(const M2MB_ATI_T& interface) {
    const std::uint32_t instance = interface.instance, saved_port = interface.saved_port;
    if (VSD_GetLowerPort(interface.user_port) != port_of(interface)) return m2mb::kDone;
    if (VSD_Attach(interface.user_port, HW_ASC_NULL) < 0) {
        TRACE(ERROR, "m2mb_ati_deinit: detach ERROR");
        return m2mb::kFailed;
    }
    if (move_instance(instance, saved_port) == m2mb::kDone) return m2mb::kDone;
    TRACE(ERROR, "m2mb_ati_deinit: reattach ERROR");
    return m2mb::kFailed;
}

}  // namespace

void m2mb_ati_start() { VSD_RegisterCarrier(VSD_LPORT_ATI0, &kCarrier); }

int m2mb_ati_init(M2MB_ATI_T** out, std::int32_t instance, M2MB_ATI_CALLBACK callback,
                  void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    if (instance < 0 || instance >= static_cast<std::int32_t>(kInstances)) {
        TRACE(ERROR, "m2mb_ati_init: invalid atInstance");
        return m2mb::kInvalid;
    }
    const std::uint32_t user_port = user_port_of(instance);
    if (user_port == VSD_UPORT_NULL) {
        TRACE(ERROR, "m2mb_ati_init: atInstance %d is not available in current PORTCFG",
              int(instance));
        return m2mb::kInvalid;
    }
    if (callback == nullptr) {
        TRACE(ERROR, "m2mb_ati_init: callback function not set");
        return m2mb::kInvalid;
    }
    auto made = m2mb::make<M2MB_ATI_T>();
    M2MB_ATI_T*& place = g_open[instance];
    if (made == nullptr || place != nullptr) return m2mb::kFailed;
    made->instance = static_cast<std::uint32_t>(instance);
    made->user_port = user_port;
    made->callback = callback;
    made->user_data = user_data;
    place = made.get();
    if (take_port(*made) != m2mb::kDone) {
        place = nullptr;
        return m2mb::kFailed;
    }
    *out = made.release();
    return m2mb::kDone;
}

int m2mb_ati_deinit(M2MB_ATI_T* handle) {
    if (!is_open(handle)) return m2mb::kInvalid;
    if (give_port_back(*handle) != m2mb::kDone) return m2mb::kFailed;
    if (!is_open(handle)) return m2mb::kInvalid;  // another task was faster
    g_open[handle->instance] = nullptr;
    m2mb_os_free(handle);
    return m2mb::kDone;
}

void m2mb_ati_release(M2MB_ATI_T* handle) {
    if (m2mb_ati_deinit(handle) != m2mb::kFailed || !is_open(handle)) return;
    g_open[handle->instance] = nullptr;
    m2mb_os_free(handle);
}

std::uint32_t m2mb_ati_way_back(std::uint32_t instance, std::uint32_t port) {
    M2MB_ATI_T* interface = instance < kInstances ? g_open[instance] : nullptr;
    if (interface == nullptr) return port;
    interface->saved_port = port;
    return port_of(*interface);
}

int m2mb_ati_send_cmd(M2MB_ATI_T* handle, const void* data, std::uint32_t length) {
    if (handle == nullptr || data == nullptr || length == 0) return m2mb::kInvalid;
    if (!is_open(handle) || handle->port_callback == nullptr || room_in(handle->input) < length) {
        return m2mb::kFailed;
    }
    put(handle->input, data, length);
    handle->port_callback(VSD_RECEIVED, handle->input.used());
    return m2mb::kDone;
}

std::uint32_t m2mb_ati_rcv_resp(M2MB_ATI_T* handle, void* buffer, std::uint32_t length) {
    if (buffer == nullptr || length == 0 || !is_open(handle)) return 0;
    const std::uint32_t count = take(handle->output, buffer, length);
    handle->last_read = m2mb_os_getSysTicks();
    // Output may wait for the room.
    if (count != 0 && handle->port_callback != nullptr) handle->port_callback(VSD_SENT, 0);
    return count;
}
