// The task that waits for the responses of all sessions, and hands them to the callbacks.
#include "core/kernel/module/module.h"
#include "core/kernel/time_counts.h"
#include "dataservices/netservice/httpc/inner.h"
#include "dataservices/netservice/regions/regions.h"

using namespace httpc;
using Status = client::Stream::Status;

namespace {

constexpr int kSelectMs = 200;
constexpr std::uint32_t kPollPauseMs = 5;
constexpr std::uint32_t kScanMs = 500;

// ---- Delivery

std::optional<net_shm_region> region_of(const Session& session) {
    return net_utils_find_shm_region(session.handle, net::kRegionHttp, session.module);
}

// The record, and behind it the header and the data, each with a zero. Null without room.
httpc_response* copy_into_pool(const Session& session, httpc_response response) {
    const auto region = region_of(session);
    const std::uint32_t size = sizeof response + response.header_length + response.length + 2;
    void* block = nullptr;
    const auto result = region ? net::region_allocate(*region, size, &block) : net::kRegionNoPool;
    if (result == net::kRegionNoPool) {
        MSG(kMsgError, "DXI_LWM2M_LOG : User space pool pointer is invalid for session[0x%x]",
            session.handle);
    } else if (result == net::kRegionNoMemory) {
        MSG(kMsgError, "DXI_LWM2M_LOG : User space memory allocation failure for session[0x%x]",
            session.handle);
    }
    if (result != net::kRegionOk) return nullptr;

    char* next = static_cast<char*>(block) + sizeof response;
    const auto place = [&next](const char*& bytes, std::uint32_t length) {
        if (bytes == nullptr) return;
        bytes = static_cast<const char*>(std::memcpy(next, bytes, length));
        next += length;
        *next++ = '\0';
    };
    place(response.header, response.header_length);
    place(response.data, response.length);
    return static_cast<httpc_response*>(std::memcpy(block, &response, sizeof response));
}

State deliver_to_module(Session& session, State state, const httpc_response& response) {
    httpc_response* copy = session.has_lost_a_piece ? nullptr : copy_into_pool(session, response);
    if (copy == nullptr) {
        if (state >= kComplete) state = kNoMemory;
        copy = copy_into_pool(session, {0, response.status, nullptr, nullptr, 0});
    }
    using Call = void (*)(void*, int, httpc_response*, std::uint32_t module, std::uint32_t serial);
    reinterpret_cast<Call>(reinterpret_cast<void (*)()>(session.callback))(
        session.argument, state, copy, session.module, session.serial);
    return state;
}

// For so much of a response, in the module's pool and among the calls that may wait.
bool has_room(const Session& session, std::uint32_t bytes) {
    // Of a chunk, of the joined ones behind it, and of the end.
    constexpr std::uint32_t kRecords = 3 * (sizeof(httpc_response) + 20);
    const auto region = region_of(session);
    void* block = nullptr;
    if (modules::is_behind(session.module) || !region ||
        net::region_allocate(*region, bytes + kRecords, &block) != net::kRegionOk) {
        return false;
    }
    net::region_release(*region, block);
    return true;
}

// While a module has no room for another piece, the rest of the response waits in the socket: read
// in smaller pieces, it would cost the module many more calls. Once the pool is free, or no call is
// left that would release a piece, there is no more room to wait for.
bool may_read(const Session& session) {
    if (session.module == 0 || !modules::has_calls(session.module)) return true;
    if (has_room(session, kLargestPiece)) return true;
    const auto region = region_of(session);
    return !modules::is_behind(session.module) && region && net::region_is_free(*region);
}

// The state that the callback has got: a module without room hears of that instead.
State httpc_rsp_deliver(Session& session, State state, std::string_view data) {
    const std::string_view header = session.parser.take_header();
    const httpc_response response{data.size(), session.parser.status(),
                                  data.empty() ? nullptr : data.data(), header.data(),
                                  header.size()};
    MSG(kMsgLow, "HTTP session[%d] - rxstate[%d], rspcode[%d], datasize[%d]\n", session.index,
        state, response.status, response.length);
    if (session.module != 0) return deliver_to_module(session, state, response);
    session.callback(session.argument, state, &response);
    return state;
}

// Delivers, and ends the response unless more follows. False when it has ended.
bool hand_over(Session& session, State wanted, std::string_view data = {}) {
    const httpc_sess handle = session.handle;
    const State state = httpc_rsp_deliver(session, wanted, data);
    if (session.handle != handle || !session.is_pending) return false;  // by the callback
    if (state == kMore) return true;
    session.is_pending = false;
    std::ranges::fill(session.header.bytes(), 0);
    if (state != kComplete) disconnect(session);
    return false;
}

// ---- Reading

// Chunks that a module has no room for one by one are joined, at the front of what was read.
void httpc_rsp_parse(Session& session, std::span<char> read) {
    std::string_view input(read.data(), read.size());
    std::size_t joined = 0;
    for (;;) {
        const auto piece = session.parser.next(input);
        if (piece && piece->state == kMore && session.module != 0 && session.parser.is_chunked() &&
            (joined != 0 || !has_room(session, piece->data.size() + input.size()))) {
            std::memmove(&read[joined], piece->data.data(), piece->data.size());
            joined += piece->data.size();
            continue;
        }
        if (joined != 0 && !hand_over(session, kMore, {read.data(), joined})) return;
        joined = 0;
        if (!piece || !hand_over(session, piece->state, piece->data)) return;
    }
}

void note_close(Session& session) {
    MSG(kMsgHigh, "HTTP session[%d] - connection closed by the server...\n", session.index);
    if (session.proxy == Session::Proxy::kNone) {
        MSG(kMsgLow, "HTTP session[%d] - allow reconnection...\n", session.index);
        session.reconnects = true;
    }
    const bool is_whole = session.parser.ends_with_close() && session.stream.has_ended_in_order();
    const httpc_sess handle = session.handle;
    hand_over(session, is_whole ? kComplete : kClosed);
    if (is_whole && session.handle == handle) disconnect(session);
}

void httpc_rsp_read(Session& session) {
    static char buffer[kLargestPiece + 1];  // under the client's mutex
    // A header that has come alone goes with the first piece.
    const std::uint32_t kept = std::min(session.parser.kept_header(), kLargestPiece - 1);
    const auto got = session.stream.read(buffer, kLargestPiece - kept);
    if (got.status == Status::kMoved) {
        MSG(kMsgLow, "HTTP session[%d] - read [%d] bytes from the socket\n", session.index,
            got.count);
        buffer[got.count] = '\0';
        httpc_rsp_parse(session, {buffer, got.count});
        session.last_activity = kron_sysclock_get_ticks();  // a slow callback is no silence
        return;
    }
    MSG(kMsgLow, "HTTP session[%d] - reading from the socket failed[%d/%d]\n", session.index,
        got.status == Status::kClosed ? 0 : -1, got.error);
    if (got.status == Status::kClosed) note_close(session);
    if (got.status != Status::kFailed) return;
    // A server may close just when a request leaves for it.
    session.reconnects |= got.error == sock::kReset && session.proxy == Session::Proxy::kNone;
    hand_over(session, kSocketError);
}

// ---- Polling

// Only these are locked: another may be held for the seconds of a connect. They take turns at being
// the first, as several may share a pool.
template <typename Visit>
void for_each_pending(Client& client, Visit visit) {
    for (unsigned turn = client.first, end = turn + kSessions; turn != end; ++turn) {
        const unsigned i = turn % kSessions;
        if (!client.sessions[i].is_pending) continue;
        const Lock lock(client.session_mutexes[i]);
        if (client.sessions[i].is_pending) visit(client.sessions[i]);
    }
}

// A slow network may need longer than the time-out for what the socket has taken at once. Behind a
// lost packet nothing is acknowledged until that has gone the whole way again.
void note_leaving(Session& session, std::uint64_t now) {
    const std::uint32_t before = std::exchange(session.unacknowledged, session.stream.waiting());
    if (session.unacknowledged >= before) return;
    const std::uint32_t patience_ms = session.unacknowledged == 0
                                          ? session.timeout_ms
                                          : std::max(session.timeout_ms, kLongestStallMs);
    session.last_activity = now + (patience_ms - session.timeout_ms) * kKronCountsPerMs;
}

// On a slow network it may take longer than the time-out until a lost packet has come again, or the
// 16 KB of a TLS record are whole. None of what comes meanwhile can be read.
void note_arriving(Session& session, std::uint64_t now) {
    const std::uint32_t arrived = session.stream.arrived();
    if (std::exchange(session.arrived, arrived) == arrived) return;
    session.last_activity = std::max(session.last_activity, now);
}

void check_timeout(Session& session, std::uint64_t now) {
    if (session.timeout_ms == 0) return;
    note_leaving(session, now);
    note_arriving(session, now);
    if (now < session.last_activity + session.timeout_ms * kKronCountsPerMs) return;
    MSG(kMsgError, "HTTP session[%d] - timer lasttick[%d], currtick[%d]\n", session.index,
        static_cast<int>(session.last_activity), static_cast<int>(now));
    MSG(kMsgError, "HTTP session[%d] - state[%d], flags[0x%x], socket[%d]\n", session.index,
        session.phase, session.flags(), session.stream.socket);
    MSG(kMsgError, "HTTP session[%d] - response timed out\n", session.index);
    hand_over(session, kTimedOut);
}

void httpc_rsp_poll(Client& client) {
    const Lock lock(client.mutex);
    dxi_fdset readable{};
    for_each_pending(client, [&](Session& one) { dxi_fd_set(one.stream.socket, &readable); });
    if (readable.count == 0) return;
    dxi_fdset failed = readable;  // the end of TLS shows as an error
    const std::uint64_t now = kron_sysclock_get_ticks();
    if (dxi_select(&readable, nullptr, &failed, kSelectMs) > 0) {
        for_each_pending(client, [&](Session& one) {
            const int s = one.stream.socket;
            if (dxi_fd_isset(s, &readable) != 1 && dxi_fd_isset(s, &failed) != 1) return;
            if (!may_read(one)) {  // it is not the server that is silent
                one.last_activity = kron_sysclock_get_ticks();
                return;
            }
            client.first = one.index + 1;
            httpc_rsp_read(one);
        });
    }
    if (now - client.last_scan < kScanMs * kKronCountsPerMs) return;
    client.last_scan = now;
    const std::uint64_t later = kron_sysclock_get_ticks();
    for_each_pending(client, [=](Session& one) { check_timeout(one, later); });
}

}  // namespace

void httpc_rsp_task(void* run) {
    Client& client = the_client();
    while (client.run == reinterpret_cast<std::uint32_t>(run)) {
        if (std::ranges::any_of(client.sessions, &Session::is_pending)) {
            httpc_rsp_poll(client);
            net_sleep_ms(kPollPauseMs);
        } else {
            kron_signal_wait(&client.event, kRequestSent, kSignalClear);
        }
    }
    MSG(kMsgHigh, "HTTP response thread terminating - HTTP client stopped\n\n");
}
