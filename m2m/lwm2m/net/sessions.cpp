/*
 * Keeps up to eight DTLS sessions for each task, one per peer address, and runs the DTLS kit for
 * them. Encryption and decryption find or open the peer's slot and enter the kit through call_kit,
 * which first notes in the slot where the handlers shall put their output for that call. While
 * there is no established session, encryption only drives the handshake and returns false, so the
 * caller has to offer its message again later; the server's handshake records come in through
 * decryption. A task claims its row of slots under the DTLS mutex and from then on uses it without
 * a lock, so sessions must not be touched from another task. When a session is established, the
 * record that can end it goes into a file, from which a later context for the same address
 * receives it.
 */
#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <string>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/net/net.h"
#include "platform/dtls/dtls.h"

TRACE_SOURCE("dtls_abstraction", TC_LWM2M);

using namespace lwm2m;

namespace {

// Also the number of entries in the file of farewells: another value changes the file's size, and
// read_farewells then ignores what an earlier build has stored.
constexpr int kSessions = 8;

// A slot and the state of its session. The kit's context keeps a pointer to it, so a slot must
// stay where it is while its context lives.
struct Session {
    dtls::Context* context = nullptr;  // owned; null: the slot is free
    NetworkAddress* peer = nullptr;    // held
    // Set by take_event and cleared by call_kit once the kit is no longer connected.
    bool is_established = false;
    bool is_new = false;  // its farewell is not in the file yet
    std::uint32_t last_use = 0;
    std::uint64_t begun_ms = 0;  // our last handshake, unless it has succeeded; 0: none
    // For the length of one call
    NetworkSocket* socket = nullptr;  // null: records go to `out`
    std::span<std::uint8_t> out = {};
    // What a handler has put into `out`; 0 also tells read_data that the place is still free.
    std::size_t length = 0;
};

// The slots of one task, claimed when it opens its first session and given back by
// DtlsLevel_FreeTaskSessions.
struct TaskSessions {
    Task task = nullptr;  // null: it is free
    Session sessions[kSessions] = {};
};

struct {
    TaskSessions tasks[kTaskRecords];  // taken under the DTLS mutex
    DtlsRawSend raw_send = nullptr;
    std::uint32_t uses = 0;  // so far, of all sessions
} g;

// ---- The kit's handlers

int write_record(void* application, dtls::Bytes record) {
    // With a socket, as for handshakes and alerts, the record leaves at once. Without one it is
    // application data, which the caller of DtlsLevel_Encrypt sends itself. A record that does not
    // fit into `out` is dropped whole, with length 0, since a part of it could not be decrypted.
    Session& session = *static_cast<Session*>(application);
    if (session.socket != nullptr) {
        const bool is_sent =
            g.raw_send != nullptr && g.raw_send(session.socket, session.peer, record);
        AGENT_TRACE(DEBUG, "SSLSendCallBack!!! (result=%d)", is_sent ? int(record.size()) : 0);
        return is_sent ? record.size() : 0;
    }
    session.length = record.size() <= session.out.size() ? record.size() : 0;
    std::copy_n(record.begin(), session.length, session.out.begin());
    AGENT_TRACE(DEBUG, "EncryptCallBack!!! (result=%d)", int(session.length));
    return session.length;
}

// A second record is a message of its own, which must not pass for the first one's end.
int read_data(void* application, dtls::Bytes data) {
    Session& session = *static_cast<Session*>(application);
    // `out` is empty during calls that expect no data, such as connect.
    if (session.length != 0 || session.out.empty()) return kFailed;
    session.length = std::min(data.size(), session.out.size());
    std::copy_n(data.begin(), session.length, session.out.begin());
    return session.length;
}

// Runs inside a call to the kit, so it only leaves marks: call_kit writes the farewell after the
// kit has returned. Clearing the start time lifts the pause, so a session that is lost later can
// be renewed at once.
void take_event(void* application, int event) {
    if (event != dtls::kConnectedEvent) return;
    Session& session = *static_cast<Session*>(application);
    session.is_established = session.is_new = true;
    session.begun_ms = 0;
}

// Returns the length without a terminator. A missing or oversized identity returns a fatal alert
// instead of 0, so the handshake ends rather than going on without one.
int give_identity(std::string_view identity, std::span<std::uint8_t> out) {
    if (identity.empty()) {
        AGENT_TRACE(ERROR, "psk identity is not set\n");
    } else if (identity.size() > out.size()) {
        AGENT_TRACE(ERROR, "cannot set psk_identity -- buffer too small\n");
    } else {
        std::ranges::copy(identity, out.begin());
        return identity.size();
    }
    return dtls::fatal_alert(dtls::kInternalError);
}

// The key belongs to one identity, the peer's own; a question about another one gets an alert, not
// a key.
int give_key(const NetworkAddress& peer, std::string_view identity, std::span<std::uint8_t> out) {
    if (identity != peer.identity) {
        AGENT_TRACE(ERROR, "PSK for unknown id requested, exiting\n");
        return dtls::fatal_alert(dtls::kIllegalParameter);
    }
    if (peer.key_length > out.size()) {
        AGENT_TRACE(ERROR, "cannot set psk -- buffer too small (%d vs. %d)", int(out.size()),
                    int(peer.key_length));
        return dtls::fatal_alert(dtls::kInternalError);
    }
    std::copy_n(peer.key, peer.key_length, out.begin());
    return peer.key_length;
}

int DTLS_GetPskInfoCb(void* application, dtls::PskQuestion question, dtls::Bytes given,
                      std::span<std::uint8_t> out) {
    const NetworkAddress& peer = *static_cast<Session*>(application)->peer;
    const std::string_view text(reinterpret_cast<const char*>(given.data()), given.size());
    // For this question `given` is the identity; for the others it is the server's hint, if there
    // is one.
    if (question == dtls::kKey) return give_key(peer, text, out);
    if (question != dtls::kHint && question != dtls::kIdentity) {
        AGENT_TRACE(ERROR, "unsupported request type: %d\n", question);
        return dtls::fatal_alert(dtls::kInternalError);
    }
    // The hint has no influence on the answer, as a peer has a single identity. It is copied for
    // the trace alone, so a failed copy costs no more than that line.
    if (!text.empty()) {
        const m2mb::Ptr<std::uint8_t[]> hint(copy_bytes(text.data(), text.size()));
        if (hint != nullptr) {
            AGENT_TRACE(DEBUG, "got psk_identity_hint: '%.*s'\n", int(text.size()), hint.get());
        }
    }
    return give_identity(peer.identity, out);
}

constexpr dtls::Handlers kHandlers = {write_record, read_data, take_event, DTLS_GetPskInfoCb};

// ---- A restart leaves the servers with their sessions. What ends these lies in a file.

struct Farewell {
    Address peer;
    std::uint8_t record[dtls::kRecordOverhead + 2];
    std::uint8_t unused;
};
// The entries go to the file as they lie in memory, 8 * 68 = 544 bytes. A changed layout would
// misread files that have the same size.
static_assert(sizeof(Farewell) == 68);
using Farewells = std::array<Farewell, kSessions>;  // the latest session first

// No separator is added, so the directory must end with its own.
std::string farewells_path() {
    const char* directory = getTaskLwm2mPersistencePath(nullptr);
    return std::string(directory != nullptr ? directory : "") + "sessions";
}

Farewells read_farewells() {
    Farewells all{};
    const FileContent file = read_whole_file(farewells_path().c_str());
    // A missing file, or one of another size, counts as eight blank entries, so callers have no
    // error to handle.
    if (file && file.size == sizeof all) std::memcpy(&all, file.data.get(), sizeof all);
    return all;
}

// Must come before the first handshake of the new context. A peer without an entry leaves the
// context as it is.
void give_farewell(Session& session) {
    const Farewells all = read_farewells();
    const auto found = std::ranges::find(all, session.peer->address, &Farewell::peer);
    if (found != all.end()) session.context->set_farewell(found->record);
}

void keep_farewell(const Session& session) {
    const dtls::Bytes record = session.context->farewell();
    // The entries have a fixed size, so a record of another length cannot be kept.
    if (record.size() != sizeof(Farewell::record)) return;
    Farewells all = read_farewells();
    auto place = std::ranges::find(all, session.peer->address, &Farewell::peer);
    // An unknown peer takes over the last entry, which is the one renewed longest ago.
    if (place == all.end()) --place;
    // Brings the entry to the front and moves those before it back by one: with A B C D and the
    // peer at C, the result is C A B D. The front entry is then overwritten.
    std::rotate(all.begin(), place, place + 1);
    all[0].peer = session.peer->address;
    std::ranges::copy(record, all[0].record);
    if (!replace_file(farewells_path().c_str(), &all, sizeof all)) {
        AGENT_TRACE(WARNING, "a restart will leave the server with this session");
    }
}

// ---- Slots

TaskSessions* find_task(Task task) {
    // With null it finds a row that is free.
    TaskSessions* found = std::ranges::find(g.tasks, task, &TaskSessions::task);
    return found != std::end(g.tasks) ? found : nullptr;
}

// Empty for a task without a row, so that loops over it simply do nothing.
std::span<Session> own_sessions() {
    TaskSessions* own = find_task(brant_lwm2m_task_self());
    return own != nullptr ? own->sessions : std::span<Session>();
}

// The mutex keeps two tasks from taking the same free row. The check before it needs none, as a
// task's row is entered and cleared by that task alone. Without the mutex or a free row nothing is
// claimed, and open_session returns null.
void claim_sessions() {
    if (!own_sessions().empty()) return;
    const Guard guard(brant_lwm2m_dtls_mutex());
    if (!guard) {
        AGENT_TRACE(ERROR, "DtlsLevel - Details: Error acquiring mutex.");
    } else if (TaskSessions* unused = find_task(nullptr)) {
        unused->task = brant_lwm2m_task_self();
        AGENT_TRACE(LOG, "Creating new DTLS info for TH: 0x%X", word(unused->task));
    }
}

// Null stands for every peer.
bool is_with(const Session& session, const NetworkAddress* peer) {
    return session.context != nullptr &&
           (peer == nullptr || NetworkAddress_Cmp(session.peer, peer) == 0);
}

Session* find_session(const NetworkAddress& peer) {
    for (Session& session : own_sessions()) {
        if (is_with(session, &peer)) return &session;
    }
    return nullptr;
}

// With a socket the kit can still tell the peer, and write_record needs the peer's address for
// that; so the close comes before the context and the address go. The reset also sets the last use
// to 0, which marks the slot as the first to be taken.
void close_session(Session& session, NetworkSocket* socket) {
    if (session.context != nullptr && socket != nullptr) {
        session.socket = socket;
        session.context->close();
    }
    delete session.context;
    NetworkAddress_Release(&session.peer);
    session = {};
}

// A server that has moved, or is no longer ours, leaves its session behind. So without a free slot
// the one goes whose last use is the longest ago; its peer can have another handshake.
Session* open_session(NetworkAddress& peer, NetworkSocket* socket) {
    claim_sessions();
    const std::span<Session> own = own_sessions();
    if (own.empty()) return nullptr;
    // A free slot has 0 and so wins over any slot in use.
    Session& session = *std::ranges::min_element(own, {}, &Session::last_use);
    close_session(session, socket);
    session.context = new (std::nothrow) dtls::Context(&session, kHandlers);
    // close_session has already blanked the slot, so it simply stays free.
    if (session.context == nullptr) return nullptr;
    // The slot keeps a hold of its own, which close_session releases.
    session.peer = hold(peer).release();
    give_farewell(session);
    return &session;
}

// The way into the kit for handshakes, data and resets. It sets the targets for the handlers,
// makes the call and then brings the slot's flags in line with the kit's state.
template <typename Call>
int call_kit(Session& session, NetworkSocket* socket, std::span<std::uint8_t> out, Call call) {
    session.last_use = ++g.uses;  // a free slot has 0
    session.socket = socket;
    session.out = out;
    session.length = 0;
    const int result = call(*session.context);
    if (session.context->state() != dtls::kConnected) session.is_established = false;
    // The exchange clears the mark, so the file is written once for each handshake and not for
    // each message.
    if (std::exchange(session.is_new, false)) keep_farewell(session);
    return result;
}

}  // namespace

// The kit needs no setting up, and DTLS_DEBUG_LEVEL has no effect on it.
void DtlsLevel_Init() {
    // The guard is a temporary and gives the mutex back at once: this only tries whether it can be
    // had.
    if (!Guard(brant_lwm2m_dtls_mutex())) AGENT_TRACE(ERROR, "DtlsLevel: Error acquiring mutex.");
}

// One function serves the sessions of all tasks.
void DtlsLevel_SetRawSend(DtlsRawSend send) { g.raw_send = send; }

// True only if application data came out. A handshake record is handled too, and answered through
// the socket, but returns false with length 0.
bool DtlsLevel_Decrypt(NetworkAddress* peer, std::span<const std::uint8_t> datagram,
                       std::span<std::uint8_t> out, std::size_t* length, NetworkSocket* socket) {
    *length = 0;
    Session* session = find_session(*peer);
    // A peer without a key could not finish a handshake, so its datagram must not cost another
    // session its slot.
    if (session == nullptr && peer->has_psk()) session = open_session(*peer, socket);
    if (session == nullptr) return false;
    // After an error the kit has no peer any more: the slot is as good as a new one, with its
    // count.
    const auto handle = [=](dtls::Context& kit) { return kit.handle(datagram); };
    if (call_kit(*session, socket, out, handle) == 0) *length = session->length;
    return *length != 0;
}

// True only with a finished record in `out`, which the caller then sends. False means that nothing
// of `data` was used, whether a handshake is under way, the pause still runs or no slot could be
// had.
bool DtlsLevel_Encrypt(NetworkAddress* peer, std::span<const std::uint8_t> data,
                       std::span<std::uint8_t> out, std::size_t* length, NetworkSocket* socket) {
    *length = 0;
    Session* session = find_session(*peer);
    if (session == nullptr && (session = open_session(*peer, socket)) == nullptr) return false;
    if (!session->is_established) {
        // After a refusal every message that waits would begin another one.
        constexpr std::uint64_t kPauseMs = 30'000;
        const std::uint64_t now_ms = Lwm2mCore_GetTickCountMs();
        if (session->context->state() == dtls::kNoPeer) {
            // If the last try began at 100,000 ms, a message at 129,999 is refused and one at
            // 130,000 begins another handshake. A start time of 0 means that there is nothing to
            // wait for.
            if (session->begun_ms != 0 && now_ms < session->begun_ms + kPauseMs) return false;
            session->begun_ms = now_ms;
            // The peer may have other credentials than the last time.
            const AddressPtr last(std::exchange(session->peer, hold(*peer).release()));
        }
        // Also called while a handshake is under way; no pause applies then.
        call_kit(*session, socket, {}, [](dtls::Context& kit) { return kit.connect(); });
        return false;
    }
    const auto write = [=](dtls::Context& kit) { return kit.write(data); };
    // The null socket makes write_record copy the record into `out` instead of sending it.
    if (call_kit(*session, nullptr, out, write) >= 0) *length = session->length;
    return *length != 0;
}

// Keeps the slot and its context but drops the connection. As the alert count and the pause are
// cleared as well, the next message can begin a handshake at once. A null peer does nothing here,
// unlike in the functions for alert counts.
void DtlsLevel_CloseSession(const NetworkAddress* peer, NetworkSocket* socket) {
    Session* session = peer != nullptr ? find_session(*peer) : nullptr;
    if (session == nullptr) return;
    call_kit(*session, socket, {}, [](dtls::Context& kit) { return kit.reset_peer(), 0; });
    session->context->set_alert_count(0);
    session->begun_ms = 0;
}

// Frees the calling task's sessions only. The row is marked free last, so that no other task can
// claim it while its sessions are still closing.
void DtlsLevel_FreeTaskSessions(NetworkSocket* socket) {
    TaskSessions* own = find_task(brant_lwm2m_task_self());
    if (own == nullptr) return;
    for (Session& session : own->sessions) close_session(session, socket);
    own->task = nullptr;
}

// The highest count among the matching sessions, or 0 if there are none.
int DtlsLevel_GetAlertCount(const NetworkAddress* peer) {
    int highest = 0;
    for (const Session& session : own_sessions()) {
        if (is_with(session, peer)) highest = std::max(highest, session.context->alert_count());
    }
    return highest;
}

// Fails if no session matches, so a caller can tell that from a reset.
int DtlsLevel_ResetAlertCount(const NetworkAddress* peer) {
    int result = kFailed;
    for (Session& session : own_sessions()) {
        if (!is_with(session, peer)) continue;
        session.context->set_alert_count(0);
        result = 0;
    }
    return result;
}
