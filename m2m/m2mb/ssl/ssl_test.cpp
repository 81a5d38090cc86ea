/*
 * Lets a client connect over PSK to a server in the same process and checks how m2mb_ssl_read
 * tells the end of the stream. The server sends 3000 bytes and goes away before the client reads,
 * either by leaving its scope or with its socket closed under it first. Secured holds the client's
 * side for one round of the loop.
 */
#include "m2m/m2mb/ssl/ssl.h"

#include "dataservices/netservice/ssl/requests/testing.h"
#include "m2m/m2mb/os/os.h"

namespace {

using namespace testing_ssl;

struct Secured {
    explicit Secured(int s) : context(m2mb_ssl_create_ctxt()) {
        EXPECT_EQ(m2mb_ssl_cert_load(context, M2MB_SSL_PSK_TABLE, "keys"), 0);
        constexpr std::uint8_t kPskSuite[] = {4};
        int error = 0;
        config = m2mb_ssl_create_config(m2mb_ssl_mode(M2MB_SSL_TLS_1_2, M2MB_SSL_SERVER_AUTH),
                                        kPskSuite, 1, &error);
        connection = m2mb_ssl_secure_socket(config, context, s, &error);
        EXPECT_EQ(error, 0);
    }
    // The connection goes first, since it was made from the config and the context.
    ~Secured() {
        m2mb_ssl_shutdown(connection);
        m2mb_ssl_delete_context(config);
        m2mb_ssl_delete_ctxt(context);
    }

    M2MB_SSL_CTXT_T* const context;
    M2MB_SSL_CONFIG_T* config;
    M2MB_SSL_CONNECTION connection;
};

TEST(Ssl, TellsAnOrderlyEndOnceAndAnyOtherAsAFailure) {
    run([] {
        m2mb_os_init();
        store_psk("keys", "id1:0A0B");
        const Object keys(ssl::kServer, {{ssl::kPskTable, "keys"}});
        for (const bool is_cut_off : {false, true}) {
            auto [client, far] = testing_inet::connected_pair();
            const Secured secured(client);
            {
                Connection server(keys, std::move(far));
                // Both sides have to take part in the handshake, so the server accepts in a task
                // of its own while this one connects.
                const testing_inet::Task accepting([&] { dxi_Net_SSL_Accept(server); });
                ASSERT_EQ(m2mb_ssl_connect(secured.connection), 0);
                ASSERT_EQ(server.write(std::string(3000, 'x')), 3000);
                if (is_cut_off) server.socket.close();
            }
            // Smaller than the 3000 bytes sent, so at least two reads are needed before the end
            // shows.
            char bytes[2000];
            int total = 0, count;
            while ((count = m2mb_ssl_read(secured.connection, bytes, sizeof bytes)) > 0)
                total += count;
            EXPECT_EQ(total, 3000);
            EXPECT_EQ(count, is_cut_off ? -1 : 0);
            // The 0 of an orderly end comes once; a further read gives -1 in both rounds.
            EXPECT_EQ(m2mb_ssl_read(secured.connection, bytes, sizeof bytes), -1);
        }
    });
}

}  // namespace
