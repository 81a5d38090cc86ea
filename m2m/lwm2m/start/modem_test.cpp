// The agents go on, whatever becomes of a question to the modem.
#include "m2m/fota/api/downloads.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/testing.h"
#include "m2m/lwm2m/start/testing/testing.h"
#include "m2m/m2mb/ati/ati.h"

namespace {

using namespace lwm2m;
using namespace testing_start;

void register_own_agent(Peer& server) {
    provision(kAgentBrn);
    start();
    ASSERT_EQ("OK", ask("#LWM2MENA=1"));
    ASSERT_EQ("POST rd", server.serve(3));
}

struct Answer {
    int code;  // 204; 0 for none
    std::string payload;
    std::string value() const { return payload.substr(2); }  // of one short resource, in TLV
};

// To the agent that has sent last.
Answer request(Peer& server, coap_kit::Code code, const std::string& path,
               const std::string& payload = "") {
    static std::uint16_t id = 0;
    coap_kit::Message message{
        .type = coap_kit::kConfirmable, .code = code, .id = ++id, .uri_path = path};
    if (!payload.empty()) {
        message.content_format = kPlainText;
        message.payload = testing_servers::bytes(payload);
    }
    server.send(testing_servers::encoded(message), testing_servers::kServerPort,
                server.last.from_port);
    for (int turn = 0; turn < 20; ++turn) {
        server.serve(0.5);
        const coap_kit::Message& answer = server.last.message();
        if (answer.id != id || answer.is_request()) continue;
        return {(answer.code >> 5) * 100 + (answer.code & 31),
                {answer.payload.begin(), answer.payload.end()}};
    }
    return {};
}

// ---- At the start

class LateModem : public testing::TestWithParam<std::pair<const char*, const char*>> {};

TEST_P(LateModem, CostsNoAgent) {
    run([](Peer& server) {
        script(std::string("set nv 50107 41545458\n") + GetParam().second);
        put("att_ag_flag", "");
        provision(kAgentAtt);
        provision(kAgentBrn);
        start();
        EXPECT_EQ("POST rd", server.serve(40)) << "the operator's";
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_NE("", server.serve(5));
    });
}
INSTANTIATE_TEST_SUITE_P(, LateModem,
                         testing::Values(std::pair("dms", "down dms\nat 8 up dms"),
                                         std::pair("m2m", "down m2m\nat 8 up m2m"),
                                         std::pair("Refusal", "fail m2m 7 3"),
                                         std::pair("LostAnswer", "lose m2m 7")),
                         [](const auto& row) { return std::string(row.param.first); });

// ---- Later

TEST(LostAnswer, CostsNoMoreThanItsRequest) {
    run([](Peer& server) {
        register_own_agent(server);
        // The server reads the object; the others are asked for by the agent's own loop.
        for (const auto& [step, object] : {std::pair("lose nas 77", ""),
                                           {"lose nas 67", ""},
                                           {"lose nas 79", "4"},
                                           {"lose m2m 5", "4"},
                                           {"lose dms 96", "10"},
                                           {"lose nas 193", "10"},
                                           {"lose wms 0x34", "10"}}) {
            SCOPED_TRACE(step);
            script(step);
            if (*object != '\0') request(server, coap_kit::kGet, object);
            server.serve(90);
            EXPECT_EQ(205, request(server, coap_kit::kGet, "3/0/0").code);
        }
    });
}

// ---- What a server has begun

TEST(AtCommand, IsNotLostToOneThatNobodyCanEnd) {
    run([](Peer& server) {
        m2mb_ati_start();
        register_own_agent(server);
        const auto run_command = [&](const std::string& command) {
            EXPECT_EQ(204, request(server, coap_kit::kPut, "33206/0/0", command).code) << command;
            EXPECT_EQ(204, request(server, coap_kit::kPost, "33206/0/4").code) << command;
            server.serve(2);
        };
        const auto status = [&] { return request(server, coap_kit::kGet, "33206/0/2").value(); };
        run_command("ATD*99***1#");
        EXPECT_EQ("IDLE", status());
        run_command("AT+CMGF=1");
        run_command("AT+CMGS=\"5551234\"");
        EXPECT_EQ("RUNNING", status());
        server.serve(610);
        EXPECT_EQ("TIMEOUT", status());

        run_command("AT+CMGS=\"5551234\"");
        EXPECT_EQ("OK", ask("#LWM2MENA=0"));
        server.serve(40);
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(10));
        run_command("AT+CGMI");
        EXPECT_EQ("IDLE", status());
    });
}

TEST(Firmware, IsCheckedBeforeTheSessionEnds) {
    run([](Peer& server) {
        fota::register_download(M2MB_FOTA_HTTP, [](const auto&, auto**) { return 1; });
        provision(kAgentBrn);
        start();
        ask("#LWM2MENA=1,1,1");
        ask("#LWM2MACK=1");
        EXPECT_EQ("POST rd", server.serve(4));
        ASSERT_EQ(204, request(server, coap_kit::kPut, "5/0/1", "http://10.0.2.2/u").code);
        server.serve(40);
        testing_agent::Task().run(
            [] { fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED); });
        server.serve(10);
        EXPECT_EQ("#LWM2MGETSTAT: 1,\"ACTIVE\"|OK", ask("#LWM2MSTAT"));
        server.serve(70);
        EXPECT_EQ("#LWM2MGETSTAT: 1,\"IDLE\"|OK", ask("#LWM2MSTAT"));
    });
}

TEST(Firmware, IsCheckedThoughTheHostHasDisabledTheAgentMeanwhile) {
    run([](Peer& server) {
        nand::geometry.block_pages = 2;
        fota::register_download(M2MB_FOTA_HTTP, [](const auto&, auto**) { return 1; });
        register_own_agent(server);
        ASSERT_EQ(204, request(server, coap_kit::kPut, "5/0/1", "http://10.0.2.2/u").code);
        EXPECT_EQ("OK", ask("#LWM2MENA=0"));
        server.serve(10);
        testing_fota::fill(
            fota::kPackageArea,
            fota::Package{.images = {fota::raw_image(16, testing_fota::noise(3000, 1))}}.bytes());
        testing_agent::Task().run(
            [] { fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED); });
        server.serve(30);
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(5));
        server.serve(100);
        EXPECT_EQ("\2", request(server, coap_kit::kGet, "5/0/3").value());
        EXPECT_EQ(std::string(1, '\0'), request(server, coap_kit::kGet, "5/0/5").value());
    });
}

}  // namespace
