#include "dataservices/netmgr/atfwd/atfwd.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "core/kernel/module/module.h"
#include "core/kernel/signals.h"
#include "core/storage/efs/testing.h"
#include "dataservices/iot_app/dss/testing.h"
#include "platform/modem/idl/at.h"
#include "platform/testing/host.h"

namespace {

using namespace std::string_literals;
using testing_efs::put;
using testing_kernel::sleep_ms;
using Lines = std::vector<std::string>;

Lines events;  // what the modem and the handler have got
// Set for each line that the modem gets, so that a task can send its next one right then.
kron_signal_t line_sent;

Lines happened(std::uint32_t ms = 200) {
    sleep_ms(ms);
    return std::exchange(events, {});
}

// The modem's service, writing down each request.
class Modem : public modem::Service {
  public:
    Modem() : Service(kAtService) {
        on(kAtAnswer, [](const at_answer_req& in) {
            // "7 ok 3" and then the text: port 7, success, part 3. The parts are 3 for a whole
            // answer, otherwise 0 for the first record, 2 for one in the middle and 1 for the
            // last.
            const at_answer& answer = in.answer;
            events.push_back(std::to_string(answer.handle) + (answer.success ? " ok " : " error ") +
                             std::to_string(answer.part) +
                             std::string(answer.text, answer.text + answer.text_count));
        });
        on(kAtSendLine, [](const at_line_req& in) {
            events.push_back("line " + std::to_string(in.line.part) +
                             std::string(in.line.text, in.line.text + in.line.text_count));
            kron_signal_set(&line_sent, 1);
        });
        on(kAtRegister,
           [this](modem::Client& client, const at_register_req& in, at_register_resp& out) {
               // A refusal writes no event, so attempts made while the service is not ready do not
               // show in `events`.
               if (!is_ready) {
                   out.result = 1;
                   out.error = kPcxErrorNotReady;
                   return;
               }
               client.want(kAtCommand);
               std::string& line = events.emplace_back(in.extended ? "long" : "short");
               for (std::uint32_t i = 0; i < in.names_count; ++i) line += " "s + in.names[i].name;
           });
        on(kAtDeregister,
           [](const at_deregister_req& in) { events.push_back("forget "s + in.names[0].text); });
    }

    // Without parameters this is the name alone, operation 1; with them it is a set command,
    // operation 11. The parameters may contain zero bytes, as the string knows its length.
    void hand_over(const char* name, const std::string& parameters = "", std::uint32_t port = 7) {
        at_command_ind out{};
        out.command.handle = port;
        out.command.operation = parameters.empty() ? kAtNameOnly : kAtSet;
        std::strcpy(out.command.name, name);
        out.extended_present = !parameters.empty();
        out.extended_count = parameters.copy(reinterpret_cast<char*>(out.extended), 1499);
        indicate(kAtCommand, out);
    }

    bool is_ready = true;
};

void handler(std::uint32_t kind, const char* name, const char* parameters, std::uint32_t operation,
             std::uint32_t last) {
    // Exactly four bytes of the parameters are kept, zeros included, so a shorter text also shows
    // that zeros follow it. Notices have null here and add nothing.
    events.push_back(std::to_string(kind) + " " + name + " " + std::to_string(operation) + " " +
                     std::to_string(last) + (parameters ? " " + std::string(parameters, 4) : ""));
}

void run(const std::function<void(Modem&)>& body, const char* time_out = nullptr) {
    testing_dss::run([&] {
        if (time_out != nullptr) put("/datatx/atfwd_timeout_value", time_out);
        kron_signal_init(&line_sent);
        // The service that is there by default goes down first, so that the daemon finds this one.
        modem::find_service(pcx_idl_service_id(kAtService))->down();
        // Built in the first run and never destroyed, so `is_ready` keeps its value for later runs
        // in the same process.
        static auto& modem = *new Modem;
        modem.up();
        atfwd_handler_table.at_handler_start = [] {
            // Nothing has ever been registered at this point, so both calls give -1 and not the
            // error for an unknown name.
            EXPECT_EQ(atfwd_send_resp("+OWN", nullptr, 1), -1);
            EXPECT_EQ(atfwd_dereg_cmd("+OWN"), -1);
            atfwd_reg_cmd("+OWNER;+OWN;", handler);
        };
        testing_kernel::spawn("atfwd_daemon", 148, atfwd_daemon);
        // The built-in names come first. The closing ";" of the list has added no third name, so
        // the handler is told of 2, with +OWN as the last.
        EXPECT_EQ(happened(), (Lines{"short +CFUN $DVPWRDN", "long +OWNER +OWN", "1 +OWN 0 2"}));
        body(modem);
    });
}

void start(modules::Instance& module, const char* image) {
    modules::set_request_hook(kron_dxi_dispatch);
    kron_txm_module_manager();
    put("/module.bin", testing_host::read_file(image));
    ASSERT_EQ(modules::load(module, "module", "/module.bin"), kernel::kSuccess);
    ASSERT_EQ(modules::start(module), kernel::kSuccess);
}

// An answer's record holds 99 bytes, and the first begins with a line break of two. 250 characters
// therefore go out as 97 + 99 + 54. An error is never split: its text is cut to the 97 that fit
// into one record.
TEST(Atfwd, CutsTextsIntoRecords) {
    run([](Modem& modem) {
        const auto x = [](int count) { return std::string(count, 'x'); };
        const struct {
            std::uint32_t result;
            std::string text;
            Lines records;
        } kCases[] = {
            {1, "", {"7 ok 3"}},
            {1, x(97), {"7 ok 3\n\r" + x(97)}},
            {1, x(250), {"7 ok 0\n\r" + x(97), "7 ok 2" + x(99), "7 ok 1" + x(54)}},
            {0, "no", {"7 error 3\n\rno\n\r"}},
            {0, x(250), {"7 error 3\n\r" + x(97)}},
        };
        for (const auto& row : kCases) {
            // Four bytes: "1", two zeros and "2". That is three parameters, the middle one left
            // out.
            modem.hand_over("+OWN", "1\0\0002"s);
            EXPECT_EQ(happened(), Lines{"1 +OWN 11 7 1\0\0002"s});
            // An unknown name gives -7, and a known one without a command -8. The bad result 2
            // gives -2 only because a command is waiting by then.
            EXPECT_EQ(atfwd_send_resp("+other", nullptr, 1), -7);
            EXPECT_EQ(atfwd_send_resp("+owner", nullptr, 1), -8);
            EXPECT_EQ(atfwd_send_resp("+own", nullptr, 2), -2);
            EXPECT_EQ(atfwd_send_resp("+own", row.text.c_str(), row.result), 0);
            // Whether or not the daemon has already sent the first answer, this one finds nothing
            // that waits. The records below show that it adds none.
            atfwd_send_resp("+own", "a second answer", 1);
            EXPECT_EQ(happened(), row.records);
            EXPECT_EQ(atfwd_send_resp("+own", nullptr, 1), -8);
        }
        // A line's record holds 63 bytes. With the name, the colon and two line breaks, 56
        // characters make 2 + 3 + 56 + 2 = 63 and fit. One more makes 64, and the last byte goes
        // out alone.
        atfwd_send_urc("+U", x(56).c_str());
        EXPECT_EQ(happened(), Lines{"line 3\n\r+U:" + x(56) + "\n\r"});
        atfwd_send_urc("+U", x(57).c_str());
        EXPECT_EQ(happened(100'000), (Lines{"line 0\n\r+U:" + x(57) + "\n", "line 1\r"}));
    });
}

TEST(Atfwd, CompletesAnAnswerThatTheModemDoesNotConfirm) {
    run([](Modem& modem) {
        // Static, because a lambda that captures cannot become the plain function pointer of the
        // callback.
        static int rates;
        atfwd_reg_baud_rate_cb([](std::uint32_t) { ++rates; }, 0);
        atfwd_reg_cmd("+IPR", handler);
        happened();
        // The empty text takes one record, the 100 characters take two, 97 and 3. In both cases
        // the first record gets no confirmation, and the answer still has to be completed.
        for (const std::string& text : {""s, std::string(100, 'x')}) {
            modem.hand_over("+IPR", "9600");
            modem.next_answer(kAtAnswer, {modem::Mishap::kLost});
            happened();
            atfwd_send_resp("+IPR", text.c_str(), kAtfwdSuccess);
            EXPECT_EQ(happened(10'100).size(), text.empty() ? 1U : 2U);
        }
        EXPECT_EQ(1, rates) << "of the OK";
    });
}

TEST(Atfwd, KeepsWholeNames) {
    run([](Modem& modem) {
        std::string twenty;
        for (char letter = 'A'; letter < 'A' + 20; ++letter) twenty += "+"s + letter + ";";
        // One name too many, a name of 21 characters, and a built-in name in other letters. Each
        // list is refused as a whole, and the notice repeats it as it was given.
        for (const std::string& names : {twenty + "+Z", "+" + std::string(20, 'L'), "+cfun"s}) {
            atfwd_reg_cmd(names.c_str(), handler);
            EXPECT_EQ(happened(), Lines{"0 " + names + " 1 0"});
        }
        modem.next_answer(kAtRegister, {modem::Mishap::kRefused, kPcxErrorBadArgument});
        atfwd_reg_cmd("+NO", handler);
        EXPECT_EQ(happened().back(), "0 +NO 1 0");
        atfwd_reg_cmd(twenty.c_str(), handler);
        EXPECT_EQ(happened().back(), "1 +T 0 20");

        EXPECT_EQ(atfwd_dereg_cmd(""), -2);
        // +NO was never accepted, and one unknown name makes the whole call do nothing: +A stays
        // registered, and no event comes.
        atfwd_dereg_cmd("+A;+NO");
        atfwd_dereg_cmd("+own");
        // The modem gets the name as the caller wrote it, the handler gets it as it was
        // registered.
        EXPECT_EQ(happened(), (Lines{"forget +own", "0 +OWN 0 0"}));
        // The modem refuses, but the handler loses the name all the same. When the modem then
        // hands +A over, the daemon answers with an error and asks it once more to forget the
        // name.
        modem.next_answer(kAtDeregister, {modem::Mishap::kRefused, kPcxErrorNotReady});
        atfwd_dereg_cmd("+A");
        EXPECT_EQ(happened(), Lines{"0 +A 0 0"});
        modem.hand_over("+A");
        EXPECT_EQ(happened(), (Lines{"7 error 3", "forget +A"})) << "it had not taken it";
        EXPECT_EQ(atfwd_send_resp("+OWNER", nullptr, 1), -8) << "it is still there";
    });
}

TEST(Atfwd, TakesCommandsWhileSomebodyHasEndlessLines) {
    run([](Modem& modem) {
        testing_kernel::spawn("talker", 100, [] {
            for (int i = 0; i < 300; ++i) {  // one more before the daemon is done with the last
                atfwd_send_urc("+U", "x");
                kron_signal_wait(&line_sent, 1, kSignalClear);
            }
        });
        modem.hand_over("+OWN");
        const Lines all = happened(1000);
        // The 300 lines and the handler's call. That call has to be among the first ten events, so
        // the talker cannot hold up the modem's command until it is done.
        EXPECT_EQ(all.size(), 301U);
        EXPECT_LT(std::ranges::find(all, "1 +OWN 1 7 \0\0\0\0"s) - all.begin(), 10);
    });
}

TEST(Atfwd, RegistersAgainWhenTheServiceReturns) {
    run([](Modem& modem) {
        // The service is up already, so the callback runs at once. It does not run again when the
        // service returns.
        atfwd_reg_service_ready_cb([] { events.push_back("ready"); });
        modem.down();
        EXPECT_EQ(happened(), Lines{"ready"});
        modem.up();
        // After a restart the names go out one by one, though they were first registered together,
        // and the handler gets no new notice.
        EXPECT_EQ(happened(), (Lines{"short +CFUN $DVPWRDN", "long +OWNER", "long +OWN"}));
    });
}

TEST(Atfwd, RunsDeferredCalls) {
    run([](Modem&) {
        using Payload = const atfwd_payload&;
        atfwd_handler_table = {nullptr, [](Payload) { return events.push_back("dispatch"), 0; },
                               [](Payload) { return events.push_back("event"), 0; },
                               [](Payload) { return events.push_back("request"), 1; },
                               [](Payload) { return events.push_back("changes"), 0; }};
        const std::uint32_t before = testing_dss::heap_used();
        // Type 7 has two steps, chosen by the kind: 11 is an event, 9 a request. Type 9 does not
        // exist and calls nothing, yet its blocks have to be freed like the others.
        for (const auto& [type, kind] : {std::pair{6, 0}, {7, 11}, {7, 9}, {8, 0}, {9, 0}}) {
            auto* command = static_cast<atfwd_cmd*>(heap::calloc(1, sizeof(atfwd_cmd)));
            command->type = atfwd_cmd_type(type);
            command->payload = static_cast<atfwd_payload*>(heap::calloc(1, sizeof(atfwd_payload)));
            command->payload->kind = kind;
            command->payload->name = static_cast<char*>(heap::calloc(1, 8));
            atfwd_cmdq_put_cmd(command);
        }
        // The commands were put without waking the daemon, so one signal has to be enough for all
        // five.
        atfwd_signal_daemon();
        EXPECT_EQ(happened(), (Lines{"dispatch", "event", "request", "changes"}));
        EXPECT_EQ(testing_dss::heap_used(), before);
    });
}

TEST(Atfwd, RegistersUntilTheModemAgrees) {
    run([](Modem& modem) {
        // This refusal is not final: the name is asked for again and accepted before the 200 ms
        // are over.
        modem.next_answer(kAtRegister, {modem::Mishap::kRefused, 52});
        atfwd_reg_cmd("+LATE", handler);
        EXPECT_EQ(happened(), (Lines{"long +LATE", "1 +LATE 0 1"}));
        modem.down();
        happened();
        // Hits the first request after the restart, the one for the built-in names. The others go
        // on without waiting for it, and it is repeated within the next five seconds.
        modem.next_answer(kAtRegister, {modem::Mishap::kRefused, 93});
        modem.up();
        EXPECT_EQ(happened(), (Lines{"long +OWNER", "long +OWN", "long +LATE"}));
        EXPECT_EQ(happened(5000), Lines{"short +CFUN $DVPWRDN"});
    });
}

TEST(Atfwd, TellsWhetherTheModemHandsANameOver) {
    run([](Modem& modem) {
        const auto is_known_after = [](std::uint32_t ms) {
            sleep_ms(ms);
            return atfwd_is_handed_over("+late");
        };
        EXPECT_FALSE(is_known_after(0));
        modem.is_ready = false;
        atfwd_reg_cmd("+LATE", handler);
        // The name is registered with the daemon, but as long as the modem has not agreed the
        // answer stays false.
        EXPECT_FALSE(is_known_after(3000));
        modem.is_ready = true;
        EXPECT_TRUE(is_known_after(5000));
        modem.down();
        EXPECT_FALSE(is_known_after(200));
        modem.up();
        // The service is back, but the name has to be agreed to anew.
        EXPECT_FALSE(is_known_after(0));
        EXPECT_TRUE(is_known_after(200));
    });
}

TEST(Atfwd, HoldsACommandOfEachPort) {
    run([](Modem& modem) {
        modem.hand_over("+own", "", 7);  // as the host has typed it
        modem.hand_over("+OWNER", "", 8);
        EXPECT_EQ(happened(), (Lines{"1 +OWN 1 7 \0\0\0\0"s, "1 +OWNER 1 8 \0\0\0\0"s}));
        EXPECT_EQ(atfwd_send_resp("+OWNER", nullptr, 1), 0);
        EXPECT_EQ(happened(30'000), Lines{"8 ok 3"});
        modem.hand_over("+OWNER", "", 8);
        // Each port has its own 60 seconds. Port 7 began at 0 and port 8 again at about 30.2, so
        // at 61.2 only port 7 has run out. Port 8 follows at about 90.2, within the next wait.
        EXPECT_EQ(happened(31'000), (Lines{"1 +OWNER 1 8 \0\0\0\0"s, "7 error 3"}));
        EXPECT_EQ(happened(30'000), Lines{"8 error 3"});
    });
}

TEST(Atfwd, AnswersTheSameCommandOfTwoPortsInItsOrder) {
    run([](Modem& modem) {
        // Port 8 asks first, so the first answer belongs to it although port 7 has the lower
        // number.
        for (const std::uint32_t port : {8, 7}) modem.hand_over("+OWN", "", port);
        EXPECT_EQ(happened().size(), 2U);
        EXPECT_EQ(atfwd_send_resp("+OWN", "first", 1), 0);
        EXPECT_EQ(atfwd_send_resp("+OWN", nullptr, 0), 0);
        EXPECT_EQ(atfwd_send_resp("+OWN", nullptr, 1), kAtfwdNothingWaits);
        EXPECT_EQ(happened(), (Lines{"8 ok 3\n\rfirst", "7 error 3"}));
    });
}

void expect_time_out(const char* file, std::uint32_t seconds, const Lines& then) {
    const auto body = [&](Modem& modem) {
        modem.hand_over("+OWN");
        // Looks 100 ms before the limit and then 100 ms after it: for 15 seconds, at 14.9 and at
        // 15.1.
        EXPECT_EQ(happened(seconds * 1000 - 100).size(), 1U) << "only the handler's call";
        EXPECT_EQ(happened(), then);
    };
    run(body, file);
}

TEST(Atfwd, GivesUpAfterTheTimeInItsFile) { expect_time_out("15\n", 15, {"7 error 3"}); }
// No digit at the start counts as 0, which means no limit.
TEST(Atfwd, WaitsForEverWithoutANumberInItsFile) { expect_time_out("x1", 1000, {}); }

TEST(Atfwd, HandsCommandsToAModule) {
    run([](Modem& modem) {
        modules::Instance module{};
        start(module, FORWARDED_IMAGE);
        EXPECT_EQ(happened(), Lines{"short +FWD"});
        // Every round has to give its room in the region back, or a later one would fail.
        for (int i = 0; i < 20; ++i) {  // more than its region holds
            modem.hand_over("+FWD", "1\0\0\"a,b\"\0\0"s);
            ASSERT_EQ(happened(),
                      (Lines{"7 ok 3\n\r+FWD: <1> <> <\"a,b\">", "line 3\n\r+FWD:port 7\n\r"}));
        }
        modules::unload(module);
    });
}

TEST(Atfwd, EndsWhatAModuleLeavesOpen) {
    run([](Modem& modem) {
        modules::Instance module{};
        start(module, SILENT_IMAGE);
        EXPECT_EQ(happened(), Lines{"long +MUTE"});
        modem.hand_over("+MUTE", std::string(1499, 'x'));
        // The module never answers, so the command ends with an error when its 60 seconds are
        // over.
        EXPECT_EQ(happened(59'900), Lines{"line 3\n\r+MUTE:1499 -7 -1 -1 -1\n\r"});
        EXPECT_EQ(happened(), Lines{"7 error 3"});

        modem.hand_over("+MUTE");
        happened();
        modules::stop(module);
        // Stopping the module ends its command at once, with no wait for the time-out.
        EXPECT_EQ(happened(), (Lines{"forget +MUTE", "7 error 3"}));
        modules::start(module);
        // The module has its name again, and in 100 seconds nothing of the command from before the
        // stop turns up.
        EXPECT_EQ(happened(100'000), Lines{"long +MUTE"});
        modules::unload(module);
    });
}

}  // namespace
