// The layer's records. Connections are used under the stack lock; the tables of handles, and an
// object's credentials, under the SSL lock, which is taken inside the other and never around it.
#pragma once

#include <optional>

#include "core/memory/owned.h"
#include "dataservices/netservice/ssl/layer/layer.h"
#include "dataservices/netservice/ssl/layer/spares.h"
#include "dataservices/netservice/ssl/store/store.h"
#include "platform/tls/tls.h"

namespace ssl {

inline constexpr std::uint32_t kSegmentBytes = 1460;  // also the path default over IPv4
inline constexpr std::uint32_t kSmallPathBytes = 1280;
inline constexpr std::uint32_t kHeaderRoom = 88;  // in a packet, for the protocols below
inline constexpr std::uint32_t kLongestLifetimeS = 86400;
inline constexpr std::uint32_t kLongestHandshakeS = 60;

// ---- Records in the firmware's heap

template <typename Element>
void append(heap::Owner<Element>& list, heap::Owner<Element> element) {
    heap::Owner<Element>* end = &list;
    while (*end != nullptr) end = &(*end)->next;
    *end = std::move(element);
}

// One of the `users` of a record, which ends with the last of them.
template <typename T>
class Shared {
  public:
    Shared(T* record = nullptr) : record_(record) {
        if (record_ != nullptr) ++record_->users;
    }
    Shared(const Shared& other) : Shared(other.record_) {}
    Shared& operator=(Shared other) {
        std::swap(record_, other.record_);
        return *this;
    }
    ~Shared() {
        if (record_ != nullptr && --record_->users == 0) heap::Destroy()(record_);
    }

    explicit operator bool() const { return record_ != nullptr; }
    T& operator*() const { return *record_; }
    T* operator->() const { return record_; }

  private:
    T* record_;
};

// ---- Objects and connections

struct OwnCertificate {
    heap::Owner<OwnCertificate> next;
    Loaded file;
};

// A certificate that a DTLS peer may present.
struct Reference {
    heap::Owner<Reference> next;
    Secret der;
    ssl_identifier identifier;
};

struct Object {
    explicit Object(tls::Role role) : kit(role) {}
    bool is_client() const { return kit.role() == tls::Role::kClient; }

    unsigned users = 0;
    heap::Owner<OwnCertificate> certificates;
    Loaded ca_list;
    Loaded psk_table;
    heap::Owner<Reference> references;  // with any, the peer's identity is checked
    tls::Object kit;
    Path cached_name = "";  // of the session that the kit holds
};

struct Connection {
    // Bits of `events`.
    static constexpr std::uint8_t kHandshakeEnded = 1;
    static constexpr std::uint8_t kHandshakeGoesOn = 2;  // DTLS: a datagram came

    // Null when it has none, or when that has been closed or bound to another connection.
    net_sock* socket() const;
    bool is_dtls() const { return protocol == kDtls; }

    unsigned users = 0;
    Shared<Object> object;
    std::unique_ptr<tls::Connection> kit;  // null once it has been shut down
    Protocol protocol = kTls;
    sock::Hold bound;

    std::uint16_t max_fragment = 0;
    bool negotiates_fragment = false;
    bool sends_close_notify = true;
    ssl_verify_policy policy = {};
    Path expected_name = "";  // of the peer, if the policy checks it
    Path server_name = "";    // that the client asks for
    std::uint32_t handshake_timeout_ms = kLongestHandshakeS * 1000;
    std::uint32_t session_lifetime_s = kLongestLifetimeS;
    Path session_name = "";
    Path session_path = "";  // empty: it has no file
    std::optional<tls::Session> unsaved;
    bool has_deleted_session = false;

    int last_result = kOk;
    std::optional<int> handshake_result;
    std::uint8_t events = 0;
    bool has_failed = false;  // nothing more is received or written
    bool got_close_notify = false;
    bool is_end_taken = false;  // by `SSL_take_end`
    std::uint32_t send_fragment = 0;
    bool is_sending = false;    // a writer has given the lock up with a record in its hands
    bool is_cut_short = false;  // a record has left in part: the peer can read nothing behind it
    unsigned readers = 0;
    Spares spares;
};

// Null for an unknown handle.
Shared<Object> find_object(ssl_obj_hndl handle);
Shared<Connection> find_connection(ssl_con_hndl handle);
void release_connection(ssl_con_hndl handle);

std::uint32_t path_default_fragment(const Connection& con);
// Makes room in the socket for a record of that many bytes beside one more segment.
bool size_receive_buffer(Connection& con, std::uint32_t fragment);
void set_send_fragment(Connection& con);

// Sends what the kit has ready, without waiting. False when the socket took less.
bool send_output(Connection& con);
// Takes note of what the engine has answered, and wakes whoever waits for it.
void note_result(Connection& con, net_sock* so, int result);

std::optional<tls::Alert::Description> check_identity(const Object& object, tls::Bytes presented);

// Gives the stack lock up while it reads the session's file. The kit may be gone, or have started,
// afterwards.
void offer_session(Connection& con);
void keep_session(Connection& con);  // once the peer has been accepted
void save_session(Connection& con);  // in its file; gives the stack lock up meanwhile
void forget_session(Connection& con);

}  // namespace ssl

// The record engine. It takes the chain, which may be null, and appends the plaintext.
int ssl_con_process(ssl::Connection& con, mbuf* chain, ssl::Records& plaintext);
int ssl_send_alert(ssl::Connection& con, tls::Alert alert);
int ssl_sock_send(net_sock* so, tls::Bytes record, int flags);

void ssl_delete_session(ssl::Connection& con);  // its file
