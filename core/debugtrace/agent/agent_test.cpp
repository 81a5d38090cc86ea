/*
 * Feeds scripts to the debug agent in a simulated system and judges it by its log, its result
 * codes and the state of the modelled trace hardware. run() brings up the timers, trace control
 * and the modem client before each body. log_of() stores a script as the default file, runs the
 * agent from its built-in source and returns the log. Settings last from one log_of() to the next
 * within a body, and several tests count on that.
 */
#include "core/debugtrace/agent/agent.h"

#include <gtest/gtest.h>

#include "core/debugtrace/control/testing.h"
#include "core/kernel/time_counts.h"
#include "core/mproc/pcx/testing.h"
#include "core/services/timer/testing.h"
#include "core/storage/efs/testing.h"
#include "platform/flash/testing.h"
#include "platform/modem/idl/trace.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_efs::put;

void run(void (*body)()) {
    static testing_flash::Folder folder;
    testing_pcx::run([=] {
        testing_timer::start(testing_trace::kDevices);
        npa_init();
        testing_trace::start();
        // Does not wait for the modem, so the short sleep lets it connect first.
        dbgss_pcx_ctrl_client();
        testing_kernel::sleep_ms(10);
        body();
    });
}

debug_agent_result result;

// The log of a start with that script.
std::string log_of(std::string_view script) {
    put(kDebugAgentScript, script);
    // The return code is dropped, since the logs of faulty scripts are wanted as well; result
    // keeps the codes.
    debug_agent_run(kDebugAgentBuiltIn, &result);
    std::string log(100'000, '\0');
    const int file = efs_open("/debugagent/agent_log.txt", kEfsRead);
    log.resize(efs_read(file, log.data(), log.size()));
    efs_close(file);
    return log;
}

TEST(DebugAgent, RunsTheScriptAndTellsWhatItDid) {
    run([] {
        // Remark and blank lines are not logged, a remark behind an instruction is logged with it
        // but not parsed, and the last line needs no line end. The startup and end instructions
        // appear though the script has neither.
        EXPECT_EQ(log_of("# remark\r\n\r\n  sink\tset \"ddr\" # why\r\nstm enable"),
                  "Agent starting config.\n"
                  "Using buffered cfg\n"
                  "Instruction: startup agent_cfg_def.txt\n"
                  "Instruction:   sink\tset \"ddr\" # why\n"
                  "DA: sink set to DDR\n"
                  "Instruction: stm enable\n"
                  "DA: stm set to enabled\n"
                  "Instruction: end\n"
                  "DA end instruction.\n"
                  "Config done.\n");
        EXPECT_EQ(hw::trace::controller.mode, hw::trace::kRam);
        EXPECT_TRUE(hw::trace::source.enabled);
    });
}

TEST(DebugAgent, KnowsItsInstructions) {
    run([] {
        // Several scripts set something and ask for it in their second line. The channels come
        // back as a bit mask, so channel 3 reads 0x8; event 104 is logged in hexadecimal as 0x68.
        constexpr struct {
            const char *script, *line;
        } kCases[] = {
            {"sink set sd\nsink get", "DA: sink=6 *To do*"},
            {"etm mpss enable\netm modem get state", "DA: SS2 ETM=1"},
            {"etm all config 0x1F\netm adsp get config", "DA: SS5 ETM config is 0x1F"},
            {"swt rpm enable\nswt rpm get state", "DA: SS4 SWT=1 TO DO"},
            {"swt apps set id diag enable\nswt apps get id diag", "DA: SS1 SW entity0xD=1"},
            {"swt gnss set id ulog enable\nswt gnss get id ulog", "DA: SS7 SW entity0xB=1"},
            {"swt apps set event 104 enable", "DA: SS1 SW event 0x68 enabled"},
            {"swt rpm set mask 7", "DA: RPM event configured"},
            {"hwe apps setreg addr 0x06038010 value 5", "DA: hwe set register succeeded"},
            {"hwe wcn set trigger 3", "DA: hwe set trigger mask succeeded"},
            {"cti map block cti0 type output trigger 2 channel 3\n"
             "cti get block cti0 type output trigger 2",
             "DA: CTI channels=0x8"},
            {"info check tag apps event type appimage", "DA: SS1 swevt tag is valid appimage"},
            {"odl stop\nend\nnonsense", "DA: odl stopr"},
        };
        for (const auto& [script, line] : kCases) {
            const std::string log = log_of(script);
            EXPECT_NE(log.find(std::string("\n") + line + "\n"), log.npos) << log;
            EXPECT_TRUE(log.ends_with("Config done.\n")) << log;
        }
        // These look at what the cases above left behind, as all share one system. Register 4 is
        // the word at offset 0x10, the end of the address 0x06038010.
        EXPECT_TRUE(*hw::trace::funnel_port("port_mpss"));
        EXPECT_TRUE(tracer_swevent_is_on(104));
        EXPECT_EQ(hw::trace::event_block.registers[4], 5u);
        // The reset clears the software events and moves the sink away from the card that the
        // first case chose.
        log_of("reset");
        EXPECT_FALSE(tracer_swevent_is_on(104));
        EXPECT_EQ(testing_trace::card_vote, 0u);
    });
}

TEST(DebugAgent, StopsAtTheFirstFault) {
    run([] {
        // Of the parser's codes, 2 is a line beyond the limits, 3 a missing word, 4 a word not
        // accepted and 5 an instruction that failed. A word of 79 characters fits, one of 80 does
        // not. Behind 125 spaces, stm ends at character 128 and is still read, but enable is lost.
        // The string that contains a zero byte is built with its length, 6, or it would end there.
        const struct {
            std::string script, line;
            int reader, parser;
        } cases[] = {
            {"sink set tpiuB", "DA: sink set to TPIU B failed", 0, 4},
            {"sink set usb", "DA: sink set to USB failed", 0, 5},
            {"sink set", "Instruction missing param #3", 0, 3},
            {"etm MODEM enable", "Instruction param2 not supported: MODEM", 0, 4},
            {"delay 1x", "Param is invalid: 1x", 0, 4},
            {"swt modem set mask 1", "Param is invalid: mask", 0, 4},
            {"hwe apps setreg addr 0x0193D100 value 16", "DA: hwe set register failed", 0, 5},
            {R"(info check chipid "a \" b")", "DA: Check chip ID failed, a \" b", 0, 5},
            {"1 2 3 4 5 6 7 8 9 10 11 12 13", "Agent max param cnt exceeded.", 0, 2},
            {std::string(80, 'x'), "Agent max param len exceeded.", 0, 2},
            {std::string(79, 'x'), "Param is invalid: " + std::string(79, 'x'), 0, 4},
            {std::string(125, ' ') + "stm enable", "Param missing.", 0, 3},
            {std::string("\xFF\x00\x01%s\"", 6), "Param is invalid: \xFF", 0, 4},
            {"startup agent_cfg_def.txt", "Cfg files supported exceeded (max is 4).", 4, 0},
            {"startup agent_cfg1.txt", "Cfg buffer read error", 5, 0},
        };
        for (const auto& [script, line, reader, parser] : cases) {
            const std::string log = log_of("\n" + script + "\nstm enable\n");
            EXPECT_NE(log.find("\n" + line + "\n"), log.npos) << log;
            EXPECT_TRUE(log.ends_with("Agent aborted on err: reader " + std::to_string(reader) +
                                      ", parser " + std::to_string(parser) + "\n"))
                << log;
            EXPECT_EQ(result.place, reader == 4 ? 0x4002 : 0x2002) << script;
        }
        EXPECT_FALSE(hw::trace::source.enabled);
        EXPECT_EQ(debug_agent_run(4, &result), 2);
    });
}

TEST(DebugAgent, CannotHoldTheStartUp) {
    run([] {
        const auto now_ms = [] { return kron_sysclock_get_ticks() / kKronCountsPerMs; };
        const auto begin = now_ms();
        // The delays ask for 4,000,012 seconds in all, yet the run ends after about 10, and
        // without an error.
        EXPECT_TRUE(log_of("delay 6000\ndelay 4000000000\ndelay 6000").ends_with("Config done.\n"));
        EXPECT_NEAR(now_ms() - begin, 10'000, 100);

        testing_pcx::script("down trace");
        testing_kernel::sleep_ms(10);
        EXPECT_TRUE(log_of("swt rpm enable\nswt modem enable\nswt modem disable\nstm enable")
                        .ends_with("Config done.\n"));
        EXPECT_TRUE(hw::trace::source.enabled);
        // Counted from the very beginning, so after the 10 seconds above about 1.5 are left for
        // the run without the service.
        EXPECT_LT(now_ms() - begin, 11'500u);
        testing_pcx::script("up trace");
        testing_kernel::sleep_ms(1000);
        // Asked once the service is back: both settings made meanwhile must have reached it, the
        // modem's with its last value, disable.
        const std::string log = log_of("swt rpm get state\nswt modem get state");
        EXPECT_NE(log.find("DA: SS4 SWT=1"), log.npos) << "it has heard of both: " << log;
        EXPECT_NE(log.find("DA: SS2 SWT=0"), log.npos) << log;
    });
}

TEST(DebugAgent, TellsTheModemWhateverItsServiceDoes) {
    run([] {
        bool on = false;
        const auto is_set = [&] {
            const std::string log = log_of("swt modem get state");
            return log.find("DA: SS2 SWT=" + std::to_string(on)) != log.npos;
        };
        for (const auto& [steps, _] : testing_modem::mishaps("trace", kTraceService)) {
            // Turned round in each step, so an old setting left in place cannot pass for the new
            // one.
            on = !on;
            testing_pcx::script(steps.c_str());
            EXPECT_TRUE(
                log_of(on ? "swt modem enable" : "swt modem disable").ends_with("Config done.\n"))
                << steps;
            testing_kernel::sleep_ms(60'000);
            EXPECT_TRUE(is_set() || is_set()) << steps;  // the first question may be lost, too
            testing_pcx::script("down trace\nup trace");
            testing_kernel::sleep_ms(1000);
            EXPECT_TRUE(is_set()) << "again after\n" << steps;
        }
    });
}

TEST(DebugAgent, TheNewestSettingHoldsThoughAnOlderOneIsTakenLate) {
    run([] {
        // The word all covers the modem too, so its disable is the newer of two settings, while
        // the rpm keeps the first.
        log_of("swt all enable\nswt modem disable");
        testing_pcx::script("down trace\nfail trace 0x22 93\nup trace");
        testing_kernel::sleep_ms(10'000);
        const std::string log = log_of("swt modem get state\nswt rpm get state");
        EXPECT_NE(log.find("DA: SS2 SWT=0"), log.npos) << log;
        EXPECT_NE(log.find("DA: SS4 SWT=1"), log.npos) << log;
    });
}

}  // namespace
