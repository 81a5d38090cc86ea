// The client's start and stop, and the table of sessions.
#include <algorithm>

#include "core/kernel/dxi/places.h"
#include "dataservices/netservice/httpc/inner.h"
#include "dataservices/netservice/port/hooks.h"

using namespace httpc;
using client::Copied;

namespace {

constexpr std::uint32_t kStackBytes = 8192;
constexpr std::uint16_t kPriority = 110;
constexpr std::uint32_t kShortestTimeoutMs = 3000;

httpc_config with_defaults(const httpc_config& given) {
    const auto either = [](auto value, decltype(value) usual) { return value ? value : usual; };
    return {.family = given.family,
            .option_count = 0,
            .options = nullptr,
            .chunk_bytes = either(given.chunk_bytes, 2000),
            .chunk_delay_ms = either(given.chunk_delay_ms, 400),
            .send_retries = either(given.send_retries, 10),
            .connect_polls = either(given.connect_polls, 15),
            .connect_poll_ms = either(given.connect_poll_ms, 500)};
}

bool allocate_buffers(Session& session, std::uint32_t body_size, std::uint32_t header_size) {
    if (!session.body.room.allocate(body_size)) {
        MSG(kMsgError, "HTTP session[%d] - allocating [%d] bytes memory for HTTP body failed\n",
            session.index, body_size);
    } else if (!session.fields.room.allocate(header_size)) {
        MSG(kMsgError, "HTTP session[%d] - allocating [%d] bytes memory for HTTP header failed\n",
            session.index, header_size);
    } else if (!session.header.allocate(kLargestPiece + 1)) {
        MSG(kMsgError,
            "HTTP session[%d] - allocating [%d] bytes memory for HTTP RX buffer failed\n",
            session.index, kLargestPiece + 1);
    }
    return static_cast<bool>(session.header);
}

bool has_room_for(std::uint32_t module) {
    // The last one is for the firmware's own downloads.
    constexpr dxi::Places kOfModules{.of_all = kSessions - 1, .for_newcomers = 0};
    return kOfModules.has_room_for(module, the_client().sessions, &Session::module);
}

// -1 is no handle either: that is how a module hears of a callback that was refused.
httpc_sess draw_handle() {
    return net::draw_handle(
        [](httpc_sess drawn) { return drawn == UINT32_MAX || find_session(drawn) != nullptr; });
}

}  // namespace

Client& httpc::the_client() {
    static auto& client = *new Client;
    return client;
}

Session* httpc::find_session(httpc_sess handle) {
    auto& sessions = the_client().sessions;
    const auto found = std::ranges::find(sessions, handle, &Session::handle);
    return found != sessions.end() ? &*found : nullptr;
}

int httpc_init() {
    Client& client = the_client();
    kron_pimutex_init(&client.mutex);
    for (kron_mutex_t& mutex : client.session_mutexes) kron_pimutex_init(&mutex);
    kron_dxi_register(dxi::kHttpIds, httpc_dxi_dispatch);
    httpc_start();  // the stack is of use without it
    return kOk;
}

int httpc_start() {
    Client& client = the_client();
    const Lock lock(client.mutex);
    if (client.is_started) return client.is_stopping ? kFailed : kOk;
    kron_signal_init(&client.event);
    client.is_started = true;
    net_task task;
    if (net_task_create(httpc_rsp_task, kStackBytes, "httpc", kPriority, 0,
                        reinterpret_cast<void*>(client.run), &task) != net::kOk) {
        httpc_stop();
        MSG(kMsgError, "HTTP client start failed\n");
        return kFailed;
    }
    MSG(kMsgHigh, "HTTP client started successfully\n");
    return kOk;
}

int httpc_stop() {
    Client& client = the_client();
    std::array<httpc_sess, kSessions> handles;
    {
        const Lock lock(client.mutex);
        if (!client.is_started || client.is_stopping) return kFailed;
        client.is_stopping = true;
        std::ranges::transform(client.sessions, handles.begin(), &Session::handle);
    }
    // A session may be waiting for its server, and others need the client meanwhile.
    for (const httpc_sess handle : handles) httpc_free_sess(handle);
    const Lock lock(client.mutex);
    client.is_started = client.is_stopping = false;
    client.last_scan = 0;
    ++client.run;
    kron_signal_destroy(&client.event);  // which wakes the task
    MSG(kMsgHigh, "HTTP client stopped successfully\n");
    return kOk;
}

httpc_sess httpc_new_sess(std::uint32_t timeout_ms, ssl_obj_hndl object, httpc_callback callback,
                          void* argument, std::uint16_t body_size, std::uint16_t header_size,
                          std::uint32_t module) {
    if (callback == nullptr || body_size == 0 || header_size == 0) return 0;
    if (timeout_ms != 0 && timeout_ms < kShortestTimeoutMs) {
        MSG(kMsgError, "HTTP client invalid rx %d msecs timeout interval (minimum %d msecs)\n",
            timeout_ms, kShortestTimeoutMs);
        return 0;
    }
    MSG(kMsgHigh,
        "Create HTTP session - timeout[%d], ssl_ctx[0x%x], body_size[%d], header_size[%d]\n",
        timeout_ms, object, body_size, header_size);
    Client& client = the_client();
    if (!client.is_started) return 0;
    const Lock lock(client.mutex);
    Session* entry = client.is_started && !client.is_stopping ? find_session(0) : nullptr;
    if (entry == nullptr || !has_room_for(module)) {
        MSG(kMsgError, "HTTP client maximum session limit is reached\n");
        return 0;
    }

    Session session;
    session.handle = draw_handle();
    session.index = entry - client.sessions.data();
    session.module = module;
    session.serial = ++client.last_serial;
    session.callback = callback;
    session.argument = argument;
    session.timeout_ms = timeout_ms;
    session.config = with_defaults({});
    session.tls_object = object;
    if (session.handle == 0 || !allocate_buffers(session, body_size, header_size)) {
        MSG(kMsgError, "HTTP client session[%d] creation failed\n", session.index);
        return 0;
    }
    std::swap(*entry, session);
    MSG(kMsgHigh, "HTTP client session[%d] created successfully\n", entry->index);
    return entry->handle;
}

int httpc_free_sess(httpc_sess handle) {
    return with_session(handle, [](Session& session) {
        MSG(kMsgHigh, "HTTP client session[%d] is being freed\n", session.index);
        disconnect(session);
        Session none;
        std::swap(session, none);  // the entry is free in one step; its buffers follow
        return kOk;
    });
}

int httpc_configure(httpc_sess handle, const httpc_config& config, client::Source source) {
    return with_session(handle, [&](Session& session) {
        const int index = session.index;
        MSG(kMsgLow, "HTTP session[%d] - configuration socket options count[%d]\n", index,
            config.option_count);
        const Copied copied = session.options.assign(config.options, config.option_count, source);
        session.config = with_defaults(copied == Copied::kYes ? config : httpc_config{});
        if (copied == Copied::kRefused) return kBadArgument;
        if (copied == Copied::kNoMemory) {
            MSG(kMsgError,
                "HTTP session[%d] - allocating memory for HTTP client configuration failed\n",
                index);
            return kFailed;
        }
        MSG(kMsgLow, "HTTP session[%d] - configuration address type[%d]\n", index, config.family);
        MSG(kMsgLow, "HTTP session[%d] - configuration send chunk[%d]\n", index,
            config.chunk_bytes);
        MSG(kMsgLow, "HTTP session[%d] - configuration send chunk delay[%d]\n", index,
            config.chunk_delay_ms);
        MSG(kMsgLow, "HTTP session[%d] - configuration send chunk retries[%d]\n", index,
            config.send_retries);
        MSG(kMsgLow, "HTTP session[%d] - configuration connect poll count[%d]\n", index,
            config.connect_polls);
        MSG(kMsgLow, "HTTP session[%d] - configuration connect poll interval[%d]\n", index,
            config.connect_poll_ms);
        MSG(kMsgLow, "HTTP session[%d] - HTTP client configuration stored successfully\n", index);
        return kOk;
    });
}

int httpc_configure_ssl(httpc_sess handle, const ssl_config& config, client::Source source) {
    return with_session(handle, [&](Session& session) {
        const Copied copied = session.tls_config.assign(config, source);
        if (copied == Copied::kRefused) return kBadArgument;
        if (copied == Copied::kNoMemory) {
            MSG(kMsgError, "HTTP session[%d] - allocating memory for SSL configuration failed\n",
                session.index);
            return kFailed;
        }
        MSG(kMsgLow, "HTTP session[%d] - SSL configuration stored successfully\n", session.index);
        return kOk;
    });
}
