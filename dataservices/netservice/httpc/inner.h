// The client's records. The client's mutex guards the table and is taken first; a session's own
// guards the rest of it. The task holds the first for a whole poll.
#pragma once

#include <array>
#include <cstring>
#include <optional>

#include "core/kernel/mutexes.h"
#include "dataservices/netservice/httpc/httpc.h"
#include "dataservices/netservice/httpc/parser.h"
#include "dataservices/netservice/port/port.h"

namespace httpc {

inline constexpr unsigned kSessions = 4;
inline constexpr std::uint32_t kRequestSent = 2;          // the bit of `Client::event`
inline constexpr std::uint32_t kLongestStallMs = 60'000;  // of a request on its way

// The body or the fields of the next request.
struct Prepared {
    std::string_view text() const { return {room.data(), length}; }
    std::uint32_t left() const { return room.size() - length; }
    void append(std::string_view more) { length += more.copy(room.data() + length, left()); }
    void clear() {
        std::memset(room.data(), 0, std::exchange(length, 0));
        was_refused = false;
    }
    // After a refusal some callers ask again with what they have prepared, and some prepare it
    // anew.
    void begin_anew_if_refused() {
        if (was_refused) clear();
    }

    client::Buffer room;
    std::uint32_t length = 0;
    bool was_refused = false;  // the request that it was for
};

struct Session {
    enum Phase : unsigned { kIdle = 1, kConnecting = 2, kConnected = 3 };
    enum class Proxy { kNone, kPlain, kSecure };

    // As the log shows them.
    unsigned flags() const {
        return reconnects | parser.has_header() << 1 | parser.is_chunked() << 2;
    }

    httpc_sess handle = 0;  // 0: the entry is free
    int index = 0;
    std::uint32_t module = 0;
    std::uint32_t serial = 0;  // of this use, which its owner ends by a disconnect
    httpc_callback callback = nullptr;
    void* argument = nullptr;
    std::uint32_t timeout_ms = 0;

    httpc_config config{};  // with the defaults filled in, and without its options
    client::SocketOptions options;
    ssl_obj_hndl tls_object = 0;
    client::TlsConfig tls_config;

    Phase phase = kIdle;
    Proxy proxy = Proxy::kNone;
    // The server has closed: host, port and what is prepared are kept for the next request.
    bool reconnects = false;
    char host[256] = "";
    std::optional<sock::Address> address;  // of the host, when the caller knows it
    std::uint16_t port = 0;
    client::Stream stream;

    Prepared body, fields;

    bool is_pending = false;
    bool has_unsent = false;        // the rest of a request: the connection takes no other one
    bool has_lost_a_piece = false;  // on its way to the module
    std::uint64_t last_activity = 0;
    std::uint32_t unacknowledged = 0;  // bytes of the request, at the last look
    std::uint32_t arrived = 0;         // from the server, likewise
    client::Buffer header;
    Parser parser;
};

struct Client {
    kron_mutex_t mutex{};
    std::array<kron_mutex_t, kSessions> session_mutexes{};
    std::array<Session, kSessions> sessions;

    bool is_started = false;
    bool is_stopping = false;  // there are no new sessions
    std::uint32_t last_serial = 0;
    std::uint32_t run = 0;  // counts the stops: a task serves only the run that has made it
    kron_signal_t event{};
    std::uint64_t last_scan = 0;
    unsigned first = 0;  // whose turn it is to be read first
};
Client& the_client();

Session* find_session(httpc_sess handle);  // without a lock: good until the next kernel call

// Runs `operation` on the session, with its mutex held.
template <typename Operation>
int with_session(httpc_sess handle, Operation operation) {
    if (handle == 0) return kBadArgument;
    Client& client = the_client();
    if (!client.is_started) return kStaleHandle;
    int index;
    {
        const Lock lock(client.mutex);
        const Session* found = find_session(handle);
        if (found == nullptr) return kStaleHandle;
        index = found->index;
    }
    const Lock lock(client.session_mutexes[index]);
    Session& session = client.sessions[index];
    return session.handle == handle ? operation(session) : kStaleHandle;
}

inline bool has_line_end(std::string_view text) { return text.find_first_of("\r\n") != text.npos; }

int connect(Session& session);  // to its host and port
void close_connection(Session& session);
void disconnect(Session& session);  // and forgets what the next request needs, unless it reconnects

// A module's session hands its callback these words.
enum ModuleWord { kArgumentWord, kStateWord, kResponseWord, kModuleWord, kSerialWord };

}  // namespace httpc

void httpc_rsp_task(void* run);
