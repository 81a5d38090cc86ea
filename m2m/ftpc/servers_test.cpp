// Over TLS, against a real server that wants its data connections to resume the session.
#include "dataservices/netservice/ssl/requests/testing.h"
#include "m2m/ftpc/ftpc.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "platform/testing/server.h"

namespace {

using testing_host::Server;

constexpr char kSettings[] = R"(listen=YES
listen_address=127.0.0.1
listen_port={port}
run_as_launching_user=YES
seccomp_sandbox=NO
anonymous_enable=YES
ftp_username={user}
anon_root={folder}/files
pasv_address=10.0.2.2
ssl_enable=YES
ssl_ciphers=HIGH
allow_anon_ssl=YES
force_anon_data_ssl=YES
rsa_cert_file={folder}/cert
rsa_private_key_file={folder}/key
)";

// Outside the functions, because the callback gets no context and the test reads it after the
// client is gone.
std::string received;

void on_event(m2mb_ftpc_handle*, M2MB_FTPC_EVENT event, std::uint16_t length, void* data, void*) {
    if (event == M2MB_FTPC_RX_EVT) received.append(static_cast<char*>(data), length);
}

void download(const Server& server, std::uint32_t size) {
    M2MB_SSL_CTXT_T* context = m2mb_ssl_create_ctxt();
    M2MB_SSL_CONFIG_T* config = m2mb_ssl_create_config(
        m2mb_ssl_mode(M2MB_SSL_TLS_1_2, M2MB_SSL_SERVER_AUTH), nullptr, 0, nullptr);
    // Finds the certificate by the name under which the test has stored it, so that must happen
    // first.
    ASSERT_EQ(m2mb_ssl_cert_load(context, M2MB_SSL_CA_LIST, "ca"), 0);
    m2mb_ftpc_handle* ftp = nullptr;
    ASSERT_EQ(m2mb_ftpc_init(&ftp, on_event, nullptr), 1);
    m2mb_ftpc_conf(ftp, 2, M2MB_FTPC_CONF_SSL, config, context);
    m2mb_ftpc_conf(ftp, 1, M2MB_FTPC_CONF_FTPTO, 60000);
    // The host names below carry no port, and the server's is known only at run time.
    m2mb_ftpc_conf(ftp, 1, M2MB_FTPC_CONF_PORT, server.port());

    // Both names lead to the same address and server, so only the name in the certificate can make
    // the difference.
    EXPECT_EQ(m2mb_ftpc_connect(ftp, "other.test"), 0);
    ASSERT_EQ(m2mb_ftpc_connect(ftp, "files.test"), 1);
    ASSERT_EQ(m2mb_ftpc_login(ftp, "anonymous", "me"), 1);
    std::string buffer(size, 0);
    ftpc_xfer_info local{.kind = M2MB_FTPC_BUFFER, .buffer = buffer.data(), .length = size};
    EXPECT_EQ(m2mb_ftpc_get(ftp, &local, "a", M2MB_FTPC_BINARY), 1) << m2mb_ftpc_last_response(ftp);
    // Comes before the two deletions, since the handle uses the configuration and the context
    // without owning them.
    m2mb_ftpc_deinit(ftp);
    m2mb_ssl_delete_context(config);
    m2mb_ssl_delete_ctxt(context);
}

TEST(FtpServer, AFileArrivesOverTlsFromTheHostThatWasNamed) {
    const auto root = testing_tls::make({.name = "root", .is_authority = true});
    const auto own = testing_tls::make({.name = "files.test"}, &root);
    const Server server({"vsftpd {folder}/conf",
                         {{"conf", kSettings}, {"cert", own.certificate}, {"key", own.key}}});
    const Server names(testing_host::dnsmasq("--host-record=files.test,other.test,10.0.2.2"));
    const std::string file = testing_inet::pattern(40'000);
    server.put("files/a", file);

    const testing_flash::Folder folder;
    // The servers are real processes, which answer in the host's time and not in a virtual one.
    hw::clock_mode(hw::ClockMode::kHost);
    ASSERT_TRUE(modem::start());
    testing_clock_vote::run([&] {
        testing_ssl::start();
        m2mb_os_init();
        ASSERT_EQ(ipc_router_init() | pcx_fw_init(), 0);
        testing_dss::start_manager();
        testing_m2mb::script("set dns " + std::to_string(names.port()));
        testing_ssl::store_ca("ca", root.certificate);
        testing_pdp::Client context;
        ASSERT_EQ(context.request(1), 1);
        while (context.events().empty()) continue;
        download(server, file.size());
    });
    EXPECT_TRUE(received == file);
}

}  // namespace
