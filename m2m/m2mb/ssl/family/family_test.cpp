// The network families together, through loaded modules and in virtual time. Servers are the TLS
// layer's own: the network is a mirror, so the gateway's ports are the module's.
#include "m2m/m2mb/ssl/family/family.h"

#include "core/kernel/module/module.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "dataservices/netservice/start/testing_mirror.h"
#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/fs/family/family.h"
#include "m2m/m2mb/ipraw/family/family.h"
#include "m2m/m2mb/net/family/family.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/pdp/family/family.h"
#include "m2m/m2mb/pdp/testing.h"
#include "m2m/m2mb/socket/family/family.h"
#include "m2m/m2mb/trace/family/family.h"

namespace {

using testing_atp::host;
using testing_dss::script;
using testing_m2mb::Module;

// Builds the whole system anew for one test and runs the body in it. A failed ASSERT in the inner
// function leaves only that function, so the body is then skipped.
void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    ASSERT_TRUE(modem::start());
    testing_clock_vote::run([&] {
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        testing_ssl::start();
        kron_txm_module_manager();
        m2mb_os_init();
        // The single bar runs both initialisations and gives 0 only if both did.
        ASSERT_EQ(ipc_router_init() | pcx_fw_init(), 0);
        testing_dss::start_manager();
        testing_atp::start_services();
        modules::set_request_hook(dxi_module_request_hook);
        for (const auto add : {m2mb_atp_register_family, m2mb_fs_register, m2mb_os_register,
                               m2mb_trace_register, m2mb_pdp_register, m2mb_socket_register,
                               m2mb_ssl_register, m2mb_net_register, m2mb_ipraw_register}) {
            add();
        }
        // Comes after the loop, so that the families are all registered when requests begin to be
        // served.
        m2mb_rm_start();
        // E0 turns the echo off. ask counts on that when it cuts only the leading line break from
        // an answer.
        m2mb_atp_at_command_conf(testing_atp::start_parser(), 0, "E0", 0, nullptr);
        const testing_net::Mirror mirror;
        body();
    });
}

// The one line of a command's answer.
std::string ask(const std::string& command) {
    // Collects output until a final OK or ERROR, for at most 400 further rounds, so a hanging
    // command fails its comparison instead of the whole run. From "\r\n0 63 .\r\n\r\nOK\r\n" the
    // cut starts at 2 and ends before the next "\r" at 8, which leaves "0 63 .". Without a line of
    // its own the answer is the OK or ERROR itself.
    std::string answer = host.talk(command + "\r");
    for (int i = 0; i < 400 && !answer.ends_with("OK\r\n") && !answer.ends_with("ERROR\r\n"); ++i) {
        answer += host.talk("");
    }
    return answer.size() > 2 ? answer.substr(2, answer.find('\r', 2) - 2) : answer;
}

std::string step(const std::string& name) { return ask("AT#TRY=" + name); }

// Each test that makes one begins with the check in the constructor, before any step of its own.
struct Networker : Module {
    Networker() : Module(NETWORKER_IMAGE) {
        testing_dss::settle();
        EXPECT_EQ(step("heard"), "-1 35 .") << "of a receive in module_main";
    }
};

TEST(NetworkFamilies, AModuleHearsOfDroppedCallsAndOfRoaming) {
    run([] {
        const Networker module;
        EXPECT_EQ(step("up,0"), "a:0,1 .");
        EXPECT_EQ(step("up,1"), "b:0,1 .");
        script("call drop 0 36");
        // One drop is reported for both a and b, and the address falls back to 0.0.0.0. Bringing
        // up 1 alone is enough to have an address again.
        EXPECT_EQ(step("status"), "a:1,1 b:1,1 0 0.0.0.0 0 .");
        EXPECT_EQ(step("up,1"), "b:0,1 .");
        EXPECT_EQ(step("status"), "1 10.0.2.16 1 .");

        EXPECT_EQ(step("watch"), "1 .");
        script("net roaming");
        EXPECT_EQ(step("heard"), "7:5,1,27447297 .");
    });
}

TEST(NetworkFamilies, AModuleLearnsItsSituation) {
    run([] {
        const Networker module;
        // The values return in the answers below: 07 as the plain number 7, and the rsrp of -99
        // only under m1. The number for m1 is 9 in the first and fourth answers but 8 in the
        // third, so the two must not be mixed up.
        script("set mcc 262\nset mnc 07\nset tac 12\nset cell 345\nset rssi -71\nset rsrp -99");
        script("rat gsm");
        EXPECT_EQ(step("situation"), "1:0,-71 3:262,7,0 4:0,345 6:1,12,345 .");
        script("rat wcdma");
        EXPECT_EQ(step("situation"), "1:2,-71 3:262,7,2 4:2,345 6:1,12,345 .");
        script("rat m1");
        EXPECT_EQ(step("situation"), "1:9,-71,-99 3:262,7,8 4:9,345 6:1,12,345 .");
    });
}

TEST(NetworkFamilies, AModuleIsTrustedWithNothing) {
    run([] {
        const Networker module;
        EXPECT_EQ(step("select"), "2/16 -1 3 1 0 1 3 -1 0 -1 .");
        EXPECT_EQ(step("refusals"), "-6 -6 -6 -6 -1 -1 2/16 -1 0 -1 0 -1 .");
        EXPECT_EQ(step("serve_many"), "0 63 .");
        EXPECT_EQ(step("hoard"), "8 .");
        // Opened while the module is still loaded, after its hoard step, so the firmware must get
        // a socket beside whatever the module has taken.
        const testing_inet::Socket of_firmware(sock::kInet, sock::kDatagram);
    });
}

// Takes one connection, and gives it to `serve`.
testing_inet::Task serve_once(const testing_inet::Socket& listening, ssl_obj_hndl object,
                              std::function<void(testing_ssl::Connection&)> serve) {
    // The listening socket is captured by reference and must outlive the task. The object and the
    // function are copied.
    return testing_inet::Task([&listening, object, serve] {
        testing_ssl::Connection connection(object, listening.accept());
        EXPECT_EQ(dxi_Net_SSL_Accept(connection), ssl::kAccepted);
        serve(connection);
    });
}

TEST(NetworkFamilies, AStoppedModuleLeavesNothing) {
    run([] {
        testing_ssl::store_psk("keys", "id1:0A0B0C0D");
        const testing_ssl::Object server(ssl::kServer, {{ssl::kPskTable, "keys"}});
        const testing_inet::Socket listening = testing_inet::listening(443);
        // The inner block ends the lives of the module and the server's task, so the measurements
        // after it see only what was left behind.
        const auto round = [&] {
            {
                Networker module;
                EXPECT_EQ(step("up,0"), "a:0,1 .");
                EXPECT_EQ(step("up,1"), "b:0,1 .");
                const auto serving =
                    serve_once(listening, server, [](const auto& link) { link.read(); });
                script("lose nas 79");
                EXPECT_EQ(step("busy,443"), "0 1 1 2/16 .");
                EXPECT_EQ(modules::stop(module.instance), kernel::kSuccess);
            }
            testing_kernel::sleep_ms(200'000);  // for TCP's last timers
            // Begins as 1, so that a status call which writes nothing fails the test.
            std::uint8_t is_active = 1;
            m2mb_pdp_get_status(nullptr, 1, &is_active);
            EXPECT_EQ(is_active, 0);
            // The one socket left is the test's own, listening.
            EXPECT_EQ(testing_inet::live_sockets(), 1u);
            return testing_pdp::heaps_used();
        };
        // The first round is the yardstick, so anything that first use allocates for good is in
        // both measurements. Only what a further round adds counts as a leak.
        const auto [heap, module_heap] = round();
        const auto [heap_after, module_heap_after] = round();
        EXPECT_EQ(heap_after, heap);
        EXPECT_NEAR(module_heap_after, module_heap, 64) << "more than the heads of free pieces";
    });
}

TEST(NetworkFamilies, TheSampleChecksTheBodyAndLeavesTheHeapsAsTheyWere) {
    run([] {
        // The server's certificate is signed by root, and the module is given only root's, so a
        // fetch succeeds only if the chain is verified up to it.
        const auto root = testing_tls::make({.name = "root", .is_authority = true});
        const auto own = testing_tls::make({.name = "server"}, &root);
        testing_ssl::store_certificate("own", own.chain, own.key);
        testing_m2mb::put("/mod/ca.pem", root.certificate);
        const testing_ssl::Object server(ssl::kServer, {{ssl::kCertificate, "own"}});
        const testing_inet::Socket listening = testing_inet::listening(443);
        const Module module(FETCH_IMAGE);
        testing_dss::settle();
        // The server's task is started before the command, which does not return until the module
        // has answered. With is_cut_off the socket is closed under the connection, without an
        // orderly end.
        const auto fetch = [&](const char* response, bool is_cut_off = false) {
            const auto serving = serve_once(listening, server, [=](auto& link) {
                EXPECT_TRUE(link.read().starts_with("GET /a HTTP/1.0\r\nHost: 10.0.2.2\r\n"));
                link.write(response);
                if (is_cut_off) link.socket.close();
            });
            return ask(R"(AT#FETCH="10.0.2.2",443,"/a")");
        };
        const auto settled = [] {
            testing_kernel::sleep_ms(200'000);
            return testing_pdp::heaps_used();
        };
        script("call refuse 33");
        EXPECT_EQ(ask(R"(AT#FETCH="10.0.2.2",443,"/a")"), "#FETCH: failed at context");
        // Nothing listens on port 444. That this fails at connect also shows that the refused call
        // before it spoiled only one attempt.
        EXPECT_EQ(ask(R"(AT#FETCH="10.0.2.2",444,"/a")"), "#FETCH: failed at connect");
        // No length is announced, so the body counts as whole because the server ended the
        // connection in order: 3 bytes.
        EXPECT_EQ(fetch("HTTP/1.1 404 No\r\n\r\nabc"), "#FETCH: 404,3");
        // Measured after failures and one full fetch, so the yardstick includes what first use
        // keeps.
        const auto before = settled();
        // Four bytes are announced and three arrive, so the orderly end does not make the body
        // complete.
        EXPECT_EQ(fetch("HTTP/1.0 200 OK\r\nContent-Length: 4\r\n\r\nabc"),
                  "#FETCH: failed at transfer");
        EXPECT_EQ(fetch("220 ready\r\n\r\n"), "#FETCH: failed at transfer");
        // Again there is no length, but now no orderly end either, so the same three bytes must
        // not pass for a whole body.
        EXPECT_EQ(fetch("HTTP/1.0 200 OK\r\n\r\nabc", true), "#FETCH: failed at transfer");
        // If a fetch kept its connection, a later round would find none free. Two bytes are
        // announced and three sent, so only 2 count, and the header's name is matched in lower
        // case too.
        for (int i = 0; i < 11; ++i) {  // more than there are connections
            EXPECT_EQ(fetch("HTTP/1.0 200 OK\r\ncontent-length:2\r\n\r\nabc"), "#FETCH: 200,2");
        }
        EXPECT_EQ(settled(), before);
    });
}

}  // namespace
