/*
 * Runs the server side of a service: its clients, their open requests, and the messages sent back.
 * `pcx_csi_handle_event` empties the inbox, where notices from the control port disconnect clients
 * and other datagrams are decoded and passed to the service's `process`. A request stays on its
 * client's list until it is answered, given up or its client disconnects. The lists are linked and
 * unlinked under the framework's mutex, while the service's callbacks and all sending run without
 * it. Handles are plain addresses, looked up in the lists before they are used.
 */
#include <new>

#include "core/kernel/signals.h"
#include "core/mproc/pcx/csi.h"
#include "core/mproc/pcx/framework.h"
#include "core/services/msg/msg.h"

// Its address is the handle the service answers with. It keeps the transaction and message numbers
// because the datagram is gone by the time a later response is sent.
struct pcx_request {
    pcx_request* next;
    pcx_service_client* client;
    std::uint16_t transaction;
    std::uint16_t message;
};

struct pcx_service_client {
    pcx_service_client* next;
    pcx_service* service;
    ipc::Address address;
    void* connection;  // what the service calls it
    pcx_request* open;
};

struct pcx_service {
    // The inbox gets a function that raises `block`, so that the thread waiting on these params
    // learns of new datagrams.
    explicit pcx_service(pcx_os_params* block)
        : params(block),
          inbox([](void* raised) { pcx::raise(static_cast<pcx_os_params*>(raised)); }, block) {}

    pcx_service* next = nullptr;
    pcx_service_object object = nullptr;
    pcx_csi_connect connect = nullptr;
    pcx_csi_disconnect disconnect = nullptr;
    pcx_csi_process_request process = nullptr;
    void* cookie = nullptr;
    pcx_os_params* params;
    ipc::Inbox inbox;
    ipc::Port port;
    pcx_service_client* clients = nullptr;
};

namespace {

// Guarded by the framework's mutex; so are the lists below it.
pcx_service* services;

// `item` must be on the list, as there is no check for the end; callers look it up first or have
// just put it there.
template <class Item>
void unlink(Item** at, const Item* item) {
    while (*at != item) at = &(*at)->next;
    *at = item->next;
}

// Compares addresses and never reads `item`, so a handle whose object is already freed is simply
// not found.
template <class Item>
bool contains(const Item* list, const Item* item) {
    while (list != nullptr && list != item) list = list->next;
    return list != nullptr;
}

pcx_service_client* find_client(const pcx_service& service, ipc::Address address) {
    pcx_service_client* client = service.clients;
    while (client != nullptr && !(client->address == address)) client = client->next;
    return client;
}

bool is_connected(pcx_connection client) {
    for (const pcx_service* service = services; service != nullptr; service = service->next) {
        if (contains(service->clients, client)) return true;
    }
    return false;
}

// The caller holds the mutex, and keeps it for as long as it relies on the answer. Only after this
// check may the request's fields be read.
bool is_open(pcx_request_handle request) {
    for (const pcx_service* service = services; service != nullptr; service = service->next) {
        for (auto* client = service->clients; client != nullptr; client = client->next) {
            if (contains(client->open, request)) return true;
        }
    }
    return false;
}

void refuse(pcx_service& service, ipc::Address to, const pcx_header& request,
            pcx_service_error error) {
    service.port.send(to, pcx_refusal(request, error));
}

// Encodes into a datagram of the message's greatest size, then cuts it to the real length. The
// header is written last because its length is known only after encoding; callers leave that field
// 0.
std::int32_t send(pcx_service& service, ipc::Address to, pcx_header header, const void* structure,
                  std::uint32_t size) {
    const std::uint32_t most = pcx_idl_message_most(service.object, header.kind, header.message);
    ipc::DatagramPtr datagram = ipc::datagram_make(pcx_header::kSize + most);
    if (datagram == nullptr) return kPcxNoMemory;
    const auto elements = datagram->bytes().subspan(pcx_header::kSize);
    std::uint32_t length = 0;
    const std::int32_t result =
        pcx_idl_message_encode(service.object, header.kind, header.message, structure, size,
                               elements.data(), most, &length);
    if (result != kPcxOk) return result;
    header.length = static_cast<std::uint16_t>(length);
    datagram->size = pcx_header::kSize + length;
    ByteWriter out(datagram->bytes());
    header.write(out);
    return service.port.send(to, std::move(datagram)) ? kPcxOk : kPcxNoServer;
}

template <class Item>
Item* make(const Item& value) {
    void* block = heap::malloc(sizeof(Item));
    return block == nullptr ? nullptr : new (block) Item(value);
}

// The client is listed before the service's `connect` runs, so the service can already send it
// indications from there. A nonzero answer takes it off again. Null means either no memory or a
// refusal, and `take_request` answers both with kPcxErrorRefused.
pcx_service_client* connect(pcx_service& service, ipc::Address address) {
    pcx_service_client* client =
        make(pcx_service_client{nullptr, &service, address, nullptr, nullptr});
    if (client == nullptr) return nullptr;
    {
        const Lock lock(pcx::mutex());
        client->next = service.clients;
        service.clients = client;
    }
    if (service.connect == nullptr ||
        service.connect(client, service.cookie, &client->connection) == 0) {
        return client;
    }
    const Lock lock(pcx::mutex());
    unlink(&service.clients, client);
    heap::free(client);
    return nullptr;
}

// An address without a client is ignored. The client is unlinked first, so that its handle and
// those of its requests are no longer found; then the requests are freed and the service is told.
// A response sent after that gets kPcxBadHandle.
void disconnect(pcx_service& service, ipc::Address address) {
    pcx_service_client* client = nullptr;
    {
        const Lock lock(pcx::mutex());
        client = find_client(service, address);
        if (client == nullptr) return;
        unlink(&service.clients, client);
    }
    while (client->open != nullptr) {
        const heap::Ptr<pcx_request> lost(client->open);
        client->open = lost->next;
    }
    if (service.disconnect != nullptr) service.disconnect(client->connection, service.cookie);
    heap::free(client);
}

// The request may be gone already, answered from within `process` or dropped by a disconnect, so
// it is looked up before anything in it is read.
void give_up(pcx_request* request) {
    const Lock lock(pcx::mutex());
    if (!is_open(request)) return;
    unlink(&request->client->open, request);
    heap::free(request);
}

void process(pcx_service& service, pcx_service_client* client, const pcx_header& header,
             void* structure, std::uint32_t size) {
    pcx_request* request = make(pcx_request{nullptr, client, header.transaction, header.message});
    if (request == nullptr) return MSG_ERROR("no memory for a request");
    {
        // Listed before the service sees it, because the service may answer from inside its
        // callback and `pcx_csi_send_resp` accepts only listed requests.
        const Lock lock(pcx::mutex());
        request->next = client->open;
        client->open = request;
    }
    // `request` may be freed once this returns. A nonzero result gives it up without sending a
    // response.
    if (service.process(client->connection, request, header.message, structure, size,
                        service.cookie) != 0) {
        give_up(request);
    }
}

// Without a full header, or if it is no request, a datagram is logged and dropped. Once there is a
// header to answer, unknown messages, malformed content and refused clients each get a refusal
// with its own error.
void take_request(pcx_service& service, ipc::Datagram& datagram) {
    ByteReader in(datagram.bytes());
    pcx_header header;
    const bool whole = header.read(in);
    if (datagram.size < pcx_header::kSize || header.kind != kPcxRequest) {
        return MSG_ERROR("service %u: a message of %u bytes dropped",
                         static_cast<unsigned>(pcx_idl_service_id(service.object)),
                         static_cast<unsigned>(datagram.size));
    }
    std::uint32_t size = 0;
    if (pcx_idl_get_message_c_struct_len(service.object, kPcxRequest, header.message, &size) != 0) {
        return refuse(service, datagram.from, header, kPcxErrorNotSupported);
    }
    // For a message without content the size is 0, and null is then no failure.
    const heap::Ptr<void> structure(heap::malloc(size));
    if (structure == nullptr && size != 0) return MSG_ERROR("no memory for a request");
    const auto elements = in.rest();
    // An incomplete message is refused only here, after its number has been recognized, so that an
    // unknown message is reported as not supported instead.
    if (!whole ||
        pcx_idl_message_decode(service.object, kPcxRequest, header.message, elements.data(),
                               header.length, structure.get(), size) != kPcxOk) {
        return refuse(service, datagram.from, header, kPcxErrorMalformed);
    }

    pcx_service_client* client = find_client(service, datagram.from);
    // A client comes into being with its first well-formed request; there is no separate message
    // for connecting.
    if (client == nullptr) client = connect(service, datagram.from);
    if (client == nullptr) return refuse(service, datagram.from, header, kPcxErrorRefused);
    process(service, client, header, structure.get(), size);
}

}  // namespace

std::int32_t pcx_csi_register_with_options(pcx_service_object object, pcx_csi_connect connect,
                                           pcx_csi_disconnect disconnect,
                                           pcx_csi_process_request process, void* cookie,
                                           pcx_os_params* params, const pcx_csi_options* options,
                                           pcx_service_handle* out) {
    if (object == nullptr || process == nullptr || params == nullptr || out == nullptr) {
        return kPcxBadArgument;
    }
    void* block = heap::malloc(sizeof(pcx_service));
    if (block == nullptr) return kPcxNoMemory;
    pcx::open_params(params);
    auto* service = new (block) pcx_service(params);
    service->object = object;
    service->connect = connect;
    service->disconnect = disconnect;
    service->process = process;
    service->cookie = cookie;
    {
        // The service is listed, and its handle stored, before the port opens: a datagram may
        // arrive right then, and `pcx_csi_handle_event` turns away a service that is not listed.
        const Lock lock(pcx::mutex());
        service->next = services;
        services = service;
    }
    *out = service;
    service->port.open(service->inbox);
    service->port.watch(ipc::Port::kClosedPorts);
    const std::uint32_t instance = options == nullptr ? 0 : options->instance;
    return service->port.announce({pcx_idl_service_id(object), instance}) ? kPcxOk : kPcxFailed;
}

std::int32_t pcx_csi_handle_event(pcx_service_handle service, pcx_os_params*) {
    {
        const Lock lock(pcx::mutex());
        if (!contains(services, service)) return kPcxBadHandle;
    }
    // Goes on until the inbox is empty, as one wake-up may stand for several datagrams.
    while (const ipc::DatagramPtr datagram = service->inbox.take()) {
        if (datagram->from.port != ipc::kControlPort) {
            take_request(*service, *datagram);
            continue;
        }
        ByteReader in(datagram->bytes());
        ipc::Notice notice;
        if (notice.read(in)) disconnect(*service, notice.address);
    }
    return kPcxOk;
}

// What the response needs is copied under the mutex and sent without it. The request ends when the
// response went out or the client is gone. After other errors, such as a structure that cannot be
// encoded, it stays open and can be answered again.
std::int32_t pcx_csi_send_resp(pcx_request_handle request, std::uint32_t message,
                               const void* response, std::uint32_t size) {
    pcx_service* service = nullptr;
    ipc::Address to;
    pcx_header header;
    {
        const Lock lock(pcx::mutex());
        if (!is_open(request)) return kPcxBadHandle;
        if (request->message != message) return kPcxBadArgument;
        service = request->client->service;
        to = request->client->address;
        header = {kPcxResponse, request->transaction, request->message, 0};
    }
    const std::int32_t result = send(*service, to, header, response, size);
    if (result == kPcxOk || result == kPcxNoServer) give_up(request);
    return result;
}

std::int32_t pcx_csi_send_ind(pcx_connection client, std::uint32_t message, const void* indication,
                              std::uint32_t size) {
    pcx_service* service = nullptr;
    ipc::Address to;
    {
        const Lock lock(pcx::mutex());
        if (!is_connected(client)) return kPcxBadHandle;
        service = client->service;
        to = client->address;
    }
    // Transaction 0 marks a message that answers no request; clients never use it as an id.
    const pcx_header header{kPcxIndication, 0, static_cast<std::uint16_t>(message), 0};
    return send(*service, to, header, indication, size);
}
