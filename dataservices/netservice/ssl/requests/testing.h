// For tests of everything that uses TLS: the stack with sockets, the TLS layer, the secure world
// and a time of day. Their build file says `TEST_APPLICATIONS keyrix32`.
//
//     testing_ssl::run([] {
//         store_psk("keys", "id1:0A0B");
//         const Object client(ssl::kClient, {{ssl::kPskTable, "keys"}}), server(ssl::kServer, ...);
//         Link link(client, server);
//         ASSERT_EQ(link.shake_hands(), ssl::kAccepted);
//     });
#pragma once

#include "core/securemsm/listeners/testing.h"
#include "core/services/time/time.h"
#include "core/systemdrivers/pm/rtc.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/ssl/requests/requests.h"
#include "platform/tls/testing.h"

namespace testing_ssl {

using testing_inet::Socket;

// Inside `testing_clock_vote::run`, on a flash folder. It is the first of June 2025.
inline void start() {
    // The order matters: the hooks are filled before the stack starts, which is why `start_stack`
    // comes last.
    testing_inet::fill_hooks();
    ssl::enter_hooks();
    testing_timer::start_service();
    pm_init();
    time_init();
    time_init_conf();
    // A fixed date gives the checks of a certificate's time the same answer on every run.
    const time_julian_type today = {2025, 6, 1, 0, 0, 0, 0};
    EXPECT_TRUE(time_set_julian(&today));
    testing_secure::start({"keyrix32.mbn"});
    testing_net::start_stack();
}

// The virtual clock is the default. A test whose work takes real time, such as the making of a
// key, asks for the host's.
inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    // Declared first, so that the folder outlasts all that runs in `body`.
    const testing_flash::Folder folder;
    hw::clock_mode(clock);
    testing_clock_vote::run([&] {
        start();
        body();
    });
}

// ---- Credentials

template <typename Input>
void store(ssl::StoreType type, const char* name, const Input& input) {
    // The request only points to `input`, which the callers below pass as a temporary. That is
    // enough, as it lives until this function returns.
    const ssl_store_request request{type, &input};
    EXPECT_EQ(dxi_Net_SSL_Cert_Convert_And_Store(&request, name), 0) << name;
}
inline void store_certificate(const char* name, const std::string& chain, const std::string& key) {
    // The last field is the pass phrase: null, so the key must be given unencrypted.
    store(ssl::kCertificate, name,
          ssl_certificate_input{chain.data(), chain.size(), key.data(), key.size(), nullptr});
}
inline void store_ca(const char* name, const std::string& certificate) {
    // Must stay in place during the call, since the list holds its address and not the entry.
    const ssl_ca_input entry{certificate.data(), certificate.size()};
    store(ssl::kCaList, name, ssl_ca_list_input{1, {&entry}});
}
// The length leaves out any final zero, as the table is text of a given length.
inline void store_psk(const char* name, std::string_view text) {
    store(ssl::kPskTable, name, ssl_bytes_input{text.size(), text.data()});
}

// Owns one handle and frees it at the end of its scope. It cannot be copied, because two owners
// would free the same handle twice.
class Object {
  public:
    using Credential = std::pair<ssl::StoreType, const char*>;

    explicit Object(ssl::Role role, std::initializer_list<Credential> credentials = {})
        : handle_(dxi_Net_SSL_Obj_New(role)) {
        // Loads at once, since an object takes credentials only while it has no connections. A
        // failure is reported with the name, and the test goes on.
        for (const auto& [type, name] : credentials) {
            EXPECT_EQ(dxi_Net_SSL_Cert_Load(handle_, type, name), 0) << name;
        }
    }
    Object(const Object&) = delete;
    ~Object() { dxi_Net_SSL_Obj_Free(handle_); }
    operator ssl_obj_hndl() const { return handle_; }

  private:
    const ssl_obj_hndl handle_;
};

// ---- Connections

class Connection {
  public:
    // Takes the socket over, so a caller has to move it in and reach it as `socket` from then on.
    Connection(ssl_obj_hndl object, Socket connected, ssl::Protocol protocol = ssl::kTls)
        : socket(std::move(connected)), handle_(dxi_Net_SSL_Con_New(object, protocol)) {
        EXPECT_EQ(dxi_Net_SSL_Fd_Set(handle_, socket), 0);
    }
    Connection(const Connection&) = delete;
    // Runs before the members are destroyed, so close_notify is sent while the socket is still
    // open.
    ~Connection() { dxi_Net_SSL_Shutdown(handle_); }
    operator ssl_con_hndl() const { return handle_; }

    int configure(const ssl_config& config) const {
        return dxi_Net_SSL_Configure(handle_, &config);
    }
    // Passes a number as its four bytes, for the options that take one.
    int set(ssl::Option option, std::uint32_t value) const {
        return dxi_Net_SSL_Set_Extended_Option(handle_, option, &value, sizeof value);
    }
    int name_session(const std::string& name) const {
        return dxi_Net_SSL_Set_Extended_Option(handle_, ssl::kSessionName, name.c_str(),
                                               name.size());
    }
    int write(std::string_view data) const {
        return dxi_Net_SSL_Write(handle_, data.data(), data.size());
    }
    // What one read gives, or "error N" with the socket's error.
    std::string read(int most = 4096) const {
        // Room for the most that may come, cut to what did. An orderly end of a DTLS connection
        // gives 0 and so an empty string.
        std::string data(most, 0);
        const int count = dxi_Net_SSL_Read(handle_, data.data(), most);
        return count < 0 ? "error " + std::to_string(dxi_errno(socket)) : data.substr(0, count);
    }
    // The limit is checked only between reads, so the result can be longer: with a limit of 10, a
    // first read that gives 4096 bytes returns all of them.
    std::string read_all(std::size_t most = SIZE_MAX) const {  // or up to the end, or an error
        std::string all;
        char piece[4096];
        while (all.size() < most) {
            const int count = dxi_Net_SSL_Read(handle_, piece, sizeof piece);
            if (count <= 0) break;
            all.append(piece, count);
        }
        return all;
    }

    Socket socket;

  private:
    const ssl_con_hndl handle_;
};

// Bytes that no record holds, as a stranger between the two would send them.
inline void inject(const Connection& con, const std::string& bytes) {
    // Goes to the socket below the connection, so the bytes reach the peer without encryption.
    net_sock_send(net_sock_of(con.socket), bytes.data(), bytes.size(), 0, nullptr, 0);
}

inline std::pair<Socket, Socket> datagram_pair() {
    std::pair<Socket, Socket> pair{Socket(sock::kInet, sock::kDatagram),
                                   Socket(sock::kInet, sock::kDatagram)};
    const sock::Endpoint any = testing_inet::loopback(sock::kInet, 0);
    // Both are bound before either connects, because each needs the other's port. The single `|`
    // runs both calls and is 0 only if both results are.
    EXPECT_EQ(pair.first.bind(any) | pair.second.bind(any), 0);
    EXPECT_EQ(pair.first.connect(pair.second.name()) | pair.second.connect(pair.first.name()), 0);
    return pair;
}

// The layer's two roles, joined by the loopback.
struct Link {
    // Picks sockets that suit the protocol: a stream pair for TLS, datagrams otherwise. A test
    // that needs other sockets passes its own pair to the second constructor.
    Link(ssl_obj_hndl client_object, ssl_obj_hndl server_object, ssl::Protocol protocol = ssl::kTls)
        : Link(client_object, server_object, protocol,
               protocol == ssl::kTls ? testing_inet::connected_pair() : datagram_pair()) {}
    Link(ssl_obj_hndl client_object, ssl_obj_hndl server_object, ssl::Protocol protocol,
         std::pair<Socket, Socket> sockets)
        : client(client_object, std::move(sockets.first), protocol),
          server(server_object, std::move(sockets.second), protocol) {}

    // The client's result.
    int shake_hands() {
        // Each side waits for the other's messages, so the server needs a task of its own. What it
        // gets is kept in `server_result`.
        const testing_inet::Task accepting([this] { server_result = dxi_Net_SSL_Accept(server); });
        return dxi_Net_SSL_Connect(client);
    }

    Connection client, server;
    int server_result = 0;
};

}  // namespace testing_ssl
