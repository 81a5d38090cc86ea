#include <algorithm>
#include <new>

#include "core/kernel/threads.h"
#include "core/mproc/pcx/framework.h"

namespace {

std::uint32_t find_servers(pcx_service_object service, std::uint32_t instance,
                           std::span<ipc::ServerRecord> out) {
    return ipc::find_servers(pcx_idl_service_id(service), instance, out);
}

bool is_up(pcx_service_object service) { return find_servers(service, kPcxAnyInstance, {}) != 0; }

bool serves(ipc::Address address, pcx_service_object service) {
    ipc::ServerRecord servers[16];
    const std::uint32_t count = find_servers(service, kPcxAnyInstance, servers);
    const auto known = std::span(servers).first(std::min<std::size_t>(count, std::size(servers)));
    return std::ranges::any_of(known,
                               [&](const auto& server) { return server.address == address; });
}

pcx_service_info info_of(const ipc::ServerRecord& server) {
    return {server.server.service, server.server.instance, server.address.node, server.address.port,
            0};
}

void put_on_list(pcx_client* client) {
    const Lock lock(pcx::mutex());
    pcx::add_client(client);
}

}  // namespace

pcx_client* pcx::make_client(pcx_service_object service) {
    void* block = heap::malloc(sizeof(pcx_client));
    if (block == nullptr) return nullptr;
    auto* client = new (block) pcx_client{};
    client->service = service;
    return client;
}

std::int32_t pcx_client_get_service_list(pcx_service_object service, pcx_service_info* list,
                                         std::uint32_t* entries, std::uint32_t* services) {
    if (service == nullptr || (list != nullptr && entries == nullptr)) return kPcxBadArgument;
    ipc::ServerRecord servers[16];
    const std::uint32_t count = find_servers(service, kPcxAnyInstance, servers);
    if (services != nullptr) *services = count;
    if (entries == nullptr) return count == 0 ? kPcxNoServer : kPcxOk;

    const std::uint32_t room = list == nullptr ? 0 : *entries;
    *entries = std::min<std::uint32_t>({count, room, std::size(servers)});
    std::transform(servers, servers + *entries, list, info_of);
    return count == 0 ? kPcxNoServer : kPcxOk;
}

std::int32_t pcx_client_get_any_service(pcx_service_object service, std::uint32_t instance,
                                        pcx_service_info* out) {
    if (service == nullptr || out == nullptr) return kPcxBadArgument;
    ipc::ServerRecord server;
    if (find_servers(service, instance, {&server, 1}) == 0) return kPcxNoServer;
    *out = info_of(server);
    return kPcxOk;
}

std::int32_t pcx_client_notifier_init(pcx_service_object service, pcx_os_params* params,
                                      pcx_client_handle* out) {
    if (service == nullptr || out == nullptr) return kPcxBadArgument;
    pcx_client* notifier = pcx::make_client(service);
    if (notifier == nullptr) return kPcxNoMemory;
    pcx::open_params(params);
    notifier->params = params;
    *out = notifier;  // whom the signal wakes may use it before this returns
    put_on_list(notifier);
    if (is_up(service)) pcx::raise(params);
    return kPcxOk;
}

std::int32_t pcx_client_register_notify_cb(pcx_client_handle notifier,
                                           pcx_client_notify_cb callback, void* data) {
    pcx_service_object service = nullptr;
    {
        const Lock lock(pcx::mutex());
        if (!pcx::is_client(notifier)) return kPcxBadHandle;
        notifier->notify = callback;
        notifier->notify_data = data;
        service = notifier->service;
    }
    if (callback != nullptr && is_up(service)) callback(notifier, data, kPcxServiceUp);
    return kPcxOk;
}

std::int32_t pcx_client_init(const pcx_service_info* info, pcx_service_object service,
                             pcx_client_ind_cb indication, void* data, pcx_os_params*,
                             pcx_client_handle* out) {
    if (info == nullptr || service == nullptr || out == nullptr ||
        info->service != pcx_idl_service_id(service)) {
        return kPcxBadArgument;
    }
    pcx_client* client = pcx::make_client(service);
    if (client == nullptr) return kPcxNoMemory;
    client->server = {info->node, info->port};
    client->indication = indication;
    client->indication_data = data;
    client->port.open(pcx::inbox());
    put_on_list(client);
    // From now on a server that goes is noticed; this one may have gone before.
    if (!serves(client->server, service)) {
        pcx_client_release(client);
        return kPcxNoServer;
    }
    *out = client;
    return kPcxOk;
}

std::int32_t pcx_client_init_instance(pcx_service_object service, std::uint32_t instance,
                                      pcx_client_ind_cb indication, void* data,
                                      pcx_os_params* params, std::uint32_t timeout_ms,
                                      pcx_client_handle* out) {
    pcx_os_params up{};
    pcx_client_handle notifier = nullptr;
    std::int32_t result = pcx_client_notifier_init(service, &up, &notifier);
    if (result != kPcxOk) return result;

    if (timeout_ms != 0xFFFFFFFF) pcx_os_signal_start_timer(&up, timeout_ms);
    for (;;) {
        pcx_service_info info;
        result = pcx_client_get_any_service(service, instance, &info);
        if (result == kPcxOk)
            result = pcx_client_init(&info, service, indication, data, params, out);
        if (result != kPcxNoServer) break;
        result = pcx_os_signal_wait(&up, 0);
        if (result != kPcxOk) break;
        kron_signal_clear(up.signal, up.event_bits);
    }
    pcx_client_release(notifier);
    return result;
}

std::int32_t pcx_client_release(pcx_client_handle client) {
    pcx_job* left = nullptr;
    {
        const Lock lock(pcx::mutex());
        if (!pcx::is_client(client)) return kPcxBadHandle;
        pcx::remove_client(client);
        pcx::drop_wishes(client);
        pcx::lose_requests(client);
        left = pcx::take_jobs(client);
    }
    client->port.close();
    pcx::wait_for_callback(client);
    pcx::end_lasting(client);
    while (left != nullptr) {
        pcx_job* job = left;
        left = job->next;
        job->run(job, true);
    }
    pcx::close_params(client->params);
    heap::free(client);
    return kPcxOk;
}

std::int32_t pcx_client_register_error_cb(pcx_client_handle client, pcx_client_error_cb callback,
                                          void* data) {
    {
        const Lock lock(pcx::mutex());
        if (!pcx::is_client(client)) return kPcxBadHandle;
        if (!client->gone) {
            client->error = callback;
            client->error_data = data;
            return kPcxOk;
        }
    }
    if (callback != nullptr) callback(client, kPcxNoServer, data);
    return kPcxOk;
}

std::int32_t pcx_client_message_decode(pcx_client_handle client, std::uint32_t kind,
                                       std::uint32_t message, const void* buffer,
                                       std::uint32_t length, void* structure, std::uint32_t size) {
    pcx_service_object service = nullptr;
    {
        const Lock lock(pcx::mutex());
        if (!pcx::is_client(client)) return kPcxBadHandle;
        service = client->service;
    }
    return pcx_idl_message_decode(service, kind, message, buffer, length, structure, size);
}
