// For tests: the agents as the image starts them, with the host's commands before them and a server
// behind, in virtual time.
//
//     testing_start::run([](testing_start::Peer& server) {
//         testing_start::provision(lwm2m::kAgentBrn);
//         testing_start::start();
//         EXPECT_EQ("OK", ask("#LWM2MENA=1"));
//         EXPECT_EQ("POST rd", server.serve(3));
//     });
#pragma once

#include "m2m/at/lwm2m/lwm2m.h"
#include "m2m/at/lwm2m/testing.h"
#include "m2m/lwm2m/server/testing/testing.h"
#include "m2m/lwm2m/start/start.h"
#include "m2m/m2mb/info/testing.h"

namespace testing_start {

using testing_agent::content;
using testing_agent::put;
using testing_atlwm2m::ask;
using testing_kernel::sleep_ms;
using testing_m2mb::script;

inline std::string unasked() { return testing_atlwm2m::lines_of(testing_atp::host.received()); }

class Peer : public testing_servers::Network {
  public:
    // Answers for so long, and gives the requests: "POST rd|DELETE rd/5a".
    std::string serve(double seconds) {
        std::string requests;
        for (int step = 0; step < 4 * seconds; ++step) {
            for (sleep_ms(250); !heard.empty();) {
                last = take();
                if (last.message().code > kDelete) continue;  // an answer
                const bool is_delete = last.message().code == kDelete;
                requests += requests.empty() ? "" : "|";
                requests += (is_delete ? "DELETE " : "POST ") + last.path();
                if (!is_silent) answer(last, is_delete ? 202 : last.path() == "rd" ? 201 : 204);
            }
        }
        return requests;
    }

    testing_servers::Datagram last;
    bool is_silent = false;

  private:
    static constexpr int kDelete = 4;
};

inline void provision(lwm2m::AgentId id, const std::string& settings = "") {
    testing_lwm2m::provision(id, "APN_CLASS=1\r\n" + settings);
}

inline void start() {
    testing_agent::Task().run(lwm2m_m2m_main);
    sleep_ms(1000);
}

inline bool is_call_up() {
    std::uint8_t is_active = 0;
    m2mb_pdp_get_status(testing_pdp::Client(), 1, &is_active);
    return is_active;
}

// Once a process.
inline void run(const std::function<void(Peer&)>& body) {
    const testing_m2mb::Ground ground{
        .modem = true,
        .device = &flash_driver,
        .starts = {testing_pdp::start, testing_atp::join_modem},
    };
    testing_m2mb::run(ground, [&] {
        testing_info::install(testing_info::record(2));
        put(lwm2m::kFactoryFile,
            "[LWM2M]\nSTORAGE_CIPHER=AAD0123456789abcdefVECTOR6789unused\nPSK_CONSTANT=010203\n"
            "SMS_CONSTANT=0102030405\n");
        app_init_atlwm2m(testing_atp::start_parser());
        ask("+CMEE=1");
        Peer server;
        body(server);
    });
}

}  // namespace testing_start
