// The objects that are written in code, as a server finds them on a new flash folder.
#include <set>
#include <sstream>

#include "m2m/lwm2m/start/testing/testing.h"

namespace {

using namespace testing_start;

struct Operator {
    const char* name;
    const char* instances;  // of its registration, from object 3 on
};
void PrintTo(const Operator& one, std::ostream* out) { *out << one.name; }
class AgentInstances : public testing::TestWithParam<Operator> {};

// "3/0 4/0", of "</1/1>,</3/0>,</4/0>,</16>"
std::string instances_in(const std::string& links) {
    std::istringstream in(links);
    std::set<std::pair<int, int>> found;
    for (std::string link; std::getline(in, link, ',');) {
        int object = 0, instance = 0;
        if (std::sscanf(link.c_str(), "</%d/%d>", &object, &instance) == 2 && object >= 3) {
            found.emplace(object, instance);
        }
    }
    std::string all;
    for (const auto& [object, instance] : found) {
        all += (all.empty() ? "" : " ") + std::to_string(object) + '/' + std::to_string(instance);
    }
    return all;
}

TEST_P(AgentInstances, CanEachBeReadWhole) {
    run([](Peer& server) {
        const std::string name = GetParam().name;
        provision(lwm2m::kAgentBrn,
                  "OPERATOR=" + name + "\r\nAGENT_DEV_INFO=1\r\nEP_NAME=module\r\nEP_ID=1\r\n");
        start();
        ask("#LWM2MENA=1");
        ASSERT_TRUE(server.serve(5).starts_with("POST rd"));
        const int agent_port = server.last.from_port;
        const std::string instances = instances_in(server.last.payload());
        EXPECT_EQ(GetParam().instances, instances);

        std::uint16_t id = 0;
        const auto request = [&](coap_kit::Message message) {
            message.type = coap_kit::kConfirmable;
            message.id = ++id;
            server.send(testing_servers::encoded(message), testing_lwm2m::kServerPort, agent_port);
            server.serve(2);
            EXPECT_EQ(id, server.last.message().id) << message.uri_path;
            return server.last.message();
        };
        constexpr std::uint8_t kChanged = 2 << 5 | 4, kContent = 2 << 5 | 5;
        std::istringstream in(instances);
        for (std::string path; in >> path;) {
            if (name == "TESTFEST" && path == "16/0") continue;  // it has no resource
            EXPECT_EQ(kContent, request({.code = coap_kit::kGet, .uri_path = path}).code) << path;
        }
        if (instances.find(" 5/0") == std::string::npos) return;
        const std::string uri = "http://10.0.2.2/u";
        EXPECT_EQ(kChanged, request({.code = coap_kit::kPut,
                                     .uri_path = "5/0/1",
                                     .content_format = 0,
                                     .payload = testing_servers::bytes(uri)})
                                .code);
        const auto result = request({.code = coap_kit::kGet, .uri_path = "5/0/5"}).payload;
        EXPECT_EQ(7, result.back()) << "the update's service, which has no downloads here, is open";
    });
}

INSTANTIATE_TEST_SUITE_P(
    , AgentInstances,
    testing::Values(
        Operator{"VZW", "3/0 4/0 5/0 6/0 10255/0"},
        Operator{"ATT", "3/0 4/0 6/0 7/0 11/1 11/2 11/3 11/4 11/5 16/0 16/1 10308/0"},
        Operator{"TMO", "3/0 4/0 6/0 7/0 10/0 11/1 11/2 11/3 11/4 11/5"},
        Operator{
            "BRANT",
            "3/0 4/0 5/0 6/0 7/0 10/0 11/1 11/2 11/3 11/4 11/5 10308/0 33205/0 33206/0 33207/0 "
            "33209/0 33211/0"},
        Operator{"TESTFEST", "3/0 4/0 5/0 6/0 10/0 16/0 10241/0 10241/1"},
        Operator{"CUSTOM", "3/0 4/0 5/0 6/0 10/0 10241/0 10241/1"}));

TEST(AgentObjects, AreBackAfterABootstrapThatClearsThem) {
    run([](Peer& server) {
        using namespace testing_lwm2m;
        constexpr int kBootstrapPort = 5700;
        put_settings(lwm2m::kAgentBrn, "APN_CLASS=1\r\n");
        put_default(lwm2m::kAgentBrn, "0_0", "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
        testing_start::start();
        ask("#LWM2MENA=1");
        ASSERT_TRUE(server.serve(5).starts_with("POST bs"));
        const int agent_port = server.last.from_port;

        const struct {
            coap_kit::Code code;
            const char* path;
            std::string payload;
        } kSteps[] = {
            {coap_kit::kDelete, "", ""},
            {coap_kit::kPut, "0/1",
             tlv_resource(0, "coap://10.0.2.2:5683") + tlv_resource(2, 3) + tlv_resource(10, 101)},
            {coap_kit::kPut, "1/1", tlv_resource(0, 101) + tlv_resource(1, 300)},
            {coap_kit::kPost, "bs", ""},
        };
        std::uint16_t id = 0;
        std::string requests;
        for (const auto& [code, path, payload] : kSteps) {
            coap_kit::Message message{
                .type = coap_kit::kConfirmable, .code = code, .id = ++id, .uri_path = path};
            if (!payload.empty()) {
                message.content_format = lwm2m::kTlv;
                message.payload = testing_servers::bytes(payload);
            }
            server.send(testing_servers::encoded(message), kBootstrapPort, agent_port);
            requests = server.serve(2);
        }
        EXPECT_TRUE((requests + server.serve(5)).find("POST rd") != std::string::npos) << requests;
        EXPECT_EQ(
            "3/0 4/0 5/0 6/0 7/0 10/0 11/1 11/2 11/3 11/4 11/5 10308/0 33205/0 33206/0 33207/0 "
            "33209/0 33211/0",
            instances_in(server.last.payload()));
    });
}

TEST(AgentCellular, IsReachableAgainAfterThePauseOfItsRadio) {
    run([](Peer& server) {
        provision(lwm2m::kAgentBrn);
        start();
        ASSERT_EQ("OK", ask("#LWM2MENA=1"));
        ASSERT_EQ("POST rd", server.serve(3));
        EXPECT_EQ("OK", ask("#LWM2MW=0,10,0,1,,5"));
        server.serve(10);
        EXPECT_FALSE(is_call_up());
        EXPECT_EQ("", server.serve(280));
        EXPECT_TRUE(server.serve(120).starts_with("POST rd"));
        EXPECT_TRUE(is_call_up());
    });
}

}  // namespace
