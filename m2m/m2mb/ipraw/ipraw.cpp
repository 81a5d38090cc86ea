#include "m2m/m2mb/ipraw/ipraw.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "dataservices/netservice/raw/raw.h"
#include "dataservices/netservice/socket/socket.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_ipraw", TC_SOCKET);

struct M2MB_IPRAW_T {
    static constexpr int kClosed = -1;

    M2MB_IPRAW_CALLBACK callback;
    void* user_data;
    int descriptor = kClosed;
    std::uint32_t module;  // that has opened it; 0: the firmware
    std::uint16_t protocol;
    std::uint8_t ip_type;
    std::uint8_t cid;

    // The socket layer closes a module's sockets at its end, and the number may then be another's.
    int socket() const {
        return module == 0 || sock::kModuleSockets.owner(descriptor) == module ? descriptor
                                                                               : kClosed;
    }
};

namespace {

using Raw = M2MB_IPRAW_T;

constexpr std::uint32_t kStackSize = 0x4000;
constexpr std::uint32_t kPriority = 229;
constexpr std::uint32_t kPollMs = 1000;
constexpr int kSelectMs = 1;

struct {
    m2mb::StaticMutex mutex;
    M2MB_LIST_T* handles = nullptr;
    M2MB_OS_TASK_T* task = nullptr;
} g;

bool is_listed(const Raw* raw) { return m2mb_getIndexHandleList(g.handles, raw) >= 0; }

// Calls that wait work on a copy: the handle may go meanwhile. A closed one for an unknown handle.
Raw copy_of(const Raw* raw) {
    const Lock lock(g.mutex);
    return is_listed(raw) ? *raw : Raw{};
}

// ---- The context's address

template <typename Address>
bool bind_as(const Raw& raw) {
    Address own;
    return m2mb_pdp_get_my_ip(nullptr, raw.cid, raw.ip_type, &own.address) == m2mb::kDone &&
           dxi_bind(raw.socket(), &own, sizeof own) == 0;
}

bool bind_to_context(const Raw& raw) {
    return raw.ip_type == M2MB_PDP_IPV6 ? bind_as<dxi_sockaddr_in6>(raw)
                                        : bind_as<dxi_sockaddr_in>(raw);
}

// A new data call may have brought another address.
void follow_context(const Raw* raw) {
    const Lock lock(g.mutex);
    if (is_listed(raw)) bind_to_context(*raw);
}

// ---- The poll task

std::uint32_t bytes_waiting(int s) {
    dxi_fdset readable{};
    if (dxi_fd_set(s, &readable) != 0) return 0;
    if (dxi_select(&readable, nullptr, nullptr, kSelectMs) <= 0) return 0;
    std::uint32_t count = 0;
    if (dxi_getsockopt(s, sock::kSocketLevel, sock::kBytesToReceive, &count, sizeof count) != 0) {
        TRACE(ERROR, "dxi_getsockopt errno: %d\n", dxi_errno(s));
    }
    return count;
}

Raw* handle_at(int index) {
    const Lock lock(g.mutex);
    return static_cast<Raw*>(m2mb_GetHandleFromList(g.handles, index));
}

// A handle that is skipped, because another has gone meanwhile, has its turn a second later.
void _m2mb_ipraw_main_entry(void*) {
    for (;;) {
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kPollMs));
        for (int index = 0; Raw* raw = handle_at(index); ++index) {
            follow_context(raw);
            const std::uint32_t count = bytes_waiting(copy_of(raw).socket());
            const Lock lock(g.mutex);  // nobody closes it before its callback
            if (count == 0 || !is_listed(raw) || raw->callback == nullptr) continue;
            raw->callback(raw, M2MB_IPRAW_DATA, std::min<std::uint32_t>(count, UINT16_MAX),
                          raw->user_data);
        }
    }
}

bool has_task() {
    if (g.task != nullptr) return true;
    g.task = m2mb::make_task("IPRawTask", kPriority, kStackSize, _m2mb_ipraw_main_entry, nullptr);
    if (g.task == nullptr) {
        TRACE(ERROR, "IPRAW : Thread creation failed; error %d", M2MB_OS_NO_MEMORY);
        return false;
    }
    m2mb_os_taskSetItem(g.task, M2MB_OS_TASK_SEL_CMD_USER_DATA, "myIPRawTask");
    return true;
}

// ---- The socket

// A module's socket counts against the share of all modules.
int open_socket(const Raw& raw) {
    const int family = raw.ip_type == M2MB_PDP_IPV6 ? sock::kInet6 : sock::kInet;
    if (!sock::module_may_open()) return Raw::kClosed;
    // With any other protocol the stack keeps ICMP, TCP and UDP to itself.
    const int s = dxi_socket(family, sock::kRaw, sock::kAllProtocols);
    if (s == Raw::kClosed) return s;
    {
        const net::Locked locked;
        ip_raw_find(net_sock_of(s))->gets_copies = true;
    }
    if (raw.module == 0 || sock::kModuleSockets.adopt(s)) return s;
    dxi_socketclose(s);
    return Raw::kClosed;
}

template <typename Value>
bool set_option(const Raw& raw, sock::Option name, const Value& value) {
    return dxi_setsockopt(raw.descriptor, sock::kSocketLevel, name, &value, sizeof value) == 0;
}

bool prepare(const Raw& raw) {
    return bind_to_context(raw) && set_option(raw, sock::kHeaderIncluded, 1) &&
           set_option(raw, sock::kReceiveTimeout, dxi_timeval{raw.protocol, 0});
}

// The socket is not connected, so it is told the destination that the header names.
template <typename Address, unsigned kDestinationOffset>
int send_packet(int s, const void* packet, std::uint32_t length) {
    Address to;
    ByteReader header(static_cast<const std::uint8_t*>(packet), length);
    header.skip(kDestinationOffset);
    const auto destination = header.bytes(sizeof to.address);
    if (!header.ok()) return -1;
    std::memcpy(&to.address, destination.data(), destination.size());
    return dxi_sendto(s, packet, length, 0, &to, sizeof to);
}

}  // namespace

int m2mb_ipraw_init(Raw** out, M2MB_IPRAW_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    *out = nullptr;
    auto raw = m2mb::make<Raw>();
    if (raw == nullptr) return m2mb::kFailed;
    raw->callback = callback;
    raw->user_data = user_data;
    const Lock lock(g.mutex);
    if (!has_task() || m2mb_AddHandleIntoList(&g.handles, nullptr, raw.get()) != 1) {
        return m2mb::kFailed;
    }
    *out = raw.release();
    return m2mb::kDone;
}

int m2mb_ipraw_deinit(Raw* handle) {
    const Lock lock(g.mutex);
    const int index = m2mb_getIndexHandleList(g.handles, handle);
    if (index < 0) return m2mb::kFailed;
    dxi_socketclose(handle->socket());
    m2mb_DeleteHandleFromList(g.handles, index);
    m2mb_DestroyEmptyList(&g.handles);
    return m2mb::kDone;
}

int m2mb_ipraw_open(Raw* handle, std::uint8_t ip_type, std::uint16_t protocol, std::uint8_t cid) {
    const Lock lock(g.mutex);
    if (!is_listed(handle) || handle->descriptor != Raw::kClosed) return m2mb::kInvalid;
    if (cid == 0 || ip_type > M2MB_PDP_IPV6) return m2mb::kInvalid;
    handle->ip_type = ip_type;
    handle->protocol = protocol;
    handle->cid = cid;
    handle->module = dxi_calling_module();
    handle->descriptor = open_socket(*handle);
    return m2mb::done_if(handle->descriptor != Raw::kClosed && prepare(*handle));
}

int m2mb_ipraw_get(Raw* handle, std::uint8_t* ip_type, std::uint16_t* protocol, std::uint8_t* cid) {
    const Raw raw = copy_of(handle);
    if (raw.descriptor == Raw::kClosed) return m2mb::kInvalid;
    if (ip_type != nullptr) *ip_type = raw.ip_type;
    if (protocol != nullptr) *protocol = raw.protocol;
    if (cid != nullptr) *cid = raw.cid;
    return m2mb::kDone;
}

int m2mb_ipraw_send(Raw* handle, const void* packet, std::uint32_t length) {
    const Raw raw = copy_of(handle);
    if (packet == nullptr) return -1;
    return raw.ip_type == M2MB_PDP_IPV6
               ? send_packet<dxi_sockaddr_in6, 24>(raw.socket(), packet, length)
               : send_packet<dxi_sockaddr_in, 16>(raw.socket(), packet, length);
}

int m2mb_ipraw_recv(Raw* handle, void* buffer, std::uint32_t length) {
    return dxi_recv(copy_of(handle).socket(), buffer, length, 0);
}
