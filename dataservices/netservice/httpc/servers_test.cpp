// Against a real server and a real proxy.
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/httpc/testing.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/modem/modem.h"
#include "platform/modem/script/script.h"
#include "platform/testing/server.h"

namespace {

using testing_host::Server;
using testing_http::Session;
using testing_ssl::Object;

constexpr char kGateway[] = "10.0.2.2";

class HttpServers : public testing::Test {
  protected:
    // "/chunked/X" is X in chunks, "/closing/X" is X and the connection's end.
    testing_host::Recipe recipe() const {
        auto made = testing_host::nginx(
            "listen 127.0.0.1:{port2} ssl; ssl_certificate cert; ssl_certificate_key key;"
            "location /chunked/ { alias www/; ssi on; ssi_types *; }"
            "location /unsized/ { alias www/; ssi on; ssi_types *; chunked_transfer_encoding off; }"
            "location /closing/ { alias www/; keepalive_timeout 0; }"
            "location /small/ { client_max_body_size 1k; lingering_timeout 1ms; }"
            "location /echo { return 200 \"$request|$http_host|$content_length\"; }");
        const auto server =
            testing_tls::make({.name = "web.test", .addresses = {{10, 0, 2, 2}}}, &root);
        made.files["cert"] = server.certificate;
        made.files["key"] = server.key;
        return made;
    }

    void run(const std::function<void(const Object& trusting)>& body) {
        web.put("www/a", page);
        net::hooks.httpc_init = httpc_init;
        ASSERT_TRUE(modem::start());
        testing_ssl::run(
            [&] {
                std::string fault;
                ASSERT_TRUE(modem::run_script("set dns " + std::to_string(names.port()), &fault));
                testing_net::open_link();
                dxi_Net_DNSc_Command(dns::kStart);
                dxi_Net_DNSc_Add_Server("10.0.2.3", dns::kAnySlot);
                testing_ssl::store_ca("ca", root.certificate);
                body(Object(ssl::kClient, {{ssl::kCaList, "ca"}}));
            },
            hw::ClockMode::kHost);
    }

    static void hurry(const Session& session) {
        httpc_config config{};
        config.connect_polls = 255;
        config.connect_poll_ms = 50;
        EXPECT_EQ(dxi_Net_HTTPc_Configure(session, &config), 0);
    }
    void expect_page(Session& session, const std::string& url) const {
        const auto response = session.fetch(url);
        EXPECT_EQ(response.state, 0) << url;
        EXPECT_EQ(response.status, 200u) << url;
        EXPECT_TRUE(response.body == page) << url;
    }

    const testing_tls::Party root = testing_tls::make({.name = "root", .is_authority = true});
    const Server web{recipe()};
    const Server names{testing_host::dnsmasq("--host-record=web.test,other.test,10.0.2.2")};
    std::string page = testing_inet::pattern(50'000);
};

TEST_F(HttpServers, TwoMegabytesArriveByteForByte) {
    page = testing_inet::pattern(2'000'000);
    run([&](const Object&) {
        Session session;
        ASSERT_EQ(dxi_Net_HTTPc_Connect(session, "web.test", web.port()), 0);
        dxi_Net_HTTPc_Set_Param(session, "q", "a b/c");
        dxi_Net_HTTPc_Set_Param(session, "k", "1");
        EXPECT_EQ(session.fetch("/echo").body,
                  "GET /echo?q=a+b%2fc&k=1 HTTP/1.1|web.test:" + std::to_string(web.port()) + "|");
        expect_page(session, "/a");
    });
}

TEST_F(HttpServers, EveryKindOfBodyArrivesAndACloseIsMadeGood) {
    run([&](const Object& trusting) {
        for (const bool secure : {false, true}) {
            Session session(secure ? ssl_obj_hndl{trusting} : 0);
            hurry(session);
            ASSERT_EQ(dxi_Net_HTTPc_Connect(session, "web.test", web.port(1 + secure)), 0);
            for (const char* url : {"/chunked/a", "/closing/a", "/closing/a", "/unsized/a", "/a"}) {
                expect_page(session, url);
            }
        }
    });
}

TEST_F(HttpServers, ARefusalIsHeardBeforeTheRequestHasComeWhole) {
    run([&](const Object& trusting) {
        for (const bool secure : {false, true}) {
            Session session(secure ? ssl_obj_hndl{trusting} : 0);
            hurry(session);
            ASSERT_EQ(dxi_Net_HTTPc_Connect(session, "web.test", web.port(1 + secure)), 0);
            dxi_Net_HTTPc_Set_Body(session, page.data(), 5000);
            EXPECT_EQ(session.fetch("/small/", httpc::kPost).status, 413u);
            expect_page(session, "/a");
        }
    });
}

TEST_F(HttpServers, TheCertificateMustNameTheHostAlsoWhenASessionCouldBeResumed) {
    run([&](const Object& trusting) {
        const auto connect = [&](const char* host) {
            const Session session(trusting);
            hurry(session);
            return dxi_Net_HTTPc_Connect(session, host, web.port(2));
        };
        EXPECT_EQ(connect("web.test"), 0);
        EXPECT_EQ(connect("other.test"), -8);
        EXPECT_EQ(connect(kGateway), 0);
        EXPECT_EQ(connect("other.test"), -8);
    });
}

TEST_F(HttpServers, AProxyPassesRequestsAndTunnels) {
    const Server proxy({"tinyproxy -d -c {folder}/conf",
                        {{"conf", "Port {port}\nListen 127.0.0.1\nMaxClients 5\nTimeout 60\n"}}});
    run([&](const Object& trusting) {
        Session plain, secure(trusting);
        ASSERT_EQ(dxi_Net_HTTPc_Proxy_Connect(plain, kGateway, proxy.port(), 0), 0);
        ASSERT_EQ(dxi_Net_HTTPc_Proxy_Connect(plain, "127.0.0.1", web.port(), 0), 0);
        expect_page(plain, "http://127.0.0.1:" + std::to_string(web.port()) + "/a");

        ASSERT_EQ(dxi_Net_HTTPc_Proxy_Connect(secure, kGateway, proxy.port(), 1), 0);
        EXPECT_EQ(secure.fetch("127.0.0.1:" + std::to_string(web.port(2)), httpc::kConnect).status,
                  200u);
        ASSERT_EQ(dxi_Net_HTTPc_Proxy_Connect(secure, "web.test", web.port(2), 1), 0);
        expect_page(secure, "/a");
    });
}

}  // namespace
