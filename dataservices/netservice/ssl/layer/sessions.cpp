// Sessions: one in each object's cache, and a client's also in a file beside its credential.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/services/time/calendar/calendar.h"
#include "core/services/time/time.h"
#include "dataservices/netservice/ssl/layer/inner.h"
#include "platform/bytes/crc.h"

using namespace ssl;

namespace {

constexpr std::uint32_t kRecordBytes = 100;

// Names the content of the object's CA list; 0: it has none.
std::uint32_t authority_of(const Object& object) {
    if (!object.ca_list) return 0;
    using Crc32 = ReflectedCrc<std::uint32_t, 0xEDB88320>;
    const std::span<const std::uint8_t> list = object.ca_list.bytes();
    return Crc32::run(~0u, list.data(), list.size()) | 1;
}

std::uint32_t now_s() { return time_get_secs() + kTimeEpochFrom1970; }
std::uint32_t age_s(const tls::Session& session) { return now_s() - session.created; }

void write_record(const tls::Session& session, ByteWriter out) {
    out.bytes(session.id);
    out.le16(session.suite);
    out.bytes(session.master_secret);
    out.le16(session.authority >> 16);
    out.le32(session.created);
    out.le32(session.last_used);
    out.le16(session.version);
    out.le16(session.authority & 0xFFFF);
    out.le32(session.lifetime);
}

tls::Session read_record(ByteReader in) {
    tls::Session session{};
    in.copy(session.id.data(), session.id.size());
    session.suite = in.le16();
    in.copy(session.master_secret.data(), session.master_secret.size());
    session.authority = in.le16() << 16;
    session.created = in.le32();
    session.last_used = in.le32();
    session.version = in.le16();
    session.authority |= in.le16();
    session.lifetime = in.le32();
    return session;
}

// A resumed session shows no certificate to compare, and where several hosts share an address, it
// leads to the one that it was made with, whatever name the client sends. So it belongs to the host
// that is checked and to the one that is asked for, unless the user has named it.
void name_after_host(Connection& con) {
    if (con.session_name[0] != '\0') return;
    const char* const checked = con.policy.checks_name ? con.expected_name : "";
    const bool is_one = con.server_name[0] == '\0' || std::strcmp(con.server_name, checked) == 0;
    std::snprintf(con.session_name, sizeof con.session_name, is_one ? "%s" : "%s@%s", checked,
                  con.server_name);
    std::ranges::replace(con.session_name, '/', '_');
}

// The one whose sessions the object's are.
const Loaded& credential_of(const Object& object) {
    return object.certificates != nullptr ? object.certificates->file
           : object.ca_list               ? object.ca_list
                                          : object.psk_table;
}

bool SSL_session_file_name(Connection& con) {
    const Loaded& credential = credential_of(*con.object);
    if (!credential) {
        MSG(kMsgLow, "SSL_session_load: no file name got\n");
        return false;
    }
    char whole[2 * sizeof(Path) + sizeof "_.session"];
    std::snprintf(whole, sizeof whole, "%s_%s.session", credential.path(), con.session_name);
    con.session_path[std::string_view(whole).copy(con.session_path, sizeof(Path) - 1)] = '\0';
    return true;
}

// A resumed session shows no certificate, and the file of an own certificate is shared by all
// connections that use it, whatever else they ask of the peer.
bool asks_for_more(const Connection& con, const tls::Session& session) {
    const bool pins_identity = con.is_dtls() && con.object->references != nullptr;
    return pins_identity || (con.object->ca_list && session.authority != authority_of(*con.object));
}

void SSL_session_load(Connection& con) {
    Loaded file;
    {
        Path path;
        std::strcpy(path, con.session_path);
        const net::Unlocked unlocked;
        if (file.load(kSessionFile, path) != kOk) return;
    }
    if (con.kit == nullptr || con.kit->has_started()) return;
    if (file.bytes().size() != kRecordBytes) {
        return MSG(kMsgError, "SSL_session_load: session files content length wrong:%d\n",
                   file.bytes().size());
    }
    const tls::Session session = read_record(ByteReader(file.bytes()));
    if (!tls::is_known_suite(session.suite)) {
        return MSG(kMsgError, "SSL_session_load: invalid cipher-id(0x%x)\n", session.suite);
    }
    if (!con.kit->allows_suite(session.suite)) {
        return MSG(kMsgHigh,
                   "SSL_session_load: cipher-id(0x%x) is not configured in SSL config, will not "
                   "load session\n",
                   session.suite);
    }
    if (session.lifetime < age_s(session)) {
        ssl_delete_session(con);
        return MSG(kMsgHigh, "SSL_session_load: delete expired session(lifetime:%d)",
                   session.lifetime);
    }
    if (asks_for_more(con, session)) {
        return MSG(kMsgHigh, "SSL_session_load: peer was not checked, will not load session\n");
    }
    tls::Object& cache = con.object->kit;
    if (cache.find_session(session.id) != nullptr) {
        return MSG(kMsgHigh, "SSL_session_load, session was already in cache");
    }
    if (!cache.add_session(session)) {
        return MSG(kMsgHigh, "SSL_session_load: can't new session because cache is full!\n");
    }
    std::strcpy(con.object->cached_name, con.session_name);
    con.kit->resume(session);
    MSG(kMsgHigh, "SSL_session_load: success load session to cache\n");
}

}  // namespace

void ssl::offer_session(Connection& con) {
    if (con.session_lifetime_s == 0) return;
    name_after_host(con);
    const bool has_file = con.object->is_client() && SSL_session_file_name(con);
    if (std::strcmp(con.object->cached_name, con.session_name) != 0) {
        con.object->kit.delete_session();
    }
    const tls::Session* cached = con.object->kit.session();
    if (cached != nullptr && age_s(*cached) < cached->lifetime && con.kit->resume(*cached)) return;
    if (has_file) SSL_session_load(con);
}

void ssl::keep_session(Connection& con) {
    std::optional<tls::Session> session = con.kit->session();
    if (!session || con.kit->is_resumed() || con.session_lifetime_s == 0) return;
    session->created = session->last_used = now_s();
    session->lifetime = con.session_lifetime_s;
    session->authority = authority_of(*con.object);
    con.object->kit.delete_session();
    con.object->kit.add_session(*session);
    std::strcpy(con.object->cached_name, con.session_name);
    if (con.session_path[0] != '\0') con.unsaved = session;
}

void ssl::save_session(Connection& con) {
    if (!con.unsaved) return;
    std::uint8_t record[kRecordBytes];
    write_record(*con.unsaved, ByteWriter(record));
    con.unsaved.reset();
    con.has_deleted_session = false;  // an expired one, before the handshake
    {
        Path path;
        std::strcpy(path, con.session_path);
        const net::Unlocked unlocked;
        ssl_store_write_session(path, record, sizeof record);
    }
    tls::wipe(record, sizeof record);
    // A credential that is stored again takes its sessions along, this one too: who loads the new
    // one would go on with the old one's identity.
    if (con.has_deleted_session || credential_of(*con.object).is_stale()) ssl_delete_session(con);
}

void ssl::forget_session(Connection& con) {
    con.object->kit.delete_session();
    ssl_delete_session(con);
}

void ssl_delete_session(Connection& con) {
    con.unsaved.reset();
    con.has_deleted_session = true;
    if (con.session_path[0] == '\0') return;
    MSG(kMsgHigh, "ssl_delete_session: session delete\n");
    ssl_store_delete_efs_file(con.session_path);
}
